#include "Shapes.h"

#include "base/messages/Messages.h"
#include "image/SScan.h"
#include "layout/geometry/LayRects.h"
#include "layout/geometry/LayTrans.h"
#include "layout/geometry/SFlatCur.h"
#include "layout/geometry/ScanConv.h"

#include <numbers>
#include <random>

namespace {

using enum ScanConvMode;
using enum ScanConvOrder;

double Area(const SPath2D& path) { // of one subpath
    double twice = 0;
    for (std::size_t i = 0; i < path.size(); ++i) {
        const SPath2DPoint &a = path[i], &b = path[(i + 1) % path.size()];
        twice += a.x * b.y - a.y * b.x;
    }
    return std::fabs(twice) / 2;
}

template <class Visit> void ForEachEdge(const SPath2D& path, Visit visit) {
    for (std::size_t i = 0, start = 0; i < path.size(); ++i) {
        if (path[i].flags & pathMoveTo) start = i;
        visit(path[i], path[i + 1 == path.size() || (path[i + 1].flags & pathMoveTo) ? start : i + 1]);
    }
}

bool RayCrossesOddly(const SPath2D& path, SGeo2DPoint p) {
    bool odd = false;
    ForEachEdge(path, [&](SGeo2DPoint a, SGeo2DPoint b) {
        odd ^= (a.y > p.y) != (b.y > p.y) && p.x < a.x + (p.y - a.y) * (b.x - a.x) / (b.y - a.y);
    });
    return odd;
}

bool NearAnEdge(const SPath2D& path, SGeo2DPoint p, double distance) {
    bool near = false;
    ForEachEdge(path, [&](SGeo2DPoint a, SGeo2DPoint b) {
        near |= SGeo2D_PointToSegmentDist(p, {a, b}, distance) < distance;
    });
    return near;
}

// Two subpaths that cross themselves and each other, on whole coordinates from -20 to 39.
SPath2D Tangle(std::mt19937& random) {
    SPath2D path(6 + random() % 10);
    for (SPath2DPoint& point : path) point = {{random() % 60 - 20.0, random() % 60 - 20.0}, pathLineTo};
    path[0].flags = path[3].flags = pathMoveTo;
    return path;
}

std::vector<int> NextRow(ScanConv& converter) {
    const auto scan = SScan_Create(1, 80, false);
    SScan_AddMask(scan);
    ScanConv_FillMaskChan(converter, *scan);
    const std::uint8_t* const mask = scan->channels[1];
    return {mask, mask + scan->length};
}

} // namespace

TEST(SGeo2D, ClipsLinesThroughSidesAndCorners) {
    const std::pair<SGeo2DLine, SGeo2DLine> cases[] = {
        {{{-5, 5}, {5, 5}}, {{0, 5}, {10, 5}}},
        {{{0, 0}, {10, 10}}, {{0, 0}, {10, 10}}},
        {{{0, 10}, {10, 0}}, {{0, 10}, {10, 0}}},
        {SGeo2D_Line({3, 7}, 0.75 * std::numbers::pi), {{0, 10}, {10, 0}}},
        {{{0, 20}, {20, 0}}, {{10, 10}, {10, 10}}},
        {{{0, 30}, {30, 0}}, {}}};
    for (const auto& [line, expected] : cases)
        EXPECT_TRUE(Close(SGeo2D_ClipLine(line, {0, 0, 10, 10}), expected));
}

TEST(SGeo2D, TouchingAndDegenerateFiguresDontMeet) {
    SGeo2DRect common;
    EXPECT_FALSE(SGeo2D_Intersect({0, 0, 10, 10}, {10, 0, 5, 5}, common));
    EXPECT_TRUE(SGeo2D_Intersect({0, 0, 10, 10}, {8, -1, 5, 5}, common));
    EXPECT_EQ(common, (SGeo2DRect{8, 0, 2, 4}));
    EXPECT_EQ(SGeo2D_Union({0, 0, 10, 10}, {8, -1, 5, 5}), (SGeo2DRect{0, -1, 13, 11}));
    LayIntRect pixels;
    EXPECT_FALSE(LayRects_IntersectRects({0, 0, 5, 5}, {5, 0, 5, 5}, pixels));
    EXPECT_TRUE(LayRects_IntersectRects({0, 0, 5, 5}, {4, -3, INT32_MAX, 5}, pixels));
    EXPECT_EQ(pixels, (LayIntRect{4, 0, 1, 2}));

    EXPECT_EQ(SGeo2D_PointToLineDist({1, 1}, {}), 1e11);
    ErrorLevel level;
    SGeo2DPoint foot;
    EXPECT_FALSE(SGeo2D_MovePointOntoLine(foot, {1, 1}, {}));
    EXPECT_TRUE(level.Catch());
}

