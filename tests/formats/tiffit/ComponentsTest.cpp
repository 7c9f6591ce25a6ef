#include "Directories.h"
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "formats/Contract.h"
#include "formats/drivers/tiff/SITit.h"
#include "formats/tiffit/STitCT.h"
#include "formats/tiffit/STitLW.h"
#include "image/SISOpt.h"
#include "support/Pixels.h"

#include <filesystem>

namespace {

using enum SImageScanOrder;

INSTANTIATE_TEST_SUITE_P(TiffIT, Contract,
                         testing::Values(DriverCase{.name = "a.ct", .channels = 4},
                                         DriverCase{.name = "a.ct", .options = ":I=C:O=7:X=B:P=2"},
                                         DriverCase{.name = "a.lw", .channels = 4, .colours = 30},
                                         DriverCase{.name = "a.hc", .options = ":X=B", .colours = 30}));

Owned<SImage> Open(const std::string& name, SImageScanOrder order = TopBottom, bool expand = true) {
    return SImage_Open(name, expand, SImageAccess::Read, order);
}

void Save(const std::string& name, const Picture& picture, SImageScanOrder order,
          const std::string& options) {
    SImage_SetLineRes(picture.linesCMx, picture.linesCMy);
    WritePicture(*SImage_Create(name, picture.width, picture.height, picture.channels, SImageAccess::Write,
                                order, options),
                 picture);
}

TEST(TitDirectory, BytesByHand) {
    TitTagList tags;
    STitHDR_AddTag(tags, STitHDR_CreateTag(283, TIFF_RATIONAL, {0.5}));
    STitHDR_AddShortOrLongTag(tags, 273, TIFF_SHORT, 9);
    STitHDR_AddShortOrLongTag(tags, 273, TIFF_LONG, 0);
    STitHDR_AddTag(tags, STitHDR_CreateTag(282, TIFF_RATIONAL, {47.24}));
    // clang-format off
    EXPECT_EQ(STitHDR_WriteTags(ByteOrder::BigEndian, tags), (Bytes{
        'M', 'M', 0, 42, 0, 0, 0, 8, 0, 3,
        1, 17, 0, 4, 0, 0, 0, 1, 0, 0, 0, 66,
        1, 26, 0, 5, 0, 0, 0, 1, 0, 0, 0, 58,
        1, 27, 0, 5, 0, 0, 0, 1, 0, 0, 0, 50,
        0, 0, 0, 0,
        0x1D, 0xCD, 0x65, 0x00, 0x3B, 0x9A, 0xCA, 0x00,    // 500000000 / 1000000000
        0x1C, 0x28, 0x40, 0x80, 0x00, 0x98, 0x96, 0x80})); // 472400000 / 10000000
    // clang-format on
}

TEST(TitDirectory, AbsurdCountsAndLoopsEndAtOnce) {
    TitTagList tags;
    STitHDR_AddASCIITag(tags, 270, "ABC");
    STitHDR_AddTag(tags, STitHDR_CreateTag(282, TIFF_RATIONAL, {1}));
    Bytes bytes = STitHDR_WriteTags(ByteOrder::LittleEndian, tags);
    bytes[14] = 3;    // the text loses its NUL
    bytes[29] = 0x20; // 2^29 + 1 fractions, 8 bytes if counted in 32 bits
    bytes[34] = 8;    // the directory follows itself
    WriteBytes("a", bytes);
    TitReader file;
    ASSERT_TRUE(file.input.Open("a") && STitHDR_ReadHeader(file));
    testing::internal::CaptureStdout();
    EXPECT_TRUE(STitHDR_ReadTags(file, true, tags));
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "  270 ImageDescription   ascii  3    AB\nWarning: tag data pos out of file!\n"
              "==>   282 XResolution\n----------------------\n");
    EXPECT_EQ(tags.size(), 1u);
    EXPECT_FALSE(STitHDR_NextIFD(file));

    bytes[8] = 129;
    bytes.resize(5000);
    WriteBytes("a.ct", bytes);
    ErrorLevel level;
    EXPECT_FALSE(Open("a.ct"));
}

