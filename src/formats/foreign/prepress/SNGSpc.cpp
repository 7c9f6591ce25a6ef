#include "formats/foreign/prepress/SNGSpc.h"

#include "colour/SNoisDit.h"
#include "image/SScan.h"

#include <algorithm>

namespace {

constexpr NGSKind kind{.suffix = SNGSpc_suffix,
                       .creator = "ImageGen",
                       .letters = "P",
                       .pixelDepth = 8,
                       .value0 = 0,
                       .value100 = 223,
                       .dataKind = NGSRaster::dataKind,
                       .preview = true};

// The noise goes on from file to file.
struct Ditherers {
    Owned<SNoisDit> eightLevels = SNoisDit_Create(255, 7, SNoisDitNoise::Symmetric);
    Owned<SNoisDit> fourLevels = SNoisDit_Create(255, 3, SNoisDitNoise::Symmetric);
};
constinit Lasting<Ditherers> ditherers;

} // namespace

struct SNGSpc {
    NGSRaster raster;
    bool mirrored = true;
};

void Free(SNGSpc* file) noexcept {
    FreeRecord(file);
}

Owned<SNGSpc> SNGSpc_Open(std::string_view name, NGSImage& image) {
    auto file = MakeOwned<SNGSpc>();
    NGSHeader header;
    if (!file->raster.Open(name, kind, header, image)) return nullptr;
    file->mirrored = header.Number(NGSField::Orientation) == 1;
    return file;
}

Owned<SNGSpc> SNGSpc_Create(std::string& name, const NGSImage& image) {
    auto file = MakeOwned<SNGSpc>();
    if (!file->raster.Create(name, kind, image, 512)) return nullptr;
    return file;
}

bool SNGSpc_Close(Owned<SNGSpc>& file) {
    const Owned<SNGSpc> closed = std::move(file);
    return closed && closed->raster.Close();
}

bool SNGSpc_GetScan(SNGSpc& file, std::int32_t row, SScan& scan) {
    if (!file.raster.Fits(scan, 3) || !file.raster.Get(row, scan)) return false;
    const std::size_t width = file.raster.width();
    std::uint8_t* stored = file.raster.line();
    if (file.mirrored) std::reverse(stored, stored + width);
    std::uint8_t *red = scan.channels[0], *green = scan.channels[1], *blue = scan.channels[2];
    for (std::size_t x = 0; x < width; ++x) {
        red[x] = static_cast<std::uint8_t>(255 - 36 * (stored[x] >> 5));
        green[x] = static_cast<std::uint8_t>(255 - 36 * (stored[x] >> 2 & 7));
        blue[x] = static_cast<std::uint8_t>(255 - 85 * (stored[x] & 3));
    }
    return true;
}

bool SNGSpc_PutScan(SNGSpc& file, std::int32_t row, const SScan& scan) {
    if (!file.raster.Fits(scan, 3)) return false;
    const std::size_t width = file.raster.width();
    SNoisDit &eightLevels = *ditherers->eightLevels, &fourLevels = *ditherers->fourLevels;
    for (std::size_t x = 0; x < width; ++x) {
        const auto ink = [&](std::size_t channel) { return 255 - scan.channels[channel][x]; };
        const int black =
            scan.channelCount > 3 ? std::max(ink(3) - std::min({ink(0), ink(1), ink(2)}), 0) : 0;
        const int cyan = SNoisDit_ScaleAndDither(eightLevels, std::min(ink(0) + black, 255));
        const int magenta = SNoisDit_ScaleAndDither(eightLevels, std::min(ink(1) + black, 255));
        const int yellow = SNoisDit_ScaleAndDither(fourLevels, std::min(ink(2) + black, 255));
        file.raster.line()[width - 1 - x] = static_cast<std::uint8_t>(32 * cyan + 4 * magenta + yellow);
    }
    return file.raster.Put(row);
}
