#include "screening/sets/SHlfScrParts.h"

#include "Records.h"
#include "colour/SImgGrad.h"
#include "containers/settings/SImgInfo.h"
#include "image/SImage.h"
#include "image/SScan.h"

#include <filesystem>
#include <numeric>
#include <random>

namespace {

using enum SHlfScrSeamless;

// "0-9* 10-20 rest": the master has the star.
std::string Ranges(const SHlfScr& set) {
    std::string text;
    for (const SHlfScrRange& r : set.ranges)
        text += std::to_string(r.first) + '-' + std::to_string(r.last) + (r.descriptor.isMaster ? "* " : " ");
    return text + (!set.remaining ? "" : set.remaining->descriptor.isMaster ? "rest*" : "rest");
}

SHlfScr Read(const std::string& fields) {
    return Parsed("SCREEN = {" + fields + "};", SHlfScr_Parse);
}

// The cell of a set of 1000 per centimetre as a screen file, with its parameters.
SHlfScrDescriptor Store(const std::string& name, const SHlfScrDescriptor& screen,
                        std::optional<SHlfGenVectors> vectors = {}) {
    const SHlfScr set = SHlfScr_NewRasterSet({}, screen);
    SImage_SetLineRes(1000, 1000);
    EXPECT_TRUE(SHlfScr_SaveSupercell(set, 0, name));
    const SHlfGenVectors v = vectors.value_or(set.ranges[0].cell.vectors);
    const Owned<SImgInfo> info = SImgInfo_Create();
    for (const auto& [key, value] : {std::pair("Freq", screen.frequency),
                                     {"Angle", screen.angle},
                                     {"dX1", v.dX1},
                                     {"dY1", v.dY1},
                                     {"dX2", v.dX2},
                                     {"dY2", v.dY2}})
        SImgInfo_Add(*info, std::string("DevazoVo_") + key, std::to_string(value));
    SImgInfo_Add(*info, "DevazoVo_Form", "2x");
    SImgInfo_Add(*info, "DevazoVo_DoubleDots", "TRUE");
    SImgInfo_Store(name, info);
    SHlfScrDescriptor file{.isFileRaster = true, .screenFile = name};
    EXPECT_TRUE(SHlfScr_UpdateFileRasterParams(file));
    return file;
}

std::string Gradation(const std::string& name, double end, double atWhite, double atFull,
                      std::optional<SRGradaPoint> between = {}) {
    Owned<SRGrada> curve = SRGrada_Create(name, {0, end, 0, end});
    SRGrada_NewPoint(curve, SRGradaProtection::X, false, 0, atWhite);
    SRGrada_NewPoint(curve, SRGradaProtection::X, false, 1, atFull);
    if (between) SRGrada_NewPoint(curve, between->protection, false, between->x, between->y);
    const Owned<SImgGrad> file = SImgGrad_Create(name, false);
    SImgGrad_SetRef(file, 0, std::move(curve));
    EXPECT_TRUE(SImgGrad_Save(file));
    return name;
}

TEST(SHlfScr, NeighboursMakeRoom) {
    SHlfScr set = SHlfScr_NewRasterSet({}, {});
    EXPECT_FALSE(SHlfScr_RemoveRasterRange(set, 0));
    EXPECT_EQ(SHlfScr_SetRasterRange(set, 300, 400, {}), -1);
    EXPECT_EQ(SHlfScr_SetRasterRange(set, 10, 20, {.frequency = 0}), -1);
    EXPECT_EQ(SHlfScr_SetRasterRange(set, 20, 10, {}), 1);
    EXPECT_EQ(Ranges(set), "0-9* 10-20 21-255 ");
    EXPECT_FALSE(SHlfScr_ChangeRasterRange(set, 1, 0, 30));
    EXPECT_TRUE(SHlfScr_ChangeRasterRange(set, 1, 5, 30));
    EXPECT_EQ(SHlfScr_SetRasterRange(set, -5, 6, {.dontRaster = true}), 0);
    EXPECT_EQ(Ranges(set), "0-6 7-30* 31-255 ");
    EXPECT_EQ(set.ranges[0].descriptor.threshold, 0);

    set = SHlfScr_NewRasterSet({}, {.isRemaining = true});
    for (const auto& [first, last] : {std::pair(10, 20), {15, 30}, {40, 50}})
        SHlfScr_SetRasterRange(set, first, last, {});
    EXPECT_EQ(Ranges(set), "10-14 15-30 40-50 rest*");
    EXPECT_TRUE(SHlfScr_RemoveRasterRange(set, 3));
    EXPECT_EQ(Ranges(set), "0-9* 10-14 15-30 31-39 40-50 51-255 ");
}

TEST(SHlfScr, RandomEditsKeepASetWhole) {
    std::mt19937 random(7);
    const auto below = [&](unsigned limit) { return static_cast<int>(random() % limit); };
    SHlfScr set = SHlfScr_NewRasterSet({}, {});
    for (int edit = 0; edit < 3000; ++edit) {
        const int first = below(8) ? below(256) : 0, last = below(8) ? first + below(256 - first) : 255;
        const int index = below(SHlfScr_GetRasterCount(set) + 1), kind = below(10);
        if (kind < 5)
            SHlfScr_SetRasterRange(
                set, first, last,
                {.isMaster = !below(4), .isRemaining = !below(15), .dontRaster = !below(4)});
        else if (kind < 7)
            SHlfScr_ChangeRasterRange(set, index, first, last);
        else if (kind < 9)
            SHlfScr_RemoveRasterRange(set, index);
        else
            SHlfScr_SetRasterSetValues(set, {.seamless = SHlfScrSeamless(below(3))});

        int next = 0;
        for (const SHlfScrRange& range : set.ranges) {
            ASSERT_TRUE(set.remaining ? range.first >= next : range.first == next) << Ranges(set);
            ASSERT_LE(range.first, range.last) << Ranges(set);
            ASSERT_TRUE(range.descriptor.dontRaster || range.cell.size.x > 0) << Ranges(set);
            next = range.last + 1;
        }
        ASSERT_TRUE(set.remaining ? next <= 256 : next == 256) << Ranges(set);
        ASSERT_LE(std::ranges::count(Ranges(set), '*'), 1) << Ranges(set);
    }
}

TEST(SHlfScr, ComesBackFromItsTextToTheSameBytes) {
    SHlfScr_SetUseDotgainGradation(true);
    SHlfScr_SetCorrectOpaqueWhiteMode(SHlfScrOpaqueWhiteMode::PerSet);
    for (int form = 0; form < 4; ++form) {
        const SHlfScrSetDescriptor values{
            {2000, 1000},
            3,
            "deep",
            AddPixels,
            false,
            99,
            2,
            false,
            true,
            {"laser", {1, 2, 3, 4, 5, 6, 7, "cut", 8, true, false}, {SHlfScrMaskType::Square45, 70, 9}},
            {5, "solid", 200, 3},
            {2, SHlfScrSmallDotMode::Engrave}};
        SHlfScr set = SHlfScr_NewRasterSet(
            values, {.isRemaining = form % 2 == 0, .rasterForm = SHlfGenForm(form), .angle = 0});
        SHlfScr_SetRasterRange(set, 0, 0, {.dontRaster = true});
        SHlfScr_SetRasterRange(set, 10, 20,
                               {.isMaster = true,
                                .hasWallWidth = true,
                                .isHybrid = true,
                                .wallWidth = 8,
                                .dotgainGradation = "gain"});
        SHlfScr_SetRasterRange(
            set, 30, 40, {.vario = {SHlfGenVarioMode::FillUpGradually, 1, 2, 3, 0.4, 5, 6, 7, 0.8, 0.9}});
        SHlfScr_SetRasterRange(set, 50, 60,
                               {.isFileRaster = true, .screenFile = "missing.tif", .inheritSizeFrom = 2});
        SHlfScr_SetRasterRange(set, 250, 255, {.dontRaster = true, .threshold = 252, .greyValue = 9});
        const std::string text = Written(set, SHlfScr_Generate);
        SHlfScr read = Parsed(text, SHlfScr_Parse);
        EXPECT_EQ(Written(read, SHlfScr_Generate), text);
        EXPECT_TRUE(SHlfScr_EqualRasterSets(read, set));
        read.descriptor.layer.count = 0;
        EXPECT_FALSE(SHlfScr_EqualRasterSets(read, set));
    }
    EXPECT_TRUE(Parsed(Written(SHlfScr{}, SHlfScr_Generate), SHlfScr_Parse).empty());
}

TEST(SHlfScr, RangesWithoutACellAreKept) {
    const std::string ranges = R"(SEAMLESSSCREEN = adjust_resolution;
        RASTER = {FIRST = 0; LAST = 9; ISMASTER = TRUE; FREQUENCY = 0;};
        RASTER = {FIRST = 10; LAST = 99; RASTERFORM = irregular;};
        RASTER = {FIRST = 100; POINTSHAPE = file; SCREENFILE = "touch ran; cat pipe.dev";};)";
    for (const char* resolution : {"", "DPCMX = 1000; DPCMY = 1000;"}) {
        const SHlfScr set = Read(resolution + ranges);
        ASSERT_EQ(Ranges(set), "0-9* 10-99 100-255 ");
        EXPECT_TRUE(set.ranges[2].notFound);
        double x, y;
        EXPECT_FALSE(SHlfScr_QueryResolution(set, 1, x, y, 30));
        EXPECT_EQ(SHlfScr_CreateSupercell(set, set.ranges[0].descriptor).message,
                  "No screen cell can be computed for these values.");
    }
    EXPECT_FALSE(std::filesystem::exists("ran"));
}

