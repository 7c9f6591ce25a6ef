#include "image/storage/STileFil.h"

#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"
#include "support/Files.h"
#include "support/Pixels.h"
#include "support/Programs.h"
#include "support/SmallDisk.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

namespace {

using Flag = STileFilFlag;
using Size = STileFilTileSize;
using Coding = STileFilCoding;

struct Case {
    const char* name;
    STileFilParams params;
    bool columns = false; // written this way
};
const Case cases[] = {
    {"Runs",
     {.width = 300, .height = 200, .channels = 1, .flags = {Flag::GreyCounts}, .tileSize = Size::Pixels64}},
    {"CompressedColours",
     {.width = 130, .height = 300, .channels = 4, .flags = {Flag::Compressed, Flag::GreyCounts}}},
    {"SeparateBilevel",
     {.width = 400,
      .height = 150,
      .channels = 2,
      .flags = {Flag::SeparateChannels, Flag::GreyCounts},
      .tileSize = Size::Pixels64,
      .coding = Coding::Bilevel},
     true},
    {"SeparateCompressedDelta",
     {.width = 257,
      .height = 129,
      .channels = 3,
      .flags = {Flag::SeparateChannels, Flag::Compressed},
      .tileSize = Size::Pixels128,
      .coding = Coding::Delta}},
    {"Raw",
     {.width = 513, .height = 90, .channels = 1, .tileSize = Size::Pixels512, .coding = Coding::Raw},
     true},
    {"Indexed",
     {.width = 300,
      .height = 200,
      .channels = 3,
      .flags = {Flag::GreyCounts},
      .indexed = true,
      .tileSize = Size::Pixels64}},
    {"IndexedCompressed",
     {.width = 300, .height = 200, .channels = 4, .flags = {Flag::Compressed}, .indexed = true},
     true},
    {"LongAndFlat", {.width = 70000, .height = 2, .channels = 1, .tileSize = Size::Pixels64}},
};

std::uint32_t Mix(std::uint32_t a, std::uint32_t b, std::uint32_t c) {
    std::uint32_t h = a * 73856093u ^ b * 19349663u ^ c * 83492791u;
    h = (h ^ h >> 13) * 0x5bd1e995u;
    return h ^ h >> 15;
}

// Regions that are white, of one value, flat, noisy or shaded, so that every kind of record is written.
std::uint8_t Pixel(const STileFilParams& params, std::int32_t channel, std::int32_t column,
                   std::int32_t row) {
    const auto c = static_cast<std::uint32_t>(channel), x = static_cast<std::uint32_t>(column),
               y = static_cast<std::uint32_t>(row);
    if (params.indexed) return static_cast<std::uint8_t>(Mix(x / 9, y / 70, 0) % 7 * 30 + c); // 7 colours
    std::uint32_t value = 0;
    switch (Mix(x / 150, y / 100, c) % 5) {
    case 0:
        value = 255;
        break;
    case 1:
        value = 17 + c;
        break;
    case 2:
        value = (x / 13 + y) % 7 * 30;
        break;
    case 3:
        value = Mix(x, y, c) % 256;
        break;
    case 4:
        value = x + y;
        break;
    }
    return static_cast<std::uint8_t>(params.coding == Coding::Bilevel ? (value % 256 < 128 ? 0 : 255)
                                                                      : value);
}

void Fill(const STileFilParams& params, SScan* scan, bool column, std::int32_t at, std::int32_t from) {
    for (std::int32_t c = 0; c < params.channels; ++c) {
        std::uint8_t* pixels = scan->channels[static_cast<std::size_t>(c)];
        for (std::size_t i = 0; i < scan->length; ++i) {
            const std::int32_t along = from + static_cast<std::int32_t>(i);
            pixels[i] = column ? Pixel(params, c, at, along) : Pixel(params, c, along, at);
        }
    }
}

std::string WholeImage(const STileFilParams& params) {
    std::string pixels;
    for (std::int32_t c = 0; c < params.channels; ++c) {
        for (std::int32_t y = 0; y < params.height; ++y) {
            for (std::int32_t x = 0; x < params.width; ++x)
                pixels += static_cast<char>(Pixel(params, c, x, y));
        }
    }
    return pixels;
}

std::string ReadByPython(const std::string& arguments) {
    const std::string command = PYTHON " " + ShellQuote(READERS "read_tile_file.py") + " " + arguments;
    std::FILE* pipe = popen(command.c_str(), "r");
    std::string result;
    char buffer[65536];
    while (const std::size_t count = std::fread(buffer, 1, sizeof buffer, pipe)) result.append(buffer, count);
    EXPECT_EQ(pclose(pipe), 0);
    return result;
}

void PrintTo(const Case& c, std::ostream* out) {
    *out << c.name;
}
class TileFile : public testing::TestWithParam<Case> {};

std::string TagOf(const Owned<STileFil>& file, std::string_view name) {
    std::string data;
    return STileFil_GetTag(*file, name, data) ? data : "none";
}

Owned<STileFil> CreateFile(STileFilParams params, const char* name = "image.qtf") {
    auto file = STileFil_Create(name, STileFilPattern::Rows, params);
    EXPECT_TRUE(file);
    return file;
}

} // namespace

