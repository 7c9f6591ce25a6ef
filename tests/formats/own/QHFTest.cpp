#include "formats/own/SQHF.h"

#include "base/messages/Messages.h"
#include "support/Files.h"
#include "support/HighResolution.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <numeric>

namespace {

std::string Bytes(std::uint64_t number, std::size_t size) {
    std::string bytes;
    for (std::size_t i = 0; i < size; ++i) bytes += char(number >> 8 * i);
    return bytes;
}

// 2 x 2 pixels of 2 channels, with 3 colours.
std::string Header(int version, std::uint32_t width = 2) {
    std::string bytes = "HQ" + Bytes(version, 4) + Bytes(width, 4) + Bytes(2, 4) + Bytes(2, 4) + Bytes(8, 2) +
                        Bytes(12000000, 4) + Bytes(6050000, 4) + Bytes(1, 2) + "a.ct\n";
    bytes.resize(1024);
    return bytes + Bytes(3, 4) +
           "\xFF\xFF"
           "ab"
           "cd";
}

Owned<SQHF> Open(const std::string& bytes) {
    std::ofstream("a.QHt") << bytes;
    return SQHF_Open("a.ct", false);
}

HRLine Get(SQHF* file, bool column, int x, int y, int count) {
    const auto scan = ShrScan_Create(count, column);
    (column ? SQHF_GetColumn : SQHF_GetRow)(file, x, y, count, *scan);
    return HRLineOf(*scan);
}

} // namespace

TEST(QHF, ReadsEveryVersionAndKindOfPixel) {
    for (const int version : {0, 1, 2}) {
        SCOPED_TRACE(version);
        const std::string node = Bytes(version == 0 ? 300 : 0x12345678, 4);
        ShrScanComplexPixel complex{.colour = {'k', 'l'}}, old{.colour = {'z', 'z'}};
        std::string indices, vectors;
        for (std::uint16_t i = 0; i < 64; ++i) {
            indices += Bytes(complex.indices[i] = 100 * i, 2);
            old.indices[i] = i % 3;
            vectors += std::array{"zz", "ab", "cd"}[i % 3];
        }
        const ShrScanBitmapPixel bitmap = {0x0200000000000004, 2, std::uint16_t(version == 2), {'x', 'y'}};
        const std::string tree = node + node + (version == 2 ? 'B' : '\0') + Bytes(bitmap.mask, 8) +
                                 Bytes(0x10002, std::array{1u, 2u, 4u}[version]) + "xy" + node + 'C' +
                                 indices + "kl" + Bytes(2, 4) + node + '\1' + vectors;
        const auto file = Open(Header(version) + tree);
        ASSERT_TRUE(file);
        std::string name;
        SQHF_CTname(file, name);
        EXPECT_EQ(name, "a.ct");
        EXPECT_EQ(SQHF_LinesCMy(file), 60.5);
        EXPECT_TRUE(Get(file, false, 0, 1, 2) == (HRLine{bitmap, complex}));
        EXPECT_TRUE(Get(file, false, 0, 0, 2) == (HRLine{2, old}));

        ShrScanBitmapPixel exchanged = bitmap;
        exchanged.mask = std::uint64_t{1} << 16 | std::uint64_t{1} << 15;
        EXPECT_TRUE(Get(file, true, 0, 0, 2) == (HRLine{2, exchanged}));
        EXPECT_EQ(IndexAt(Get(file, true, 1, 1, 1)[0], 2, 5), complex.at(5, 2));

        ShrScanBitmapPixel gotBitmap;
        ShrScanComplexPixel gotComplex;
        EXPECT_EQ(SQHF_GetPixel(*file, 0, 1, gotBitmap, gotComplex), 8192);
        EXPECT_EQ(SQHF_GetPixel(*file, 1, 0, gotBitmap, gotComplex), -1);
        EXPECT_EQ(SQHF_GetPixel(*file, 0, 0, gotBitmap, gotComplex), 2);
        EXPECT_TRUE(gotBitmap == bitmap && gotComplex == old);
    }
}

