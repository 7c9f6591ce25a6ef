// The process: its one orderly exit, its run file, its signals, and the processes it starts.
//
// SIGTERM ends the program in order, but never inside the handler: it is noted there, and the next
// wait or yield acts on it through Processe_ServeSignals. Fatal faults act at once.
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

void Processe_Body();

enum class ApplicationType : std::uint8_t { Batch = 1, Gui = 2, Daemon = 3 };
enum class ExitStatus : std::uint8_t { Success = 0, Error = 1, Fatal = 2 };

// The system's own numbers of signals; files and peers use them.
enum class QLsignal : std::uint8_t {
    None = 0,
    Hup = 1,
    Int = 2,
    Quit = 3,
    Ill = 4,
    Trap = 5,
    Abrt = 6,
    Stkflt = 7,
    Fpe = 8,
    Kill = 9,
    Bus = 10,
    Segv = 11,
    Sys = 12,
    Pipe = 13,
    Alrm = 14,
    Term = 15,
    Usr1 = 16,
    Usr2 = 17,
    Chld = 18,
    Cont = 19,
    Stop = 20,
    Pwr = 21,
    Winch = 22,
    Urg = 23,
    Io = 24,
    Tstp = 25,
    Ttin = 26,
    Ttou = 27,
    Vtalrm = 28,
    Prof = 29,
    Xcpu = 30,
    Xfsz = 31
};
int Processe_MapACsignal2OSsignal(QLsignal signal);

enum ProcesseError : std::uint8_t {
    prNone = 0,
    prInterrupted = 1, // these two and the last are noted, never raised
    prNoChild = 2,
    prForkFailed = 3,
    prNoSuchProcess = 4,
    prNotPermitted = 5,
    prFailed = 6,
    prTimeLimit = 7
};
extern std::uint8_t Processe_prError;
void Processe_Error(std::uint8_t code); // sets it and raises

// Life and exit.
void Processe_SetApplicationType(ApplicationType type); // a daemon exits at once under NO_DAEMONS
ApplicationType Processe_ApplicationType();
void Processe_SetExitStatus(ExitStatus status);
ExitStatus Processe_GetExitStatus();
using TerminationProcedure = void (*)();
void Processe_InstallTerminationProcedure(TerminationProcedure procedure); // the newest runs first
// What can't wait for a crash report: runs once, as the first thing of a fatal end. The heap may be damaged.
void Processe_InstallEmergencyProcedure(TerminationProcedure procedure);
void Processe_InstallSharMemCleanUp(TerminationProcedure procedure);
void Processe_InstallSemaphorCleanUp(TerminationProcedure procedure);
void Processe_Exit(); // returns only when an exit is already under way
bool Processe_ExitUnderWay();
[[noreturn]] void Processe_CleanupAndExit();
// The handler of faults, on a stack of its own: the emergency procedure, the report, the termination
// procedures. A further fault goes on with the termination procedures that are left.
[[noreturn]] void Processe_AbortHandler(QLsignal signal);

// Who writes the report of a crash: installed by the crash reports' own module.
using CrashReporter = void (*)(std::string_view reason);
void Processe_InstallCrashReporter(CrashReporter reporter);

// The run file says that the program runs; a file "stopped" beside it keeps every program from starting.
bool Processe_CheckStopFile();
std::string Processe_RunFilename();          // empty without one
std::string Processe_RunFilenameOf(int pid); // of another process of this program
void Processe_RemoveRunFile();

// Signals.
using SignalHandler = void (*)(QLsignal signal);
void Processe_InstallSignalHandler(QLsignal signal, SignalHandler handler);
void Processe_InstallSignalHandlerConditionally(QLsignal signal, SignalHandler handler); // unless it has one
void Processe_SignalDefault(QLsignal signal);
void Processe_SignalIgnore(QLsignal signal);
void Processe_Pause();
int Processe_ErrnoOnSignal();

// Acts on a noted SIGTERM by the orderly exit. Every wait calls it: delays, selects, yields.
void Processe_ServeSignals();
bool Processe_TerminationRequested();

// Other processes.
void Processe_Kill(int pid, QLsignal signal);
bool Processe_IsAlive(int pid);
int Processe_GetPID();
int Processe_GetPPID();
int Processe_OriginalPID();
void Processe_Nice(int increment);
void Processe_SetPGrp();
int Processe_Fork(); // the child has its own run file and no termination procedures
[[noreturn]] void Processe_Exec(std::string_view file, std::span<const std::string> arguments);

// Shell commands; their arguments go through ShellQuote.
bool Processe_System(std::string_view command);                                  // did it fail?
enum class CommandResult : std::uint8_t { Success = 0, Failed = 1, NotRun = 2 }; // not started, or killed
CommandResult Processe_ExecuteCommand(std::string_view command, std::int32_t timeLimitMs); // 0: no limit

struct ProcessUsage {
    bool valid = false;
    double userTime = 0; // seconds
    double systemTime = 0;
    std::int64_t maxResidentSize = 0;
    std::int64_t swaps = 0;
    std::int64_t blocksIn = 0;
    std::int64_t blocksOut = 0;
};
int Processe_Wait(bool& failed); // the pid, or 0
int Processe_WaitPID(int pid, bool blocking, bool& failed);
int Processe_WaitWithRsrcUsage(bool& failed, ProcessUsage& usage);
extern std::int32_t Processe_lastExitCode; // raw status of the last wait or command
std::uint32_t Processe_LastExitCode();
bool Processe_TerminatedBySignal(std::int32_t status);

bool Processe_ReadProcString(std::string_view file, char fill, TextOut text);
bool Processe_GetProcCmdLine(int pid, TextOut commandLine);
bool Processe_IsApplicationAlive(int pid, std::string_view name);
