#include "ipc/SRM.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/messages/SLog.h"
#include "base/process/Processe.h"
#include "ipc/SRMproto.h"
#include "support/Files.h"
#include "support/Loopback.h"
#include "support/Programs.h"

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <thread>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

// The manager is not running: its first client starts it. It ends with the test's directory.
void prepare(bool namedPipes) {
    setenv("PATH", (std::string(VADAZEV) + ":" + std::getenv("PATH")).c_str(), 1);
    setenv("QL_VADAZEV_PORT", std::to_string(FreePort()).c_str(), 1);
    if (namedPipes) DirAcces_SetFlag("VADAZEV_USE_SCIPC_SERVICES", true);
}

// What the manager has in its table, once it has served all requests before.
std::string table() {
    SRM_QueryInUse("wait for the answer");
    unlink("table");
    SRM_DumpResourceDatabase(DirAcces_CurrentDir() + "/table");
    SRM_QueryInUse("wait for the answer");
    return ReadFile("table");
}

class SRM : public testing::TestWithParam<bool> {
    void SetUp() override {
        if (GetParam() && getpid() > 65000) GTEST_SKIP() << "process ids are too large here";
        prepare(GetParam());
    }
};

} // namespace

PROGRAM(Holds) {
    if (SRM_Reserve("disk:1", SRMAtDeath::IsReleased)) std::ofstream("held") << "yes";
    while (true) pause();
}

TEST_P(SRM, AReservationEndsWithItsProcess) {
    Child first("Holds");
    while (ReadFile("held").empty()) std::this_thread::sleep_for(10ms);
    SRMHolder holder;
    EXPECT_FALSE(SRM_ReserveVerbose("disk:*", SRMAtDeath::IsReleased, holder));
    EXPECT_EQ(holder.host, DirAcces_GetMachineName());
    EXPECT_EQ(holder.pid, first.pid());
    EXPECT_TRUE(SRM_QueryInUse("disk:1"));
    EXPECT_FALSE(SRM_QueryInUse("disk:2"));
    kill(first.pid(), SIGKILL);
    while (!SRM_Reserve("disk:*", SRMAtDeath::IsReleased)) std::this_thread::sleep_for(1ms);
    EXPECT_EQ(SRM_error, rmNone);
}

TEST_P(SRM, CountsWhatAProcessHolds) {
    const std::string self = "\t" + DirAcces_GetMachineName() + "\t" + std::to_string(getpid()) + "\t";
    EXPECT_TRUE(SRM_Reserve("a:*", SRMAtDeath::IsReleased));
    EXPECT_TRUE(SRM_Reserve("a:*", SRMAtDeath::IsReleased)); // uses it once more
    EXPECT_TRUE(SRM_Reserve("a:1", SRMAtDeath::IsReleased));
    EXPECT_EQ(table(), "a:*" + self + "2\na:1" + self + "1\n");
    SRM_Release("a:*");
    EXPECT_EQ(table(), "a:*" + self + "1\na:1" + self + "1\n");
    SRM_Free("a*");
    EXPECT_EQ(table(), "");
    EXPECT_TRUE(SRM_Reserve("b", SRMAtDeath::Stays)); // is no name that it holds: anybody may release it
    EXPECT_FALSE(SRM_Reserve("b", SRMAtDeath::Stays));
}

TEST_P(SRM, AForkedProcessSpeaksForItself) {
    EXPECT_TRUE(SRM_Reserve("parent's", SRMAtDeath::IsReleased));
    const int child = Processe_Fork();
    if (child == 0) {
        for (int i = 0; i < 100; ++i) {
            if (SRM_QueryInUse("free")) _exit(1);
        }
        _exit(SRM_Reserve("child's", SRMAtDeath::Stays) ? 0 : 2);
    }
    for (int i = 0; i < 100; ++i) EXPECT_FALSE(SRM_QueryInUse("also free"));
    bool failed = true;
    Processe_WaitPID(child, true, failed);
    EXPECT_EQ(Processe_LastExitCode(), 0u);
    SRMHolder holder;
    EXPECT_FALSE(SRM_ReserveVerbose("child's", SRMAtDeath::Stays, holder));
    EXPECT_EQ(holder.pid, child);
}