TEST(TitDirectory, ACountThatOnlyALargeFileHasRoomForIsRefused) {
    TitTagList tags;
    STitHDR_AddASCIITag(tags, 270, "a text");
    Bytes bytes = STitHDR_WriteTags(ByteOrder::LittleEndian, tags);
    bytes[17] = 4; // 64 million letters
    WriteBytes("a", bytes);
    std::filesystem::resize_file("a", 100 << 20);
    TitReader file;
    ASSERT_TRUE(file.input.Open("a") && STitHDR_ReadHeader(file));
    EXPECT_FALSE(STitHDR_ReadTags(file, false, tags));
}

TEST(TitContone, ARefusedOpenUsesUpTheSwitches) {
    const Picture picture = SomePicture(20, 10, 1);
    SavePicture("a.ct", picture, ":O=3");
    SITitCT_OverrideOrientation();
    EXPECT_NE(LoadPicture("a.ct"), picture);
    EXPECT_EQ(LoadPicture("a.ct"), picture);

    ErrorLevel level;
    SITitCT_OverrideOrientation();
    EXPECT_FALSE(SImage_Open("a.ct", true, SImageAccess::Update, TopBottom));
    EXPECT_EQ(LoadPicture("a.ct"), picture);
}

TEST(TitContone, EveryLayoutEqualsThePlainArray) {
    DirAcces_PutEnvVar("SCANLEN", "64");
    Picture picture = SomePicture(150, 70, 3);
    picture.linesCMy = 60;
    for (const std::string interleave : {"P", "L", "C"}) {
        for (int orientation = 1; orientation <= 8; ++orientation) {
            const std::string options = ":Z=N:I=" + interleave + ":O=" + std::to_string(orientation);
            SCOPED_TRACE(options);
            const int width = orientation > 4 ? 70 : 150, height = orientation > 4 ? 150 : 70;
            Bytes stored(picture.bytes.size());
            for (int i = 0; i < 3 * 150 * 70; ++i) {
                const int c = i % 3, x = i / 3 % 150, y = i / 450;
                const int columns[] = {x, 149 - x, 149 - x, x, 69 - y, y, y, 69 - y};
                const int rows[] = {69 - y, 69 - y, y, y, x, x, 149 - x, 149 - x};
                const int column = columns[orientation - 1], row = rows[orientation - 1];
                stored[interleave == "P"   ? (row * width + column) * 3 + c
                       : interleave == "L" ? (row * 3 + c) * width + column
                                           : (c * height + row) * width + column] = picture.at(x, y, c);
            }
            for (const SImageScanOrder order : {TopBottom, RightLeft, Random}) {
                Save("a.ct", picture, order, options);
                ASSERT_EQ(StripOf("a.ct"), stored);
            }
            for (const SImageScanOrder order : {BottomTop, LeftRight, Random})
                ASSERT_EQ(ReadPicture(*Open("a.ct", order)), picture);
        }
    }
}

TEST(TitContone, PaddingAndColourOrder) {
    Picture picture{1, 2, 4};
    picture.bytes = {5, 6, 7, 8, 1, 2, 3, 4};
    SavePicture("a.ct", picture, ":c=ymck:I=l:P=1");
    EXPECT_EQ(StripOf("a.ct"), (Bytes{3, 2, 1, 4, 0, 0, 0, 0, 7, 6, 5, 8, 0, 0, 0, 0}));
    EXPECT_EQ(STitHDR_Integer(TagsOf("a.ct"), TIFFTAG_COMPRESSION), 32895);
    EXPECT_EQ(ReadPicture(*Open("a.ct", LeftRight)), picture);

    SavePicture("a.ct", picture);
    EXPECT_EQ(ReadBareTiff("a.ct"), (Bytes{1, 2, 3, 4, 5, 6, 7, 8}));
}

