// A caught error against the failing system call that it usually comes from: callers catch instead of
// asking first.

#include "base/Messages.h"

#include <benchmark/benchmark.h>

#include <fcntl.h>

namespace {

void FailingOpen(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(open("/nowhere/at/all", O_RDONLY));
}

void RaiseAndCatch(benchmark::State& state) {
    for (auto _ : state) {
        ErrorLevel level;
        Messages_SupplyAdditionalInfo("/nowhere/at/all");
        Messages_Error("FileIO", 3);
        benchmark::DoNotOptimize(level.Catch());
    }
}

BENCHMARK(FailingOpen);
BENCHMARK(RaiseAndCatch);

} // namespace
