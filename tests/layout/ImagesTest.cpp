#include "Shapes.h"

#include "containers/settings/SImgInfo.h"
#include "image/SImage.h"
#include "image/SScan.h"
#include "layout/LDIO.h"
#include "layout/LDmarker.h"
#include "layout/LDparts.h"
#include "layout/LDspiral.h"
#include "support/Files.h"

#include <cstring>
#include <filesystem>

namespace {

// 20 x 10 cm, or a multiple, in pixels that are twice as high as wide.
void MakeImage(const char* name, std::int32_t times = 1) {
    SImage_SetLineRes(10, 5);
    const auto image =
        SImage_Create(name, 200 * times, 50 * times, 1, SImageAccess::Write, SImageScanOrder::TopBottom, "");
    const auto scan = SScan_Create(1, 200 * times, false);
    std::memset(scan->channels[0], 0, scan->length);
    for (std::int32_t y = 0; y < image->vertRes; ++y) image->writeScan(*image, scan);
}

} // namespace

TEST(LDparts, PlacesAnImageOnItsGeometry) {
    MakeImage("a.tif");
    const auto part = LDparts_Create(LDpartKind::Image);
    part->fileName = "a.tif";
    LDparts_InitGeoMat(part, {0, 0, 30, 30}, 0);
    const struct {
        LDpartsFit fit;
        double resolution;
        SGeo2DBox box;
        SGeo2DPoint percent;
    } cases[] = {{LDpartsFit::Cover, 0, {-15, 0, 45, 30}, {300, 300}},
                 {LDpartsFit::OneToOne, 0, {5, 10, 25, 20}, {100, 100}},
                 {LDpartsFit::OneToOne, 25, {11, 14, 19, 16}, {40, 20}}};
    for (const auto& [fit, resolution, box, percent] : cases) {
        LDparts_InitImageMat(fit, part, resolution, 0);
        EXPECT_TRUE(Close(LDparts_BBox(part, LDpartsShape::Filling), box));
        EXPECT_TRUE(Close(LDparts_ImageScaleFactor(part), percent));
        EXPECT_EQ(LDparts_ImageIsCompletelyVisible(part), fit == LDpartsFit::OneToOne);
    }
    EXPECT_EQ(part->channels, 1u);
    EXPECT_EQ(part->imageArea, (SGeo2DBox{0, 0, 1, 0.25}));
    EXPECT_TRUE(Close(LDparts_GetLocalFilling(part, LDpartsCorner::Top), {11, 16, 8, 2}));
    LDparts_ResetGeometry(part);
    EXPECT_TRUE(Close(LDparts_GeoBBoxInImageCoords(part), part->imageArea));

    EXPECT_TRUE(LDparts_UsesFile(part, "./a.tif"));
    EXPECT_FALSE(LDparts_UsesFile(part, "missing.qif"));
    for (const bool marked : {true, false}) {
        LDparts_MarkImageAsDHQimage("a.tif", marked);
        EXPECT_EQ(LDparts_ImageIsMarkedForDHQ("a.tif"), marked);
    }
}

TEST(LDparts, CoversATurnedOrMirroredGeometry) {
    MakeImage("a.tif");
    for (const int degrees : {0, 30, 90, 180}) {
        for (const int ofImage : {0, degrees}) {
            for (const int mirror : {1, -1}) {
                const auto part = LDparts_Create(LDpartKind::Image);
                part->fileName = "a.tif";
                LDparts_InitGeoMat(part, {3, 4, 11, 6}, degrees * SGeo2D_radiansPerDegree);
                STrans2D_Scale2D(STransAxis::X, part->imageMatrix, mirror);
                STrans2D_Rotate2D(part->imageMatrix, ofImage * SGeo2D_radiansPerDegree);
                for ([[maybe_unused]] const int time : {1, 2}) {
                    LDparts_InitImageMat(LDpartsFit::Cover, part, 0, 0);
                    const SGeo2DBox shown = LDparts_GeoBBoxInImageCoords(part);
                    EXPECT_NEAR(std::min(shown.x0, shown.y0), 0, 1e-6); // no larger than needed, and centred
                    EXPECT_NEAR(shown.x0 + shown.x1, 1, 1e-6);
                    EXPECT_NEAR(shown.y0 + shown.y1, 0.5, 1e-6);
                    EXPECT_EQ(STrans2D_IsMirroring(part->imageMatrix), mirror < 0);
                }
            }
        }
    }
}

TEST(LDparts, AnImageThatIsResetIsWhole) {
    SImage_SetLineRes(200, 100); // 1 x 1 cm
    auto image = SImage_Create("a.tif", 200, 100, 1, SImageAccess::Write, SImageScanOrder::TopBottom, "");
    SImage_Close(image);
    const auto page = LDpages_Create();
    LDparts& part = *LDpages_Add(*page, LDparts_Create(LDpartKind::Image)).part;
    part.fileName = "a.tif";
    LDparts_InitGeoMat(&part, {2, 2, 3, 3}, 0);
    LDparts_InitImageMat(LDpartsFit::OneToOne, &part, 0, 0);
    Owned<LDpages> reopened;
    ASSERT_TRUE(LDIO_Write("page.ldl", *page) && LDIO_Read("page.ldl", reopened));
    for (LDparts* one : {&part, reopened->parts.front().part.get()}) {
        LDparts_ResetGeometry(one);
        EXPECT_TRUE(Close(LDparts_BBox(one, LDpartsShape::Geometry), {2, 2, 3, 3}));
        EXPECT_TRUE(Close(LDparts_ImageScaleFactor(one), {100, 100}));
    }
}

