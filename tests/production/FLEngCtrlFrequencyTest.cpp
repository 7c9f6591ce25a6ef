#include "production/machines/FLEngCtrlFrequency.h"

#include "image/Smuxchan.h"
#include "layout/LDIO.h"
#include "production/Layouts.h"
#include "production/machines/SEngFreq.h"
#include "production/machines/SMstDflt.h"
#include "raster/VImgCache.h"
#include "raster/VPutFilt.h"
#include "support/Pixels.h"

namespace fs = std::filesystem;
using namespace site;
using enum SMDClayFrequency;

namespace {

// With the yellow separation, which is blank.
Owned<LDpages> WhiteCylinder() {
    ConfigureClass("mdc_laser");
    Configure("Laserstar-Frequency.cfg", "AREAWIDTH = 0.5; AREAHEIGHT = 0.5; AREAHEIGHT = 0.0;");
    MakeOrder();
    Owned<LDpages> page = NewCylinder();
    SEngCtrl_SetGradation(*FLAddInf_GetEngineControl(FLDpages_GetAddInfo(page)), LaserGradation());
    Place(page, 2, {.turn = 1}, {15, 7});
    EXPECT_TRUE(FLDIO_Save(page, true));
    return page;
}

SMDClayParams ParamsOf(LDpages* page) {
    return std::get<SMDClayParams>(FLAddInf_GetEngineControl(FLDpages_GetAddInfo(page))->params);
}

SMDClayFrequency Compute(LDpages* page) {
    const Owned<FLEngCtrlComp> computation =
        FLEngCtrl_CreateComp(FLDpages_GetAddInfo(page), page, page->fileName);
    SMDClayFrequency frequency = None;
    double elongation = 0;
    EXPECT_TRUE(FLEngCtrl_ComputeFrequency(computation, ParamsOf(page)));
    FLEngCtrl_GetLastResult(computation, frequency, elongation);
    return frequency;
}

std::string Picture(VFilter* filter) {
    std::string text;
    EXPECT_TRUE(VBasis_Allocate(filter));
    for (Owned<SScan> row; VBasis_GetScan(*filter, row); text += '\n')
        for (std::size_t x = 0; x < row->length; ++x) text += "#+-."[(row->channels[0][x] + 42) / 85];
    return text;
}

int opened = 0;

// The page's first channel in so many columns and rows; empty when it can't be composed.
Pixels Composed(LDpages& page, std::int32_t columns, std::int32_t rows) {
    page.backplane.xResolution = columns / page.backplane.width;
    page.backplane.yResolution = rows / page.backplane.height;
    const Owned<VFilter> filter = VCompose_Create(page, false, {0}, VImgCache_CreateDirect, nullptr);
    Pixels pixels;
    if (!VBasis_Allocate(filter)) return pixels;
    for (Owned<SScan> row; VBasis_GetScan(*filter, row);)
        std::ranges::copy(PixelsOf(row), std::back_inserter(pixels));
    return pixels;
}

// Of one channel, with that size at these lines per centimetre.
void WriteImage(const std::string& name, SGeo2DPoint size, SGeo2DPoint resolution, auto valueAt) {
    SImage_SetLineRes(resolution.x, resolution.y);
    const auto width = static_cast<std::int32_t>(size.x * resolution.x),
               height = static_cast<std::int32_t>(size.y * resolution.y);
    Owned<SImage> image =
        SImage_Create(name, width, height, 1, SImageAccess::Write, SImageScanOrder::TopBottom, "");
    const Owned<SScan> row = SScan_Create(1, static_cast<std::size_t>(width), false);
    for (std::int32_t y = 0; y < height; ++y) {
        for (std::int32_t x = 0; x < width; ++x)
            row->channels[0][x] = static_cast<std::uint8_t>(valueAt(x, y));
        image->writeScan(*image, row);
    }
    SImage_Close(image);
}

LDparts& AddImage(LDpages& page, const std::string& name, const SGeo2DBox& box) {
    LDparts& part = *LDpages_Add(page, LDparts_Create(LDpartKind::Image)).part;
    part.fileName.set(name);
    LDparts_InitGeoMat(&part, box, 0);
    LDparts_InitImageMat(LDpartsFit::Cover, &part, 0, 0);
    return part;
}

} // namespace

