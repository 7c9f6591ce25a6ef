#include "Bench.h"

#include "engravers/ohio/SOeeComp.h"

#include <cstring>
#include <random>
#include <vector>

namespace {

// Noise and white take turns, each for about so many pixels.
void CompressRow(std::size_t noisy, std::size_t white) {
    std::mt19937 random(1);
    std::vector<std::uint8_t> row(30000, 255), revolution(row.size()), bytes(SOeeComp_RoomFor(row.size()));
    for (std::size_t x = 0; x < row.size(); ++x) {
        if (x % (noisy + white) < noisy) row[x] = static_cast<std::uint8_t>(random());
    }
    Compare(
        [&] {
            SOeeComp_TurnRow(row, revolution.data());
            Keep(SOeeComp_CompressRev(revolution, bytes.data()));
        },
        [&] {
            std::memcpy(bytes.data(), row.data(), row.size());
            Keep(bytes[0]);
        });
}

const Row white("OEE: a white row turned and compressed", "memcpy", {3, "the row is turned, then searched"},
                [] { CompressRow(0, 1); });
const Row noisy("OEE: a noisy row turned and compressed", "memcpy", 10, [] { CompressRow(1, 0); });
const Row mixed("OEE: a mixed row turned and compressed", "memcpy",
                {30, "the end of each segment is found pixel by pixel"}, [] { CompressRow(700, 1300); });

} // namespace