PROGRAM(WritesTileFile) {
    const Case& c = cases[std::atoi(std::getenv("CASE"))];
    STileFilParams params = c.params;
    auto file =
        STileFil_Create("image.qtf", c.columns ? STileFilPattern::Columns : STileFilPattern::Rows, params);
    const std::int32_t length = c.columns ? params.height : params.width,
                       count = c.columns ? params.width : params.height;
    auto scan = SScan_Create(params.channels, static_cast<std::size_t>(length), false);
    const auto put = c.columns ? STileFil_PutVScan : STileFil_PutHScan;
    for (std::int32_t pass = 0; pass < 2; ++pass) { // the first one is written over
        for (std::int32_t i = 0; i < count; ++i) {
            Fill(params, scan, c.columns, pass == 0 ? i / 3 : i, 0);
            c.columns ? put(*file, i, 0, length, scan) : put(*file, 0, i, length, scan);
        }
    }
    STileFil_PutTag(*file, "written by", std::string(c.name));
    STileFil_Close(file);
    if (SBlckFil_error != SBlckFilError::None) std::exit(3);
}

// What another process has written, by rows and columns, and by an independent reader.
TEST_P(TileFile, ReadsWhatAnotherProcessWrote) {
    const Case& c = GetParam();
    Child child(
        "WritesTileFile",
        {"CASE=" + std::to_string(&c - &GetParam() +
                                  std::ranges::find(cases, std::string_view(c.name), &Case::name) - cases)});
    ASSERT_EQ(child.status(), 0) << child.errors();
    auto file = STileFil_Open("image.qtf", {});
    ASSERT_TRUE(file);
    STileFilParams params;
    STileFil_GetParams(file, params);
    EXPECT_EQ(params.width, c.params.width);
    EXPECT_EQ(params.height, c.params.height);
    EXPECT_EQ(params.channels, c.params.channels);
    EXPECT_EQ(params.linesCMx, 120);
    EXPECT_EQ(params.flags, c.params.flags);
    EXPECT_EQ(params.indexed, c.params.indexed);
    EXPECT_EQ(TagOf(file, "written by"), c.name);

    const auto check = [&](bool column, std::int32_t at, std::int32_t from, std::int32_t count) {
        auto scan = SScan_Create(params.channels, static_cast<std::size_t>(count), false);
        auto expected = SScan_Create(params.channels, static_cast<std::size_t>(count), false);
        Fill(params, expected, column, at, from);
        column ? STileFil_GetVScan(*file, at, from, count, scan)
               : STileFil_GetHScan(*file, from, at, count, scan);
        ASSERT_EQ(SBlckFil_error, SBlckFilError::None);
        for (std::int32_t channel = 0; channel < params.channels; ++channel) {
            const auto k = static_cast<std::size_t>(channel);
            ASSERT_EQ(PixelsOf(scan, k), PixelsOf(expected, k))
                << (column ? "column " : "row ") << at << ", channel " << k;
        }
    };
    for (std::int32_t y = 0; y < params.height; ++y) check(false, y, y % 60, params.width - y % 60);
    for (std::int32_t x = 0; x < params.width; x += 7)
        check(true, x, x % params.height, params.height - x % params.height);
    STileFil_Close(file);

    const std::string all =
        ReadByPython("image.qtf 0 0 " + std::to_string(params.width) + " " + std::to_string(params.height));
    EXPECT_TRUE(all == WholeImage(params));

    // Each pixel was counted once, though it was written twice.
    if (!params.flags.has(Flag::GreyCounts) || params.indexed) return;
    file = STileFil_Open("image.qtf", {});
    const std::size_t pixels = all.size() / static_cast<std::size_t>(params.channels);
    for (std::size_t k = 0; k < static_cast<std::size_t>(params.channels); ++k) {
        std::array<int, 256> levels = {};
        for (const char pixel : all.substr(k * pixels, pixels)) ++levels[static_cast<std::uint8_t>(pixel)];
        std::string text;
        for (const int count : levels) text += std::to_string(count) + " ";
        text.pop_back();
        EXPECT_EQ(TagOf(file, "GREYLEVELCOUNT_" + std::to_string(k)), text);
    }
}

