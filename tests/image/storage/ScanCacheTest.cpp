#include "image/storage/SISCache.h"

#include "base/files/DirAcces.h"
#include "support/Pixels.h"

#include <gtest/gtest.h>

namespace {

class ScanCache : public testing::Test {
protected:
    Owned<SISCache> Create(SImageAccess access) {
        DirAcces_PutEnvVar("SCANLEN", "32"); // is raised to 64
        auto cache = SISCache_Create(access, 1000, 2, 1);
        SISCache_DefineGetScanProc(cache, [this](int x, int y, int count, SScan& scan) {
            reads.emplace_back(x, count);
            std::copy_n(&lines[y][x], count, &scan.channels[0][0]);
            return true;
        });
        SISCache_DefinePutScanProc(cache, [this](int x, int y, int count, SScan& scan) {
            std::copy_n(&scan.channels[0][0], count, &lines[y][x]);
            return writable;
        });
        return cache;
    }

    std::uint8_t lines[2][1000] = {};
    std::vector<std::pair<int, int>> reads;
    bool writable = true;
};

TEST_F(ScanCache, WindowsLieAheadOfTheMovement) {
    lines[1][700] = 7;
    auto cache = Create(SImageAccess::Read);
    auto column = SScan_Create(1, 3, false);
    ASSERT_TRUE(SISCache_GetColumn(cache, 700, 0, 2, *column));
    EXPECT_EQ(PixelsOf(column), (Pixels{0, 7}));
    EXPECT_EQ(reads[0], std::pair(638, 64));
    for (int x = 699; x >= 0; --x) SISCache_GetColumn(cache, x, 0, 1, *column);
    EXPECT_LT(reads.size(), 16u);
    EXPECT_EQ(reads.back(), std::pair(0, 64));

    EXPECT_FALSE(SISCache_GetColumn(cache, 0, 0, 3, *column));
    EXPECT_EQ(column->length, 0u);
    EXPECT_FALSE(SISCache_PutColumn(cache, 0, 0, 1, *column));
}

TEST_F(ScanCache, AWindowThatIsWrittenAgainKeepsItsPixels) {
    auto cache = Create(SImageAccess::Write);
    for (const int x : {0, 1, 2, 999, 3}) SISCache_PutColumn(cache, x, 1, 1, *ScanOf({{x % 100 + 1}}));
    EXPECT_EQ(reads.size(), 1u);
    EXPECT_TRUE(SISCache_Flush(cache));
    EXPECT_EQ(Pixels(lines[1], lines[1] + 5), (Pixels{1, 2, 3, 4, 0}));
    EXPECT_EQ(lines[1][999], 100);

    writable = false;
    SISCache_PutColumn(cache, 0, 0, 1, *ScanOf({{1}}));
    EXPECT_FALSE(SISCache_Destroy(cache));
}

} // namespace