TEST(VCompose, DrawsPartsOverOneAnotherAndReadsAnImageOnce) {
    MakeOrder();
    const Owned<LDpages> page = NewCylinder();
    page->backplane.xResolution = page->backplane.yResolution = 0.2;
    AddColour(*page, {0, 30, 40, 55}, 33);
    Place(page, 0, {}, {0, 0});
    Place(page, 0, {.turn = 1}, {35, 0});
    Place(page, 0, {.mirrorX = true}, {20, 45});
    std::prev(page->parts.end(), 2)->part->whiteTransparent = true;
    Place(page, 0, {}, {20, 30});
    AddColour(*page, {0, 15, 10, 25}).transparency = 0.33;

    const Owned<VImgCache> cache = VImgCache_Create(
        [](std::string_view image, void*) { return ++opened, VImgCache_CreateDirect(image, nullptr); },
        nullptr);
    const Owned<VFilter> filter = VCompose_Create(*page, false, {0}, VImgCache_CreateCached, cache.get());
    VCompose_SetDryRunCB(*filter, VImgCache_AddImage, nullptr, cache.get());
    EXPECT_EQ(Picture(filter), "........\n"
                               "--##----\n"
                               "--------\n"
                               "--------\n"
                               "----##..\n"
                               "----....\n"
                               "........\n"
                               "++......\n"
                               "++......\n"
                               "........\n"
                               "##...#..\n"
                               ".....#..\n");
    EXPECT_EQ(opened, 1);
}

TEST(VCompose, APixelIsTheAverageOfItsArea) {
    const auto expectAll = [](const Pixels& pixels, int value, int tolerance = 0) {
        ASSERT_FALSE(pixels.empty());
        EXPECT_NEAR(std::ranges::min(pixels), value, tolerance);
        EXPECT_NEAR(std::ranges::max(pixels), value, tolerance);
    };
    WriteImage("full.tif", {4, 2}, {10, 10}, [](int, int) { return 0; });
    for (const auto& [columns, rows] : {std::pair(10, 12), {20, 20}}) {
        const Owned<LDpages> page = NewCylinder();
        const double width = 40.0 / columns, height = 60.0 / rows;
        for (int i = 0; i < columns * rows; ++i) {
            const double x = i % columns * width, y = i / columns * height;
            AddImage(*page, "full.tif", {x, y, x + width, y + height});
        }
        for (const auto& [x, y] : {std::pair(8, 8), {37, 41}, {600, 800}})
            expectAll(Composed(*page, x, y), 0);
    }

    const Owned<LDpages> stripes = NewCylinder();
    for (int i = 0; i < 16; ++i) AddColour(*stripes, {2.5 * i, 0, 2.5 * i + 2, 60});
    stripes->parts.back().part->outline[0].flags = pathLineTo; // a stored outline may begin so, too
    expectAll(Composed(*stripes, 8, 8), 51, 5);

    // Transparent white: each second column of the image has ink, on a solid and on half a tone.
    WriteImage("lines.tif", {40, 60}, {100, 1}, [](int x, int) { return x % 2 * 255; });
    for (const auto& [percent, value] : {std::pair(100, 0), {50, 64}}) {
        const Owned<LDpages> page = NewCylinder();
        AddColour(*page, {0, 0, 40, 60}, percent);
        AddImage(*page, "lines.tif", {0, 0, 40, 60}).whiteTransparent = true;
        expectAll(Composed(*page, 8, 8), value, 2);
    }
}

