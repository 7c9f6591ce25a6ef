#include "Bench.h"

#include "image/SImage.h"
#include "image/SScan.h"
#include "image/storage/STileFil.h"

#include <cstring>
#include <random>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

constexpr std::int32_t width = 8000, height = 2000, channels = 4;

// An image of noise in memory, for the time of a row.
class Noise {
public:
    explicit Noise(const char* suffix) : name("/dev/shm/bench-" + std::to_string(getpid()) + suffix) {
        auto image =
            SImage_Create(name, width, height, channels, SImageAccess::Write, SImageScanOrder::TopBottom, "");
        std::mt19937 random(1);
        for (std::int32_t y = 0; y < height; ++y) {
            for (std::size_t c = 0; c < channels; ++c) {
                for (std::size_t x = 0; x < width; ++x)
                    scan->channels[c][x] = static_cast<std::uint8_t>(random());
            }
            image->writeScan(*image, scan);
        }
        SImage_Close(image);
        Require(SImage_imgError == imgNone, "cannot write the image");
    }
    ~Noise() { unlink(name.c_str()); }

    void ReadAll() const {
        const auto image = SImage_Open(name, true, SImageAccess::Read, SImageScanOrder::TopBottom);
        for (std::int32_t y = 0; y < height; ++y) image->readScan(*image, scan);
        Require(SImage_imgError == imgNone, "cannot read the image");
    }

    const std::string name;
    const Owned<SScan> scan = SScan_Create(channels, width, false);
};

const Row tiles("formats: rows of a QTF image", "the bare tile file", 1.1, [] {
    const Noise noise(".qtf");
    Compare([&] { noise.ReadAll(); },
            [&] {
                const auto file = STileFil_Open(noise.name, {});
                for (std::int32_t y = height; y-- > 0;) STileFil_GetHScan(*file, 0, y, width, noise.scan);
            });
});

const Row mapped("formats: rows of a mapped QIF image", "memcpy", 3, [] {
    const Noise noise(".qif");
    const std::vector<std::uint8_t> bytes(std::size_t{width} * height * channels, 1);
    Compare([&] { noise.ReadAll(); },
            [&] {
                for (std::size_t line = 0; line < height * channels; ++line) {
                    std::uint8_t* row = noise.scan->channels[line % channels];
                    std::memcpy(row, &bytes[line * width], noise.scan->length);
                    Keep(row[0]);
                }
            });
});

} // namespace
