// Paths: the outlines of parts, as points whose flags say how each one continues the figure.
//
// A path may have several subpaths. Whatever fills, tests or clips takes each as closed. A result may be
// the operand.
#pragma once

#include "containers/numbers/STrans2D.h"
#include "layout/geometry/SGeo2D.h"

#include <cstddef>
#include <cstdint>
#include <vector>

enum SPath2DPointFlags : std::uint32_t { // other bits are carried along
    pathMoveTo = 1,
    pathLineTo = 2,
    pathCurve = 4, // the first control point of a cubic Bezier segment; the second and the end follow
    pathClose = 16
};

constexpr bool SPath2D_Continues(std::uint32_t flags) { // else the point begins a subpath
    return (flags & (pathLineTo | pathCurve | pathClose)) != 0;
}

struct SPath2DPoint : SGeo2DPoint {
    std::uint32_t flags = 0;
    bool operator==(const SPath2DPoint&) const = default;
};
using SPath2D = std::vector<SPath2DPoint>;

struct SPath2DIPoint { // in device pixels
    std::int32_t x = 0, y = 0;
    std::uint32_t flags = 0;
    bool operator==(const SPath2DIPoint&) const = default;
};
using SPath2DIPath = std::vector<SPath2DIPoint>;

SPath2D SPath2D_QuadToPath(const SGeo2DQuad& quad);
void SPath2D_Grow(SPath2D& path, std::size_t extra); // room for so many more points
void SPath2D_Insert(SPath2D& path, std::size_t position, SPath2D points);
void SPath2D_Delete(SPath2D& path, std::size_t position, std::size_t count); // those that exist

SGeo2DBox SPath2D_BBox(const SPath2D& path); // with the control points; zeros for an empty path
SPath2D SPath2D_TransformPath(const STrans2DMatrix& matrix, SPath2D path);
SPath2DIPath SPath2D_PathToIPath(const SPath2D& path);
SPath2D SPath2D_Prune(const SPath2D& path, const SGeo2DBox& box); // the subpaths that lead into the box

// Inside an odd number of subpaths, and on no edge. Both tests are for flat paths.
bool SPath2D_PointInPolygon(SGeo2DPoint point, const SPath2D& path);
// The distance of the nearest drawn edge, or the tolerance if none is nearer. Closing edges don't count.
bool SPath2D_PointOnPolygon(double& distance, SGeo2DPoint point, const SPath2D& path, double tolerance);

// Keep what lies on the line or to its right, or in the box as the matrix maps it. TRUE when something was
// cut away: curves are then flattened, to a ten-thousandth of the path's size. Else the target is a copy.
bool SPath2D_ClipPathAtLine(SPath2D& target, const SGeo2DLine& line, const SPath2D& source);
bool SPath2D_ClipPathAtRect(const STrans2DMatrix& matrix, SPath2D& target, const SGeo2DBox& box,
                            const SPath2D& source);
