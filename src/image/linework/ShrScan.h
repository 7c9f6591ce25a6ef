// High-resolution scans: lines whose pixels are plain colours or grids of 8 x 8 sub-pixels.
//
// In the colour table 255 is transparent and 254 opaque white; index 0 is transparent as a whole. Sub-pixel
// (0, 0) is the lower left one. Null scans are accepted where a pointer is taken; nothing here raises.
#pragma once

#include "base/Owned.h"
#include "image/SHypCol.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

struct SScan;

inline constexpr std::size_t ShrScan_mostColours = 8192;
inline constexpr std::size_t ShrScan_grid = 8; // sub-pixels along each side
using ShrScanLUT = std::array<SHypColPixel, ShrScan_mostColours>;
using ShrScanIndexMap = std::array<std::uint16_t, ShrScan_mostColours>;

// A pixel's own colour shows wherever that of a sub-pixel is transparent.
struct ShrScanBitmapPixel {
    std::uint64_t mask = 0;   // bit x + 8 y
    std::uint16_t index1 = 0; // of the set bits
    std::uint16_t index0 = 0;
    SHypColPixel colour = {};
    std::uint16_t at(std::size_t x, std::size_t y) const { return mask >> (x + 8 * y) & 1 ? index1 : index0; }
    bool operator==(const ShrScanBitmapPixel&) const = default;
};

struct ShrScanComplexPixel {
    std::array<std::uint16_t, 64> indices = {}; // element 8 x + y: the other way round than a mask
    SHypColPixel colour = {};
    std::uint16_t at(std::size_t x, std::size_t y) const { return indices[8 * x + y]; }
    bool operator==(const ShrScanComplexPixel&) const = default;
};

// An entry is a colour index, 8192 + k for bitmap pixel k, or ~k for complex pixel k. Both kinds of pixels
// are numbered in the order of their entries.
inline constexpr std::int32_t ShrScan_firstBitmap = 8192;
constexpr bool ShrScan_IsSimple(std::int32_t entry) {
    return entry >= 0 && entry < ShrScan_firstBitmap;
}

struct ShrScan {
    std::size_t pixelCount = 0;
    std::vector<std::int32_t> entries;
    std::vector<std::uint8_t> runLengths; // one for each entry, when it has runs
    bool withRuns = false;                // else an entry is a pixel
    std::size_t capacity = 0;             // the most entries
    std::vector<ShrScanBitmapPixel> bitmaps;
    std::vector<ShrScanComplexPixel> complexes;
    ShrScanLUT lut = {};
    std::size_t lutCount = 1;
    std::vector<std::uint16_t> translation; // of all indices, or empty

    std::size_t lengthOf(std::size_t entry) const { return withRuns ? runLengths[entry] : 1; }
    const ShrScanBitmapPixel& bitmapOf(std::int32_t entry) const {
        return bitmaps[static_cast<std::size_t>(entry - ShrScan_firstBitmap)];
    }
    const ShrScanComplexPixel& complexOf(std::int32_t entry) const {
        return complexes[static_cast<std::size_t>(~entry)];
    }
};
void Free(ShrScan* scan) noexcept;

Owned<ShrScan> ShrScan_Create(std::int64_t pixels, bool withRuns); // null for less than one
void ShrScan_Destroy(Owned<ShrScan>& scan);
void ShrScan_Erase(ShrScan* scan); // the colour table and the storage stay
void ShrScan_AssertSizes(ShrScan* scan, std::size_t bitmaps, std::size_t complexes);

// FALSE, and nothing is appended, when the capacity doesn't allow it or the table has no such index.
bool ShrScan_AppendSimpleRun(ShrScan* scan, std::int64_t count, std::uint16_t index);
bool ShrScan_AppendBitmapPixel(ShrScan* scan, const ShrScanBitmapPixel& pixel);
bool ShrScan_AppendComplexPixel(ShrScan* scan, const ShrScanComplexPixel& pixel);
// Pixels of another scan, in either form. FALSE when one of the two ends too soon.
bool ShrScan_AppendSpan(ShrScan& scan, const ShrScan& source, std::size_t start, std::size_t count);

// Of a sub-pixel of the entry at that position; white behind the last one.
void ShrScan_GetColor(const ShrScan* scan, std::size_t position, std::size_t x, std::size_t y,
                      std::size_t channels, SHypColPixel& colour);
