#include "std/base/libbase/FileUtils.h"

#include "base/Messages.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <sys/stat.h>

namespace fs = std::filesystem;

namespace {

std::string contentsOf(const fs::path& path) {
    std::ostringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}

} // namespace

TEST(FileUtils, AssertsDirectories) {
    umask(077);
    const std::string here = fs::current_path();
    EXPECT_TRUE(FuAssertDir(here + "/a//b/c", 0755));
    EXPECT_EQ(fs::status("a/b").permissions(), fs::perms{0755}); // whatever the umask says
    EXPECT_TRUE(FuAssertDir("a/d/", 0755));
    EXPECT_TRUE(FuAssertDir("a", 0755));
    EXPECT_TRUE(FuAssertDir("", 0755));
    EXPECT_FALSE(FuAssertDir("single", 0755));
    EXPECT_FALSE(FuAssertDir("/nothing-of-this-name", 0755));
    std::ofstream("file");
    EXPECT_FALSE(FuAssertDir("file", 0755));
    EXPECT_EQ(FuErrno(), ENOTDIR);
}

TEST(FileUtils, LooksUpAlongLists) {
    fs::create_directories("one");
    fs::create_directories("two");
    for (const char* file : {"one/x", "two/x", "two/y", "z"}) std::ofstream{file};
    setenv("LIST", "one::two", 1);
    const struct {
        const char *variable, *list, *name, *found;
    } cases[] = {{"LIST", "two", "x", "one/x"},  {"LIST", "", "z", "z"},  {"LIST", "", "y", "two/y"},
                 {"UNSET", "two", "x", "two/x"}, {"UNSET", "", "z", "z"}, {"LIST", "", "none", ""}};
    for (const auto& [variable, list, name, found] : cases) {
        std::string path = "old";
        EXPECT_EQ(FuLookup(variable, list, name, path), *found != '\0') << name;
        EXPECT_EQ(path, found);
    }
    Text<4> field;
    EXPECT_FALSE(FuLookup("LIST", "", "x", field)); // rather none than another one
    EXPECT_EQ(field, "");
}

TEST(FileUtils, CopiesFiles) {
    const std::string contents(100'000, 'x');
    std::ofstream("file") << contents;
    fs::permissions("file", fs::perms{0640});
    fs::create_symlink("file", "link");
    EXPECT_TRUE(FuCp("file", "copy"));
    EXPECT_EQ(contentsOf("copy"), contents);
    EXPECT_EQ(fs::status("copy").permissions(), fs::perms{0640});
    EXPECT_TRUE(FuCp("link", "copy"));
    EXPECT_EQ(fs::read_symlink("copy"), "file");
    EXPECT_FALSE(FuCp(".", "copy"));
    EXPECT_FALSE(FuCp("file", "file"));
    EXPECT_EQ(contentsOf("file"), contents);

    std::FILE* output = std::fopen("output", "w");
    EXPECT_TRUE(FuCat("file", output));
    EXPECT_TRUE(FuCat("file", output));
    std::fclose(output);
    EXPECT_EQ(contentsOf("output"), contents + contents);

    ErrorLevel level;
    EXPECT_FALSE(FuCat("missing", stdout));
    EXPECT_EQ(FuError(), FuCode::NotOpened);
    EXPECT_EQ(FuErrno(), ENOENT);
    output = std::fopen("/dev/full", "w");
    std::setbuf(output, nullptr);
    EXPECT_FALSE(FuCat("file", output));
    EXPECT_EQ(FuError(), FuCode::WriteFailed);
    std::fclose(output);
    EXPECT_FALSE(FuCat(".", stdout));
    EXPECT_EQ(FuError(), FuCode::ReadFailed);
}
