// The tracks of interleaved lines against a copy of the same bytes.

#include "std/base/libbase/Memory.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <string>

namespace {

constexpr std::size_t pixels = 16384;
constexpr std::size_t tracks = 8;
std::string line(pixels, 'a'), buffer(pixels * tracks, 'b'), copy(pixels * tracks, 'c');

void Run(benchmark::State& state, std::size_t bytes, auto operation) {
    for (auto _ : state) {
        operation();
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * bytes));
}

void CopyOfTheSpan(benchmark::State& state) {
    Run(state, buffer.size(), [] { std::memcpy(copy.data(), buffer.data(), buffer.size()); });
}
void ComposeATrack(benchmark::State& state) {
    Run(state, buffer.size(), [] { Composer(line.data(), buffer.data(), pixels, tracks); });
}
void DecomposeATrack(benchmark::State& state) {
    Run(state, buffer.size(), [] { Decompose(buffer.data(), line.data(), pixels, tracks); });
}
void InvertTheSpan(benchmark::State& state) {
    Run(state, buffer.size(), [] { Invert(buffer.data(), buffer.size()); });
}

BENCHMARK(CopyOfTheSpan);
BENCHMARK(ComposeATrack);
BENCHMARK(DecomposeATrack);
BENCHMARK(InvertTheSpan);

} // namespace
