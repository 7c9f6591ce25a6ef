#include "containers/print/BConv.h"

#include "containers/numbers/SMiscTyp.h"
#include "containers/print/BLongs.h"
#include "containers/print/BStrings.h"
#include "containers/print/TStorage.h"

#include <gtest/gtest.h>

#include <limits>

namespace {

template <class Write> std::string Written(Write write) {
    std::string text;
    EXPECT_TRUE(write(text));
    return text;
}

TEST(BConv, WritesNumbersAndPlacesThem) {
    const auto number = [](auto value, const BConvNumber& form) {
        return Written([&](TextOut text) { return BConv_NumToStr(text, value, form); });
    };
    EXPECT_EQ(number(255u, {.base = 16, .digitFirst = true}), "0FF");
    EXPECT_EQ(number(-7, {.precision = 4}), "-007");
    EXPECT_EQ(number(7, {.precision = 4, .plus = '+'}), "+007");
    EXPECT_EQ(number(INT32_MIN, {}), "-2147483648");
    EXPECT_EQ(number(42, {.width = 5}), "   42");
    EXPECT_EQ(number(42, {.width = -5}), "42   ");
    EXPECT_EQ(number(421, {.width = 1005}), " 421 ");
    EXPECT_EQ(number(42, {.width = 1005}), " 42  ");
    EXPECT_EQ(number(421, {.width = 2}), "421");
    EXPECT_EQ(Written([](TextOut text) { return BConv_BitsetToStr(text, 5, 0, 0); }), "IOI");
    EXPECT_EQ(Written([](TextOut text) { return BConv_BitsetToStr(text, 2, 4, 0); }), "OOIO");
    EXPECT_EQ(Written([](TextOut text) { return BLongs_LongToStr(text, INT64_MIN, {}); }),
              "-9223372036854775808");

    Text<4> narrow = "a";
    EXPECT_FALSE(BConv_IntToStr(narrow, 12345, 0));
    EXPECT_EQ(narrow, "a123");
    EXPECT_EQ(BConv_convError, BConvError::Cut);
}

TEST(BConv, WritesReals) {
    const struct {
        double value;
        std::int32_t digits;
        const char* text;
    } cases[] = {{1234.5, 2, "1234.50"},   {1500, -2, "1.50E+003"}, {0.5, -2, "5.00E-001"},
                 {1, -2, "1.00E-000"},     {0, 3, "0.000"},         {-0.25, 1, "-0.3"},
                 {9.999, -2, "1.00E+001"}, {0.001234, 4, "0.0012"}, {99.99, 0, "100"}};
    for (const auto& one : cases) {
        EXPECT_EQ(Written([&](TextOut text) { return BConv_RealToStr(text, one.value, one.digits, 0); }),
                  one.text);
    }
    const double infinity = std::numeric_limits<double>::infinity();
    EXPECT_EQ(Written([&](TextOut text) { return BConv_RealToStr(text, infinity, -2, 0); }), "1.80E+308");
    EXPECT_EQ(Written([](TextOut text) { return BConv_RealToStr(text, 1e300, 500, 0); }).size(), 802u);
}

TEST(BConv, ReadsNumbersUpToWhatIsNone) {
    const struct {
        std::string_view text;
        std::int32_t value;
        std::string_view rest;
        bool done;
        BConvError error = {};
    } cases[] = {{"  -12x", -12, "x", true},
                 {"-2147483648", INT32_MIN, "", true},
                 {"2147483648 ", INT32_MAX, " ", false, BConvError::Overflow},
                 {"x", 0, "x", false, BConvError::NothingToRead},
                 {" \t", 0, "", false, BConvError::NothingToRead},
                 {"-", 0, "", false, BConvError::Malformed}};
    for (const auto& one : cases) {
        std::string_view text = one.text;
        std::int32_t value = 99;
        EXPECT_EQ(BConv_StrToInt(text, value), one.done) << one.text;
        EXPECT_EQ(value, one.value) << one.text;
        EXPECT_EQ(text, one.rest);
        if (!one.done) EXPECT_EQ(BConv_convError, one.error) << one.text;
    }
    std::string_view text = "99999999999";
    std::uint32_t value = 0;
    EXPECT_FALSE(BConv_StrToCard(text, value));
    EXPECT_EQ(value, UINT32_MAX);
    text = "5000000000";
    std::uint64_t wide = 0;
    EXPECT_FALSE(BLongs_StrToLong(text, 10, false, wide));
    text = "ffG";
    EXPECT_TRUE(BConv_StrToWord(text, 16, value));
    EXPECT_EQ(value, 255u);
    text = "ff";
    EXPECT_FALSE(BConv_StrToNum(text, 16, true, value));
}

TEST(BConv, ReadsOtherValues) {
    for (const std::string_view word : {"true", "TRUE", "True,"}) {
        std::string_view text = word;
        bool value = false;
        EXPECT_TRUE(BConv_StrToBool(text, value) && value);
    }
    std::string_view text = "yes";
    bool flag = false;
    EXPECT_FALSE(BConv_StrToBool(text, flag));
    EXPECT_EQ(BConv_convError, BConvError::Malformed);

    std::uint32_t set = 0;
    text = " IOI.";
    EXPECT_TRUE(BConv_StrToBitset(text, set));
    EXPECT_EQ(set, 5u);
    const std::string tooLong(33, 'I');
    text = tooLong;
    EXPECT_FALSE(BConv_StrToBitset(text, set));
    EXPECT_EQ(text, "I");
    EXPECT_EQ(set, 5u);

    double real = 0;
    text = "-12.5e-1;";
    EXPECT_TRUE(BConv_StrToReal(text, real));
    EXPECT_EQ(real, -1.25);
    EXPECT_EQ(text, ";");
    text = "1e";
    EXPECT_FALSE(BConv_StrToReal(text, real));
    EXPECT_EQ(BConv_convError, BConvError::Malformed);
}

TEST(BConv, ReadsItems) {
    const struct {
        std::string_view text, item, rest;
    } cases[] = {
        {"'a b',x", "a b", "x"}, {" word next", "word", "next"}, {",x", "", "x"}, {"\"\" , y", "", " y"}};
    for (const auto& one : cases) {
        std::string_view text = one.text;
        std::string item = "old";
        EXPECT_TRUE(BConv_StrToItem(text, item)) << one.text;
        EXPECT_EQ(item, one.item);
        EXPECT_EQ(text, one.rest);
    }
    std::string_view text = "abcdef g";
    Text<8> item;
    EXPECT_TRUE(BConv_StrNToItem(text, 3, false, item));
    EXPECT_EQ(item, "abc");
    EXPECT_EQ(text, " g");
    EXPECT_EQ(BConv_convError, BConvError::Cut);
    text = "'open";
    EXPECT_FALSE(BConv_StrToItem(text, item));
    EXPECT_EQ(BConv_convError, BConvError::Malformed);
}

TEST(BStrings, MatchesTheEndsOfPatterns) {
    for (const auto& [pattern, text] :
         {std::pair{"a*z", "abz"}, {"a*z", "az"}, {"a*b*z", "axz"}, {"?b", "ab"}, {"*", ""}})
        EXPECT_TRUE(BStrings_Match(pattern, text)) << pattern << text;
    for (const auto& [pattern, text] : {std::pair{"a*z", "ab"}, {"a*a", "a"}, {"ab", "abc"}, {"?", ""}})
        EXPECT_FALSE(BStrings_Match(pattern, text)) << pattern << text;
}

TEST(BStrings, ChangesTexts) {
    Text<8> text = "abcdef";
    BStrings_Delete(text, 1, 2);
    EXPECT_EQ(text, "adef");
    BStrings_Delete(text, 1, 10);
    EXPECT_EQ(text, "a");
    BStrings_Concat(text, text, text);
    BStrings_Insert("XY", text, 1);
    EXPECT_EQ(text, "aXYa");
    BStrings_Insert("12345", text, 1); // doesn't fit
    EXPECT_EQ(text, "aXYa");
    BStrings_ToLower(text);
    EXPECT_EQ(text, "axya");
    EXPECT_EQ(BStrings_CmpString("abc", "abd"), BStringsOrder::Before);
    EXPECT_EQ(BStrings_CmpString("b", "a\xE4"), BStringsOrder::After);
}

TEST(TStorage, KeepsSizesAndAlignment) {
    double* block = nullptr;
    TStorage_ALLOCATE(block, 10);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(block) % 16, 0u);
    EXPECT_EQ(TStorage_MSize(block), 14u);
    *block = 2.5;
    TStorage_MRealloc(block, 60000);
    EXPECT_EQ(*block, 2.5);
    TStorage_DEALLOCATE(block);
    EXPECT_EQ(block, nullptr);
}

