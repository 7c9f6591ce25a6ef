#include "formats/tiff/STIFFr.h"

#include "BareTiff.h"
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "formats/tiff/SLzwComp.h"
#include "formats/tiff/SLzwHash.h"

#include <filesystem>

namespace {

Owned<STIFFr> Open(const std::string& name, STIFFrInfo& info, SImageAccess access = SImageAccess::Read) {
    return STIFFr_Open(name, false, SImageScanOrder::TopBottom, access, info);
}

Bytes ReadOwn(const std::string& name) {
    STIFFrInfo info;
    auto file = Open(name, info);
    const std::size_t size = static_cast<std::size_t>(info.width) * info.channels;
    Bytes all(size * info.height);
    for (int line = 0; line < info.height; ++line)
        STIFFr_ReadScan(*file, info.height - 1 - line, {&all[line * size], size});
    return all;
}

void WriteOwn(STIFFr& file, int height, const Bytes& all) {
    const std::size_t size = all.size() / height;
    for (int line = 0; line < height; ++line)
        STIFFr_WriteScan(file, height - 1 - line, {&all[line * size], size});
}

// Changes a field of a directory entry in a file that has the least significant byte first.
void Patch(const std::string& name, std::uint16_t tag, std::size_t field, std::uint32_t value) {
    Bytes bytes = BytesOfFile(name);
    std::size_t at = LoadNumber<std::uint32_t>(&bytes[4], ByteOrder::LittleEndian) + 2;
    while (LoadNumber<std::uint16_t>(&bytes.at(at), ByteOrder::LittleEndian) != tag) at += 12;
    StoreNumber(&bytes[at + field], value, ByteOrder::LittleEndian);
    WriteBytes(name, bytes);
}

TEST(Lzw, CollidingKeysAreFoundAroundTheTablesEnd) {
    SLzwHashTable table = SLzwHash_InitHashTable();
    EXPECT_EQ(SLzwHash_ExistsHashTable(table, 0), SLzwHash_absent);
    SLzwHash_InsertHashTable(table, 0x01FFE, 300);
    SLzwHash_InsertHashTable(table, 0x03FFC, 5000);
    EXPECT_EQ(table[0] >> 12, 0x03FFCu);
    EXPECT_EQ(SLzwHash_ExistsHashTable(table, 0x01FFE), 300u);
    EXPECT_EQ(SLzwHash_ExistsHashTable(table, 0x03FFC), 904u);
}

TEST(Lzw, CodesByHand) {
    auto encoder = SLzwComp_ELzwOpenFile("a");
    ASSERT_TRUE(SLzwComp_ELzwPutData(*encoder, Bytes{65}, true));
    EXPECT_EQ(SLzwComp_ByteCount(*encoder), 4);
    EXPECT_TRUE(SLzwComp_ELzwCloseFile(encoder));
    EXPECT_EQ(BytesOfFile("a"), (Bytes{0x80, 0x10, 0x60, 0x20}));

    Bytes two = {1, 2}, three(3);
    EXPECT_TRUE(SLzwComp_DLzwGetData(*SLzwComp_DLzwOpenFile("a"), two, true)); // one byte short
    EXPECT_EQ(two, (Bytes{65, 2}));
    EXPECT_FALSE(SLzwComp_DLzwGetData(*SLzwComp_DLzwOpenFile("a"), three, true));
    EXPECT_EQ(SLzwComp_LzwError, SLzwError::EndTooSoon);

    WriteBytes("a", {0x80, 0x10, 0x60, 0x50, 0x10}); // clear, 65, 258, end
    EXPECT_TRUE(SLzwComp_DLzwGetData(*SLzwComp_DLzwOpenFile("a"), three, true));
    EXPECT_EQ(three, (Bytes{65, 65, 65}));
    WriteBytes("a", {0x80, 0x10, 0x60, 0x70, 0x10}); // 259 in its place
    EXPECT_FALSE(SLzwComp_DLzwGetData(*SLzwComp_DLzwOpenFile("a"), three, true));
    EXPECT_EQ(SLzwComp_LzwError, SLzwError::Defective);
}

TEST(Lzw, AStreamWithoutClearCodesStaysInsideItsTable) {
    WriteBytes("a", Bytes(300000));
    auto decoder = SLzwComp_DLzwOpenFile("a");
    for (int i = 0; i < 20; ++i) {
        Bytes data(10000, 1);
        ASSERT_TRUE(SLzwComp_DLzwGetData(*decoder, data, false));
        ASSERT_EQ(data, Bytes(10000));
    }
}

TEST(OwnTiff, LibtiffReadsWhatItWrites) {
    for (const int channels : {1, 3, 4}) {
        for (int choice = 0; choice < 16; ++choice) {
            SCOPED_TRACE(std::to_string(channels) + " channels, choice " + std::to_string(choice));
            const STIFFrOptions options{.lzw = (choice & 1) != 0,
                                        .singleStrip = (choice & 2) != 0,
                                        .bigEndian = (choice & 4) != 0,
                                        .minIsWhite = (choice & 8) != 0};
            const Bytes pixels = MixedBytes(601u * 67 * channels);
            auto file = STIFFr_Create("a.tif", {.width = 601,
                                                .height = 67,
                                                .channels = channels,
                                                .colour = channels > 1,
                                                .options = options});
            WriteOwn(*file, 67, pixels);
            STIFFr_Close(file);
            const bool inverted = channels == 4 || (channels == 1 && options.minIsWhite);
            EXPECT_EQ(ReadBareTiff("a.tif"), inverted ? Inverted(pixels) : pixels);
            EXPECT_EQ(ReadOwn("a.tif"), pixels);
        }
    }
}

TEST(OwnTiff, TwoLzwFilesAreWrittenInTurn) {
    const Bytes pixels = MixedBytes(1000 * 30);
    STIFFrNewFile layout{.width = 1000, .height = 30, .options = {.lzw = true, .singleStrip = false}};
    auto a = STIFFr_Create("a.tif", layout);
    layout.description = "moves everything behind it";
    auto b = STIFFr_Create("b.tif", layout);
    for (int line = 0; line < 30; ++line) {
        for (STIFFr* file : {a.get(), b.get()})
            STIFFr_WriteScan(*file, 29 - line, {&pixels[line * 1000], 1000});
    }
    ErrorLevel level;
    STIFFr_WriteScan(*a, 5, pixels);
    EXPECT_EQ(STIFFr_tifrError, STIFFrError::OutOfSequence);
    a = nullptr;
    b = nullptr;
    EXPECT_EQ(ReadBareTiff("a.tif"), pixels);
    EXPECT_EQ(ReadBareTiff("b.tif"), pixels);
}

TEST(OwnTiff, ReadsWhatLibtiffWrites) {
    for (const std::uint16_t samples : {1, 3, 4}) {
        for (int choice = 0; choice < 32; ++choice) {
            SCOPED_TRACE(std::to_string(samples) + " samples, choice " + std::to_string(choice));
            BareTiff bare{.samples = samples,
                          .rowsPerStrip = choice & 1 ? 8 : 0xFFFFFFFF,
                          .mode = choice & 2 ? "wb" : "wl"};
            bare.photometric = samples == 4   ? PHOTOMETRIC_SEPARATED
                               : samples == 3 ? PHOTOMETRIC_RGB
                                              : PHOTOMETRIC_MINISWHITE;
            if (choice & 4) bare.planar = PLANARCONFIG_SEPARATE;
            if (choice & 8) bare.compression = COMPRESSION_LZW;
            if (choice >= 24) bare.more = [](TIFF* tiff) { TIFFSetField(tiff, TIFFTAG_PREDICTOR, 2); };
            if (choice / 8 == 2 && samples == 1) bare.compression = COMPRESSION_PACKBITS;
            const Bytes data = MixedBytes(301u * 67 * samples);
            bare.Write("a.tif", data);

            Bytes expected = data;
            for (std::size_t i = 0; i < data.size(); ++i)
                expected[i] = data[i % bare.planes() * 301 * 67 + i / bare.planes()];
            EXPECT_EQ(ReadOwn("a.tif"), samples == 3 ? expected : Inverted(expected));
        }
    }
}

TEST(OwnTiff, ReadsTheBitsThatLibtiffWrites) {
    const Bytes data = MixedBytes(38 * 67);
    for (int choice = 0; choice < 8; ++choice) {
        const auto white = static_cast<std::uint16_t>(choice & 1);
        BareTiff{.bits = 1,
                 .photometric = white,
                 .rowsPerStrip = choice & 2 ? 8u : 67u,
                 .mode = choice & 4 ? "wb" : "wl"}
            .Write("a.tif", data);
        Bytes expected;
        for (int y = 0; y < 67; ++y) {
            for (int x = 0; x < 301; ++x)
                expected.push_back((data[y * 38 + x / 8] >> (7 - x % 8) & 1) == white ? 255 : 0);
        }
        EXPECT_EQ(ReadOwn("a.tif"), expected) << choice;
    }
}

TEST(OwnTiff, CompressedLinesOutOfTurn) {
    const Bytes data = MixedBytes(301 * 67);
    Bytes line(301);
    STIFFrInfo info;
    for (const std::uint16_t compression : {COMPRESSION_LZW, COMPRESSION_PACKBITS}) {
        BareTiff{.compression = compression}.Write("a.tif", data);
        auto file = Open("a.tif", info);
        ErrorLevel level;
        for (const int index : {2, 6, 30, 66, 65, 1}) {
            STIFFr_ReadScan(*file, 66 - index, line);
            if (compression == COMPRESSION_LZW && (index == 65 || index == 1)) {
                EXPECT_EQ(STIFFr_tifrError, STIFFrError::OutOfSequence);
            } else {
                EXPECT_TRUE(std::equal(line.begin(), line.end(), &data[index * 301])) << index;
            }
        }
    }
}

TEST(OwnTiff, BitsAreChangedAnywhereAndTheirNeighboursStay) {
    BareTiff{.width = 24, .height = 1, .bits = 1, .photometric = PHOTOMETRIC_MINISWHITE}.Write(
        "a.tif", {0xAA, 0xAA, 0xAA});
    STIFFrInfo info;
    auto file = Open("a.tif", info, SImageAccess::Update);
    STIFFr_PutScan(*file, 6, 0, 5, Bytes{128, 127, 0, 0, 255});
    Bytes pixels(12);
    STIFFr_GetScan(*file, 5, 0, 12, pixels);
    EXPECT_EQ(pixels, (Bytes{255, 255, 0, 0, 0, 255, 255, 0, 255, 0, 255, 0}));
    STIFFr_Close(file);
    EXPECT_EQ(ReadBareTiff("a.tif"), (Bytes{0xA9, 0xCA, 0xAA}));
}

TEST(OwnTiff, BilevelLinesAreCutOrDithered) {
    STIFFrNewFile layout{.width = 10, .height = 1, .options = {.bilevel = true}};
    WriteOwn(*STIFFr_Create("a.tif", layout), 1, {128, 127, 255, 0, 0, 0, 0, 0, 0, 200});
    EXPECT_EQ(ReadBareTiff("a.tif"), (Bytes{0xA0, 0x40}));

    layout.width = layout.height = 16;
    layout.dither = true;
    for (const auto& [grey, white] : {std::pair{0, 0}, {128, 129}, {255, 256}, {2, 3}}) {
        WriteOwn(*STIFFr_Create("a.tif", layout), 16, Bytes(256, static_cast<std::uint8_t>(grey)));
        EXPECT_EQ(std::ranges::count(ReadOwn("a.tif"), 255), white);
    }
    EXPECT_EQ(ReadOwn("a.tif")[15 * 16 + 8], 255); // the threshold 2 stands at x 8 of the bottom line

    DirAcces_PutEnvVar("ROTDITHER", "1");
    layout.height = 1;
    WriteOwn(*STIFFr_Create("a.tif", layout), 1, Bytes(16, 100));
    EXPECT_EQ(ReadBareTiff("a.tif"), (Bytes{0xD1, 0x64}));
}

TEST(OwnTiff, ChannelFilesWithShiftsAndHistograms) {
    DirAcces_PutEnvVar("QL_DGHISTO", "1");
    auto file = STIFFr_Create("Scan.tif", {.width = 1,
                                           .height = 3,
                                           .channels = 4,
                                           .colour = true,
                                           .perChannel = true,
                                           .channelSet = {0, 1, 3}});
    const std::int32_t shifts[] = {0, 2, 0, -1000};
    STIFFr_SetVShiftPxl(*file, shifts);
    WriteOwn(*file, 3, {7, 1, 0, 9, 7, 2, 0, 9, 8, 3, 0, 9});
    STIFFr_Close(file);
    EXPECT_EQ(ReadBareTiff("ScanC.tif"), (Bytes{7, 7, 8}));
    EXPECT_EQ(ReadBareTiff("ScanM.tif"), (Bytes{3, 255, 255}));
    EXPECT_EQ(ReadBareTiff("ScanK.tif"), (Bytes{255, 255, 255}));
    EXPECT_FALSE(std::filesystem::exists("ScanY.tif"));
    Bytes counts(1024);
    counts[4 * 7] = 2;
    counts[4 * 8] = 1;
    EXPECT_EQ(BytesOfFile("ScanC.stk"), counts);
    EXPECT_EQ(STIFFr_ChannelFileName("A.B/Scan.TIF", 15, true), "A.B/scanb.tif");
}

TEST(OwnTiff, TagsComeBack) {
    STIFFrNewFile layout{.width = 100,
                         .height = 50,
                         .options = {.inch = true},
                         .software = "abc",
                         .xResolution = 100,
                         .yResolution = 50};
    STIFFrInfo info;
    std::string software;
    for (const double angle : {-1.0, 22.5}) {
        layout.ldfAngle = angle;
        STIFFr_Create("a.tif", layout);
        auto file = Open("a.tif", info);
        EXPECT_DOUBLE_EQ(info.xResolution, 100);
        EXPECT_DOUBLE_EQ(info.yResolution, 50);
        STIFFr_GetCreatorSoftware(file, software);
        EXPECT_EQ(software, angle < 0 ? "abc" : "");
        EXPECT_EQ(STIFFr_GetLDFAngle(file), std::max(angle, 0.0));
    }
    testing::internal::CaptureStdout();
    STIFFr_Open("a.tif", true, SImageScanOrder::TopBottom, SImageAccess::Read, info);
    EXPECT_NE(testing::internal::GetCapturedStdout().find("   256 ImageWidth short  1   100\n"), npos);

    ErrorLevel level;
    EXPECT_FALSE(STIFFr_Create("b.tif", {.width = 65536, .height = 65536}));
    EXPECT_EQ(STIFFr_tifrError, STIFFrError::CreateFailed);
    EXPECT_FALSE(std::filesystem::exists("b.tif"));
}

TEST(OwnTiff, DamagedFilesEndInErrors) {
    const std::tuple<std::uint16_t, std::size_t, std::uint32_t> faults[] = {
        {TIFFTAG_STRIPOFFSETS, 4, 0x40000001},
        {TIFFTAG_STRIPOFFSETS, 4, 8},
        {TIFFTAG_STRIPBYTECOUNTS, 4, 3},
        {TIFFTAG_STRIPBYTECOUNTS, 8, 1 << 30},
        {TIFFTAG_IMAGEWIDTH, 8, 0},
        {TIFFTAG_SAMPLESPERPIXEL, 8, 2},
        {TIFFTAG_COMPRESSION, 8, 8}};
    ErrorLevel level;
    STIFFrInfo info;
    for (const auto& [tag, field, value] : faults) {
        BareTiff{.compression = COMPRESSION_LZW}.Write("a.tif", Bytes(301 * 67));
        Patch("a.tif", tag, field, value);
        EXPECT_FALSE(Open("a.tif", info)) << tag;
        EXPECT_EQ(STIFFr_tifrError, STIFFrError::OpenFailed);
    }
    for (const bool lzw : {false, true}) {
        WriteOwn(*STIFFr_Create("a.tif", {.width = 100, .height = 50, .options = {.lzw = lzw}}), 50,
                 MixedBytes(5000));
        std::filesystem::resize_file("a.tif", 600);
        ReadOwn("a.tif");
        EXPECT_EQ(STIFFr_tifrError, STIFFrError::ReadFailed);
    }
}

} // namespace