TEST_P(SRM, StartsAKilledManagerAgain) {
    EXPECT_TRUE(SRM_Reserve("a", SRMAtDeath::IsReleased));
    bool killed = false;
    for (const auto& entry : std::filesystem::directory_iterator(std::getenv("VUDOVUR"))) {
        const std::string name = entry.path().stem();
        if (name.starts_with("testhost-Vadazev-")) killed = kill(std::stoi(name.substr(17)), SIGKILL) == 0;
    }
    EXPECT_TRUE(killed);
    std::this_thread::sleep_for(100ms);
    SRM_Release("a");
    EXPECT_TRUE(SRM_Reserve("b", SRMAtDeath::IsReleased));
    EXPECT_EQ(SRM_error, rmNone);
}

TEST_P(SRM, ReservesLogs) {
    SRM_Body();
    Owned<SLog> log = SLog_UseFullpath("shared.log");
    SLog_WriteRaw(log, "one");
    std::string readers = "shared.log";
    SRM_ReadResource(readers);
    EXPECT_TRUE(SRM_Reserve(readers, SRMAtDeath::Stays));
    SLog_WriteRaw(log, "lost, as somebody reads");
    SRM_Release(readers);
    SLog_WriteRaw(log, "two");
    EXPECT_EQ(ReadFile("shared.log"), "one\ntwo\n");
}

INSTANTIATE_TEST_SUITE_P(, SRM, testing::Bool(),
                         [](const auto& test) { return test.param ? "OverNamedPipes" : "OverTCP"; });

TEST(SRMproto, MessagesHaveTheirPlaces) {
    setenv("HOST", "abc", 1);
    std::string message = SRMproto_BuildRequest(
        {.opcode = SRMOpcode::Reserve, .trap = true, .wantsHolder = true, .host = "", .pattern = "xyz"});
    const int pid = getpid();
    const std::string sender{static_cast<char>(pid), static_cast<char>(pid >> 8)};
    EXPECT_EQ(message, "R\xFF" + sender + "abc" + std::string(13, '\0') + "\1xyz" + '\0');
    SRMRequest request;
    EXPECT_TRUE(SRMproto_SplitRequest(message, request));
    EXPECT_EQ(request.host + request.pattern, "abcxyz");
    EXPECT_EQ(request.pid, pid & 0xFFFF);
    EXPECT_TRUE(request.wantsHolder);
    EXPECT_FALSE(SRMproto_SplitRequest(message.substr(0, 20), request));

    message = SRMproto_BuildRequest({.opcode = SRMOpcode::QLDemon, .host = std::string(40, 'h')});
    EXPECT_EQ(message.substr(4), std::string(16, 'h') + std::string(3, '\0'));
}

TEST(SRMproto, PatternsStandForNames) {
    const struct {
        std::string pattern, name;
        bool matches;
    } cases[] = {{"job*.log", "job12.log", true}, {"job*.log", "job12xlog", false},
                 {"dev?", "dev", false},          {"a+b", "a+b", true},
                 {"a+b", "aab", false},           {"x\\y", "xy", true}};
    for (const auto& [pattern, name, matches] : cases)
        EXPECT_EQ(SRegExpr_Match(SRMproto_RegExpr(pattern), name), matches) << pattern << " " << name;
}

TEST(SRMWithoutManager, SaysThatItCannotBeReached) {
    setenv("QL_VADAZEV_PORT", std::to_string(FreePort()).c_str(), 1);
    ErrorLevel level;
    EXPECT_FALSE(SRM_Reserve("x", SRMAtDeath::IsReleased));
    EXPECT_EQ(SRM_error, rmNoConnection);
}
