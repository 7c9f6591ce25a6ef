#include "image/linework/SCntPix.h"
#include "support/HighResolution.h"
#include "support/Pixels.h"

#include <gtest/gtest.h>

#include <numeric>
#include <set>

using Lengths = std::vector<std::uint8_t>;

TEST(HRScan, JoinsRunsAndKeepsToItsCapacity) {
    EXPECT_FALSE(ShrScan_Create(0, true));
    const auto scan = ShrScan_Create(5, true);
    for (const int count : {10, 300, 100, 0, 111}) EXPECT_TRUE(ShrScan_AppendSimpleRun(scan, count, 4));
    EXPECT_EQ(scan->runLengths, (Lengths{10, 255, 145, 111}));
    EXPECT_FALSE(ShrScan_AppendSimpleRun(scan, 256, 1));
    EXPECT_FALSE(ShrScan_AppendSimpleRun(scan, 1, 8192));
    EXPECT_TRUE(ShrScan_AppendBitmapPixel(scan, {.index1 = 9}));
    EXPECT_FALSE(ShrScan_AppendComplexPixel(scan, {}));
    EXPECT_EQ(scan->pixelCount, 522u);

    EXPECT_TRUE(ShrScan_SizesOK(scan));
    EXPECT_FALSE(ShrScan_SanityCheck(scan)); // there is no colour 4
    scan->lutCount = 5;
    EXPECT_TRUE(ShrScan_SanityCheck(scan));
    EXPECT_FALSE(ShrScan_BigSanityCheck(scan));
}

TEST(HRScan, ChangesItsFormWithoutLoss) {
    std::mt19937 random(1);
    const HRLine line = RandomHRLine(random, 5000, 700);
    const auto runs = HRScanOf(line, true), pixels = HRScanOf(line), other = HRScanOf(line, true);
    ShrScan_Compress(pixels, other);
    EXPECT_EQ(other->runLengths, runs->runLengths);
    other->entries = pixels->entries;
    ShrScan_Compress(other, other);
    EXPECT_EQ(other->runLengths, runs->runLengths);
    ShrScan_Uncompress(other, pixels);
    EXPECT_TRUE(HRLineOf(*pixels) == line);
}

TEST(HRScan, ShowsOwnColoursThroughTransparentOnes) {
    const auto scan = HRScanOf({1, ShrScanBitmapPixel{1 << (2 + 8), 1, 0, {90, 90, 90}}}, true);
    scan->lut[1] = {40, 40, 255};
    const auto at = [&](std::size_t position, std::size_t x, std::size_t y) {
        SHypColPixel colour = {};
        ShrScan_GetColor(scan, position, x, y, 3, colour);
        return Pixels(colour.begin(), colour.begin() + 4);
    };
    EXPECT_EQ(at(0, 0, 0), (Pixels{40, 40, 255, 0}));
    EXPECT_EQ(at(1, 2, 1), (Pixels{40, 40, 90, 0}));
    EXPECT_EQ(at(1, 1, 2), (Pixels{90, 90, 90, 0}));
    EXPECT_EQ(at(2, 0, 0), (Pixels{255, 255, 255, 0}));
    SHypColPixel colour;
    SCntPix_SpecialGetC2color(*scan, 0, 10, 9, colour);
    EXPECT_EQ(colour, scan->lut[1]);

    std::array<Owned<SScan>, 8> rows;
    std::array<SScan*, 8> targets;
    for (std::size_t y = 0; y < 8; ++y) targets[y] = rows[y] = SScan_Create(1, 16, true);
    ShrScan_ExplodeLWonly(scan, targets);
    EXPECT_EQ(PixelsOf(rows[1]), (Pixels{40, 255, 255, 40, 255, 255, 255, 255, 255}));
    EXPECT_EQ(RunsOf(rows[1]), (Pixels{8, 1, 1, 1, 1, 1, 1, 1, 1}));
}

TEST(HRScan, MapsMergesAndShrinksColours) {
    SHypColPixel result = {1, 2, 3, 4, 5};
    const std::uint32_t codes[] = {2, 255, 254, 256, 200};
    ShrScan_ColorMux({10, 20, 30, 40, 50}, codes, result);
    EXPECT_EQ(result, (SHypColPixel{30, 254, 255, 4, 50}));

    const auto scan = ShrScan_Create(1, false);
    const auto map = std::make_unique<ShrScanIndexMap>();
    const SHypColPixel more[] = {{}, {7, 1}, {8, 1}, {7, 1, 9}, {255, 255}, {7, 2}};
    ShrScan_LutMerge(scan->lut, scan->lutCount, more, 2, *map);
    EXPECT_EQ(Pixels(map->begin(), map->begin() + 6), (Pixels{0, 1, 2, 1, 3, 4}));
    EXPECT_TRUE(ShrScan_LutShrink(scan, 1, *map));
    EXPECT_EQ(Pixels(map->begin(), map->begin() + 6), (Pixels{0, 1, 2, 0, 1, 5}));
    EXPECT_EQ(ShrScan_SimplifyBitmap(*map, scan->lut, 1, {5, 1, 4}), 1);
    EXPECT_EQ(ShrScan_SimplifyBitmap(*map, scan->lut, 1, {5, 1, 2}), -1);
    EXPECT_EQ(ShrScan_SimplifyComplex(*map, {.indices = {3}}), 0);

    scan->lutCount = ShrScan_mostColours;
    const SHypColPixel late[] = {{}, {99, 99}};
    (*map)[1] = 0;
    ShrScan_LutMerge(scan->lut, scan->lutCount, late, 2, *map);
    EXPECT_EQ((*map)[1], 1);
}