TEST(QHF, RefusesDamagedFiles) {
    ErrorLevel level;
    for (const std::string& header : {Header(3), Header(2, (1 << 20) + 1), Header(2).substr(0, 500)}) {
        EXPECT_FALSE(Open(header));
        EXPECT_EQ(SQHF_error, SQHFError::WrongHeader);
    }
    const std::string start = Header(2) + Bytes(8192, 4) + Bytes(1, 4);
    const std::string rest = "xy" + std::string(8, 0);
    for (const std::string& tree : {std::string(), Bytes(8192, 4) + "X" + std::string(300, 0),
                                    Bytes(8192, 4) + "B" + Bytes(1, 8) + Bytes(8192, 4) + rest}) {
        const auto file = Open(start + tree);
        EXPECT_TRUE(Get(file, false, 0, 1, 2) == (HRLine{1, 0}));
        EXPECT_EQ(SQHF_error, SQHFError::BadTree);
        EXPECT_TRUE(Get(file, false, 1, 1, 2).empty());
        EXPECT_EQ(SQHF_error, SQHFError::WrongSize);
    }
}

TEST(QHF, WritesInFourDirections) {
    using enum SQHFDirection;
    constexpr int width = 75, height = 43;
    std::mt19937 random(1);
    for (const SQHFDirection direction : {TopBottom, BottomTop, LeftRight, RightLeft}) {
        const bool columns = direction == LeftRight || direction == RightLeft;
        std::vector<HRLine> rows(height, HRLine(width, 1));
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                if ((x - 30) * (x - 30) + (y - 25) * (y - 25) < 300) rows[y][x] = 2;
                const HRPixel speck = RandomHRLine(random, 1)[0];
                if (random() % 90 == 0 && (!columns || speck.index() == 0)) rows[y][x] = speck;
            }
        }
        auto file = SQHF_Create("a.qhf", width, height, 4, direction, 120, 120);
        const int lines = columns ? width : height;
        for (int i = 0; i < lines; ++i) {
            const int number = direction == TopBottom || direction == RightLeft ? lines - 1 - i : i;
            HRLine line = columns ? HRLine() : rows[number];
            for (int y = 0; columns && y < height; ++y) line.push_back(rows[y][number]);
            SQHF_WriteScan(file, *HRScanOf(line));
        }
        SQHF_Close(file);
        file = SQHF_Open("a.qhf", false);
        EXPECT_FALSE(SQHF_Coupled(file));
        for (int y = 0; y < height; ++y)
            ASSERT_TRUE(Get(file, false, 0, y, width) == rows[y]) << int(direction);
        EXPECT_TRUE(Get(file, false, 11, 25, 30) == HRLine(&rows[25][11], &rows[25][41]));
    }
}

TEST(QHF, SimplifiesAndStoresOnlyWholeImages) {
    ErrorLevel level;
    auto file = SQHF_Create("./a.ct", 2, 2, 2, SQHFDirection::TopBottom, 120, 60.5);
    const auto colours = HRScanOf({1, ShrScanBitmapPixel{5, 1, 2}});
    colours->lut[1] = {'a', 'b'};
    colours->lut[2] = {'c', 'd'};
    SQHF_SetLUT(file, 3, colours->lut);
    for (int i = 0; i < 3; ++i) SQHF_WriteScan(file, *colours);
    EXPECT_EQ(SQHF_error, SQHFError::NoMoreLines);
    const std::uint32_t channels[] = {0, 1};
    SQHF_Simplify(file, channels, colours->lut, {0, 2, 2});
    SQHF_Close(file);
    EXPECT_EQ(ReadFile("a.QHt"), Header(2) + Bytes(2, 4));

    file = SQHF_Create("b.qhf", 2, 2, 2, SQHFDirection::BottomTop, 120, 120);
    SQHF_WriteScan(file, *colours);
    SQHF_Close(file);
    EXPECT_EQ(SQHF_error, SQHFError::BadTree);
    EXPECT_FALSE(std::filesystem::exists("b.qhf"));
}
