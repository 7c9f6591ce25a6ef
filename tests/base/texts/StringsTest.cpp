#include "base/texts/Strings.h"
#include "base/numbers/Integer.h"
#include "base/texts/Char.h"
#include "base/texts/StringOp.h"
#include "containers/numbers/Cardinal.h"

#include <gtest/gtest.h>

#include <cstdio>

namespace {

// The result of an operation that changes a text.
template <class... Arguments> std::string After(void (*operation)(TextOut, Arguments...), std::string text,
                                                std::type_identity_t<Arguments>... arguments) {
    operation(text, arguments...);
    return text;
}

// "first|rest" as an operation that takes a part off a text leaves them.
template <class... Arguments>
std::string Split(std::string_view (*operation)(std::string_view&, Arguments...), std::string_view text,
                  std::type_identity_t<Arguments>... arguments) {
    const std::string part(operation(text, arguments...));
    return part + "|" + std::string(text);
}

} // namespace

TEST(Strings, CompareSearchAndCut) {
    Text<2> full("ab");
    EXPECT_EQ(Strings_CompareStr("ab", "abc"), -1);
    EXPECT_EQ(Strings_CompareStr(full, std::string_view("ab\0x", 4)), 0);
    EXPECT_EQ(Strings_CompareStr("\xE4", "z"), 1);
    EXPECT_EQ(StringOp_CompareStrIgnoreCase("\xE4"
                                            "bC",
                                            "\xC4"
                                            "Bc"),
              0);
    EXPECT_EQ(StringOp_CompareStrIgnoreCase("abc", "AB"), 1);

    EXPECT_EQ(Strings_Pos("x", "abc"), npos);
    EXPECT_EQ(Strings_Pos("", "abc"), 0u);
    EXPECT_EQ(Strings_LastPos("", "abc"), 2u);
    EXPECT_EQ(Strings_LastPos("ab", "ababa"), 2u);
    EXPECT_EQ(Strings_LastPos("", ""), npos);
    EXPECT_EQ(StringOp_StringPos("abab", "ab", 1), 2u);
    EXPECT_EQ(StringOp_StringPos("abab", "ab", 9), npos);

    EXPECT_EQ(After(Strings_Delete, "abcdef", 2, 100), "ab");
    EXPECT_EQ(After(Strings_Delete, "abcdef", 6, 1), "abcdef");
    std::string text = "abcdef";
    Strings_Copy(text, 2, 3, text);
    EXPECT_EQ(text, "cde");
    Strings_Concat(text, text, text);
    EXPECT_EQ(text, "cdecde");

    Text<5> five("abc");
    Strings_Insert("xy", five, 1);
    EXPECT_EQ(five, "abc"); // no room for a NUL
    Text<6> six("abc");
    Strings_Insert("xy", six, 1);
    EXPECT_EQ(six, "axybc");
}

TEST(StringOp, ClassesAndCase) {
    std::string white, meta, letters;
    for (int i = 1; i < 256; ++i) {
        const char c = static_cast<char>(i);
        if (StringOp_IsWhiteOrLn(c)) white += c;
        if (StringOp_IsShellMetaChar(c)) meta += c;
        if (StringOp_IsAlpha(c)) letters += c;
        if (StringOp_Upper(c) != c) {
            EXPECT_EQ(StringOp_Lower(StringOp_Upper(c)), c) << i;
        }
    }
    EXPECT_EQ(white, "\b\n\f\r ");
    EXPECT_EQ(meta, "\t !\"#$&'()*;<>?[\\]`{|}~");
    EXPECT_EQ(letters.size(), 52u + 61u);
    EXPECT_FALSE(StringOp_IsAlpha('\xFF'));
    EXPECT_EQ(After(StringOp_UpShift, "a\xE4\xF7\xFF"), "A\xC4\xF7\xFF");
    EXPECT_EQ(After(StringOp_LowShift, "A\xC4\xD7"), "a\xE4\xD7");
}

TEST(StringOp, StripAndCenter) {
    EXPECT_EQ(After(StringOp_LStrip, " \n\ta "), "\ta ");
    EXPECT_EQ(After(StringOp_RStrip, " a\r\n"), " a");
    EXPECT_EQ(After(StringOp_LRStrip, "  "), "");
    EXPECT_EQ(After(StringOp_CenterStr, "abc", 8), "  abc");
    EXPECT_EQ(After(StringOp_CenterStr, "abc", 2), "abc");
}

TEST(StringOp, WordsTokensAndLines) {
    EXPECT_EQ(Split(StringOp_NextWord, " one two"), "one| two");
    EXPECT_EQ(Split(StringOp_NextWord, "one\ntwo three"), "one|\ntwo three");
    EXPECT_EQ(Split(StringOp_NextWord, "\"one two\"three"), "one two|three");
    EXPECT_EQ(Split(StringOp_NextWord, "\"open end"), "open end|");
    EXPECT_EQ(Split(StringOp_NextWord, "  "), "|");

    EXPECT_EQ(Split(StringOp_LastWord, "one two "), " two|one");
    EXPECT_EQ(Split(StringOp_LastWord, "one \"two three\""), "two three|one ");
    EXPECT_EQ(Split(StringOp_LastWord, "two three\""), "two three|");
    EXPECT_EQ(Split(StringOp_LastWord, "x"), "x|");

    EXPECT_EQ(Split(StringOp_NextToken, "a\\,b,c", ','), "a\\,b|c");
    EXPECT_EQ(Split(StringOp_NextToken, "a\\\\,b", ','), "a\\\\|b");
    EXPECT_EQ(Split(StringOp_NextToken, "abc", ','), "abc|");
    EXPECT_EQ(StringOp_NumTokens("a,b\\,c,", ','), 3u);
    EXPECT_EQ(StringOp_NumTokens("", ','), 1u);

    EXPECT_EQ(Split(StringOp_NextLine, "one\ntwo\n"), "one|two\n");
    EXPECT_EQ(Split(StringOp_NextLine, "\n\n"), "|\n");
}

