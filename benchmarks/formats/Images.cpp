#include "Bench.h"

#include "formats/drivers/lists/SIpmf.h"
#include "image/SImage.h"
#include "image/SScan.h"
#include "image/storage/STileFil.h"

#include <cstring>
#include <fcntl.h>
#include <random>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

constexpr std::int32_t width = 8000, height = 2000, channels = 4;

// An image of noise in memory, for the time of a row.
class Noise {
public:
    explicit Noise(const char* suffix, std::int32_t count = channels)
        : name("/dev/shm/bench-" + std::to_string(getpid()) + suffix) {
        auto image =
            SImage_Create(name, width, height, count, SImageAccess::Write, SImageScanOrder::TopBottom, "");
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

    void ReadAll() const { ReadAll(name); }
    void ReadAll(const std::string& path) const {
        const auto image = SImage_Open(path, true, SImageAccess::Read, SImageScanOrder::TopBottom);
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

const Row merged("formats: four QTF files through a merge list", "the files side by side", 1.1, [] {
    const Noise files[] = {Noise("c.qtf", 1), Noise("m.qtf", 1), Noise("y.qtf", 1), Noise("k.qtf", 1)};
    const std::string list = files[0].name + ".pmf";
    std::vector<SIpmfEntry> entries;
    for (const Noise& file : files) entries.push_back({file.name});
    Require(SIpmf_Generate(list, entries), "cannot write the list");
    Compare([&] { files[0].ReadAll(list); },
            [&] {
                std::vector<Owned<SImage>> images;
                for (const Noise& file : files)
                    images.push_back(
                        SImage_Open(file.name, true, SImageAccess::Read, SImageScanOrder::TopBottom));
                for (std::int32_t y = 0; y < height; ++y) {
                    for (std::size_t c = 0; c < channels; ++c) images[c]->readScan(*images[c], files[c].scan);
                }
            });
    unlink(list.c_str());
});

const Row mapped("formats: rows of a mapped QIF image", "memcpy",
                 {3, "every page of a new mapping faults once"}, [] {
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

const Row scitex("formats: rows of a Scitex picture", "read() of its bytes",
                 {1.25, "a system call for each channel of a row"}, [] {
                     const Noise noise(".sct");
                     std::vector<std::uint8_t> row(std::size_t{width} * channels);
                     Compare([&] { noise.ReadAll(); },
                             [&] {
                                 const int file = open(noise.name.c_str(), O_RDONLY);
                                 Require(file >= 0, "cannot open the picture");
                                 while (read(file, row.data(), row.size()) > 0) Keep(row[0]);
                                 close(file);
                             });
                 });

} // namespace