INSTANTIATE_TEST_SUITE_P(Forms, TileFile, testing::ValuesIn(cases),
                         [](const auto& info) { return info.param.name; });

TEST(STileFil, KeepsSingleRowsOfAVeryLargeImage) { // with places of 64 bits
    auto file = CreateFile({.width = 70000, .height = 70000});
    auto scan = SScan_Create(1, 70000, false);
    std::memset(scan->channels[0], 7, scan->length);
    STileFil_PutHScan(*file, 0, 69999, 70000, scan);
    STileFil_PutHScan(*file, 5, 0, 1, scan);
    STileFil_Close(file);
    EXPECT_EQ(SBlckFil_error, SBlckFilError::None);
    char version[8] = {};
    std::ifstream("image.qtf").read(version, sizeof version);
    EXPECT_EQ(version[7], 4);
    EXPECT_EQ(ReadByPython("image.qtf 69990 69998 10 2"), std::string(10, '\xFF') + std::string(10, 7));
    EXPECT_EQ(ReadByPython("image.qtf 4 0 3 1"), "\xFF\x07\xFF");
}

// Rows outside, selected channels, and what was never written.
TEST(STileFil, MovesOnlyWhatIsThere) {
    auto file = CreateFile({.width = 1000, .height = 700, .channels = 6, .flags = {Flag::SeparateChannels}});
    auto scan = ScanOf({{1, 2, 3}, {4, 5, 6}}, 200);
    EXPECT_TRUE(STileFil_SetChannelSelect(*file, {2, 5}));
    EXPECT_FALSE(STileFil_SetChannelSelect(*file, {2, 6}));
    STileFil_PutVScan(*file, 999, 698, 3, scan); // cut at the top
    STileFil_PutHScan(*file, 998, 0, 3, scan);   // and at the right
    for (const auto& [x, y] : {std::pair{-1, 0}, {1000, 0}, {0, -1}, {0, 700}})
        STileFil_PutHScan(*file, x, y, 1, scan);
    STileFil_Close(file);

    file = STileFil_Open("image.qtf", {});
    EXPECT_TRUE(STileFil_SetChannelSelect(*file, {5}));
    STileFil_GetVScan(*file, 999, 695, 50, scan);
    const std::uint8_t* pixels = scan->channels[0];
    EXPECT_EQ(Pixels(pixels, pixels + 5), (Pixels{255, 255, 255, 4, 5}));
    STileFil_GetHScan(*file, 900, 0, 200, scan);
    EXPECT_EQ(Pixels(pixels + 97, pixels + 100), (Pixels{255, 4, 5}));
    EXPECT_TRUE(STileFil_IsChannelEmpty(file, 0));
    EXPECT_FALSE(STileFil_IsChannelEmpty(file, 2));

    // White tiles say so.
    scan->length = 200;
    STileFil_GetHScan(*file, 0, 300, 200, scan);
    EXPECT_TRUE(scan->uniChannels.has(0));
    EXPECT_EQ(pixels[199], 255);
    STileFil_GetHScan(*file, 900, 0, 100, scan);
    EXPECT_FALSE(scan->uniChannels.has(0));

    const ErrorLevel level;
    EXPECT_EQ(STileFil_AddChannels(file, 1), 0); // it is only read
    EXPECT_EQ(SBlckFil_error, SBlckFilError::ReadOnly);
    EXPECT_EQ(STileFil_SetChannelAccess(*file, {6}), ChannelSet());
}

