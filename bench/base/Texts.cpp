#include "base/SMath.h"
#include "std/base/libbase/Digests.h"
#include "std/base/libbase/DynStr.h"
#include "std/base/libbase/Memory.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <cstring>
#include <numeric>
#include <string>
#include <vector>

namespace {

constexpr std::size_t length = 64 * 1024;

template <class Work> void Run(benchmark::State& state, Work work) {
    std::vector<char> line(length, 'x'), tracks(length * 8);
    for (auto _ : state) {
        work(line.data(), tracks.data());
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * length));
}

void Copy(benchmark::State& state) {
    Run(state, [](char* line, char* tracks) { std::memcpy(tracks, line, length); });
}
void CopyOfAllTracks(benchmark::State& state) { // what a strided pass touches
    std::vector<char> other(length * 8);
    Run(state, [&](char*, char* tracks) { std::memcpy(other.data(), tracks, length * 8); });
}
void InvertLine(benchmark::State& state) {
    Run(state, [](char* line, char*) { Invert(line, length); });
}
void ComposeTrack(benchmark::State& state) {
    Run(state, [](char* line, char* tracks) { Composer(line, tracks, length, 8); });
}
void DecomposeTrack(benchmark::State& state) {
    Run(state, [](char* line, char* tracks) { Decompose(tracks, line, length, 8); });
}
void SumOfBytes(benchmark::State& state) {
    Run(state, [](char* line, char*) { benchmark::DoNotOptimize(std::accumulate(line, line + length, 0u)); });
}
void Crc(benchmark::State& state) {
    Owned<CRC32> digest = CRC32Create();
    Run(state, [&](char* line, char*) { CRC32Update(*digest, line, length); });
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

BENCHMARK(Copy);
BENCHMARK(InvertLine);
BENCHMARK(CopyOfAllTracks);
BENCHMARK(ComposeTrack);
BENCHMARK(DecomposeTrack);
BENCHMARK(SumOfBytes);
BENCHMARK(Crc);
BENCHMARK(PushBack);
BENCHMARK(ConcatChar);
BENCHMARK(LibraryRounding);
BENCHMARK(Rounding);

} // namespace
