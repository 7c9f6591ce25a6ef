#include "BareTiff.h"
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "formats/Contract.h"
#include "formats/tiff/STIFFr.h"
#include "formats/tiff/STiffLib.h"
#include "image/SISOpt.h"

#include <filesystem>

namespace {

using enum SImageScanOrder;

INSTANTIATE_TEST_SUITE_P(
    Tiff, Contract,
    testing::Values(DriverCase{.name = "a.tif"}, DriverCase{.name = "a.tif", .options = "iv", .channels = 1},
                    DriverCase{.name = "a.ldf", .channels = 4},
                    DriverCase{.name = "a.tif", .options = "b", .channels = 1, .colours = -1}));

Owned<SImage> Open(const std::string& name, SImageScanOrder order = TopBottom) {
    return SImage_Open(name, true, SImageAccess::Read, order);
}

TEST(TiffDriver, FlagsChooseTheCoding) {
    const std::tuple<const char*, int, int, int, int> cases[] = {
        // options, compression, photometric, unit, class
        {"l", COMPRESSION_LZW, 1, 3, 2},
        {"pv", COMPRESSION_PACKBITS, 0, 3, 1},
        {"180bli", COMPRESSION_LZW, 1, 2, 2}};
    const Picture picture = SomePicture(301, 40, 1, -1);
    for (const auto& [options, compression, photometric, unit, kind] : cases) {
        SImage_SetCreator("us");
        SavePicture("a.tif", picture, options);
        STiffLibInfo info;
        STiffLib_GetInfo(STiffLib_Open("a.tif", false, false), info);
        EXPECT_EQ(std::tuple(info.compression, info.photometric, info.resolutionUnit),
                  std::tuple(0u + compression, 0u + photometric, 0u + unit));
        EXPECT_EQ(info.software, "us");
        EXPECT_LT(info.ldfAngle, 0);
        for (const SImageScanOrder order : {TopBottom, BottomTop}) {
            auto image = Open("a.tif", order);
            EXPECT_EQ(image->compressionClass, kind);
            EXPECT_EQ(image->bilevel, unit == 2);
            EXPECT_EQ(ReadPicture(*image).bytes, picture.bytes);
        }
        ErrorLevel level;
        EXPECT_FALSE(Open("a.tif", Random));
    }
    SISOpt_SetSpecialOpt("180");
    EXPECT_EQ(Open("a.tif")->horiRes, 301);
    SISOpt_SetSpecialOpt("8");
    EXPECT_EQ(Open("a.tif")->horiRes, 37);
}

TEST(TiffDriver, LdfFilesCarryTheAngle) {
    DirAcces_PutEnvVar("MDC_LDF", "37.5");
    SavePicture("a.ldf", SomePicture(9, 9, 1));
    STIFFrInfo info;
    EXPECT_EQ(STIFFr_GetLDFAngle(STIFFr_Open("a.ldf", false, TopBottom, SImageAccess::Read, info)), 37.5);
}

TEST(TiffDriver, AFileForEachChannelIsWrittenAndRemoved) {
    Picture picture = SomePicture(30, 20, 5);
    SavePicture("a.tif", picture, "fl");
    EXPECT_EQ(LoadPicture("a0.tif").at(7, 3, 0), picture.at(7, 3, 4));
    EXPECT_EQ(LoadPicture("aM.tif").at(29, 19, 0), picture.at(29, 19, 1));
    SImage_Remove("a.tif", "f");
    EXPECT_FALSE(std::filesystem::exists("aC.tif") || std::filesystem::exists("a0.tif"));

    ErrorLevel level;
    EXPECT_FALSE(SImage_Create("a.tif", 1, 1, 2, SImageAccess::Write, TopBottom, ""));
    EXPECT_EQ(SImage_imgError, imgWrongChannels);
}

TEST(TiffDriver, AFileThatIsCutWhileOpenEndsInAnError) {
    SavePicture("a.tif", SomePicture(3000, 20, 1));
    auto image = Open("a.tif");
    std::filesystem::resize_file("a.tif", 100);
    auto scan = SScan_Create(1, 3000, false);
    ErrorLevel level;
    for (int y = 0; y < 20; ++y) image->readScan(*image, scan);
    EXPECT_EQ(SImage_imgError, imgOpenFailed);
    SImage_Discard(image);
}

TEST(TiffDriver, SignedAndExtraSamplesDontPassThroughTheOwnCodec) {
    const auto signs = [](TIFF* tiff) { TIFFSetField(tiff, TIFFTAG_SAMPLEFORMAT, SAMPLEFORMAT_INT); };
    const auto masks = [](TIFF* tiff) {
        const std::uint16_t kinds[2] = {};
        TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, 2, kinds);
    };
    ErrorLevel level;
    for (const BareTiff& bare : {BareTiff{.more = signs}, BareTiff{.samples = 3, .more = masks}}) {
        bare.Write("a.tif", Bytes(301 * 67 * 3));
        EXPECT_FALSE(Open("a.tif")) << bare.samples;
    }
}

TEST(TiffDriver, HellFilesAreReadThroughTheirHiddenStrips) {
    STiffLib_Init();
    const auto hide = [](TIFF* tiff) { // the one row that everybody sees begins at byte 8
        const std::uint32_t offsets[] = {12, 8, 10}, counts[] = {2, 2, 2};
        TIFFSetField(tiff, 54321, 3);
        TIFFSetField(tiff, 54320, 3, offsets);
        TIFFSetField(tiff, 54318, 3, counts);
    };
    BareTiff{.width = 2, .height = 4, .rowsPerStrip = 1, .more = hide}.Write("a.tif",
                                                                             {1, 2, 3, 4, 5, 6, 7, 8});
    EXPECT_EQ(LoadPicture("a.tif").bytes, (Bytes{3, 4, 1, 2, 5, 6}));
}

} // namespace
