#include "formats/ByHand.h"

#include "formats/drivers/foreign/SIc2net.h"
#include "formats/foreign/prepress/C2NetAcc.h"
#include "support/Files.h"

#include <filesystem>

using enum SImageScanOrder;

namespace {

// Each colour of the picture gets an index; the lines are plain.
void MakeIndexedDRAS(const std::string& name, const Picture& picture) {
    std::string table, lines;
    for (int y = picture.height; y-- > 0;) {
        lines += '\0';
        for (int x = 0; x < picture.width; ++x) {
            const std::string colour =
                Spelled({picture.at(x, y, 0), 0, picture.at(x, y, 1), 0, picture.at(x, y, 2), 0});
            if (table.find(colour) == npos) table += colour;
            lines += char(table.find(colour) / 6);
        }
    }
    table.resize(6 * 256);
    const int low = picture.width & 255, high = picture.width >> 8;
    WriteFile(name, Changed("DRAS" + std::string(124, 0), 10, {low, high, picture.height, 0, low, high, 1}) +
                        Spelled({0, 6, 0, 1}) + table + lines);
}

} // namespace

INSTANTIATE_TEST_SUITE_P(
    Prepress, Contract,
    testing::Values(DriverCase{.name = "a.Yct", .keepsResolution = false},
                    DriverCase{.name = "a.Yct", .channels = 4, .keepsResolution = false},
                    DriverCase{.name = "a.ylx", .channels = 4, .colours = 3, .keepsResolution = false},
                    DriverCase{.name = "a.pre",
                               .channels = 4,
                               .keepsResolution = false,
                               .without = {Trial::TemporaryName}},
                    DriverCase{.name = "a.pre",
                               .options = "c",
                               .channels = 4,
                               .keepsResolution = false,
                               .without = {Trial::TemporaryName}},
                    DriverCase{.name = "a.dras", .keepsResolution = false},
                    DriverCase{.name = "a.dra", .options = "c", .keepsResolution = false},
                    DriverCase{.name = "a.dras",
                               .colours = 30,
                               .keepsResolution = false,
                               .make = MakeIndexedDRAS,
                               .without = {Trial::Wide}}));

TEST(YADE, StoresTonesInBlocks) {
    const Picture picture = SomePicture(100, 10, 3);
    SavePicture("pic\xE4ture.Yct", picture);
    const std::string bytes = ReadFile("pic\xE4ture.Yct");
    ASSERT_EQ(bytes.size(), 4096u);
    EXPECT_EQ(bytes.substr(0, 20), Spelled({4, 0, 0, 0, 210, 0, 0, 0, 200, 0, 0, 0}) + "picture" + '\0');
    EXPECT_EQ(bytes.substr(256, 16), Spelled({3, 0, 0, 0, 7, 0, 0, 0, 100, 0, 0, 0, 10, 0, 0, 0}));
    EXPECT_EQ(bytes.substr(284, 16), Spelled({50, 0, 0, 0, 5, 0, 0, 0, 0, 0, 0, 0x41, 0, 0, 0, 0}));
    EXPECT_EQ(bytes.substr(1024 + 300 + 200, 100),
              std::string(&picture.at(0, 8, 2), &picture.at(0, 8, 2) + 100));
}

TEST(YADE, StoresLineworkInChunksOfTwoColours) {
    const auto stored = [](const std::string& pixels, const char* options, std::size_t size) {
        SavePicture("a.ylx", PictureOf(int(pixels.size() / 4), 4, pixels), options);
        return ReadFile("a.ylx").substr(1024, size);
    };
    EXPECT_EQ(stored(Spelled({0, 100, 200, 255, 1, 127, 128, 254}), "b", 18),
              Spelled({18, 0, 0, 0, 18, 0, 0, 0, 1, 1, 0, 0, 0, 0, 0, 0, 2, 0}));
    EXPECT_EQ(stored(std::string(4 * 70000, '\xFF'), "", 22).substr(16),
              Spelled({254, 255, 0, 0, 0x72, 0x11}));
    EXPECT_TRUE(LoadPicture("a.ylx") == PictureOf(70000, 4, std::string(4 * 70000, '\xFF')));
    EXPECT_EQ(stored("aaaaaaaabbbbbbbbbbbbaaaacccccccccccccccc", "", 40),
              Spelled({40, 0, 0, 0, 22, 0, 0, 0}) + "aaaabbbb" + Spelled({2, 0, 3, 0, 1, 0}) +
                  Spelled({0, 0, 0, 0, 18, 0, 0, 0}) + "ccccbbbb" + Spelled({4, 0}));

    const std::string bytes = ReadFile("a.ylx");
    for (const auto& [at, value] :
         {std::pair{256, 3}, {1024, 0}, {1028, 0}, {1028, 16}, {1062, 3}, {1062, 5}}) {
        WriteFile("a.ylx", Changed(bytes, at, {value}));
        EXPECT_TRUE(IsRefused("a.ylx")) << at << " " << value;
    }
}