// Into one scan of runs for each sub-row, in the colours of the table alone.
void ShrScan_ExplodeLWonly(const ShrScan* scan, const std::array<SScan*, ShrScan_grid>& targets);
void ShrScan_Compress(const ShrScan* source, ShrScan* target);   // they may be one
void ShrScan_Uncompress(const ShrScan* source, ShrScan* target); // they may not

// ---- Colours. A channel map has the codes of Smuxchan. ---------------------------------------------

using ShrScanChannelMap = std::span<const std::uint32_t>; // one code for each output channel

void ShrScan_SiLUT2hrLUT(std::span<const SHypColPixel> imageColours, ShrScanLUT& lut);
void ShrScan_CopyLUT(const ShrScanLUT& source, std::size_t count, ShrScanLUT& target); // the first ones
bool ShrScan_ColorEQ(const SHypColPixel& a, const SHypColPixel& b, std::size_t channels);
void ShrScan_ColorMux(SHypColPixel colour, ShrScanChannelMap map, SHypColPixel& result);
void ShrScan_LutMux(std::span<SHypColPixel> colours, ShrScanChannelMap map);
void ShrScan_MuxHRscan(ShrScan* scan, ShrScanChannelMap map); // the pixels' own colours

// Adds the colours that are new; the map tells where each one is now. In a full table that is index 1.
void ShrScan_LutMerge(ShrScanLUT& lut, std::size_t& lutCount, std::span<const SHypColPixel> source,
                      std::size_t channels, std::span<std::uint16_t> map);
// Maps each colour to the first that equals it; tells whether there are such.
bool ShrScan_LutShrink(const ShrScan* scan, std::size_t channels, ShrScanIndexMap& map);
void ShrScan_TransposeHRscan(ShrScan* scan); // applies its translation

// The index that the whole pixel has under the map, or -1.
std::int32_t ShrScan_SimplifyBitmap(const ShrScanIndexMap& map, const ShrScanLUT& lut, std::size_t channels,
                                    const ShrScanBitmapPixel& pixel);
std::int32_t ShrScan_SimplifyComplex(const ShrScanIndexMap& map, const ShrScanComplexPixel& pixel);

// Each includes the one before: the counts; the entries; the indices of the sub-pixels.
bool ShrScan_SizesOK(const ShrScan* scan);
bool ShrScan_SanityCheck(const ShrScan* scan);
bool ShrScan_BigSanityCheck(const ShrScan* scan);

// ---- Spans of scans without runs; they are cut at the end of either scan. --------------------------
//
// A mask selects where its last channel isn't 0, and everything behind its end; none selects all.

void ShrScan_PartialErase(ShrScan* scan, std::size_t start, std::size_t count);
void ShrScan_MaskErase(ShrScan* scan, std::size_t start, std::size_t count, const SScan* mask);
void ShrScan_MergeSpan(const ShrScan* source, ShrScan* target, std::size_t sourceStart,
                       std::size_t targetStart, std::size_t count);
// These two apply the source's translation first.
void ShrScan_Merge(ShrScan* source, ShrScan* target, std::size_t sourceStart, std::size_t targetStart,
                   std::size_t count);
void ShrScan_MaskMerge(ShrScan* source, ShrScan* target, std::size_t sourceStart, std::size_t targetStart,
                       std::size_t count, std::size_t maskStart, const SScan* mask);

// ---- Geometry. Source and target may be one. -------------------------------------------------------

enum class ShrScanMirror : std::uint8_t { None = 0, LeftRight = 1, TopBottom = 2, Both = 3 };
enum class ShrScanTurn : bool {
    Left = false, // new (x, y) is old (y, 7 - x)
    Right = true  // new (x, y) is old (7 - y, x)
};

void ShrScan_Mirror(const ShrScan* source, ShrScan* target, ShrScanMirror mirror);
void ShrScan_Rot90(const ShrScan* source, ShrScan* target, ShrScanTurn turn); // each pixel in its place

std::uint64_t ShrScan_MirrorBitmap(std::uint64_t mask, ShrScanMirror mirror);
std::uint64_t ShrScan_Rot90Bitmap(std::uint64_t mask, ShrScanTurn turn);
std::uint64_t ShrScan_Flip90Bitmap(std::uint64_t mask); // x and y change places
ShrScanComplexPixel ShrScan_MirrorComplex(const ShrScanComplexPixel& pixel, ShrScanMirror mirror);
ShrScanComplexPixel ShrScan_Rot90Complex(const ShrScanComplexPixel& pixel, ShrScanTurn turn);
ShrScanComplexPixel ShrScan_Flip90Complex(const ShrScanComplexPixel& pixel);