TEST(LayTrans, OnlyQuarterTurnsKeepTheAxes) {
    for (const int degrees : {0, 30, 45, 90, 180, 200, 270}) {
        STrans2DMatrix matrix = STrans2D_identityMat;
        STrans2D_Rotate2D(matrix, degrees * SGeo2D_radiansPerDegree);
        EXPECT_EQ(LayTrans_AxisPar(matrix), degrees % 90 == 0) << degrees;
        EXPECT_NEAR(LayTrans_Xangle(matrix), degrees, 1e-6);
        EXPECT_FALSE(LayTrans_ContainsScaling(matrix));
    }
}

TEST(LayRects, FindsThePixelsThatAViewShows) {
    LayIntRect image, view;
    EXPECT_TRUE(LayRects_ImageCropping(2000, 1000, image, {0.25, 0.25, 2, 2}));
    EXPECT_EQ(image, (LayIntRect{500, 500, 1500, 500}));
    EXPECT_FALSE(LayRects_ImageCropping(2000, 1000, image, {0, 0.5, 1, 1}));

    // The image's right half lies on 10 x 10 cm, of which the window and the clip leave 5 x 4.
    EXPECT_TRUE(LayRects_ImageClipping(2000, 1000, {100, 0, 400, 400}, image, view, {10, 10, 10, 10},
                                       {0.5, 0, 0.5, 0.5}, {15, 0, 20, 20}, {0, 0, 100, 14}));
    EXPECT_EQ(image, (LayIntRect{1500, 0, 500, 400}));
    EXPECT_EQ(view, (LayIntRect{100, 200, 100, 80}));
}

TEST(SPath2D, TestsPointsAgainstARing) {
    SPath2D ring = Square(0, 0, 9, 9);
    SPath2D_Insert(ring, 99, Square(3, 3, 6, 6));
    EXPECT_TRUE(SPath2D_PointInPolygon({1, 4}, ring));
    for (const SGeo2DPoint point : {SGeo2DPoint{4, 4}, {10, 4}, {4, 0}})
        EXPECT_FALSE(SPath2D_PointInPolygon(point, ring));
    double distance;
    EXPECT_TRUE(SPath2D_PointOnPolygon(distance, {2.75, 4}, ring, 0.5));
    EXPECT_EQ(distance, 0.25);
    EXPECT_FALSE(SPath2D_PointOnPolygon(distance, {3, 8}, ring, 0.5))
        << "on the edge's line, but far behind it";
    EXPECT_EQ(SPath2D_Prune(ring, {5, 5, 7, 7}), Square(3, 3, 6, 6));
    SPath2D_Delete(ring, 4, 99);
    EXPECT_EQ(ring, Square(0, 0, 9, 9));
}

TEST(SPath2D, ADiscCutAtItsMiddleKeepsHalfItsArea) {
    SPath2D half = Disc();
    EXPECT_FALSE(SPath2D_ClipPathAtRect(STrans2D_identityMat, half, {2, 2, -1, -1}, half));
    EXPECT_EQ(half, Disc());
    EXPECT_TRUE(SPath2D_ClipPathAtLine(half, {{0.5, 0}, {0.5, 1}}, half));
    EXPECT_NEAR(Area(half) / (std::numbers::pi / 8), 1, 0.001);
    EXPECT_TRUE(Close(SPath2D_BBox(half), {0.5, 0, 1, 1}));
    EXPECT_EQ(half.back().flags, pathLineTo | pathClose);
}

TEST(SPath2D, ClippingKeepsJustWhatIsInsideTheRectangle) {
    std::mt19937 random(1);
    for (int round = 0; round < 200; ++round) {
        const SPath2D path = Tangle(random); // without close flags, and often with a corner on a side
        STrans2DMatrix matrix = STrans2D_identityMat;
        if (round % 2) LayTrans_Scale(matrix, -1, 1);
        SPath2D clipped;
        SPath2D_ClipPathAtRect(matrix, clipped, {-15, -10, 15, 30}, path);
        for (int i = 0; i < 100; ++i) {
            const SGeo2DPoint point{random() % 60 - 19.6183, random() % 60 - 19.2719};
            ASSERT_EQ(RayCrossesOddly(clipped, point),
                      RayCrossesOddly(path, point) && SGeo2D_PointInBox({-15, -10, 15, 30}, point))
                << round;
        }
    }
}

TEST(SFlatCur, FollowsCurvesInsideTheRegionOnly) {
    const SPath2D arch = {{{0, 0}, 1}, {{0, 100}, 4}, {{100, 100}, 4}, {{100, 0}, 4}};
    SFlatCur_SetClipRegion({200, 0, 300, 100});
    EXPECT_EQ(SFlatCur_FlattenPath(arch, 1), (SPath2D{{{0, 0}, 1}, {{100, 0}, 2}}));
    const SPath2D flat = SFlatCur_FlattenPath(arch, 1);
    for (double t = 0; t <= 1; t += 0.01) {
        double distance;
        EXPECT_TRUE(SPath2D_PointOnPolygon(distance, {100 * t * t * (3 - 2 * t), 300 * t * (1 - t)}, flat, 1))
            << t;
    }
    EXPECT_LT(flat.size(), 40u);
    EXPECT_LE(SFlatCur_FlattenPath(arch, -1).size(), 65537u);
}