TEST(LDparts, TheNameOfAnImageIsNoCommand) {
    LDpartsImageSize size;
    EXPECT_FALSE(LDparts_GetResolution("touch ran; : pipe.dev", size));
    EXPECT_FALSE(std::filesystem::exists("ran"));
}

TEST(LDmarker, FindsMarksAlongTheIconPath) {
    std::filesystem::create_directory("icons");
    setenv("ICONS", "nowhere:icons", 1);
    for (const char* name : {"icons/crop7.qif", "icons/crop7.pxm", "icons/crop8.pxm"}) WriteFile(name, "");
    std::string path;
    EXPECT_TRUE(LDmarker_GetFileName(7, path) == LDmarkerFile::Qif && path.ends_with("icons/crop7.qif"));
    EXPECT_TRUE(LDmarker_GetFileName(8, path) == LDmarkerFile::Pixmap && path.ends_with("icons/crop8.pxm"));
    EXPECT_TRUE(LDmarker_GetFileName(9, path) == LDmarkerFile::Pixmap && path == "crop1.pxm");
    EXPECT_EQ(LDmarker_GetRectOnPage(8, {5, 5}, 100), SGeo2DBox{});
    MakeImage("icons/crop7.qif");
    EXPECT_EQ(LDmarker_GetRectOnPage(7, {5, 5}, 100), (SGeo2DBox{4, 4.75, 6, 5.25}));

    LDmarkerTable table{};
    for (std::size_t slot = 1; slot < 14; ++slot) LDmarker_Insert(table, slot, 7, {});
    std::array<std::size_t, 4> free;
    EXPECT_FALSE(LDmarker_Get4FreeSlots(table, free));
    table[5] = {};
    EXPECT_TRUE(LDmarker_Get4FreeSlots(table, free));
    EXPECT_EQ(free, (std::array<std::size_t, 4>{0, 5, 14, 15}));
}

TEST(LDspiral, IsStoredBesideItsImage) {
    MakeImage("a.tif");
    EXPECT_EQ(LDspiral_FindDescFor("a.tif"), nullptr);
    LDspiral* spiral = LDspiral_FindOrCreateDescFor("a.tif");
    EXPECT_EQ(LDspiral_FindDescFor("a.tif"), spiral);
    EXPECT_TRUE(Close(LDspiral_GetEdgeExtrema(*spiral), {0, 0, 1, 0.5}));
    EXPECT_EQ(LDspiral_FindHoriEdgeByID(spiral, -2)->name, "Top border");
    LDspiral_SetSpiralShape(spiral, {0, 30, 0, 0});
    LDspiral_CreateVertEdge(*spiral, 0.25).name = "1, the seam";
    LDspiral_SetEdgeID(LDspiral_CreateVertEdge(*spiral, 0.5), 8);
    spiral->displayColour = {0, 0.25, 1};
    LDspiral_SaveDesc(spiral);
    LDspiral_DestroyDesc(spiral);
    std::string value;
    SImgInfo_Lookup(SImgInfo_Retrieve("a.tif"), "__SPIRAL_VEDGE_2", value);
    EXPECT_EQ(value, "1,2.500000,,,1, the seam"); // 0.25 of 20 cm, times sin 30

    MakeImage("a.tif", 2);
    spiral = LDspiral_CopyDesc(LDspiral_FindDescFor("a.tif"));
    ASSERT_TRUE(spiral);
    EXPECT_TRUE(Close(spiral->shape, {0, 30, 40, 20}));
    EXPECT_EQ(spiral->displayColour[1], 0.25);
    EXPECT_EQ(LDspiral_GetNextDefaultName(*spiral, LDspiralOrient::Vertical), "V9");
    const LDspiralEdge* const seam = LDspiral_GetNextEdge(LDspiral_GetFirstVertEdge(spiral));
    EXPECT_TRUE(seam->owner == spiral && seam->id == 1 && seam->name == "1, the seam");
    EXPECT_TRUE(Close(LDspiral_GetEdgePoints(*seam, STrans2D_identityMat),
                      {{0.25, 0}, {0.25 + std::sqrt(0.75), 0.5}}));
}

TEST(LDspiral, RecordsWhatAnEditChanges) {
    LDspiral& spiral = *LDspiral_CreateDesc("missing.qif");
    LDspiralEdge& edge = LDspiral_CreateHoriEdge(spiral, 0.5);
    LDspiral_SetEdgeValue(edge, 1.5);
    SGeo2DBox box;
    for (const SGeo2DBox expected : {SGeo2DBox{0, 0.5, 1, 0.5}, {0, 1, 1, 1.5}}) {
        EXPECT_TRUE(LDspiral_GetChangeBBox(spiral, STrans2D_identityMat, box));
        EXPECT_EQ(box, expected);
    }
    LDspiral_RemoveEdge(spiral, LDspiral_GetNearestHoriEdge(&spiral, 0.9)); // a border
    EXPECT_FALSE(LDspiral_GetChangeBBox(spiral, STrans2D_identityMat, box));
    LDspiral_RemoveEdge(spiral, &edge);
    EXPECT_EQ(spiral.horizontal.max, 1);

    for (const double start : {6, 2, 4, 8})
        EXPECT_EQ(LDspiral_JoinEdgeSpans(spiral, start, start + 1), start != 8);
    EXPECT_TRUE(LDspiral_JoinEdgeSpans(spiral, 2.5, 5.5));
    EXPECT_EQ(spiral.changes, (std::vector<double>{1, 1.5, 2, 5.5, 6, 7}));
}
