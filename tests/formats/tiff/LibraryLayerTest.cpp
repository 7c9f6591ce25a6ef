#include "formats/tiff/STiffLib.h"

#include "BareTiff.h"
#include "base/messages/Messages.h"
#include "formats/tiff/STIFFr.h"
#include "formats/tiff/TiffCommon.h"
#include "support/Pixels.h"
#include "support/SmallDisk.h"

namespace {

// Plane after plane, each from the top, whatever the order of reading.
Bytes ReadPlanes(STiffLib* file, bool bottomTop = false, const ChannelSet& selected = SScan_maxChannelSet) {
    STiffLibInfo info;
    STiffLib_GetInfo(file, info);
    const std::size_t channels = std::min<std::size_t>(info.channels, ChannelSet_NumberOfSetBits(selected));
    auto scan = SScan_Create(static_cast<int>(channels), info.width, false);
    Bytes planes(channels * info.width * info.length);
    for (std::uint32_t i = 0; i < info.length; ++i) {
        const std::uint32_t row = bottomTop ? info.length - 1 - i : i;
        STiffLib_ReadScan(file, static_cast<int>(info.length - 1 - row), selected, *scan);
        for (std::size_t c = 0; c < channels; ++c) {
            std::copy_n(&scan->channels[c][0], info.width, &planes[(c * info.length + row) * info.width]);
        }
    }
    return planes;
}

Bytes ReadPlanes(const BareTiff& bare, const Bytes& data) {
    bare.Write("a.tif", data);
    return ReadPlanes(STiffLib_Open("a.tif", false, false));
}

Bytes Planes(const Bytes& interleaved, std::size_t samples) {
    Bytes planes;
    for (std::size_t c = 0; c < samples; ++c) {
        for (std::size_t i = c; i < interleaved.size(); i += samples) planes.push_back(interleaved[i]);
    }
    return planes;
}

TEST(TiffLayer, ReadsBytesOfAllLayoutsFromBothEnds) {
    for (const std::uint16_t compression :
         {COMPRESSION_NONE, COMPRESSION_LZW, COMPRESSION_PACKBITS, COMPRESSION_ADOBE_DEFLATE}) {
        for (int choice = 0; choice < 18; ++choice) {
            SCOPED_TRACE(std::to_string(compression) + ", choice " + std::to_string(choice));
            const std::uint16_t samples[] = {1, 3, 4}, photometric[] = {1, 2, 5};
            const std::uint32_t rows[] = {0xFFFFFFFF, 1, 8};
            const BareTiff bare{.samples = samples[choice % 3],
                                .photometric = photometric[choice % 3],
                                .compression = compression,
                                .planar = static_cast<std::uint16_t>(1 + choice / 9),
                                .rowsPerStrip = rows[choice / 3 % 3]};
            const Bytes data = MixedBytes(301u * 67 * bare.samples);
            bare.Write("a.tif", data);
            Bytes expected = bare.planar == 1 ? Planes(data, bare.samples) : data;
            if (bare.samples == 4) expected = Inverted(expected);
            EXPECT_EQ(ReadPlanes(STiffLib_Open("a.tif", false, false)), expected);
            if (bare.samples == 4) {
                EXPECT_EQ(ReadPlanes(STiffLib_Open("a.tif", false, false), true, {2, 3}),
                          Bytes(expected.begin() + 2 * 301 * 67, expected.end()));
            }

            ErrorLevel level;
            auto backwards = STiffLib_Open("a.tif", true, false);
            ASSERT_EQ(!backwards,
                      bare.planar == 2 && compression != COMPRESSION_NONE && bare.rowsPerStrip != 1);
            if (backwards) EXPECT_EQ(ReadPlanes(backwards, true), expected);
        }
    }
}

TEST(TiffLayer, ConvertsEveryDepth) {
    EXPECT_EQ(ReadPlanes({.width = 3, .height = 1, .bits = 1, .photometric = 0}, {0xA7}), (Bytes{0, 255, 0}));
    auto bits = SScan_Create1Bit(1, 3);
    STiffLib_ReadScan(STiffLib_Open("a.tif", false, false), 0, {0}, *bits);
    EXPECT_EQ(bits->channels[0][0], 0x5F);

    EXPECT_EQ(ReadPlanes({.width = 3, .height = 1, .bits = 4}, {0xF0, 0x10}), (Bytes{255, 0, 17}));
    EXPECT_EQ(ReadPlanes({.width = 1, .height = 1, .bits = 4, .photometric = 0}, {0xF0}), Bytes{0});
    EXPECT_EQ(ReadPlanes({.width = 2, .height = 2, .bits = 16}, {0, 1, 100, 1, 100, 1, 100, 1}),
              (Bytes{1, 0, 0, 1}));
    EXPECT_EQ(ReadPlanes({.width = 2, .height = 1, .bits = 16, .photometric = 0}, {1, 1, 1, 1}),
              (Bytes{253, 254}));
    EXPECT_EQ(ReadPlanes({.width = 2, .height = 1, .samples = 3, .bits = 4, .photometric = 2, .planar = 2},
                         {0x12, 0x34, 0x56}),
              (Bytes{17, 34, 51, 68, 85, 102}));

    const auto palette = [](TIFF* tiff) {
        std::uint16_t red[256] = {0, 0xFFFF}, green[256] = {0x1234, 0x8000}, blue[256] = {0xFF00};
        TIFFSetField(tiff, TIFFTAG_COLORMAP, red, green, blue);
    };
    const Bytes colours = {255, 0, 128, 0x12, 0, 255};
    EXPECT_EQ(ReadPlanes({.width = 2, .height = 1, .bits = 4, .photometric = 3, .more = palette}, {0x10}),
              colours);
    EXPECT_EQ(ReadPlanes({.width = 2, .height = 1, .photometric = 3, .more = palette}, {1, 0}), colours);
    STIFFrInfo info;
    Bytes line(6);
    STIFFr_ReadScan(*STIFFr_Open("a.tif", false, SImageScanOrder::Random, SImageAccess::Read, info), 0, line);
    EXPECT_EQ(Planes(line, 3), colours);
}

TEST(TiffLayer, YCbCrComesAsRgb) {
    for (const bool jpeg : {true, false}) {
        Bytes data;
        for (int i = 0; i < 32 * 40; ++i) { // red above, black below
            const Bytes pixel = i >= 32 * 16 ? (jpeg ? Bytes{0, 0, 0} : Bytes{0, 128, 128})
                                : jpeg       ? Bytes{255, 0, 0}
                                             : Bytes{76, 85, 255};
            data.insert(data.end(), pixel.begin(), pixel.end());
        }
        BareTiff bare{
            .width = 32, .height = 40, .samples = 3, .photometric = PHOTOMETRIC_YCBCR, .rowsPerStrip = 16};
        bare.compression = jpeg ? COMPRESSION_JPEG : COMPRESSION_LZW;
        bare.more = [&](TIFF* tiff) {
            jpeg ? TIFFSetField(tiff, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB)
                 : TIFFSetField(tiff, TIFFTAG_YCBCRSUBSAMPLING, 1, 1);
        };
        bare.Write("a.tif", data);
        for (const bool bottomTop : {false, true}) {
            const Bytes planes = ReadPlanes(STiffLib_Open("a.tif", bottomTop, false), bottomTop);
            for (std::size_t i = 0; i < planes.size(); ++i)
                ASSERT_NEAR(planes[i], i < 32 * 16 ? 255 : 0, 3) << jpeg << i;
        }
    }
}

TEST(TiffLayer, ReducesBitsToGrey) {
    Bytes data(3 * 9, 255);
    data[1] = 0xFE;
    for (const std::uint16_t photometric : {0, 1}) {
        BareTiff{.width = 17,
                 .height = 9,
                 .bits = 1,
                 .photometric = photometric,
                 .compression = COMPRESSION_CCITTFAX4}
            .Write("a.tif", data);
        auto file = STiffLib_OpenBM8("a.tif", false);
        EXPECT_EQ(ReadPlanes(file), photometric == 0 ? (Bytes{0, 4}) : (Bytes{255, 252}));
        STiffLibInfo info;
        STiffLib_GetInfo(file, info);
        EXPECT_DOUBLE_EQ(info.xResolution, 120 / 2.54 / 8);
    }
}

TEST(TiffLayer, WritesEveryCompression) {
    using enum STiffLibCompression;
    for (const STiffLibCompression compression :
         {None, Huffman, Group3, Group4, LZW, JPEG, PackBits, Deflate}) {
        const bool fax = compression >= Huffman && compression <= Group4;
        auto file = STiffLib_Create("a.tif", {.width = 9,
                                              .length = 2,
                                              .compression = compression,
                                              .bigTIFF = compression == LZW,
                                              .minIsWhite = true});
        for (const int y : {1, 0}) STiffLib_WriteScan(file, y, {0}, *ScanOf({Pixels(9, 127 + y)}));
        STiffLib_Close(file);
        const Bytes stored = ReadBareTiff("a.tif");
        if (fax) {
            EXPECT_EQ(stored, (Bytes{0, 0, 0xFF, 0x80}));
        } else {
            ASSERT_EQ(stored.size(), 18u);
            EXPECT_NEAR(stored.front(), 127, compression == JPEG);
            EXPECT_NEAR(stored.back(), 128, compression == JPEG);
        }
        EXPECT_EQ(BytesOfFile("a.tif")[2], compression == LZW ? 43 : 42);
    }
}

TEST(TiffLayer, TagsAndProfileComeBack) {
    WriteBytes("profile", MixedBytes(500));
    auto file = STiffLib_Create("a.tif", {.width = 1,
                                          .length = 1,
                                          .channels = 4,
                                          .xResolution = 50,
                                          .resolutionUnit = 2,
                                          .ldfAngle = 22.5,
                                          .profileName = "profile",
                                          .software = "us"});
    STiffLib_WriteScan(file, 0, SScan_maxChannelSet, *ScanOf({{1}, {2}, {3}, {4}}));
    STiffLib_Close(file);
    EXPECT_EQ(ReadBareTiff("a.tif"), (Bytes{254, 253, 252, 251}));

    testing::internal::CaptureStderr();
    file = STiffLib_Open("a.tif", false, true);
    const std::string dump = testing::internal::GetCapturedStderr();
    for (const char* line : {"\nResolution:  127.000,  304.800 pixels/inch \n",
                             "\nICC profile, length: 500  \n", "\nLDF angle:   22.500  \n"}) {
        EXPECT_NE(dump.find(line), npos) << dump;
    }
    const auto profile = STiffLib_GetEmbeddedProfile(file);
    EXPECT_TRUE(std::ranges::equal(profile, BytesIn(MixedBytes(500))));
    STIFFrInfo info;
    auto own = STIFFr_Open("a.tif", false, SImageScanOrder::TopBottom, SImageAccess::Read, info);
    EXPECT_EQ(STIFFr_GetLDFAngle(own), 22.5);
    EXPECT_TRUE(std::ranges::equal(STIFFr_GetEmbeddedProfile(own), profile));
}

// In a file of one strip.
void ShortenStrip(Bytes& file, std::uint32_t length) {
    std::size_t entry = LoadNumber<std::uint32_t>(&file[4], ByteOrder::LittleEndian) + 2;
    while (LoadNumber<std::uint16_t>(&file[entry], ByteOrder::LittleEndian) != TIFFTAG_STRIPBYTECOUNTS)
        entry += Tiff_entrySize;
    StoreNumber(&file[entry + 8], length, ByteOrder::LittleEndian);
}

TEST(TiffLayer, DamagedFaxDataIsAnErrorOrRight) {
    for (const std::uint16_t compression :
         {COMPRESSION_CCITTRLE, COMPRESSION_CCITTFAX3, COMPRESSION_CCITTFAX4}) {
        BareTiff{.width = 800,
                 .height = 60,
                 .bits = 1,
                 .photometric = 0,
                 .compression = compression,
                 .rowsPerStrip = 60}
            .Write("a.tif", MixedBytes(100 * 60));
        const Bytes whole = BytesOfFile("a.tif");
        const Bytes pixels = ReadPlanes(STiffLib_Open("a.tif", false, false));
        EXPECT_EQ(STiffLib_error, STiffLibError::None);
        const std::uint32_t length = LoadNumber<std::uint32_t>(&whole[4], ByteOrder::LittleEndian) - 8;
        for (std::uint32_t at = 1; at < length; at += length / 20) {
            for (const bool cut : {true, false}) {
                SCOPED_TRACE(std::to_string(compression) + (cut ? " cut at " : " zeroed at ") +
                             std::to_string(at));
                Bytes damaged = whole;
                if (cut) {
                    ShortenStrip(damaged, at);
                } else {
                    std::fill_n(damaged.begin() + 8 + at, std::min(length - at, 100u), 0);
                }
                WriteBytes("a.tif", damaged);
                auto file = STiffLib_Open("a.tif", false, false);
                ErrorLevel level;
                EXPECT_TRUE(ReadPlanes(file) == pixels || level.Catch());
            }
        }
    }
}

TEST(TiffLayer, RefusesWhatItWouldGetWrong) {
    const auto alpha = [](TIFF* tiff) {
        const std::uint16_t kind = EXTRASAMPLE_UNASSALPHA;
        TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, 1, &kind);
    };
    ErrorLevel level;
    for (const BareTiff& bare :
         {BareTiff{.bits = 12}, BareTiff{.samples = 3, .bits = 16, .photometric = 2},
          BareTiff{.samples = 4, .photometric = 2, .more = alpha}, BareTiff{.samples = 4, .photometric = 2},
          BareTiff{.samples = 3, .photometric = 8}, BareTiff{.samples = 3, .photometric = 9, .planar = 2},
          BareTiff{.samples = 3, .photometric = 10},
          BareTiff{.bits = 16,
          .more = [](TIFF* tiff) { TIFFSetField(tiff, TIFFTAG_SAMPLEFORMAT, SAMPLEFORMAT_INT); }}}) {
        bare.Write("a.tif", Bytes(301 * 67 * 8));
        EXPECT_FALSE(STiffLib_Open("a.tif", false, false));
        EXPECT_EQ(STiffLib_error, STiffLibError::NotSupported);
        STIFFrInfo info;
        EXPECT_FALSE(STIFFr_Open("a.tif", false, SImageScanOrder::TopBottom, SImageAccess::Read, info));
    }
    for (const BareTiff& bare : {BareTiff{.photometric = 8}, BareTiff{.samples = 5, .photometric = 5}}) {
        bare.Write("a.tif", Bytes(301 * 67 * 5));
        EXPECT_TRUE(STiffLib_Open("a.tif", false, false));
    }
    EXPECT_FALSE(STiffLib_Create(
        "a.tif", {.width = 1, .length = 1, .channels = 3, .compression = STiffLibCompression::Group3}));
    EXPECT_EQ(STiffLib_error, STiffLibError::NotSupported);
    EXPECT_FALSE(STiffLib_Create("a.tif", {.width = 1, .length = 1, .profileName = "none"}));
    EXPECT_EQ(STiffLib_error, STiffLibError::ProfileNotEmbedded);
}

TEST(TiffLayer, TheCloseTellsOfALostLastStrip) {
    if (!MountSmallDisk("small", "size=16k")) GTEST_SKIP() << "no disk of our own";
    auto file = STiffLib_Create("small/a.tif", {.width = 1000, .length = 50});
    for (int y = 50; y-- > 0;) STiffLib_WriteScan(file, y, {0}, *ScanOf({Pixels(1000)}));
    ErrorLevel level;
    STiffLib_Close(file);
    EXPECT_EQ(STiffLib_error, STiffLibError::WriteFailed);
}

} // namespace
