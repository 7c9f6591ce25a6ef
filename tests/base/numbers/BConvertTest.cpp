#include "base/numbers/BConvert.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <limits>
#include <random>

namespace {

std::string Real(std::int32_t width, std::int32_t digits, double value) {
    std::string text;
    EXPECT_TRUE(BConvert_RealToStr(text, width, digits, value));
    return text;
}

std::string Pretty(double value) {
    std::string text;
    EXPECT_TRUE(BConvert_PrettyRealToStr(text, value));
    return text;
}

// "value|rest", or "failed|rest".
template <class T> std::string Read(bool (*operation)(std::string_view&, T&), std::string_view text) {
    T value = 77;
    const bool done = operation(text, value);
    EXPECT_EQ(done, BConvert_done);
    if (!done) {
        EXPECT_EQ(value, T{77});
    }
    char number[40];
    std::snprintf(number, sizeof number, "%.17g", static_cast<double>(value));
    return (done ? std::string(number) : "failed") + "|" + std::string(text);
}

} // namespace

TEST(BConvert, WritesIntegers) {
    std::string text = "x=";
    EXPECT_TRUE(BConvert_IntToStr(text, -5, 4));
    EXPECT_TRUE(BConvert_IntToStr(text, std::numeric_limits<std::int32_t>::min(), 0));
    EXPECT_TRUE(BConvert_Int64ToStr(text, std::numeric_limits<std::int64_t>::min(), 0));
    EXPECT_TRUE(BConvert_Card64ToStr(text, std::numeric_limits<std::uint64_t>::max(), 21));
    EXPECT_EQ(text, "x=  -5-2147483648-9223372036854775808 18446744073709551615");

    Text<4> small;
    EXPECT_FALSE(BConvert_CardToStr(small, 123, 6));
    EXPECT_EQ(small, "   1");
    small.set("x");
    EXPECT_FALSE(BConvert_CardToStrInHex(small, 0xAB, 3)); // no room for a NUL
    EXPECT_EQ(small, "x");
    EXPECT_TRUE(BConvert_CardToStrInHex(small, 0xAB, 0));
    EXPECT_EQ(small, "xAB");
}

TEST(BConvert, ReadsIntegers) {
    EXPECT_EQ(Read(BConvert_StrToCard, "  4294967295 rest"), "4294967295| rest");
    EXPECT_EQ(Read(BConvert_StrToCard, "4294967296"), "failed|");
    EXPECT_EQ(Read(BConvert_StrToCard, "-1"), "failed|-1");
    EXPECT_EQ(Read(BConvert_StrToInt, "-2147483648x"), "-2147483648|x");
    EXPECT_EQ(Read(BConvert_StrToInt, "2147483648x"), "failed|x");
    EXPECT_EQ(Read(BConvert_StrToInt, "+5"), "failed|+5");
    EXPECT_EQ(Read(BConvert_StrToInt, " -x"), "failed|x");
    EXPECT_EQ(Read(BConvert_StrToInt, "   "), "failed|");
    EXPECT_EQ(Read(BConvert_StrToInt64, "-9223372036854775808"), "-9.2233720368547758e+18|");
    EXPECT_EQ(Read(BConvert_StrToCard64, "18446744073709551616"), "failed|");
}