TEST(BLongs, DividesTowardsZeroAndWraps) {
    std::int64_t quotient = 0, remainder = 0;
    BLongs_LIDivMod(-7, 2, quotient, remainder);
    EXPECT_EQ(quotient, -3);
    EXPECT_EQ(remainder, -1);
    EXPECT_EQ(BLongs_LIDiv(INT64_MIN, -1), INT64_MIN);
    EXPECT_EQ(BLongs_LIAdd(INT64_MAX, 1), INT64_MIN);
    EXPECT_TRUE(BLongs_LCCmp(BMisc_LIToLC(-1), 1, LongRelation::Greater));
    EXPECT_EQ(BMisc_LCTrunc(0x1.8p63), 0xC000000000000000u);
    EXPECT_EQ(BMisc_LIBuild(0x10001, 2), 0x10002);
}

TEST(SMiscTyp, Shifts) {
    EXPECT_EQ(SMiscTyp_SL(1, 16), 0u);
    SMiscTypDW word = 1;
    SMiscTyp_SDWL(word, 31);
    EXPECT_EQ(word, 2147483648u);
    SMiscTyp_SDWR(word, 32);
    EXPECT_EQ(word, 0u);
    EXPECT_EQ(SMiscTyp_ADWB(1, 2, 3, 4), 0x01020304u);
    EXPECT_EQ(SMiscTyp_SWL(0x8001, 1), 2);
}

} // namespace
