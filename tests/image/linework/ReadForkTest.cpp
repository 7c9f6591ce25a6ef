#include "image/linework/SImgRFrk.h"

#include "formats/own/SQHF.h"
#include "formats/own/SQLF.h"
#include "image/SImage.h"
#include "support/HighResolution.h"
#include "support/Pixels.h"

#include <gtest/gtest.h>

namespace {

// 3 x 2, with the indices 1 2 3 above 4 5 6; their colours are ten times as much.
Owned<SImage> Linework(bool colours, SImageScanOrder order) {
    auto file = SQLF_Create("a.qlf", 3, 2, 1);
    for (std::uint8_t i = 0; i < 7; ++i) SQLF_DefineColor(*file, i, {std::uint8_t(10 * i)});
    SQLF_PutRuns(*file, std::vector<SQLFRun>{{1, 1}, {2, 1}, {3, 1}});
    SQLF_PutRuns(*file, std::vector<SQLFRun>{{4, 1}, {5, 1}, {6, 1}});
    SQLF_Close(file);
    return SImage_Open("a.qlf", colours, SImageAccess::Read, order);
}

std::vector<Pixels> PageOf(SImgRFrk* fork, bool runs = false) {
    std::vector<Pixels> page;
    const auto line = SScan_Create(1, 9, runs), pixels = SScan_Create(1, 9, false);
    while (SImgRFrk_ReadScan(fork, *line)) {
        if (runs) SScan_Uncompress(line, pixels);
        page.push_back(PixelsOf(runs ? pixels : line));
    }
    return page;
}

} // namespace

TEST(ReadFork, PlacesAnImageAnywhereOnThePage) {
    using Page = std::vector<Pixels>;
    const Pixels none(4, 0);
    const std::tuple<int, int, Page> cases[] = {{0, 0, {{1, 2, 3, 0}, {4, 5, 6, 0}, none}},
                                                {2, 2, {none, none, {0, 0, 1, 2}}},
                                                {-1, -1, {{5, 6, 0, 0}, none, none}},
                                                {4, 0, {none, none, none}},
                                                {0, -7, {none, none, none}}};
    for (const auto& [x, y, page] : cases) {
        for (const bool runs : {false, true}) {
            const auto image = Linework(false, SImageScanOrder::TopBottom);
            EXPECT_EQ(PageOf(SImgRFrk_Create(image, 4, 3, x, y, runs), runs), page) << x << ", " << y;
        }
    }
    auto image = Linework(true, SImageScanOrder::LeftRight);
    EXPECT_EQ(PageOf(SImgRFrk_CreateRot(image, 3, 3, 1, 1, false)),
              (Page{{255, 255, 255}, {255, 40, 10}, {255, 50, 20}}));

    image = Linework(false, SImageScanOrder::TopBottom);
    const auto fork = SImgRFrk_Create(image, 4, 3, 0, 0, false);
    EXPECT_EQ(PageOf(fork, true), Page()); // the wrong kind of line
    SImgRFrk_SkipScan(fork);
    const auto line = SScan_Create(1, 4, false);
    EXPECT_TRUE(SImgRFrk_ReadScan(fork, *line));
    EXPECT_TRUE(SImgRFrk_CopyReadScan(fork, 2, *line));
    EXPECT_EQ(PixelsOf(line), (Pixels{0, 0, 4, 5}));

    image = Linework(false, SImageScanOrder::TopBottom);
    const auto skipping = SImgRFrk_Create(image, 4, 3, 0, 0, false);
    SImgRFrk_ReadScan(skipping, *line);
    SImgRFrk_SkipScan(skipping);
    EXPECT_TRUE(SImgRFrk_CopyReadScan(skipping, 1, *line));
    EXPECT_EQ(PixelsOf(line), none) << "not the line before the skipped one";
}

TEST(ReadFork, PlacesHighResolutionLines) {
    const ShrScanBitmapPixel edge = {77, 1, 2, {9}};
    auto file = SQHF_Create("a.qhf", 2, 2, 1, SQHFDirection::TopBottom, 120, 120);
    SQHF_WriteScan(file, *HRScanOf({3, 3}));
    SQHF_WriteScan(file, *HRScanOf({4, edge}));
    const auto fork = SImgRFrk_CreateHR(file, 4, 2, 1, -1);
    const auto line = ShrScan_Create(10, true);
    EXPECT_TRUE(SImgRFrk_ReadHRScan(fork, *line));
    EXPECT_TRUE(HRLineOf(*line) == (HRLine{0, 4, edge, 0}));
    EXPECT_TRUE(SImgRFrk_CopyReadHRScan(fork, -1, *line));
    EXPECT_TRUE(HRLineOf(*line) == (HRLine{edge, 0, 0, 0}));
    EXPECT_TRUE(SImgRFrk_ReadHRScan(fork, *line));
    EXPECT_TRUE(HRLineOf(*line) == HRLine(4, 0));
    EXPECT_FALSE(SImgRFrk_ReadHRScan(fork, *line));

    static Owned<ShrScan> shapes;
    shapes = HRScanOf({edge, 5, 6});
    const auto page = Linework(true, SImageScanOrder::TopBottom);
    page->readHRScan = [](SImage&) { return shapes.get(); };
    const auto pageFork = SImgRFrk_Create(page, 4, 2, 2, 0, false);
    SImgRFrk_ReadScan(pageFork, *SScan_Create(1, 4, false));
    SImgRFrk_ReadFPScan(pageFork, *line);
    EXPECT_TRUE(HRLineOf(*line) == (HRLine{0, 0, edge, 5}));
    SImgRFrk_CopyReadFPScan(pageFork, -2, *line);
    EXPECT_TRUE(HRLineOf(*line) == (HRLine{6, 0, 0, 0}));
}
