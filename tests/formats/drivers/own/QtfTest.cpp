#include "formats/drivers/own/SIqtf.h"

#include "base/messages/Messages.h"
#include "formats/Contract.h"
#include "image/SISOpt.h"
#include "support/Pixels.h"

#include <numeric>

using enum SImageScanOrder;

INSTANTIATE_TEST_SUITE_P(
    Qtf, Contract,
    testing::Values(DriverCase{.name = "a.qtf"},
                    DriverCase{.name = "a.k5v", .options = ":C=1:Z", .channels = 1, .colours = -1},
                    DriverCase{.name = "a.qtf", .options = ":L:T=0", .channels = 4, .colours = 30}));

TEST(SIqtf, TellsTheOptionsOfAFile) {
    const struct {
        int size;
        const char *options, *told;
        int compression;
    } cases[] = {{100, ":C=1:L", ":L", 1},
                 {100, ":z:O:G:T=1", ":T=1:Z:G", 2},
                 {100, ":C=7:T=4", "", 1},
                 {1000, ":Z:O:G:T=1:c=4", ":C=4:T=1:Z:O:G", 2}};
    for (const auto& [size, options, told, compression] : cases) {
        SImage_Create("a.qtf", size, size, 4, SImageAccess::Write, TopBottom, options);
        const auto image = SImage_Open("a.qtf", true, SImageAccess::Read, TopBottom);
        EXPECT_EQ(image->specialOptions, told);
        EXPECT_EQ(image->compressionClass, compression);
    }
    SISOpt_SetSpecialOpt(":O");
    EXPECT_LT(SImage_Open("a.qtf", true, SImageAccess::Read, TopBottom)->horiRes, 1000);
}

TEST(SIqtf, AddsChannels) {
    auto image = SImage_Create("a.qtf", 2, 1, 2, SImageAccess::Write, TopBottom, "");
    image->writeScan(*image, ScanOf({{1, 2}, {3, 4}}));
    image->addChannels(*image, 2);
    EXPECT_EQ(image->selectedChannels, (ChannelSet{2, 3}));
    EXPECT_TRUE(SIqtf_IsChannelEmpty(image, 2));
    image->writeScan(*image, ScanOf({{5, 6}}));
    EXPECT_FALSE(SIqtf_IsChannelEmpty(image, 2));
    image->writeScan(*image, ScanOf({{7, 8}}));
    EXPECT_EQ(SImage_imgError, imgNoScan);
    SImage_Close(image);
    EXPECT_EQ(LoadPicture("a.qtf").bytes, (std::vector<std::uint8_t>{1, 2, 3, 4, 5, 6, 255, 255}));
}

TEST(SIqtf, TakesUpColoursWhileItIsChanged) {
    SavePicture("a.qtf", {3, 1, 2, 120, 120, {1, 2, 1, 1, 2, 1}}, ":L");
    const auto change = [](int x, const std::vector<Pixels>& colours, const SImageLUT* lut = nullptr) {
        auto image = SImage_Open("a.qtf", true, SImageAccess::Update, Random);
        if (lut) image->setLUT(*image, 2, 2, *lut);
        image->putScan(*image, x, 0, static_cast<std::int32_t>(colours[0].size()), ScanOf(colours));
        SImage_Close(image);
        return LoadPicture("a.qtf").bytes;
    };
    using Bytes = std::vector<std::uint8_t>;
    EXPECT_EQ(change(1, {{3, 2}, {3, 2}}), (Bytes{1, 3, 2, 1, 3, 2}));
    auto image = SImage_Open("a.qtf", false, SImageAccess::Read, TopBottom);
    EXPECT_EQ(ReadPicture(*image).bytes, (Bytes{0, 2, 1}));

    const SImageLUT fixed{{{7, 7}, {8, 8}}};
    EXPECT_EQ(change(0, {{8, 9}, {8, 9}}, &fixed), (Bytes{8, 7, 8, 8, 7, 8}));

    SavePicture("a.qtf", {256, 1, 2}, ":L"); // of one colour
    Pixels values(256);
    std::iota(values.begin(), values.end(), 0);
    const ErrorLevel level;
    image = SImage_Open("a.qtf", true, SImageAccess::Update, Random);
    image->putScan(*image, 0, 0, 256, ScanOf({values, Pixels(256, 9)}));
    EXPECT_EQ(SImage_imgError, imgTooManyColours);
    SImage_Close(image);
    const Picture got = LoadPicture("a.qtf");
    EXPECT_EQ((Pixels{got.at(254, 0, 0), got.at(254, 0, 1), got.at(255, 0, 0)}), (Pixels{254, 9, 0}));
}

TEST(SIqtf, ChangesAllInksOfAnIndexedImageOrNone) {
    SavePicture("a.qtf", {1, 1, 3, 120, 120, {1, 2, 3}}, ":L");
    auto image = SImage_Open("a.qtf", true, SImageAccess::Update, Random);
    SImage_SelectChannels(image, {1});
    const auto scan = ScanOf({{9}});
    const ErrorLevel level;
    image->putScan(*image, 0, 0, 1, scan);
    EXPECT_EQ(SImage_imgError, imgNotSupported);
    image->getScan(*image, 0, 0, 1, scan);
    EXPECT_EQ(PixelsOf(scan), Pixels{2});
    SImage_Close(image);
    EXPECT_EQ(SImage_imgError, imgNotSupported);
    EXPECT_EQ(LoadPicture("a.qtf").bytes, (std::vector<std::uint8_t>{1, 2, 3}));
}

TEST(SIqtf, ComplainsOfTooManyColoursAndGoesOn) {
    auto image = SImage_Create("a.qtf", 300, 1, 2, SImageAccess::Write, TopBottom, ":L");
    Pixels low, high;
    for (int x = 0; x < 300; ++x) {
        low.push_back(x % 256);
        high.push_back(x / 256);
    }
    const ErrorLevel level;
    image->writeScan(*image, ScanOf({low, high}));
    EXPECT_EQ(SImage_imgError, imgTooManyColours);
    SImage_Close(image);
    EXPECT_EQ(LoadPicture("a.qtf").at(200, 0, 0), 200);
}
