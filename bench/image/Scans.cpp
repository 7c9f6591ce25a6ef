#include "image/SCompress.h"
#include "image/ScanOps.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <random>
#include <vector>
#include <zlib.h>

namespace {

constexpr std::size_t length = 64 * 1024;

struct Lines {
    Owned<SScan> source = SScan_Create(1, length, false);
    Owned<SScan> target = SScan_Create(1, length, false);
    Lines() { std::memset(source->channels[0], 100, length); }
};

template <class Work> void Run(benchmark::State& state, Work work) {
    const Lines lines;
    for (auto _ : state) {
        work(lines.source, lines.target);
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * length));
}

void Copy(benchmark::State& state) {
    Run(state,
        [](SScan* source, SScan* target) { std::memcpy(target->channels[0], source->channels[0], length); });
}
void Mirror(benchmark::State& state) {
    Run(state, ScanOps_Mirror);
}
void Invert(benchmark::State& state) {
    Run(state, [](SScan* source, SScan*) { ScanOps_Invert(source); });
}
void Merge(benchmark::State& state) {
    Run(state, [](SScan* source, SScan* target) { ScanOps_Merge(source, target, 0, 0, length); });
}
void Blend(benchmark::State& state) {
    const std::uint8_t half[] = {128};
    Run(state,
        [&](SScan* source, SScan* target) { ScanOps_TranspMerge(source, target, 0, 0, length, half); });
}
void LongRuns(benchmark::State& state) {
    auto runs = SScan_Create(1, length, false);
    std::memset(runs->channels[0], 100, length);
    SScan_Compress(runs, runs);
    Run(state, [&](SScan*, SScan* target) { SScan_Uncompress(runs, target); });
}
void Window(benchmark::State& state) { // the same for every length
    const auto scan = SScan_Create(1, static_cast<std::size_t>(state.range(0)), false);
    for (auto _ : state) benchmark::DoNotOptimize(SScan_SubsectionFork(scan, {0}, 0, scan->length));
}

// 4 KB of packed engraving data.
struct Packed {
    std::vector<std::uint8_t> bytes = std::vector<std::uint8_t>(8192);
    std::vector<std::uint8_t> line = std::vector<std::uint8_t>(4096);
    Packed() {
        std::mt19937 random(1);
        for (auto& byte : line) byte = static_cast<std::uint8_t>(random() % 4);
        uLongf size = bytes.size();
        compress(bytes.data(), &size, line.data(), line.size());
        bytes.resize(size);
    }
};
void BareInflate(benchmark::State& state) {
    Packed packed;
    z_stream stream = {};
    inflateInit(&stream);
    for (auto _ : state) {
        inflateReset(&stream);
        stream.next_in = packed.bytes.data();
        stream.avail_in = static_cast<uInt>(packed.bytes.size());
        stream.next_out = packed.line.data();
        stream.avail_out = static_cast<uInt>(packed.line.size());
        inflate(&stream, Z_SYNC_FLUSH);
    }
    inflateEnd(&stream);
}
void Decompress(benchmark::State& state) {
    Packed packed;
    auto engine = SCompress_CreateZLib(SCompressDirection::Decompress);
    std::size_t written = 0;
    for (auto _ : state) SCompress_Decompress(engine, packed.bytes, packed.line, written);
}

} // namespace

BENCHMARK(Copy);
BENCHMARK(Mirror);
BENCHMARK(Invert);
BENCHMARK(Merge);
BENCHMARK(Blend);
BENCHMARK(LongRuns);
BENCHMARK(Window)->Arg(1 << 10)->Arg(1 << 20);
BENCHMARK(BareInflate);
BENCHMARK(Decompress);