TEST(SHlfScr, ReadsOlderLayouts) {
    const SHlfScr set =
        Read(R"(DPCMX = 1000; DPCMY = 1000; SCREENFREQUENCY = 54; SCREENANGLE = 15; SEAMLESSSCREEN = 1;
        FREQUENCYPRECISION = 0; SIZEX = 5000; RASTERKIND = analogOutput; GRADATION = "laser"; DOTGAIN_GRADATION = "x";
        ENGRAVE3D = {DOTDESCRIPTION = {FLORDEPTH = 70;}; MASKDESCRIPTION = {TYPE = hexagon30;};};)");
    ASSERT_EQ(Ranges(set), "0-255* ");
    EXPECT_TRUE(SHlfScr_EqualDescriptions(
        set.ranges[0].descriptor,
        {.isMaster = true, .rasterForm = SHlfGenForm::Irregular, .frequency = 54, .angle = 15}));
    EXPECT_EQ(set.descriptor.seamless, AddPixels);
    EXPECT_EQ(set.descriptor.description3D.gradation, "laser");
    EXPECT_EQ(set.descriptor.description3D.dot.floorDepth50, 70);
    EXPECT_TRUE(set.mask);
    EXPECT_EQ(Ranges(Read("NEWER = 1; RASTER = {LAST = 9;}; RASTER = {FIRST = 10;};")), "0-9* 10-255 ");
}

