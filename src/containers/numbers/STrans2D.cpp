#include "containers/numbers/STrans2D.h"

#include "containers/numbers/STrans3D.h"

#include <cmath>

STrans2DMatrix STrans2D_MatMult(const STrans2DMatrix& a, const STrans2DMatrix& b) {
    STrans2DMatrix product{};
    for (std::size_t row = 0; row < 3; ++row)
        for (std::size_t column = 0; column < 3; ++column)
            for (std::size_t i = 0; i < 3; ++i) product[row][column] += a[row][i] * b[i][column];
    return product;
}

STrans2DMatrix STrans2D_MatInvert2D(const STrans2DMatrix& matrix) {
    STrans3DMatrix larger = STrans3D_identityMat;
    for (std::size_t row = 0; row < 3; ++row)
        for (std::size_t column = 0; column < 3; ++column) larger[row][column] = matrix[row][column];
    larger = STrans3D_MatInvert(larger);
    STrans2DMatrix inverse;
    for (std::size_t row = 0; row < 3; ++row)
        for (std::size_t column = 0; column < 3; ++column) inverse[row][column] = larger[row][column];
    return inverse;
}

bool STrans2D_Equal(const STrans2DMatrix& a, const STrans2DMatrix& b) {
    for (std::size_t row = 0; row < 3; ++row)
        for (std::size_t column = 0; column < 3; ++column)
            if (!(std::abs(a[row][column] - b[row][column]) <= 1e-7)) return false;
    return true;
}

bool STrans2D_IsMirroring(const STrans2DMatrix& matrix) {
    return matrix[0][0] * matrix[1][1] - matrix[0][1] * matrix[1][0] < 0;
}

void STrans2D_MatMult2D(const STrans2DMatrix& a, STrans2DMatrix& matrix) {
    matrix = STrans2D_MatMult(matrix, a);
}

void STrans2D_Translate2D(STrans2DMatrix& matrix, double dx, double dy) {
    matrix[2][0] += dx;
    matrix[2][1] += dy;
}

void STrans2D_Rotate2D(STrans2DMatrix& matrix, double angle) {
    const double c = std::cos(angle), s = std::sin(angle);
    STrans2D_Base2D({c, s, 0}, {-s, c, 0}, matrix);
}

void STrans2D_Scale2D(STransAxis axis, STrans2DMatrix& matrix, double factor) {
    for (auto& row : matrix) row[static_cast<std::size_t>(axis) - 1] *= factor;
}

void STrans2D_Base2D(const SVector& u, const SVector& v, STrans2DMatrix& matrix) {
    matrix = STrans2D_MatMult(matrix, {{{u.x, u.y, 0}, {v.x, v.y, 0}, {0, 0, 1}}});
}

void STrans2D_Ptrans2D(const STrans2DMatrix& matrix, double& newX, double& newY, double x, double y) {
    newX = x * matrix[0][0] + y * matrix[1][0] + matrix[2][0];
    newY = x * matrix[0][1] + y * matrix[1][1] + matrix[2][1];
}

void STrans2D_Ptrans2DNormalized(const STrans2DMatrix& matrix, double& newX, double& newY, double x,
                                 double y) {
    const double w = x * matrix[0][2] + y * matrix[1][2] + matrix[2][2];
    STrans2D_Ptrans2D(matrix, newX, newY, x, y);
    newX /= w;
    newY /= w;
}

void STrans2D_Vtrans2D(const STrans2DMatrix& matrix, double& newX, double& newY, double x, double y) {
    newX = x * matrix[0][0] + y * matrix[1][0];
    newY = x * matrix[0][1] + y * matrix[1][1];
}

STrans2DMatrix STrans2D_MapFromUnitSquare(const STrans2DQuad& to) {
    const auto& [x0, y0, x1, y1, x2, y2, x3, y3] = to;
    const double sx = x0 - x1 + x2 - x3, sy = y0 - y1 + y2 - y3; // both 0 for a parallelogram
    const double d = (y3 - y2) * (x1 - x2) - (x3 - x2) * (y1 - y2);
    const double g = ((y3 - y2) * sx - (x3 - x2) * sy) / d;
    const double h = (sy * (x1 - x2) - sx * (y1 - y2)) / d;
    return {{{x1 - x0 + g * x1, y1 - y0 + g * y1, g}, {x3 - x0 + h * x3, y3 - y0 + h * y3, h}, {x0, y0, 1}}};
}

STrans2DMatrix STrans2D_Create4PointMapping(const STrans2DQuad& from, const STrans2DQuad& to) {
    return STrans2D_MatMult(STrans2D_MatInvert2D(STrans2D_MapFromUnitSquare(from)),
                            STrans2D_MapFromUnitSquare(to));
}
