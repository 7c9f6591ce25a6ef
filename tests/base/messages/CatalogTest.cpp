#include "base/messages/Catalog.h"

#include "base/messages/Messages.h"
#include "base/messages/SLanguage.h"
#include "std/base/libbase/MsgFile.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <utility>
#include <vector>

namespace {

std::string Card16(std::size_t value) {
    return {static_cast<char>(value & 0xFF), static_cast<char>(value >> 8)};
}

// The bytes of one section; the count in its header can lie.
std::string Section(std::string name, const std::vector<std::pair<int, std::string>>& texts, int count = -1) {
    name.resize(16);
    std::string entries, block;
    for (const auto& [code, text] : texts) {
        entries += Card16(code) + Card16(block.size());
        block += text + '\0';
    }
    return name + Card16(count < 0 ? texts.size() : count) + Card16(block.size()) + entries + block;
}

void Write(const std::string& language, const std::string& name, const std::string& bytes) {
    const std::string directory = std::string(std::getenv("QL_CUSTOMER")) + "/" + language;
    std::filesystem::create_directory(directory);
    std::ofstream(directory + "/" + name + ".srf", std::ios::binary) << bytes;
}

std::string Get(const Catalogue* catalogue, std::string_view section, std::uint32_t code) {
    std::string text;
    Catalog_GetString(catalogue, section, code, text);
    return text;
}

} // namespace

TEST(Catalog, FindsTextsBySectionAndCode) {
    Write("eng", "mine",
          Section("Alpha", {{3, "three"}, {5, "five"}, {9, "nine"}}) +
              Section("SixteenLetters__", {{0, "zero"}, {65535, "last"}}) +
              Section("Beta", {{1, "unsorted"}}));
    Owned<Catalogue> catalogue = Catalog_OpenCatalogue("mine.srf");
    ASSERT_TRUE(catalogue);
    EXPECT_EQ(Get(catalogue, "Alpha", 5), "five");
    EXPECT_EQ(Get(catalogue, "SixteenLetters__ and more", 65535), "last");

    struct {
        const Catalogue* catalogue;
        const char* section;
        std::uint32_t code;
        int error;
    } const missing[] = {{nullptr, "Alpha", 3, catNoCatalogue},
                         {catalogue, "Aha", 3, catNoSection},
                         {catalogue, "Beta", 1, catNoSection}, // stands behind a greater name
                         {catalogue, "Alpha", 7, catNoCode},
                         {catalogue, "Alpha", 65536 + 5, catNoCode}, // codes have 32 bits
                         {catalogue, "SixteenLetters__", 4294967295, catNoCode}};
    for (const auto& [from, section, code, error] : missing) {
        EXPECT_EQ(Get(from, section, code), "???") << section << code;
        EXPECT_EQ(Catalog_catError, error) << section << code;
    }

    Catalog_StartSection(*catalogue, "Alpha");
    std::string all;
    std::string_view text;
    for (std::uint32_t code; Catalog_NextStringRef(code, text);)
        all.append(std::to_string(code)).append(text);
    EXPECT_EQ(all, "3three5five9nine");
    Catalog_StartSection(*catalogue, "Alpha");
    Catalog_CloseCatalogue(catalogue);
    std::uint32_t code;
    EXPECT_FALSE(Catalog_NextStringRef(code, text)); // its catalogue is gone
}

TEST(Catalog, DamagedFilesNeverCrashTheReader) {
    const std::string good = Section("Good", {{1, "one"}, {2, "two"}});

    std::string offsets = good;
    offsets[22] = '\xFF'; // the first text's place, far behind the block
    offsets.back() = '!'; // the last text has no NUL
    Write("eng", "offsets", offsets);
    Owned<Catalogue> catalogue = Catalog_OpenCatalogue("offsets.srf");
    EXPECT_EQ(Get(catalogue, "Good", 1), "???");
    EXPECT_EQ(Get(catalogue, "Good", 2), "two!");

    Write("eng", "many", good + Section("Many", {}, 15001) + Section("Next", {{1, "x"}}));
    catalogue = Catalog_OpenCatalogue("many.srf");
    EXPECT_EQ(Catalog_catError, catNone);
    EXPECT_EQ(Get(catalogue, "Good", 2), "two");
    EXPECT_EQ(Get(catalogue, "Next", 1), "???");

    // Every length of a file that ends too early.
    const std::string whole = good + Section("Next", {{1, "x"}});
    for (std::size_t size = 0; size < whole.size(); ++size) {
        Write("eng", "short", whole.substr(0, size));
        ErrorLevel level;
        catalogue = Catalog_OpenCatalogue("short.srf");
        ASSERT_TRUE(catalogue);
        EXPECT_EQ(Catalog_catError == catReadError, level.Catch()) << size;
        EXPECT_EQ(Get(catalogue, "Good", 2), size < good.size() ? "???" : "two") << size;
        EXPECT_EQ(Get(catalogue, "Next", 1), "???");
    }
}

