#include "base/process/Processe.h"

#include "base/files/BFileIO.h"
#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/files/FileIO.h"
#include "base/messages/Messages.h"
#include "base/process/SCipcSig.h"
#include "base/process/Utility.h"
#include "support/Files.h"
#include "support/Programs.h"

#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <random>
#include <string>
#include <thread>
#include <unistd.h>
#include <vector>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

bool Appears(const std::string& path) {
    for (int i = 0; i < 60000 && !fs::exists(path); ++i) std::this_thread::sleep_for(1ms);
    return fs::exists(path);
}

} // namespace

// ---- Run file, stop file and the ways to end -----------------------------------------------------

PROGRAM(WaitsForSignal) {
    Processe_Pause();
}

TEST(Processe, RunFileLiesThereWhileTheProgramRuns) {
    Child child("WaitsForSignal");
    ASSERT_TRUE(Appears(child.runFile()));
    std::this_thread::sleep_for(50ms);
    std::string line;
    std::getline(std::ifstream(child.runFile()), line);
    EXPECT_EQ(line, std::to_string(child.pid()));
    EXPECT_EQ(fs::status(child.runFile()).permissions(), fs::perms(0644));

    for (int i = 0; i < 1000 && fs::exists(child.runFile()); ++i) { // on a busy machine the pause begins late
        kill(child.pid(), SIGINT); // its handler does nothing, but the pause is over
        std::this_thread::sleep_for(10ms);
    }
    EXPECT_EQ(child.status(), 0);
    EXPECT_EQ(child.errors(), "");
    EXPECT_FALSE(fs::exists(child.runFile()));
}

TEST(Processe, StopFileKeepsProgramsFromStarting) {
    const std::string stopFile = std::string(std::getenv("VUDOVUR")) + "/stopped";
    std::ofstream(stopFile).close();
    EXPECT_TRUE(Processe_CheckStopFile());
    Child child("WaitsForSignal");
    EXPECT_EQ(child.status(), 0);
    EXPECT_EQ(child.errors(), "*** Quelor software is currently disabled using a stopped file\n");
    EXPECT_FALSE(fs::exists(child.runFile()));
    fs::remove(stopFile);
}

PROGRAM(EndsWithStatus1) {
    static bool cleaned = false;
    Processe_InstallSharMemCleanUp([] { cleaned = true; });
    Processe_InstallTerminationProcedure([] { std::puts(cleaned ? "too early" : "first installed"); });
    Processe_InstallTerminationProcedure([] {
        Processe_InstallTerminationProcedure([] { std::puts("installed meanwhile"); });
        Processe_Exit(); // is under way
        std::puts("last installed");
    });
    Processe_SetExitStatus(ExitStatus::Error);
}

TEST(Processe, TerminationProceduresRunNewestFirst) {
    Child child("EndsWithStatus1");
    EXPECT_EQ(child.status(), 1);
    EXPECT_EQ(child.output(), "last installed\ninstalled meanwhile\nfirst installed\n");
}

PROGRAM(IsADaemon) {
    Processe_SetApplicationType(ApplicationType::Daemon);
    std::puts("runs");
}

TEST(Processe, DaemonsCanBeForbidden) {
    EXPECT_EQ(Child("IsADaemon").output(), "runs\n");
    Child child("IsADaemon", {"QL_NO_DAEMONS=1"});
    EXPECT_EQ(child.status(), 1);
    EXPECT_EQ(child.output(), "");
    EXPECT_EQ(child.errors(), "*** IsADaemon inhibited due to NO_DAEMONS flag\n");
}

// ---- Faults --------------------------------------------------------------------------------------

PROGRAM(Crashes) {
    Processe_InstallCrashReporter(
        [](std::string_view reason) { std::fprintf(stderr, "report '%s'\n", std::string(reason).c_str()); });
    raise(SIGSEGV);
}

TEST(Processe, FaultIsReportedAndEndsInOrder) {
    Child child("Crashes");
    EXPECT_EQ(child.status(), 2);
    EXPECT_EQ(child.errors(),
              "***AbortHandler caught SIGSEGV (Crashes).\n"
              "report 'SIGSEGV'\n"
              "   Set environment variable QL_POST_MORTEM to get a post mortem dump core next time.\n");
    EXPECT_FALSE(fs::exists(child.runFile()));
    EXPECT_EQ(Child("Crashes", {"QL_POST_MORTEM=1"}).status(), -SIGQUIT); // what writes the core
}

