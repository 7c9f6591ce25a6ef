#include "formats/ByHand.h"

#include "formats/own/SRAccRGB.h"
#include "support/Files.h"
#include "support/Pixels.h"

#include <filesystem>

using enum SImageScanOrder;

INSTANTIATE_TEST_SUITE_P(RGB, Contract,
                         testing::Values(DriverCase{.name = "a.rgb", .keepsResolution = false}));

TEST(RGB, ReadsRunsThatGoOnInTheNextLine) {
    WriteFile("a.rgb", Spelled({0, 3, 0, 3, 'a', 'b', 'c', 6, 'x', 'y', 'z', 1}));
    for (const SImageScanOrder order : {TopBottom, BottomTop, Random}) {
        EXPECT_TRUE(ReadPicture(*SImage_Open("a.rgb", true, SImageAccess::Read, order)) ==
                    PictureOf(3, 3, "abcabcabcabcabcabcabcxyzxyz"));
    }
}

TEST(RGB, CutsLongRuns) {
    SavePicture("a.rgb", PictureOf(300, 3, std::string(900, 7)));
    EXPECT_EQ(ReadFile("a.rgb"), Spelled({0, 1, 1, 44, 7, 7, 7, 255, 7, 7, 7, 43}));
    const auto image = SImage_Open("a.rgb", true, SImageAccess::Read, BottomTop);
    const auto scan = SScan_Create(3, 300, true);
    image->readScan(*image, scan);
    EXPECT_EQ(RunsOf(scan), (Pixels{128, 128, 44}));
}

TEST(RGB, RefusesWhatIsTooLarge) {
    const ErrorLevel level;
    for (const auto& [width, height] : {std::pair{40001, 1}, {1, 65536}}) {
        EXPECT_FALSE(SImage_Create("a.rgb", width, height, 3, SImageAccess::Write, TopBottom, ""));
        EXPECT_EQ(SImage_imgError, imgTooLarge);
    }
    SavePicture("a.rgb", SomePicture(16384, 1, 3));
    EXPECT_FALSE(IsRefused("a.rgb"));
    EXPECT_FALSE(SImage_Open("a.rgb", true, SImageAccess::Read, Random));
}

TEST(RGB, KeepsWindowsOfRowsThatWereRead) {
    const Picture picture = SomePicture(1000, 500, 3); // 400 pixels of each row
    std::filesystem::create_directory("there");
    SavePicture("there/a.rgb", picture);
    setenv("RGB", "nowhere:there", 1);
    std::int32_t width, height;
    const auto rgb = SRAccRGB_RGBopenFile("a.rgb", width, height);
    std::array<std::uint8_t, 3> pixel;
    for (const int row : {5, 499}) ASSERT_TRUE(SRAccRGB_RGBreadPixel(*rgb, 900, row, pixel));
    WriteFile("there/a.rgb", "");
    for (int x = 600; x < 1000; ++x) {
        ASSERT_TRUE(SRAccRGB_RGBreadPixel(*rgb, x, 5, pixel));
        ASSERT_EQ(pixel[1], picture.at(x, 5, 1));
    }
    EXPECT_FALSE(SRAccRGB_RGBreadPixel(*rgb, 599, 5, pixel));
}
