// The part of Processe that deals with other processes.

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/messages/PBDebug.h"
#include "base/process/Processe.h"
#include "base/process/Utility.h"
#include "base/texts/StringOp.h"

#include <array>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

constinit std::int32_t Processe_lastExitCode = 0;

namespace {

// The end of every wait. Without a child, `pid` is what the system call returned.
int Ended(int pid, int status, bool& failed) {
    if (pid > 0) {
        Processe_lastExitCode = status;
        failed = status != 0;
        return pid;
    }
    failed = true;
    if (pid < 0 && errno == EINTR) {
        Processe_prError = prInterrupted;
        Processe_ServeSignals();
    } else if (pid < 0 && errno == ECHILD) {
        Processe_prError = prNoChild;
    } else {
        Processe_Error(prFailed);
    }
    return 0;
}

// Like system(), which would sit out a request to end the program. The answer is the shell's status.
int RunShell(std::string command) {
    char shell[] = "sh", option[] = "-c";
    char* const arguments[] = {shell, option, command.data(), nullptr};
    pid_t pid = 0;
    if (posix_spawn(&pid, "/bin/sh", nullptr, nullptr, arguments, environ) != 0) return W_EXITCODE(127, 0);
    int status = 0;
    do {
        Processe_ServeSignals();
        if (waitpid(pid, &status, 0) == pid) return status;
    } while (errno == EINTR);
    return -1;
}

double Seconds(const timeval& time) {
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
}

} // namespace

void Processe_Kill(int pid, QLsignal signal) {
    Processe_prError = prNone;
    if (::kill(pid, Processe_MapACsignal2OSsignal(signal)) == 0) return;
    Processe_Error(errno == EPERM ? prNotPermitted : errno == ESRCH ? prNoSuchProcess : prFailed);
}

bool Processe_IsAlive(int pid) {
    return ::kill(pid, 0) == 0 || errno == EPERM;
}

int Processe_GetPID() {
    return ::getpid();
}

int Processe_GetPPID() {
    return ::getppid();
}

void Processe_Nice(int increment) {
    Processe_prError = prNone;
    errno = 0; // -1 may also be the new priority
    if (::nice(increment) == -1 && errno != 0) Processe_Error(errno == EPERM ? prNotPermitted : prFailed);
}

void Processe_SetPGrp() {
    Processe_prError = prNone;
    if (::setpgid(0, 0) != 0) Processe_Error(errno == EPERM ? prNotPermitted : prFailed);
}

void Processe_Exec(std::string_view file, std::span<const std::string> arguments) {
    Processe_RemoveRunFile();
    if (!arguments.empty()) {
        std::vector<char*> pointers;
        for (const std::string& argument : arguments) pointers.push_back(const_cast<char*>(argument.c_str()));
        pointers.push_back(nullptr);
        std::fflush(nullptr);
        ::execvp(std::string(file).c_str(), pointers.data());
    }
    Processe_SetExitStatus(ExitStatus::Error);
    Processe_Exit();
    ::_exit(static_cast<int>(ExitStatus::Error)); // the exit was under way already
}

bool Processe_System(std::string_view command) {
    Processe_prError = prNone;
    const double start = PBDebug_StartCall();
    std::fflush(nullptr); // what the command writes comes behind what was written before
    Processe_lastExitCode = RunShell(std::string(UpToNul(command)));
    PBDebug_EndCall("Processe.System()", command, start, 5000);
    Processe_ServeSignals();
    return Processe_lastExitCode != 0;
}

CommandResult Processe_ExecuteCommand(std::string_view command, std::int32_t timeLimitMs) {
    if (timeLimitMs <= 0) return Processe_System(command) ? CommandResult::Failed : CommandResult::Success;

    ErrorLevel level;
    const int pid = Processe_Fork();
    if (pid < 0) return CommandResult::NotRun;
    if (pid == 0)
        Processe_Exec("/bin/sh", std::array<std::string, 3>{"sh", "-c", std::string(UpToNul(command))});

    constexpr std::int32_t step = 32;
    bool killed = false;
    bool failed = false;
    for (std::int32_t left = timeLimitMs; Processe_WaitPID(pid, false, failed) != pid;) {
        if (Processe_prError == prNoChild) return CommandResult::Failed; // its status was thrown away
        Utility_Delay(step);
        if (left >= 0) left -= step;
        if (left >= 0 || killed) continue;
        Processe_Kill(pid, QLsignal::Kill);
        killed = Processe_prError == prNone;
    }
    if (killed) {
        Processe_prError = prTimeLimit;
        return CommandResult::NotRun;
    }
    return failed ? CommandResult::Failed : CommandResult::Success;
}

int Processe_Wait(bool& failed) {
    Processe_prError = prNone;
    int status = 0;
    const int pid = ::wait(&status);
    return Ended(pid, status, failed);
}

int Processe_WaitPID(int pid, bool blocking, bool& failed) {
    Processe_prError = prNone;
    int status = 0;
    const int ended = ::waitpid(pid, &status, blocking ? 0 : WNOHANG);
    if (ended == 0 && !blocking) {
        failed = false;
        return 0;
    }
    if (ended > 0 && Processe_TerminatedBySignal(status)) DirAcces_RemoveFile(Processe_RunFilenameOf(ended));
    return Ended(ended, status, failed);
}

int Processe_WaitWithRsrcUsage(bool& failed, ProcessUsage& usage) {
    Processe_prError = prNone;
    usage = {};
    int status = 0;
    rusage resources = {};
    const int pid = ::wait4(-1, &status, 0, &resources);
    if (pid > 0) {
        usage = {.valid = true,
                 .userTime = Seconds(resources.ru_utime),
                 .systemTime = Seconds(resources.ru_stime),
                 .maxResidentSize = resources.ru_maxrss,
                 .swaps = resources.ru_nswap,
                 .blocksIn = resources.ru_inblock,
                 .blocksOut = resources.ru_oublock};
    }
    return Ended(pid, status, failed);
}

std::uint32_t Processe_LastExitCode() {
    return static_cast<std::uint32_t>(Processe_lastExitCode) >> 8 & 0xFF;
}

bool Processe_TerminatedBySignal(std::int32_t status) {
    return WIFSIGNALED(status);
}

bool Processe_ReadProcString(std::string_view file, char fill, TextOut text) {
    std::FILE* stream = std::fopen(std::string(file).c_str(), "rbe");
    if (!stream) return false;
    std::string content;
    for (int c; content.size() < text.capacity() && (c = std::getc(stream)) != EOF;) {
        content += c == 0 ? fill : static_cast<char>(c);
    }
    std::fclose(stream);
    text.set(content);
    return !content.empty();
}

bool Processe_GetProcCmdLine(int pid, TextOut commandLine) {
    const bool found = Processe_ReadProcString("/proc/" + std::to_string(pid) + "/cmdline", ' ', commandLine);
    StringOp_LRStrip(commandLine);
    return found;
}

bool Processe_IsApplicationAlive(int pid, std::string_view name) {
    if (!Processe_IsAlive(pid)) return false;
    name = UpToNul(name);
    std::string commandLine;
    if (name.empty() || !Processe_GetProcCmdLine(pid, commandLine)) return true;
    const std::size_t at = commandLine.find(name);
    if (at == npos || (at > 0 && commandLine[at - 1] != '/' && commandLine[at - 1] != ' ')) return false;
    const std::size_t end = at + name.size();
    return end == commandLine.size() || commandLine[end] == ' ';
}
