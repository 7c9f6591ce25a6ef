#include "base/texts/SCharEncod.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <string>

TEST(SCharEncod, RecodesWholeTextsOnly) {
    Owned<SCharEncod> toUtf8 = SCharEncod_Create("ISO-8859-1", "UTF-8");
    std::string text = "\xE4\xF6";
    EXPECT_TRUE(SCharEncod_RecodeString(toUtf8, text, text));
    EXPECT_EQ(text, "\xC3\xA4\xC3\xB6");
    Text<3> small;
    EXPECT_FALSE(SCharEncod_RecodeString(toUtf8, "\xE4\xF6", small));
    EXPECT_TRUE(small.empty());

    const Owned<DynStr> source = DSCreateStr("\xE4\xF6\xFC");
    Owned<DynStr> result = DSCreateStr("old");
    EXPECT_TRUE(SCharEncod_RecodeDynString(toUtf8, source, result));
    EXPECT_EQ(DSUsed(*result), 7u);
    EXPECT_EQ(DSView(result), "\xC3\xA4\xC3\xB6\xC3\xBC");

    Owned<SCharEncod> toAscii = SCharEncod_Create(SCharEncod_utf_8, SCharEncod_ascii);
    EXPECT_FALSE(SCharEncod_RecodeDynString(toAscii, result, result));
    EXPECT_EQ(DSUsed(*result), 1u);
    EXPECT_FALSE(SCharEncod_RecodeString(toAscii, "a\xC3", text)); // half a character
    EXPECT_TRUE(SCharEncod_RecodeString(toAscii, "abc", text));    // and it still works

    Owned<SCharEncod> from16 = SCharEncod_Create(SCharEncod_utf_16BE, SCharEncod_iso8859_1);
    EXPECT_TRUE(SCharEncod_RecodeString16(from16, std::string_view("\0a\0\xE4", 4), text));
    EXPECT_EQ(text, "a\xE4");
    EXPECT_FALSE(SCharEncod_Create("UTF-8", "no such set"));
    EXPECT_FALSE(SCharEncod_RecodeString(nullptr, "a", text));
}

TEST(SCharEncod, KnowsUtf8) {
    const struct {
        std::string_view text;
        bool valid, multiByte;
    } cases[] = {{"abc", true, false},
                 {"\xC3\xA4", true, true},
                 {"\xC3", false, true},
                 {"\x80", false, true},
                 {"\xF8\x88\x80\x80\x80", false, true},
                 {"\xE2\x82 ", false, true},
                 {"\xE2\x82\xAC.", true, true}};
    for (const auto& [text, valid, multiByte] : cases) {
        bool has = false;
        EXPECT_EQ(SCharEncod_IsUTF8Encoded(text, has), valid);
        EXPECT_EQ(has, multiByte);
    }
}

PROGRAM(RecodesToTheSystem) {
    for (const char* text : {"\xE4", "\xC3\xA4", "abc"}) {
        std::string result;
        const bool done = SCharEncod_RecodeToSysDefault("", text, result);
        std::printf("%d%s ", done, result.c_str());
    }
}

TEST(SCharEncod, FindsOutTheSourceSet) {
    Child utf8("RecodesToTheSystem", {"LC_ALL=C.UTF-8"});
    EXPECT_EQ(utf8.output(), "1\xC3\xA4 1\xC3\xA4 1abc ");
    Child ascii("RecodesToTheSystem", {"LC_ALL=C"});
    EXPECT_EQ(ascii.output(), "0 0 1abc ");
}