TEST(VCompose, ALoadedImageKeepsItsPlaceWhenItsPixelsAreNotSquare) {
    const auto writeImage = [](SGeo2DPoint resolution) {
        WriteImage("high.tif", {4, 2}, resolution, [=](int, int y) { return y < resolution.y ? 0 : 255; });
    };
    writeImage({100, 200});
    Owned<LDpages> page = LDpages_Create();
    page->backplane.width = 4;
    page->backplane.height = 2;
    AddImage(*page, "high.tif", {0, 0, 4, 2});
    ASSERT_TRUE(LDIO_Write("page.ldl", *page) && LDIO_Read("page.ldl", page));
    EXPECT_EQ(Composed(*page, 2, 2), (Pixels{0, 0, 255, 255}));
    writeImage({200, 100});
    EXPECT_EQ(Composed(*page, 2, 2), (Pixels{0, 0, 255, 255}));
}

TEST(VCompose, WhatItCannotDrawFails) {
    WriteImage("full.tif", {1, 1}, {10, 10}, [](int, int) { return 0; });
    const Owned<LDpages> page = NewCylinder();
    LDparts& part = AddImage(*page, "full.tif", {0, 0, 40, 60});
    part.channelMap[1] = Smuxchan_key; // isn't rendered
    EXPECT_EQ(Composed(*page, 1, 1), Pixels{0});
    part.channelMap[0] = Smuxchan_white;
    EXPECT_EQ(Composed(*page, 1, 1), Pixels{255});
    part.channelMap[0] = Smuxchan_key;
    EXPECT_EQ(Composed(*page, 1, 1), Pixels{});

    LDparts& white = AddColour(*page, {0, 0, 40, 60}, 0);
    part.kind = LDpartKind::Frame;
    white.outlineFromFile = true;
    white.outlineName = "missing.qof|a";
    Owned<LDpages> loaded;
    ASSERT_TRUE(LDIO_Write("page.ldl", *page) && LDIO_Read("page.ldl", loaded));
    EXPECT_EQ(Composed(*loaded, 1, 1), Pixels{});
    loaded->parts.back().part->outlineModified = true;
    EXPECT_EQ(Composed(*loaded, 1, 1), Pixels{255});
}

TEST(VCompose, TheNameOfAnImageIsNoCommand) {
    EXPECT_FALSE(VBasis_Allocate(VImgCache_CreateDirect("touch ran; : pipe.dev", nullptr)));
    EXPECT_FALSE(fs::exists("ran"));
}

TEST(VCompose, HandsItsDataBackOnceAllocatedOrNot) {
    const Owned<LDpages> page = NewCylinder();
    for (const bool allocated : {false, true}) {
        int calls = 0;
        Owned<VFilter> filter = VCompose_Create(*page, true, {0}, VImgCache_CreateDirect, &calls);
        VCompose_SetInputDisposeCB(*filter, [](void* data) { ++*static_cast<int*>(data); });
        EXPECT_TRUE(!allocated || VBasis_Allocate(filter));
        EXPECT_EQ(calls, 0);
        VBasis_Dispose(filter);
        EXPECT_EQ(calls, 1);
    }
}

TEST(SEngFreq, DarkOrUnknownPagesTakeTheLowFrequency) {
    const Owned<LDpages> page = WhiteCylinder();
    EXPECT_EQ(Compute(page), KHz70);
    LDparts& part = AddColour(*page, {20, 0, 30, 60}, 30);
    EXPECT_EQ(Compute(page), KHz70);
    part.colour.fill(100);
    EXPECT_EQ(Compute(page), KHz35);
    page->parts.pop_back();
    fs::rename(Oneup(), "away.tif");
    EXPECT_EQ(Compute(page), KHz35);
    fs::rename("away.tif", Oneup());
    const std::string gradation = ParamsOf(page).gradation;
    WriteFile(gradation, ReadFile(gradation).substr(0, 20));
    EXPECT_EQ(Compute(page), KHz35);
}