TEST(HRScan, EditsSpansLikeAnArray) {
    std::mt19937 random(2);
    HRLine line = RandomHRLine(random, 60);
    const HRLine other = RandomHRLine(random, 60);
    const auto scan = HRScanOf(line), source = HRScanOf(other);
    const auto mask = ScanOf({Pixels(12)});
    SScan_AddMask(mask);
    for (int round = 0; round < 200; ++round) {
        const std::size_t from = random() % 40, to = random() % 70, count = random() % 20;
        const bool erases = round % 3 == 0, masked = round % 2 == 0;
        const std::size_t maskStart = erases ? 0 : random() % 15;
        for (std::size_t i = 0; i < 12; ++i) mask->channels[1][i] = random() % 2;
        for (std::size_t i = 0; i < count && to + i < 60; ++i) {
            if (!masked || maskStart + i >= 12 || mask->channels[1][maskStart + i])
                line[to + i] = erases ? HRPixel(0) : other[from + i];
        }
        const SScan* used = masked ? mask.get() : nullptr;
        erases ? ShrScan_MaskErase(scan, to, count, used)
               : ShrScan_MaskMerge(source, scan, from, to, count, maskStart, used);
        ASSERT_TRUE(ShrScan_BigSanityCheck(scan));
        ASSERT_TRUE(HRLineOf(*scan) == line) << round;
    }
}

TEST(HRScan, MirrorsAndTurnsSubPixels) {
    std::mt19937 random(3);
    const HRLine line = RandomHRLine(random, 41);
    const auto scan = HRScanOf(line, true), target = HRScanOf(line, true);
    const auto shows = [&](auto origin) {
        const HRLine got = HRLineOf(*target);
        for (std::size_t i = 0; i < 41 * 64; ++i) {
            if (IndexAt(got[i / 64], i % 8, i / 8 % 8) != origin(i / 64, i % 8, i / 8 % 8)) return false;
        }
        return ShrScan_BigSanityCheck(target);
    };
    ShrScan_Mirror(scan, target, ShrScanMirror::LeftRight);
    EXPECT_TRUE(shows([&](auto i, auto x, auto y) { return IndexAt(line[40 - i], 7 - x, y); }));
    ShrScan_Mirror(target, target, ShrScanMirror::Both);
    EXPECT_TRUE(shows([&](auto i, auto x, auto y) { return IndexAt(line[i], x, 7 - y); }));
    ShrScan_Rot90(scan, target, ShrScanTurn::Right);
    EXPECT_TRUE(shows([&](auto i, auto x, auto y) { return IndexAt(line[i], 7 - y, x); }));
    ShrScan_Rot90(target, target, ShrScanTurn::Left);
    EXPECT_TRUE(HRLineOf(*target) == line);
}

TEST(ContourPixel, ScalesAnyMatrixToEight) {
    const std::pair<std::size_t, Pixels> cases[] = {{1, {0, 0, 0, 0, 0, 0, 0, 0}},
                                                    {3, {0, 0, 1, 1, 1, 2, 2, 2}},
                                                    {5, {0, 1, 1, 2, 3, 3, 4, 4}},
                                                    {12, {1, 2, 4, 5, 7, 8, 10, 11}},
                                                    {32, {3, 7, 11, 15, 19, 23, 27, 31}}};
    for (const auto& [size, sources] : cases) {
        const auto builder = SCntPix_Create(size, 1, 1024);
        for (std::size_t i = 0; i < size * size; ++i)
            SCntPix_SetIndexPixel(builder, i % size, i / size, i % size + 32 * (i / size));
        ShrScanComplexPixel pixel;
        SCntPix_GetCNPixel(builder, pixel);
        for (std::size_t i = 0; i < 64; ++i)
            ASSERT_EQ(pixel.at(i % 8, i / 8), sources[i % 8] + 32 * sources[i / 8]) << size;
    }
    EXPECT_FALSE(SCntPix_Create(33, 1, 1));
}

TEST(ContourPixel, IsABitmapOfAtMostTwoColours) {
    const auto builder = SCntPix_Create(8, 2, 10);
    SCntPix_Reset(builder, Lengths{255, 7, 9});
    SCntPix_SetIndexPixel(builder, 0, 0, 9);
    SCntPix_SetIndexPixel(builder, 1, 0, 10); // no such colour
    SCntPix_SetIndexPixel(builder, 8, 0, 3);
    ShrScanBitmapPixel pixel;
    ASSERT_TRUE(SCntPix_GetC2Pixel(builder, pixel));
    EXPECT_EQ(pixel, (ShrScanBitmapPixel{~std::uint64_t{1}, 0, 9, {254, 7}}));
    SCntPix_SetIndexPixel(builder, 7, 7, 3);
    EXPECT_FALSE(SCntPix_GetC2Pixel(builder, pixel));
}

TEST(ContourPixel, DropsOtherColumnsAtRandomWhenAskedTo) {
    setenv("QL_CNTRANDOMSCALE", "1", 1);
    const auto builder = SCntPix_Create(16, 1, 2);
    for (std::size_t i = 0; i < 256; i += 2) SCntPix_SetIndexPixel(builder, i % 16, i / 16, 1);
    std::set<std::uint64_t> masks;
    ShrScanBitmapPixel pixel;
    for (int i = 0; i < 100 && SCntPix_GetC2Pixel(builder, pixel); ++i) masks.insert(pixel.mask);
    EXPECT_EQ(masks, (std::set<std::uint64_t>{0, ~std::uint64_t{0}}));
}
