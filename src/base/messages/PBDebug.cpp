#include "base/messages/PBDebug.h"

#include "base/files/BFileIO.h"
#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/DebugFile.h"
#include "base/messages/Messages.h"
#include "base/process/Argument.h"
#include "base/process/Processe.h"
#include "base/process/Utility.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"

#include <cmath>
#include <csignal>
#include <ctime>
#include <spawn.h>
#include <string>
#include <unistd.h>

namespace {

constinit bool done = false;
constinit bool active = false;
constinit BFileIO callTimes;

std::string TextOf(std::int64_t seconds, const char* format) {
    const std::time_t time = seconds;
    tm parts{};
    localtime_r(&time, &parts);
    char text[40];
    return {text, std::strftime(text, sizeof text, format, &parts)};
}

std::string InTmp(std::string_view name) {
    return DirAcces_IncludeSpecialPath(SpecialPath::Temporary, name);
}

void WriteLine(double milliseconds, std::string_view text) {
    const auto seconds = static_cast<std::int64_t>(std::llround(milliseconds / 1000));
    const std::string date = TextOf(seconds, "%d-%b-%Y"), time = TextOf(seconds, "%H:%M:%S");
    ErrorLevel level;
    if (!callTimes) {
        callTimes = DebugFileCreateBuffered(InTmp(SPrintf_Format(
            "%s-%d-%s-%s-call-times.log", Argument_GetBinaryName(), Processe_GetPID(), date, time)));
    }
    if (!callTimes) return;
    BOutIn_WriteStringLn(callTimes, SPrintf_Format("%s %s  ", date, time).append(text));
    BFileIO_Flush(callTimes);
}

} // namespace

void PBDebug_Body() {
    if (done) return;
    done = true;
    const std::string program = Argument_GetBinaryName();
    active = (program == "K5V" || program == "K5VC" || program == "K5VD") &&
             DirAcces_CheckFlag("PRINTER_MORVICA_DEBUG");
}

double PBDebug_StartCall() {
    return active ? Utility_GetCurrentTimeMillis() : -1;
}

void PBDebug_EndCall(std::string_view name, std::string_view argument, double start, double threshold) {
    if (!active || start < 0) return;
    const double duration = Utility_GetCurrentTimeMillis() - start;
    if (duration > threshold)
        WriteLine(start, SPrintf_Format("%8.1f seconds  %s  %s", duration / 1000, name, argument));
}

void PBDebug_Write(std::string_view text) {
    if (active) WriteLine(Utility_GetCurrentTimeMillis(), text);
}

void PBDebug_WriteString(std::string_view label, std::string_view text) {
    PBDebug_Write(std::string(label).append(": ").append(text));
}

void PBDebug_WriteInt(std::string_view label, std::int32_t number) {
    PBDebug_WriteString(label, std::to_string(number));
}

int PBDebug_StartTrace(std::string_view tag) {
    if (!active) return -1;
    const int traced = Processe_GetPID();
    const std::string trace = InTmp(SPrintf_Format("%s-%d-%s.trace", Argument_GetBinaryName(), traced, tag));
    std::string openFiles = trace;
    SFilMisc_StripAnySuffix(openFiles);
    SFilMisc_RequireSuffix(openFiles, ".lsof");
    std::string command = SPrintf_Format(" ( lsof -p %d >%s & ) ; strace -p %d -s 128 -tt -T 2>%s", traced,
                                         ShellQuote(openFiles), traced, ShellQuote(trace));
    ErrorLevel level;
    for (const std::string& name : {openFiles, trace}) // the shell would write behind a link
        if (!FileIO_Guard(FileIO_CreatePrivate(name))) return -1;
    // The child leads its group when this returns, so that an end that follows at once reaches it.
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP);
    char shell[] = "sh", option[] = "-c";
    char* const arguments[] = {shell, option, command.data(), nullptr};
    int child = -1;
    if (posix_spawn(&child, "/bin/sh", nullptr, &attributes, arguments, environ) != 0) child = -1;
    posix_spawnattr_destroy(&attributes);
    return child;
}

void PBDebug_EndTrace(int pid) {
    if (pid <= 0) return;
    ErrorLevel level;
    Processe_Kill(-pid, QLsignal::Term);
    bool failed = false;
    Processe_WaitPID(pid, true, failed);
}
