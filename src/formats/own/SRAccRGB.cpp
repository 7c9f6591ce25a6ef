#include "formats/own/SRAccRGB.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "formats/common/FormatInput.h"
#include "formats/own/SRGBIO.h"

#include <algorithm>
#include <optional>
#include <vector>

namespace {

constexpr std::int32_t cachedPixels = 200000; // of all rows together

using Pixel = std::array<std::uint8_t, 3>;

struct Row {
    std::int64_t offset = 0;  // of its first run
    std::int32_t skipped = 0; // pixels of that run which belong to the row above
    std::vector<Pixel> cache;
    std::int32_t cacheStart = 0;
};

} // namespace

struct SRAccRGB {
    FormatInput input;
    std::int32_t width, cacheWidth;
    std::vector<Row> rows;
    std::optional<std::size_t> loaded;
    std::vector<Pixel> line;
};

namespace {

std::int32_t NextRun(FormatInput& input, Pixel& pixel) {
    for (std::uint8_t& byte : pixel) byte = input.Byte();
    return input.Byte() + 1;
}

bool FindRows(SRAccRGB& rgb) {
    std::int32_t length = 0, surplus = 0;
    for (std::size_t y = rgb.rows.size(); y-- > 0 && rgb.input.ok();) {
        rgb.rows[y].offset = rgb.input.position() - (surplus > 0 ? SRGBIO_runSize : 0);
        rgb.rows[y].skipped = surplus > 0 ? length - surplus : 0;
        for (Pixel pixel; surplus < rgb.width && rgb.input.ok(); surplus += length)
            length = NextRun(rgb.input, pixel);
        surplus -= rgb.width;
        if (y % 16 == 0) BFileIO_WriteChar(BFileIO_StdErr(), '.');
    }
    return rgb.input.ok();
}

// Keeps the pixels around the column where the caller is at work.
void SRAccRGB_SwapOut(SRAccRGB& rgb, std::int32_t x) {
    if (!rgb.loaded) return;
    Row& row = rgb.rows[*rgb.loaded];
    row.cacheStart = std::clamp(x - rgb.cacheWidth / 2, 0, rgb.width - rgb.cacheWidth);
    const auto start = rgb.line.begin() + row.cacheStart;
    row.cache.assign(start, start + rgb.cacheWidth);
}

bool SRAccRGB_LoadLine(SRAccRGB& rgb, std::size_t y) {
    rgb.input.Seek(rgb.rows[y].offset);
    for (std::int32_t x = -rgb.rows[y].skipped; x < rgb.width && rgb.input.ok();) {
        Pixel pixel;
        const auto from = rgb.line.begin() + std::max(x, 0);
        x += NextRun(rgb.input, pixel);
        std::fill(from, rgb.line.begin() + std::clamp(x, 0, rgb.width), pixel);
    }
    rgb.loaded = rgb.input.ok() ? std::optional(y) : std::nullopt;
    return rgb.input.ok();
}

std::nullptr_t Refuse(Owned<SRAccRGB>& rgb, std::string_view name, std::uint32_t message) {
    rgb = nullptr;
    Messages_SupplyAdditionalInfo(name);
    Messages_Error("SRAccRGB", message);
    FileIO_ioError = ioFailed;
    return nullptr;
}

} // namespace

void Free(SRAccRGB* rgb) noexcept {
    FreeRecord(rgb);
}

Owned<SRAccRGB> SRAccRGB_RGBopenFile(std::string_view name, std::int32_t& width, std::int32_t& height) {
    auto rgb = MakeOwned<SRAccRGB>();
    if (!rgb->input.Take(DirAcces_PathLookup("RGB", name, FileAccessMode::Read))) {
        if (FileIO_ioError == ioNone) FileIO_ioError = ioNotFound;
        return nullptr;
    }
    height = rgb->input.Number<std::uint16_t>(ByteOrder::BigEndian);
    width = rgb->input.Number<std::uint16_t>(ByteOrder::BigEndian);
    if (std::min(width, height) < 1 || std::max(width, height) > SRAccRGB_longestSide)
        return Refuse(rgb, name, 1);
    rgb->width = width;
    rgb->cacheWidth = std::min(width, cachedPixels / height);
    rgb->rows.resize(static_cast<std::size_t>(height));
    rgb->line.resize(static_cast<std::size_t>(width));
    if (!FindRows(*rgb)) return Refuse(rgb, name, 2);
    return rgb;
}

void SRAccRGB_RGBcloseFile(Owned<SRAccRGB>& rgb) {
    rgb = nullptr;
}

bool SRAccRGB_RGBgetScan(SRAccRGB& rgb, std::int32_t x, std::int32_t row, std::int32_t count,
                         BytesOut bytes) {
    const auto y = static_cast<std::size_t>(row), size = static_cast<std::size_t>(count) * sizeof(Pixel);
    if (x < 0 || count < 0 || count > rgb.width - x || y >= rgb.rows.size() || bytes.size() < size)
        return false;
    if (count == 0) return true;
    const Pixel* pixels = rgb.line.data() + x;
    if (const Row& kept = rgb.rows[y]; rgb.loaded != y) {
        if (x >= kept.cacheStart && x + count <= kept.cacheStart + std::ssize(kept.cache)) {
            pixels = kept.cache.data() + (x - kept.cacheStart);
        } else {
            SRAccRGB_SwapOut(rgb, x);
            if (!SRAccRGB_LoadLine(rgb, y)) return false;
        }
    }
    std::memcpy(bytes.data(), pixels, size);
    return true;
}

bool SRAccRGB_RGBreadPixel(SRAccRGB& rgb, std::int32_t x, std::int32_t row,
                           std::array<std::uint8_t, 3>& pixel) {
    return SRAccRGB_RGBgetScan(rgb, x, row, 1, pixel);
}
