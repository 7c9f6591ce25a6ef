#include "production/defaults/FLDefaultEdit.h"

#include "containers/text/SDataIOFields.h"
#include "production/FLConfig.h"
#include "production/Site.h"
#include "support/Programs.h"
#include "support/SmallDisk.h"

#include <gtest/gtest.h>

#include <functional>

using enum FLDefaultClass;

namespace {

std::string Path() {
    return site::CustomerFile("reziz.conf");
}

FLDefaultList& List(FLDefaultClass elementClass) {
    return *FLDefault_GetList(elementClass, false);
}

std::string Cylinders() {
    std::string all;
    for (const auto& [name, values] : FLDefault_LoadCylValuesList())
        all += name + std::to_string(int(values.width));
    return all;
}

std::vector<double> Angles(const FLDefaultScreenGroup& group) {
    std::vector<double> angles;
    for (const FLScreen& screen : group.screens)
        angles.push_back(screen.halftone.ranges.at(0).descriptor.angle);
    return angles;
}

} // namespace

TEST(FLDefaultEdit, EveryClassSurvivesSaving) {
    site::Install("reziz.cfg");
    site::Install("reziz.conf");
    WriteFile("outer", "A = 1;"); // in a parse the switches can be asked for, but not read
    std::string message;
    SDataIO_LoadFields(
        "outer", [](SDataIOFields& io) { io("A", FLDefault_SetDefaultElementInfo().channels); }, message);
    ASSERT_TRUE(FLDefault_Save());
    const std::string saved = ReadFile(Path());
    ASSERT_TRUE(FLDefault_Reload(true) && FLDefault_Save());
    EXPECT_EQ(ReadFile(Path()), saved);
    EXPECT_EQ(saved.find("dropped"), npos);

    EXPECT_EQ(Cylinders(), "A2B6B1");
    FLDefaultMaxDistortion distortion;
    FLDefault_LoadMaxDistortion(distortion);
    EXPECT_EQ(distortion.height, 0.25);
    EXPECT_EQ(FLDefault_LoadGradation().dotGainFile, "d1");
    FLDefaultAlignColor colour{};
    EXPECT_TRUE(FLDefault_LoadAlignmentColor(colour) && colour == FLDefaultAlignColor::Red);
    EXPECT_EQ(FLDefault_RangeListToString(FLDefault_LoadGreyRanges("S").ranges),
              "50-99:9,100-200:4,201-250:9");
    FLDefaultBatchParams batch;
    EXPECT_TRUE(FLDefault_LoadBatchParams(batch) && batch.placement == FLDefaultPlacement::SideBySide);
    bool reverse = false;
    EXPECT_TRUE(FLDefault_LoadLayerParams({FLEngraveKind::Kind3D}, reverse) && reverse);
    EXPECT_TRUE(FLDefault_LoadLayerParams({FLEngraveKind::Kind3D, FLEngraveKind::LayeredScreen}, reverse) &&
                !reverse);
    EXPECT_TRUE(
        std::get<SMDClayParams>(FLDefault_LoadEngineCtrl(SEngCtrlEngineType::MDCLaser)->params).seamless);
    EXPECT_EQ(FLDefault_LoadEngineCtrl(SEngCtrlEngineType::MDCdtg), nullptr);
    EXPECT_EQ(FLDefault_GetElementInfo(*FLDefault_SearchName(List(MasterScreen), "old master")).method,
              FLPrintingMethod::Gravure);

    const FLDefaultScreenGroup group = FLDefault_LoadScreens({.channels = 5});
    ASSERT_EQ(group.screens.size(), 5u);
    EXPECT_FALSE(group.screens[0].halftone.descriptor.correctOpaqueWhite);
    EXPECT_EQ(group.screens[0].halftone.ranges[0].descriptor.dotgainGradation, "gain");
    EXPECT_EQ(group.screens[1].halftone.ranges[0].descriptor.gradation, "g1");
    for (std::size_t i = 0; i < 4; ++i)
        EXPECT_EQ(group.screens[i].halftone.ranges[0].descriptor.rasterForm, SHlfGenForm(i));
}

TEST(FLDefaultEdit, ScreensComeFromAGroupAScreenOrTheBuiltInOnes) {
    site::Install("reziz.conf");
    const FLDefaultScreenGroup two = FLDefault_LoadScreens({.channels = 2});
    EXPECT_EQ(Angles(two), (std::vector{22.5, 52.5}));
    const SHlfScr& set = two.screens.at(1).halftone;
    EXPECT_EQ(set.ranges.at(0).descriptor.gradation, "g1");
    EXPECT_EQ(set.remaining.value().descriptor.gradation, "own");
    EXPECT_EQ(set.remaining.value().descriptor.angle, 52.5);
    EXPECT_EQ(Angles(FLDefault_LoadScreenList({.channels = 3}).at(0).values), (std::vector{15.0, 75.0, 0.0}));

    const FLDefaultScreenGroup gravure = FLDefault_LoadScreens({.method = FLPrintingMethod::Gravure});
    EXPECT_TRUE(gravure.builtIn);
    EXPECT_EQ(Angles(gravure), (std::vector{45.0, 15.0, 60.0, 75.0}));
    EXPECT_EQ(gravure.screens[0].halftone.ranges[0].descriptor.wallWidth, 30);
}

