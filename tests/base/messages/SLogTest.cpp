#include "base/messages/SLog.h"

#include "base/files/DirAcces.h"
#include "base/process/Processe.h"

#include <gtest/gtest.h>

#include <ctime>
#include <filesystem>
#include <fstream>
#include <regex>
#include <sstream>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

const char* const file = "test.log";

std::string contents() {
    std::ostringstream text;
    text << std::ifstream(file, std::ios::binary).rdbuf();
    return text.str();
}

void write(std::string_view text) {
    std::ofstream(file, std::ios::binary) << text;
}

std::string stampOf(std::time_t time) {
    char text[40];
    std::strftime(text, sizeof text, "%d.%m.%y %k:%M ", std::localtime(&time));
    return text;
}

} // namespace

TEST(SLog, WritesDatedAndMarkedLines) {
    Owned<SLog> log = SLog_UseFullpath(file);
    EXPECT_EQ(SLog_GetLastLinePos(log), -1);
    SLog_WriteRaw(log, "one");
    SLog_SetNextMarker(log, 2, 3);
    SLog_BufferedWriteRaw(log, "two");
    EXPECT_EQ(contents(), "one\n");
    SLog_SetNextMarker(log, 5, 1); // no marker
    SLog_WriteRaw(log, "three");
    EXPECT_EQ(contents(), "one\n<$#> two\nthree\n");
    EXPECT_EQ(SLog_GetLastLinePos(log), 13);
    EXPECT_EQ(fs::status(file).permissions(), fs::perms{0666});

    write("");
    SLog_WriteDT(log, "text");
    SLog_IncludeSeconds(log);
    SLog_SetNextMarker(log, 4, 9);
    SLog_WriteDT(log, "text");
    EXPECT_TRUE(std::regex_match(contents(), std::regex(R"((\d\d\.){2}\d\d [ \d]\d:\d\d text
<\.\.> (\d\d\.){2}\d\d [ \d]\d:\d\d:\d\d text
)"))) << contents();

    SLog_BufferedWriteRaw(log, "last");
    SLog_Destroy(log);
    EXPECT_TRUE(contents().ends_with("text\nlast\n"));
    SLog_WriteDT(log, "to the null log");
    EXPECT_FALSE(SLog_Search(log, "text"));
    EXPECT_EQ(SLog_GetFullpath("Server"), DirAcces_EnvVar("VUDOVUR") + "/Server.log");

    log = SLog_UseFullpath("no/such/place.log");
    SLog_WriteRaw(log, "lost"); // without a word
}

TEST(SLog, FollowsALinkOnlyWhereNobodyElseMayPlantOne) {
    fs::create_symlink("target", file);
    Owned<SLog> log = SLog_UseFullpath(file);
    SLog_WriteRaw(log, "one");
    SLog_RefuseLinks(log);
    SLog_WriteRaw(log, "two");
    EXPECT_EQ(contents(), "one\n");
}

TEST(SLog, PatchesALineInItsPlace) {
    Owned<SLog> log = SLog_UseFullpath(file);
    SLog_WriteRaw(log, "job 1: 10 %");
    SLog_WriteRaw(log, "job 2: 20 %");
    const double place = SLog_GetLastLinePos(log);
    SLog_WriteRaw(log, "job 2: 30 %");
    SLog_PatchupRaw(log, "job 2", "job 2: ok", place);
    SLog_PatchupRaw(log, "job 1", "job 1: one hundred", place); // found elsewhere
    EXPECT_EQ(contents(), "job 1: one \njob 2: ok  \njob 2: 30 %\n");
    SLog_PatchupRaw(log, "job 2", "done", -1); // the last one
    SLog_PatchupRaw(log, "job 3", "new", 1e6);
    EXPECT_EQ(contents(), "job 1: one \njob 2: ok  \ndone       \nnew\n");
    EXPECT_TRUE(SLog_Search(log, "one"));
    EXPECT_FALSE(SLog_Search(log, "job 3"));
}

TEST(SLog, KeepsItsNewestLines) {
    Owned<SLog> log = SLog_UseFullpath(file);
    SLog_TruncateByLines(log, 1);
    EXPECT_FALSE(fs::exists(file));
    write("1\n22\n333\n4444\n");
    SLog_TruncateByLines(log, 4);
    SLog_TruncateBySize(log, 14);
    EXPECT_EQ(contents(), "1\n22\n333\n4444\n");
    SLog_TruncateByLines(log, 3);
    EXPECT_EQ(contents(), "22\n333\n4444\n");
    SLog_TruncateBySize(log, 10); // the rest of a line goes too
    EXPECT_EQ(contents(), "333\n4444\n");
    SLog_TruncateByLines(log, 0);
    EXPECT_EQ(contents(), "");
    EXPECT_FALSE(fs::exists("test.log.tmp"));

    const std::time_t now = std::time(nullptr), day = 86400;
    const std::string old = "<@>> " + stampOf(now - 9 * day) + "old\n  of the old\n",
                      young = stampOf(now - 3 * day) + "young\n  of the young\n";
    write("first\n" + old + young);
    SLog_TruncateByDate(log, 10);
    EXPECT_EQ(contents(), "first\n" + old + young);
    fs::create_directory("test.log.tmp"); // nothing can be written there
    SLog_TruncateByDate(log, 2);
    EXPECT_EQ(contents(), "first\n" + old + young);
    fs::remove("test.log.tmp");
    SLog_TruncateByDate(log, 7);
    EXPECT_EQ(contents(), young);
    SLog_TruncateByDate(log, 2);
    EXPECT_FALSE(fs::exists(file));
}

TEST(SLog, CutsALogOfTwoGigabytes) {
    write("first\n");
    fs::resize_file(file, 2'000'000'000); // takes no room on the disk
    Owned<SLog> log = SLog_UseFullpath(file);
    SLog_WriteRaw(log, "");
    for (int i = 0; i < 3; ++i) SLog_WriteRaw(log, "line " + std::to_string(i));
    EXPECT_LE(fs::file_size(file), 2'097'152u + 30);
    EXPECT_TRUE(contents().ends_with("line 0\nline 1\nline 2\n"));
}

// Writers and a cutter side by side: the cutter takes only what was there before them.
TEST(SLog, SharedByProcesses) {
    constexpr int writers = 4, count = 200, old = 20000;
    std::string before;
    for (int i = 0; i < old; ++i) before += "old\n";
    write(before);
    for (int writer = 0; writer < writers; ++writer) {
        if (fork() != 0) continue;
        Owned<SLog> log = SLog_UseFullpath(file);
        for (int i = 0; i < count; ++i)
            SLog_WriteRaw(log, std::to_string(writer) + std::string(100, 'x') + std::to_string(i));
        _exit(0);
    }
    Owned<SLog> log = SLog_UseFullpath(file);
    for (int i = 1; i <= 40; ++i) SLog_TruncateByLines(log, old - 100 * i);
    int status = 0;
    while (wait(&status) > 0) EXPECT_EQ(status, 0);

    std::istringstream lines(contents());
    int next[writers] = {}, kept = 0;
    for (std::string line; std::getline(lines, line);) {
        if (line == "old") {
            ++kept;
            continue;
        }
        const int writer = line[0] - '0';
        ASSERT_EQ(line, std::to_string(writer) + std::string(100, 'x') + std::to_string(next[writer]++));
    }
    EXPECT_LE(kept, old - 4000);
    for (const int lines : next) EXPECT_EQ(lines, count);
}
