#include "base/process/Processe.h"

#include "base/Owned.h"
#include "base/files/DirAcces.h"
#include "base/files/FileIO.h"
#include "base/messages/BDebug.h"
#include "base/messages/Messages.h"
#include "base/messages/PBDebug.h"
#include "base/process/Argument.h"
#include "base/process/Backtrac.h"
#include "base/process/SCipcSig.h"
#include "base/process/Utility.h"
#include "base/texts/SPrintf.h"
#include "std/base/libbase/Signals.h"

#include <array>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <sys/mman.h>
#include <unistd.h>
#include <utility>
#include <vector>

constinit std::uint8_t Processe_prError = prNone;

namespace {

constinit bool bodyDone = false;
constinit bool initialised = false;
constinit ApplicationType applicationType = ApplicationType::Batch;
constinit ExitStatus exitStatus = ExitStatus::Success;
constinit int initialPid = 0;
constinit bool exiting = false;
constinit bool reportingCrash = false;
constinit bool faulted = false;
constinit bool writeCore = false;
constinit Lasting<std::vector<TerminationProcedure>> chain; // the newest at the end
constinit TerminationProcedure emergencyProcedure = nullptr;
constinit TerminationProcedure sharMemCleanUp = nullptr;
constinit TerminationProcedure semaphorCleanUp = nullptr;
constinit CrashReporter crashReporter = nullptr;
constinit Lasting<std::string> runFile;
constinit Text<128> programName; // for handlers, which must not allocate

constexpr std::size_t signals = 32;
constinit std::array<SignalHandler, signals> handlers{};
constinit volatile std::sig_atomic_t termNoted = 0;
constinit volatile int errnoOnSignal = 0;

// The host's number of each of the system's own.
constexpr std::array<int, signals> hostSignals{
    0,        SIGHUP, SIGINT,  SIGQUIT, SIGILL,  SIGTRAP, SIGABRT,   SIGSTKFLT, SIGFPE,  SIGKILL, SIGBUS,
    SIGSEGV,  SIGSYS, SIGPIPE, SIGALRM, SIGTERM, SIGUSR1, SIGUSR2,   SIGCHLD,   SIGCONT, SIGSTOP, SIGPWR,
    SIGWINCH, SIGURG, SIGIO,   SIGTSTP, SIGTTIN, SIGTTOU, SIGVTALRM, SIGPROF,   SIGXCPU, SIGXFSZ};

QLsignal OwnSignal(int host) {
    for (std::size_t own = 0; own < signals; ++own) {
        if (hostSignals[own] == host) return static_cast<QLsignal>(own);
    }
    return QLsignal::None;
}

// ---- Exit ----------------------------------------------------------------------------------------

// Also works on a damaged heap.
void WriteRaw(std::initializer_list<std::string_view> parts) {
    for (const std::string_view part : parts) {
        if (::write(STDERR_FILENO, part.data(), part.size()) < 0) return;
    }
}

void RunEmergencyProcedure() {
    if (const TerminationProcedure procedure = std::exchange(emergencyProcedure, nullptr)) procedure();
}

// The newest first; one that is installed meanwhile comes next.
void RunTerminationProcedures() {
    while (!chain->empty()) {
        const TerminationProcedure procedure = chain->back();
        chain->pop_back();
        procedure();
    }
}

// What a child shares with its parent is not the child's to remove.
void CleanUp() {
    static constinit bool begun = false;
    if (::getpid() != initialPid || std::exchange(begun, true)) return;
    if (sharMemCleanUp) sharMemCleanUp();
    if (semaphorCleanUp) semaphorCleanUp();
    FileIO_CloseAll();
}

// Ends the process.
void DumpCore() {
    ql_signal(SIGQUIT, SIG_DFL);
    sigset_t quit;
    sigemptyset(&quit);
    sigaddset(&quit, SIGQUIT);
    sigprocmask(SIG_UNBLOCK, &quit, nullptr);
    ::kill(::getpid(), SIGQUIT);
}

bool WantsCrashReport() {
    if (applicationType != ApplicationType::Batch) return true;
    if (DirAcces_CheckFlag("DO_BACKTRACE_FOR_FAILURE") || DirAcces_CheckFlag("DO_BACKTRACE_ON_FAILURE"))
        return true;
    const std::string name = Argument_GetBinaryName(); // inside a Java program
    return name.starts_with("com.quelor.") || name.starts_with("libquelor2java.so");
}

void ReportCrash(std::string_view reason) {
    reportingCrash = true;
    if (crashReporter) crashReporter(reason);
    reportingCrash = false;
}

// ---- Handlers ------------------------------------------------------------------------------------

void DoNothing(QLsignal) {}

// In front of a call that doesn't return, the address sanitizer may allocate memory. The crash may have
// interrupted that, and left it locked.
[[gnu::no_sanitize_address]] void EndAtOnce(int) {
    ::_exit(static_cast<int>(ExitStatus::Fatal));
}

// The report and the termination procedures may wait for ever for a lock that the signal interrupted.
void LimitTheEnd() {
    ql_signal(SIGALRM, EndAtOnce);
    sigset_t alarm; // the fault may have come where signals are held back
    sigemptyset(&alarm);
    sigaddset(&alarm, SIGALRM);
    sigprocmask(SIG_UNBLOCK, &alarm, nullptr);
    ::alarm(10);
}

std::string_view FaultName(QLsignal signal) {
    constexpr std::pair<QLsignal, std::string_view> names[] = {
        {QLsignal::Segv, "SIGSEGV"},    {QLsignal::Fpe, "SIGFPE"},   {QLsignal::Bus, "SIGBUS"},
        {QLsignal::Ill, "SIGILL"},      {QLsignal::Trap, "SIGTRAP"}, {QLsignal::Sys, "SIGSYS"},
        {QLsignal::Stkflt, "SIGSTKFLT"}};
    for (const auto& [fault, name] : names)
        if (fault == signal) return name;
    return "SIGABRT";
}

void OnQuit(QLsignal) {
    exitStatus = ExitStatus::Fatal;
    LimitTheEnd();
    RunEmergencyProcedure();
    Processe_CleanupAndExit();
}

void OnTerm(QLsignal) {
    Processe_Exit();
}

void Dispatch(int host) {
    const int error = errno;
    errnoOnSignal = error;
    const QLsignal own = OwnSignal(host);
    if (own == QLsignal::Term) {
        termNoted = 1; // Processe_ServeSignals calls the handler
    } else if (const SignalHandler handler = handlers[static_cast<std::size_t>(own)]) {
        handler(own);
    }
    errno = error;
}

// The fault may be that the stack is full, and its handler may meet the same fault again.
void CatchFault(int host) {
    static constinit bool hasStack = false;
    if (!std::exchange(hasStack, true)) {
        constexpr std::size_t size = 1 << 20, guard = 1 << 16;
        void* memory =
            ::mmap(nullptr, guard + size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (memory != MAP_FAILED) {
            ::mprotect(memory, guard, PROT_NONE);
            const stack_t stack{.ss_sp = static_cast<char*>(memory) + guard, .ss_flags = 0, .ss_size = size};
            ::sigaltstack(&stack, nullptr);
        }
    }
    struct sigaction action = {};
    action.sa_handler = Dispatch;
    action.sa_flags = SA_ONSTACK | SA_NODEFER;
    ::sigaction(host, &action, nullptr);
}

// ---- Start ---------------------------------------------------------------------------------------

void CreateRunFile() {
    if (Processe_CheckStopFile()) {
        std::fputs("*** Quelor software is currently disabled using a stopped file\n", stderr);
        Processe_Exit();
        return;
    }
    const std::string name = Processe_RunFilenameOf(::getpid());
    const std::string pid = std::to_string(::getpid()) + "\n";
    ErrorLevel level;
    FileIO file = FileIO_Create(name, FileAccessMode::Write);
    if (file) {
        *runFile = name;
        FileIO_Write(file, pid.data(), pid.size());
        FileIO_Close(file);
        DirAcces_ChMod(name, 0644);
    }
    level.End();
    Processe_InstallTerminationProcedure(Processe_RemoveRunFile);
}

// Other modules install their termination procedures before this module's body has run.
void Initialise() {
    if (initialised) return;
    initialised = true;
    initialPid = ::getpid();
    programName.set(Argument_GetBinaryName());
    writeCore = DirAcces_CheckFlag("POST_MORTEM");

    static constexpr std::array<std::pair<QLsignal, SignalHandler>, 8> defaults{
        {{QLsignal::Int, DoNothing},
         {QLsignal::Alrm, DoNothing},
         {QLsignal::Pipe, DoNothing},
         {QLsignal::Quit, OnQuit},
         {QLsignal::Segv, Processe_AbortHandler},
         {QLsignal::Fpe, Processe_AbortHandler},
         {QLsignal::Bus, Processe_AbortHandler},
         {QLsignal::Term, OnTerm}}};
    for (const auto& [signal, handler] : defaults) {
        Processe_InstallSignalHandlerConditionally(signal, handler);
    }
    const char* test = std::getenv("TEST");
    if (test && *test) writeCore = true;

    if (!DirAcces_CheckFlag("NO_RUN_FILE")) CreateRunFile();
}

} // namespace

void Processe_Body() {
    if (bodyDone) return;
    bodyDone = true;
    Messages_Body();
    Initialise();
    Backtrac_Body();
    BDebug_Body();
    PBDebug_Body();
}

void Processe_Error(std::uint8_t code) {
    Processe_prError = code;
    Messages_Error("Processe", code);
}

// ---- Life and exit -------------------------------------------------------------------------------

void Processe_SetApplicationType(ApplicationType type) {
    applicationType = type;
    if (type != ApplicationType::Daemon || !DirAcces_CheckFlag("NO_DAEMONS")) return;
    const std::string name = Argument_GetBinaryName();
    if (name == "Zumworker") return;
    std::fprintf(stderr, "*** %s inhibited due to NO_DAEMONS flag\n", name.c_str());
    Processe_SetExitStatus(ExitStatus::Error);
    Processe_Exit();
}

ApplicationType Processe_ApplicationType() {
    return applicationType;
}

void Processe_SetExitStatus(ExitStatus status) {
    Initialise();
    exitStatus = status;
}

ExitStatus Processe_GetExitStatus() {
    return exitStatus;
}

void Processe_InstallTerminationProcedure(TerminationProcedure procedure) {
    Initialise();
    chain->push_back(procedure);
}

void Processe_InstallEmergencyProcedure(TerminationProcedure procedure) {
    emergencyProcedure = procedure;
}

void Processe_InstallSharMemCleanUp(TerminationProcedure procedure) {
    sharMemCleanUp = procedure;
}

void Processe_InstallSemaphorCleanUp(TerminationProcedure procedure) {
    semaphorCleanUp = procedure;
}

void Processe_InstallCrashReporter(CrashReporter reporter) {
    crashReporter = reporter;
}

int Processe_OriginalPID() {
    Initialise();
    return initialPid;
}

bool Processe_ExitUnderWay() {
    return exiting || reportingCrash;
}

void Processe_Exit() {
    if (exiting) return;
    exiting = true;
    if (exitStatus == ExitStatus::Fatal) {
        RunEmergencyProcedure();
        if (WantsCrashReport()) ReportCrash("");
    }
    RunTerminationProcedures();
    const bool dump = exitStatus == ExitStatus::Fatal && writeCore;
    if (dump) std::puts("HALT in Processe.Exit");
    CleanUp();
    if (dump) DumpCore();
    if (::getpid() != initialPid) { // or exit() would move the places of files that the parent reads
        std::fflush(nullptr);
        ::close(STDIN_FILENO);
        ::close_range(STDERR_FILENO + 1, ~0u, 0);
    }
    std::exit(static_cast<int>(exitStatus));
}

void Processe_AbortHandler(QLsignal signal) {
    exitStatus = ExitStatus::Fatal;
    const bool first = !std::exchange(faulted, true);
    if (first) LimitTheEnd();
    RunEmergencyProcedure();
    WriteRaw({"***AbortHandler caught ", FaultName(signal), " (", programName, ").\n"});
    if (first && !exiting) ReportCrash(FaultName(signal));
    if (first && !writeCore) {
        WriteRaw({"   Set environment variable QL_POST_MORTEM to get a post mortem dump core next time.\n"});
    }
    exiting = false; // what an interrupted exit has left undone is still to do
    Processe_CleanupAndExit();
}

void Processe_CleanupAndExit() {
    if (!exiting) {
        exiting = true;
        RunTerminationProcedures();
        CleanUp();
    }
    if (writeCore) DumpCore();
    ::_exit(static_cast<int>(exitStatus)); // what runs at exit could meet the damage that led here
}

// ---- Run file and stop file ----------------------------------------------------------------------

bool Processe_CheckStopFile() {
    return DirAcces_Access(DirAcces_IncludeSpecialPath(SpecialPath::Data, "stopped"), AccessMode::Exists);
}

std::string Processe_RunFilename() {
    return *runFile;
}

std::string Processe_RunFilenameOf(int pid) {
    return DirAcces_IncludeSpecialPath(
        SpecialPath::Data,
        SPrintf_Format("%s-%s-%d.pid", DirAcces_GetMachineName(), Argument_GetBinaryName(), pid));
}

void Processe_RemoveRunFile() {
    const std::string name = std::exchange(*runFile, {});
    if (name.empty()) return;
    ErrorLevel level;
    DirAcces_Remove(name);
    if (!level.Catch()) return;
    std::fprintf(stderr,
                 "Something strange just happened: Removing the run file '%s' failed.\n"
                 "May be the calling process got confused about the environment?\n",
                 name.c_str());
}

// ---- Signals -------------------------------------------------------------------------------------

int Processe_MapACsignal2OSsignal(QLsignal signal) {
    const auto own = static_cast<std::size_t>(signal);
    return own < signals ? hostSignals[own] : static_cast<int>(own);
}

void Processe_InstallSignalHandler(QLsignal signal, SignalHandler handler) {
    Initialise();
    if (static_cast<std::size_t>(signal) >= signals) return;
    handlers[static_cast<std::size_t>(signal)] = handler;
    if (handler == Processe_AbortHandler)
        CatchFault(Processe_MapACsignal2OSsignal(signal));
    else
        ql_signal(Processe_MapACsignal2OSsignal(signal), Dispatch);
}

void Processe_InstallSignalHandlerConditionally(QLsignal signal, SignalHandler handler) {
    if (ql_signalHandlerInstalled(Processe_MapACsignal2OSsignal(signal)) == 0) {
        Processe_InstallSignalHandler(signal, handler);
    }
}

void Processe_SignalDefault(QLsignal signal) {
    ql_signal(Processe_MapACsignal2OSsignal(signal), SIG_DFL);
}

void Processe_SignalIgnore(QLsignal signal) {
    ql_signal(Processe_MapACsignal2OSsignal(signal), SIG_IGN);
}

void Processe_Pause() {
    // A SIGTERM between the look and the wait must not be slept over.
    sigset_t term, before;
    sigemptyset(&term);
    sigaddset(&term, SIGTERM);
    sigprocmask(SIG_BLOCK, &term, &before);
    if (!termNoted) sigsuspend(&before);
    sigprocmask(SIG_SETMASK, &before, nullptr);
    Processe_ServeSignals();
}

int Processe_ErrnoOnSignal() {
    return errnoOnSignal;
}

void Processe_ServeSignals() {
    if (!termNoted || SCipcSig_AreWeInACriticalRegion()) return;
    termNoted = 0;
    handlers[static_cast<std::size_t>(QLsignal::Term)](QLsignal::Term);
}

bool Processe_TerminationRequested() {
    return termNoted;
}

// ---- Starting a child ----------------------------------------------------------------------------

int Processe_Fork() {
    Processe_prError = prNone;
    Initialise();
    SCipcSig_EnterCriticalRegion();
    std::fflush(nullptr); // or the child would write the buffered text a second time
    const int pid = ::fork();
    if (pid < 0) {
        SCipcSig_LeaveCriticalRegion();
        Processe_Error(prForkFailed);
        return pid;
    }
    if (pid > 0) {
        Utility_Delay(20);
    } else {
        if (DirAcces_CheckFlag("CHILD_DEBUGGING")) {
            std::fprintf(stderr,
                         "child process debugging requested\n"
                         "start gdb in another Window and attach to PID %d\n"
                         "sleeping for 10 seconds now\n",
                         ::getpid());
            Utility_Delay(10000);
        }
        exiting = false;
        emergencyProcedure = nullptr;
        chain->clear();
        writeCore = true;
        runFile->clear();
        // A stopped file ends the child here: its parent must not take that for a success.
        const ExitStatus status = std::exchange(exitStatus, ExitStatus::Error);
        if (!DirAcces_CheckFlag("NO_RUN_FILE")) CreateRunFile();
        exitStatus = status;
    }
    SCipcSig_LeaveCriticalRegion();
    return pid;
}
