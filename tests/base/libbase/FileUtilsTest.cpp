#include "std/base/libbase/FileUtils.h"

#include "base/messages/Messages.h"
#include "support/Files.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <sys/stat.h>

namespace fs = std::filesystem;

namespace {

std::string outputOf(const std::string& command) {
    std::string text(80, '\0');
    std::FILE* pipe = popen(command.c_str(), "r");
    text.resize(std::fread(text.data(), 1, text.size(), pipe));
    pclose(pipe);
    return text.substr(0, text.find_first_of(" \n"));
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
    EXPECT_EQ(ReadFile("copy"), contents);
    EXPECT_EQ(fs::status("copy").permissions(), fs::perms{0640});
    EXPECT_TRUE(FuCp("link", "copy"));
    EXPECT_EQ(fs::read_symlink("copy"), "file");
    EXPECT_FALSE(FuCp(".", "copy"));
    EXPECT_FALSE(FuCp("file", "file"));
    EXPECT_EQ(ReadFile("file"), contents);

    std::FILE* output = std::fopen("output", "w");
    EXPECT_TRUE(FuCat("file", output));
    EXPECT_TRUE(FuCat("file", output));
    std::fclose(output);
    EXPECT_EQ(ReadFile("output"), contents + contents);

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

TEST(FileUtils, SearchesLines) {
    std::ofstream("file") << "one 1\ntwo\n\nthree 33\nfour 4";
    std::string seen;
    const auto note = [&](std::string_view line, std::size_t number, const RegMatches& matches) {
        seen.append(std::to_string(number)).append("=");
        seen.append(line.substr(matches[1].start, matches[1].end - matches[1].start)).append(" ");
        return number < 3;
    };
    EXPECT_TRUE(FuGrepPat("file", " ([0-9]+)$", 0, 2, regExtended, regWholeLine, note));
    EXPECT_EQ(seen, "0=1 3=33 ");
    EXPECT_FALSE(FuGrepPat("file", "^five", 0, 0, regExtended, regWholeLine));

    std::FILE* stream = std::fopen("file", "r");
    const Owned<RegPattern> pattern = RegComp("^w", regExtended);
    EXPECT_TRUE(FuGrep(stream, *pattern, 1, 0, regWholeLine)); // from the second character on
    char next[9];
    EXPECT_STREQ(std::fgets(next, sizeof next, stream), "\n"); // the line behind the one that matched
    std::fclose(stream);

    ErrorLevel level;
    EXPECT_FALSE(FuGrepPat("file", "(", 0, 0, regExtended, regWholeLine));
    EXPECT_EQ(FuError(), FuCode::BadPattern);
    EXPECT_FALSE(FuGrepPat("missing", "x", 0, 0, regExtended, regWholeLine));
    EXPECT_EQ(FuError(), FuCode::Unreadable);
}

TEST(FileUtils, DigestsAreThoseOfTheTools) {
    std::string contents(1'000'003, '\0');
    for (std::size_t i = 0; i < contents.size(); ++i) contents[i] = static_cast<char>(i * i >> 3);
    std::ofstream("file", std::ios::binary) << contents;
    std::string digest;
    EXPECT_TRUE(FuMD5("file", digest));
    EXPECT_EQ(digest, outputOf("md5sum file"));
    EXPECT_TRUE(FuCRC32("file", digest));
    EXPECT_EQ(digest, outputOf("cksum file"));
    EXPECT_TRUE(FuSum("file", true, digest));
    EXPECT_EQ(digest, outputOf("sum -r file"));
    EXPECT_TRUE(FuSum("file", false, digest));
    EXPECT_EQ(digest, outputOf("sum -s file"));

    ErrorLevel level;
    EXPECT_FALSE(FuCRC32("missing", digest));
    EXPECT_EQ(digest, "");
    EXPECT_EQ(FuError(), FuCode::Unreadable);
    EXPECT_FALSE(FuCRC32(".", digest));
    EXPECT_EQ(FuError(), FuCode::ReadFailed);
}

TEST(FileUtils, ALinkIsNotCopiedOntoItsOwnFile) {
    WriteFile("file", "precious");
    std::filesystem::create_symlink("file", "link");
    EXPECT_FALSE(FuCp("link", "file"));
    EXPECT_EQ(ReadFile("file"), "precious");
}
