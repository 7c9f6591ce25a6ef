#include "formats/foreign/prepress/SHeCNT.h"

#include "base/files/DirAcces.h"
#include "base/messages/BDebug.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "formats/common/FormatInput.h"
#include "image/SImage.h"
#include "image/SScan.h"

#include <algorithm>
#include <vector>

namespace {

constexpr int subPixels = 36;
constexpr std::uint16_t highestUsedFlag = 0x3FFF;
constexpr std::array<std::uint8_t, 4> markColour = {254, 254, 0, 254}; // at debugging level 2

struct Pixel {
    std::int32_t line = 0, x = 0;
    std::uint8_t weight = 0; // sub-pixels
    std::array<std::uint8_t, 4> colour = {};
};
using Pixels = std::vector<Pixel>;

bool ReadRecord(FormatInput& input, Pixel& pixel) {
    std::array<std::uint8_t, 16> bytes;
    input.Read(bytes);
    const auto word = [&](std::size_t at) {
        return LoadNumber<std::uint16_t>(&bytes[at], ByteOrder::BigEndian);
    };
    const int covered = std::popcount(word(4)) + std::popcount(word(6)) + std::popcount(word(8));
    pixel = {word(0), word(2), static_cast<std::uint8_t>(std::min(covered, subPixels))};
    for (std::size_t c = 0; c < pixel.colour.size(); ++c)
        pixel.colour[c] = bytes[10 + SHeCNT_byteOfChannel[c]];
    const bool used = word(14) <= highestUsedFlag;
    if (BDebug_debug) {
        BDebug_WriteString(SPrintf_Format("%5d%5d%10d%10d%6d%6d%6d  %s", pixel.x, pixel.line, covered,
                                          pixel.colour[0], pixel.colour[1], pixel.colour[2], pixel.colour[3],
                                          used ? "+" : "-"));
        BDebug_WriteLn();
    }
    return used && input.ok();
}

// Those that are used, in the file's order.
bool ReadPixels(std::string_view fileName, std::int32_t count, Pixels& pixels) {
    const ErrorLevel level;
    FormatInput input;
    if (!input.Open(fileName)) return false;
    for (std::int64_t read = 0; (count < 0 || read < count) && input.left() >= 16; ++read) {
        if (Pixel pixel; ReadRecord(input, pixel)) {
            pixels.push_back(pixel);
        } else if (count < 0) {
            break;
        }
    }
    return input.ok();
}

// By lines. Of two records for one pixel the later is blended first.
void Sort(Pixels& pixels) {
    std::ranges::reverse(pixels);
    std::ranges::stable_sort(pixels, {}, &Pixel::line);
}

void Blend(const Pixel& pixel, std::size_t at, SScan& scan) {
    for (std::size_t c = 0; c < pixel.colour.size() && std::cmp_less(c, scan.channelCount); ++c) {
        std::uint8_t& value = scan.channels[c][at];
        const int mixed = (value * (subPixels - pixel.weight) + pixel.colour[c] * pixel.weight) / subPixels;
        value = BDebug_debuglevel == 2 ? markColour[c] : static_cast<std::uint8_t>(mixed);
        scan.uniChannels.remove(c);
    }
}

// Neighbours in one line are done together, and only their span is rewritten.
bool Apply(const Pixels& pixels, SImage& image) {
    const auto scan = SScan_Create(image.channels, static_cast<std::size_t>(image.horiRes), false);
    if (!scan) return false;
    for (auto first = pixels.begin(); first != pixels.end();) {
        const auto end =
            std::find_if(first, pixels.end(), [&](const Pixel& p) { return p.line != first->line; });
        const std::span<const Pixel> some(std::exchange(first, end), end);
        const auto [left, right] = std::ranges::minmax(some, {}, &Pixel::x);
        const std::int32_t count = right.x - left.x + 1;
        image.getScan(image, left.x, left.line, count, scan);
        if (SImage_imgError != imgNone) return false;
        for (const Pixel& pixel : some) Blend(pixel, static_cast<std::size_t>(pixel.x - left.x), *scan);
        image.putScan(image, left.x, left.line, count, scan);
        if (SImage_imgError != imgNone) return false;
    }
    return true;
}

} // namespace

struct SHeCNT {
    Pixels pixels;
};

void Free(SHeCNT* contours) noexcept {
    FreeRecord(contours);
}

bool SHeCNT_NoContour() {
    return !DirAcces_EnvVar("NOCONTOUR").empty();
}

Owned<SHeCNT> SHeCNT_Create(std::int32_t lines, std::int32_t count, std::string_view fileName) {
    Pixels pixels;
    if (SHeCNT_NoContour() || count == 0 || !ReadPixels(fileName, count, pixels)) return nullptr;
    std::erase_if(pixels, [&](const Pixel& pixel) { return pixel.line >= lines; });
    Sort(pixels);
    return MakeOwned<SHeCNT>(std::move(pixels));
}

void SHeCNT_Destroy(Owned<SHeCNT>& contours) {
    contours = nullptr;
}

void SHeCNT_PatchScan(const SHeCNT* contours, std::int32_t x0, std::int32_t line, std::int32_t count,
                      SScan& scan) {
    if (!contours) return;
    for (const Pixel& pixel : std::ranges::equal_range(contours->pixels, line, {}, &Pixel::line)) {
        const std::int64_t at = std::int64_t{pixel.x} - x0;
        if (at >= 0 && at < count && std::cmp_less(at, scan.allocLength))
            Blend(pixel, static_cast<std::size_t>(at), scan);
    }
}

bool SHeCNT_ProcessContourData(std::string_view imageName, std::string_view contourName, std::int32_t count,
                               bool exchange, bool perPixel) {
    if (SHeCNT_NoContour()) return true;
    Pixels pixels;
    if (!ReadPixels(contourName, count, pixels)) return false;
    const ErrorLevel level;
    auto image = SImage_Open(imageName, true, SImageAccess::Update, SImageScanOrder::Random);
    if (!image) return false;
    if (exchange && !perPixel) {
        for (Pixel& pixel : pixels) pixel.line = image->vertRes - 1 - std::exchange(pixel.x, pixel.line);
        Sort(pixels);
    }
    std::erase_if(pixels, [&](const Pixel& pixel) {
        return pixel.line < 0 || pixel.line >= image->vertRes || pixel.x >= image->horiRes;
    });
    const bool applied = Apply(pixels, *image);
    SImage_Close(image);
    return applied && SImage_imgError == imgNone;
}
