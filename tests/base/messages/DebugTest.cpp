#include "base/messages/Debug.h"

#include "base/messages/BDebug.h"
#include "base/messages/PBDebug.h"
#include "base/process/Processe.h"
#include "base/process/Utility.h"
#include "support/Files.h"
#include "support/Programs.h"
#include "support/SmallDisk.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <regex>
#include <sstream>

namespace fs = std::filesystem;

namespace {

// Takes the file away: it lies outside the test's own place.
std::string take(const fs::path& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    fs::remove(path);
    return text.str();
}

void expectMatch(const std::string& text, const char* pattern) {
    EXPECT_TRUE(std::regex_match(text, std::regex(pattern))) << text;
}

} // namespace

TEST(Debug, KnowsItsTopics) {
    for (const char* topic : {"SCAN", "tiff", "Tiff"}) EXPECT_TRUE(Debug_HoldsTopic(" scan , Tiff", topic));
    EXPECT_FALSE(Debug_HoldsTopic(" scan , Tiff", "scanner"));
    EXPECT_TRUE(Debug_HoldsTopic("x,all", "scan"));
    EXPECT_FALSE(Debug_HoldsTopic("", "scan"));
    EXPECT_FALSE(Debug_debug);
    EXPECT_FALSE(Debug_IsEnabled("scan"));
}

PROGRAM(WritesDebugOutput) {
    Debug_WriteString("a");
    Debug_WriteHex(10);
    Debug_WriteLongHex(65536);
    Debug_WriteCardLn(7, 3);
    BDebug_WriteInt(-1, 0);
    if (Processe_Fork() == 0) {
        Debug_WriteRealLn(1.5, 0, 2);
        Processe_Exit();
    }
    bool failed = false;
    std::printf("%d %d", Processe_Wait(failed), Debug_debuglevel);
    Debug_WriteBoolLn(true);
    Debug_StopLogging();
    BDebug_StopLogging();
}

TEST(Debug, EveryProcessWritesItsOwnFile) {
    Child child("WritesDebugOutput", {"DEBUG=12,x"});
    EXPECT_EQ(child.status(), 0) << child.errors();
    int forked = 0, level = 0;
    EXPECT_EQ(std::sscanf(child.output().c_str(), "%d %d", &forked, &level), 2);
    EXPECT_EQ(level, 12);
    const std::string name = "/tmp/debuglog.WritesDebugOutput.";
    expectMatch(take(name + std::to_string(child.pid())),
                R"(Starting logfile at  \[\d\d:\d\d:\d\d:\d{3}\] 
a000A00010000  7
TRUE
Stopp logging again at  \[.{12}\] 
)");
    expectMatch(take(name + std::to_string(forked)), R"(Starting logfile at  \[.{12}\] 
1.50
)");
    expectMatch(take(name + std::to_string(child.pid()) + ".B"), R"(Starting logfile at  \[.{12}\] 
-1Stop logging again at  \[.{12}\] 
)");
}

PROGRAM(FindsPlantedLinks) {
    for (const char* ending : {"", ".B"})
        fs::create_symlink(fs::absolute("precious"),
                           "/tmp/debuglog.FindsPlantedLinks." + std::to_string(getpid()) + ending);
    Debug_WriteStringLn("text");
    BDebug_WriteString("buffered");
    Debug_StopLogging();
    BDebug_StopLogging();
    std::fputs(" end", stderr);
}

TEST(Debug, DoesNotWriteBehindLinks) {
    if (!MountOwnTmp()) GTEST_SKIP() << "no disk can be mounted";
    WriteFile("precious", "data");
    Child child("FindsPlantedLinks");
    EXPECT_EQ(child.status(), 0);
    EXPECT_TRUE(child.errors().ends_with("buffered end")) << child.errors();
    EXPECT_EQ(ReadFile("precious"), "data");
}

PROGRAM(WritesToAStream) {
    Debug_WriteStringLn("text");
}

TEST(Debug, StreamsAreTopics) {
    EXPECT_EQ(Child("WritesToAStream", {"DEBUG=ALL"}).output(), "text\n");
    EXPECT_EQ(Child("WritesToAStream", {"DEBUG=stderr,x"}).errors(), "text\n");
}

PROGRAM(K5V) {
    const double start = PBDebug_StartCall();
    std::printf("%d", start > 0);
    PBDebug_EndCall("fast", "", start, 1000);
    PBDebug_EndCall("slow", "argument", start - 1500, 1000);
    PBDebug_WriteInt("number", 7);
    PBDebug_EndTrace(PBDebug_StartTrace("a tag"));
}

TEST(PBDebug, FindsSlowCallsWhereItIsSwitchedOn) {
    EXPECT_EQ(Child("K5V").output(), "0");
    EXPECT_EQ(PBDebug_StartTrace("x"), -1);
    Child child("K5V", {"QL_PRINTER_MORVICA_DEBUG=1"});
    EXPECT_EQ(child.output(), "1");
    EXPECT_EQ(child.status(), 0); // the trace has ended, too
    std::string log;
    for (const fs::directory_entry& entry : fs::directory_iterator(std::getenv("TMP")))
        if (entry.path().native().ends_with("-call-times.log")) log += take(entry);
    expectMatch(log, R"(\d\d-[A-Z][a-z][a-z]-\d{4} \d\d:\d\d:\d\d       1\.5 seconds  slow  argument
\d\d-[A-Z][a-z][a-z]-\d{4} \d\d:\d\d:\d\d  number: 7
)");
}
