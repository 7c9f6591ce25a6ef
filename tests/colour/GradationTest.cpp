#include "colour/SImgGrad.h"

#include "support/Files.h"

#include <gtest/gtest.h>

#include <fstream>
#include <string>

namespace {

using enum SRGradaProtection;

Owned<SRGrada> curve(std::initializer_list<SRGradaPoint> points, const SRGradaRanges& ranges = {}) {
    auto result = SRGrada_Create("curve", ranges);
    for (const SRGradaPoint& point : points)
        SRGrada_NewPoint(result, point.protection, true, point.x, point.y);
    return result;
}

// "0:0X 0.5:0.8 1:1X"
std::string points(SRGrada* curve) {
    std::string text;
    SRGradaPoint point;
    SRGrada_FirstPoint(curve, point);
    do {
        char digits[60];
        std::snprintf(digits, sizeof digits, "%s%g:%g", text.empty() ? "" : " ", point.x, point.y);
        text += digits;
        if (point.protection != None) text += point.protection == X ? "X" : "Y";
    } while (SRGrada_NextPoint(curve, point));
    return text;
}

void save(const char* name, std::string_view text) {
    std::ofstream(name) << text;
}
SImgGradLUT tableOf(Owned<SRGrada> curve) {
    const auto gradation = SImgGrad_Create("", false);
    SImgGrad_SetRef(gradation, 0, std::move(curve));
    SImgGradLUTs tables = {};
    SImgGrad_GetGrdLUTs(gradation, tables);
    return tables[0];
}

} // namespace

TEST(Gradation, PassesSmoothlyThroughItsPoints) {
    auto line = curve({});
    EXPECT_TRUE(SRGrada_IsNeutral(line));
    EXPECT_DOUBLE_EQ(SRGrada_Value(line, 0.25), 0.25);
    EXPECT_DOUBLE_EQ(SRGrada_Value(line, 7), 1.0);

    auto bent = curve({{0.5, 0.8}});
    EXPECT_FALSE(SRGrada_IsNeutral(bent));
    EXPECT_DOUBLE_EQ(SRGrada_Value(bent, 0.5), 0.8);
    // Between (0,0) and (0.5,0.8): tangents 0.8 and 0.5, so 0.4 + (0.8 - 0.5) / 8.
    EXPECT_NEAR(SRGrada_Value(bent, 0.25), 0.4375, 1e-12);
    EXPECT_EQ(SRGrada_Value(curve({{0.2, 1}, {0.8, 1}}), 0.5), 1.0); // the spline rises above it

    // Unequal distances: h = 0.1 and 0.9, so the tangent at 0.1 is (2 * 0.1 / 1) * (0.6 + 0.4) / 2.
    EXPECT_NEAR(SRGrada_Value(curve({{0.1, 0.6}}), 0.05), 0.3 + (0.6 - 0.1) / 8, 1e-12);

    EXPECT_FALSE(SRGrada_Create("", {5, 5, 0, 1}));
    EXPECT_FALSE(SRGrada_Create("", {0, 0.00005, 0, 1}));
    EXPECT_TRUE(SRGrada_Create("", {0, 1, 3, 3}));
    EXPECT_TRUE(SRGrada_IsFunction(curve({{0.3, 0.2}, {0.6, 0.2}})));
    EXPECT_FALSE(SRGrada_IsFunction(curve({{0.3, 0.7}, {0.6, 0.2}})));
}

