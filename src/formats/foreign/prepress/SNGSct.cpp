#include "formats/foreign/prepress/SNGSct.h"

#include "image/SScan.h"

#include <algorithm>

namespace {

constexpr std::size_t inks = 4;
constexpr NGSKind kind{.suffix = SNGSct_suffix,
                       .creator = "ConvPinp",
                       .letters = "CMYK",
                       .pixelDepth = 32,
                       .value0 = 25,
                       .value100 = 225,
                       .dataKind = NGSRaster::dataKind};

} // namespace

struct SNGSct {
    NGSRaster raster;
    NGSValueTable values = {};
};

void Free(SNGSct* file) noexcept {
    FreeRecord(file);
}

Owned<SNGSct> SNGSct_Open(std::string_view name, NGSImage& image) {
    auto file = MakeOwned<SNGSct>();
    NGSHeader header;
    if (!file->raster.Open(name, kind, header, image)) return nullptr;
    file->values = SNGSct_QuelorLUT(header.Number(NGSField::Value0), header.Number(NGSField::Value100));
    return file;
}

Owned<SNGSct> SNGSct_Create(std::string& name, std::int32_t width, std::int32_t height, double resolution) {
    auto file = MakeOwned<SNGSct>();
    if (!file->raster.Create(name, kind, {width, height, resolution, resolution}, 128)) return nullptr;
    file->values = SNGSct_NGSLUT(kind.value0, kind.value100);
    return file;
}

bool SNGSct_Close(Owned<SNGSct>& file) {
    const Owned<SNGSct> closed = std::move(file);
    return closed && closed->raster.Close();
}

bool SNGSct_GetScan(SNGSct& file, std::int32_t row, SScan& scan) {
    if (!file.raster.Fits(scan, inks) || !file.raster.Get(row, scan)) return false;
    const std::size_t width = file.raster.width();
    for (std::size_t ink = 0; ink < inks; ++ink) {
        const std::uint8_t* stored = file.raster.line() + ink;
        std::uint8_t* pixels = scan.channels[ink];
        for (std::size_t x = 0; x < width; ++x) pixels[width - 1 - x] = file.values[stored[inks * x]];
    }
    return true;
}

bool SNGSct_PutScan(SNGSct& file, std::int32_t row, const SScan& scan) {
    if (!file.raster.Fits(scan, inks)) return false;
    const std::size_t width = file.raster.width();
    for (std::size_t ink = 0; ink < inks; ++ink) {
        std::uint8_t* stored = file.raster.line() + ink;
        const std::uint8_t* pixels = scan.channels[ink];
        for (std::size_t x = 0; x < width; ++x) stored[inks * x] = file.values[pixels[width - 1 - x]];
    }
    return file.raster.Put(row);
}

NGSValueTable SNGSct_NGSLUT(std::uint8_t value0, std::uint8_t value100) {
    NGSValueTable table;
    for (int value = 0; std::uint8_t & entry : table)
        entry = static_cast<std::uint8_t>((255 - value++) * (value100 - value0) / 255 + value0);
    return table;
}

NGSValueTable SNGSct_QuelorLUT(std::uint32_t value0, std::uint32_t value100) {
    const std::int64_t low = std::min(value0, value100), high = std::max(value0, value100);
    NGSValueTable table;
    for (std::size_t i = 0; i < table.size(); ++i) {
        const auto stored = static_cast<std::int64_t>(i);
        const std::int64_t value = stored <= low   ? 1
                                   : stored > high ? 254
                                                   : (stored - low) * 253 / (high - low) + 1;
        table[i] = static_cast<std::uint8_t>(value0 <= value100 ? 255 - value : value);
    }
    return table;
}
