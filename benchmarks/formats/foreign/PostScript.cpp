#include "Bench.h"

#include "image/SImage.h"
#include "image/SScan.h"

#include <cstring>
#include <fcntl.h>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

const Row binary("formats: binary PostScript of four channels", "write()", 1.5, [] {
    constexpr std::int32_t width = 8000, height = 2000, channels = 4;
    const std::string name = "/dev/shm/bench-" + std::to_string(getpid()) + ".ps";
    const auto scan = SScan_Create(channels, width, false);
    for (std::size_t c = 0; c < channels; ++c) std::memset(scan->channels[c], 100, width);
    const std::vector<std::uint8_t> row(width * channels, 100);
    Compare(
        [&] {
            auto image = SImage_Create(name, width, height, channels, SImageAccess::Write,
                                       SImageScanOrder::TopBottom, "");
            Require(bool(image), "cannot create the image");
            for (std::int32_t y = 0; y < height; ++y) image->writeScan(*image, scan);
            SImage_Close(image);
            Require(SImage_imgError == imgNone, "cannot write the image");
        },
        [&] {
            const int file = open(name.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0666);
            for (std::int32_t y = 0; y < height; ++y)
                Require(write(file, row.data(), row.size()) == std::ssize(row), "cannot write the file");
            close(file);
        });
    unlink(name.c_str());
});

} // namespace