TEST(SHlfScr, ResolutionsCloseAroundTheCylinder) {
    const auto pixels = [](const SHlfScr& set, std::uint32_t factor, double length) {
        double x = 0, y = 0;
        const bool found = SHlfScr_QueryResolution(set, factor, x, y, length);
        EXPECT_EQ(y, 1000);
        return found ? std::round(x * length * 1e3) / 1e3 : -x;
    };
    const SHlfScrDescriptor cell16{.frequency = 62.5, .angle = 0};
    const SHlfScr adjusted = SHlfScr_NewRasterSet({.seamless = AdjustResolution}, cell16);
    EXPECT_EQ(pixels(adjusted, 1, 30.007), 30000);
    EXPECT_EQ(pixels(adjusted, 7, 30), 30016);
    EXPECT_EQ(pixels(adjusted, 4000000000u, 18), -1000);
    EXPECT_EQ(pixels(SHlfScr_NewRasterSet({.seamless = AddPixels}, cell16), 7, 30.007), 30007);
    EXPECT_EQ(pixels(SHlfScr_NewRasterSet({.dontRaster = true}, cell16), 4, 30.007), 30008);
    SHlfScr all = SHlfScr_NewRasterSet({.seamless = AllRanges}, cell16);
    SHlfScr_SetRasterRange(all, 0, 9, {.frequency = 40, .angle = 0});
    EXPECT_EQ(pixels(all, 1, 30), 29600);

    // The cell of the remaining range, too: of 16, 20 and 50 beside 25 pixels.
    const auto withRest = [&](double restFrequency, double length) {
        SHlfScr set = SHlfScr_NewRasterSet({.seamless = AllRanges},
                                           {.isRemaining = true, .frequency = restFrequency, .angle = 0});
        SHlfScr_SetRasterRange(set, 0, 9, {.frequency = 40, .angle = 0});
        EXPECT_TRUE(set.remaining);
        return pixels(set, 1, length);
    };
    EXPECT_EQ(withRest(62.5, 30.18), 30000); // nearer than 30400
    EXPECT_EQ(withRest(62.5, 30.23), 30400);
    EXPECT_EQ(withRest(50, 30), 30000);  // fits as it is
    EXPECT_EQ(withRest(62.5, 0.1), 400); // never none
    SHlfScr full =
        SHlfScr_NewRasterSet({.seamless = AllRanges}, {.isRemaining = true, .frequency = 62.5, .angle = 0});
    SHlfScr_SetRasterRange(full, 0, 9, {.frequency = 40, .angle = 0});
    SHlfScr_SetRasterRange(full, 10, 255, {.frequency = 50, .angle = 0});
    EXPECT_EQ(pixels(full, 1, 30.1), 29500); // no grey value is left to the cell of 16
    const SHlfScr masked = SHlfScr_NewRasterSet({.seamless = AdjustResolution,
                                                 .dontRaster = true,
                                                 .engrave3D = true,
                                                 .description3D = {.mask = {SHlfScrMaskType::Square45}}},
                                                cell16);
    EXPECT_EQ(pixels(masked, 1, 30.01), 30000); // of cells of 24
    EXPECT_EQ(SHlfScr_BestCircumflexPixelCount(std::array{8, 12}, 700), 120);
}