TEST(SFlatCur, TidiesSubpathsAndDropsBrokenCurves) {
    const std::pair<SPath2D, SPath2D> cases[] = {
        {{{{9, 9}, 1}, {{0, 0}, 1}, {{1, 0}, 2}, {{1, 1}, 2}, {{0, 0}, 18}, {{5, 5}, 2}},
         {{{0, 0}, 1}, {{1, 0}, 2}, {{1, 1}, 18}, {{0, 0}, 1}, {{5, 5}, 2}}},
        {{{{1, 1}, 4}, {{2, 2}, 4}, {{3, 3}, 4}, {{4, 4}, 1}}, {{{4, 4}, 1}}},
        {{{{0, 0}, 1}, {{1, 1}, 4}, {{2, 2}, 4}}, {{{0, 0}, 1}}}};
    for (const auto& [path, expected] : cases) EXPECT_EQ(SFlatCur_FlattenPath(path, 1), expected);
}

TEST(ScanConv, AgreesWithARayTestAwayFromTheEdges) {
    std::mt19937 random(2);
    for (int round = 0; round < 40; ++round) {
        const SPath2D path = Tangle(random);
        const ScanConvOrder order = round % 2 ? TopDown : BottomUp;
        const auto plain = ScanConv_Create(Plain, order, SPath2D_PathToIPath(path));
        const auto smooth = ScanConv_Create(Mask, order, SPath2D_PathToIPath(path));
        ScanSpanList spans;
        ScanConv_CreateSpanList(plain, spans);
        ScanConv_Clip(plain, -10, -25, 44, 25);
        ScanConv_Clip(smooth, -10, -25, 44, 24);
        for (int i = 0; i < 50; ++i) {
            const int y = order == TopDown ? 24 - i : i - 25;
            const std::vector<int> hard = NextRow(*plain), soft = NextRow(*smooth);
            for (int x = -10; x <= 44; ++x) {
                if (NearAnEdge(path, {x + 0.5, y + 0.5}, 1)) continue;
                const bool inside = RayCrossesOddly(path, {x + 0.5, y + 0.5});
                ASSERT_EQ(hard.at(x + 10), inside * 255) << round << ": " << x << ", " << y;
                ASSERT_EQ(soft.at(x + 10), inside * 255) << round << ": " << x << ", " << y;
                ASSERT_EQ(std::ranges::count_if(
                              spans, [&](ScanSpan s) { return s.y == y && s.x0 <= x && x <= s.x1; }),
                          inside);
            }
        }
    }
}

TEST(ScanConv, TakesEdgesAtTheTopOfEachScanline) {
    const SPath2DIPath triangle = {{0, 0, 1}, {3, 0, 2}, {0, 3, 18}};
    ScanSpanList spans;
    ScanConv_CreateSpanList(ScanConv_Create(Plain, TopDown, triangle), spans);
    EXPECT_EQ(spans, (ScanSpanList{{2, 0, -1}, {1, 0, 0}, {0, 0, 1}}));

    const auto smooth = ScanConv_Create(Mask, TopDown, triangle);
    constexpr int diagonal = (0 + 1 + 2 + 3 + 4 + 5 + 6 + 7) * 255 / 64;
    EXPECT_EQ(NextRow(*smooth), (std::vector{diagonal, 0, 0, 0}));
    EXPECT_EQ(NextRow(*smooth), (std::vector{255, diagonal, 0, 0}));

    const auto vast =
        ScanConv_Create(Plain, TopDown, {{0, INT32_MIN, 1}, {0, INT32_MAX, 2}, {10, INT32_MIN, 2}});
    ScanConv_Clip(vast, 0, 0, 0, 1);
    ScanConv_CreateSpanList(vast, spans);
    EXPECT_EQ(spans, (ScanSpanList{{0, 0, 4}}));
}

TEST(ScanConv, RefusesWhatItCantFill) {
    const ErrorLevel level;
    const auto smooth = ScanConv_Create(Mask, TopDown, SPath2D_PathToIPath(Square(0, 0, 9, 9)));
    ScanSpanList spans;
    ScanConv_CreateSpanList(ScanConv_Create(Plain, TopDown, {}), spans);
    EXPECT_EQ(ScanConv_error, ScanConvError::NoConverter);
    ScanConv_CreateSpanList(smooth, spans);
    EXPECT_EQ(ScanConv_error, ScanConvError::SmoothSpans);
    ScanConv_FillMaskChan(*smooth, *SScan_Create(1, 9, false));
    EXPECT_EQ(ScanConv_error, ScanConvError::ScanTooShort);
    ScanConv_FillMaskChan(*smooth, *SScan_Create(1, 10, false));
    EXPECT_EQ(ScanConv_error, ScanConvError::NoMask);
}
