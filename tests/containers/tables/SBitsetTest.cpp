#include "containers/tables/SBitset.h"
#include "containers/tables/LongSets.h"

#include <gtest/gtest.h>
#include <initializer_list>
#include <string>

namespace {

Owned<SBitset> set(std::size_t size, std::initializer_list<std::size_t> elements) {
    auto result = SBitset_Create(size);
    for (const std::size_t element : elements) SBitset_Include(result, element);
    return result;
}

std::string text(const SBitset* set) {
    std::string result;
    SBitset_ToString(set, result);
    return result;
}

} // namespace

TEST(SBitset, ConvertsToAndFromText) {
    EXPECT_EQ(text(set(70, {0, 1, 2, 3, 5, 7, 8, 62, 63, 64, 65, 69})), "0-3,5,7-8,62-65,69");
    EXPECT_EQ(text(set(64, {63})), "63");
    EXPECT_EQ(text(set(9, {})), "");
    const struct {
        const char* text;
        const char* result;
        std::size_t size;
    } cases[] = {{"3-5, 9", "3-5,9", 10}, {"2,,7", "2", 8}, {"5-3;4", "4", 6},
                 {"1-", "", 2},           {"abc", "", 1},   {"0-129", "0-129", 130},
                 {"268435456", "", 0},    {"", "", 0},      {"99999999999999999999", "", 0}};
    for (const auto& c : cases) {
        auto parsed = SBitset_FromString(c.text);
        EXPECT_EQ(text(parsed), c.result) << c.text;
        EXPECT_EQ(SBitset_NumberOfBits(parsed), c.size) << c.text;
    }
}

TEST(SBitset, ComplementsAndCombinesWithinItsSize) {
    auto all = SBitset_Create(33);
    SBitset_Not(all);
    EXPECT_EQ(SBitset_NumberOfSetBits(all), 33u);
    EXPECT_EQ(SBitset_HighestSetBit(all), 32u);
    SBitset_Not(all);
    EXPECT_TRUE(SBitset_IsEmpty(all));
    EXPECT_EQ(SBitset_LowestSetBit(all), npos);
    EXPECT_TRUE(SBitset_IsEqual(set(10, {1}), set(100, {1})));
    EXPECT_FALSE(SBitset_IsEqual(set(10, {1}), set(100, {1, 99})));
    auto a = set(10, {1, 2}), b = set(200, {2, 150});
    EXPECT_EQ(text(SBitset_Or(a, b)), "1-2,150");
    EXPECT_EQ(text(SBitset_And(a, b)), "2");
    EXPECT_EQ(text(SBitset_Difference(a, b)), "1");
    EXPECT_EQ(text(SBitset_Difference(b, a)), "150");
    EXPECT_EQ(SBitset_NumberOfBits(SBitset_And(a, b)), 200u);
}

TEST(SBitset, ReportsWhatIsOutOfRange) {
    EXPECT_FALSE(SBitset_Create(0));
    EXPECT_FALSE(SBitset_Create(268435457));
    EXPECT_EQ(SBitset_error, SBitsetError::IllegalSize);
    EXPECT_TRUE(SBitset_Create(268435456));
    auto small = set(3, {2});
    EXPECT_FALSE(SBitset_In(small, 3));
    EXPECT_EQ(SBitset_error, SBitsetError::OutOfRange);
    EXPECT_TRUE(SBitset_In(small, 2));
    EXPECT_EQ(SBitset_error, SBitsetError::None);
    EXPECT_FALSE(SBitset_Or(small, nullptr));
    EXPECT_EQ(SBitset_error, SBitsetError::NullSet);
}

TEST(LongSets, CombinesOnlySetsOfOneSize) {
    EXPECT_TRUE(LongSets_LSCreate(16384));
    EXPECT_FALSE(LongSets_LSCreate(16385));
    EXPECT_EQ(LongSets_lsError, LongSetsError::TooLarge);
    auto a = LongSets_LSCreate(100), b = LongSets_LSCreate(100), c = LongSets_LSCreate(100),
         d = LongSets_LSCreate(200);
    LongSets_LSSet(a, 10, 20);
    LongSets_LSSet(b, 20, 30);
    LongSets_LSIncl(d, 5);
    LongSets_LSUnion(a, b, d);
    EXPECT_FALSE(LongSets_done);
    EXPECT_EQ(LongSets_lsError, LongSetsError::DifferentSizes);
    EXPECT_TRUE(LongSets_LSIn(d, 5));
    LongSets_LSDifference(a, b, c);
    EXPECT_TRUE(LongSets_LSIn(c, 19) && !LongSets_LSIn(c, 20) && !LongSets_LSIn(c, 30));
    LongSets_LSSymDifference(a, b, c);
    EXPECT_TRUE(LongSets_LSIn(c, 10) && !LongSets_LSIn(c, 20) && LongSets_LSIn(c, 30));
    LongSets_LSReset(c, 30, 100);
    EXPECT_EQ(LongSets_lsError, LongSetsError::OutOfRange);
    auto letters = LongSets_CSCreate();
    LongSets_CSIncl(letters, '\xFF');
    EXPECT_TRUE(LongSets_CSIn(letters, '\xFF'));
}
