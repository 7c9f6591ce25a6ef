#include "image/storage/SQIF.h"

#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"
#include "colour/SImgGrad.h"
#include "image/storage/MMap.h"
#include "support/Files.h"
#include "support/Pixels.h"
#include "support/Programs.h"
#include "support/SmallDisk.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

namespace {

namespace fs = std::filesystem;
using Bytes = std::vector<std::uint8_t>;

std::string Output(const std::string& command) {
    std::FILE* pipe = popen(command.c_str(), "r");
    std::string result;
    char buffer[65536];
    while (const std::size_t count = std::fread(buffer, 1, sizeof buffer, pipe)) result.append(buffer, count);
    EXPECT_EQ(pclose(pipe), 0);
    return result;
}
std::string ReadByPython(const std::string& arguments) {
    return Output(PYTHON " " + ShellQuote(READERS "read_qif_file.py") + " " + arguments);
}
struct Image {
    const char* name;
    std::int32_t width, height, channels;
};
constexpr Image images[] = {
    {"OnePixel", 1, 1, 1}, {"OneTile", 128, 48, 1}, {"Edges", 300, 100, 3}, {"ManyChannels", 130, 50, 128}};

std::uint8_t PixelOf(std::int32_t channel, std::int32_t x, std::int32_t y) {
    const auto mixed = static_cast<std::uint32_t>(channel * 7919 + x * 131 + y * 65537) * 2654435761u;
    return static_cast<std::uint8_t>(mixed >> 24);
}

std::string WholeImage(const Image& image) {
    std::string pixels;
    for (std::int32_t c = 0; c < image.channels; ++c) {
        for (std::int32_t y = 0; y < image.height; ++y) {
            for (std::int32_t x = 0; x < image.width; ++x) pixels += static_cast<char>(PixelOf(c, x, y));
        }
    }
    return pixels;
}

ChannelSet All(std::int32_t channels) {
    ChannelSet set;
    SScan_GetChannelSet(channels, set);
    return set;
}

Owned<SQIF> Open(const std::string& name, SQIFAccess access = SQIFAccess::Read) {
    std::int32_t width, height, channels;
    return SQIF_Open(name, width, height, channels, access);
}

Bytes RowOf(SQIF& file, std::int32_t y, std::size_t count, std::int32_t channel = 0) {
    Bytes pixels(count, 99);
    SQIF_GetScan(file, 0, y, channel, pixels);
    return pixels;
}

std::string TagsOf(SQIF& file) {
    std::string all, name, data;
    for (bool more = SQIF_FirstTag(file, name, data); more; more = SQIF_NextTag(file, name, data)) {
        all += name + "=" + data + ";";
    }
    return all;
}

// Both ways to the pixels: a mapping, or few pages in memory.
class QIF : public testing::TestWithParam<bool> {
protected:
    QIF() {
        if (!GetParam()) setenv("DISABLE_MMAP", "1", 1);
        setenv("PHYSMEM", "66", 1); // 11 pages
    }
};

// Rows and columns of several channels, rows of one, and pixels.
void WriteImage(const Image& image) {
    auto file = SQIF_Create(std::string(image.name) + ".qif", image.width, image.height, image.channels);
    const auto longest = static_cast<std::size_t>(std::max(image.width, image.height));
    auto scan = SScan_Create(image.channels, longest, false);
    const ChannelSet all = All(image.channels);
    const std::int32_t half = image.width / 2;
    for (std::int32_t y = 0; y < image.height; ++y) {
        for (std::int32_t c = 0; c < image.channels; ++c) {
            std::uint8_t* pixels = scan->channels[static_cast<std::size_t>(c)];
            for (std::int32_t x = half; x < image.width; ++x) pixels[x - half] = PixelOf(c, x, y);
        }
        SQIF_PutScans(*file, half, y, image.width - half, all, scan);
    }
    for (std::int32_t x = 0; x < half; ++x) {
        for (std::int32_t c = 0; c < image.channels; ++c) {
            std::uint8_t* pixels = scan->channels[static_cast<std::size_t>(c)];
            for (std::int32_t y = 0; y < image.height; ++y) pixels[y] = PixelOf(c, x, y);
        }
        SQIF_PutColumn(*file, x, 0, image.height, all, scan);
    }
    SQIF_Close(file);
}

} // namespace

PROGRAM(WritesImages) {
    for (const Image& image : images) WriteImage(image);
}