TEST(TitContone, InkValuesAreTurnedBothWays) {
    WriteForeign("a.ct", {4, 1, 1, 10, 10}, COMPRESSION_NONE,
                 {STitHDR_CreateTag(TIFFTAG_DOTRANGE, TIFF_BYTE, {7, 7})}, {0, 1, 2, 255});
    EXPECT_EQ(LoadPicture("a.ct").bytes, (Bytes{255, 255, 254, 1}));
    auto image = SImage_Open("a.ct", true, SImageAccess::Update, Random);
    image->putScan(*image, 1, 0, 1, ScanOf({{100}}));
    SImage_Close(image);
    EXPECT_EQ(LoadPicture("a.ct").bytes, (Bytes{255, 100, 254, 1}));
}

TEST(TitContone, RowsAndColumnsOfOneFileSeeEachOther) {
    auto file = STitCT_Create("a.ct", {3, 2, 1, 10, 10}, {});
    STitCT_PutColumn(*file, 0, 0, 2, *ScanOf({{1, 2}}));
    STitCT_PutScan(*file, 1, 0, 2, *ScanOf({{3, 4}}));
    STitCT_PutColumn(*file, 2, 1, 1, *ScanOf({{5}}));
    EXPECT_TRUE(STitCT_Close(file));
    EXPECT_EQ(StripOf("a.ct"), (Bytes{2, 0, 5, 1, 3, 4}));

    ErrorLevel level;
    EXPECT_FALSE(STitCT_Create("b.ct", {40000, 40000, 4, 10, 10}, {}));
    EXPECT_FALSE(STitCT_Create("b.ct", {100001, 1, 1, 10, 10, 5}, {}));
    EXPECT_FALSE(SImage_Create("b.ct", 1, 100001, 1, SImageAccess::Write, LeftRight, ""));
}

TEST(TitContone, SeparationsAndOverviews) {
    Picture picture{200, 100, 5, 100, 100};
    for (int i = 0; i < 200 * 100 * 5; ++i)
        picture.at(i % 200, i / 1000, i / 200 % 5) = i % 200 < 100 && i / 1000 < 50 ? 10 + i / 200 % 5 : 99;
    for (const SImageScanOrder order : {TopBottom, BottomTop, LeftRight, RightLeft}) {
        Save("a.ct", picture, order, ":S=Y");
        Picture overview = LoadPicture("a.vct");
        EXPECT_EQ(std::tuple(overview.width, overview.height, overview.channels), std::tuple(56, 28, 5));
        EXPECT_EQ((Pixels{overview.at(0, 0, 4), overview.at(55, 0, 4), overview.at(0, 27, 4)}),
                  (Pixels{14, 99, 99}));
    }
    EXPECT_FALSE(std::filesystem::exists("a.ct"));
    EXPECT_EQ(LoadPicture("a.0ct").at(0, 0, 0), 14);
    EXPECT_EQ(STitHDR_TagAssign(STitHDR_SearchTag(TagsOf("a.yct"), TIFFTAG_IT8COLORSEQUENCE)), "Y");

    Save("a.lw", picture, TopBottom, "");
    EXPECT_EQ(LoadPicture("a.vlw").at(27, 13, 2), 12);
    EXPECT_EQ(LoadPicture("a.vlw").at(29, 13, 2), 99);
    SImage_Remove("a.lw", "");
    EXPECT_FALSE(std::filesystem::exists("a.vlw"));

    ErrorLevel level;
    EXPECT_FALSE(SImage_Create("a.mct", 1, 1, 4, SImageAccess::Write, TopBottom, ""));
    EXPECT_EQ(SImage_imgError, imgUnknownFormat);
}

TEST(TitLinework, WritesTheStandardsBytes) {
    Picture picture{301, 1, 3};
    for (int c = 0; c < 3; ++c) {
        for (int x = 0; x < 301; ++x) picture.at(x, 0, c) = x == 300 ? 254 : c == 0 ? 255 : 10 * c;
    }
    SavePicture("a.lw", picture, ":C=ymc");
    EXPECT_EQ(StripOf("a.lw"), (Bytes{0, 0, 1, 255, 1, 45, 0, 1, 0, 0}));
    const TitTagList tags = TagsOf("a.lw");
    const auto table = STitHDR_SearchTag(tags, TIFFTAG_IT8COLORTABLE)->values.begin();
    EXPECT_EQ(Pixels(table, table + 7), (Pixels{0, 0, 255, 255, 254, 254, 254}));
    EXPECT_EQ(Pixels(table + 20, table + 27), (Pixels{0, 1, 255, 0xFC, 20, 10, 255}));
}

