#include "base/process/Backtrac.h"

#include "base/files/DirAcces.h"
#include "base/process/Version.h"
#include "base/texts/SPrintf.h"
#include "support/Files.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

namespace fs = std::filesystem;

// Exported, so that the report can name it.
extern "C" [[gnu::noinline]] void FunctionThatCrashes() {
    raise(SIGSEGV);
    asm volatile(""); // keeps the call from being the function's last step, which would take it off the stack
}

PROGRAM(CrashesWithReport) {
    Backtrac_Backtrace("", false);
    Backtrac_AddMoreInt("job", 42);
    Backtrac_AddMoreInt("job", 43);
    FunctionThatCrashes();
}

TEST(Backtrac, ReportsACrash) {
    Child child("CrashesWithReport", {"SETTING=%s value"});
    EXPECT_EQ(child.status(), 2);
    const std::string name = SPrintf_Format("testhost-CrashesWithReport-%06d_", child.pid()) + "2.bt";
    const std::string report = ReadFile(DirAcces_EnvVar("VUDOVUR") + "/backtraces/" + name);
    for (const char* part : {"***virtual hostname is testhost\n***process is no child\n", "batch\n",
                             "***program got signal: SIGSEGV\n", "FunctionThatCrashes", "    job = 43\n",
                             "***End of backtrace\n\n***environment looks as follows:\n",
                             "SETTING = %s value\n", "***End of environment\n"}) {
        EXPECT_NE(report.find(part), npos) << part << "\nis missing in\n" << report;
    }
    EXPECT_EQ(report.find("job = 42"), npos);
    EXPECT_NE(child.errors().find("FunctionThatCrashes"), npos);
}

PROGRAM(FindsALink) {
    const fs::path directory = DirAcces_EnvVar("VUDOVUR") + "/backtraces";
    const fs::path report = directory / SPrintf_Format("testhost-FindsALink-%06d_1.bt", getpid());
    fs::create_directory(directory);
    fs::create_symlink(fs::absolute("precious"), report);
    fs::create_symlink(report, "report");
    Backtrac_Backtrace("", false);
}

TEST(Backtrac, FollowsNoLinkThatSomebodyHasLaid) {
    std::ofstream("precious") << "mine";
    EXPECT_EQ(Child("FindsALink").status(), 0);
    EXPECT_EQ(ReadFile("precious"), "mine");
    EXPECT_EQ(fs::status("report").permissions(), fs::perms(0600));
}

PROGRAM(CrashesWithoutDataDirectory) {
    fs::remove_all(std::getenv("VUDOVUR"));
    FunctionThatCrashes();
}

TEST(Backtrac, ReportsWithoutADataDirectory) {
    const std::string data = fs::current_path() / "data";
    fs::create_directory(data);
    Child child("CrashesWithoutDataDirectory", {"VUDOVUR=" + data});
    EXPECT_EQ(child.status(), 2);
    EXPECT_NE(child.errors().find("FunctionThatCrashes"), npos);
    EXPECT_NE(child.errors().find("!!! creation of backtracefile " + data), npos);
    EXPECT_FALSE(fs::exists(data));
}

TEST(Version, ReadsItsStamps) {
    EXPECT_NE(Version_GetVersionString().find("(Snapshot)"), npos) << Version_GetVersionString();
    EXPECT_EQ(Version_GetVersionInfo().program, "TarvBoxServer");
    EXPECT_GE(Version_GetVersionInfo().build.year, 2024u);
    EXPECT_FALSE(Version_GetVersionInfo().buildDirectory.empty());

    Version_ReadStamps("$Release: prog \"Release-1-2\" Mar Fri 1 3 2019 8 9 10 x86_64 host:/build/dir$",
                       "$Build: Mar Mon 25 03 2019 10 53 01$");
    EXPECT_EQ(Version_GetVersionString(), "Mon, 25-Mar-19 / 10:53 / (Release-1-2)");
    EXPECT_EQ(Version_QueryVersion(), VersionKind::Release);
    const VersionInfo& version = Version_GetVersionInfo();
    EXPECT_EQ(version.release.second, 10u);
    EXPECT_EQ(version.architecture, "x86_64");
    EXPECT_EQ(version.buildHost, "host");
    EXPECT_EQ(version.buildDirectory, "/build/dir");
    std::string text;
    Version_FillCreator(text);
    EXPECT_EQ(text, "Creator: prog  Release: Release-1-2");
}