TEST(SHlfScr, FindsAResolutionWithAllLevels) {
    SHlfScr set = SHlfScr_NewRasterSet({}, {.frequency = 100, .angle = 0}); // 10 rows of pixels
    EXPECT_EQ(SHlfScr_FindSufficientRes(set, 100, 2000), -1);
    EXPECT_EQ(SHlfScr_FindSufficientRes(set, 0, 9000), -1);
    EXPECT_EQ(SHlfScr_FindSufficientRes(set, 100, 9000), 2600);
}

TEST(SHlfScr, StoredCellsServeAsScreenFiles) {
    for (const auto& [name, frequency, angle] :
         {std::tuple("0.tif", 60., 0.), {"45.tif", 60, 45}, {"45.qif", 40, 45}, {"15.qif", 40, 15}}) {
        const SHlfScrDescriptor screen{.frequency = frequency, .angle = angle};
        SHlfScrDescriptor file = Store(name, screen);
        SHlfScrHistogram computed, loaded;
        ASSERT_TRUE(SHlfScr_GetHistogram(SHlfScr_NewRasterSet({}, screen), computed, screen));
        ASSERT_TRUE(SHlfScr_GetHistogram(SHlfScr_NewRasterSet({}, file), loaded, file));
        EXPECT_EQ(loaded.counts, computed.counts);

        for (const SHlfGenResolution resolution : {SHlfGenResolution{700, 700},
                                                   {1300, 1300},
                                                   {1400, 1400},
                                                   {2000, 2000},
                                                   {2000, 1000},
                                                   {4100, 4100}}) {
            SHlfScr set = SHlfScr_NewRasterSet({.resolution = resolution}, screen);
            file.inheritSizeFrom = -1;
            ASSERT_TRUE(SHlfScr_GetHistogram(set, loaded, file));
            EXPECT_NEAR(loaded.pixelCount, computed.pixelCount * resolution.x * resolution.y / 1e6,
                        loaded.pixelCount / 20);

            file.inheritSizeFrom = 0;
            ASSERT_EQ(SHlfScr_SetRasterRange(set, 100, 255, file), 1);
            ASSERT_TRUE(SHlfScr_GetHistogram(set, loaded, set.ranges[1].descriptor));
            EXPECT_EQ(loaded.pixelCount, set.ranges[0].cell.size.x * set.ranges[0].cell.size.y);
            EXPECT_EQ(loaded.counts[0], 0) << name << ' ' << resolution.x;
            // Seams between the dots would add low levels.
            const double low = std::accumulate(loaded.counts.begin(), loaded.counts.begin() + 33, 0.0);
            EXPECT_NEAR(low / loaded.pixelCount, 32 / 255.0, 0.035) << name << ' ' << resolution.x;
            EXPECT_NEAR(double(loaded.valueSum) / loaded.pixelCount, 128, 8) << name << ' ' << resolution.x;
        }
    }
}