TEST(Catalog, FallsBackToOtherLanguages) {
    Write("eng", "e", Section("S", {{1, "english"}}));
    Write("deu", "d", Section("S", {{1, "deutsch"}}));
    EXPECT_EQ(Get(Catalog_OpenForeignCatalogue("e.srf", "fra"), "S", 1), "english");
    EXPECT_EQ(Get(Catalog_OpenForeignCatalogue("d.srf", "eng"), "S", 1), "deutsch");
    ErrorLevel level;
    EXPECT_FALSE(Catalog_OpenForeignCatalogue("e.srf", "cat")); // Spanish, then German
    EXPECT_EQ(Catalog_catError, catFileNotFound);
    EXPECT_TRUE(level.Catch());
}

TEST(Messages, ReadsTextsOfOtherLanguages) {
    Write("eng", "mine", Section("S", {{1, "english"}, {2, "second"}}));
    Write("fra", "mine",
          Section("S", {{1, "fran\xE7"
                            "ais"}}));
    ErrorLevel level;
    Messages_UseMsgCat("mine");
    Messages_UseMsgCat("mine");
    Messages_GetMessage("S", 1);
    EXPECT_EQ(Messages_message, "english");

    std::string text;
    EXPECT_TRUE(Messages_GetForeignMsg("fra", "S", 1, text));
    EXPECT_EQ(text, "fran\xE7"
                    "ais");
    EXPECT_FALSE(Messages_GetForeignMsg("fra", "S", 2, text));
    EXPECT_TRUE(Messages_GetForeignMsg("eng", "S", 2, text));
    EXPECT_FALSE(Messages_GetForeignMsg("", "S", 1, text));
    EXPECT_EQ(text, "*** ERROR (S, 1) : message text not found ***");
    Messages_GetForeignMessage("fra", "Nobody", 7);
    EXPECT_TRUE(Messages_IsUndefMessage());

    std::string all;
    std::uint32_t code;
    Messages_StartSection("S");
    for (Messages_NextMessage(code); !Messages_message.empty(); Messages_NextMessage(code)) {
        all += Messages_message.str() + " ";
    }
    EXPECT_EQ(all, "english second ");

    setenv("LANGUAGE", "fr_FR", 1);
    Messages_ReloadAllMsgCats();
    Messages_GetMessage("S", 2);
    EXPECT_TRUE(Messages_IsUndefMessage());
}

TEST(SLanguage, FollowsTheEnvironment) {
    const struct {
        const char* language;
        const char* lang;
        const char* expected;
    } cases[] = {{"", "de_DE.UTF-8", "deu"}, {"", "C", "deu"},        {"", "POSIX", "eng"},
                 {"", "nl_NL", "nl_NL"},     {"", "", "other"},       {"it", "de_DE", "ita"},
                 {"German", "", "deu"},      {"English", "C", "eng"}, {"Canada", "", "Canada"}};
    for (const auto& [language, lang, expected] : cases) {
        setenv("LANGUAGE", language, 1);
        setenv("LANG", lang, 1);
        EXPECT_EQ(Catalog_GetLanguage("other"), expected) << language << lang;
    }
}

TEST(SLanguage, NamesAndLocales) {
    std::string name = " DEU ";
    Language language;
    EXPECT_TRUE(SLanguage_String3ToLanguage(name, language));
    EXPECT_EQ(language, Language::German);
    EXPECT_EQ(name, "deu");
    EXPECT_FALSE(SLanguage_StringToLanguage(name, language)); // that is the name of three letters
    EXPECT_EQ(language, Language::Unknown);
    SLanguage_LanguageToString(static_cast<Language>(9), name);
    EXPECT_EQ(name, "language-9");

    setenv("LANG", "de_DE.UTF-8", 1);
    SLanguage_LanguageToLocale(Language::German, name);
    EXPECT_EQ(name, "de_DE.utf8");
    unsetenv("LANG");
    SLanguage_LanguageToLocale(Language::Catalan, name);
    EXPECT_EQ(name, "ca_ES");

    std::string fallback = "cat";
    EXPECT_TRUE(SLanguage_GetFallback3(fallback, fallback));
    EXPECT_EQ(fallback, "spa");
    EXPECT_FALSE(SLanguage_GetFallback(Language::English, language));
}
