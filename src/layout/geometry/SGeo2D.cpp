#include "layout/geometry/SGeo2D.h"

#include "base/messages/Messages.h"
#include "layout/geometry/SPath2D.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

namespace {

constexpr double tiny = 1e-20;

std::optional<SGeo2DPoint> FootOf(SGeo2DPoint point, const SGeo2DLine& line) {
    const double dx = line.to.x - line.from.x, dy = line.to.y - line.from.y;
    const double square = dx * dx + dy * dy;
    if (square <= tiny) return std::nullopt;
    const double t = ((point.y - line.from.y) * dy + (point.x - line.from.x) * dx) / square;
    return SGeo2DPoint{line.from.x + t * dx, line.from.y + t * dy};
}

} // namespace

SGeo2DLine SGeo2D_Line(SGeo2DPoint through, double radians) {
    return {through, {through.x + 100 * std::cos(radians), through.y + 100 * std::sin(radians)}};
}

bool SGeo2D_MovePointOntoLine(SGeo2DPoint& foot, SGeo2DPoint point, const SGeo2DLine& line) {
    const auto found = FootOf(point, line);
    foot = found.value_or(SGeo2DPoint{});
    if (!found) Messages_Error("SGeo2D", 1);
    return found.has_value();
}

double SGeo2D_PointToLineDist(SGeo2DPoint point, const SGeo2DLine& line) {
    const auto foot = FootOf(point, line);
    return foot ? std::hypot(point.x - foot->x, point.y - foot->y) : 1e11;
}

bool SGeo2D_IntersectLines(SGeo2DPoint& crossing, const SGeo2DLine& a, const SGeo2DLine& b) {
    const double ax = a.to.x - a.from.x, ay = a.to.y - a.from.y;
    const double bx = b.to.x - b.from.x, by = b.to.y - b.from.y;
    const double determinant = ay * bx - ax * by;
    if (std::fabs(determinant) <= tiny) return false;
    const double t = (ay * (a.from.x - b.from.x) + (b.from.y - a.from.y) * ax) / determinant;
    crossing = {b.from.x + t * bx, b.from.y + t * by};
    return true;
}

bool SGeo2D_Intersect(const SGeo2DRect& a, const SGeo2DRect& b, SGeo2DRect& c) {
    const double right = std::min(a.x + a.width, b.x + b.width),
                 top = std::min(a.y + a.height, b.y + b.height);
    c.x = std::max(a.x, b.x);
    c.y = std::max(a.y, b.y);
    if (c.x >= right || c.y >= top) return false;
    c.width = right - c.x;
    c.height = top - c.y;
    return true;
}

SGeo2DRect SGeo2D_Union(const SGeo2DRect& a, const SGeo2DRect& b) {
    return SGeo2D_BoxToRect(SGeo2D_UnionBox(SGeo2D_RectToBox(a), SGeo2D_RectToBox(b)));
}

SGeo2DBox SGeo2D_UnionBox(const SGeo2DBox& a, const SGeo2DBox& b) {
    return {std::min(a.x0, b.x0), std::min(a.y0, b.y0), std::max(a.x1, b.x1), std::max(a.y1, b.y1)};
}

SGeo2DBox SGeo2D_RectToBox(const SGeo2DRect& rect) {
    return {rect.x, rect.y, rect.x + rect.width, rect.y + rect.height};
}

SGeo2DRect SGeo2D_BoxToRect(const SGeo2DBox& box) {
    return {box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0};
}

SGeo2DQuad SGeo2D_BoxToQuad(const SGeo2DBox& box) {
    return {{{box.x0, box.y0}, {box.x0, box.y1}, {box.x1, box.y1}, {box.x1, box.y0}}};
}

SGeo2DBox SGeo2D_BoundingBox(const SGeo2DQuad& quad) {
    const auto [x0, x1] = std::minmax({quad[0].x, quad[1].x, quad[2].x, quad[3].x});
    const auto [y0, y1] = std::minmax({quad[0].y, quad[1].y, quad[2].y, quad[3].y});
    return {x0, y0, x1, y1};
}

SGeo2DLine SGeo2D_ClipLineWithBox(const SGeo2DQuad& quad, const SGeo2DLine& line) {
    const SGeo2DBox box = SGeo2D_BoundingBox(quad);
    // A corner is found by both of its edges, and rounding may put it a little apart, or outside.
    const double slack = 1e-12 * (box.x1 - box.x0 + box.y1 - box.y0);
    SGeo2DLine clipped;
    bool found = false;
    for (std::size_t i = 0; i < quad.size(); ++i) {
        SGeo2DPoint hit;
        if (!SGeo2D_IntersectLines(hit, line, {quad[i], quad[(i + 1) % quad.size()]})) continue;
        if (!SGeo2D_PointInBox(box, hit, slack)) continue;
        (found ? clipped.to : clipped.from) = hit;
        if (std::hypot(hit.x - clipped.from.x, hit.y - clipped.from.y) > 4 * slack) break;
        found = true;
    }
    return clipped;
}

SGeo2DLine SGeo2D_ClipLine(const SGeo2DLine& line, const SGeo2DBox& box) {
    return SGeo2D_ClipLineWithBox(SGeo2D_BoxToQuad(box), line);
}

bool SGeo2D_PointInRect(const SGeo2DRect& rect, SGeo2DPoint point) {
    return SGeo2D_PointInBox(SGeo2D_RectToBox(rect), point);
}

bool SGeo2D_PointInBox(const SGeo2DBox& box, SGeo2DPoint point, double margin) {
    return box.x0 - margin <= point.x && point.x <= box.x1 + margin && box.y0 - margin <= point.y &&
           point.y <= box.y1 + margin;
}

bool SGeo2D_PointInQuad(const SGeo2DQuad& quad, SGeo2DPoint point) {
    return SPath2D_PointInPolygon(point, SPath2D_QuadToPath(quad));
}

double SGeo2D_PointToSegmentDist(SGeo2DPoint point, const SGeo2DLine& segment, double margin) {
    const SGeo2DBox box = SGeo2D_BoundingBox({segment.from, segment.from, segment.to, segment.to});
    return SGeo2D_PointInBox(box, point, margin) ? SGeo2D_PointToLineDist(point, segment)
                                                 : std::numeric_limits<double>::infinity();
}