TEST(Gradation, ProtectsPoints) {
    auto edited = curve({{0.00005, 0.1}, {0.0001, 0.2}});
    EXPECT_EQ(points(edited), "0:0.2X 1:1X"); // the first point's neighbourhood
    SRGrada_DestroyPoint(edited);
    EXPECT_EQ(SRGrada_NPoints(edited), 2u);

    edited = curve({{0, 0, Y}, {1, 1, Y}, {0.25, 0.9}, {0.5, 0.2, Y}, {0.3, 0.7}, {0.75, 0.1}});
    EXPECT_EQ(points(edited), "0:0Y 0.25:0.2 0.3:0.2 0.5:0.2Y 0.75:0.2 1:1Y");
    EXPECT_EQ(SRGrada_Value(edited, 0.4), 0.2);
    ASSERT_TRUE(SRGrada_SelectPoint(edited, 0.49, 0.2, 0.1));
    SRGrada_ChangePoint(edited, 0.4, 0.1);
    SRGrada_DestroyPoint(edited);
    EXPECT_EQ(SRGrada_NPoints(edited), 6u);
    ASSERT_TRUE(SRGrada_SelectPoint(edited, 0.3, 0.2, 0.01));
    SRGrada_ChangePoint(edited, 0.9, 0.5); // to another place in the row
    EXPECT_EQ(points(edited), "0:0Y 0.25:0.2 0.5:0.2Y 0.75:0.2 0.9:0.5 1:1Y");
    SRGrada_ChangePoint(edited, 0.75, 0.6); // onto a neighbour
    EXPECT_EQ(points(edited), "0:0Y 0.25:0.2 0.5:0.2Y 0.75:0.2 0.9:0.6 1:1Y");
    SRGrada_DestroyPoint(edited);
    SRGradaPoint current;
    ASSERT_TRUE(SRGrada_CurrPoint(edited, current));
    EXPECT_EQ(current.x, 0.75);
    SRGrada_RemoveXYprotectedPoints(edited);
    EXPECT_EQ(points(edited), "0:0X 0.25:0.2 0.5:0.2 0.75:0.2 1:1X");
}

TEST(Gradation, AMovedPointStaysWithinTheFixedOnesAroundIt) {
    auto edited = curve({{0, 0, Y}, {0.5, 0.5, Y}, {1, 1, Y}, {0.25, 0.3}, {0.3, 0.3}, {0.75, 0.8, X}});
    ASSERT_TRUE(SRGrada_SelectPoint(edited, 0.25, 0.3, 0.01));
    SRGrada_ChangePoint(edited, 0.75, 0.9); // taken, so it only moves up
    ASSERT_TRUE(SRGrada_SelectPoint(edited, 0.75, 0.8, 0.01));
    SRGrada_ChangePoint(edited, 0.1, 0.2);
    EXPECT_EQ(points(edited), "0:0Y 0.25:0.5 0.3:0.3 0.5:0.5Y 0.75:0.5X 1:1Y");
}

TEST(Gradation, FindsTheXOfAValue) {
    double x = -1;
    auto part = curve({{0, 0.1}, {1, 0.9}});
    EXPECT_FALSE(SRGrada_InvValue(part, x, 0.05));
    EXPECT_EQ(x, -1);
    ASSERT_TRUE(SRGrada_InvValue(part, x, 0.5));
    EXPECT_NEAR(x, 0.5, 1e-12);
    EXPECT_EQ(points(part), "0:0.1X 1:0.9X");
    EXPECT_FALSE(SRGrada_InvValue(curve({{0.3, 0.7}, {0.6, 0.2}}), x, 0.5));
    ASSERT_TRUE(SRGrada_InvValue(curve({{0, 0.3}, {0.5, 0.3}}), x, 0.3)); // flat at the start
    EXPECT_EQ(x, 0);
}

TEST(Gradation, KeepsCurvesInFiles) {
    auto set = SImgGrad_Create("set.grd", true);
    SImgGrad_SetRef(set, 0, SRGrada_Create("linear", {0, 100, 0, 100}));
    SImgGrad_SetRef(set, 1, curve({{0.5, 0.25}, {0.75, 0.5, Y}}, {100, 0, -1.5, 290}));
    SImgGrad_SetRef(set, 3, curve({}));
    ASSERT_TRUE(SImgGrad_Save(set));
    EXPECT_EQ(ReadFile("set.grd"), "57313203\n2\n1\n"
                                   "\nGRADATION\nlinear\n0.0000000 100.0000000 0.0000000 100.0000000\n2\n"
                                   "0.0000000 0.0000000 X\n1.0000000 1.0000000 X\n"
                                   "\nGRADATION\ncurve\n100.0000000 0.0000000 -1.5000000 290.0000000\n4\n"
                                   "0.0000000 0.0000000 X\n0.5000000 0.2500000 N\n0.7500000 0.5000000 Y\n"
                                   "1.0000000 1.0000000 X\n");
    set = SImgGrad_Load("set.grd");
    ASSERT_TRUE(set);
    EXPECT_EQ(points(SImgGrad_Ref(set, 1)), "0:0X 0.5:0.25 0.75:0.5Y 1:1X");
    EXPECT_FALSE(SImgGrad_Ref(set, 2) || SImgGrad_Ref(set, 3) || SImgGrad_Ref(set, 128));
    SImgGrad_SetFilename(set, "no/such/place.grd");
    EXPECT_FALSE(SImgGrad_Save(set));

    save("old.grd", "57313203\n1\n\nGRADATION\nold\n0 1e2 0 1E+2\n0\n");
    set = SImgGrad_Load("old.grd");
    EXPECT_TRUE(SRGrada_IsNeutral(SImgGrad_Ref(set, 0)) && SImgGrad_Ref(set, 0));
    for (const char* bad : {"57313204\n1\n", "57313203\n3\n0\n", "57313203\n", "", "GRADATION\n"}) {
        save("bad.grd", bad);
        EXPECT_FALSE(SImgGrad_Load("bad.grd")) << bad;
    }
    for (const char* bad : {"gradation\nx\n0 1 0 1\n0\n", "GRADATION\nx\n0 1 0\n",
                            "GRADATION\nx\n0 1 0 1\n-1\n", "GRADATION\nx\n0 1 0 1\n2\n0 0 X\n",
                            "GRADATION\nx\n1 1 0 1\n0\n", "GRADATION\nx\n0 1e999 0 1\n0\n"}) {
        save("bad.grd", "57313203\n2\n0\n\n" + std::string(bad));
        const auto loaded = SImgGrad_Load("bad.grd");
        ASSERT_TRUE(loaded);
        EXPECT_FALSE(SImgGrad_Ref(loaded, 0)) << bad;
    }
}