TEST(TitLinework, ReadsForeignRunsAndChangesAShortTable) {
    std::vector<double> table(40);
    table[21] = 5; // not its place, so places count
    table[24] = 255;
    const TitTagList other = {STitHDR_CreateTag(TIFFTAG_DOTRANGE, TIFF_BYTE, {0, 255}),
                              STitHDR_CreateTag(TIFFTAG_IT8COLORTABLE, TIFF_BYTE, table)};
    WriteForeign("a.lw", {1000, 4, 1, 10, 10}, COMPRESSION_IT8LW, other,
                 {0, 0, 0, 1, 1, 0, 0x13, 0xE8, 0, 0, 0, 0, 2, 0, 0, 0, 0, 0, 1, 0, 3, 0xE8});
    TitImage image;
    auto file = STitLW_Open("a.lw", {}, image);
    auto runs = SScan_Create(1, 1000, true);
    ASSERT_TRUE(STitLW_ReadIndexScan(*file, *runs));
    EXPECT_EQ(RunsOf(runs), (Pixels{1, 255, 255, 255, 234}));
    {
        ErrorLevel level;
        EXPECT_FALSE(STitLW_ReadIndexScan(*file, *runs) || STitLW_ReadIndexScan(*file, *runs)); // two repeats
        EXPECT_TRUE(level.Catch());
    }
    EXPECT_TRUE(STitLW_ReadIndexScan(*file, *runs));

    SImageLUT lut;
    std::size_t colours = 0;
    STitLW_GetLUT(*file, lut, colours);
    EXPECT_EQ(std::tuple(colours, lut[0][0], lut[1][0]), std::tuple(2u, 254, 0));
    const Bytes before = BytesOfFile("a.lw");
    lut[1][0] = 77;
    STitLW_PutLUT(*file, lut, 256);
    EXPECT_EQ(BytesOfFile("a.lw"), before);
    EXPECT_TRUE(STitLW_Close(file));
    STitLW_GetLUT(*STitLW_Open("a.lw", {}, image), lut, colours);
    EXPECT_EQ(lut[1][0], 77);
    EXPECT_EQ(BytesOfFile("a.lw").size(), before.size());
}

TEST(TitLinework, PartsOfMirroredRowsComeFromTheOtherEnd) {
    Picture picture{4, 2, 1};
    picture.bytes = {1, 2, 3, 4, 5, 6, 7, 8};
    SavePicture("a.lw", picture, ":O=3");
    auto image = Open("a.lw", Random);
    auto scan = SScan_Create(1, 3, false);
    image->getScan(*image, 0, 0, 3, scan);
    EXPECT_EQ(PixelsOf(scan), (Pixels{8, 7, 6}));
}

TEST(TitHighResolution, SolidInkStaysAndWhiteIsTransparent) {
    Picture picture{100000, 1, 2};
    std::fill_n(&picture.at(0, 0, 1), 100000, 255);
    SavePicture("a.hc", picture);
    EXPECT_EQ(StripOf("a.hc"), (Bytes{0, 0, 0, 0, 0xFF, 0xDC, 1, 0, 0x86, 0xC4, 1, 0, 0, 0, 0, 0}));
    std::fill_n(&picture.at(0, 0, 0), 100000, 1);
    EXPECT_EQ(LoadPicture("a.hc"), picture);

    WriteForeign("a.hc", {3, 1, 1, 10, 10}, COMPRESSION_IT8MP,
                 {STitHDR_CreateTag(TIFFTAG_DOTRANGE, TIFF_BYTE, {0, 255})},
                 {0, 0, 0, 0, 1, 0, 0, 1, 100, 0, 9, 255, 0, 0, 0});
    EXPECT_EQ(LoadPicture("a.hc").bytes, (Bytes{254, 156, 1}));
}

