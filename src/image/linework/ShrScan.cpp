#include "image/linework/ShrScan.h"

#include "image/ScanOps.h"

#include <algorithm>
#include <cstring>
#include <numeric>

namespace {

constexpr std::size_t longestRun = 255;

void AppendEntry(ShrScan& scan, std::int32_t entry, std::size_t length) {
    scan.entries.push_back(entry);
    if (scan.withRuns) scan.runLengths.push_back(static_cast<std::uint8_t>(length));
    scan.pixelCount += length;
}

std::size_t Room(const ShrScan& scan) {
    return scan.capacity - std::min(scan.capacity, scan.entries.size());
}

bool IsTransparent(const SHypColPixel& colour, std::size_t channels) {
    return std::ranges::all_of(std::span(colour).first(std::min(channels, colour.size())),
                               [](std::uint8_t value) { return value == 255; });
}

// The first of the colours from..to that equals this one, else "to".
std::size_t FindColour(const ShrScanLUT& lut, std::size_t from, std::size_t to, const SHypColPixel& colour,
                       std::size_t channels) {
    while (from < to && !ShrScan_ColorEQ(lut[from], colour, channels)) ++from;
    return from;
}

std::size_t IndexAt(const ShrScan& scan, std::int32_t entry, std::size_t x, std::size_t y) {
    if (ShrScan_IsSimple(entry)) return static_cast<std::size_t>(entry);
    return entry < 0 ? scan.complexOf(entry).at(x, y) : scan.bitmapOf(entry).at(x, y);
}

} // namespace

void Free(ShrScan* scan) noexcept {
    FreeRecord(scan);
}

Owned<ShrScan> ShrScan_Create(std::int64_t pixels, bool withRuns) {
    if (pixels < 1) return nullptr;
    auto scan = MakeOwned<ShrScan>();
    scan->capacity = static_cast<std::size_t>(pixels);
    scan->withRuns = withRuns;
    scan->lut[0].fill(255);
    return scan;
}

void ShrScan_Destroy(Owned<ShrScan>& scan) {
    scan = nullptr;
}

void ShrScan_Erase(ShrScan* scan) {
    if (!scan) return;
    scan->pixelCount = 0;
    scan->entries.clear();
    scan->runLengths.clear();
    scan->bitmaps.clear();
    scan->complexes.clear();
}

void ShrScan_AssertSizes(ShrScan* scan, std::size_t bitmaps, std::size_t complexes) {
    if (!scan) return;
    scan->bitmaps.reserve(bitmaps);
    scan->complexes.reserve(complexes);
}

bool ShrScan_AppendSimpleRun(ShrScan* scan, std::int64_t count, std::uint16_t index) {
    if (!scan || index >= ShrScan_mostColours) return false;
    if (count < 1) return true;
    const auto pixels = static_cast<std::size_t>(count);
    if (!scan->withRuns) {
        if (pixels > Room(*scan)) return false;
        scan->entries.insert(scan->entries.end(), pixels, index);
        scan->pixelCount += pixels;
        return true;
    }
    if (!scan->entries.empty() && scan->entries.back() == index &&
        scan->runLengths.back() + pixels <= longestRun) {
        scan->runLengths.back() = static_cast<std::uint8_t>(scan->runLengths.back() + pixels);
        scan->pixelCount += pixels;
        return true;
    }
    if ((pixels + longestRun - 1) / longestRun > Room(*scan)) return false;
    for (std::size_t done = 0; done < pixels; done += longestRun)
        AppendEntry(*scan, index, std::min(longestRun, pixels - done));
    return true;
}

bool ShrScan_AppendBitmapPixel(ShrScan* scan, const ShrScanBitmapPixel& pixel) {
    if (!scan || Room(*scan) == 0) return false;
    AppendEntry(*scan, ShrScan_firstBitmap + static_cast<std::int32_t>(scan->bitmaps.size()), 1);
    scan->bitmaps.push_back(pixel);
    return true;
}

bool ShrScan_AppendComplexPixel(ShrScan* scan, const ShrScanComplexPixel& pixel) {
    if (!scan || Room(*scan) == 0) return false;
    AppendEntry(*scan, ~static_cast<std::int32_t>(scan->complexes.size()), 1);
    scan->complexes.push_back(pixel);
    return true;
}

bool ShrScan_AppendSpan(ShrScan& scan, const ShrScan& source, std::size_t start, std::size_t count) {
    const std::size_t end = start + count;
    std::size_t position = source.withRuns ? 0 : start;
    for (std::size_t i = position; start < end; ++i) {
        if (i >= source.entries.size()) return false;
        position += source.lengthOf(i);
        if (position <= start) continue;
        const std::int32_t entry = source.entries[i];
        const std::size_t length = std::min(position, end) - start;
        const bool appended = ShrScan_IsSimple(entry)
                                  ? ShrScan_AppendSimpleRun(&scan, static_cast<std::int64_t>(length),
                                                            static_cast<std::uint16_t>(entry))
                              : entry < 0 ? ShrScan_AppendComplexPixel(&scan, source.complexOf(entry))
                                          : ShrScan_AppendBitmapPixel(&scan, source.bitmapOf(entry));
        if (!appended) return false;
        start += length;
    }
    return true;
}