TEST_P(QIF, IsReadByOtherProcesses) {
    Child writer("WritesImages");
    ASSERT_EQ(writer.status(), 0) << writer.errors();
    for (const Image& image : images) {
        SCOPED_TRACE(image.name);
        const std::string name = std::string(image.name) + ".qif", expected = WholeImage(image);
        EXPECT_TRUE(ReadByPython("pixels " + name) == expected);

        std::int32_t width = 0, height = 0, channels = 0;
        auto file = SQIF_Open(name, width, height, channels, SQIFAccess::Read);
        ASSERT_TRUE(file);
        EXPECT_EQ(std::tuple(width, height, channels), std::tuple(image.width, image.height, image.channels));
        std::string rows, columns(expected.size(), '?');
        for (std::int32_t c = 0; c < channels; ++c) {
            auto scan = SScan_Create(1, static_cast<std::size_t>(std::max(width, height)), false);
            const std::uint8_t* pixels = scan->channels[0];
            const ChannelSet one = {static_cast<std::size_t>(c)};
            for (std::int32_t y = 0; y < height; ++y) {
                SQIF_GetScans(*file, 0, y, width, one, scan);
                rows.append(pixels, pixels + width);
            }
            for (std::int32_t x = 0; x < width; ++x) {
                SQIF_GetColumn(*file, x, 0, height, one, scan);
                for (std::int32_t y = 0; y < height; ++y)
                    columns[static_cast<std::size_t>((c * height + y) * width + x)] =
                        static_cast<char>(pixels[y]);
            }
        }
        EXPECT_TRUE(rows == expected);
        EXPECT_TRUE(columns == expected);
        EXPECT_EQ(SQIF_GetPixel(*file, width - 1, height - 1, channels - 1),
                  PixelOf(channels - 1, width - 1, height - 1));
        EXPECT_EQ(SQIF_MMapped(file), GetParam());
    }
}

TEST_P(QIF, IgnoresWhatLeavesTheImage) {
    auto file = SQIF_Create("a.qif", 10, 5, 2);
    auto scan = ScanOf({{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 9, 9, 9}});
    SQIF_PutScans(*file, 6, 4, 4, {0, 1}, scan); // ends at the edge
    for (const auto& [x, y, count] :
         {std::tuple{7, 4, 4}, {-1, 4, 4}, {0, 5, 4}, {0, -1, 4}, {0, 4, -4}, {10, 4, 0}}) {
        SQIF_PutScans(*file, x, y, count, {0, 1}, scan);
        SQIF_PutColumn(*file, y, x, count, {0, 1}, scan);
        SQIF_GetScans(*file, x, y, count, {0, 1}, scan);
        EXPECT_EQ(SQIF_qifError, SQIFError::None);
    }
    EXPECT_EQ(RowOf(*file, 4, 10), (Bytes{0, 0, 0, 0, 0, 0, 1, 2, 3, 4}));
    EXPECT_EQ(RowOf(*file, 4, 10, 1), (Bytes{0, 0, 0, 0, 0, 0, 5, 6, 7, 8}));

    // The scan's channels stand for the selected ones, as far as there are any.
    SQIF_GetScans(*file, 6, 4, 4, {1, 5}, scan);
    EXPECT_EQ(PixelsOf(scan, 0), (Pixels{5, 6, 7, 8}));
    EXPECT_EQ(PixelsOf(scan, 1), (Pixels{5, 6, 7, 8}));
    const ErrorLevel level;
    RowOf(*file, 4, 10, 2);
    EXPECT_EQ(SQIF_qifError, SQIFError::NoSuchChannel);
    SQIF_GetScans(*file, 6, 4, 4, SScan_maxChannelSet, scan); // a larger buffer than the scan
    SQIF_GetScans(*file, 0, 4, 10, {0}, scan);
    EXPECT_EQ(PixelsOf(scan, 0), (Pixels{0, 0, 0, 0}));
}

TEST_P(QIF, ReadersCantWrite) {
    SQIF_Create("a.qif", 10, 5, 1);
    auto file = Open("a.qif");
    const ErrorLevel level;
    SQIF_PutPixel(*file, 1, 1, 0, 5);
    EXPECT_EQ(SQIF_qifError, SQIFError::Failed);
    EXPECT_EQ(SQIF_GetPixel(*file, 1, 1, 0), 0);
    EXPECT_EQ(SQIF_qifError, SQIFError::None);
    SQIF_TagInsertOrReplace(*file, "a", Bytes{1});
    EXPECT_EQ(SQIF_qifError, SQIFError::Failed);
    SQIF_Close(file);
    EXPECT_EQ(SQIF_qifError, SQIFError::None);
}