TEST(StringOp, Replace) {
    EXPECT_EQ(After(StringOp_ReplaceAll, "aXaXa", "X", "XX"), "aXXaXXa");
    EXPECT_EQ(After(StringOp_ReplaceAll, "abab", "ab", ""), "");
    EXPECT_EQ(After(StringOp_ReplaceFirst, "aXaXa", "X", "-"), "a-aXa");
    Text<6> full("a.b.c");
    StringOp_ReplaceAll(full, ".", "::"); // the first replacement has no room, the second has
    EXPECT_EQ(full, "ab::c");

    EXPECT_EQ(After(StringOp_ReplaceStr, "File <name:3>.txt", "<name", "abcdef"), "File abc.txt");
    EXPECT_EQ(After(StringOp_ReplaceStr, "<num=4>", "<num", "7"), "0007");
    EXPECT_EQ(After(StringOp_ReplaceStr, "x%a%y", "%a", "1"), "x1y");
    EXPECT_EQ(After(StringOp_ReplaceStr, "<id!K>.", "<id", "K12"), "K1.");
    EXPECT_EQ(After(StringOp_ReplaceStr, "<id!K>.", "<id", "M12"), ".");
    EXPECT_EQ(After(StringOp_ReplaceStr, "<id!", "<id", "M"), "");

    EXPECT_EQ(After(StringOp_DeleteChars, "banana", "an"), "b");
    EXPECT_EQ(After(StringOp_ReplaceChar, "banana", 'a', 'o'), "bonono");
}

TEST(StringOp, Escape) {
    EXPECT_EQ(After(StringOp_EscapeShellMetaChars, "a b$\n"), "a\\ b\\$\n");
    EXPECT_EQ(After(StringOp_Unescape, "a\\\\b\\c\\"), "a\\bc\\");
    EXPECT_EQ(After(StringOp_Unescape, "\\"), "\\");
    EXPECT_EQ(StringOp_CharPos("a\\,b,", true, ',', 0), 4u);
    EXPECT_EQ(StringOp_CharPos("a\\,b,", false, ',', 0), 2u);
    EXPECT_EQ(StringOp_CharPos("a,", true, ',', 7), npos);
    EXPECT_FALSE(StringOp_BeginsWith("abc", ""));
    EXPECT_TRUE(StringOp_EndsWith("abc", "bc"));
}

TEST(StringOp, QuotedArgumentsReachACommandUnchanged) {
    std::string name;
    for (int i = 1; i < 256; ++i) name += static_cast<char>(i);
    std::FILE* output = popen(("printf %s " + ShellQuote(name + "'; echo no")).c_str(), "r");
    ASSERT_NE(output, nullptr);
    char bytes[400];
    const std::size_t length = std::fread(bytes, 1, sizeof bytes, output);
    EXPECT_EQ(pclose(output), 0);
    EXPECT_EQ(std::string(bytes, length), name + "'; echo no");
}

TEST(Cardinal, TextsInGroupsOfBits) {
    std::string text;
    const auto written = [&](auto operation, auto value, bool grouped) {
        operation(value, grouped, text);
        return text;
    };
    EXPECT_EQ(written(Cardinal_ToHexString, 258u, false), "0102");
    EXPECT_EQ(written(Cardinal_ToHexString, 258u, true), "00.00.01.02");
    EXPECT_EQ(written(Cardinal_ToHexString, 0u, false), "00");
    EXPECT_EQ(written(Cardinal_ToOctalString, 0xFFFFFFFFu, true), "03.77.77.77.77.77");
    EXPECT_EQ(written(Cardinal_ToBinaryString, 5u, false), "00000101");
    EXPECT_EQ(written(Integer_ToHexString, INT32_MIN, false), "-80000000");

    std::uint32_t value = 9;
    EXPECT_TRUE(Cardinal_FromOctalString("03.77.77.77.77.77", value));
    EXPECT_EQ(value, 0xFFFFFFFFu);
    EXPECT_TRUE(Cardinal_FromOctalString("123", value));
    EXPECT_EQ(value, 0123u);
    for (const char* bad : {"", "8", "1x", "04.00.00.00.00.00"})
        EXPECT_FALSE(Cardinal_FromOctalString(bad, value));
    std::int32_t number = 0;
    EXPECT_TRUE(Integer_FromOctalString("-17", number));
    EXPECT_EQ(number, -15);

    EXPECT_EQ(Cardinal_GCD(12, 18), 6u);
    EXPECT_EQ(Cardinal_LCM(100000, 150000), 300000u);
    EXPECT_EQ(Cardinal_LCM(0, 5), 0u);
}