namespace {

[[gnu::noinline]] int Descend(int depth) {
    const volatile int kept = depth; // in a frame of its own
    return kept < 0 ? 0 : Descend(depth + 1) + kept;
}

} // namespace

PROGRAM(CrashesBadly) {
    static const std::string how = DirAcces_EnvVar("HOW");
    Processe_InstallSignalHandler(QLsignal::Abrt, Processe_AbortHandler);
    Processe_InstallEmergencyProcedure([] { std::fputs("[emergency]", stderr); });
    Processe_InstallCrashReporter([](std::string_view) {
        std::fputs("[report]", stderr);
        if (how == "report aborts") std::abort();
        if (how == "report faults") raise(SIGSEGV);
        if (how == "report overflows") Descend(0);
    });
    Processe_InstallTerminationProcedure([] { std::fputs("[last]", stderr); });
    Processe_InstallTerminationProcedure([] {
        if (how == "termination faults") raise(SIGSEGV);
    });
    if (how == "stack") Descend(0);
    if (how == "fatal error") {
        Processe_SetApplicationType(ApplicationType::Daemon);
        FileIO_Open("missing", FileAccessMode::Read);
    }
    raise(SIGSEGV);
}

TEST(Processe, NoFaultKeepsTheMachineFromStopping) {
    for (const std::string how : {"stack", "report aborts", "report faults", "report overflows",
                                  "termination faults", "fatal error"}) {
        SCOPED_TRACE(how);
        Child child("CrashesBadly", {"HOW=" + how});
        EXPECT_EQ(child.status(), 2);
        const std::string errors = child.errors();
        std::string steps;
        for (std::size_t at = 0; (at = errors.find('[', at)) != npos; ++at)
            steps += errors.substr(at, errors.find(']', at) + 1 - at);
        EXPECT_EQ(steps, "[emergency][report][last]");
        EXPECT_FALSE(fs::exists(child.runFile()));
    }
}

PROGRAM(CrashesWithoutItsData) {
    Processe_InstallCrashReporter([](std::string_view) { DirAcces_EnvVar("VUDOVUR"); });
    fs::remove_all(DirAcces_EnvVar("VUDOVUR"));
    raise(SIGBUS);
}

TEST(Processe, CrashIsNotTakenForAnOrderlyEnd) {
    fs::create_directory("own");
    Child child("CrashesWithoutItsData", {"VUDOVUR=" + fs::current_path().string() + "/own"});
    EXPECT_EQ(child.status(), 2);
    EXPECT_NE(child.errors().find("Removing the run file"), std::string::npos);
}

PROGRAM(RaisesOutsideLevels) {
    FileIO_Open("missing", FileAccessMode::Read);
    std::puts("still here");
}

TEST(Processe, FatalErrorShowsItsReasons) {
    Child child("RaisesOutsideLevels");
    EXPECT_EQ(child.status(), 2);
    EXPECT_EQ(child.output(), "");
    EXPECT_TRUE(child.errors().starts_with("\n"
                                           "What went wrong, the latest first:\n"
                                           "    (FileIO,     3) : The file doesn't exist.\n"))
        << child.errors();
    EXPECT_NE(child.errors().find("\n    File 'missing'"), std::string::npos);
    EXPECT_TRUE(child.errors().ends_with("RaisesOutsideLevels ends because of this error.\n"
                                         "Please keep this text for the support team.\n"));
    EXPECT_FALSE(fs::exists(child.runFile()));

    Child core("RaisesOutsideLevels", {"TEST=1"});
    EXPECT_EQ(core.status(), -SIGQUIT);
    EXPECT_EQ(core.output(), "HALT in Processe.Exit\n");

    Child debug("RaisesOutsideLevels", {"DEBUG=1"});
    EXPECT_EQ(debug.status(), -SIGSTKFLT);
    EXPECT_TRUE(debug.errors().ends_with("DebugModeExit !\n"));
}

// ---- SIGTERM -------------------------------------------------------------------------------------