void ShrScan_GetColor(const ShrScan* scan, std::size_t position, std::size_t x, std::size_t y,
                      std::size_t channels, SHypColPixel& colour) {
    if (!scan) return;
    channels = std::min(channels, colour.size());
    const std::int32_t entry = position < scan->entries.size() ? scan->entries[position] : 0;
    if (ShrScan_IsSimple(entry)) {
        std::fill_n(colour.begin(), channels, 255);
    } else {
        colour = entry < 0 ? scan->complexOf(entry).colour : scan->bitmapOf(entry).colour;
    }
    const std::size_t index = IndexAt(*scan, entry, x, y);
    if (index == 0) return;
    for (std::size_t c = 0; c < channels; ++c) {
        if (scan->lut[index][c] != 255) colour[c] = scan->lut[index][c];
    }
}

void ShrScan_ExplodeLWonly(const ShrScan* scan, const std::array<SScan*, ShrScan_grid>& targets) {
    if (!scan) return;
    for (std::size_t y = 0; y < ShrScan_grid; ++y) {
        SScan* target = targets[y];
        target->entries = 0;
        target->length = scan->pixelCount * ShrScan_grid;
        for (std::size_t i = 0; i < scan->entries.size(); ++i) {
            const std::int32_t entry = scan->entries[i];
            const bool simple = ShrScan_IsSimple(entry);
            for (std::size_t x = 0; x < (simple ? 1 : ShrScan_grid); ++x) {
                ScanOps_AppendRun(target, simple ? scan->lengthOf(i) * ShrScan_grid : 1,
                                  scan->lut[IndexAt(*scan, entry, x, y)]);
                if (ScanOps_error != ScanOpsError::None) return;
            }
        }
    }
}

void ShrScan_Compress(const ShrScan* source, ShrScan* target) {
    if (!source || !target || !target->withRuns) return;
    if (source != target) {
        ShrScan_Erase(target);
        ShrScan_AppendSpan(*target, *source, 0, source->pixelCount);
        return;
    }
    std::vector<std::int32_t>& entries = target->entries;
    if (entries.size() != target->pixelCount) return; // they are runs already
    std::vector<std::uint8_t>& lengths = target->runLengths;
    lengths.clear();
    for (const std::int32_t entry : entries) {
        if (!lengths.empty() && entries[lengths.size() - 1] == entry && lengths.back() < longestRun) {
            ++lengths.back();
        } else {
            entries[lengths.size()] = entry;
            lengths.push_back(1);
        }
    }
    entries.resize(lengths.size());
}

void ShrScan_Uncompress(const ShrScan* source, ShrScan* target) {
    if (!source || !target || !source->withRuns || source == target) return;
    ShrScan_Erase(target);
    ShrScan_AppendSpan(*target, *source, 0, source->pixelCount);
}

void ShrScan_SiLUT2hrLUT(std::span<const SHypColPixel> imageColours, ShrScanLUT& lut) {
    std::copy_n(imageColours.begin(), std::min<std::size_t>(imageColours.size(), 256), lut.begin());
}

void ShrScan_CopyLUT(const ShrScanLUT& source, std::size_t count, ShrScanLUT& target) {
    std::memmove(target.data(), source.data(), std::min(count, source.size()) * sizeof(SHypColPixel));
}

bool ShrScan_ColorEQ(const SHypColPixel& a, const SHypColPixel& b, std::size_t channels) {
    return std::memcmp(a.data(), b.data(), std::min(channels, a.size())) == 0;
}

void ShrScan_ColorMux(SHypColPixel colour, ShrScanChannelMap map, SHypColPixel& result) {
    for (std::size_t c = 0; c < std::min(map.size(), result.size()); ++c) {
        switch (const std::uint32_t code = map[c]) {
        case 254:
            result[c] = 255;
            break; // transparent
        case 255:
            result[c] = 254;
            break; // white
        case 256:
            break; // a key that is made later
        default:
            result[c] = colour[code < colour.size() ? code : c];
        }
    }
}

void ShrScan_LutMux(std::span<SHypColPixel> colours, ShrScanChannelMap map) {
    for (SHypColPixel& colour : colours) ShrScan_ColorMux(colour, map, colour);
}

