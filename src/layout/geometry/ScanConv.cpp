#include "layout/geometry/ScanConv.h"

#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "image/SScan.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

constinit ScanConvError ScanConv_error = ScanConvError::None;

namespace {

constexpr std::int64_t maskSamples = 8;

// From this sample of a row on, so many more of its scanlines are inside.
struct Step {
    std::int64_t x;
    int change;
};

} // namespace

struct ScanConv {
    std::int64_t factor; // samples for a pixel, along each axis
    bool topDown;
    std::vector<ScanEdge> edges; // as the scan meets them
    std::int64_t pathY0 = 0, pathY1 = 0;
    std::int64_t x0 = 0, y0 = 0, x1 = 0, y1 = 0; // the clip in samples, without x1 and y1

    std::int64_t scanline = 0; // the next one
    std::size_t nextEdge = 0;
    std::vector<ScanEdge> active; // from the left
    std::vector<Step> steps;
};

namespace {

void Fail(ScanConvError code) {
    ScanConv_error = code;
    Messages_Error("ScanConv", static_cast<std::uint32_t>(code));
}

void AddEdge(ScanConv& c, SPath2DIPoint low, SPath2DIPoint high) {
    if (low.y == high.y) return;
    if (low.y > high.y) std::swap(low, high);
    const double dx = static_cast<double>(high.x) - low.x, dy = static_cast<double>(high.y) - low.y;
    c.edges.push_back({static_cast<std::uint32_t>(c.edges.size() + 1), low.y * c.factor, high.y * c.factor,
                       static_cast<double>((c.topDown ? high : low).x * c.factor), dx / dy});
}

void AddEdges(ScanConv& c, const SPath2DIPath& path) {
    SPath2DIPoint start = path[0], current = start;
    for (const SPath2DIPoint& point : path) {
        if (SPath2D_Continues(point.flags)) {
            AddEdge(c, current, point);
            current = point;
        } else if (point.flags & pathMoveTo) {
            AddEdge(c, current, start);
            start = current = point;
        }
    }
    AddEdge(c, current, start);
    std::ranges::sort(c.edges, {}, [&](const ScanEdge& edge) { return c.topDown ? -edge.yhi : edge.ylo; });
}

void Rewind(ScanConv& c, std::int64_t y0, std::int64_t y1) {
    c.scanline = c.topDown ? y1 - 1 : y0;
    c.nextEdge = 0;
    c.active.clear();
}

// Calls span(first, behind the last) for what is inside on the next scanline. An edge counts with its x on
// that side of the scanline from which the scan comes.
template <class Span> void ScanOneLine(ScanConv& c, Span span) {
    const std::int64_t y = c.scanline;
    c.scanline += c.topDown ? -1 : 1;
    if (y < c.y0 || y >= c.y1) return;
    const auto met = [&](const ScanEdge& edge) { return c.topDown ? y < edge.yhi : y >= edge.ylo; };
    while (c.nextEdge < c.edges.size() && met(c.edges[c.nextEdge])) c.active.push_back(c.edges[c.nextEdge++]);
    std::erase_if(c.active, [&](const ScanEdge& edge) { return y < edge.ylo || y >= edge.yhi; });
    for (ScanEdge& edge : c.active)
        edge.x = edge.startX + static_cast<double>(c.topDown ? y + 1 - edge.yhi : y - edge.ylo) * edge.dxdy;
    if (!std::ranges::is_sorted(c.active, {}, &ScanEdge::x)) std::ranges::sort(c.active, {}, &ScanEdge::x);

    const auto sample = [&](std::size_t i) {
        return static_cast<std::int64_t>(std::floor(c.active[i].x + 0.5));
    };
    for (std::size_t i = 0; i + 1 < c.active.size(); i += 2) span(sample(i), sample(i + 1));
}

// Writes each byte once: between the pixels that hold a step, the cover is even.
void PaintSteps(std::span<const Step> steps, std::int64_t factor, std::uint8_t* row, std::int64_t width) {
    const int shift = factor == 1 ? 0 : std::countr_zero(std::uint64_t{maskSamples});
    const auto shade = [&](std::int64_t samples) {
        return static_cast<std::uint8_t>(samples * 255 >> 2 * shift);
    };
    std::int64_t done = 0, inside = 0;
    for (auto step = steps.begin(); step != steps.end() && step->x >> shift < width;) {
        const std::int64_t pixel = step->x >> shift, end = (pixel + 1) * factor;
        std::int64_t samples = inside * factor;
        if (pixel > done) std::memset(row + done, shade(samples), static_cast<std::size_t>(pixel - done));
        for (; step != steps.end() && step->x < end; ++step) {
            samples += step->change * (end - step->x);
            inside += step->change;
        }
        row[pixel] = shade(samples);
        done = pixel + 1;
    }
    std::memset(row + done, shade(inside * factor), static_cast<std::size_t>(width - done));
}

} // namespace

