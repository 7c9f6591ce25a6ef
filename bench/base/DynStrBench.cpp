#include "base/SMath.h"
#include "std/base/libbase/Digests.h"
#include "std/base/libbase/DynStr.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <numeric>
#include <string>
#include <vector>

namespace {

constexpr std::size_t length = 64 * 1024;

template <class Work> void Run(benchmark::State& state, Work work) {
    const std::vector<char> bytes(length, 'x');
    for (auto _ : state) {
        work(bytes.data());
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * length));
}

void SumOfBytes(benchmark::State& state) {
    Run(state,
        [](const char* bytes) { benchmark::DoNotOptimize(std::accumulate(bytes, bytes + length, 0u)); });
}
void Crc(benchmark::State& state) {
    Owned<CRC32> digest = CRC32Create();
    Run(state, [&](const char* bytes) { CRC32Update(*digest, bytes, length); });
}

void PushBack(benchmark::State& state) {
    for (auto _ : state) {
        std::string text;
        for (int i = 0; i < 1000000; ++i) text.push_back('x');
        benchmark::DoNotOptimize(text.data());
    }
}
void ConcatChar(benchmark::State& state) {
    for (auto _ : state) {
        Owned<DynStr> text = DSCreateStr("");
        for (int i = 0; i < 1000000; ++i) DSConcatChar(*text, 'x', text);
    }
}

template <class Round> void RunRounding(benchmark::State& state, Round round) {
    double x = 0;
    for (auto _ : state) benchmark::DoNotOptimize(round(x += 0.37));
}
void LibraryRounding(benchmark::State& state) {
    RunRounding(state, [](double x) { return std::lrint(x); });
}
void Rounding(benchmark::State& state) {
    RunRounding(state, SMath_DRou);
}

BENCHMARK(SumOfBytes);
BENCHMARK(Crc);
BENCHMARK(PushBack);
BENCHMARK(ConcatChar);
BENCHMARK(LibraryRounding);
BENCHMARK(Rounding);

} // namespace
