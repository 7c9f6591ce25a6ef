#include "Bench.h"

#include "image/SImagBuf.h"
#include "image/SScan.h"
#include "image/storage/STileFil.h"

#include <cstring>
#include <fcntl.h>
#include <random>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

const Row memory("image: 1024 rows put into memory and got", "two memcpy of each", 1.5, [] {
    constexpr std::int32_t width = 1024, height = 1024;
    const auto buffer = SImagBuf_Create(width, height, 1);
    const auto scan = SScan_Create(1, width, false);
    std::memset(scan->channels[0], 100, width);
    std::vector<std::uint8_t> image(width * height), row(width);
    Compare(
        [&] {
            for (std::int32_t y = 0; y < height; ++y) {
                SImagBuf_PutRow(buffer, 0, y, width, scan);
                SImagBuf_GetRow(buffer, 0, y, width, scan);
            }
        },
        [&] {
            const std::size_t length = scan->length; // known to the compiler it would be copied otherwise
            for (std::size_t y = 0; y < height; ++y) {
                std::memcpy(&image[y * width], row.data(), length);
                Keep(image[y * width]);
                std::memcpy(row.data(), &image[y * width], length);
                Keep(row[0]);
            }
        });
});

// Rows of noise, which can't be stored in less than their bytes.
class Rows {
public:
    static constexpr std::size_t width = 70000;

    Rows() : noise_(width + 4096) {
        std::mt19937 random(1);
        for (auto& byte : noise_) byte = static_cast<std::uint8_t>(random());
    }
    const std::uint8_t* operator[](std::int32_t y) const {
        return &noise_[static_cast<std::size_t>(y) % 4096];
    }

private:
    std::vector<std::uint8_t> noise_;
};

const std::string inMemory = "/dev/shm/bench-" + std::to_string(getpid());

void ThroughTiles(const Rows& rows, std::int32_t height) {
    const auto scan = SScan_Create(1, Rows::width, false);
    STileFilParams params{.width = Rows::width, .height = height};
    auto file = STileFil_Create(inMemory, STileFilPattern::Rows, params);
    for (std::int32_t y = height; y-- > 0;) {
        std::memcpy(scan->channels[0], rows[y], Rows::width);
        STileFil_PutHScan(*file, 0, y, Rows::width, scan);
    }
    for (std::int32_t y = height; y-- > 0;) STileFil_GetHScan(*file, 0, y, Rows::width, scan);
    Require(SBlckFil_error == SBlckFilError::None &&
                std::memcmp(scan->channels[0], rows[0], Rows::width) == 0,
            "cannot store the rows");
    STileFil_Discard(file);
}

void ThroughFile(const Rows& rows, std::int32_t height) {
    std::vector<std::uint8_t> row(Rows::width);
    const int file = open(inMemory.c_str(), O_RDWR | O_CREAT | O_TRUNC, 0600);
    for (std::int32_t y = height; y-- > 0;) {
        std::memcpy(row.data(), rows[y], Rows::width);
        Require(write(file, row.data(), Rows::width) == Rows::width, "cannot write");
    }
    lseek(file, 0, SEEK_SET);
    while (read(file, row.data(), Rows::width) > 0) {
    }
    close(file);
    unlink(inMemory.c_str());
}

const Row tiles("image: all rows of a 70000 x 4096 tile file", "write and read", 3, [] {
    const Rows rows;
    Compare([&] { ThroughTiles(rows, 4096); }, [&] { ThroughFile(rows, 4096); });
});
const Row height("image: rows of a tile file 4096 high", "four of 1024", 1.15, [] {
    const Rows rows;
    Compare([&] { ThroughTiles(rows, 4096); },
            [&] {
                for (int part = 0; part < 4; ++part) ThroughTiles(rows, 1024);
            });
});

} // namespace