TEST(SEngFreq, AsksTheScreenTheDrumAndEightRowsAroundTheSeam) {
    using enum SMstScrAngleType;
    const SMDClayParams params{.gradation = LaserGradation()};
    int rows = 16;
    const auto blackAtTheSeam = [&](std::int32_t, std::int32_t) {
        Owned<VFilter> filter = VPutFilt_Create(9, 16, 1);
        const Owned<SScan> row = SScan_Create(1, 9, false);
        for (int y = 0; y < rows; ++y) {
            std::memset(row->channels[0], y < 4 || y >= 12 ? 0 : 255, 9);
            VPutFilt_PutScan(*filter, *row);
        }
        return filter;
    };
    const auto frequency = [&](bool seamless, double height, const SMstScrScreen& screen) {
        return SEngFreq_GetLaserFrequency(seamless, blackAtTheSeam, 40, height, screen, params);
    };
    EXPECT_EQ(frequency(false, 100, {90.5, 0, Deg45}), KHz70);
    EXPECT_EQ(frequency(true, 100, {90.5, 0, Deg45}), KHz35);
    EXPECT_EQ(frequency(false, 100, {90, 0, Deg45}), KHz35);
    EXPECT_EQ(frequency(false, 20, {90.5, 0, Deg45}), KHz35); // the drum would be too fast
    EXPECT_EQ(frequency(false, 100, {120, 0, Deg60}), KHz35);
    EXPECT_EQ(frequency(true, 100, {120, 0, Deg60, 1}), KHz70);
    rows = 10;
    EXPECT_EQ(frequency(false, 100, {90.5, 0, Deg45}), KHz35);
}

TEST(SMstDflt, InterpolatesInSoundTables) {
    Configure("Laserstar-Elongation.cfg", R"(
        TABLE = { ENGRAVINGFREQUENCY = 35.0; SCREEN = "70 60 80"; ELONGATION = "0.2 0.1 -"; };
        TABLE = { ENGRAVINGFREQUENCY = 50.0; SCREEN = "60"; ELONGATION = "0.7"; };
        TABLE = { ENGRAVINGFREQUENCY = 70.0; SCREEN = "60"; ELONGATION = "0.3 0.4"; };
        TABLE = { MASTERSCREEN = TRUE; ENGRAVINGFREQUENCY = 70.0; SCREEN = "60"; ELONGATION = "0.5"; };)");
    const struct {
        SMDClayFrequency frequency;
        double ruling;
        std::uint8_t type;
        double elongation; // -1: none
    } cases[] = {{KHz35, 65, 0, 0.15}, {KHz35, 80, 0, 0},   {KHz35, 85, 0, -1}, {KHz35, 55, 0, 0.05},
                 {KHz70, 60, 0, -1},   {KHz70, 60, 3, 0.5}, {None, 60, 0, -1}};
    for (const auto& c : cases) {
        double elongation = 0;
        if (!SMstDflt_GetElongation(c.frequency, elongation, {.frequency = c.ruling, .screenType = c.type}))
            elongation = -1;
        EXPECT_NEAR(elongation, c.elongation, 1e-12) << c.ruling;
    }
}

