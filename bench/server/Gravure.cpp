#include "base/DirAcces.h"
#include "base/Messages.h"
#include "image/SScan.h"
#include "server/qgf/SQGF.h"

#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstring>
#include <string>
#include <vector>
#include <zlib.h>

namespace {

constexpr std::size_t width = 8192;
constexpr std::int32_t lines = 2000, manyLines = 1'000'000;

std::string PathOf(const char* name) {
    return DirAcces_IncludeSpecialPath(SpecialPath::Temporary, name);
}

// Something like a screened picture.
void Draw(std::uint8_t* pixels, std::int32_t line, bool grey) {
    for (std::size_t x = 0; x < width; ++x) {
        const std::size_t tone = (x / 13 + static_cast<std::size_t>(line) / 7) % 50;
        pixels[x] = static_cast<std::uint8_t>(grey ? tone * 5 : x % 60 < tone ? 0 : 255);
    }
}

std::string Make(std::int32_t version, bool grey) {
    SQGFParams params;
    params.version = version;
    params.lines = lines;
    params.bytesPerLine = width;
    params.coding = grey ? SQGFCoding::Greyscale : SQGFCoding::Bilevel;
    std::string path = PathOf("bench.qgf");
    auto qgf = SQGF_Create(path, nullptr, params);
    auto scan = SScan_Create(1, width, false);
    for (std::int32_t line = 0; line < lines; ++line) {
        Draw(scan->channels[0], line, grey);
        SQGF_WriteScanLeftRight(qgf, scan);
    }
    SQGF_Close(qgf);
    return path;
}

void ReadLines(benchmark::State& state) {
    const ErrorLevel level;
    const std::string path = Make(static_cast<std::int32_t>(state.range(0)), state.range(1) != 0);
    auto scan = SScan_Create(1, width, false);
    for (auto _ : state) {
        auto qgf = SQGF_Open(path, SQGFAccess::Read, SQGFOrder::FirstToLast);
        while (SQGF_HoriRes(qgf) > 0 && SQGF_ReadScan(qgf, scan)) benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * std::int64_t{width} * lines);
    std::remove(path.c_str());
}

// The bound of packed lines.
void InflateLines(benchmark::State& state) {
    const ErrorLevel level;
    const std::string path = Make(3, state.range(0) != 0);
    auto qgf = SQGF_Open(path, SQGFAccess::Read, SQGFOrder::Any);
    std::vector<std::string> records(lines);
    for (std::int32_t line = 0; line < lines; ++line)
        SQGF_GetRawTrack(qgf, line, records[static_cast<std::size_t>(line)]);
    std::vector<Bytef> out(width);
    z_stream stream = {};
    inflateInit(&stream);
    for (auto _ : state) {
        for (std::string& record : records) {
            inflateReset(&stream);
            stream.next_in = reinterpret_cast<Bytef*>(&record[8]);
            stream.avail_in = static_cast<uInt>(record.size() - 8);
            stream.next_out = out.data();
            stream.avail_out = width;
            inflate(&stream, Z_SYNC_FLUSH);
        }
    }
    inflateEnd(&stream);
    state.SetBytesProcessed(state.iterations() * std::int64_t{width} * lines);
    std::remove(path.c_str());
}

std::string MakeManyLines() {
    SQGFParams params;
    params.version = 3;
    params.lines = manyLines;
    params.bytesPerLine = 1;
    params.coding = SQGFCoding::Greyscale;
    std::string path = PathOf("many.qgf");
    auto qgf = SQGF_Create(path, nullptr, params);
    SQGF_WriteNWhiteScans(qgf, manyLines);
    SQGF_Close(qgf);
    return path;
}

void OpenManyLines(benchmark::State& state) {
    const ErrorLevel level;
    const std::string path = MakeManyLines();
    for (auto _ : state) benchmark::DoNotOptimize(SQGF_Open(path, SQGFAccess::Read, SQGFOrder::FirstToLast));
    std::remove(path.c_str());
}

void ReadItsDirectory(benchmark::State& state) {
    const ErrorLevel level;
    const std::string path = MakeManyLines();
    for (auto _ : state) {
        std::vector<char> bytes(4 * manyLines);
        std::FILE* file = std::fopen(path.c_str(), "rb");
        benchmark::DoNotOptimize(std::fread(bytes.data(), 1, bytes.size(), file));
        std::fclose(file);
    }
    std::remove(path.c_str());
}

} // namespace

BENCHMARK(InflateLines)->ArgNames({"grey"})->Arg(0)->Arg(1);
BENCHMARK(ReadLines)
    ->ArgNames({"version", "grey"})
    ->Args({2, 0})
    ->Args({2, 1})
    ->Args({3, 0})
    ->Args({3, 1})
    ->Args({5, 1});
BENCHMARK(ReadItsDirectory);
BENCHMARK(OpenManyLines);
