// Points, infinite lines, rectangles and quadrilaterals of the plane.
#pragma once

#include <array>

struct SGeo2DPoint {
    double x = 0, y = 0;
    bool operator==(const SGeo2DPoint&) const = default;
};

struct SGeo2DLine { // through both points
    SGeo2DPoint from, to;
    bool operator==(const SGeo2DLine&) const = default;
};

struct SGeo2DRect {
    double x = 0, y = 0, width = 0, height = 0;
    bool operator==(const SGeo2DRect&) const = default;
};

struct SGeo2DBox {
    double x0 = 0, y0 = 0, x1 = 0, y1 = 0;
    bool operator==(const SGeo2DBox&) const = default;
};

using SGeo2DQuad = std::array<SGeo2DPoint, 4>;

inline constexpr double SGeo2D_radiansPerDegree = 0.0174532925199433;
inline constexpr double SGeo2D_degreesPerRadian = 57.2957795130823;

SGeo2DLine SGeo2D_Line(SGeo2DPoint through, double radians);

// The foot of the perpendicular. A line whose points coincide raises ("SGeo2D", 1), and is 1e11 away.
bool SGeo2D_MovePointOntoLine(SGeo2DPoint& foot, SGeo2DPoint point, const SGeo2DLine& line);
double SGeo2D_PointToLineDist(SGeo2DPoint point, const SGeo2DLine& line);
bool SGeo2D_IntersectLines(SGeo2DPoint& crossing, const SGeo2DLine& a, const SGeo2DLine& b); // not parallels

// Rectangles that only touch don't intersect; the origin of c is set even then.
bool SGeo2D_Intersect(const SGeo2DRect& a, const SGeo2DRect& b, SGeo2DRect& c);
SGeo2DRect SGeo2D_Union(const SGeo2DRect& a, const SGeo2DRect& b);
SGeo2DBox SGeo2D_UnionBox(const SGeo2DBox& a, const SGeo2DBox& b);

SGeo2DBox SGeo2D_RectToBox(const SGeo2DRect& rect);
SGeo2DRect SGeo2D_BoxToRect(const SGeo2DBox& box);
SGeo2DQuad SGeo2D_BoxToQuad(const SGeo2DBox& box); // (x0, y0), (x0, y1), (x1, y1), (x1, y0)
SGeo2DBox SGeo2D_BoundingBox(const SGeo2DQuad& quad);

// Where the line meets the edges, inside their bounding box. A point that there isn't is (0, 0); a line that
// only touches a corner gives it twice.
SGeo2DLine SGeo2D_ClipLineWithBox(const SGeo2DQuad& quad, const SGeo2DLine& line);
SGeo2DLine SGeo2D_ClipLine(const SGeo2DLine& line, const SGeo2DBox& box);

// Edges belong to rectangles and boxes, which the margin widens on every side, but not to quadrilaterals.
bool SGeo2D_PointInRect(const SGeo2DRect& rect, SGeo2DPoint point);
bool SGeo2D_PointInBox(const SGeo2DBox& box, SGeo2DPoint point, double margin = 0);
bool SGeo2D_PointInQuad(const SGeo2DQuad& quad, SGeo2DPoint point);

// From the segment's line; infinite for a point outside the segment's box widened by the margin.
double SGeo2D_PointToSegmentDist(SGeo2DPoint point, const SGeo2DLine& segment, double margin);