TEST(BConvert, WritesReals) {
    EXPECT_EQ(Real(0, 2, 3.14159), "3.14");
    EXPECT_EQ(Real(8, 2, 3.14159), "    3.14");
    EXPECT_EQ(Real(0, 2, -0.125), "-0.13");
    EXPECT_EQ(Real(0, 2, 2.675), "2.67");
    EXPECT_EQ(Real(0, 2, 0), "0.00");
    EXPECT_EQ(Real(0, 0, 0.7), "1");
    EXPECT_EQ(Real(6, 0, -12.5), "   -13");
    EXPECT_EQ(Real(0, 3, 1e20), "100000000000000000000.000");
    EXPECT_EQ(Real(0, 0, 109725099405892.0), "109725099405890"); // 14 digits are the value's
    EXPECT_EQ(Real(0, 6, 123456789.123456), "123456789.123450");
    EXPECT_EQ(Real(10, -1, 123456.789), " 1.23E+005");
    EXPECT_EQ(Real(0, -1, -0.000123), "-1.2E-004");
    EXPECT_EQ(Real(0, -1, std::numeric_limits<double>::infinity()), " 1.8E+308");
    EXPECT_EQ(Real(0, 1, std::numeric_limits<double>::quiet_NaN()), "0.0");

    Text<6> small;
    EXPECT_TRUE(BConvert_RealToStr(small, 0, 8, 3.14159265));
    EXPECT_EQ(small, "3.1415");
    small.set("");
    EXPECT_FALSE(BConvert_RealToStr(small, 0, -1, 3.14159265));
}

TEST(BConvert, RealsAreAsPrintfWritesThem) {
    std::mt19937 random(1);
    for (int i = 0; i < 50000; ++i) {
        const double value = std::uniform_real_distribution<>(-100000, 100000)(random);
        const int digits = i % 7;
        char expected[64];
        std::snprintf(expected, sizeof expected, "%.*f", digits, value);
        ASSERT_EQ(Real(0, digits, value), expected);
    }
}

TEST(BConvert, WritesPrettyReals) {
    EXPECT_EQ(Pretty(0), "0");
    EXPECT_EQ(Pretty(1), "1");
    EXPECT_EQ(Pretty(-2.5), "-2.5");
    EXPECT_EQ(Pretty(0.1), "0.1");
    EXPECT_EQ(Pretty(1.0 / 3), "0.3333333333");
    EXPECT_EQ(Pretty(0.00001), "0.00001");
    EXPECT_EQ(Pretty(0.000015), "0.000015");
    EXPECT_EQ(Pretty(9.99999999999), "10");
    EXPECT_EQ(Pretty(12345.678), "12345.678");
    EXPECT_EQ(Pretty(99999.99999), "99999.99999");
    EXPECT_EQ(Pretty(100000), " 1.0000000000E+005");
    EXPECT_EQ(Pretty(-123456), "-1.2345600000E+005");
    EXPECT_EQ(Pretty(0.000001), " 1.0000000000E-006");
    BConvert_SetPrettyRealPrecision(1e-7);
    EXPECT_EQ(Pretty(1.0 / 3), "0.3333333");
    EXPECT_EQ(Pretty(12345.678), "12345.68");
}

TEST(BConvert, ReadsReals) {
    EXPECT_EQ(Read(BConvert_StrToReal, " -1.5e3x"), "-1500|x");
    EXPECT_EQ(Read(BConvert_StrToReal, ".5"), "0.5|");
    EXPECT_EQ(Read(BConvert_StrToReal, "."), "0|");
    EXPECT_EQ(Read(BConvert_StrToReal, "1e"), "1|");
    EXPECT_EQ(Read(BConvert_StrToReal, "+1.2.3"), "1.2|.3");
    EXPECT_EQ(Read(BConvert_StrToReal, "abc"), "failed|abc");
    EXPECT_EQ(Read(BConvert_StrToReal, " -"), "failed|");
    EXPECT_EQ(Read(BConvert_StrToReal, "1e99999999999"), "inf|");
    EXPECT_EQ(Read(BConvert_StrToReal, "0e99999999999"), "0|");
    EXPECT_EQ(Read(BConvert_StrToReal, "1e-99999999999"), "0|");
    const std::string thirds = "0." + std::string(400, '3');
    for (const auto& [text, expected] : {std::pair<std::string_view, double>(thirds, 1.0 / 3),
                                         {"2.2250738585072014E-308", std::numeric_limits<double>::min()}}) {
        std::string_view rest = text;
        double value = 0;
        EXPECT_TRUE(BConvert_StrToReal(rest, value));
        EXPECT_NEAR(value / expected, 1, 1e-14) << text;
    }
}