TEST(FLDefaultEdit, AnElementOutlivesItsSaving) {
    FLDefaultElement& element = FLDefault_AddElement(ScreenGroup, "G", true);
    const auto& group = std::get<FLDefaultScreenGroup>(element.values);
    FLDefault_UpdateElement(element, {.channels = 1});
    EXPECT_EQ(Angles(group), std::vector{45.0});
    ASSERT_TRUE(FLDefault_Save());
    EXPECT_FALSE(FLDefault_LoadScreens({.channels = 1}).builtIn);
    FLDefault_UpdateElement(element, {.channels = 4});
    ASSERT_TRUE(FLDefault_Save());
    FLDefault_Cleanup(true);
    const FLDefaultScreenGroup saved = FLDefault_LoadScreens({});
    EXPECT_FALSE(saved.builtIn);
    EXPECT_EQ(Angles(saved), (std::vector{7.5, 67.5, 82.5, 37.5}));
}

PROGRAM(EditsColourAndCylinders) {
    List(AlignmentLines).front().values = FLDefaultAlignColor::Blue;
    std::get<FLDefaultCylValues>(List(CylinderValues).back().values).width = 9;
    FLDefault_AddElement(CylinderValues, "C", false);
    std::printf("%d", FLDefault_Save());
}

TEST(FLDefaultEdit, TheChangesOfTwoProgramsBothSurvive) {
    site::Install("reziz.conf");
    FLDefault_AddElement(GreyLevelRanges, "ours", false);
    FLDefault_RemoveElement(List(CylinderValues).front()); // the first of two namesakes
    Child other("EditsColourAndCylinders");
    ASSERT_EQ(other.status(), 0);
    ASSERT_EQ(other.output(), "1");
    ASSERT_TRUE(FLDefault_Save());

    const FileStamp stamp = FileStamp::Of(Path());
    ASSERT_TRUE(FLDefault_Reload(true));
    EXPECT_EQ(FLDefault_LoadGreyRangesList(), (std::vector<std::string>{"ours", "S"}));
    EXPECT_EQ(Cylinders(), "A9B6C1000");
    FLDefaultAlignColor colour{};
    for (int i = 0; i < 1000; ++i) FLDefault_LoadAlignmentColor(colour);
    EXPECT_EQ(colour, FLDefaultAlignColor::Blue);
    EXPECT_EQ(FileStamp::Of(Path()), stamp);
}

TEST(FLDefaultEdit, AnotherProgramsValueSurvivesThoughElementsCountAsAlike) {
    const auto writeLevels = [](const std::string& levels) {
        WriteFile(Path(), "GREYLEVELRANGES = { NAME = \"S\"; VALUES = { MINLEVELS = " + levels + "; }; };");
    };
    writeLevels("7");
    FLDefault_AddElement(GreyLevelRanges, "ours", false);
    writeLevels("12");
    ASSERT_TRUE(FLDefault_Save() && FLDefault_Reload(true));
    EXPECT_EQ(FLDefault_LoadGreyRangesList().size(), 2u);
    EXPECT_EQ(FLDefault_LoadGreyRanges("S").minLevels, 12);
}

TEST(FLDefaultEdit, TheEngraversEntriesAreAddedOnce) {
    site::Install("rezizEngineClasses.cfg");
    FLScreen_Body();
    const FileStamp stamp = FileStamp::Of(Path());
    EXPECT_TRUE(stamp.exists());
    EXPECT_TRUE(FLDefault_Reload(true));
    for (const FLDefaultClass required : {MasterScreen, MDCLaserControl, MDCrtiControl}) {
        ASSERT_EQ(List(required).size(), 1u);
        EXPECT_TRUE(List(required).front().isStandard && List(required).front().name.view() == "Standard");
    }
    EXPECT_EQ(FileStamp::Of(Path()), stamp);
}

