#include "image/storage/SQIFinfo.h"

#include "image/storage/SQIF.h"
#include "support/Files.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <random>
#include <sstream>

namespace {
std::string Stored(SQIF* file, std::string_view name) {
    std::string bytes = "?";
    SQIFinfo_LoadBuffer(file, name, bytes);
    return bytes;
}

} // namespace

TEST(QIFInfo, ValuesAreKeptAsTexts) {
    auto file = SQIF_Create("a.qif", 1, 1, 1);
    SQIFinfo_SaveString(file, "text", "some text");
    SQIFinfo_SaveString(file, "empty", "");
    SQIFinfo_SaveBuffer(file, "no bytes", std::string());
    SQIFinfo_SaveInteger(file, "least", -2147483647 - 1);
    SQIFinfo_SaveReal(file, "half", 0.5);
    SQIFinfo_SaveReal(file, "small", -1.5e-7);
    EXPECT_EQ(Stored(file, "empty"), std::string(1, '\0'));
    EXPECT_EQ(Stored(file, "no bytes"), "  ");
    EXPECT_EQ(Stored(file, "least"), "-2147483648");
    EXPECT_EQ(Stored(file, "half"), " 5.000000000000E-001");
    EXPECT_EQ(Stored(file, "small"), "-1.500000000000E-007");

    std::string text = "old";
    Text<4> four;
    std::int32_t integer = 1;
    double real = 1;
    EXPECT_TRUE(SQIFinfo_LoadString(file, "text", four));
    EXPECT_EQ(four, "some");
    EXPECT_TRUE(SQIFinfo_LoadString(file, "empty", text));
    EXPECT_EQ(text, "");
    EXPECT_TRUE(SQIFinfo_LoadInteger(file, "least", integer));
    EXPECT_EQ(integer, -2147483647 - 1);
    EXPECT_TRUE(SQIFinfo_LoadReal(file, "small", real));
    EXPECT_EQ(real, -1.5e-7);
    EXPECT_FALSE(SQIFinfo_LoadInteger(file, "half", integer)); // a real number
    EXPECT_FALSE(SQIFinfo_LoadInteger(file, "text", integer));
    EXPECT_FALSE(SQIFinfo_LoadReal(file, "text", real));
    EXPECT_FALSE(SQIFinfo_LoadReal(file, "missing", real));
    SQIFinfo_RemoveId(file, "text");
    EXPECT_FALSE(SQIFinfo_LoadString(file, "text", text));
    SQIFinfo_SaveString(nullptr, "text", "x");
    SQIFinfo_RemoveId(nullptr, "text");
    EXPECT_FALSE(SQIFinfo_LoadString(nullptr, "text", text));
}

TEST(QIFInfo, Files) {
    auto file = SQIF_Create("a.qif", 1, 1, 1);
    const std::string source = "it's a/$(touch never) file";
    std::filesystem::create_directory("it's a");
    WriteFile(source, "one/two one/two\none\n");
    ASSERT_TRUE(SQIFinfo_SaveFileContent(file, "file", source));
    EXPECT_EQ(Stored(file, "file").substr(0, 2), "\x1f\x8b");
    EXPECT_TRUE(SQIFinfo_LoadFileContent(file, "file", source + " 2"));
    EXPECT_EQ(ReadFile(source + " 2"), ReadFile(source));

    const auto patched = [&](std::string_view pattern, std::string_view replacement) {
        if (!SQIFinfo_PatchFileContent(file, "file", pattern, replacement)) return std::string("failed");
        EXPECT_TRUE(SQIFinfo_LoadFileContent(file, "file", "patched"));
        return ReadFile("patched");
    };
    EXPECT_EQ(patched("one/t", "a/'b'"), "a/'b'wo a/'b'wo\none\n");
    EXPECT_EQ(patched("a\\/", "x"), "x'b'wo x'b'wo\none\n"); // escaped by the caller
    for (const char* bad : {"x\ne touch never", "x\\", "\\(", "one/w never\nd"}) {
        EXPECT_EQ(patched(bad, "y"), "failed") << bad;
    }
    EXPECT_EQ(patched("one", "y/w never"), "x'b'wo x'b'wo\ny/w never\n");
    EXPECT_FALSE(std::filesystem::exists("never"));

    // What can't be kept whole leaves the old content.
    std::mt19937 random(1);
    std::string noise;
    while (noise.size() < 30000) noise += static_cast<char>(random());
    WriteFile("large", noise);
    const std::string before = Stored(file, "file");
    EXPECT_FALSE(SQIFinfo_SaveFileContent(file, "file", "large"));
    EXPECT_FALSE(SQIFinfo_SaveFileContent(file, "file", "missing"));
    EXPECT_EQ(Stored(file, "file"), before);
    WriteFile("large", noise.substr(0, 29900));
    EXPECT_TRUE(SQIFinfo_SaveFileContent(file, "file", "large"));
    EXPECT_TRUE(SQIFinfo_LoadFileContent(file, "file", "restored"));
    EXPECT_TRUE(ReadFile("restored") == noise.substr(0, 29900));

    EXPECT_FALSE(SQIFinfo_LoadFileContent(file, "missing", "restored"));
    EXPECT_FALSE(SQIFinfo_LoadFileContent(file, "file", "no/such/directory"));
    SQIFinfo_SaveString(file, "damaged", "not packed");
    EXPECT_FALSE(SQIFinfo_LoadFileContent(file, "damaged", "restored"));
    EXPECT_TRUE(ReadFile("restored") == noise.substr(0, 29900));
    EXPECT_FALSE(SQIFinfo_PatchFileContent(file, "damaged", "a", "b"));
    EXPECT_EQ(Stored(file, "damaged"), "not packed");
    const std::filesystem::directory_iterator temporary(std::getenv("TMP"));
    EXPECT_EQ(std::distance(begin(temporary), end(temporary)), 0);
    file = nullptr;
    std::int32_t width = 0, height = 0, channels = 0;
    file = SQIF_Open("a.qif", width, height, channels, SQIFAccess::Read);
    ASSERT_TRUE(file);
    EXPECT_FALSE(SQIFinfo_SaveFileContent(file, "file", source));
}