TEST(C2Net, FailsCleanlyWithoutATransport) {
    SavePicture("a.ylx", SomePicture(5, 5, 4)); // an old local file is no answer
    const std::string old = ReadFile("a.ylx");
    const ErrorLevel level;
    EXPECT_FALSE(SImage_Open("a.c2lx", true, SImageAccess::Read, TopBottom));
    EXPECT_EQ(SImage_imgError, imgOpenFailed);
    EXPECT_FALSE(SImage_Create("a.c2lx", 5, 5, 4, SImageAccess::Write, TopBottom, ""));
    EXPECT_EQ(SImage_imgError, imgCreateFailed);
    EXPECT_EQ(ReadFile("a.ylx"), old);
    std::array<std::uint8_t, 1024> header;
    EXPECT_FALSE(SIc2net_GetHeader("a.c2ct", header));

    const C2NetFilespec filespec = C2NetAcc_InitFilespec(7, std::string(40, 'd'), "p", ".ylx");
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(&filespec), 80),
              Changed(Changed(std::string(40, 0), 0, {7}), 8, {'p'}) + std::string(32, 'd') +
                  Spelled({54, 1, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(C2NetAcc_InitHeader("", "", "a.ylx").kind, 200u);
}

TEST(Stork, StoresInvertedInksBesideAnIndex) {
    const Picture picture = PictureOf(2, 4, Spelled({10, 20, 30, 40, 10, 20, 30, 40}));
    SavePicture("a.pre", picture);
    EXPECT_EQ(ReadFile("a.pre"), Spelled({215, 245, 235, 225, 215, 245, 235, 225}));
    SavePicture("a.pre", picture, "c");
    EXPECT_EQ(ReadFile("a.pre"), Spelled({2, 0, 215, 245, 235, 225}));
    const std::string index = ReadFile("a.idx");
    EXPECT_EQ(index,
              Changed('\1' + std::string(451, 0), 170, {12, 0, 1, 0, 1, 0, 0, 0, 0, 0, 101, 0, 1, 0, 2, 0}));

    WriteFile("a.idx", Changed(index, 180, {44, 1})); // with a table of colours
    EXPECT_TRUE(IsRefused("a.pre"));
    WriteFile("a.idx", index);
    for (const int length : {0, 3}) {
        WriteFile("a.pre", Spelled({length, 0, 1, 1, 1, 1, 2, 0, 1, 1, 1, 1}));
        EXPECT_TRUE(IsRefused("a.pre")) << length;
    }
    SImage_Remove("a.idx", "");
    EXPECT_TRUE(std::filesystem::is_empty("."));
}

TEST(DRAS, WritesThreeChannels) {
    SavePicture("a.dras", PictureOf(300, 4, std::string(1200, 9)), "c");
    const std::string record = Spelled({1, 9, 0, 9, 44});
    EXPECT_EQ(ReadFile("a.dras"), Changed("DRAS A" + std::string(122, 0), 10, {44, 1, 1, 0, 44, 1, 3, 1}) +
                                      Spelled({1, 0, 255, 0, 2, 0, 255, 0, 3, 0, 255, 0}) + record + record +
                                      record);
}

TEST(DRAS, ReadsTablesAndPassesOverTheRest) {
    std::string inverse, doubled;
    for (int i = 0; i < 256; ++i) {
        inverse += char(255 - i);
        doubled += Spelled({2 * i, 77});
    }
    const std::string bytes = Changed("DRASxx" + std::string(122, 0), 10, {2, 0, 2, 0, 1, 0, 4, 1, 1}) +
                              Spelled({1, 1, 0, 1, 2, 2, 0, 1, 3, 0, 0, 0, 4, 0, 0, 0}) + inverse + doubled +
                              std::string(16, 'i') + Spelled({1, 5, 2, 1, 6, 1, 7, 1, 1, 8, 2, 1, 0, 2}) +
                              Spelled({1, 1, 2, 1, 2, 2, 1, 3, 2, 1, 0, 2});
    WriteFile("a.dras", bytes);
    Picture picture = PictureOf(2, 3, Spelled({250, 12, 8, 250, 14, 8, 254, 4, 3, 254, 4, 3}));
    picture.linesCMy = 60; // pixels are twice as high as wide
    EXPECT_TRUE(LoadPicture("a.dras") == picture);
    for (const auto& [at, value] :
         {std::pair{10, 0}, {16, 2}, {16, 7}, {129, 3}, {131, 0}, {132, 3}, {930, 3}}) {
        WriteFile("a.dras", Changed(bytes, at, {value}));
        EXPECT_TRUE(IsRefused("a.dras")) << at << " " << value;
    }
}
