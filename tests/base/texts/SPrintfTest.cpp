#include "base/texts/SPrintf.h"

#include <gtest/gtest.h>

#include <chrono>
#include <ctime>
#include <regex>

TEST(SPrintf, FillsEachKindOfPlaceholder) {
    const struct {
        std::string_view pattern;
        SPrintfValue value;
        std::string_view expected;
    } cases[] = {
        {"%05d", 42, "00042"},
        {"%05d", -42, "00-42"},
        {"%-5d", 42, "   42"}, // numbers always stand right
        {"%-5s|", "ab", "ab   |"},
        {"%5s", "ab", "   ab"},
        {"%8!s", "abcdefghijk", "abcdefg>"},
        {"%8$s", "abcdefghijk", "<efghijk"},
        {"%3$s", "abcdef", "def"},
        {"%.2f", 3.14159, "3.14"},
        {"%f", 1.5, "1.500000"},
        {"%7.1f", -2.26, "   -2.3"},
        {"100%% of %d, %d", 7u, "100% of 7, %d"},
        {"%s%5%c", 'x', "%s%5x"},
        {"%d", ~std::uint64_t{0}, "18446744073709551615"},
        {"100 %", 1, "100 %"},
        {"%9999999999d", 1, "1"},
    };
    for (const auto& [pattern, value, expected] : cases) {
        EXPECT_EQ(SPrintf_Fill(pattern, {&value, 1}), expected) << pattern;
    }
}

TEST(SPrintf, ReadsInsertedTextsOnlyInTheSingleOperations) {
    EXPECT_EQ(SPrintf_Format("cp %s %s: %d%%", "50%sepia%%.tif", std::string("b%d"), 7),
              "cp 50%sepia%%.tif b%d: 7%");

    std::string text = "%s-%s-%d.pid";
    SPrintf_String(text, "server");
    SPrintf_String(text, "%s");
    SPrintf_String(text, "host");
    SPrintf_Int(text, -3);
    SPrintf_Int(text, 4); // none is left
    EXPECT_EQ(text, "server-host--3.pid");
    text = "%s";
    SPrintf_EscapedPath(text, "a b");
    EXPECT_EQ(text, "a\\ b");
}

TEST(SPrintf, InsertsWhatHasRoom) {
    Text<20> text("0123456789%s01234");
    SPrintf_String(text, "abcdefghij");
    EXPECT_EQ(text, "0123456789ghij01234");
    text.set("01234567%s");
    SPrintf_String(text, "abcdefghijklmnopqrst");
    EXPECT_EQ(text, "01234567<klmnopqrst");
    text.set("0123456789012345%d");
    SPrintf_Card(text, 1234);
    EXPECT_EQ(text, "0123456789012345"); // a number is never cut
}

TEST(SPrintf, InsertsTheDateAndTime) {
    // std::time can be some milliseconds behind the clock that is inserted.
    const auto now = [] { return std::chrono::system_clock::to_time_t(std::chrono::system_clock::now()); };
    std::string text;
    std::time_t when;
    do {
        when = now();
        text = "%s %s %s %s %s";
        SPrintf_Date(text);
        SPrintf_ISODate(text);
        SPrintf_Time(text);
        SPrintf_FlexiTime(text, ".", 1);
        SPrintf_FlexiTime(text, ":", 4);
    } while (now() != when); // all of them within one second
    char expected[80];
    std::strftime(expected, sizeof expected, "%d.%m.%Y %Y-%m-%d %H:%M %H %H:%M:%S:", std::localtime(&when));
    EXPECT_TRUE(std::regex_match(text, std::regex(expected + std::string("\\d{3}")))) << text;
}