// The missing part must neither end the program nor pass for pixels, nor be made up.
TEST_P(QIF, MissesWhatACutFileHasLost) {
    WriteImage(images[2]); // 3 x 3 tiles of 3 channels
    const std::string whole = ReadFile("Edges.qif"), cut = whole.substr(0, 1024 + 10 * 6144 + 1000);
    WriteFile("cut.qif", cut);
    for (const SQIFAccess access : {SQIFAccess::Read, SQIFAccess::Update}) {
        auto file = Open("cut.qif", access);
        ASSERT_TRUE(file);
        EXPECT_EQ(RowOf(*file, 0, 2)[1], PixelOf(0, 1, 0));
        EXPECT_EQ(SQIF_qifError, SQIFError::None);
        const ErrorLevel level;
        EXPECT_EQ(RowOf(*file, 99, 2), (Bytes{0, 0}));
        EXPECT_EQ(SQIF_qifError, SQIFError::Failed);
        RowOf(*file, 99, 2);
        EXPECT_EQ(SQIF_qifError, SQIFError::Failed);
        SQIF_PutPixel(*file, 0, 99, 0, 1);
        EXPECT_EQ(SQIF_qifError, SQIFError::Failed);
        SQIF_Close(file);
        EXPECT_EQ(SQIF_qifError, SQIFError::Failed);
    }
    EXPECT_TRUE(ReadFile("cut.qif") == cut);
}

TEST_P(QIF, TellsTheWriterThatTheDiskIsFull) {
    if (!MountSmallDisk("disk", "size=1m")) GTEST_SKIP() << "no disk can be mounted";
    const ErrorLevel level;
    auto file = SQIF_Create("disk/a.qif", 3000, 3000, 1);
    ASSERT_TRUE(file);
    SQIF_Map(*file);
    EXPECT_FALSE(SQIF_MMapped(file)); // there is no room for 9 MB
    const Bytes row(3000, 7);
    std::int32_t y = 0;
    do SQIF_PutScan(*file, 0, y, 0, row);
    while (SQIF_qifError == SQIFError::None && ++y < 3000);
    EXPECT_EQ(SQIF_qifError, SQIFError::NoSpace);
    EXPECT_GT(y, 200);
    EXPECT_LT(y, 500);
    SQIF_Flush(*file);
    EXPECT_EQ(SQIF_qifError, SQIFError::NoSpace); // pixels are lost: nobody may take it for whole
    SQIF_Close(file);
    EXPECT_EQ(SQIF_qifError, SQIFError::NoSpace);

    // Room that was there at the first access stays reserved.
    fs::remove("disk/a.qif");
    file = SQIF_Create("disk/a.qif", 700, 700, 1);
    SQIF_Map(*file);
    std::ofstream("disk/rest") << std::string(1 << 20, 'x');
    for (y = 0; y < 700; ++y) SQIF_PutScan(*file, 0, y, 0, Bytes(700, 7));
    SQIF_Close(file);
    EXPECT_EQ(SQIF_qifError, GetParam() ? SQIFError::None : SQIFError::NoSpace);
    fs::remove("disk/rest");

    // A list of tags that has no room leaves the old one.
    fs::remove("disk/a.qif");
    file = SQIF_Create("disk/b.qif", 10, 10, 1);
    SQIF_TagInsertOrReplace(*file, "a", Bytes(10, 'a'));
    SQIF_Flush(*file);
    EXPECT_EQ(SQIF_qifError, SQIFError::None);
    for (int i = 0; i < 20; ++i) SQIF_TagInsertOrReplace(*file, "b" + std::to_string(i), Bytes(60000, 'b'));
    SQIF_Close(file);
    EXPECT_EQ(SQIF_qifError, SQIFError::Tags);
    file = Open("disk/b.qif");
    ASSERT_TRUE(file);
    EXPECT_EQ(TagsOf(*file), "a=aaaaaaaaaa;");

    // What was never written is read without room for it.
    file = SQIF_Create("disk/empty.qif", 700, 700, 1);
    SQIF_Close(file);
    std::ofstream("disk/rest") << std::string(1 << 20, 'x');
    file = Open("disk/empty.qif");
    EXPECT_EQ(RowOf(*file, 600, 700), Bytes(700, 0));
    EXPECT_EQ(SQIF_qifError, SQIFError::None);
}

