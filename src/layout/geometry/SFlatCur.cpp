#include "layout/geometry/SFlatCur.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr int deepest = 16; // a curve of a million pixels needs 11
constexpr double tiny = 1e-6;

constinit SGeo2DBox clipRegion;
constinit bool clipping = false;

// The control points lie between the ends along the chord's longer axis, and near the chord along the other.
bool IsFlat(SGeo2DQuad p, double tolerance) {
    if (std::fabs(p[3].x - p[0].x) < std::fabs(p[3].y - p[0].y))
        for (SGeo2DPoint& point : p) std::swap(point.x, point.y);
    const double dx = p[3].x - p[0].x;
    const double slope = std::fabs(dx) > tiny ? (p[3].y - p[0].y) / dx : 0;
    const auto strays = [&](SGeo2DPoint control) {
        return std::min(p[0].x, p[3].x) - control.x > tolerance ||
               control.x - std::max(p[0].x, p[3].x) > tolerance ||
               std::fabs((control.x - p[0].x) * slope + p[0].y - control.y) > tolerance;
    };
    return !strays(p[1]) && !strays(p[2]);
}

void Subdivide(bool clip, SPath2D& target, const SGeo2DQuad& p, double tolerance, int depth) {
    using enum SFlatCurOverlap;
    const SFlatCurOverlap overlap = clip ? SFlatCur_BoxOverlap(clipRegion, SFlatCur_FindBBox(p)) : Inside;
    if (overlap == Disjoint || depth == deepest || IsFlat(p, tolerance))
        return SFlatCur_AppendToFlatPth({p[3], pathLineTo}, target);
    const SGeo2DPoint m01 = SFlatCur_V2Mid(p[0], p[1]), m12 = SFlatCur_V2Mid(p[1], p[2]),
                      m23 = SFlatCur_V2Mid(p[2], p[3]);
    const SGeo2DPoint m012 = SFlatCur_V2Mid(m01, m12), m123 = SFlatCur_V2Mid(m12, m23);
    const SGeo2DPoint middle = SFlatCur_V2Mid(m012, m123);
    Subdivide(overlap == Partial, target, {p[0], m01, m012, middle}, tolerance, depth + 1);
    Subdivide(overlap == Partial, target, {middle, m123, m23, p[3]}, tolerance, depth + 1);
}

// A closed subpath needn't repeat its first point.
void DropRepeatedStart(SPath2D& path, std::size_t start) {
    if (path.size() <= start + 1) return;
    if (std::fabs(path.back().x - path[start].x) + std::fabs(path.back().y - path[start].y) >= tiny) return;
    path.pop_back();
    path.back().flags |= pathClose;
}

} // namespace

void SFlatCur_SetClipRegion(const SGeo2DBox& region) {
    if (!(region.x1 > region.x0 && region.y1 > region.y0)) return;
    clipRegion = region;
    clipping = true;
}

SPath2D SFlatCur_FlattenPath(const SPath2D& path, double tolerance) {
    const bool clip = std::exchange(clipping, false);
    const auto moves = [&](std::size_t i) { return i < path.size() && (path[i].flags & pathMoveTo); };
    SPath2D flat;
    std::size_t start = 0;
    for (std::size_t i = 0; i < path.size();) {
        if (moves(i) && moves(i + 1)) {
            ++i;
            continue;
        }
        if (path[i].flags & (pathMoveTo | pathLineTo)) {
            if (moves(i)) start = flat.size();
            SFlatCur_AppendToFlatPth(path[i++], flat);
        } else if (path[i].flags & pathCurve) {
            if (!flat.empty() && i + 2 < path.size())
                SFlatCur_SubdivideBezier(clip, flat, {flat.back(), path[i], path[i + 1], path[i + 2]},
                                         tolerance);
            i += 3;
        } else {
            ++i;
        }
        if (flat.empty() || !(flat.back().flags & pathClose)) continue;
        DropRepeatedStart(flat, start);
        if (i >= path.size() || moves(i)) continue;
        SFlatCur_AppendToFlatPth({flat[start], pathMoveTo}, flat); // goes on from where the closed one began
        start = flat.size() - 1;
    }
    return flat;
}

void SFlatCur_SubdivideBezier(bool clip, SPath2D& target, const SGeo2DQuad& segment, double tolerance) {
    Subdivide(clip, target, segment, tolerance, 0);
}

void SFlatCur_AppendToFlatPth(SPath2DPoint point, SPath2D& path) {
    SPath2D_Grow(path, 1);
    path.push_back(point);
}

SGeo2DPoint SFlatCur_V2Mid(SGeo2DPoint a, SGeo2DPoint b) {
    return {(a.x + b.x) * 0.5, (a.y + b.y) * 0.5};
}

SGeo2DBox SFlatCur_FindBBox(const SGeo2DQuad& segment) {
    return SGeo2D_BoundingBox(segment);
}

SFlatCurOverlap SFlatCur_BoxOverlap(const SGeo2DBox& region, const SGeo2DBox& box) {
    if (box.x0 > region.x1 || region.x0 > box.x1 || box.y0 > region.y1 || region.y0 > box.y1)
        return SFlatCurOverlap::Disjoint;
    if (box.x0 > region.x0 && region.x1 > box.x1 && box.y0 > region.y0 && region.y1 > box.y1)
        return SFlatCurOverlap::Inside;
    return SFlatCurOverlap::Partial;
}
