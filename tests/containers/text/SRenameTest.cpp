#include "containers/text/SRename.h"

#include "support/Files.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

namespace {

constexpr std::string_view example = "V2 [NAME1]<LAST=LETTER>1-20[DELIMITER]<\"_\">1-1[COUNTER]<0-999>3\n"
                                     "=> [1]^\"-\"[3]INC(1)\n"
                                     "EXAMPLE \"\"\n";

Owned<RenameScheme> load(std::string_view text) {
    std::ofstream("scheme.qrs", std::ios::binary) << text;
    return SRename_Load("scheme");
}

// Of a scheme given as its source and destination.
std::string renamed(const std::string& scheme, std::string_view name) {
    const auto loaded = load("V2 " + scheme + " EXAMPLE \"\"");
    std::string result;
    if (!loaded) return "not loaded: " + std::to_string(static_cast<int>(SRename_error));
    return SRename_Rename(loaded, name, result) ? result : "no match";
}

std::string written(const RenameScheme* scheme) {
    return SRename_Save("written.x", scheme) ? ReadFile("written.qrs")
                                             : "error " + std::to_string(static_cast<int>(SRename_error));
}

} // namespace

TEST(SRename, LoadsRenamesAndSavesTheSame) {
    const auto scheme = load(example);
    ASSERT_TRUE(scheme);
    std::string result;
    EXPECT_TRUE(SRename_Rename(scheme, "ab_007", result));
    EXPECT_EQ(result, "AB-008");
    EXPECT_EQ(written(scheme), example);
    EXPECT_EQ(SRename_VariableIntValue(scheme, SegmentKeyword::Counter), 7);
    SRename_GetContentKeyReplaced(scheme, SegmentKeyword::Counter, "N", result);
    EXPECT_EQ(result, "ab_N");
    EXPECT_TRUE(SRename_Rename(scheme, "", result));
    EXPECT_EQ(result, "");
    EXPECT_FALSE(SRename_Rename(scheme, "ab_07", result));
    EXPECT_FALSE(SRename_Rename(nullptr, "ab_007", result));
    EXPECT_EQ(SRename_error, SRenameError::Scheme);
}

TEST(SRename, WritesBackEveryKindOfPart) {
    const std::string_view all =
        "V2 'a\"b'\"c\\\\'\"[CHARS]<FIRST=NODIGIT,LAST=ALPHANUMERIC,EXCLUDE=\"._\">1-5[DELIMITER]<\"\">0-1"
        "[LETTERS]1-1[DIGITS]<EVEN>2,4[VARIANT]<\"AB\"|\"XYZ\">2-3[NUM1]<5-10,ODD>1-2[NUM2]1-1[COUNTER]1-1"
        "[NAME2]1-3\n"
        "=> \"x\"[3]v |<5>|4<|3(0)|>10( "
        ")(()->())(\"*\")->(\"'\")('\"')->(\"\")(\"ab\\\"\\\\\")->(-)(\xE4)->(\\)"
        "[8]^INC(3)DEC(4294967295)FORMULA(\"VALUE*NUM1 + COUNTER\")\n"
        "EXAMPLE \"a\\\\|b\"\n";
    const auto scheme = load(all);
    ASSERT_TRUE(scheme) << static_cast<int>(SRename_error);
    EXPECT_EQ(written(scheme), all);
    EXPECT_EQ(scheme->example, "a\\|b");
    const auto& operations = std::next(scheme->destinations.begin())->operations;
    ASSERT_EQ(operations.size(), 9u);
    EXPECT_EQ(operations[3], RenameOperation(RenameFill{RenameSide::Right, 10, ' '}));
    EXPECT_EQ(operations[4], RenameOperation(RenameReplace{"(", ")"}));
    EXPECT_EQ(operations[7], RenameOperation(RenameReplace{"ab\"\\", "-"}));

    const auto old = load("V1 [DIGITS]<,0-9> => [1]INC EXAMPLE 'single \\| backslash'");
    ASSERT_TRUE(old);
    EXPECT_EQ(written(old), "V2 [DIGITS]<0-9>1-1\n=> [1]INC(1)\nEXAMPLE \"single \\\\| backslash\"\n");
}

