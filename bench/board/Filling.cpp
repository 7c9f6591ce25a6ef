// Handing rotations of 1 MB to the emulated board, which copies them into its memory: that copy is the bound.
#include "EmulatedBoard.h"
#include "board/TarvInterface.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <cstring>
#include <vector>

namespace {

constexpr std::uint32_t pixels = 131072;
constexpr std::size_t size = pixels * 8;
constexpr std::size_t buffers = 128;

void Copy(benchmark::State& state) {
    const std::vector<std::uint8_t> data(size, 100);
    std::vector<std::uint8_t> ring(size * buffers, 1);
    std::size_t next = 0;
    for (auto _ : state) {
        std::memcpy(&ring[next++ % buffers * size], data.data(), size);
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * size));
}

void Fill(benchmark::State& state) {
    setenv("EMULATED_BOARD_SPEED", "100000", 1); // always has room
    setenv("EMULATED_BOARD_PATIENT", "1", 1);
    emulated_board_restart();
    bool ok;
    const TarvDeviceHandle board = tarv_open(0, &ok);
    TarvEngraveParameters parameters{};
    parameters.numDrumPixels = pixels;
    tarv_prepareEngraving(board, &parameters, &ok);
    tarv_startEngraving(board, &ok);
    const std::vector<std::uint8_t> data(size, 100);
    const auto fill = [&] {
        tarv_fillNextBuffer(board, data.data(), false, &ok);
        if (!ok) state.SkipWithError(tarv_lastError());
    };
    for (std::size_t i = 0; i < 2 * buffers; ++i) { // its memory is there from the second round on
        while (tarv_getFreeBuffers(board, &ok) == 0) {
        }
        fill();
    }
    for (auto _ : state) fill();
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * size));
}

BENCHMARK(Copy);
BENCHMARK(Fill);

} // namespace
