#include "containers/IntVector.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <numeric>
#include <vector>

namespace {

constexpr std::int32_t count = 100'000;

void SortAscendingDownwards(benchmark::State& state) {
    auto vector = IntVector_Create(count);
    for (std::int32_t i = 0; i < count; ++i) IntVector_AddElement(vector, i);
    for (auto _ : state) {
        auto copy = IntVector_Copy(vector);
        IntVector_Sort(copy, SortOrder::Descending);
    }
}

void StandardSort(benchmark::State& state) {
    std::vector<std::int32_t> vector(count);
    std::iota(vector.begin(), vector.end(), 0);
    for (auto _ : state) {
        auto copy = vector;
        std::sort(copy.begin(), copy.end(), std::greater<>());
        benchmark::DoNotOptimize(copy.data());
    }
}

BENCHMARK(SortAscendingDownwards);
BENCHMARK(StandardSort);

} // namespace