// Whoever still reads the old one keeps it.
TEST_P(QIF, NewFilesReplaceOldOnes) {
    WriteImage(images[2]);
    auto old = Open("Edges.qif");
    EXPECT_EQ(RowOf(*old, 0, 2)[1], PixelOf(0, 1, 0));
    SQIF_Create("Edges.qif", 1, 1, 1);
    EXPECT_EQ(RowOf(*old, 99, 2)[1], PixelOf(0, 1, 99));
    EXPECT_EQ(ReadFile("Edges.qif").size(), 1024u + 6144 + 2);
}

TEST_P(QIF, BlackIsWhite) {
    auto file = SQIF_Create("a.qif", 4, 2, 2);
    SQIF_SetBlackIsWhiteSemantic(*file);
    const Bytes pixels{0, 1, 7, 255};
    SQIF_PutScan(*file, 0, 0, 0, pixels);
    auto scan = ScanOf({{0, 2}});
    SQIF_PutColumn(*file, 3, 0, 2, {1}, scan);
    EXPECT_EQ(PixelsOf(scan), (Pixels{0, 2})); // others may share it
    SQIF_Close(file);
    file = Open("a.qif");
    EXPECT_EQ(RowOf(*file, 0, 4), (Bytes{1, 1, 7, 255}));
    EXPECT_EQ(RowOf(*file, 1, 4), (Bytes{255, 255, 255, 255})); // never written
    EXPECT_EQ(RowOf(*file, 0, 4, 1), (Bytes{255, 255, 255, 1}));
    std::string yes;
    EXPECT_TRUE(SQIF_TagRetrieve(*file, "BLACKISWHITE", yes));
    EXPECT_EQ(yes, std::string("yes\0\0\0\0\0", 8));
}

// Readers get the pixels through the tables that the file names, from the moment when it does.
TEST_P(QIF, Gradation) {
    auto file = SQIF_Create("a.qif", 3, 1, 2);
    SQIF_PutScan(*file, 0, 0, 0, Bytes{0, 100, 255});
    SQIF_PutScan(*file, 0, 0, 1, Bytes{0, 100, 255});
    auto gradation = SImgGrad_Create("mirror.grd", false);
    auto curve = SRGrada_Create("", {.x0 = 0, .x1 = 100, .y0 = 100, .y1 = 0});
    SImgGrad_SetRef(gradation, 1, std::move(curve));
    SImgGrad_QIFaddOrReplaceGrdTags(file, gradation);
    EXPECT_EQ(RowOf(*file, 0, 3, 0), (Bytes{0, 100, 255}));
    EXPECT_EQ(RowOf(*file, 0, 3, 1), (Bytes{255, 155, 0}));
    SQIF_Close(file);

    file = Open("a.qif", SQIFAccess::Update);
    auto scan = ScanOf({{0, 0, 0}, {0, 0, 0}});
    SQIF_GetScans(*file, 0, 0, 3, {0, 1}, scan);
    EXPECT_EQ(PixelsOf(scan, 0), (Pixels{0, 100, 255}));
    EXPECT_EQ(PixelsOf(scan, 1), (Pixels{255, 155, 0}));
    SQIF_TagInsertOrReplace(*file, "GRADATION[0]", std::string(" 10 20")); // the rest stays as it is
    EXPECT_EQ(RowOf(*file, 0, 3, 0), (Bytes{10, 100, 255}));
    SImgGrad_QIFremoveGrdTags(file);
    EXPECT_EQ(RowOf(*file, 0, 3, 1), (Bytes{0, 100, 255}));
    EXPECT_EQ(TagsOf(*file), "");
}

TEST_P(QIF, ProducesTilesWhileTheyAreRead) {
    auto file = SQIF_Create("a.qif", 300, 100, 1);
    std::string tiles;
    const auto produce = [&](std::int32_t x, std::int32_t y) {
        tiles += std::to_string(x) + "," + std::to_string(y) + " ";
        const Bytes row(static_cast<std::size_t>(std::min(128, 300 - x)), static_cast<std::uint8_t>(x + y));
        for (std::int32_t line = y; line < std::min(y + 48, 100); ++line)
            SQIF_PutScan(*file, x, line, 0, row);
    };
    auto scan = ScanOf({Pixels(60, 0)});
    SQIF_PGetScans(*file, 100, 50, 60, produce, scan);
    EXPECT_EQ(tiles, "0,48 128,48 ");
    EXPECT_EQ(PixelsOf(scan)[27], 48);
    EXPECT_EQ(PixelsOf(scan)[28], 176);
    tiles.clear();
    SQIF_PGetColumn(*file, 0, 40, 60, produce, scan);
    EXPECT_EQ(tiles, GetParam() ? "0,0 0,48 0,96 " : "0,0 0,96 "); // the others are known to be there
    EXPECT_EQ(PixelsOf(scan)[7], 0);
    EXPECT_EQ(PixelsOf(scan)[8], 48);
}