TEST(TitStrips, HaveToFollowEachOther) {
    const auto write = [](const char* name, std::uint16_t compression, const std::vector<Bytes>& strips,
                          std::size_t gap) {
        std::vector<double> offsets, lengths;
        Bytes data;
        for (const Bytes& strip : strips) {
            data.resize(offsets.empty() ? 0 : data.size() + gap);
            offsets.push_back(static_cast<double>(data.size()));
            lengths.push_back(static_cast<double>(strip.size()));
            data.insert(data.end(), strip.begin(), strip.end());
        }
        std::vector<double> table(40);
        table[21] = 1;
        table[4] = 254;
        table[24] = 55;
        WriteForeign(name, {1, 2, 1, 10, 10}, compression,
                     {STitHDR_CreateTag(TIFFTAG_STRIPOFFSETS, TIFF_LONG, offsets),
                      STitHDR_CreateTag(TIFFTAG_STRIPBYTECOUNTS, TIFF_LONG, lengths),
                      STitHDR_CreateTag(TIFFTAG_ROWSPERSTRIP, TIFF_LONG, {1}),
                      STitHDR_CreateTag(TIFFTAG_IT8COLORTABLE, TIFF_BYTE, table)},
                     data);
    };
    struct Case {
        const char* name;
        std::uint16_t compression;
        SImageScanOrder order;
        std::vector<Bytes> strips; // white above ink
    };
    const std::vector<Bytes> linework = {{0, 0, 0, 1, 0, 0}, {0, 0, 1, 1, 0, 0}};
    for (const auto& [name, compression, order, strips] :
         {Case{"a.ct", COMPRESSION_NONE, TopBottom, {{255}, {55}}},
          Case{"a.ct", COMPRESSION_NONE, Random, {{255}, {55}}},
          Case{"a.hc",
               COMPRESSION_IT8MP,
               TopBottom,
               {{0, 0, 0, 0, 1, 255, 0, 0, 0}, {0, 0, 0, 0, 1, 55, 0, 0, 0}}},
          Case{"a.lw", COMPRESSION_IT8LW, TopBottom, linework},
          Case{"a.lw", COMPRESSION_IT8LW, Random, linework}}) {
        SCOPED_TRACE(name);
        write(name, compression, strips, 0);
        const Bytes pixels = ReadPicture(*Open(name, order)).bytes;
        EXPECT_EQ(pixels, (Bytes{55, pixels[1]}));
        EXPECT_GE(pixels[1], 254);
        write(name, compression, strips, 3);
        if (name == std::string("a.lw") && order == Random) {
            EXPECT_EQ(ReadPicture(*Open(name, order)).bytes, pixels) << "each line has its own offset";
        } else {
            const ErrorLevel level;
            EXPECT_FALSE(Open(name, order));
        }
    }
}

TEST(Placement, AComponentShowsThePageBesideIt) {
    Picture own = SomePicture(100, 50, 4, 20);
    own.linesCMx = own.linesCMy = 10;
    for (const int left : {10, 150}) { // the second sticks out
        Picture page{200, 100, 4, 10, 10};
        std::ranges::fill(page.bytes, 255);
        for (int i = 0; i < 100 * 50 * 4; ++i) {
            const int x = i % 100, y = i / 400, c = i / 100 % 4;
            if (left + x < 200) page.at(left + x, 30 + y, c) = own.at(x, y, c);
        }
        const std::pair<std::string, SImageScanOrder> cases[] = {{"a.ct", BottomTop},
                                                                 {"a.ct", LeftRight},
                                                                 {"a.lw", TopBottom},
                                                                 {"a.lw", Random},
                                                                 {"a.hc", TopBottom}};
        for (const auto& [name, order] : cases) {
            SCOPED_TRACE(name);
            SavePicture(name, own);
            WritePage("a.FP", 20, 10, {{name, left / 10.0, 2}});
            SISOpt_SetSpecialOpt("n");
            EXPECT_EQ(LoadPicture(name), own);
            SISOpt_SetSpecialOpt("");
            EXPECT_EQ(ReadPicture(*Open(name, order)), page);
        }
    }
}

