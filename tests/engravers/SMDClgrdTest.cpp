#include "engravers/mdc/SMDClgrd.h"

#include "engravers/EngraverTest.h"

#include <regex>

using enum SMDClgrdCurve;

namespace {

SMDClgrd Read(const std::string& text) {
    Put("in.grd", text);
    return SMDClgrd_Load("in.grd").value();
}

} // namespace

TEST(SMDClgrd, ASavedGradationLoadsAgain) {
    SMDClgrd gradation = Read("[NewBaseGradation]\n# FiberType: SHC\n# 70KHz_MagnificationHead1: .75\n"
                              "# Frequency: 70\n\n 0 0 0 0 1\n100 1.5 290 280 0.5\n\n7 7 7 7 7\n");
    EXPECT_EQ(SMDClgrd_error, lgrdNone);
    EXPECT_EQ(gradation.frequency, 70);
    ASSERT_TRUE(SMDClgrd_Save(gradation, Here("out.grd")));
    const std::regex stamp("# Date  : \\d+-\\d+-\\d{4}\r\n# Time  : \\d\\d:\\d\\d:\\d\\d\r\n");
    EXPECT_EQ(std::regex_replace(Contents("out.grd"), stamp, "@"),
              "[NewBaseGradation]\r\n# FILE: out.grd\r\n\r\n@# FiberType: SHC\r\n# Tension (Ts): 0.000000\r\n"
              "# Bias (B): 0.000000\r\n# Continuity (C): 0.000000\r\n# Slope Begin: 1.500000\r\n"
              "# Slope End: 1.500000\r\n# Spline Points: 50\r\n\r\n# 35KHz_MagnificationHead1: 0.000000\r\n"
              "# 35KHz_MagnificationHead2: 0.000000\r\n\r\n# 70KHz_MagnificationHead1: 0.750000\r\n"
              "# 70KHz_MagnificationHead2: 0.000000\r\n\r\n# %     D.O.    P1[W]   P2[W]   eta\r\n"
              "0.00\t0.00\t0.000\t0.000\t1.000\t\r\n100.00\t1.50\t290.000\t280.000\t0.500\t\r\n");
    EXPECT_EQ(SMDClgrd_Load("out.grd")->keyPoints, gradation.keyPoints);

    if (!FullDisk({"a.grd"})) GTEST_SKIP() << "no disk can be mounted";
    EXPECT_FALSE(SMDClgrd_Save(gradation, "full/a.grd"));
    EXPECT_EQ(Contents("full/a.grd"), "old");
}

TEST(SMDClgrd, NamesTheLineOfTheDamage) {
    std::string many;
    for (int i = 0; i < 1030; ++i) many += "1 2 3 4\n";
    const std::tuple<std::string, SMDClgrdError, int, std::size_t> cases[] = {
        {"# FiberType: HC\n0 0 0 0\n50 1.0 100\n", lgrdBadKeyPoint, 3, 1},
        {"# FiberType: SHC\n0 0 0 0\n", lgrdBadKeyPoint, 2, 0},
        {"[NewBaseGradation]\n# FiberType: HC\n", lgrdNoKeyPoints, 2, 0},
        {many, lgrdBadKeyPoint, 1025, 1024}};
    for (const auto& [text, error, line, count] : cases) {
        const SMDClgrd gradation = Read(text);
        EXPECT_EQ(SMDClgrd_error, error);
        EXPECT_EQ(SMDClgrd_errorLine, line);
        EXPECT_EQ(gradation.keyPoints.size(), count);
        for (const SMDClgrdCurve kind : {Tone, Efficiency}) { // no powers, or all the same
            const Owned<SRGrada> curve = SMDClgrd_CvtLGrdSRGrada(gradation, kind);
            EXPECT_TRUE(curve && SRGrada_IsNeutral(curve));
        }
    }
    EXPECT_FALSE(SMDClgrd_Load("missing.grd"));
}

TEST(SMDClgrd, EditedCurvesBecomeKeyPoints) {
    SMDClgrd gradation = Read("# FiberType: SHC\n10 0 20 20 1\n90 0 220 220 0.5\n");
    const Owned<SRGrada> tone = SMDClgrd_CvtLGrdSRGrada(gradation, Tone);
    Owned<SRGrada> efficiency = SMDClgrd_CvtLGrdSRGrada(gradation, Efficiency);
    SRGrada_NewPoint(tone, SRGradaProtection::None, true, 0.5, 0.25);
    SMDClgrd_ActualizeETAGrd(gradation, *tone, efficiency);
    EXPECT_EQ(SRGrada_NPoints(efficiency), 3u);
    SMDClgrd_UpdateLGrd(gradation, *tone, *efficiency);
    ASSERT_EQ(gradation.keyPoints.size(), 5u);
    EXPECT_EQ(gradation.keyPoints[0].power1, 20);
    EXPECT_EQ(gradation.keyPoints[2].tone, 50);
    EXPECT_EQ(gradation.keyPoints[2].power2, 70);
    EXPECT_NEAR(gradation.keyPoints[2].eta, 0.875, 1e-6);
    EXPECT_EQ(gradation.keyPoints[4].power1, 220);
}

TEST(SMDClgrd, CalibrationTakesThePowerThatReachedTheTarget) {
    SMDClgrd gradation = Read("0 0 0 0\n25 0 50 50\n50 0 100 100\n100 0 200 200\n");
    Owned<SRGrada> tone = SMDClgrd_CvtLGrdSRGrada(gradation, Tone);
    Owned<SRGrada> efficiency = SMDClgrd_CvtLGrdSRGrada(gradation, Efficiency);

    Put("falling", "0 0 0\n25 0.5 1.5\n50 1 0.5\n100 2 2\n");
    EXPECT_FALSE(SMDClgrd_ComputeNewLGrd(SMDClgrd_LoadDensList("falling"), tone, efficiency, gradation));
    EXPECT_EQ(gradation.keyPoints[2].power1, 100);

    Put("dark", "100 2 2\n50 9 9\n0 0 0 white\n25 0.5 1\n49.9996 1 1.5\n");
    const SMDClgrdDensList list = SMDClgrd_LoadDensList("dark");
    ASSERT_TRUE(SMDClgrd_SaveDensList("sorted", list));
    EXPECT_EQ(Contents("sorted"), "0.0000 0.0000 0.0000\n25.0000 0.5000 1.0000\n49.9996 1.0000 1.5000\n"
                                  "100.0000 2.0000 2.0000\n");
    ASSERT_TRUE(SMDClgrd_ComputeNewLGrd(list, tone, efficiency, gradation));
    EXPECT_NEAR(gradation.keyPoints[2].power1, 50, 0.01); // density 1 came out at 25 per cent
    EXPECT_NEAR(SRGrada_Value(tone, 0.5), 0.25, 1e-4);

    Put("cut", "0 0 0\n25 0.5\n");
    EXPECT_TRUE(SMDClgrd_LoadDensList("cut").empty());
}
