#include "colour/SRGrada.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <vector>

namespace {

std::vector<SRGradaPoint> PointsOf(SRGrada* curve) {
    std::vector<SRGradaPoint> points(1);
    SRGrada_FirstPoint(curve, points[0]);
    for (SRGradaPoint point; SRGrada_NextPoint(curve, point);) points.push_back(point);
    return points;
}

std::vector<long> PercentsOf(SRGrada* curve) {
    std::vector<long> percents;
    for (const SRGradaPoint& point : PointsOf(curve)) percents.push_back(std::lround(100 * point.x));
    return percents;
}

Owned<SRGrada> Through(std::initializer_list<SRGradaPoint> points) {
    Owned<SRGrada> curve = SRGrada_Create("curve", {0, 100, 0, 100});
    for (const SRGradaPoint& point : points)
        SRGrada_NewPoint(curve, point.protection, true, point.x, point.y);
    return curve;
}

} // namespace

TEST(Shaping, SmoothingFlattensABumpWhereItIsAllowedTo) {
    const auto curve = Through(
        {{0.1, 0.3}, {0.15, 0.15}, {0.45, 0.45}, {0.5, 0.7}, {0.55, 0.55}, {0.9, 0.8, SRGradaProtection::Y}});
    const auto mean = PointsOf(SRGrada_SmoothAvg(*curve, 15, 0.8, 0.3));
    EXPECT_NEAR(mean[1].y, 0.3, 0.002); // outside the range
    EXPECT_NEAR(mean[4].y, 0.57, 0.02);
    EXPECT_NEAR(PointsOf(SRGrada_SmoothAvg(*curve, 0, 0, 1))[4].y, 0.7, 0.002);
    EXPECT_NEAR(PointsOf(SRGrada_SmoothGem(*curve, 2, 1e-9))[4].y, 0.7, 1e-6);

    // A heavy penalty on bends leaves the straight line that fits the samples best.
    double sum = 0, moment = 0, squares = 0;
    for (int k = -50; k <= 50; ++k) {
        const double y = SRGrada_Value(curve, (k + 50) / 100.0);
        sum += y, moment += k / 100.0 * y, squares += k * k / 1e4;
    }
    const auto stiff = PointsOf(SRGrada_SmoothGem(*curve, 2, 1e10));
    for (std::size_t i = 1; i < 6; ++i)
        EXPECT_NEAR(stiff[i].y, sum / 101 + moment / squares * (stiff[i].x - 0.5), 1e-3);
    EXPECT_EQ(stiff[6].y, 0.8);
}

TEST(Shaping, FitsATableWithFewPoints) {
    for (const double gamma : {1.0, 0.45}) {
        std::array<std::uint8_t, 256> table;
        for (std::size_t k = 0; k < 256; ++k)
            table[k] = static_cast<std::uint8_t>(255 * std::pow(k / 255.0, gamma) + 0.5);
        const auto curve = SRGrada_ApproximateLUT("fit", table, {0, 255, 0, 255}, 1);
        EXPECT_LE(SRGrada_NPoints(curve), gamma == 1 ? 2u : 25u);
        for (std::size_t k = 0; k < 256; ++k)
            EXPECT_NEAR(255 * SRGrada_Value(curve, k / 255.0), table[k], 2.5) << k;
        EXPECT_TRUE(SRGrada_ApproximateLUT("fit", table, {0, 255, 0, 255}, -1)); // it ends
    }
}

TEST(Shaping, ChangesTheNumberOfPoints) {
    using enum SRGradaPointMode;
    auto curve = Through({});
    SRGrada_SetNoOfControlPoints(curve, 4, SRGrada_FalseKeepPointProc, OneByOne);
    EXPECT_EQ(PercentsOf(curve), (std::vector<long>{0, 25, 50, 100}));

    curve = Through({{0.2, 0.2}, {0.33, 0.34}, {0.72, 0.9}});
    SRGrada_SetNoOfControlPoints(curve, 4, SRGrada_DivBy5KeepPointProc, OneByOne);
    EXPECT_EQ(PercentsOf(curve), (std::vector<long>{0, 20, 72, 100}));

    const double before = SRGrada_Value(curve, 0.6);
    SRGrada_SetNoOfControlPoints(curve, 6, SRGrada_FalseKeepPointProc, Resample);
    EXPECT_EQ(PercentsOf(curve), (std::vector<long>{0, 20, 40, 60, 80, 100}));
    SRGrada_SetNoOfControlPoints(curve, 3, SRGrada_FalseKeepPointProc, Resample);
    EXPECT_EQ(PercentsOf(curve), (std::vector<long>{0, 60, 100}));
    EXPECT_NEAR(SRGrada_Value(curve, 0.6), before, 1e-9);
}
