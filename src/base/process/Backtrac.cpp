#include "base/process/Backtrac.h"

#include "base/files/DirAcces.h"
#include "base/files/FileIO.h"
#include "base/memory/StrHash2.h"
#include "base/messages/Messages.h"
#include "base/process/Argument.h"
#include "base/process/Processe.h"
#include "base/process/UArgs.h"
#include "base/process/UCommon.h"
#include "base/process/Utility.h"
#include "base/process/Version.h"
#include "base/texts/SPrintf.h"

#include <array>
#include <cerrno>
#include <cstdlib>
#include <execinfo.h>
#include <span>
#include <unistd.h>

namespace {

constexpr std::size_t mostFrames = 200;
constexpr std::size_t longestInformation = 128;
constexpr int mostHarmlessReports = 4;

constinit bool done = false;
constinit int reports = 0;
constinit Lasting<Owned<StrHash2>> more;

std::string_view TypeName() {
    switch (Processe_ApplicationType()) {
    case ApplicationType::Gui:
        return "gui";
    case ApplicationType::Daemon:
        return "daemon";
    case ApplicationType::Batch:
        return "batch";
    }
    return "unknown";
}

std::string Descent() {
    const int first = Processe_OriginalPID(), parent = Processe_GetPPID();
    if (Processe_GetPID() == first) return "***process is no child\n";
    std::string text = SPrintf_Format("***process is direct child of %6d\n", parent);
    if (parent != first) text += SPrintf_Format("***process is grandchild of %6d\n", first);
    return text;
}

std::string CallStack() {
    std::array<void*, mostFrames> frames;
    errno = 0;
    const int count = backtrace(frames.data(), static_cast<int>(frames.size()));
    char** names = count > 0 ? backtrace_symbols(frames.data(), count) : nullptr;
    if (!names) {
        const std::uint32_t error = UCommon_Errno();
        return SPrintf_Format("backtrace() failed. errno = %d: %s\n", error, UCommon_StrError(error));
    }
    std::string text;
    for (const char* name : std::span(names, static_cast<std::size_t>(count))) text.append(name).append("\n");
    std::free(names);
    return text;
}

std::string Report(std::string_view signal) {
    std::string now, text;
    Utility_GetSysDateTimeLocalizedString(TimeText::DateAndTime, now);
    const auto line = [&text](std::string_view label, std::string_view value = {}) {
        text.append(label).append(value).append("\n");
    };
    line("***actual local date and time is ", now);
    line("***physical hostname is ", DirAcces_GetNodeName());
    line("***virtual hostname is ", DirAcces_GetMachineName());
    text += Descent();
    line("\n***application type: ", TypeName());
    line("\n***program was called like this:");
    text += Argument_GetBinaryName();
    for (std::size_t i = 1; i < UArgs_ArgC(); ++i) text.append(" ").append(UArgs_argv[i]);
    line("\n\n***program version: ", Version_GetVersionString());
    line("\n***program architecture: ", Version_GetVersionInfo().architecture);
    line("");
    if (!signal.empty()) line("***program got signal: ", std::string(signal) + "\n");
    line("***Backtrace looks as follows:");
    text += CallStack();
    line("***additional information follows:");
    std::string key, value;
    for (bool restart = true; *more && StrHash2_ReadEntry(**more, restart, key, value);)
        line("    " + key + " = ", value);
    line("***End of backtrace");
    return text;
}

std::string Environment() {
    std::string text = "\n***environment looks as follows:\n", name, value;
    for (std::size_t i = 0; DirAcces_GetNthEnvVar(i, name, value); ++i)
        text.append(name).append(" = ").append(value).append("\n");
    return text + "***End of environment\n";
}

void Tell(std::string_view text) {
    FileIO_Write(FileIO_stderr, text.data(), text.size());
}

std::string MakeFileName() {
    const std::string directory = DirAcces_IncludeSpecialPath(SpecialPath::Data, "backtraces");
    if (!DirAcces_Access(directory, AccessMode::Exists)) {
        DirAcces_MkDir(directory); // only this one: a data directory that has gone stays away
        DirAcces_ChMod(directory, 0777);
    }
    return DirAcces_IncludePath(directory,
                                SPrintf_Format("%s-%s-%06d_%1d.bt", DirAcces_GetMachineName(),
                                               Argument_GetBinaryName(), Processe_GetPID(), reports));
}

// A program that lost its descriptors somewhere: what it holds open says where.
void ListOpenFiles() {
    close(STDERR_FILENO + 1); // makes room
    const std::string command = SPrintf_Format("lsof -p %d", Processe_GetPID());
    Tell("File pool overflow (possibly a file descriptor leak)!!!\nMaybe '" + command +
         "' provides an indication of the reason:\n");
    if (Processe_System(command)) Tell(command + " failed!!!\n");
}

} // namespace

void Backtrac_Body() {
    if (done) return;
    done = true;
    Processe_InstallCrashReporter([](std::string_view signal) { Backtrac_Backtrace(signal, true); });
    // The first call loads a library, which a crashed program may no longer be able to do.
    void* frame;
    backtrace(&frame, 1);
}

void Backtrac_Backtrace(std::string_view signal, bool fatal) {
    if (!fatal && reports >= mostHarmlessReports) return;
    ++reports;
    if (fatal && !signal.empty()) Backtrac_AddMoreInt("UCommon.Errno()", Processe_ErrnoOnSignal());
    Backtrac_AddMoreInt("Messages.abortCount (error ignorelevel)",
                        static_cast<std::int32_t>(Messages_IgnoreLevel()));

    ErrorLevel level;
    const std::string text = Report(signal);
    Tell(text);
    const std::string name = MakeFileName();
    FileIO file = FileIO_CreatePrivate(name); // everybody may write in that directory
    if (!file) {
        const bool tooManyOpen = FileIO_ioError == ioTooManyOpen;
        Tell("!!! creation of backtracefile " + name + " failed\n");
        if (tooManyOpen) ListOpenFiles();
        return;
    }
    const std::string contents = fatal ? text + Environment() : text;
    FileIO_Write(file, contents.data(), contents.size());
    const bool written = FileIO_ioError == ioNone;
    FileIO_Close(file);
    if (!written || FileIO_ioError != ioNone) Tell("!!! writing of backtracefile " + name + " failed\n");
}

void Backtrac_AddMoreStr(std::string_view key, std::string_view value) {
    if (!*more) *more = StrHash2_Create(32, longestInformation, longestInformation);
    StrHash2_StoreEntry(**more, key.substr(0, longestInformation), value.substr(0, longestInformation));
}

void Backtrac_AddMoreInt(std::string_view key, std::int32_t value) {
    Backtrac_AddMoreStr(key, std::to_string(value));
}
