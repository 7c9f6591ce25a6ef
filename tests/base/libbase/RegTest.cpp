#include "std/base/libbase/Reg.h"
#include "base/messages/Messages.h"
#include "base/texts/SRegExpr.h"
#include "base/texts/SWilCard.h"

#include <gtest/gtest.h>

#include <regex.h>
#include <string>

namespace {

std::string List(const DynStrArray& array) {
    std::string text;
    for (const Owned<DynStr>& part : array) text.append(DSView(part)).append("|");
    return text;
}

std::string Words(std::string_view text, std::string_view separator = "") {
    DynStrArray words;
    const int count = DSShWords(*DSCreateStr(text), separator, words, true);
    EXPECT_EQ(count, static_cast<int>(words.size()));
    return List(words);
}

std::string Split(std::string_view text) {
    DynStrArray pieces;
    DSSplitPat(*DSCreateStr(text), "[,]", pieces);
    return List(pieces);
}

std::string Replaced(std::string_view text, std::string_view pattern, std::string_view replacement) {
    Owned<DynStr> string = DSCreateStr(text);
    const std::size_t count = DSSubstPat(*string, pattern, *DSCreateTmpStr(replacement), true, string);
    return std::string(DSView(string)) + "|" + std::to_string(count);
}

} // namespace

TEST(Reg, ReportsWhatFailed) {
    const Owned<RegPattern> pattern = RegComp("b(c)?(d)", regExtended);
    EXPECT_EQ(RegNSubs(*pattern), 3u);
    RegMatches matches;
    EXPECT_TRUE(RegExec(*pattern, "abbd", 1, 3, matches));
    EXPECT_EQ(matches[0].start, 1u); // from the offset on
    EXPECT_EQ(matches[1].start, npos);
    EXPECT_EQ(matches[2].end, 3u);
    EXPECT_FALSE(RegExec(*pattern, "x", 0, 1, matches));
    EXPECT_EQ(RegError(), regNone);
    EXPECT_FALSE(RegMatch(*pattern, "x"));
    EXPECT_EQ(RegError(), regFailed);
    EXPECT_EQ(RegErrno(), REG_NOMATCH);
    EXPECT_TRUE(RegMatchPat("^a.c$", "abc"));
    EXPECT_FALSE(RegMatchPat("(", "abc")); // not raised

    ErrorLevel level;
    EXPECT_FALSE(RegComp("(", regExtended));
    EXPECT_TRUE(level.Catch());
}

TEST(Reg, DynamicStrings) {
    EXPECT_EQ(Split("a,b,,c"), "a|b||c|");
    EXPECT_EQ(Split("a,"), "a||");
    EXPECT_EQ(Split("a"), "a|");
    EXPECT_EQ(Replaced("aXbXX", "X", "YX"), "aYXbYXYX|3");
    EXPECT_EQ(Replaced("aaa", "^a", "b"), "baa|1");
    EXPECT_EQ(Replaced("abc", "x*", "-"), "abc|0"); // nothing is no match
    DynStrArray parts;
    EXPECT_EQ(DSDistribPat(*DSCreateStr("ab"), "(a)(x)?(b)", parts), 2);
    EXPECT_EQ(List(parts), "ab|a|");
    EXPECT_EQ(Words("a \"b c\""), "a|b c|");
    EXPECT_EQ(Words(" a\\ b\t'x\\n' "), "|a b|x\\n|");
    EXPECT_EQ(Words("a;b';'c;", ";"), "a|b;c|");
    EXPECT_TRUE(DSFnMatchPat(*DSCreateStr("a.b.prp"), "*.prp", 0));
}

TEST(SRegExpr, NullMatchesNothingAndTheSharedOneAll) {
    EXPECT_FALSE(SRegExpr_Create(std::string(100000, '(')));
    Owned<SRegExpr> expression = SRegExpr_Create("\\.(tif|tiff)$");
    EXPECT_TRUE(SRegExpr_Match(expression, "a.tiff"));
    EXPECT_FALSE(SRegExpr_Match(expression, "a.tif.gz"));
    SRegExpr_Destroy(expression);
    EXPECT_FALSE(SRegExpr_Match(expression, ""));
    EXPECT_FALSE(SRegExpr_Create("["));
    expression = SRegExpr_MatchAll();
    EXPECT_TRUE(SRegExpr_Match(expression, ""));
}

TEST(SWilCard, TakesTheFirstCharacterThatFits) {
    const struct {
        std::string_view pattern, text;
        bool matches;
    } cases[] = {{"a*c", "abc", true}, {"a*c", "abcd", false},      {"", "x", true},
                 {"*", "", true},      {"*a", "aba", false},        {"a*", "abc", true},
                 {"ab", "abc", false}, {"*.prp", "a.b.prp", false}, {"a*", "a", true},
                 {"a", "", false}};
    for (const auto& [pattern, text, matches] : cases) {
        EXPECT_EQ(SWilCard_Match(pattern, text), matches) << pattern << " " << text;
    }
}
