#include "base/BFileIO.h"
#include "containers/InputStream.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

constexpr std::size_t fileSize = 256 << 20, portion = 64 << 10;

// A file in the system's cache, written once.
struct Source {
    std::string name = "/tmp/bench-streams-" + std::to_string(getpid());
    Source() {
        const std::vector<char> bytes(fileSize, 'x');
        BFileIO file = BFileIO_Create(name, FileAccessMode::Write);
        BFileIO_Write(file, bytes.data(), bytes.size());
        BFileIO_Close(file);
    }
    ~Source() { unlink(name.c_str()); }
    BFileIO open() const { return BFileIO_Open(name, FileAccessMode::Read); }
};

void StreamPortions(benchmark::State& state) {
    const Source source;
    std::vector<char> buffer(portion);
    for (auto _ : state) {
        auto stream = InputStream_CreateFromFile(source.open(), StreamFile::IsClosed);
        while (InputStream_Read(stream, buffer)) benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(fileSize));
}

void FilePortions(benchmark::State& state) {
    const Source source;
    std::vector<char> buffer(portion);
    for (auto _ : state) {
        BFileIO file = source.open();
        do BFileIO_Read(file, buffer.data(), portion);
        while (BFileIO_bytesTransferred == portion);
        BFileIO_Close(file);
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(fileSize));
}

void CopyPortions(benchmark::State& state) {
    const std::vector<char> bytes(fileSize, 'x');
    std::vector<char> buffer(portion);
    for (auto _ : state) {
        for (std::size_t at = 0; at < fileSize; at += portion) {
            std::memcpy(buffer.data(), &bytes[at], portion);
            benchmark::ClobberMemory();
        }
    }
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(fileSize));
}

void StreamIntegers(benchmark::State& state) {
    const Source source;
    for (auto _ : state) {
        auto stream = InputStream_CreateFromFile(source.open(), StreamFile::IsClosed);
        InputStream_SetByteOrder(stream, ByteOrder::BigEndian);
        std::int32_t value = 0;
        for (int i = 0; i < 10'000'000; ++i) InputStream_ReadInt(stream, value);
        benchmark::DoNotOptimize(value);
    }
    state.SetItemsProcessed(state.iterations() * 10'000'000);
}

void FileIntegers(benchmark::State& state) {
    const Source source;
    for (auto _ : state) {
        BFileIO file = source.open();
        std::uint32_t value = 0;
        for (int i = 0; i < 10'000'000; ++i) {
            BFileIO_Read(file, &value, sizeof value);
            benchmark::DoNotOptimize(value = __builtin_bswap32(value));
        }
        BFileIO_Close(file);
    }
    state.SetItemsProcessed(state.iterations() * 10'000'000);
}

BENCHMARK(StreamPortions);
BENCHMARK(FilePortions);
BENCHMARK(CopyPortions);
BENCHMARK(StreamIntegers)->Unit(benchmark::kMillisecond);
BENCHMARK(FileIntegers)->Unit(benchmark::kMillisecond);

} // namespace
