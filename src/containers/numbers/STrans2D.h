// Transforms of the plane. A point is a row (x, y, 1) in front of its matrix, so that the translation is in
// row 2 and A * B transforms by A first. Angles are in radians, counter-clockwise where y points up.
#pragma once

#include "containers/numbers/SVector.h"

#include <array>
#include <cstdint>

using STrans2DMatrix = std::array<std::array<double, 3>, 3>; // [row][column], as stored

enum class STransAxis : std::uint8_t { X = 1, Y = 2, Z = 3 };

inline constexpr STrans2DMatrix STrans2D_identityMat{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};

STrans2DMatrix STrans2D_MatMult(const STrans2DMatrix& a, const STrans2DMatrix& b); // A * B
STrans2DMatrix STrans2D_MatInvert2D(const STrans2DMatrix& matrix);     // not finite if there is no inverse
bool STrans2D_Equal(const STrans2DMatrix& a, const STrans2DMatrix& b); // within 1e-7
bool STrans2D_IsMirroring(const STrans2DMatrix& matrix);

// What the matrix did before comes first.
void STrans2D_MatMult2D(const STrans2DMatrix& a, STrans2DMatrix& matrix);
void STrans2D_Translate2D(STrans2DMatrix& matrix, double dx, double dy);
void STrans2D_Rotate2D(STrans2DMatrix& matrix, double angle);
void STrans2D_Scale2D(STransAxis axis, STrans2DMatrix& matrix, double factor);
void STrans2D_Base2D(const SVector& u, const SVector& v, STrans2DMatrix& matrix); // the axes go to u and v

// Points; with the division that a projection needs; and directions, which aren't translated.
void STrans2D_Ptrans2D(const STrans2DMatrix& matrix, double& newX, double& newY, double x, double y);
void STrans2D_Ptrans2DNormalized(const STrans2DMatrix& matrix, double& newX, double& newY, double x,
                                 double y);
void STrans2D_Vtrans2D(const STrans2DMatrix& matrix, double& newX, double& newY, double x, double y);

// Projections between quadrilaterals, corner to corner. The unit square begins at (0, 0), (1, 0).
struct STrans2DQuad {
    double x0, y0, x1, y1, x2, y2, x3, y3;
};
STrans2DMatrix STrans2D_MapFromUnitSquare(const STrans2DQuad& to);
STrans2DMatrix STrans2D_Create4PointMapping(const STrans2DQuad& from, const STrans2DQuad& to);