TEST(FLEngCtrl, AResultHoldsWhileItsInputsDo) {
    const Owned<LDpages> page = WhiteCylinder();
    FLAddInf* info = FLDpages_GetAddInfo(page);
    std::optional<FLError> error;
    const auto fault = [&] {
        return FLEngCtrl_ValidFreqComputation(page->fileName, info, error) ? 0 : error->number;
    };
    SMDClayParams& params = std::get<SMDClayParams>(FLAddInf_GetEngineControl(info)->params);
    auto& screen = std::get<SMstScrScreen>(
        FLAddInf_GetSeparationScreenRef(info, FLGraSep_Create(PrintLayout(), "Yellow"))->master->record);
    const auto touch = [](const std::string& path) {
        fs::last_write_time(path, fs::last_write_time(path) + std::chrono::seconds(5));
    };
    const std::function<void()> changes[] = {[&] { touch(page->fileName); }, [&] { touch(PrintLayout()); },
                                             [&] { params.gradation += "2"; }, [&] { screen.frequency += 1; },
                                             [&] { screen.elongation += 0.1; }};
    params.frequency = KHz140; // which is never computed
    EXPECT_EQ(fault(), 4);
    for (const auto& change : changes) {
        EXPECT_TRUE(FLEngCtrl_AssertFreqComputation(page->fileName, *page, error));
        EXPECT_EQ(ParamsOf(Load(page->fileName)).frequency, params.gradation.ends_with("2") ? KHz35 : KHz70);
        params.horizontalOffset += 1;
        EXPECT_EQ(fault(), 0);
        change();
        EXPECT_EQ(fault(), 5);
    }

    // It can't be saved: the next export must not trust the result.
    fs::remove(FLAddInf_FileName(page->fileName));
    fs::create_directories(FLAddInf_FileName(page->fileName) + "/full");
    EXPECT_TRUE(FLEngCtrl_AssertFreqComputation(page->fileName, *page, error));
    EXPECT_EQ(fault(), 4);
    Place(page, 0, {}, {1, 40});
    EXPECT_FALSE(FLEngCtrl_AssertFreqComputation(page->fileName, *page, error));
    EXPECT_EQ(FLError_GetText(*error).find("%"), npos);
}

TEST(FLEngCtrl, AReplacedPictureOrOutlineIsComputedAnew) {
    const Owned<LDpages> page = WhiteCylinder();
    const std::string picture = fs::absolute("art.tif"), outline = fs::absolute("art.qof");
    const auto write = [&](int value) {
        WriteImage(picture, {10, 60}, {1, 1}, [=](int, int) { return value; });
    };
    write(255);
    LDparts& part = AddImage(*page, picture, {20, 0, 30, 60});
    part.outlineFromFile = true;
    part.outlineName.set(outline + "|a");
    ASSERT_TRUE(LDparts_SaveQOF(&part) && FLDIO_Save(page, true));
    std::optional<FLError> error;
    EXPECT_TRUE(FLEngCtrl_AssertFreqComputation(page->fileName, *page, error));
    EXPECT_EQ(ParamsOf(page).frequency, KHz70);

    const auto necessary = [&](const LDpages* shown) {
        return FLEngCtrl_ComputationNecessary(
            FLEngCtrl_CreateComp(FLDpages_GetAddInfo(page), shown, page->fileName));
    };
    const auto later = fs::file_time_type::clock::now() + std::chrono::seconds(5);
    for (const std::string& path : {outline, picture}) {
        EXPECT_FALSE(necessary(page) || necessary(nullptr));
        const auto written = fs::last_write_time(path);
        fs::last_write_time(path, later);
        EXPECT_TRUE(necessary(page) && necessary(nullptr)) << path;
        fs::last_write_time(path, written);
    }
    write(0);
    fs::last_write_time(picture, later);
    EXPECT_TRUE(FLEngCtrl_AssertFreqComputation(page->fileName, *page, error));
    EXPECT_EQ(ParamsOf(page).frequency, KHz35);
}

TEST(FLEngCtrl, ASitesElongationMayBeNegative) {
    Configure("Laserstar-Elongation.cfg",
              R"(TABLE = { ENGRAVINGFREQUENCY = 70.0; SCREEN = "120"; ELONGATION = "-0.1"; };)");
    const Owned<LDpages> page = WhiteCylinder();
    std::optional<FLError> error;
    EXPECT_TRUE(FLEngCtrl_AssertFreqComputation(page->fileName, *page, error));
    const Owned<LDpages> print = Load(PrintLayout());
    const SScreen& screen = *FLAddInf_GetScreenRef(FLDpages_GetAddInfo(print), 2)->master;
    EXPECT_NEAR(std::get<SMstScrScreen>(screen.record).elongation, -0.1, 1e-9);
}