TEST(STileFil, CountsTheLevelsOfAFileThatBeganWithoutChannels) {
    auto file = CreateFile(
        {.width = 3, .height = 2, .channels = 0, .flags = {Flag::SeparateChannels, Flag::GreyCounts}});
    ASSERT_EQ(STileFil_AddChannels(file, 1), 1);
    STileFil_PutHScan(*file, 0, 0, 2, ScanOf({{0, 0}}));
    STileFil_Close(file);
    file = STileFil_Open("image.qtf", {});
    const std::string counts = TagOf(file, "GREYLEVELCOUNT_0");
    EXPECT_TRUE(counts.starts_with("2 0 ") && counts.ends_with(" 0 4")) << counts;
}

TEST(STileFil, TakesUpChannelsWhileItIsWritten) {
    auto file = CreateFile(
        {.width = 600, .height = 400, .channels = 1, .flags = {Flag::SeparateChannels, Flag::Overview}});
    auto scan = SScan_Create(1, 600, false);
    STileFil_PutTag(*file, "name", std::string("value"));
    const auto fill = [&](int value) {
        std::memset(scan->channels[0], value, 600);
        for (std::int32_t y = 0; y < 400; ++y) STileFil_PutHScan(*file, 0, y, 600, scan);
    };
    fill(10);
    STileFil_Close(file);
    file = STileFil_Open("image.qtf", {.update = true});
    EXPECT_EQ(STileFil_AddChannels(file, 2), 2);
    EXPECT_EQ(STileFil_GetChannelAccess(*file), (ChannelSet{1, 2}));
    STileFil_SetChannelSelect(*file, {2});
    fill(30);
    EXPECT_EQ(STileFil_SetChannelAccess(*file, {7}), ChannelSet()); // there is none: all stays as it is
    EXPECT_EQ(STileFil_SetChannelAccess(*file, {1}), (ChannelSet{1}));
    fill(20);
    EXPECT_EQ(STileFil_AddChannels(file, 200), 125);
    STileFil_Close(file);
    ASSERT_EQ(SBlckFil_error, SBlckFilError::None);

    for (const bool overview : {false, true}) {
        file = STileFil_Open("image.qtf", {.overview = overview});
        scan = SScan_Create(4, 1, false);
        STileFil_GetHScan(*file, 100, 100, 1, scan);
        for (std::size_t c = 0; c < 4; ++c) EXPECT_EQ(*scan->channels[c], c == 3 ? 255 : 10 * (c + 1));
        EXPECT_EQ(TagOf(file, "name"), "value");
    }
}

