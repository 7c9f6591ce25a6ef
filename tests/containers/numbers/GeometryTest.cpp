#include "containers/numbers/STrans2D.h"
#include "containers/numbers/STrans3D.h"
#include "containers/numbers/SVInterp.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numbers>

namespace {

constexpr double quarter = std::numbers::pi / 2;

void expectPoint(const STrans2DMatrix& matrix, double x, double y, double newX, double newY) {
    double gotX = 0, gotY = 0;
    STrans2D_Ptrans2DNormalized(matrix, gotX, gotY, x, y);
    EXPECT_NEAR(gotX, newX, 1e-12);
    EXPECT_NEAR(gotY, newY, 1e-12);
}

void expectVector(const SVector& got, const SVector& expected) {
    EXPECT_NEAR(got.x, expected.x, 1e-12);
    EXPECT_NEAR(got.y, expected.y, 1e-12);
    EXPECT_NEAR(got.z, expected.z, 1e-12);
}

} // namespace

TEST(STrans2D, ActsAfterWhatTheMatrixDidBefore) {
    STrans2DMatrix matrix = STrans2D_identityMat;
    STrans2D_Translate2D(matrix, 5, 0);
    STrans2D_Rotate2D(matrix, quarter);
    expectPoint(matrix, 0, 0, 0, 5);
    expectPoint(matrix, 1, 0, 0, 6);
    EXPECT_FALSE(STrans2D_IsMirroring(matrix));
    STrans2D_Scale2D(STransAxis::X, matrix, -1);
    EXPECT_TRUE(STrans2D_IsMirroring(matrix));

    STrans2DMatrix move = STrans2D_identityMat, twice = STrans2D_identityMat;
    STrans2D_Translate2D(move, 1, 0);
    STrans2D_Scale2D(STransAxis::X, twice, 2);
    expectPoint(STrans2D_MatMult(move, twice), 0, 0, 2, 0);
    STrans2D_MatMult2D(move, twice);
    expectPoint(twice, 1, 0, 3, 0);
    EXPECT_TRUE(STrans2D_Equal(STrans2D_MatMult(matrix, STrans2D_MatInvert2D(matrix)), STrans2D_identityMat));
}

TEST(STrans2D, MapsCornersToCorners) {
    const STrans2DQuad square{0, 0, 1, 0, 1, 1, 0, 1}, from{1, 1, 5, 2, 6, 7, 0, 4},
        to{-3, 0, 2, -1, 9, 9, -4, 5};
    EXPECT_TRUE(STrans2D_Equal(STrans2D_Create4PointMapping(square, square), STrans2D_identityMat));
    const STrans2DMatrix map = STrans2D_Create4PointMapping(from, to);
    expectPoint(map, from.x0, from.y0, to.x0, to.y0);
    expectPoint(map, from.x1, from.y1, to.x1, to.y1);
    expectPoint(map, from.x2, from.y2, to.x2, to.y2);
    expectPoint(map, from.x3, from.y3, to.x3, to.y3);
}

TEST(STrans3D, RotatesEachAxisTowardTheNext) {
    const struct {
        STransAxis axis;
        SVector from, to;
    } cases[] = {{STransAxis::X, {0, 1, 0}, {0, 0, 1}},
                 {STransAxis::Y, {0, 0, 1}, {1, 0, 0}},
                 {STransAxis::Z, {1, 0, 0}, {0, 1, 0}}};
    for (const auto& c : cases) {
        STrans3DMatrix matrix = STrans3D_identityMat;
        STrans3D_Rotate(c.axis, matrix, quarter);
        expectVector(STrans3D_PTrans(matrix, c.from), c.to);
    }
}

TEST(STrans3D, InvertsAlsoWithZerosOnTheDiagonal) {
    STrans3DMatrix matrix = STrans3D_identityMat;
    STrans3D_Base({0, 2, 0}, {0, 0, 3}, {4, 0, 1e-9}, matrix);
    STrans3D_Translate(matrix, 1, 2, 3);
    const SVector point{0.5, -7, 11};
    expectVector(STrans3D_PTrans(STrans3D_MatInvert(matrix), STrans3D_PTrans(matrix, point)), point);
    expectVector(STrans3D_VTrans(matrix, {1, 0, 0}), {0, 2, 0});
    expectVector(STrans3D_TransWithCTM(point), point);
    STrans3D_SetCTM(matrix);
    expectVector(STrans3D_TransWithCTM({1, 0, 0}), {1, 4, 3});
}

TEST(SVector, NormalizesAllButZero) {
    expectVector(SVector_VNormalize({3, 0, 4}), {0.6, 0, 0.8});
    expectVector(SVector_VNormalize({}), {});
    expectVector(SVector_VCrossProd({1, 0, 0}, {0, 1, 0}), {0, 0, 1});
}

TEST(SVInterp, InterpolatesBetweenKeyPoints) {
    SVInterpKPList list;
    SVInterp_SetCurrentKPL(list, SVInterpOrder::Linear);
    EXPECT_EQ(SVInterp_GetValueKPL(0.5), SVector());
    SVInterp_InsertKP(list, {10, 10, 10}, 1);
    SVInterp_InsertKP(list, {0, 0, 0}, 0);
    EXPECT_EQ(SVInterp_InsertKP(list, {20, 20, 20}, 1), 2u); // a jump
    const struct {
        SVInterpOrder order;
        double t, value;
    } cases[] = {{SVInterpOrder::Linear, 0.75, 7.5}, {SVInterpOrder::Linear, 0.25, 2.5},
                 {SVInterpOrder::Linear, 1, 10},     {SVInterpOrder::Linear, 2, 20},
                 {SVInterpOrder::Linear, -1, 0},     {SVInterpOrder::Smooth, 0.25, 1.5625}};
    for (const auto& c : cases) {
        SVInterp_SetCurrentKPL(list, c.order);
        EXPECT_EQ(SVInterp_GetValueKPL(c.t).x, c.value) << c.t;
    }
}