PROGRAM(WorksInALoop) {
    Processe_SetExitStatus(ExitStatus::Error);
    std::vector<std::unique_ptr<std::string>> blocks(100);
    std::FILE* log = std::fopen((DirAcces_EnvVar("TMP") + "/log").c_str(), "a");
    for (std::size_t i = 0;; ++i) {
        blocks[i % blocks.size()] = std::make_unique<std::string>(i % 5000, 'x');
        std::fprintf(log, "%zu\n", i);
        if (i % 50 == 0) Utility_Delay(1);
    }
}

TEST(Processe, SigtermAtAnyMomentEndsInOrder) {
    std::minstd_rand random(20261226);
    constexpr int together = 4;
    for (int round = 0; round < 25; ++round) {
        std::vector<std::unique_ptr<Child>> children;
        for (int i = 0; i < together; ++i) children.push_back(std::make_unique<Child>("WorksInALoop"));
        for (const auto& child : children) {
            ASSERT_TRUE(Appears(child->runFile()));
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 5000));
            kill(child->pid(), SIGTERM);
        }
        for (const auto& child : children) {
            ASSERT_EQ(child->status(), 1) << child->errors();
            ASSERT_EQ(child->errors(), "");
            ASSERT_FALSE(fs::exists(child->runFile()));
        }
    }
}

// ---- Signals and other processes -----------------------------------------------------------------

PROGRAM(WaitsFor) {
    const std::string what = DirAcces_EnvVar("WHAT");
    FileIO file = FileIO_Open("locked", FileAccessMode::ReadWrite), readEnd, writeEnd;
    FileIO_Pipe(readEnd, writeEnd);
    std::ofstream(what) << "waits";
    char c;
    const std::string much(1 << 20, 'x');
    const auto stream = [&] { return BFileIO_FileDescOpen(writeEnd.descriptor, FileAccessMode::Write); };
    if (what == "lock") FileIO_Lock(file);
    if (what == "read") FileIO_Read(readEnd, &c, 1);
    if (what == "character")
        BFileIO_ReadChar(BFileIO_FileDescOpen(readEnd.descriptor, FileAccessMode::Read), c);
    if (what == "write") FileIO_Write(writeEnd, much.data(), much.size());
    if (what == "buffered write") BFileIO_Write(stream(), much.data(), much.size());
    if (what == "written characters")
        for (const BFileIO out = stream();;) BFileIO_WriteChar(out, 'x');
    if (what == "close") {
        FileIO_Write(writeEnd, much.data(), 1 << 16); // fills the pipe
        BFileIO out = stream();
        BFileIO_WriteChar(out, 'x');
        BFileIO_Close(out);
    }
    if (what == "create") FileIO_Create("pipe", FileAccessMode::Write);
    if (what == "buffered create") BFileIO_Create("pipe", FileAccessMode::Write);
    if (what == "command") Processe_System("while test -e locked; do sleep 0.1; done");
    _exit(7);
}

TEST(Processe, SigtermEndsEveryWaitInOrder) {
    const FileIO_Guard locked(FileIO_Create("locked", FileAccessMode::ReadWrite));
    FileIO_Lock(locked);
    mkfifo("pipe", 0666);
    for (const std::string what : {"lock", "read", "character", "write", "buffered write",
                                   "written characters", "close", "create", "buffered create", "command"}) {
        Child child("WaitsFor", {"WHAT=" + what});
        ASSERT_TRUE(Appears(what));
        const std::string state = "/proc/" + std::to_string(child.pid()) + "/stat";
        for (int asleep = 0; asleep < 5; std::this_thread::sleep_for(10ms))
            asleep = ReadFile(state).find(") S ") != npos ? asleep + 1 : 0;
        kill(child.pid(), SIGTERM);
        EXPECT_EQ(child.status(), 0) << what;
    }
}

TEST(Processe, SignalNumbersAreTheSystemsOwn) {
    static QLsignal caught = QLsignal::None;
    Processe_InstallSignalHandler(QLsignal::Usr1, [](QLsignal signal) { caught = signal; });
    raise(SIGUSR1);
    EXPECT_EQ(caught, QLsignal::Usr1);

    caught = QLsignal::None;
    SCipcSig_EnterCriticalRegion();
    SCipcSig_EnterCriticalRegion();
    SCipcSig_SignalReceived(QLsignal::Usr1);
    SCipcSig_LeaveCriticalRegion();
    EXPECT_EQ(caught, QLsignal::None);
    SCipcSig_LeaveCriticalRegion();
    EXPECT_EQ(caught, QLsignal::Usr1);

    EXPECT_EQ(Processe_MapACsignal2OSsignal(QLsignal::Stkflt), 16);
    EXPECT_EQ(Processe_MapACsignal2OSsignal(QLsignal::Bus), 7);
}