// The small picture has the pixels in the middle of its parts, whichever way they were written.
TEST(STileFil, KeepsASmallPicture) {
    for (const bool columns : {false, true}) {
        const STileFilParams params{.width = 1000, .height = 500, .channels = 2, .flags = {Flag::Overview}};
        auto file = CreateFile(params);
        const std::int32_t length = columns ? 500 : 1000, half = length / 2;
        auto scan = SScan_Create(2, static_cast<std::size_t>(half), false);
        for (std::int32_t at = 0; at < 1500 - length; ++at) {
            for (const std::int32_t from : {0, half}) {
                Fill(params, scan, columns, at, from);
                columns ? STileFil_PutVScan(*file, at, from, half, scan)
                        : STileFil_PutHScan(*file, from, at, half, scan);
            }
        }
        STileFil_Close(file);
        file = STileFil_Open("image.qtf", {.overview = true});
        STileFilParams small;
        STileFil_GetParams(file, small);
        EXPECT_EQ(small.width, 362);
        EXPECT_EQ(small.height, 181);
        EXPECT_NEAR(small.linesCMx, 43.44, 1e-9);
        scan = SScan_Create(2, 362, false);
        for (std::int32_t y = 0; y < 181; ++y) {
            STileFil_GetHScan(*file, 0, y, 362, scan);
            for (std::int32_t x = 0; x < 362; ++x) {
                ASSERT_EQ(scan->channels[1][x], Pixel(params, 1, static_cast<int>((x + 0.5) * 1000 / 362),
                                                      static_cast<int>((y + 0.5) * 500 / 181)));
            }
        }
        STileFil_GetVScan(*file, 361, 100, 200, scan);
        EXPECT_EQ(scan->channels[0][80], Pixel(params, 0, 998, 498));
        const ErrorLevel level;
        STileFil_PutHScan(*file, 0, 0, 1, scan);
        EXPECT_EQ(SBlckFil_error, SBlckFilError::ReadOnly);
    }
    auto file = CreateFile({.width = 131072, .height = 1, .flags = {Flag::Overview}}); // too flat for one
    STileFilParams params;
    STileFil_GetParams(file, params);
    EXPECT_FALSE(params.flags.has(Flag::Overview));
}

// Indices as runs in and out; colours; a fixed table.
TEST(STileFil, MovesIndicesOfColours) {
    auto file = CreateFile({.width = 1000, .height = 3, .channels = 3, .indexed = true});
    SImageLUT lut = {};
    for (std::uint8_t i = 0; i < 5; ++i) lut[i] = {i, 100, 200};
    STileFil_SetLUT(*file, 5, lut);
    auto runs = SScan_Create(1, 1000, false);
    for (std::size_t x = 0; x < 1000; ++x) runs->channels[0][x] = x < 700 ? 1 : 4;
    SScan_Compress(runs, runs);
    for (int time = 0; time < 3; ++time) STileFil_PutHScan(*file, 0, 2, 1000, runs);
    auto colours = ScanOf({{3, 77}, {100, 100}, {200, 200}});
    STileFil_PutHScan(*file, 999, 1, 1, colours);
    colours->channels[0][0] = 77; // isn't in the table
    STileFil_PutVScan(*file, 0, 1, 1, colours);
    EXPECT_FALSE(STileFil_LutOverflow(file));
    STileFil_Close(file);

    file = STileFil_Open("image.qtf", {.indices = true});
    std::size_t count = 0, channels = 0;
    STileFil_GetLUT(*file, count, channels, lut);
    EXPECT_EQ(count, 5u);
    EXPECT_EQ(channels, 3u);
    auto indices = SScan_Create(1, 1000, true);
    STileFil_GetHScan(*file, 0, 2, 1000, indices);
    EXPECT_EQ(RunsOf(indices), (Pixels{255, 255, 190, 255, 45}));
    EXPECT_EQ(PixelsOf(indices), (Pixels{1, 1, 1, 4, 4}));
    auto plain = SScan_Create(1, 3, false);
    STileFil_GetHScan(*file, 997, 1, 3, plain);
    EXPECT_EQ(PixelsOf(plain), (Pixels{0, 0, 3}));
    STileFil_GetVScan(*file, 999, 0, 3, plain); // columns have colours
    EXPECT_EQ(PixelsOf(plain), (Pixels{0, 3, 4}));
}

