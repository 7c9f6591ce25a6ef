#include "Bench.h"

#include "image/SScan.h"
#include "image/storage/SQIF.h"

#include <cstring>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

constexpr std::int32_t side = 4096;

const Goal tiled(3, "a row lies in 32 tiles");

// Rows into an image on disk and out of it, against copying them into memory and back.
const Row rows("image: 4096 rows put into a mapped file and got", "two memcpy of each", tiled, [] {
    const std::string name = "/dev/shm/bench-" + std::to_string(getpid()) + ".qif";
    auto file = SQIF_Create(name, side, side, 1);
    const auto scan = SScan_Create(1, side, false);
    std::memset(scan->channels[0], 100, side);
    std::vector<std::uint8_t> image(std::size_t{side} * side);
    Compare(
        [&] {
            for (std::int32_t y = 0; y < side; ++y) {
                SQIF_PutScans(*file, 0, y, side, {0}, scan);
                SQIF_GetScans(*file, 0, y, side, {0}, scan);
            }
        },
        [&] {
            const std::size_t length = scan->length;
            for (std::size_t y = 0; y < side; ++y) {
                std::memcpy(&image[y * side], scan->channels[0], length);
                Keep(image[y * side]);
                std::memcpy(scan->channels[0], &image[y * side], length);
                Keep(*scan->channels[0]);
            }
        });
    SQIF_Disgard(file);
});

} // namespace