TEST(Gradation, ADamagedCurveLeavesOnlyItsOwnChannelEmpty) {
    const auto block = [](const std::string& middle) {
        return "\nGRADATION\nc\n0 100 0 100\n3\n0 0 X\n" + middle + "\n1 1 X\n";
    };
    const std::string first = block("0.5 0.2N by hand"), last = "a remark\n" + block("0.5 0.8");
    const std::string whole = block("0.5 0.5");
    for (const std::string& text : {block("0.5 0,8"), block("0,5 0.8 N"), whole.substr(0, whole.size() - 7),
                                    "\n#" + whole.substr(1), std::string("\nGRADATION\nc\n0 100 0 99,5\n0\n"),
                                    std::string("\nGRADATION\nc\n0 100 0 100\n0.5 0.2 N\n")}) {
        save("x.grd", "57313203\n2\n0\n" + first + text + last);
        const auto set = SImgGrad_Load("x.grd");
        ASSERT_TRUE(SImgGrad_Ref(set, 0) && SImgGrad_Ref(set, 2)) << text;
        EXPECT_EQ(points(SImgGrad_Ref(set, 0)), "0:0X 0.5:0.2 1:1X");
        EXPECT_FALSE(SImgGrad_Ref(set, 1)) << text;
        EXPECT_EQ(points(SImgGrad_Ref(set, 2)), "0:0X 0.5:0.8 1:1X");
    }
}

TEST(Gradation, MakesTablesOfLevels) {
    for (const SRGradaRanges& neutral :
         {SRGradaRanges{0, 100, 0, 100}, SRGradaRanges{0, 255, 0, 255}, SRGradaRanges{100, 0, 100, 0}}) {
        const SImgGradLUT table = tableOf(SRGrada_Create("", neutral));
        EXPECT_TRUE(table.inUse);
        for (int i = 0; i < 256; ++i) EXPECT_EQ(table.levels[i], i);
    }
    const SImgGradLUT inverse = tableOf(SRGrada_Create("", {0, 100, 100, 0}));
    for (int i = 0; i < 256; ++i) EXPECT_EQ(inverse.levels[i], 255 - i);
    EXPECT_FALSE(tableOf(SRGrada_Create("", {0, 1, 5, 5})).inUse);
    EXPECT_FALSE(tableOf(nullptr).inUse);

    SImgGradLUTs tables = {};
    tables[1] = inverse;
    auto scan = SScan_Create(2, 2, false);
    scan->channels[0][0] = scan->channels[1][0] = 3;
    scan->channels[0][1] = scan->channels[1][1] = 255;
    SImgGrad_FilterScan(scan, tables);
    EXPECT_EQ(scan->channels[0][0], 3);
    EXPECT_EQ(scan->channels[1][0], 252);
    EXPECT_EQ(scan->channels[1][1], 0);
    scan->entries = 1;
    scan->length = 100'000; // of a few runs
    SImgGrad_FilterScan(scan, tables);
    EXPECT_EQ(scan->channels[1][0], 3);
}