TEST(STileFil, TakesUpColoursUntilThereAreTooMany) {
    auto file = CreateFile({.width = 300, .height = 1, .channels = 2, .indexed = true});
    auto scan = SScan_Create(2, 300, false);
    for (int x = 0; x < 300; ++x) {
        scan->channels[0][x] = static_cast<std::uint8_t>(x);
        scan->channels[1][x] = static_cast<std::uint8_t>(x / 256);
    }
    STileFil_PutHScan(*file, 0, 0, 256, scan);
    EXPECT_FALSE(STileFil_LutOverflow(file));
    STileFil_PutHScan(*file, 0, 0, 300, scan);
    EXPECT_TRUE(STileFil_LutOverflow(file));
    STileFil_GetHScan(*file, 250, 0, 8, scan);
    EXPECT_EQ(scan->channels[0][5], 255);
    EXPECT_EQ(scan->channels[0][6], 0);
}

TEST(STileFil, KeepsTagsInOrder) {
    auto file = CreateFile({.width = 10, .height = 10, .flags = {Flag::GreyCounts}});
    for (const char* name : {"b", "a", "c"})
        STileFil_PutTag(*file, name, std::string(name) + std::string("\0x", 2));
    STileFil_PutTag(*file, "b", std::string());
    STileFil_Close(file);

    file = STileFil_Open("image.qtf", {.update = true});
    std::string names, name, data;
    EXPECT_EQ(STileFil_TagSize(*file), 513u); // 255 zeros, "100", and blanks between them
    for (bool more = STileFil_GetFirstTag(*file, name, data); more;
         more = STileFil_GetNextTag(*file, name, data)) {
        names += name + std::to_string(data.size()) + " ";
        if (name == "a") STileFil_DestroyTag(*file, "a"); // the walk goes on
    }
    EXPECT_EQ(names, "GREYLEVELCOUNT_0513 a3 b0 c3 ");
    STileFil_DestroyTag(*file, "b");
    STileFil_DestroyTag(*file, "c");
    auto scan = ScanOf({{1}});
    STileFil_PutHScan(*file, 0, 0, 1, scan);
    STileFil_Close(file); // the counts are no longer true
    file = STileFil_Open("image.qtf", {});
    EXPECT_FALSE(STileFil_GetFirstTag(*file, name, data));
    STileFilParams params;
    STileFil_GetParams(file, params);
    EXPECT_FALSE(params.flags.has(Flag::GreyCounts));
}

TEST(STileFil, LendsWholeTiles) {
    auto file = CreateFile({.width = 300, .height = 300, .channels = 2});
    STileFilTile* tile = STileFil_AccessTile(*file, 1, 0); // the top right corner
    ASSERT_TRUE(tile);
    STileFil_SetTileCacheSize(*file, 1);
    auto scan = SScan_Create(2, 300, false);
    for (std::int32_t y = 0; y < 300; ++y) STileFil_GetHScan(*file, 0, y, 300, scan); // doesn't push it out
    STileFil_AccessRawTileData(tile, 1)[0] = 42;
    EXPECT_FALSE(STileFil_AccessRawTileData(tile, 2));
    STileFil_SetTileDirtyFlags(*tile, {1});
    STileFil_ReleaseTile(*file, 1, 0);
    STileFil_Close(file);
    EXPECT_EQ(ReadByPython("image.qtf 255 299 2 1"), "\xFF\xFF\xFF\x2A");
}

// A small image is only written by the close, a large one on the way.
TEST(STileFil, TellsAtTheCloseThatTheDiskWasFull) {
    if (!MountSmallDisk("disk", "size=1m")) GTEST_SKIP() << "no disk can be mounted";
    for (const std::int32_t height : {200, 4000}) {
        const ErrorLevel level;
        const STileFilParams params{.width = 8000, .height = height, .coding = Coding::Raw};
        auto file = CreateFile(params, "disk/image.qtf");
        auto scan = SScan_Create(1, 8000, false);
        Fill(params, scan, false, 0, 0);
        int failures = 0;
        for (std::int32_t y = height; y-- > 0;) {
            STileFil_PutHScan(*file, 0, y, 8000, scan);
            failures += SBlckFil_error == SBlckFilError::Transfer;
        }
        EXPECT_EQ(failures > 0, height == 4000);
        STileFil_Close(file);
        EXPECT_EQ(SBlckFil_error, SBlckFilError::Transfer);
        EXPECT_LT(Messages_ErrorCount(true), 5u); // not one for each tile
        std::filesystem::remove("disk/image.qtf");
    }
}

