#include "containers/progress/SProgres.h"

#include "base/files/DirAcces.h"
#include "base/process/Utility.h"
#include "containers/progress/SNotiDur.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <fstream>
#include <pty.h>
#include <unistd.h>

namespace {

// Runs with a terminal as the error stream, and prints what appeared there.
template <class Run> void OnTerminal(Run run) {
    int master = -1, slave = -1;
    if (openpty(&master, &slave, nullptr, nullptr, nullptr) != 0) _exit(95);
    dup2(slave, STDERR_FILENO);
    run();
    fcntl(master, F_SETFL, O_NONBLOCK);
    char buffer[4096];
    for (ssize_t count; (count = read(master, buffer, sizeof buffer)) > 0;)
        if (write(STDOUT_FILENO, buffer, static_cast<std::size_t>(count)) != count) _exit(95);
}

void Iterate(std::uint32_t count, std::uint32_t steps) {
    SNotiDur_StartIteration(count);
    for (std::uint32_t i = 0; i < steps; ++i) {
        SNotiDur_NotifyIteration(i);
        Utility_Delay(10);
    }
}

PROGRAM(IteratesShortly) {
    OnTerminal([] { Iterate(100, 100); });
}
PROGRAM(IteratesLong) {
    OnTerminal([] {
        Iterate(30000, 160);
        SProgres_EndIteration(false, false);
    });
}
PROGRAM(IteratesQuickly) {
    OnTerminal([] {
        Iterate(10, 10);
        Iterate(0, 2); // nothing to do: the next one must work
        Iterate(10, 10);
    });
}

TEST(SProgres, ShowsThePercentageOfShortJobs) {
    Child child("IteratesShortly");
    EXPECT_EQ(child.status(), 0) << child.errors();
    const std::string text = child.output();
    EXPECT_TRUE(text.starts_with("Progress:         \b\b\b\b\b\b\b\b ")) << text;
    EXPECT_NE(text.find("% -\b\b\b\b\b\b\b\b "), npos) << text;
    EXPECT_NE(text.find("% \\"), npos) << text;
    EXPECT_NE(text.find("\b\b\b\b\b\b\b\bdone    \r\nTime used:  0:00:0"), npos) << text;
}

TEST(SProgres, ShowsTheTimeLeftOfLongJobs) {
    Child child("IteratesLong");
    EXPECT_EQ(child.status(), 0) << child.errors();
    const std::string text = child.output();
    EXPECT_TRUE(text.starts_with("\rEstimated time:  0:0")) << text; // 30000 steps of 10 ms and a little
    EXPECT_NE(text.find(", left:  0:0"), npos) << text;
    EXPECT_TRUE(text.ends_with("\r\naborted\r\n")) << text;
}

TEST(SProgres, IsSilentWhenAllGoesQuickly) {
    Child child("IteratesQuickly");
    EXPECT_EQ(child.status(), 0) << child.errors();
    EXPECT_EQ(child.output(), "");
}

PROGRAM(IteratesForABatch) {
    SProgres_StartIteration(300, false);
    SProgres_SetWhat(DirAcces_EnvVar("WHAT"));
    for (std::uint32_t i = 0; i < 250; ++i) {
        SProgres_NotifyIteration(i);
        if (i == 50) { // a part of the step: it doesn't change the percentage
            SProgres_StartIteration(100000, false);
            SProgres_NotifyIteration(1);
            SProgres_EndIteration(true, false);
        }
        Utility_Delay(10);
    }
    SProgres_EndIteration(true, false);
}

std::string FirstLine(const std::string& path) {
    std::ifstream file(path);
    std::string line;
    std::getline(file, line);
    return line;
}

TEST(SProgres, KeepsAStatusFileForBatchJobs) {
    const std::string file = DirAcces_EnvVar("VUDOVUR") + "/JOBSTATUS";
    Child child("IteratesForABatch", {"JQ590603=Ja", "WHAT=Copying"});
    std::vector<std::string> seen;
    for (int i = 0; i < 1000 && seen.size() < 3; ++i) {
        const std::string line = FirstLine(file);
        if (!line.empty() && (seen.empty() || seen.back() != line)) seen.push_back(line);
        Utility_Delay(10);
    }
    ASSERT_EQ(seen.size(), 3u);
    EXPECT_EQ(seen[0], "Copying:   0.3");
    EXPECT_LT(seen[0], seen[1]);
    EXPECT_LT(seen[1], seen[2]);
    EXPECT_EQ(child.status(), 0) << child.errors();
    EXPECT_FALSE(DirAcces_Access(file, AccessMode::Exists));
}

PROGRAM(NamesItsStatusFile) {
    SProgres_StartIteration(2, false);
    SProgres_NotifyIteration(0);
    write(STDOUT_FILENO, FirstLine("status").c_str(), FirstLine("status").size());
    SProgres_EndIteration(true, false);
}

TEST(SProgres, WritesOnlyForJobs) {
    for (const auto& [job, text] : {std::pair{"JQ590603= 7", " 50.0"}, {"JQ590603=x7", ""}}) {
        Child child("NamesItsStatusFile", {job, "PROGRESSFILE=status"});
        EXPECT_EQ(child.status(), 0);
        EXPECT_EQ(child.output(), text);
    }
    Child child("NamesItsStatusFile", {"JQ590603=7", "PROGRESSFILE=status", "NOTIMEEST=1"});
    EXPECT_EQ(child.status(), 0);
    EXPECT_EQ(child.output(), "");
}

TEST(SProgres, StopsWhenTheUserWants) {
    SProgres_SetProgressDisplay(
        {[](std::uint32_t, bool) {}, [](std::uint32_t index) { return index != 1; }, [](bool, bool) {}});
    for (int round = 0; round < 2; ++round) {
        SProgres_StartIteration(5, false);
        EXPECT_TRUE(SProgres_NotifyIteration(0));
        EXPECT_FALSE(SProgres_NotifyIteration(1));
        EXPECT_FALSE(SProgres_NotifyIteration(2));
        SProgres_EndIteration(false, false);
    }
}

} // namespace
