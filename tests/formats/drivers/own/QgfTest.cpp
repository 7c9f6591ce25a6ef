#include "formats/Contract.h"
#include "server/qgf/SQGF.h"
#include "support/Files.h"
#include "support/Pixels.h"

#include <filesystem>

using enum SImageScanOrder;

namespace {

void MakeRepeated(const std::string& name, const Picture& picture, int across, int along) {
    auto file = SQGF_CreateFile(name, {.version = 5,
                                       .lines = picture.height,
                                       .bytesPerLine = picture.width,
                                       .linesCMx = picture.linesCMy,
                                       .linesCMy = picture.linesCMx,
                                       .axialRepeat = across,
                                       .circumferenceRepeat = along,
                                       .coding = SQGFCoding::Greyscale,
                                       .name = {}});
    for (int y = 0; y < picture.height; ++y)
        SQGF_WriteScanLeftRight(file,
                                ScanOf({Pixels(&picture.at(0, y, 0), &picture.at(0, y, 0) + picture.width)}));
    ASSERT_TRUE(SQGF_Close(file));
}

void Make(const std::string& name, const Picture& picture) {
    MakeRepeated(name, picture, 1, 1);
}

GreyLevelCount Counts(const char* name, std::size_t channel) {
    GreyLevelCount counts;
    SGreyCount_GetGreyLevelCount(SGreyCount_Load(SImage_Open(name, true, SImageAccess::Read, Random)),
                                 channel, counts);
    return counts;
}

} // namespace

INSTANTIATE_TEST_SUITE_P(Qgf, Contract,
                         testing::Values(DriverCase{.name = "a.qgf", .channels = 1, .make = Make}));

TEST(SIqgf, RepeatsLinesAndPixels) {
    MakeRepeated("a.qgf", {3, 2, 1, 10, 20, {1, 2, 3, 255, 255, 255}}, 2, 4);
    const auto image = SImage_Open("a.qgf", true, SImageAccess::Read, Random);
    EXPECT_EQ(std::tuple(image->horiRes, image->vertRes, image->linesCMx, image->linesCMy),
              std::tuple(12, 4, 10, 20));
    const auto scan = SScan_Create(1, 12, false);
    image->getScan(*image, 2, 2, 10, scan);
    EXPECT_EQ(PixelsOf(scan), (Pixels{3, 1, 2, 3, 1, 2, 3, 1, 2, 3}));
    image->getScan(*image, 8, 0, 2, scan);
    EXPECT_EQ(PixelsOf(scan), (Pixels{3, 1}));
    image->getScan(*image, 1, 3, 7, scan);
    EXPECT_EQ(PixelsOf(scan), Pixels(7, 255));
    const auto runs = SScan_Create(1, 12, true);
    image->getScan(*image, 2, 3, 10, runs);
    EXPECT_EQ(RunsOf(runs), Pixels{10});
    image->getScan(*image, 2, 2, 5, runs);
    EXPECT_EQ(PixelsOf(runs), (Pixels{3, 1, 2, 3, 1}));
}

TEST(SGreyCount, LoadsFromWhereTheImageKeepsThem) {
    Make("a.qgf", {3, 1, 1, 10, 10, {7, 7, 9}});
    EXPECT_EQ(Counts("a.qgf", 0)[7], 2);

    const Picture picture{3, 1, 2, 10, 10, {7, 7, 9, 1, 1, 2}};
    for (const char* options : {":G", ":G:L"}) {
        SavePicture("a.qtf", picture, options);
        EXPECT_EQ(Counts("a.qtf", 0)[7], 2) << options;
        EXPECT_EQ(Counts("a.qtf", 1)[2], 1) << options;
    }

    SavePicture("a.qif", picture);
    EXPECT_FALSE(SGreyCount_Load(SImage_Open("a.qif", true, SImageAccess::Read, Random)));
    std::string line;
    for (int level = 0; level < 256; ++level) line += std::to_string(level * 2) + " ";
    WriteFile("a.qif.greyLevelCount", "none\n" + line + "\n");
    EXPECT_EQ(Counts("a.qif", 0), GreyLevelCount{});
    EXPECT_EQ(Counts("a.qif", 1)[100], 200);
    std::filesystem::remove("a.qif.greyLevelCount");
    std::filesystem::create_directory("a.qif.greyLevelCount"); // opens, and every read fails
    EXPECT_FALSE(SGreyCount_Load(SImage_Open("a.qif", true, SImageAccess::Read, Random)));
}
