#include "production/defaults/FLScreen.h"

#include "colour/SImgGrad.h"
#include "containers/text/SDataIOFields.h"
#include "production/FLDirs.h"
#include "production/Site.h"

#include <gtest/gtest.h>

#include <cmath>

using enum FLScreenType;

namespace {

FLScreen DefaultOf(FLScreenType type, const FLScreenPageValues& page = {}) {
    FLScreen screen{.inPrintLayout = true, .type = type, .pageValues = page};
    FLScreen_SetDefaultScreen(screen, true, false);
    return screen;
}

void SaveGradation(const std::string& path, const std::string& origin, double middle) {
    Owned<SRGrada> curve = SRGrada_Create(origin, {});
    SRGrada_NewPoint(curve, SRGradaProtection::None, true, 0.5, middle);
    const Owned<SImgGrad> gradation = SImgGrad_Create(path, false);
    SImgGrad_SetRef(gradation, 0, std::move(curve));
    ASSERT_TRUE(SImgGrad_Save(gradation));
}

} // namespace

TEST(FLScreen, AChannelGetsTheCustomersDefaults) {
    site::Install("reziz.conf");
    EXPECT_EQ(DefaultOf(Halftone, {5, 1}).halftone.ranges.at(0).descriptor.angle, 37.5);
    EXPECT_EQ(DefaultOf(Halftone, {5, 4, {120, 80}}).halftone.descriptor.resolution.y,
              80); // it doesn't screen
    EXPECT_FALSE(DefaultOf(Halftone, {1, 7}).halftone.empty());
    EXPECT_EQ(std::get<SMstScrScreen>(DefaultOf(Master).master.value().record).frequency, 77);
    EXPECT_EQ(DefaultOf(None, {.linesMechanical = 70, .oneupVersion = FLOneupVersion::Normal})
                  .noScreen.value()
                  .resolutionY,
              70);
}

TEST(FLScreen, EveryTypeComesBackFromItsText) {
    for (const FLScreenType type : {None, Halftone, Master}) {
        FLScreen screen = DefaultOf(type), read;
        FLScreen_SetName(screen, "fine");
        ASSERT_TRUE(SDataIO_Save("screen", [&] { FLScreen_Generate(screen, false); }));
        std::string message;
        const auto field = [&](SIdPoolId key) {
            EXPECT_TRUE(FLScreen_KnownID(key));
            FLScreen_Parse(read, key);
        };
        ASSERT_TRUE(SDataIO_Load("screen", field, message));
        EXPECT_TRUE(FLScreen_EqualScreens(screen, read));
        FLScreen_SetName(read, "other");
        EXPECT_FALSE(FLScreen_EqualScreens(screen, read));
    }
    SDataIO_Save("screen", [&] { FLScreen_Generate(DefaultOf(Halftone), true); });
    EXPECT_TRUE(ReadFile("screen").starts_with("CHANNEL"));
}

TEST(FLScreen, TellsResolutionsAndKinds) {
    FLScreen screen = DefaultOf(Halftone);
    FLScreen_SetHalftoneSetValues(screen, {.engrave3D = true}); // others keep the factor 1
    FLScreen_SetResolution(screen, {100, 80}, 1050);
    SHlfScrSetDescriptor set = screen.halftone.descriptor;
    EXPECT_EQ(set.outputResFactor, 11);
    set = {.resolution = {100, 80}, .dontRaster = true, .engrave3D = true};
    FLScreen_SetHalftoneSetValues(screen, set);
    FLScreenResolution resolution, output;
    ASSERT_TRUE(FLScreen_QueryResolution(screen, true, {1, 16}, resolution, output, 5, 10));
    EXPECT_EQ(resolution.x, 80);
    EXPECT_NEAR(std::remainder(resolution.y * 10, 16), 0, 1e-6);
    EXPECT_NEAR(resolution.y, 100, 1.6);

    using enum FLEngraveKind;
    EXPECT_EQ(FLScreen_EngraveKindSet(screen), FLEngraveKindSet{Kind3D});
    FLScreen_SetHalftoneScreen(screen,
                               SHlfScr_NewRasterSet({.layer = {3}}, {.dontRaster = true, .greyValue = 0}));
    EXPECT_EQ(FLScreen_EngraveKindSet(screen), (FLEngraveKindSet{Kind3D, Kind3DOutline, LayeredScreen}));
}

TEST(FLScreen, FindsTheFilesThatItNames) {
    const std::string global = FLDirs_GetGradaDir(), local = FLDirs_GetOrderDir() + "/copy.grd";
    FLScreen screen;
    FLScreen_SetHalftoneScreen(screen, SHlfScr_NewRasterSet({}, {.gradation = local}));
    EXPECT_TRUE(FLScreen_GradationUsed(screen, local));
    FLScreen masters = DefaultOf(Master);
    masters.master.value().render.gradation.set(local);
    EXPECT_TRUE(FLScreen_GradationUsed(masters, local));
    EXPECT_FALSE(FLScreen_GradationUsed(masters, global));
    std::string name;
    bool isGradation = false;
    EXPECT_FALSE(FLScreen_ScreenOkay(screen, name, isGradation));
    EXPECT_TRUE(isGradation && name == local);

    SaveGradation(local, "copy", 0.7);
    EXPECT_TRUE(FLScreen_ScreenOkay(screen, name, isGradation));
    std::filesystem::resize_file(local, 60); // cut in its curve
    EXPECT_FALSE(FLScreen_ScreenOkay(screen, name, isGradation));
    SaveGradation(local, "copy", 0.7);
    SaveGradation(global + "/other.grd", "", 0.6);
    std::filesystem::create_directory_symlink(global, global + "/loop");
    EXPECT_FALSE(FLScreen_GetGlobalGradationName(local, name));
    SaveGradation(FLDirs_GetLaserGradaDir() + "/same.grd", "", 0.7);
    EXPECT_TRUE(FLScreen_GetGlobalGradationName(local, name));
    EXPECT_EQ(name, FLDirs_GetLaserGradaDir() + "/same.grd");
    SaveGradation(local, global + "/other.grd", 0.7); // its origin has changed since
    EXPECT_FALSE(FLScreen_GetGlobalGradationName(local, name));

    EXPECT_TRUE(FLScreen_IsDefaultGlobalGradationName(global + "/gradation_12.GRD"));
    EXPECT_FALSE(FLScreen_IsDefaultGlobalGradationName(global + "/gradation_12a.grd"));
}
