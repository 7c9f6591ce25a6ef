// Fills a flat path of device pixels by the even-odd rule: into a list of spans, or row by row into a mask.
//
// Create, perhaps clip, then take either the list or the rows. Failures are raised in section "ScanConv".
#pragma once

#include "base/Owned.h"
#include "layout/geometry/SPath2D.h"

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

struct SScan;

enum class ScanConvError : std::uint8_t {
    None = 0,
    NoMask = 1,
    NoConverter = 3,
    SmoothSpans = 4,
    ScanTooShort = 5
};
extern ScanConvError ScanConv_error;

enum class ScanConvMode : bool { Plain = false, Mask = true }; // Mask: smooth edges, 8 x 8 samples a pixel
enum class ScanConvOrder : bool { BottomUp = false, TopDown = true };

struct ScanSpan {
    std::int32_t y = 0;
    std::int32_t x0 = 0, x1 = 0; // both belong to it; x0 - 1 where two edges meet
    bool operator==(const ScanSpan&) const = default;
};
using ScanSpanList = std::vector<ScanSpan>; // in the order of the rows, each from the left

struct ScanConv;
void Free(ScanConv* converter) noexcept;

// Null for an empty path. At first the clip is the path's bounding box.
Owned<ScanConv> ScanConv_Create(ScanConvMode mode, ScanConvOrder order, const SPath2DIPath& path);
void ScanConv_Destroy(Owned<ScanConv>& converter);

// All four bounds belong to the clip, but for y1 in plain mode. The rows begin anew, at the clip's edge.
void ScanConv_Clip(ScanConv* converter, std::int32_t x0, std::int32_t y0, std::int32_t x1, std::int32_t y1);

void ScanConv_CreateSpanList(ScanConv* converter, ScanSpanList& list); // plain mode; clipped in y only
void ScanConv_FillMaskChan(ScanConv& converter, SScan& scan);          // the next row; 255 is inside

struct ScanEdge { // in samples
    std::uint32_t id = 0;
    std::int64_t ylo = 0, yhi = 0; // it crosses the scanlines from ylo to yhi - 1
    double startX = 0;             // at the end that the scan meets first
    double dxdy = 0;
    double x = 0; // on the current scanline
};
void ScanConv_PrintEdges(std::string_view title, std::int64_t scanline, std::span<const ScanEdge> edges);