TEST_P(QIF, RestoresWhatTheFileHolds) {
    auto file = SQIF_Create("a.qif", 300, 100, 2);
    const auto put = [&](std::uint8_t value) { SQIF_PutScan(*file, 0, 0, 1, Bytes(300, value)); };
    put(1);
    SQIF_PartialFlush(*file, 0, 0, 300, 100);
    put(2);
    auto scan = ScanOf({Pixels(3, 0), Pixels(3, 0)});
    SQIF_GetRestoredScans(*file, 127, 0, 3, {1}, scan);
    if (GetParam()) { // a mapping has no changes to lose
        EXPECT_EQ(SQIF_qifError, SQIFError::Failed);
        return;
    }
    EXPECT_EQ(SQIF_qifError, SQIFError::None);
    EXPECT_EQ(PixelsOf(scan, 1), (Pixels{1, 1, 1}));
    EXPECT_EQ(SQIF_GetPixel(*file, 128, 0, 1), 1);
    EXPECT_EQ(SQIF_GetPixel(*file, 130, 0, 1), 2);
}

INSTANTIATE_TEST_SUITE_P(Access, QIF, testing::Bool(),
                         [](const auto& info) { return info.param ? "Mapped" : "Pages"; });

TEST(QIFFile, HeaderAndTags) {
    auto file = SQIF_Create("a.qif", 100, 101, 1);
    SQIF_Close(file);
    const std::string fresh = ReadFile("a.qif");
    EXPECT_EQ(fresh.size(), 1024u + 3 * 6144 + 2);
    EXPECT_EQ(fresh.substr(0, 26), std::string("\x24\x65\x01\0\x64\0\x65\0\x01\0\x03\0\x80\0\x30\0\x01\0"
                                               "\0\x4c\0\0\0\x04\0\0",
                                               26));

    const std::string longest(128, 'n');
    file = Open("a.qif", SQIFAccess::Update);
    EXPECT_EQ(SQIF_TagSize(*file), 0u);
    SQIF_TagInsertOrReplace(*file, "b", Bytes(65535, 'x'));
    SQIF_TagInsertOrReplace(*file, longest + "cut", std::string("long"));
    SQIF_TagInsertOrReplace(*file, "c", std::string("3"));
    SQIF_TagInsertOrReplace(*file, "a", Bytes()); // must not end the list
    SQIF_TagInsertOrReplace(*file, "b", std::string("2"));
    {
        const ErrorLevel level;
        SQIF_TagInsertOrReplace(*file, "b", Bytes(65536, 'x'));
        EXPECT_EQ(SQIF_qifError, SQIFError::Tags);
    }
    SQIF_Close(file);
    EXPECT_EQ(ReadByPython("tags a.qif"), "a=b'\\x00'\nb=b'2'\nc=b'3'\n" + longest + "=b'long'\n");

    file = Open("a.qif", SQIFAccess::Update);
    std::string name, data;
    EXPECT_EQ(SQIF_TagSize(*file), 1u);
    EXPECT_TRUE(SQIF_FirstTag(*file, name, data));
    SQIF_TagDestroy(*file, "a"); // during the walk
    SQIF_TagDestroy(*file, "b");
    EXPECT_TRUE(SQIF_NextTag(*file, name, data));
    EXPECT_EQ(name + data, "c3");
    EXPECT_EQ(SQIF_TagSize(*file), 4u);
    EXPECT_TRUE(SQIF_TagRetrieve(*file, longest + "another", data));
    EXPECT_TRUE(SQIF_NextTag(*file, name, data));
    EXPECT_FALSE(SQIF_NextTag(*file, name, data));
    EXPECT_EQ(SQIF_TagSize(*file), 0u);
    SQIF_Close(file);
    file = Open("a.qif");
    EXPECT_EQ(TagsOf(*file), "c=3;" + longest + "=long;"); // shorter than before
}

