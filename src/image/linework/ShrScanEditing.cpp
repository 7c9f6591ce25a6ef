// Spans and geometry of high-resolution scans.
#include "image/linework/ShrScan.h"

#include "image/SScan.h"

#include <algorithm>
#include <utility>

namespace {

struct Pixels {
    std::vector<std::int32_t> entries;
    std::vector<ShrScanBitmapPixel> bitmaps;
    std::vector<ShrScanComplexPixel> complexes;
};
constinit Lasting<Pixels> spare; // changes places with the storage of the scan that is edited

std::size_t Within(const ShrScan& scan, std::size_t start, std::size_t count) {
    return scan.withRuns || start > scan.entries.size() ? 0 : std::min(count, scan.entries.size() - start);
}

// The selected pixels of the target's span become the source's, or transparent without one.
void Overwrite(const ShrScan* source, ShrScan& target, std::size_t sourceStart, std::size_t targetStart,
               std::size_t count, std::size_t maskStart, const SScan* mask) {
    count = Within(target, targetStart, source ? Within(*source, sourceStart, count) : count);
    if (count == 0) return;
    std::span<const std::uint8_t> selected;
    if (mask && mask->hasMask && maskStart < mask->length) {
        selected = {mask->channels[static_cast<std::size_t>(mask->channelCount - 1)] + maskStart,
                    mask->length - maskStart};
    }

    Pixels& made = *spare;
    made.entries.clear();
    made.bitmaps.clear();
    made.complexes.clear();
    for (std::size_t x = 0; x < target.entries.size(); ++x) {
        const std::size_t i = x - targetStart;
        const bool replaced = x >= targetStart && i < count && (i >= selected.size() || selected[i] != 0);
        const ShrScan* from = replaced ? source : &target;
        std::int32_t entry = from ? from->entries[replaced ? sourceStart + i : x] : 0;
        if (entry < 0) {
            made.complexes.push_back(from->complexOf(entry));
            entry = -static_cast<std::int32_t>(made.complexes.size());
        } else if (entry >= ShrScan_firstBitmap) {
            made.bitmaps.push_back(from->bitmapOf(entry));
            entry = ShrScan_firstBitmap + static_cast<std::int32_t>(made.bitmaps.size() - 1);
        }
        made.entries.push_back(entry);
    }
    target.entries.swap(made.entries);
    target.bitmaps.swap(made.bitmaps);
    target.complexes.swap(made.complexes);
}

void CopyPixels(const ShrScan& source, ShrScan& target) {
    if (&source == &target) return;
    ShrScan_Erase(&target);
    if (source.withRuns != target.withRuns || source.entries.size() > target.capacity) {
        ShrScan_AppendSpan(target, source, 0, source.pixelCount);
        return;
    }
    target.pixelCount = source.pixelCount;
    target.entries = source.entries;
    target.runLengths = source.runLengths;
    target.bitmaps = source.bitmaps;
    target.complexes = source.complexes;
}

// Where a new sub-pixel comes from: x and y change places first, then either may count backwards.
struct Origin {
    bool exchanged, backX, backY;

    std::pair<std::size_t, std::size_t> of(std::size_t x, std::size_t y) const {
        if (exchanged) std::swap(x, y);
        return {backX ? 7 - x : x, backY ? 7 - y : y};
    }
};
constexpr Origin flipped = {true, false, false};

Origin OriginOf(ShrScanMirror mirror) {
    return {false, mirror == ShrScanMirror::LeftRight || mirror == ShrScanMirror::Both,
            mirror == ShrScanMirror::TopBottom || mirror == ShrScanMirror::Both};
}

Origin OriginOf(ShrScanTurn turn) {
    return {true, turn == ShrScanTurn::Right, turn == ShrScanTurn::Left};
}

std::uint64_t Moved(std::uint64_t mask, Origin origin) {
    std::uint64_t result = 0;
    for (std::size_t bit = 0; bit < 64; ++bit) {
        const auto [x, y] = origin.of(bit % 8, bit / 8);
        result |= (mask >> (x + 8 * y) & 1) << bit;
    }
    return result;
}

ShrScanComplexPixel Moved(const ShrScanComplexPixel& pixel, Origin origin) {
    ShrScanComplexPixel result = pixel;
    for (std::size_t element = 0; element < 64; ++element) {
        const auto [x, y] = origin.of(element / 8, element % 8);
        result.indices[element] = pixel.at(x, y);
    }
    return result;
}

void MoveSubPixels(ShrScan& scan, Origin origin) {
    for (auto& pixel : scan.bitmaps) pixel.mask = Moved(pixel.mask, origin);
    for (auto& pixel : scan.complexes) pixel = Moved(pixel, origin);
}

} // namespace