TEST(SRename, MatchesAndBuilds) {
    const std::string delimited = "'A'[CHARS]1-10[DELIMITER]<'_'>1-1[DIGITS]1-4 => '('[2]'|'[3]'|'[4]')'";
    const std::string number = "[DIGITS]<0-9999>1-10 => [1]";
    const struct {
        std::string scheme;
        const char *name, *result;
    } cases[] = {
        {delimited, "AB_12", "(B|_|12)"},
        {delimited, "AB12", "(B12||)"},
        {"[DIGITS]=>[1]", "12", "no match"},
        {"[VARIANT]<'ab'|'abc'>[CHARS]1-9 => [2]", "abcd", "d"},
        {"[DIGITS]<EVEN>1-9 => [1]'!'", "123", "no match"},
        {"[DIGITS]1-10 => [1]'!'", "1234567890", "no match"},
        {"[DIGITS]<0-99999999>1-10 => [1]'!'", "1234567890", "1234567890!"},
        {"[CHARS]<FIRST=LETTER,EXCLUDE='x'>1-9 => [1]'!'", "ax", "no match"},
        {number + "INC(1)", "0099", "0100"},
        {"[DIGITS]<0-9> => [1]INC(1)", "9", "0"},
        {"[DIGITS]<0-9> => [1]DEC(11)", "0", "9"},
        {"[DIGITS]<0-2147483647> => [1]INC(4294967295)", "5", "4"},
        {"[DIGITS]2 => [1]INC(1)", "07", "07"}, // without a range there is no next one
        {number + "FORMULA('VALUE * 2 + MIN(1, 5)')", "0010", "21"},
        {number + "FORMULA('VALUE DIV 0')", "0010", "no match"},
        {"[NUM1]1-3'x'[NUM2]1-3 => [1]FORMULA('NUM1 * NUM2')", "12x3", "36"},
        {"[CHARS]1-9 => [1]('a')->('ab')('b')->('c')", "aaab", "abababc"},
        {"[CHARS]1-9 => [1]^(a)->(b)<|6(.)>|7|<3", "xa", ".XB"},
        {"[CHARS]1-9 => [1]|>200(z)|<2", "x", "zz"},
    };
    for (const auto& wanted : cases)
        EXPECT_EQ(renamed(wanted.scheme, wanted.name), wanted.result) << wanted.scheme;
    // Nearly as many ways as there are to cut the name, and none fits.
    std::string many;
    for (int i = 0; i < 30; ++i) many += "[CHARS]1-100";
    EXPECT_EQ(renamed(many + "'!' => 'x'", std::string(250, 'a')), "no match");
}

TEST(SRename, RefusesDamagedFiles) {
    using enum SRenameError;
    const std::pair<std::string, SRenameError> cases[] = {
        {"V2 [CHARS]", Syntax},
        {"V2 [CHARS] EXAMPLE \"\" x", None},
        {"'V2' [CHARS] EXAMPLE \"\"", None},
        {"V3 [CHARS] EXAMPLE \"\"", Version},
        {"v2 [CHARS] EXAMPLE \"\"", Version},
        {"V2 [CHAR] EXAMPLE \"\"", Syntax},
        {"V2 [DIGITS]<> EXAMPLE \"\"", Syntax},
        {"V2 [DIGITS]<EVEN ODD> EXAMPLE \"\"", Syntax},
        {"V2 [DIGITS]<EVEN,> EXAMPLE \"\"", Syntax},
        {"V2 'a' => [1] EXAMPLE \"\"", Syntax},
        {"V2 [CHARS] => [2] EXAMPLE \"\"", Syntax},
        {"V2 [CHARS] => [1]x EXAMPLE \"\"", Syntax},
        {"V2 [CHARS] => [1]<|3('ab') EXAMPLE \"\"", Syntax},
        {"V2 [NUM1] => [1]FORMULA('NUM2') EXAMPLE \"\"", Syntax},
        {"V2 [CHARS] EXAMPLE \"", Symbol},
        {"V2 '" + std::string(200, 'a') + "' EXAMPLE \"\"", Symbol},
    };
    for (const auto& [text, error] : cases) {
        EXPECT_FALSE(load(text)) << text;
        EXPECT_EQ(SRename_error, error) << text;
    }
    EXPECT_FALSE(SRename_Load("missing"));
    EXPECT_EQ(SRename_error, CantRead);
    EXPECT_TRUE(load("V2 => EXAMPLE \"\""));
}