TEST(SHlfScr, FollowsTheParametersBesideAScreenFile) {
    SHlfScrDescriptor file = Store("cell.tif", {.frequency = 50, .angle = 0});
    const Owned<SImgInfo> info = SImgInfo_Retrieve("cell.tif");
    SImgInfo_Add(*info, "DevazoVo_Freq", "54.5");
    SImgInfo_Add(*info, "DevazoVo_Shape", "12");
    SImgInfo_Store("cell.tif", info);
    ASSERT_TRUE(SHlfScr_UpdateFileRasterParams(file));
    EXPECT_EQ(file.frequency, 54.5);

    const std::string text = Written(SHlfScr_NewRasterSet({}, file), SHlfScr_Generate);
    EXPECT_NE(text.find("POINTSHAPE = file;"), npos) << text; // it has no keyword of its own
    const SHlfScr read = Parsed(text, SHlfScr_Parse);
    EXPECT_TRUE(read.ranges[0].descriptor.isFileRaster);
}

TEST(SHlfScr, InheritanceFollowsItsRange) {
    SHlfScr set = SHlfScr_NewRasterSet({.resolution = {2000, 2000}}, {.angle = 15});
    SHlfScr_SetRasterRange(set, 50, 99, {});
    SHlfScr_SetRasterRange(set, 100, 255, Store("cell.tif", {}));
    EXPECT_EQ(SHlfScr_GetInheritSizeFromVector(set, 2), std::vector{1});
    SHlfScr_SetInheritSizeFrom(set);
    const auto from = [&] { return set.ranges.back().descriptor.inheritSizeFrom; };
    SHlfScr_SetRasterRange(set, 10, 20, {.angle = 75});
    EXPECT_EQ(from(), 3);
    SHlfScr_SetRasterRange(set, 50, 99, {.pointShape = SHlfGenShape::Square});
    SHlfScr_RemoveRasterRange(set, 0);
    EXPECT_EQ(from(), 2);
    SHlfScr_RemoveRasterRange(set, 2);
    EXPECT_EQ(from(), -1);
}

TEST(SHlfScr, ScreenFilesThatDoNotFitAreRefused) {
    const auto message = [](const SHlfScrDescriptor& file, SHlfGenVectors repeat) {
        const SHlfScrRaster raster = SHlfScr_LoadTmpRaster(file, {}, {{40, 40}, repeat});
        EXPECT_FALSE(raster.buffer);
        return raster.message;
    };
    const SHlfGenVectors good{-20, 20, 20, 20};
    EXPECT_EQ(message({.screenFile = "none.tif"}, good), "The screen file \"none.tif\" can't be opened.");
    EXPECT_TRUE(message(Store("parallel.tif", {}, {{3, 3, 6, 6}}), good).starts_with("The cell vectors"));
    EXPECT_TRUE(message(Store("large.tif", {}, {{-90, 0, 0, 90}}), good).starts_with("The cell vectors"));
    EXPECT_TRUE(message(Store("good.tif", {}), {}).starts_with("The cell of"));
    SHlfScrFileParams params;
    EXPECT_TRUE(SHlfScr_LookupFileRasterParams("good.tif", params));
    EXPECT_TRUE(params.doubleDots);
    EXPECT_EQ(params.descriptor.rasterForm, SHlfGenForm::Regular);
    EXPECT_EQ(SHlfScr_CalcFileRasterSize({100, 100}, {}, {0, 500}, {1000, 1000}), (SHlfGenSize{100, 200}));
}