TEST(FLDefaultEdit, NeverSavesOverWhatItCannotRead) {
    site::Install("rezizEngineClasses.cfg");
    std::string tooMany = "SCREENANGLE = { VALUES = {";
    for (int i = 0; i < 129; ++i) tooMany += "ANGLE = 1;";
    for (const std::string& damaged : {tooMany + "}; };", std::string("GRADATION = {")}) {
        WriteFile(Path(), damaged);
        FLDefault_AddElement(Gradation, "G", false);
        EXPECT_FALSE(FLDefault_Save());
        EXPECT_EQ(FLDefault_GetList(Gradation, true), nullptr);
        EXPECT_EQ(ReadFile(Path()), damaged);
    }
    WriteFile(Path(), "SCREENANGLE = { VALUES = { CHANNELS = 2000000; }; }; SCREENGROUP = { VALUES = { "
                      "CHANNELS = -1; }; };");
    ASSERT_TRUE(FLDefault_Reload(false));
    EXPECT_EQ(FLDefault_GetElementInfo(List(ScreenAngle).front()).channels, 128u);
    EXPECT_EQ(FLDefault_GetElementInfo(List(ScreenGroup).front()).channels, 0u);
}

PROGRAM(StartsAndEdits) {
    FLScreen_Body();
    FLDefault_AddElement(Gradation, "G", false);
    std::printf("%d", FLDefault_Save());
    std::filesystem::remove(site::CustomerFile("reziz.cfg"));
    site::Install("reziz.cfg"); // too late for this process
    FLConfigSettings settings;
    FLConfig_LoadSettings(settings);
    std::printf("%d%d", settings.dotGainGradation, FLDefault_Save());
}

TEST(FLDefaultEdit, SavesNothingWithoutTheSitesSwitches) {
    site::Install("rezizEngineClasses.cfg");
    std::string defaults = ReadFile(SITE "/reziz.conf");
    const std::size_t required = defaults.find("MDCRTICONTROL"); // the start would add it, and save
    defaults.erase(required, defaults.find('\n', required) - required);
    const std::string settings = site::CustomerFile("reziz.cfg");
    const std::function<void()> faults[] = {
        [] { site::Configure("reziz.cfg", "ANILOX = true\n" + ReadFile(SITE "/reziz.cfg")); },
        [] { site::Configure("reziz.cfg", ReadFile(SITE "/reziz.cfg") + "INCLUDE \"lost.cfg\""); },
        [&] { std::filesystem::create_symlink("/no/such/share/reziz.cfg", settings); }};
    for (const auto& make : faults) {
        std::filesystem::remove(settings);
        make();
        WriteFile(Path(), defaults);
        Child program("StartsAndEdits");
        EXPECT_EQ(program.status(), 0);
        EXPECT_EQ(program.output(), "010") << program.errors();
        EXPECT_EQ(ReadFile(Path()), defaults);
    }
}

TEST(FLDefaultEdit, AFileOutOfReachIsNotAMissingOne) {
    site::Install("rezizEngineClasses.cfg");
    std::filesystem::create_symlink(std::filesystem::absolute("share/reziz.conf"), Path());
    FLScreen_Body();
    FLDefault_AddElement(Gradation, "G", false);
    EXPECT_FALSE(FLDefault_Save());
    EXPECT_TRUE(std::filesystem::is_symlink(Path()));

    std::filesystem::create_directory("share"); // it is mounted again
    WriteFile("share/reziz.conf", ReadFile(SITE "/reziz.conf"));
    EXPECT_TRUE(FLDefault_Save());
    EXPECT_TRUE(std::filesystem::is_symlink(Path()));
    EXPECT_EQ(Cylinders(), "A2B6B1");
    EXPECT_NE(FLDefault_SearchName(List(Gradation), "G"), nullptr);
}

TEST(FLDefaultEdit, AFullDiskLeavesTheOldFile) {
    if (!MountSmallDisk("disk", "size=12k")) GTEST_SKIP() << "no disk can be mounted here";
    DirAcces_PutEnvVar("QL_CUSTOMER", std::filesystem::absolute("disk").string());
    site::Install("reziz.cfg");
    site::Install("reziz.conf");
    FLDefault_AddElement(Gradation, "G", false);
    EXPECT_FALSE(FLDefault_Save());
    EXPECT_EQ(ReadFile(Path()), ReadFile(SITE "/reziz.conf"));
}

TEST(FLDefaultEdit, ReadsRangesAndColours) {
    for (const auto& [text, read] : {std::pair{"5:3,1-2:12", "1-2:0,3-5:3"},
                                     {"x,1-2:1", ""},
                                     {"1:1,,2:2", "1:1"},
                                     {"1-9:1,20-29:2,5-255:3", "1-4:1,5-255:3"},
                                     {"257-258", "1-2:0"}})
        EXPECT_EQ(FLDefault_RangeListToString(FLDefault_StringToRangeList(text)), read) << text;
    for (const auto& [text, name] :
         {std::pair{"GR\334N", "Green"}, {"weiss", "White"}, {"purple", "Black"}, {"", "Black"}})
        EXPECT_EQ(FLDefault_AlignColorToString(FLDefault_StringToAlignColor(text)), name);
}