void ShrScan_PartialErase(ShrScan* scan, std::size_t start, std::size_t count) {
    ShrScan_MaskErase(scan, start, count, nullptr);
}

void ShrScan_MaskErase(ShrScan* scan, std::size_t start, std::size_t count, const SScan* mask) {
    if (!scan) return;
    Overwrite(nullptr, *scan, 0, start, count, 0, mask);
    if (scan->lutCount > 0) return;
    scan->lut[0].fill(255);
    scan->lutCount = 1;
}

void ShrScan_MergeSpan(const ShrScan* source, ShrScan* target, std::size_t sourceStart,
                       std::size_t targetStart, std::size_t count) {
    if (source && target) Overwrite(source, *target, sourceStart, targetStart, count, 0, nullptr);
}

void ShrScan_Merge(ShrScan* source, ShrScan* target, std::size_t sourceStart, std::size_t targetStart,
                   std::size_t count) {
    ShrScan_MaskMerge(source, target, sourceStart, targetStart, count, 0, nullptr);
}

void ShrScan_MaskMerge(ShrScan* source, ShrScan* target, std::size_t sourceStart, std::size_t targetStart,
                       std::size_t count, std::size_t maskStart, const SScan* mask) {
    if (!source || !target) return;
    ShrScan_TransposeHRscan(source);
    Overwrite(source, *target, sourceStart, targetStart, count, maskStart, mask);
}

void ShrScan_Mirror(const ShrScan* source, ShrScan* target, ShrScanMirror mirror) {
    if (!source || !target || mirror == ShrScanMirror::None) return;
    CopyPixels(*source, *target);
    MoveSubPixels(*target, OriginOf(mirror));
    if (mirror == ShrScanMirror::TopBottom) return;

    std::ranges::reverse(target->entries);
    std::ranges::reverse(target->runLengths);
    std::ranges::reverse(target->bitmaps);
    std::ranges::reverse(target->complexes);
    std::int32_t bitmap = ShrScan_firstBitmap, complex = -1;
    for (std::int32_t& entry : target->entries) {
        if (!ShrScan_IsSimple(entry)) entry = entry < 0 ? complex-- : bitmap++;
    }
}

void ShrScan_Rot90(const ShrScan* source, ShrScan* target, ShrScanTurn turn) {
    if (!source || !target) return;
    CopyPixels(*source, *target);
    MoveSubPixels(*target, OriginOf(turn));
}

std::uint64_t ShrScan_MirrorBitmap(std::uint64_t mask, ShrScanMirror mirror) {
    return Moved(mask, OriginOf(mirror));
}

std::uint64_t ShrScan_Rot90Bitmap(std::uint64_t mask, ShrScanTurn turn) {
    return Moved(mask, OriginOf(turn));
}

std::uint64_t ShrScan_Flip90Bitmap(std::uint64_t mask) {
    return Moved(mask, flipped);
}

ShrScanComplexPixel ShrScan_MirrorComplex(const ShrScanComplexPixel& pixel, ShrScanMirror mirror) {
    return Moved(pixel, OriginOf(mirror));
}

ShrScanComplexPixel ShrScan_Rot90Complex(const ShrScanComplexPixel& pixel, ShrScanTurn turn) {
    return Moved(pixel, OriginOf(turn));
}

ShrScanComplexPixel ShrScan_Flip90Complex(const ShrScanComplexPixel& pixel) {
    return Moved(pixel, flipped);
}