TEST(SRename, KeepsTheOldFileWhenTheNewOneCanNotBeWritten) {
    auto scheme = load(example);
    EXPECT_TRUE(SRename_Save("kept", scheme));
    SRename_InsertSrcSeg(*scheme, 1, {true, "both \" and '"});
    for (const char* name : {"kept", "new"}) {
        EXPECT_FALSE(SRename_Save(name, scheme));
        EXPECT_EQ(SRename_error, SRenameError::Quotes);
    }
    EXPECT_EQ(ReadFile("kept.qrs"), example);
    EXPECT_FALSE(std::filesystem::exists("new.qrs"));
    EXPECT_FALSE(SRename_Save("nowhere/new", load(example)));
    EXPECT_EQ(SRename_error, SRenameError::CantWrite);
}

TEST(SRename, ChecksFormulasAgainstTheScheme) {
    const auto scheme = load("V2 [NUM1] EXAMPLE \"\"");
    std::string message;
    EXPECT_TRUE(SRename_CheckFormula("NUM1 + VALUE", *scheme, message));
    EXPECT_FALSE(SRename_CheckFormula("NUM2", *scheme, message));
    EXPECT_EQ(message, "The formula uses NUM2, but the name has no part number 2.");
    EXPECT_FALSE(SRename_CheckFormula("1 +", *scheme, message));
    EXPECT_EQ(message, "This is not expected here. (#3)");
}

TEST(SRename, EditsSchemes) {
    RenameSource source;
    SRenamOp_SetRange(source, 5, 2);
    EXPECT_EQ(source.shortest, 2u);
    for (const std::uint32_t length : {4u, 2u, 4u, 3u}) SRenamOp_AddFixedLength(source, length);
    EXPECT_EQ(source.lengths, (std::vector<std::uint32_t>{2, 3, 4}));
    SRenamOp_SetKeyword(source, SegmentKeyword::Digits);
    SRenamOp_SetNumRange(source, 20, 10);
    SRenamOp_SetKeyword(source, SegmentKeyword::Num1);
    EXPECT_EQ(source.smallest, 10u);
    SRenamOp_SetKeyword(source, SegmentKeyword::Chars);
    SRenamOp_SetKeyword(source, SegmentKeyword::Digits);
    EXPECT_EQ(source.largest, RenameSource::noLimit);

    RenameSource variant;
    SRenamOp_SetKeyword(variant, SegmentKeyword::Variant);
    for (const char* text : {"AB", "XYZ", "AB", "A"}) SRenamOp_AddVariant(variant, text);
    SRenamOp_RemoveVariant(variant, "A");
    EXPECT_EQ(variant.variants.size(), 2u);
    EXPECT_EQ(variant.shortest, 2u);
    EXPECT_EQ(variant.longest, 3u);

    auto scheme = load("V2 [CHARS][LETTERS] => '1'[1]'3'[2] EXAMPLE \"\"");
    const auto order = [&] {
        std::string text;
        for (const RenameDestination& part : scheme->destinations) text += part.source ? "s" : part.content;
        return text;
    };
    EXPECT_TRUE(SRename_MoveDstSeg(*scheme, SRename_GetDstSegWithIndex(*scheme, 3), 1));
    EXPECT_EQ(order(), "31ss");
    EXPECT_TRUE(SRename_MoveDstSeg(*scheme, SRename_GetDstSegWithIndex(*scheme, 2), 2));
    EXPECT_EQ(order(), "13ss");
    EXPECT_FALSE(SRename_MoveDstSeg(*scheme, SRename_GetDstSegWithIndex(*scheme, 2), 9));
    SRename_DestroySeg(*scheme, SRename_GetSrcSegWithIndex(*scheme, 1));
    EXPECT_EQ(order(), "13s");
    EXPECT_EQ(scheme->destinations.back().source, &scheme->sources.front());
}
