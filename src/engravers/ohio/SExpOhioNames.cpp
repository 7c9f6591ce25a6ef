// Numbered names of layouts, for processes on all machines that share the directories.
#include "engravers/ohio/SExpOhio.h"

#include "base/FunctionRef.h"
#include "base/files/DirAcces.h"
#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/process/Processe.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "containers/text/FollowedFile.h"
#include "engravers/EngraverFiles.h"
#include "ipc/SRM.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr std::uint32_t lastOfSite = 9999999;
constexpr std::uint32_t firstFree = 1025, lastFree = 65535;
constexpr std::int64_t secondsOfALock = 31; // after which one from another machine counts as left over

std::string SiteCounter() {
    return DirAcces_IncludeSpecialPath(SpecialPath::Customer, ".gs900.counter");
}

std::string ExportDirectory() {
    return DirAcces_IncludeSpecialPath(SpecialPath::Projects, SExpOhio_exportDirectoryConst);
}

std::string Numbered(std::string_view directory, std::uint32_t number) {
    return DirAcces_IncludePath(directory, std::to_string(number).append(SExpOhio_exportSuffixConst));
}

// In place, for others wait on this very file. It is never shortened.
bool Rewrite(FileIO counter, std::string_view text) {
    FileIO_Seek64(counter, 0, SeekOrigin::Start);
    return FileIO_ioError == ioNone && OutIn_WriteString(counter, text);
}

bool Reserve(std::string_view pattern) {
    for (int tries = 0; tries < 19; ++tries) {
        if (SRM_Reserve(pattern, SRMAtDeath::IsReleased)) return true;
        if (SRM_error == rmNoConnection) break;
        Utility_Delay(250);
    }
    return false;
}

// ---- The counter of a directory ----

// Never empties it: another process may have made it, and counted, a moment ago.
FileIO OpenCounter(const std::string& path) {
    if (const int made = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666); made >= 0) {
        fchmod(made, 0666);
        close(made);
    }
    return FileIO_Open(path, FileAccessMode::ReadWrite);
}

bool TryForASecond(FunctionRef<bool()> lock) {
    for (int tries = 0; tries < 10; ++tries) {
        if (lock()) return true;
        Utility_Delay(100);
    }
    return false;
}

bool IsValid(const std::string& lock, std::int64_t now) {
    if (std::vector<std::string> lines; EngraverFiles_ReadLines(lock, lines) && !lines.empty()) {
        std::string_view line = lines[0];
        std::int32_t pid = -1;
        if (StringOp_NextWord(line) == DirAcces_GetMachineName() && BConvert_StrToInt(line, pid) && pid >= 0)
            return Processe_IsAlive(pid);
    }
    const std::int64_t made = DirAcces_LastModified(lock);
    return made < 0 || now - made < secondsOfALock;
}

// Of those who give their own file the lock's name, only one succeeds.
bool TakeLockFile(const std::string& lock) {
    const std::string host = DirAcces_GetMachineName();
    const std::string own = SPrintf_Format("%s.%d@%s", lock, Processe_GetPID(), host);
    if (!EngraverFiles_Save(own, SPrintf_Format("%s %d\n", host, Processe_GetPID()))) return false;
    const std::int64_t now = DirAcces_LastModified(own); // by the file server's clock, like the lock's time
    const auto rename = [&] {
        DirAcces_Rename(own, lock);
        return DirAcces_dirError == dirNone;
    };
    const bool taken = TryForASecond([&] {
        if (rename()) return true;
        if (DirAcces_dirError != dirExists) return false;
        const FileStamp judged = FileStamp::Of(lock);
        if (IsValid(lock, now) || FileStamp::Of(lock) != judged)
            return false; // its holder may just have left
        OutIn_WriteStringLn(FileIO_StdErr(), "Invalid lock");
        DirAcces_RemoveFile(lock);
        return rename();
    });
    if (!taken) DirAcces_RemoveFile(own);
    return taken;
}

