#include "screening/engraver/SScreen.h"

#include "Records.h"

namespace {

using enum SMstScrAngleType;
using Size = std::pair<int, int>;

Size InputSize(decltype(SScreen::record) record, bool helical = false, double sizeY = 10) {
    SScreen screen{.record = record};
    screen.render.helical = helical;
    Size size;
    SScreen_GetInputSize(&screen, size.first, size.second, 10, sizeY);
    return size;
}

SDTGScrScreen FreeDTG(double angle, double frequency) {
    return {SDTGScrMDCAngle::No, "R70", angle, frequency, SDTGScrEngraverType::Helioklischograph};
}

TEST(SScreen, InputSizes) {
    EXPECT_EQ(InputSize(SMstScrScreen{60, 0, Deg30, 1}), Size(2232, 3865));
    EXPECT_EQ(InputSize(SMstScrScreen{60, 0, Deg60, 3}), Size(3864, 2231));
    EXPECT_EQ(InputSize(SMstScrScreen{60, 0, Deg90, 7}), Size(2400, 2400));
    EXPECT_EQ(InputSize(FreeDTG(45, 70)), Size(990, 990));
    EXPECT_EQ(InputSize(FreeDTG(45, 70), true), Size(990, 975));
    EXPECT_EQ(InputSize(FreeDTG(30, 125)), Size(1343, 2340));
    EXPECT_EQ(InputSize(SRTIScrScreen{}), Size(646, 2220));
    EXPECT_EQ(InputSize(SRTIScrScreen{}, true), Size(645, 2250));
    EXPECT_EQ(InputSize(SRTIScrScreen{.engraverType = SRTIScrEngraverType::Imperial}), Size(646, 2220));
    EXPECT_EQ(InputSize(SNoScrScreen{120, 50}), Size(1200, 500));
}

TEST(SScreen, WhatCannotBeEngravedHasNoSize) {
    EXPECT_EQ(InputSize(SMstScrScreen{}, false, 0), Size(0, 0));
    EXPECT_EQ(InputSize(SMstScrScreen{60, 5}), Size(0, 0));
    for (const auto& screen : {FreeDTG(0, 70), FreeDTG(90, 70), FreeDTG(45, 0), SDTGScrScreen{}})
        EXPECT_EQ(InputSize(screen), Size(-1, -1));
    EXPECT_EQ(InputSize(SRTIScrScreen{SRTIScrStandardAngle::Angle0, 0}), Size(0, 0));
    EXPECT_EQ(InputSize(SRTIScrScreen{.angle = 0.05}), Size(0, 0));
}

TEST(SScreen, StandardAnglesOfOhioEngraversAreStepped) {
    const double expected[][2] = {
        {60.214, 36.870}, {59.924, 45}, {60.214, 59.349}, {49.164, 48.366}, {85.155, 40.156}};
    for (int i = 0; i < 5; ++i) {
        double frequency, angle;
        SRTIScr_CalcEffectiveScreen(frequency, angle, {static_cast<SRTIScrStandardAngle>(i + 1)});
        EXPECT_NEAR(frequency, expected[i][0], 1e-3);
        EXPECT_NEAR(angle, expected[i][1], 1e-3);
    }
}

TEST(SScreen, MasterScreenGeometry) {
    for (const auto type : {Deg30, Deg45, Deg60}) {
        EXPECT_NEAR(SMstScr_CalcElongation(type, SMstScr_CalcResultingAngle(type, 0.2)), 0.2, 1e-12);
        EXPECT_EQ(SMstScr_GetAngleType(SMstScr_CalcResultingAngle(type, 0)), type);
    }
    EXPECT_EQ(SMstScr_DefaultScreentype(Deg45), 5);
    EXPECT_TRUE(SMstScr_ScreentypePossible(10, Deg45));
    EXPECT_FALSE(SMstScr_ScreentypePossible(3, Deg45));
    Size size;
    SMstScr_LDFtoTIFFpixel(Deg30, 10, 3, size.first, size.second); // 30 = 21 + 9
    EXPECT_EQ(size, Size(11, 2));
    SMstScr_LDFtoTIFFpixel(Deg30, 10, 4, size.first, size.second); // 40 = 21 + 19
    EXPECT_EQ(size, Size(11, 3));
}

TEST(SScreen, StandardScreensComeFromTheSitesList) {
    EXPECT_EQ(SDTGScr_LookupStdScreen(SDTGScrEngraverType::GravoStar, "R70"), nullptr);
    std::ofstream file(std::string(getenv("QL_CUSTOMER")) + "/gravosc1.buf");
    for (const auto& [name, groups] : {std::pair("R70", 5), std::pair("cut", 4)}) {
        file << "a remark\r\nNAME:\r\n  " << name << " \r\n";
        for (int i = 1; i <= groups; ++i)
            file << "Vibration\r\n" << 4000 + i << " Hz\r\nlength\r\n0." << i << "\r\npitch\r\n250\r\n-\r\n";
    }
    file.close();
    ASSERT_EQ(SDTGScr_GetStdScreens(SDTGScrEngraverType::GravoStar).size(), 1u);
    EXPECT_EQ(SDTGScr_LookupStdScreen(SDTGScrEngraverType::GravoStar, "R70")->groups[4].engravingFrequency,
              4005);
    EXPECT_EQ(InputSize(SDTGScrScreen{SDTGScrMDCAngle::Angle1}), Size(1000, 990));
    EXPECT_EQ(InputSize(SDTGScrScreen{SDTGScrMDCAngle::Angle1}, true), Size(1000, 1005));
    EXPECT_EQ(InputSize(SDTGScrScreen{.mdcScreen = "r70"}), Size(-1, -1));
}

TEST(SScreen, EveryClassComesBackFromItsText) {
    const decltype(SScreen::record) records[] = {
        SNoScrScreen{50, 70}, SMstScrScreen{70, 0.1, Deg60, 4, SMstScrEdgeMode::Outline, 9, 127, 8, true},
        SDTGScrScreen{SDTGScrMDCAngle::Angle3, "K54"}, FreeDTG(45, 70),
        SRTIScrScreen{SRTIScrStandardAngle::Angle2, 70, 11, SRTIScrEngraverType::Imperial}};
    for (const auto& record : records) {
        SScreen screen{{0.5, 3, 1.5, 2, 200, true, true, false, "soft", {{{0.5, 1, 2, 3}, {0.25, 4, 5, 6}}}},
                       record};
        const SScreen read = Parsed(Written(screen, SScreen_Generate), SScreen_Parse);
        EXPECT_TRUE(SScreen_Equal(read, screen)) << record.index();
        screen.render.outlines[1].width += 1e-4;
        EXPECT_FALSE(SScreen_Equal(read, screen));
    }
    EXPECT_EQ(WithoutSpace(Written(SDTGScrScreen{}, SDTGScr_Generate)),
              "SCREEN={MDCANGLE=mdcAngle_0;MDCSCREEN=\"R70\";ENGRAVERTYPE=GravoStar;};");
}

TEST(SScreen, ReadsOlderRecords) {
    std::ofstream("old") << "DO_ANTIALIASING = FALSE; ANTIALIASINGVALUE = 150; HELICAL = 256; ANGLE = 52;"
                            "DO_OUTLINE = TRUE; MDCSCREEN = \"R70\";";
    SScreen screen;
    std::string message;
    SDataIO_Load(
        "old",
        [&](SIdPoolId key) {
            if (!SScreen_ParseLegacyField(screen, key)) SDataIO_UnknownAttribute(key);
        },
        message);
    EXPECT_NE(message.find("MDCSCREEN"), npos);
    EXPECT_TRUE(SScreen_Equal(screen, {{.antialiasing = 0, .textEnlargement = 1.5, .helical = true},
                                       SMstScrScreen{120, 0, Deg60, 0, SMstScrEdgeMode::Outline}}));
}

} // namespace