PROGRAM(TellsWhetherSigintIsIgnored) {
    raise(SIGINT);
    std::puts(signal(SIGINT, SIG_DFL) == SIG_IGN ? "ignored" : "handled");
}

TEST(Processe, IgnoredSignalsStayIgnored) {
    EXPECT_EQ(Child("TellsWhetherSigintIsIgnored").output(), "handled\n");
    signal(SIGINT, SIG_IGN);
    EXPECT_EQ(Child("TellsWhetherSigintIsIgnored").output(), "ignored\n");
}

TEST(Processe, Commands) {
    EXPECT_EQ(Processe_ExecuteCommand("exit 0", 5000), CommandResult::Success);
    EXPECT_EQ(Processe_ExecuteCommand("exit 3", 5000), CommandResult::Failed);
    EXPECT_EQ(Processe_LastExitCode(), 3u);
    EXPECT_EQ(Processe_ExecuteCommand("exit 4", 0), CommandResult::Failed);
    EXPECT_EQ(Processe_LastExitCode(), 4u);

    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(Processe_ExecuteCommand("exec sleep 60", 100), CommandResult::NotRun);
    EXPECT_EQ(Processe_prError, prTimeLimit);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 50s);

    const std::string stopFile = DirAcces_IncludeSpecialPath(SpecialPath::Data, "stopped");
    DirAcces_Touch(stopFile);
    EXPECT_EQ(Processe_ExecuteCommand("exit 0", 5000), CommandResult::Failed); // was never run
    DirAcces_Remove(stopFile);
}

TEST(Processe, LooksAtOtherProcesses) {
    bool failed = false;
    Child sleeper("WaitsForSignal");
    ASSERT_TRUE(Appears(sleeper.runFile()));
    EXPECT_EQ(Processe_WaitPID(sleeper.pid(), false, failed), 0);
    EXPECT_TRUE(Processe_IsApplicationAlive(sleeper.pid(), "WaitsForSignal"));
    EXPECT_FALSE(Processe_IsApplicationAlive(sleeper.pid(), "ForSignal"));
    Processe_Kill(sleeper.pid(), QLsignal::Kill);
    EXPECT_EQ(sleeper.status(), -SIGKILL);

    EXPECT_FALSE(Processe_IsAlive(sleeper.pid()));
    EXPECT_EQ(Processe_Wait(failed), 0);
    EXPECT_EQ(Processe_prError, prNoChild);
    ErrorLevel level;
    Processe_Kill(sleeper.pid(), QLsignal::Term);
    EXPECT_EQ(Processe_prError, prNoSuchProcess);
    EXPECT_TRUE(level.Catch());
}

TEST(Processe, RunFileOfAKilledChildIsRemoved) {
    const int pid = Processe_Fork();
    if (pid == 0) {
        for (;;) pause();
    }
    const std::string runFile = Processe_RunFilenameOf(pid);
    ASSERT_TRUE(Appears(runFile));
    Processe_Kill(pid, QLsignal::Kill);
    bool failed = false;
    EXPECT_EQ(Processe_WaitPID(pid, true, failed), pid);
    EXPECT_TRUE(failed);
    EXPECT_FALSE(fs::exists(runFile));
}

TEST(Processe, AChildThatEndsLeavesTheFilesThatItsParentReads) {
    WriteFile("lines", "one\ntwo\n");
    const BFileIO_Guard file(BFileIO_Open("lines", FileAccessMode::Read));
    std::string line;
    EXPECT_TRUE(BOutIn_ReadString(file, line));
    const int pid = Processe_Fork();
    if (pid == 0) {
        std::fputs("flushed", std::fopen("written", "w"));
        Processe_SetExitStatus(ExitStatus::Error);
        Processe_Exit();
    }
    bool failed = false;
    EXPECT_EQ(Processe_WaitPID(pid, true, failed), pid);
    EXPECT_EQ(Processe_LastExitCode(), 1u);
    EXPECT_EQ(ReadFile("written"), "flushed");
    EXPECT_TRUE(BOutIn_ReadString(file, line));
    EXPECT_EQ(line, "two");
    EXPECT_FALSE(BOutIn_ReadString(file, line));
}