// Under the lock.
std::string NextFreeName(std::string_view directory, FileIO counter) {
    std::uint32_t number = 0;
    OutIn_ReadCard(counter, number);
    for (std::uint32_t left = lastFree - firstFree + 1; left > 0; --left) {
        number = number >= firstFree && number < lastFree ? number + 1 : firstFree;
        const std::string name = Numbered(directory, number);
        if (!DirAcces_Access(name, AccessMode::Exists))
            return Rewrite(counter, std::to_string(number)) ? name : "";
    }
    return "";
}

} // namespace

bool SExpOhio_CreateLayoutName(std::string& path) {
    path.clear();
    std::string pattern = "*:" + SiteCounter();
    SRM_UpdateResource(pattern);
    const ErrorLevel level;
    if (Reserve(pattern)) {
        if (std::uint32_t number = 0; SExpOhio_GetCounter(number)) path = Numbered(ExportDirectory(), number);
        SRM_Release(pattern);
    }
    SExpOhio_error = path.empty() ? ohioNoNumber : ohioNone;
    return !path.empty();
}

bool SExpOhio_GetCounter(std::uint32_t& counter) {
    const auto fail = [](std::uint8_t ioError) {
        SExpOhio_FileError(ioError);
        return false;
    };
    SExpOhio_error = ohioNone;
    counter = 1;
    const ErrorLevel level;
    FileIO_Guard guard(FileIO_Open(SiteCounter(), FileAccessMode::ReadWrite));
    if (!guard && FileIO_ioError != ioNotFound) return fail(FileIO_ioError);
    if (!guard) return EngraverFiles_Save(SiteCounter(), "1\n") || fail(EngraverFiles_ioError);

    std::uint32_t last = 0;
    if (!OutIn_ReadCard(guard, last)) {
        SExpOhio_error = ohioBadCounter;
        return false;
    }
    if (last < lastOfSite) counter = last + 1;
    if (!Rewrite(guard, std::to_string(counter) + "\n")) return fail(FileIO_ioError);
    FileIO file = guard.release();
    FileIO_Close(file);
    return FileIO_ioError == ioNone || fail(FileIO_ioError);
}

bool SExpOhio_AssertOutDirIsWritable() {
    const std::string directory = ExportDirectory();
    const ErrorLevel level;
    const auto done = [] { return DirAcces_dirError == dirNone; };
    DirEntry entry;
    DirAcces_FileStatN(directory, entry);
    if (DirAcces_dirError == dirNotPermitted) {
        DirAcces_ChMod(directory, 0777);
        if (done()) DirAcces_FileStatN(directory, entry);
    }
    const bool missing = DirAcces_dirError == dirNotFound || DirAcces_dirError == dirNotADirectory;
    if (!missing && !done()) return false;
    if (missing || !entry.isDirectory) {
        if (!missing && !DirAcces_RemoveFile(directory)) return false;
        DirAcces_MkDir(directory); // another process may be faster
        DirAcces_FileStatN(directory, entry);
        if (!done() || !entry.isDirectory) return false;
    }
    if ((entry.mode & 0777) != 0777) DirAcces_ChMod(directory, 0777);
    return done();
}

std::string SExpOhio_GetFreeName(std::string_view directory, SExpOhioLocking locking) {
    const ErrorLevel level;
    const std::string path = DirAcces_IncludePath(directory, ".counter");
    const std::string lock = path + ".lock";
    const bool byLockFile = locking == SExpOhioLocking::LockFile;
    if (byLockFile && !TakeLockFile(lock)) return "";

    std::string name;
    FileIO counter = OpenCounter(path);
    if (counter && (byLockFile || TryForASecond([&] { return FileIO_TestAndLock(counter); })))
        name = NextFreeName(directory, counter);
    FileIO_Close(counter); // which unlocks it
    if (FileIO_ioError != ioNone) name.clear();
    if (byLockFile) DirAcces_RemoveFile(lock);
    return name;
}

bool SExpOhio_RemoveFile(std::string_view path) {
    return DirAcces_RemoveFile(path);
}
