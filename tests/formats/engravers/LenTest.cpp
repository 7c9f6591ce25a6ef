#include "engravers/EngraverTest.h"
#include "formats/Contract.h"
#include "formats/drivers/engravers/SIlen.h"
#include "image/SISOpt.h"
#include "support/Pixels.h"

INSTANTIATE_TEST_SUITE_P(
    Len, Contract,
    testing::Values(DriverCase{.name = "a.len", .channels = 1},
                    DriverCase{.name = "a.len", .options = "b", .channels = 1, .colours = -1},
                    DriverCase{.name = "a.LEN", .options = "r", .channels = 1, .colours = -1}));

namespace {

std::string Numbers(std::initializer_list<std::int64_t> numbers, int size, bool little = false) {
    std::string bytes;
    for (const std::int64_t number : numbers) {
        for (int i = 0; i < size; ++i) bytes += char(number >> 8 * (little ? i : size - 1 - i));
    }
    return bytes;
}

// Little-endian, with 10 pixels in a track; 0x3E000000 is 0.125 and 0x41000000 is 8.
std::string Foreign(int type, int tracks, const std::string& codes, const std::string& directory,
                    int flags = 0) {
    std::string header = Numbers({tracks, 0x3E000000, 0, 0, type, 10, 0, flags, 0, 0, 0, 0, 0x41000000,
                                  0x41000000, 0x12345678, 0, 0, 0, 256 + std::ssize(codes)},
                                 4, true);
    header.resize(256);
    return header + codes + directory;
}

std::string Dump(const char* name) {
    std::string text;
    SIlen_Dump(name, [&](std::string_view line) { text.append(line) += '\n'; });
    return text;
}

Pixels Row(const char* name, int y, int x = 0, int count = 10) {
    const auto image = SImage_Open(name, true, SImageAccess::Read, SImageScanOrder::Random);
    const auto scan = SScan_Create(1, 10, false);
    if (image) image->getScan(*image, x, y, count, scan);
    return SImage_imgError == imgNone ? PixelsOf(scan) : Pixels{};
}

} // namespace

TEST(SIlen, WritesTracksDirectoryAndHeader) {
    struct Case {
        const char* options;
        int type, light, dark; // the top row has so many pixels of 200, then of 100; the other is all 100
        std::string track;
        int codes, constant;
    };
    for (const Case& c : {Case{"br", 1, 70000, 2, Numbers({32767, 32767, 4466, 0x8002, 0}, 2), 4, -256},
                          {"r", 2, 1, 300, Numbers({1, 0xFF, 0xFF, 0xAE, 0}, 1), 4, -256},
                          {":G", 3, 600, 1, Numbers({0xFF37, 0xFF37, 0x5A37, 0x019B, 0}, 2), 4, -156}}) {
        Picture picture{c.light + c.dark, 2, 1, 10, 80};
        std::ranges::fill(picture.bytes, 100);
        std::fill_n(&picture.at(0, 1, 0), c.light, 200);
        SavePicture("a.len", picture, c.options);
        std::string header = Numbers({2,
                                      0x3E000000,
                                      0x3E800000,
                                      std::bit_cast<std::int32_t>(float(picture.width)),
                                      c.type,
                                      picture.width,
                                      0,
                                      0xD00,
                                      0,
                                      0,
                                      0,
                                      0,
                                      0,
                                      0x3F800000,
                                      0x12345678,
                                      0,
                                      0,
                                      c.codes,
                                      256 + std::ssize(c.track),
                                      0,
                                      0,
                                      0,
                                      0,
                                      0,
                                      0,
                                      0,
                                      1},
                                     4);
        header.resize(252);
        EXPECT_EQ(Contents("a.len"), header + "KWZ" + '\0' + c.track + Numbers({256, c.constant}, 4))
            << c.options;
    }
    GreyLevelCount counts, wanted{};
    wanted[200] = 600;
    wanted[100] = 602;
    const std::string text = Contents("a.len.greyLevelCount");
    ASSERT_TRUE(SGreyCount_ParseGreyLevelCount(text.substr(0, text.find('\n')), counts));
    EXPECT_EQ(counts, wanted);
    SavePicture("a.len", {3, 2, 1});
    EXPECT_FALSE(std::filesystem::exists("a.len.greyLevelCount")) << "those of another image";
}

TEST(SIlen, ReadsFilesOfOtherSystems) {
    const ErrorLevel level;
    Put("a.len",
        Foreign(4, 3, Numbers({0xE3, 0x04, 0, 0x1F, 0}, 2, true), Numbers({262, -56, 256}, 4, true), 0x14));
    EXPECT_EQ(Row("a.len", 0), (Pixels{28, 28, 28, 251, 251, 251, 251, 255, 255, 255}));
    EXPECT_EQ(Row("a.len", 1, 8, 2), (Pixels{200, 200}));
    EXPECT_EQ(Row("a.len", 2), Pixels{});
    EXPECT_TRUE(Holds(Reasons(), "Too many pixels in track"));
    SISOpt_SetSpecialOpt(":i");
    EXPECT_EQ(Row("a.len", 0, 2, 2), (Pixels{0xE3, 4}));
    EXPECT_EQ(Dump("a.len"), "nlines               = 3\n"
                             "advance              = 0.12500000\n"
                             "xsize                = 0.00000000\n"
                             "ysize                = 0.00000000\n"
                             "type                 = 4   special (5 + 11 Bit)\n"
                             "ydots                = 10\n"
                             "flags                = 20\n"
                             "ufgap                = 0.00000000\n"
                             "umfang               = 8.00000000\n"
                             "yres                 = 8.00000000\n");

    for (const auto& [file, reason] :
         {std::pair<std::string, std::string>("short", "Cannot read header"),
          {Foreign(5, 1, "", "...."), "Type 5 not supported (see header at 0x10)"},
          {Foreign(3, 2, "", "...."), "Cannot load track directory"}}) {
        Put("a.len", file);
        EXPECT_TRUE(Holds(Dump("a.len"), reason));
    }
}

TEST(SIlen, ReadsMoreTracksThanItWrites) {
    Put("a.len",
        Foreign(3, 1000001, "",
                Numbers({-11}, 4, true) + std::string(4 * 999999, '\xFF') + Numbers({-21}, 4, true)));
    const auto image = SImage_Open("a.len", true, SImageAccess::Read, SImageScanOrder::Random);
    const auto scan = SScan_Create(1, 10, false);
    for (const auto& [y, pixel] : {std::pair(0, 235), {1000000, 245}, {1, 255}}) {
        image->getScan(*image, 0, y, 1, scan);
        EXPECT_EQ(PixelsOf(scan), Pixels{pixel});
    }
    const ErrorLevel level;
    EXPECT_FALSE(SImage_Create("b.len", 1, 1000001, 1, SImageAccess::Write, SImageScanOrder::TopBottom, ""));

    SIlenWriter file; // a track that its entry could not lead to
    file.header.ydots = 2;
    file.directory = {-1};
    ASSERT_TRUE(file.output.Create("c.len") && file.output.Seek(std::int64_t{1} << 31));
    EXPECT_FALSE(SIlen_WriteScan(file, 0, *ScanOf({{1, 2}})));
}
