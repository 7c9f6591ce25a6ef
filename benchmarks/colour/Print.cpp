#include "Bench.h"

#include "colour/SPSim.h"
#include "image/SScan.h"

#include <algorithm>
#include <array>
#include <fstream>
#include <random>

namespace {

constexpr std::size_t length = 16 * 1024;

Owned<SPSim> MeasuredProcess() {
    std::ofstream("bench.mon") << "G 2.2\nC 0.64 0.33\nC 0.30 0.60\nC 0.15 0.06\nC 0.3127 0.3290\n";
    std::ofstream process("bench.prp");
    process << "T 12\nT 15\nT 10\nT 20\n";
    for (int inks = 0; inks < 16; ++inks) process << "C " << 85 - 5 * inks << ' ' << 88 - 5 * inks << " 40\n";
    process.close();
    return SPSim_Create("bench", "bench");
}

Owned<SScan> RowOf(auto byte) {
    auto row = SScan_Create(4, length, false);
    for (std::size_t c = 0; c < 4; ++c)
        std::generate_n(static_cast<std::uint8_t*>(row->channels[c]), length, std::ref(byte));
    return row;
}

void Measure(auto byte) {
    const auto simulation = MeasuredProcess();
    Require(bool(simulation), "the process is read");
    const auto row = RowOf(byte), printed = RowOf(byte);
    std::array<std::uint8_t, 256> table;
    std::ranges::generate(table, std::mt19937(2));
    Compare([&] { SPSim_Print(simulation, SPSimGamma::Linear, row, printed); },
            [&] {
                for (std::size_t c = 0; c < 4; ++c) {
                    const std::uint8_t* from = row->channels[c];
                    std::transform(from, from + length, static_cast<std::uint8_t*>(printed->channels[c]),
                                   [&](std::uint8_t value) { return table[value]; });
                }
            });
}

const Row noisy("colour: random CMYK printed", "each byte through a table",
                {10, "16 overprints are mixed for each pixel"}, [] { Measure(std::mt19937(1)); });
const Row plain("colour: constant CMYK printed", "each byte through a table", 2,
                [] { Measure([] { return 77; }); });

} // namespace