void ShrScan_MuxHRscan(ShrScan* scan, ShrScanChannelMap map) {
    if (!scan) return;
    for (auto& pixel : scan->bitmaps) ShrScan_ColorMux(pixel.colour, map, pixel.colour);
    for (auto& pixel : scan->complexes) ShrScan_ColorMux(pixel.colour, map, pixel.colour);
}

void ShrScan_LutMerge(ShrScanLUT& lut, std::size_t& lutCount, std::span<const SHypColPixel> source,
                      std::size_t channels, std::span<std::uint16_t> map) {
    if (!map.empty()) map[0] = 0;
    for (std::size_t i = 1; i < source.size(); ++i) {
        std::size_t index = FindColour(lut, 1, lutCount, source[i], channels);
        if (index == lut.size()) {
            index = 1;
        } else if (index >= lutCount) {
            lut[index] = source[i];
            lutCount = index + 1;
        }
        if (i < map.size()) map[i] = static_cast<std::uint16_t>(index);
    }
}

bool ShrScan_LutShrink(const ShrScan* scan, std::size_t channels, ShrScanIndexMap& map) {
    if (!scan) return false;
    std::iota(map.begin(), map.end(), std::uint16_t{0});
    bool changed = false;
    for (std::size_t k = 1; k < scan->lutCount; ++k) {
        const SHypColPixel& colour = scan->lut[k];
        const std::size_t first = IsTransparent(colour, channels) ? 0 : 1;
        map[k] = static_cast<std::uint16_t>(FindColour(scan->lut, first, k, colour, channels));
        changed = changed || map[k] != k;
    }
    return changed;
}

void ShrScan_TransposeHRscan(ShrScan* scan) {
    if (!scan || scan->translation.size() < ShrScan_mostColours) return;
    const std::vector<std::uint16_t>& map = scan->translation;
    for (std::int32_t& entry : scan->entries) {
        if (ShrScan_IsSimple(entry)) entry = map[static_cast<std::size_t>(entry)];
    }
    for (auto& pixel : scan->bitmaps) {
        pixel.index0 = map[pixel.index0];
        pixel.index1 = map[pixel.index1];
    }
    for (auto& pixel : scan->complexes) {
        for (std::uint16_t& index : pixel.indices) index = map[index];
    }
}

std::int32_t ShrScan_SimplifyBitmap(const ShrScanIndexMap& map, const ShrScanLUT& lut, std::size_t channels,
                                    const ShrScanBitmapPixel& pixel) {
    const std::uint16_t a = map[pixel.index0], b = map[pixel.index1];
    if (a == b) return a;
    const auto transparent = [&](std::size_t index) {
        return index == 0 || IsTransparent(lut[index], channels);
    };
    return transparent(a) && transparent(b) ? 0 : -1;
}

std::int32_t ShrScan_SimplifyComplex(const ShrScanIndexMap& map, const ShrScanComplexPixel& pixel) {
    const std::uint16_t first = map[pixel.indices[0]];
    return std::ranges::all_of(pixel.indices, [&](std::size_t index) { return map[index] == first; }) ? first
                                                                                                      : -1;
}

bool ShrScan_SizesOK(const ShrScan* scan) {
    if (!scan) return false;
    const std::size_t entries = scan->entries.size();
    if (entries > scan->capacity || entries < scan->bitmaps.size() + scan->complexes.size()) return false;
    if (!scan->withRuns) return scan->pixelCount == entries;
    if (scan->runLengths.size() != entries) return false;
    std::size_t pixels = 0;
    for (std::size_t i = 0; i < entries; ++i) {
        if (!ShrScan_IsSimple(scan->entries[i]) && scan->runLengths[i] != 1) return false;
        pixels += scan->runLengths[i];
    }
    return pixels == scan->pixelCount;
}

bool ShrScan_SanityCheck(const ShrScan* scan) {
    if (!ShrScan_SizesOK(scan)) return false;
    std::size_t bitmaps = 0, complexes = 0;
    for (const std::int32_t entry : scan->entries) {
        const bool right = ShrScan_IsSimple(entry) ? static_cast<std::size_t>(entry) < scan->lutCount
                           : entry < 0             ? static_cast<std::size_t>(~entry) == complexes++
                                       : static_cast<std::size_t>(entry - ShrScan_firstBitmap) == bitmaps++;
        if (!right) return false;
    }
    return bitmaps == scan->bitmaps.size() && complexes == scan->complexes.size();
}

bool ShrScan_BigSanityCheck(const ShrScan* scan) {
    if (!ShrScan_SanityCheck(scan)) return false;
    for (const auto& pixel : scan->bitmaps) {
        if (std::max(pixel.index0, pixel.index1) >= scan->lutCount) return false;
    }
    return std::ranges::all_of(scan->complexes, [&](const ShrScanComplexPixel& pixel) {
        return std::ranges::max(pixel.indices) < scan->lutCount;
    });
}