void Free(ScanConv* converter) noexcept {
    FreeRecord(converter);
}

Owned<ScanConv> ScanConv_Create(ScanConvMode mode, ScanConvOrder order, const SPath2DIPath& path) {
    if (path.empty()) return nullptr;
    auto c = MakeOwned<ScanConv>();
    c->factor = mode == ScanConvMode::Mask ? maskSamples : 1;
    c->topDown = order == ScanConvOrder::TopDown;
    AddEdges(*c, path);
    const auto [left, right] = std::ranges::minmax(path, {}, &SPath2DIPoint::x);
    const auto [bottom, top] = std::ranges::minmax(path, {}, &SPath2DIPoint::y);
    c->x0 = left.x * c->factor;
    c->x1 = right.x * c->factor + c->factor;
    c->y0 = c->pathY0 = bottom.y * c->factor;
    c->y1 = c->pathY1 = top.y * c->factor;
    Rewind(*c, c->y0, c->y1);
    return c;
}

void ScanConv_Destroy(Owned<ScanConv>& converter) {
    converter = nullptr;
}

void ScanConv_Clip(ScanConv* converter, std::int32_t x0, std::int32_t y0, std::int32_t x1, std::int32_t y1) {
    if (!converter) return;
    ScanConv& c = *converter;
    c.x0 = x0 * c.factor;
    c.x1 = std::max(c.x0, x1 * c.factor + c.factor);
    c.y0 = y0 * c.factor;
    c.y1 = y1 * c.factor + (c.factor == 1 ? 0 : c.factor);
    Rewind(c, c.y0, c.y1);
}

void ScanConv_CreateSpanList(ScanConv* converter, ScanSpanList& list) {
    ScanConv_error = ScanConvError::None;
    if (!converter) return Fail(ScanConvError::NoConverter);
    ScanConv& c = *converter;
    if (c.factor != 1) return Fail(ScanConvError::SmoothSpans);
    list.clear();
    const std::int64_t y0 = std::max(c.y0, c.pathY0), y1 = std::min(c.y1, c.pathY1);
    for (Rewind(c, y0, y1); c.scanline >= y0 && c.scanline < y1;) {
        const auto y = static_cast<std::int32_t>(c.scanline);
        ScanOneLine(c, [&](std::int64_t from, std::int64_t to) {
            list.push_back({y, static_cast<std::int32_t>(from), static_cast<std::int32_t>(to - 1)});
        });
    }
}

void ScanConv_FillMaskChan(ScanConv& c, SScan& scan) {
    ScanConv_error = ScanConvError::None;
    const std::int64_t width = (c.x1 - c.x0) / c.factor;
    if (static_cast<std::size_t>(width) > scan.allocLength) return Fail(ScanConvError::ScanTooShort);
    if (!scan.hasMask) return Fail(ScanConvError::NoMask);

    c.steps.clear();
    for (std::int64_t i = 0; i < c.factor; ++i) {
        ScanOneLine(c, [&](std::int64_t from, std::int64_t to) {
            from = std::max(from, c.x0);
            to = std::min(to, c.x1);
            if (from >= to) return;
            c.steps.push_back({from - c.x0, 1});
            c.steps.push_back({to - c.x0, -1});
        });
    }
    std::ranges::sort(c.steps, {}, &Step::x);

    const auto mask = static_cast<std::size_t>(scan.maskChannel);
    scan.length = scan.entries = static_cast<std::size_t>(width);
    scan.uniChannels.remove(mask);
    PaintSteps(c.steps, c.factor, scan.channels[mask], width);
}

void ScanConv_PrintEdges(std::string_view title, std::int64_t scanline, std::span<const ScanEdge> edges) {
    const auto name = [&](std::size_t i) {
        return i < edges.size() ? SPrintf_Format("%2d ", edges[i].id) : " NIL ";
    };
    std::string text = std::string(title) + '\n';
    for (std::size_t i = 0; i < edges.size(); ++i) {
        const ScanEdge& edge = edges[i];
        text += SPrintf_Format("Scanline %3d Edge = %2d%8.3f%8.3f%8.3f%8.3f    prev, next = %s%s\n", scanline,
                               edge.id, edge.x, static_cast<double>(edge.ylo), static_cast<double>(edge.yhi),
                               edge.dxdy, name(i - 1), name(i + 1));
    }
    OutIn_WriteStringLn(FileIO_stdout, text + SPrintf_Format("Scanline %3d Edge = NIL", scanline));
}