TEST(STileFil, CanBeReadAfterAChangeThatFoundNoRoom) {
    if (!MountSmallDisk("disk", "size=100k")) GTEST_SKIP() << "no disk can be mounted";
    auto file = CreateFile({.width = 3, .height = 1}, "disk/image.qtf");
    STileFil_Close(file);
    file = STileFil_Open("disk/image.qtf", {.update = true});
    {
        const ErrorLevel level;
        STileFil_PutHScan(*file, 0, 0, 3, ScanOf({{1, 2, 3}}));
        STileFil_PutTag(*file, "name", std::string(200'000, 'x'));
        STileFil_Close(file);
        EXPECT_EQ(SBlckFil_error, SBlckFilError::Transfer);
    }
    file = STileFil_Open("disk/image.qtf", {});
    const auto scan = ScanOf({{0, 0, 0}});
    STileFil_GetHScan(*file, 0, 0, 3, scan);
    EXPECT_EQ(PixelsOf(scan), (Pixels{1, 2, 3}));
    EXPECT_EQ(TagOf(file, "name"), "none");
}

// ---- Broken files ---------------------------------------------------------------------------------------

namespace {

// The first error on the way through the file.
SBlckFilError ErrorOf(const std::string& bytes) {
    std::ofstream("broken.qtf", std::ios::binary) << bytes;
    const ErrorLevel level;
    auto file = STileFil_Open("broken.qtf", {});
    if (!file) return SBlckFil_error;
    auto scan = SScan_Create(3, 300, false);
    for (std::int32_t y = 0; y < 200; ++y) {
        STileFil_GetHScan(*file, 0, y, 300, scan);
        if (SBlckFil_error != SBlckFilError::None) return SBlckFil_error;
    }
    std::string name, data;
    STileFil_GetFirstTag(*file, name, data);
    return SBlckFil_error;
}

} // namespace

TEST(STileFil, RefusesBrokenFiles) {
    const STileFilParams params{.width = 300, .height = 200, .channels = 3, .flags = {Flag::Compressed}};
    auto file = CreateFile(params);
    auto scan = SScan_Create(3, 300, false);
    for (std::int32_t y = 0; y < 200; ++y) {
        Fill(params, scan, false, y, 0);
        STileFil_PutHScan(*file, 0, y, 300, scan);
    }
    STileFil_PutTag(*file, "name", std::string("value"));
    STileFil_Close(file);
    const std::string whole = ReadFile("image.qtf");
    ASSERT_EQ(ErrorOf(whole), SBlckFilError::None);
    for (std::size_t length = 0; length < whole.size(); length += length < 120 ? 1 : 997)
        EXPECT_NE(ErrorOf(whole.substr(0, length)), SBlckFilError::None) << "cut at " << length;

    // In the block file's header, in the image's and in a block.
    const struct {
        std::size_t at;
        const char* bytes;
        SBlckFilError error;
    } faults[] = {
        {3, "x", SBlckFilError::Damaged},
        {7, "\x05", SBlckFilError::Version},
        {8, "\x7F", SBlckFilError::Damaged},       // the tables
        {32 + 3, "\x03", SBlckFilError::Version},  // of the image
        {32 + 4, "\xFF", SBlckFilError::Damaged},  // its width
        {32 + 24, "\xC8", SBlckFilError::Damaged}, // 200 channels
        {32 + 25, "\x04", SBlckFilError::Damaged}, // the size of tiles
        {32 + 26, "\x05", SBlckFilError::Damaged}, // the coding
        {32 + 31, "\x7F", SBlckFilError::Damaged}, // the place of the tags
        {96 + 200, "abcdefgh", SBlckFilError::BadStream},
    };
    for (const auto& [at, bytes, error] : faults) {
        std::string broken = whole;
        broken.replace(at, std::strlen(bytes), bytes);
        EXPECT_EQ(ErrorOf(broken), error) << "at " << at;
    }
}