TEST(QIFFile, RefusesDamagedFiles) {
    SQIF_Create("a.qif", 300, 100, 2);
    const std::string good = ReadFile("a.qif");
    const auto with = [&](std::size_t at, const std::string& bytes) {
        std::string copy = good;
        return copy.replace(at, bytes.size(), bytes);
    };
    const std::string zero(1, '\0'), tag = "\x05" + zero + "name" + std::string(124, '\0') + "12345";
    const std::string list = good.substr(0, good.size() - 2);
    const std::tuple<const char*, std::string, SQIFError> cases[] = {
        {"empty", "", SQIFError::NoHeader},
        {"half a header", good.substr(0, 25), SQIFError::NoHeader},
        {"magic", with(0, "x"), SQIFError::WrongMagic},
        {"version", with(2, "\x02"), SQIFError::WrongVersion},
        {"no width", with(4, zero + zero), SQIFError::WrongLayout},
        {"too wide for its tiles", with(5, "\x02"), SQIFError::WrongLayout},
        {"too high for its tiles", with(6, "\x91"), SQIFError::WrongLayout},
        {"more tiles than bytes", with(8, "\xff\xff\xff\xff"), SQIFError::WrongLayout},
        {"tiles of 64 rows", with(14, "\x40"), SQIFError::WrongLayout},
        {"no channels", with(16, zero), SQIFError::WrongLayout},
        {"tags in the pixels", with(19, "\x01"), SQIFError::WrongLayout},
        {"pixels in the header", with(22, zero + zero), SQIFError::WrongLayout},
        {"tag cut in its data", list + tag.substr(0, 134), SQIFError::Tags},
        {"tag cut in its name", list + tag.substr(0, 100), SQIFError::Tags},
        {"no end of the tags", list + tag, SQIFError::None},
        {"no tags", list, SQIFError::None},
    };
    for (const auto& [what, contents, error] : cases) {
        SCOPED_TRACE(what);
        WriteFile("b.qif", contents);
        const ErrorLevel level;
        auto file = Open("b.qif", SQIFAccess::Update);
        EXPECT_EQ(SQIF_qifError, error);
        EXPECT_EQ(bool(file), error == SQIFError::None);
        file = nullptr;
        EXPECT_TRUE(ReadFile("b.qif") == contents);
    }
    const ErrorLevel level;
    EXPECT_FALSE(Open("missing.qif"));
    EXPECT_EQ(SQIF_qifError, SQIFError::NotFound);
    EXPECT_FALSE(Open("."));
    EXPECT_EQ(SQIF_qifError, SQIFError::NoHeader);
}

TEST(QIFFile, RefusesImpossibleSizes) {
    const ErrorLevel level;
    for (const auto& [width, height, channels] : {std::tuple{40000, 40000, 3},
                                                  {65535, 57600, 1}, // too many tiles
                                                  {65536, 1, 1},
                                                  {1, 65536, 1},
                                                  {0, 1, 1},
                                                  {1, 1, 0},
                                                  {1, 1, -1}}) {
        EXPECT_FALSE(SQIF_Create("a.qif", width, height, channels));
        EXPECT_EQ(SQIF_qifError, SQIFError::NoSpace);
        EXPECT_FALSE(fs::exists("a.qif"));
    }
    EXPECT_FALSE(SQIF_Create("no/such/a.qif", 1, 1, 1));
    EXPECT_EQ(SQIF_qifError, SQIFError::Failed);
}

TEST(QIFFile, TagsAloneAndTemporaryFiles) {
    auto file = SQIF_CreateBuffered("a.qif", 10, 10, 1);
    SQIF_TagInsertOrReplace(*file, "a", std::string("1"));
    RowOf(*file, 0, 1);
    EXPECT_EQ(SQIF_qifError, SQIFError::Failed); // and nothing is raised
    SQIF_Close(file);
    std::int32_t width, height, channels;
    file = SQIF_OpenBuffered("a.qif", width, height, channels, SQIFAccess::Update);
    EXPECT_EQ(TagsOf(*file), "a=1;");
    SQIF_Disgard(file);
    EXPECT_FALSE(fs::exists("a.qif"));
    SQIF_Disgard(file);

    file = SQIF_Create("b.qif", 10, 10, 1);
    fs::remove("b.qif");
    SQIF_PutPixel(*file, 1, 1, 0, 7);
    EXPECT_EQ(SQIF_GetPixel(*file, 1, 1, 0), 7);
    SQIF_Disgard(file);
    EXPECT_EQ(SQIF_qifError, SQIFError::None);
}
