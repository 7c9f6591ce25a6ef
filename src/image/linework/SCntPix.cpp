#include "image/linework/SCntPix.h"

#include "base/files/DirAcces.h"
#include "base/numbers/SRandom.h"

#include <algorithm>
#include <utility>

struct SCntPix {
    std::size_t size = 0;
    std::size_t channels = 0;
    std::size_t colourCount = 0;
    SHypColPixel background = {};
    // Which of the n sub-pixels each of the 8 shows; the second way is the first seen from the other side.
    std::array<std::array<std::size_t, ShrScan_grid>, 2> sources = {};
    std::size_t columnWay = 0;
    std::size_t rowWay = 0;
    std::vector<std::uint16_t> matrix = {}; // row by row

    std::uint16_t scaled(std::size_t x, std::size_t y) const {
        return matrix[sources[rowWay][y] * size + sources[columnWay][x]];
    }
};

namespace {

constinit bool marksComplexPixels = false;
constinit bool scalesAtRandom = false; // so that dropped rows and columns don't line up

void ChooseNextWays(SCntPix& builder) {
    if (!scalesAtRandom) return;
    builder.columnWay = static_cast<std::size_t>(SRandom_Random() * 3.99999) % 2;
    builder.rowWay = static_cast<std::size_t>(SRandom_Random() * 3.99999) % 2;
}

void Over(const ShrScan& scan, std::size_t index, const SHypColPixel& below, SHypColPixel& colour) {
    const SHypColPixel& above = scan.lut[index];
    for (std::size_t c = 0; c < colour.size(); ++c)
        colour[c] = index == 0 || above[c] == 255 ? below[c] : above[c];
}

void Alone(const ShrScan& scan, std::size_t index, SHypColPixel& colour) {
    colour = scan.lut[index];
    if (index == 0) colour.fill(255);
}

} // namespace

void SCntPix_Body() {
    static constinit bool done = false;
    if (std::exchange(done, true)) return;
    marksComplexPixels = !DirAcces_EnvVar("CNTPIXMODE").empty();
    scalesAtRandom = DirAcces_CheckFlag("CNTRANDOMSCALE");
}

void Free(SCntPix* builder) noexcept {
    FreeRecord(builder);
}

Owned<SCntPix> SCntPix_Create(std::size_t size, std::size_t channels, std::size_t colourCount) {
    SCntPix_Body();
    if (size < 1 || size > SCntPix_mostSubPixels) return nullptr;
    auto builder = MakeOwned<SCntPix>(size, channels, std::min(colourCount, ShrScan_mostColours));
    builder->matrix.resize(size * size);
    for (std::size_t i = 0; i < ShrScan_grid; ++i) {
        const std::size_t source = ((i + 1) * size - 1) / ShrScan_grid; // the one in which it ends
        builder->sources[0][i] = source;
        builder->sources[1][ShrScan_grid - 1 - i] = size - 1 - source;
    }
    SRandom_Seed(0);
    return builder;
}

void SCntPix_Destroy(Owned<SCntPix>& builder) {
    builder = nullptr;
}

std::size_t SCntPix_SizeOf(const SCntPix& builder) {
    return builder.size;
}

void SCntPix_Reset(SCntPix* builder, std::span<const std::uint8_t> background) {
    if (!builder) return;
    SCntPix_ColorAssign(builder->channels, background, builder->background);
    std::ranges::fill(builder->matrix, 0);
}

void SCntPix_SetIndexPixel(SCntPix* builder, std::size_t x, std::size_t y, std::size_t index) {
    if (builder && x < builder->size && y < builder->size && index < builder->colourCount)
        builder->matrix[y * builder->size + x] = static_cast<std::uint16_t>(index);
}

bool SCntPix_GetC2Pixel(SCntPix* builder, ShrScanBitmapPixel& pixel) {
    if (!builder) return false;
    const std::uint16_t first = builder->matrix[0];
    std::uint16_t second = first;
    for (const std::uint16_t index : builder->matrix) {
        if (index == first || index == second) continue;
        if (second != first) return false;
        second = index;
    }
    pixel = {.index1 = second == first ? std::uint16_t{0} : second,
             .index0 = first,
             .colour = builder->background};
    for (std::size_t y = 0; y < ShrScan_grid; ++y) {
        for (std::size_t x = 0; x < ShrScan_grid; ++x) {
            if (builder->scaled(x, y) == pixel.index1) SCntPix_SetBit(pixel.mask, x, y);
        }
    }
    ChooseNextWays(*builder);
    return true;
}

void SCntPix_GetCNPixel(SCntPix* builder, ShrScanComplexPixel& pixel) {
    if (!builder) return;
    if (marksComplexPixels) {
        std::fill_n(pixel.colour.begin(), 16, 255);
        pixel.colour[1] = pixel.colour[2] = 0;
        pixel.indices.fill(0);
    } else {
        pixel.colour = builder->background;
        for (std::size_t i = 0; i < pixel.indices.size(); ++i)
            pixel.indices[i] = builder->scaled(i / ShrScan_grid, i % ShrScan_grid);
    }
    ChooseNextWays(*builder);
}

void SCntPix_SetBit(std::uint64_t& mask, std::size_t x, std::size_t y) {
    mask |= std::uint64_t{1} << (x + ShrScan_grid * y);
}

void SCntPix_ColorAssign(std::size_t channels, std::span<const std::uint8_t> source, SHypColPixel& target) {
    for (std::size_t c = 0; c < std::min({channels, source.size(), target.size() - 1}); ++c)
        target[c] = std::min<std::uint8_t>(source[c], 254);
}

void SCntPix_GetC2color(const ShrScan& scan, std::size_t k, std::size_t x, std::size_t y,
                        SHypColPixel& colour) {
    Over(scan, scan.bitmaps[k].at(x % 8, y % 8), scan.bitmaps[k].colour, colour);
}

void SCntPix_GetCNcolor(const ShrScan& scan, std::size_t k, std::size_t x, std::size_t y,
                        SHypColPixel& colour) {
    Over(scan, scan.complexes[k].at(x % 8, y % 8), scan.complexes[k].colour, colour);
}

void SCntPix_SpecialGetC2color(const ShrScan& scan, std::size_t k, std::size_t x, std::size_t y,
                               SHypColPixel& colour) {
    Alone(scan, scan.bitmaps[k].at(x % 8, y % 8), colour);
}

void SCntPix_SpecialGetCNcolor(const ShrScan& scan, std::size_t k, std::size_t x, std::size_t y,
                               SHypColPixel& colour) {
    Alone(scan, scan.complexes[k].at(x % 8, y % 8), colour);
}