TEST(Placement, OpeningAndSavingMovesNothing) {
    struct Case {
        int width, height, left, top;
    };
    for (const auto& [width, height, left, top] : {Case{100, 50, 10, 20},
                                                   {100, 50, 150, 20}, // sticks out
                                                   {199, 99, 1, 1},
                                                   {199, 100, 3, 0},
                                                   {200, 100, 10, 20},
                                                   {300, 50, 10, 20},
                                                   {300, 150, 10, 20}}) {
        Picture own = SomePicture(width, height, 4, 20);
        own.linesCMx = own.linesCMy = 10;
        for (const std::string name : {"a.ct", "a.lw", "a.hc"}) {
            SCOPED_TRACE(name + " " + std::to_string(width) + " " + std::to_string(left));
            const bool shownByPage = name != "a.hc";
            SavePicture(name, own);
            WritePage("a.fp", 20, 10, {{name, left / 10.0, top / 10.0}});
            const Picture page = shownByPage ? LoadPicture("a.fp") : Picture();
            const Picture shown = LoadPicture(name);
            if (width < 200) EXPECT_EQ(shown.at(left, 99 - top, 0), own.at(0, height - 1, 0));
            SavePicture(name, shown);
            EXPECT_EQ(LoadPicture(name), shown);
            if (shownByPage) EXPECT_EQ(LoadPicture("a.fp"), page);
        }
    }
}

TEST(Placement, AResolutionInOtherUnitsMovesNothing) {
    const auto dpi = [](std::uint16_t tag) { return STitHDR_CreateTag(tag, TIFF_RATIONAL, {45}); };
    for (const char* options : {"n", ""}) { // the file's own pixels, and its whole page
        WriteForeign("a.ct", {10, 10, 1, 10, 10}, COMPRESSION_NONE,
                     {dpi(TIFFTAG_XRESOLUTION), dpi(TIFFTAG_YRESOLUTION),
                      STitHDR_CreateTag(TIFFTAG_RESOLUTIONUNIT, TIFF_SHORT, {RESUNIT_INCH})},
                     Bytes(100, 7));
        WritePage("a.fp", 1.27, 1.27, {{"a.ct", 0.1, 0.1}}); // inches: 4.5 of 22.5 pixels
        SISOpt_SetSpecialOpt(options);
        const Picture shown = LoadPicture("a.ct");
        SavePicture("a.ct", shown); // in lines per cm, and a little coarser
        SISOpt_SetSpecialOpt("");
        const Picture page = LoadPicture("a.fp");
        EXPECT_EQ((Pixels{page.at(4, 16, 0), page.at(5, 16, 0), page.height}), (Pixels{255, 7, 22}))
            << options;
    }
}

TEST(Placement, TheOffsetInCentimetresHoldsForAFinerFile) {
    Picture picture = SomePicture(20, 10, 4, 20);
    for (const std::string name : {"a.ct", "a.lw"}) {
        picture.linesCMx = picture.linesCMy = 10;
        SavePicture(name, picture);
        WritePage("a.fp", 20, 10, {{name, 2, 1}});
        picture.linesCMx = 20;
        picture.linesCMy = 30;
        SavePicture(name, picture);
        for (const std::string& opened : {name, std::string("a.fp")}) {
            const Picture page = LoadPicture(opened);
            ASSERT_EQ(std::tuple(page.width, page.height), std::tuple(400, 300)) << opened;
            EXPECT_EQ(page.at(40, 299 - 30, 1), picture.at(0, 9, 1)) << opened;
            EXPECT_EQ(page.at(59, 299 - 39, 1), picture.at(19, 0, 1)) << opened;
        }
    }
}

} // namespace
