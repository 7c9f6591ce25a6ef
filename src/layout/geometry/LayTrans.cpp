#include "layout/geometry/LayTrans.h"

#include "base/numbers/SMath.h"

#include <cmath>

namespace {

constexpr double tolerance = 1e-6;

double RowDifference(const STrans2DMatrix& a, const STrans2DMatrix& b, std::size_t row) {
    return std::fabs(a[row][0] - b[row][0]) + std::fabs(a[row][1] - b[row][1]);
}

} // namespace

bool LayTrans_IsIdentityMat(const STrans2DMatrix& matrix) {
    const auto row = [&](std::size_t i) { return RowDifference(matrix, STrans2D_identityMat, i); };
    return row(0) + row(1) + row(2) < tolerance;
}

LayTransDifference LayTrans_CompareMats(const STrans2DMatrix& a, const STrans2DMatrix& b) {
    if (RowDifference(a, b, 0) + RowDifference(a, b, 1) > tolerance) return LayTransDifference::Linear;
    return RowDifference(a, b, 2) > tolerance ? LayTransDifference::Translation : LayTransDifference::None;
}

double LayTrans_Xangle(const STrans2DMatrix& matrix) {
    return SMath_Angle(matrix[0][0], matrix[0][1]) * SGeo2D_degreesPerRadian;
}

bool LayTrans_AxisPar(const STrans2DMatrix& matrix) {
    return std::fabs(matrix[0][0]) + std::fabs(matrix[1][1]) < tolerance ||
           std::fabs(matrix[0][1]) + std::fabs(matrix[1][0]) < tolerance;
}

bool LayTrans_ContainsScaling(const STrans2DMatrix& matrix) {
    return std::fabs(LayTrans_Length(matrix, {1, 0}) - 1) > tolerance ||
           std::fabs(LayTrans_Length(matrix, {0, 1}) - 1) > tolerance;
}

SGeo2DPoint LayTrans_Point(const STrans2DMatrix& matrix, SGeo2DPoint point) {
    SGeo2DPoint image;
    STrans2D_Ptrans2D(matrix, image.x, image.y, point.x, point.y);
    return image;
}

SGeo2DPoint LayTrans_Vector(const STrans2DMatrix& matrix, SGeo2DPoint vector) {
    SGeo2DPoint image;
    STrans2D_Vtrans2D(matrix, image.x, image.y, vector.x, vector.y);
    return image;
}

double LayTrans_Length(const STrans2DMatrix& matrix, SGeo2DPoint vector) {
    const SGeo2DPoint image = LayTrans_Vector(matrix, vector);
    return std::hypot(image.x, image.y);
}

void LayTrans_Scale(STrans2DMatrix& matrix, double x, double y) {
    STrans2D_Scale2D(STransAxis::X, matrix, x);
    STrans2D_Scale2D(STransAxis::Y, matrix, y);
}