TEST(SHlfScr, GradationsDecideAboutWhiteAndWalls) {
    const SHlfScrDescriptor veiled{.gradation = Gradation("veil.grd", 100, 0.1, 1)};
    const SHlfScrDescriptor capped{.dotgainGradation = Gradation("cap.grd", 100, 0, 0.6)};
    const auto set = [](const SHlfScrDescriptor& screen) { return SHlfScr_NewRasterSet({}, screen); };
    EXPECT_FALSE(SHlfScr_WhiteStaysWhite(set(veiled)));
    EXPECT_TRUE(SHlfScr_WhiteStaysWhite(set(capped)));
    EXPECT_FALSE(SHlfScr_IsGravureRasterSet(set(veiled)));
    EXPECT_TRUE(SHlfScr_IsGravureRasterSet(set(capped)));
    EXPECT_TRUE(SHlfScr_IsGravureRaster(Store("walls.tif", capped)));
    EXPECT_FALSE(SHlfScr_IsGravureRaster(Store("plain.tif", {})));
    EXPECT_TRUE(SHlfScr_CreateSupercell(set(capped), capped).hasGradation);
    EXPECT_FALSE(SHlfScr_GetEmbeddableGradation({.gradation = Gradation("negative.grd", 100, 1, 0)}));

    SGradaTable table;
    ASSERT_TRUE(
        SHlfScr_LoadGradationLUT({.gradation = "veil.grd", .dotgainGradation = "cap.grd"}, true, table));
    EXPECT_NEAR(table[0], 255 * (1 - (0.1 + 0.9 * 0.6)), 1);
    ASSERT_TRUE(SHlfScr_LoadGravGrada(Gradation("grey.grd", 255, 0, 0.6), true, table));
    EXPECT_NEAR(table[0], 102, 1);
    EXPECT_EQ(table[255], 255);
}

TEST(SHlfScr, TheGradationActsOnWhatTheDotGainLeaves) {
    const SHlfScrDescriptor both{.gradation = Gradation("tone.grd", 100, 0, 1, {{0.5, 0.65}}),
                                 .dotgainGradation = Gradation("gain.grd", 100, 0, 1, {{0.48, 0.33}})};
    const Owned<SRGrada> curve = SHlfScr_LoadGradation(both);
    EXPECT_EQ(SRGrada_NPoints(curve), 4u);
    EXPECT_NEAR(SRGrada_Value(curve, 0.48), 0.4512, 1e-4); // tone(0.33)
    EXPECT_NEAR(SRGrada_Value(curve, 0.5), 0.4776, 1e-4);  // tone(0.3504)
    SGradaTable table;
    ASSERT_TRUE(SHlfScr_LoadGradationLUT(both, false, table));
    for (const std::size_t level : {127u, 133u}) // 50 and 48 %
        EXPECT_NEAR(255 - 255 * SRGrada_Value(curve, 1 - static_cast<double>(level) / 255), table[level], 2);
}

TEST(SGrada, TablesAreStoredAndApplied) {
    SGradaTable table{}, read{};
    table[10] = 7;
    ASSERT_TRUE(SGrada_WriteGradation(std::string(getenv("QL_CUSTOMER")) + "/soft", ".gra", table));
    EXPECT_FALSE(SGrada_ReadGradation("YOLTENV", "hard", ".gra", read));
    ASSERT_TRUE(SGrada_ReadGradation("YOLTENV", "soft", ".gra", read));
    const Owned<SScan> scan = SScan_Create(1, 1, false);
    scan->channels[0][0] = 245;
    SGrada_FilterScan(*scan, 3, read, true);
    SGrada_FilterScan(*scan, 0, read, true);
    EXPECT_EQ(scan->channels[0][0], 248);
}

} // namespace
