#include "base/files/BFileIO.h"
#include "image/SScan.h"
#include "server/qgf/SGreyCount.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <string>

TEST(GreyCount, ReadsListsOfNumbers) {
    std::string many;
    for (int i = 0; i < 300; ++i) many += std::to_string(i) + " ";
    const struct {
        std::string text;
        bool good;
        std::int64_t first, last;
    } cases[] = {{"1 2 3", true, 1, 0},  {"1 2 3 ", false, -1, -1}, {"", true, 0, 0},
                 {"1 x", false, -1, -1}, {many, true, 0, 255},      {"  9000000000", true, 9'000'000'000, 0}};
    for (const auto& c : cases) {
        GreyLevelCount counts;
        counts.fill(-1);
        EXPECT_EQ(SGreyCount_ParseGreyLevelCount(c.text, counts), c.good) << c.text;
        EXPECT_EQ(counts[0], c.first) << c.text;
        EXPECT_EQ(counts[255], c.last) << c.text;
    }
}

TEST(GreyCount, CountsPixelsAndRunsAndSavesThem) {
    auto counts = SGreyCount_Create(2);
    auto scan = SScan_Create(3, 600, false);
    for (int c = 0; c < 3; ++c)
        std::fill_n(static_cast<std::uint8_t*>(scan->channels[static_cast<std::size_t>(c)]), 600, c);
    SGreyCount_AddScan(counts, scan);
    SScan_Compress(scan, scan);
    SGreyCount_AddScan(counts, scan);
    SGreyCount_AddRun(counts, 0, 7, 256 + 5);
    SGreyCount_AddRun(counts, 2, 7, 5);

    GreyLevelCount result;
    EXPECT_TRUE(SGreyCount_GetGreyLevelCount(counts, 0, result));
    EXPECT_EQ(result[0], 1200);
    EXPECT_EQ(result[5], 7);
    EXPECT_FALSE(SGreyCount_GetGreyLevelCount(counts, 2, result));
    EXPECT_EQ(result, GreyLevelCount{});

    ASSERT_TRUE(SGreyCount_Save(counts, "image.len"));
    std::string expected = "1200 0 0 0 0 7 ";
    for (int i = 6; i < 256; ++i) expected += "0 ";
    expected += "\n0 1200 ";
    for (int i = 2; i < 256; ++i) expected += "0 ";
    std::ifstream file("image.len.greyLevelCount");
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), expected + "\n");
    EXPECT_FALSE(SGreyCount_Save(counts, "no/such/folder/image"));
    EXPECT_FALSE(SGreyCount_Save(nullptr, "image"));
}
