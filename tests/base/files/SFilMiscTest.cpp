#include "base/files/SFilMisc.h"

#include "base/files/DirAcces.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

TEST(SFilMisc, KnowsSuffixes) {
    const struct {
        const char *name, *suffix;
    } cases[] = {{"a/b.c/d", ""}, {"a.tar.gz", ".gz"}, {".profile", ""}, {"d/.profile", ".profile"},
                 {"x.", "."},     {"x", ""},           {".", ""},        {"", ""}};
    for (const auto& [name, suffix] : cases) EXPECT_EQ(SFilMisc_SuffixOf(name), suffix) << name;

    Text<9> field("img.x.TIF");
    SFilMisc_StripExtension(field, "");
    SFilMisc_StripExtension(field, ".tiff");
    EXPECT_EQ(field, "img.x.TIF");
    EXPECT_FALSE(SFilMisc_HasRightSuffix(field, ".tif"));
    SFilMisc_StripExtension(field, ".tif");
    EXPECT_EQ(field, "img.x");
    SFilMisc_StripAnySuffix(field);
    EXPECT_EQ(field, "img");

    const struct {
        std::string name, extension, result;
    } required[] = {{"dir/Image.TIF", ".tif", "dir/Image.tif"},
                    {"Image", ".tif", "Image.tif"},
                    {std::string(260, 'a'), ".tif", std::string(250, 'a') + ".tif"}};
    for (const auto& [name, extension, result] : required) {
        std::string changed = name;
        SFilMisc_RequireExtension(changed, extension);
        EXPECT_EQ(changed, result);
    }
}

TEST(SFilMisc, TakesArgumentsOffALine) {
    std::string_view line = "  \"two words\" three \"four";
    EXPECT_EQ(SFilMisc_GetArg(line), "two words");
    EXPECT_EQ(line, " three \"four");
    EXPECT_EQ(SFilMisc_GetArg(line), "three");
    EXPECT_EQ(SFilMisc_GetArg(line), "four");
    EXPECT_EQ(SFilMisc_GetArg(line), "");

    std::string text = "a b$\\c";
    SFilMisc_EscapeShMetaChars(text);
    SFilMisc_UnescapeShMetaChars(text);
    EXPECT_EQ(text, "a b$\\c");
    SFilMisc_ReplaceShMetaChars(text, "__");
    EXPECT_EQ(text.find('$'), npos);
}

TEST(SFilMisc, ComparesAndPermits) {
    std::ofstream("a");
    std::ofstream("b");
    DirAcces_ChTime("a", 1000);
    DirAcces_ChTime("b", 1001);
    EXPECT_TRUE(SFilMisc_Newer("b", "a"));
    EXPECT_FALSE(SFilMisc_Newer("a", "b"));
    EXPECT_TRUE(SFilMisc_Newer("a", "none"));
    EXPECT_FALSE(SFilMisc_Newer("none", "a"));
    SFilMisc_ChMod("a", "664");
    EXPECT_EQ(fs::status("a").permissions(), fs::perms{0664});
    SFilMisc_ChMod("a", "9");
    EXPECT_EQ(fs::status("a").permissions(), fs::perms::none);
}

TEST(SFilMisc, MakesUniqueNames) {
    std::string first, second;
    SFilMisc_CreateTmpNameWD(first, ".tif");
    SFilMisc_CreateTmpNameWD(second, ".tif");
    EXPECT_NE(first, second);
    EXPECT_TRUE(first.ends_with("-testhost.tif")) << first;
    EXPECT_TRUE(SFilMisc_IsTmpName("dir/" + first));
    EXPECT_FALSE(SFilMisc_IsTmpName("T123456-1234-x"));
    EXPECT_TRUE(SFilMisc_IsOldTmpName("T123456"));
    EXPECT_FALSE(SFilMisc_IsOldTmpName("T12345x"));
    if (fork() == 0) { // a child has names of its own
        SFilMisc_CreateTmpNameWD(second, "");
        _exit(second.substr(0, 8) == first.substr(0, 8));
    }
    int status = 1;
    wait(&status);
    EXPECT_EQ(status, 0);

    SFilMisc_CreateTmpName(first, "");
    EXPECT_TRUE(first.starts_with(DirAcces_EnvVar("TMP") + "/T"));
    SFilMisc_CreateUnresolvedTmpName(first, "");
    EXPECT_TRUE(SFilMisc_IsUnresolvedTmpDir(first));
    EXPECT_TRUE(SFilMisc_IsTmpName(first));
    SFilMisc_CreateUniqueVarName(first, ".x");
    EXPECT_EQ(fs::path(first).parent_path(), DirAcces_EnvVar("VUDOVUR") + "/tmp");
    EXPECT_EQ(first.substr(first.size() - 17, 2), "-0"); // fourteen digits and the extension
    EXPECT_EQ(SFilMisc_IncludeYoltlibPath("/x"), DirAcces_EnvVar("YOLTLIB") + "/x");
}
