// Errors, the status of files, and the operations on files and directories.
#include "base/files/DirAcces.h"

#include "base/files/FileReplacement.h"
#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/process/Processe.h"
#include "base/process/UArgs.h"
#include "base/texts/StringOp.h"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

std::uint8_t DirAcces_dirError = dirNone;

namespace {

constinit bool done = false;

DirError CodeOf(int systemError) {
    switch (systemError) {
    case 0:
        return dirNone;
    case ENOENT:
        return dirNotFound;
    case EEXIST:
        return dirExists;
    case ENOTDIR:
        return dirNotADirectory;
    case EPERM:
    case EACCES:
    case EROFS:
        return dirNotPermitted;
    case ENXIO:
    case E2BIG:
    case EBADF:
        return dirFailed;
    case EXDEV:
        return dirOtherFileSystem;
    default:
        return dirOther;
    }
}

void Raise(int shownCode) {
    Messages_SupplyAdditionalInfo("DirAcces.Error : code = " + std::to_string(shownCode));
    Messages_Error("DirAcces", DirAcces_dirError);
}

void Fail(int systemError, std::string_view path) {
    Messages_SupplyAdditionalInfo(path);
    DirAcces_Error(systemError);
}

void Refuse(DirError code, std::string_view path) {
    Messages_SupplyAdditionalInfo(path);
    DirAcces_DirError(code);
}

// Takes the result of a system call as its argument: the call's error number is still there.
void Check(int result, std::string_view path) {
    const int error = result == 0 ? 0 : errno;
    DirAcces_dirError = dirNone;
    if (error != 0) Fail(error, path);
}

// Runs an operation that raises; did it succeed?
template <class Operation> bool Succeeds(Operation operation) {
    ErrorLevel level;
    operation();
    return !level.Catch() && DirAcces_dirError == dirNone;
}

enum class Links { Follow, Read };

// The system error, or 0.
int ReadStatus(std::string_view path, Links links, struct stat& status) {
    const int flags = links == Links::Follow ? 0 : AT_SYMLINK_NOFOLLOW;
    return fstatat(AT_FDCWD, std::string(path).c_str(), &status, flags) == 0 ? 0 : errno;
}

void Fill(DirEntry& entry, std::string_view name, const struct stat& status) {
    entry.name = name;
    entry.size = static_cast<double>(status.st_size);
    entry.size64 = status.st_size;
    Utility_LocalTime(status.st_mtime, entry.date, entry.time);
    entry.date.weekday = 0;
    entry.accessTime = status.st_atime;
    entry.changeTime = status.st_ctime;
    entry.modifyTime = status.st_mtime;
    entry.isDirectory = S_ISDIR(status.st_mode);
    entry.isSymlink = S_ISLNK(status.st_mode);
    entry.mode = status.st_mode;
    entry.uid = status.st_uid;
    entry.gid = status.st_gid;
    entry.links = static_cast<std::uint32_t>(status.st_nlink);
    entry.inode = status.st_ino;
    entry.device = status.st_dev;
}

void StatusOf(std::string_view path, Links links, DirEntry& entry) {
    DirAcces_dirError = dirNone;
    struct stat status;
    if (const int error = ReadStatus(path, links, status)) return Fail(error, path);
    Fill(entry, path, status);
}

bool SameFile(const struct stat& a, const struct stat& b) {
    return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

std::string InDirectory(std::string_view directory, std::string_view file) {
    std::string parent, name;
    DirAcces_ExcludePath(file, parent, name);
    return DirAcces_IncludePath(directory, name);
}

// Did all of it arrive? The reasons of a failure stay, as the explanation of the error that follows.
bool CopyContents(std::string_view source, std::string_view target) {
    ErrorLevel level;
    const FileIO_Guard input(FileIO_Open(source, FileAccessMode::Read));
    FileIO output = input ? FileIO_Create(target, FileAccessMode::Write) : FileIO_Nil();
    bool copied = bool(output);
    std::vector<std::byte> buffer(65536);
    for (bool more = copied; more;) {
        FileIO_Read(input, buffer.data(), buffer.size());
        const std::size_t count = FileIO_bytesTransferred;
        copied = FileIO_ioError == ioNone || FileIO_ioError == ioEndOfFile;
        more = copied && count == buffer.size();
        if (copied && count > 0) {
            FileIO_Write(output, buffer.data(), count);
            copied = FileIO_ioError == ioNone && FileIO_bytesTransferred == count;
            more = more && copied;
        }
    }
    if (output) {
        FileIO_Close(output);
        copied = copied && FileIO_ioError == ioNone; // a network disk tells here that it is full
    }
    level.End();
    return copied;
}

// An empty file in the directory, with the permissions of any new file.
int MakeTemporary(std::string& path, std::string_view directory) {
    path = DirAcces_IncludePath(directory, ".moving-XXXXXX");
    const int descriptor = mkostemp(path.data(), O_CLOEXEC);
    if (descriptor < 0) return errno;
    const mode_t mask = umask(0);
    umask(mask);
    fchmod(descriptor, 0666 & ~mask);
    close(descriptor);
    return 0;
}

// The target is replaced only when all of the source has arrived beside it.
void MoveAcross(std::string_view source, std::string_view target, std::string_view directory) {
    std::string temporary;
    if (const int error = MakeTemporary(temporary, directory)) return Fail(error, directory);
    if (!CopyContents(source, temporary)) {
        unlink(temporary.c_str());
        return Refuse(dirFailed, target);
    }
    if (rename(temporary.c_str(), std::string(target).c_str()) != 0) {
        const int error = errno;
        unlink(temporary.c_str());
        return Fail(error, target);
    }
    DirAcces_Remove(source);
}

// By a hard link, so that an existing file is never replaced. The system error, or 0.
int LinkAndRemove(const std::string& oldName, const std::string& newName) {
    if (link(oldName.c_str(), newName.c_str()) != 0) return errno;
    if (unlink(oldName.c_str()) == 0) return 0;
    const int error = errno;
    unlink(newName.c_str());
    return error;
}

} // namespace

void DirAcces_Body() {
    if (done) return;
    done = true;
    UArgs_Body();
    Messages_Body();
    Processe_Body();
    Utility_Body();
    BConvert_Body();
    FileIO_Body();
    BFileIO_Body();
    DirAcces_dirError = dirNone;
}

void DirAcces_Error(int systemError) {
    DirAcces_dirError = CodeOf(systemError);
    if (systemError != 0) Raise(systemError);
}

void DirAcces_DirError(std::uint8_t code) {
    DirAcces_dirError = std::min<std::uint8_t>(code, dirFailed);
    Raise(100 + code);
}

void DirAcces_FileStatN(std::string_view path, DirEntry& entry) {
    StatusOf(path, Links::Follow, entry);
}

void DirAcces_LFileStatN(std::string_view path, DirEntry& entry) {
    StatusOf(path, Links::Read, entry);
}

void DirAcces_FileStatF(FileIO file, DirEntry& entry) {
    DirAcces_dirError = dirNone;
    struct stat status;
    if (fstat(FileIO_FileToInt(file), &status) != 0) return DirAcces_Error(errno);
    Fill(entry, "", status);
}

bool DirAcces_IsRegularFile(const DirEntry& entry) {
    return S_ISREG(entry.mode);
}
bool DirAcces_IsDirectory(const DirEntry& entry) {
    return S_ISDIR(entry.mode);
}
bool DirAcces_IsFifo(const DirEntry& entry) {
    return S_ISFIFO(entry.mode);
}
bool DirAcces_IsSymlink(const DirEntry& entry) {
    return S_ISLNK(entry.mode);
}
bool DirAcces_IsBlockSpecial(const DirEntry& entry) {
    return S_ISBLK(entry.mode);
}
bool DirAcces_IsCharacterSpecial(const DirEntry& entry) {
    return S_ISCHR(entry.mode);
}
bool DirAcces_IsSocket(const DirEntry& entry) {
    return S_ISSOCK(entry.mode);
}

bool DirAcces_Access(std::string_view path, AccessMode mode) {
    static constexpr int modes[] = {R_OK, W_OK, X_OK, F_OK};
    return access(std::string(path).c_str(), modes[static_cast<std::size_t>(mode)]) == 0;
}

std::int64_t DirAcces_LastModified(std::string_view path) {
    struct stat status;
    return ReadStatus(path, Links::Follow, status) == 0 ? status.st_mtime : -1;
}

bool DirAcces_OnSameFilesystem(std::string_view a, std::string_view b) {
    struct stat ofA, ofB;
    return ReadStatus(a, Links::Follow, ofA) == 0 && ReadStatus(b, Links::Follow, ofB) == 0 &&
           ofA.st_dev == ofB.st_dev;
}

bool DirAcces_FilesEqual(std::string_view a, std::string_view b) {
    DirAcces_dirError = dirNone;
    if (a == b) return true;
    struct stat ofA, ofB;
    int error = ReadStatus(a, Links::Follow, ofA);
    if (error == 0) error = ReadStatus(b, Links::Follow, ofB);
    DirAcces_dirError = CodeOf(error);
    return error == 0 && SameFile(ofA, ofB);
}

std::string DirAcces_ReadLink(std::string_view path) {
    DirAcces_dirError = dirNone;
    struct stat status;
    if (ReadStatus(path, Links::Read, status) != 0 || !S_ISLNK(status.st_mode)) return std::string(path);
    std::error_code error;
    const std::filesystem::path target = std::filesystem::read_symlink(std::string(path), error);
    if (!error) return target.native();
    Fail(error.value(), path);
    return std::string(path);
}

bool DirAcces_RealPath(std::string_view path, std::string& resolved) {
    std::string own(path);
    char* found = realpath(own.c_str(), nullptr);
    DirAcces_dirError = CodeOf(found ? 0 : errno);
    resolved = found ? std::string(found) : std::move(own);
    std::free(found);
    return DirAcces_dirError == dirNone;
}

void DirAcces_Rename(std::string_view oldName, std::string_view newName) {
    DirAcces_dirError = dirNone;
    if (const int error = LinkAndRemove(std::string(oldName), std::string(newName))) Fail(error, newName);
}

void DirAcces_AtomicRename(std::string_view oldName, std::string_view newName) {
    Check(rename(std::string(oldName).c_str(), std::string(newName).c_str()), newName);
}

void DirAcces_Remove(std::string_view path) {
    Check(unlink(std::string(path).c_str()), path);
}

void DirAcces_Link(std::string_view oldName, std::string_view newName) {
    DirAcces_dirError = dirNone;
    if (link(std::string(oldName).c_str(), std::string(newName).c_str()) != 0) DirAcces_Error(errno);
}

void DirAcces_Symlink(std::string_view target, std::string_view linkName) {
    DirAcces_dirError = dirNone;
    if (symlink(std::string(target).c_str(), std::string(linkName).c_str()) != 0) DirAcces_Error(errno);
}

void DirAcces_Touch(std::string_view path) {
    if (!DirAcces_TouchFile(path, true)) DirAcces_DirError(DirAcces_dirError);
}

void DirAcces_ChTimes(std::string_view path, std::int64_t accessTime, std::int64_t modifyTime) {
    const timespec times[] = {{accessTime, 0}, {modifyTime, 0}};
    Check(utimensat(AT_FDCWD, std::string(path).c_str(), times, 0), path);
}

void DirAcces_ChTime(std::string_view path, std::int64_t time) {
    DirAcces_ChTimes(path, time, time);
}

void DirAcces_MkNod(std::string_view path, std::uint32_t mode, std::uint64_t device) {
    Check(mknod(std::string(path).c_str(), mode, device), path);
}

void DirAcces_ChMod(std::string_view path, std::uint32_t mode) {
    Check(chmod(std::string(path).c_str(), mode), path);
}

void DirAcces_MkDir(std::string_view path) {
    DirAcces_dirError = dirNone;
    if (mkdir(std::string(path).c_str(), 0777) != 0) {
        const int error = errno;
        struct stat status;
        const bool directory = ReadStatus(path, Links::Follow, status) == 0 && S_ISDIR(status.st_mode);
        return error == EEXIST && directory ? Refuse(dirDirectoryExists, path) : Fail(error, path);
    }
    // Disks mounted below this directory show a new directory to others only after a moment.
    std::string resolved;
    if (DirAcces_RealPath(path, resolved) && resolved.starts_with("/mntmkdirbug/")) Utility_Delay(1000);
    DirAcces_dirError = dirNone;
}

void DirAcces_RmDir(std::string_view path) {
    DirAcces_dirError = dirNone;
    if (rmdir(std::string(path).c_str()) == 0) return;
    const int error = errno;
    return error == ENOTEMPTY || error == EEXIST ? Refuse(dirNotEmpty, path) : Fail(error, path);
}

void DirAcces_Copy(std::string_view source, std::string_view target) {
    DirAcces_dirError = dirNone;
    struct stat from, to;
    if (const int error = ReadStatus(source, Links::Follow, from)) return Fail(error, source);
    if (S_ISDIR(from.st_mode)) return Refuse(dirNotPermitted, source);

    std::string goal(target);
    int error = ReadStatus(goal, Links::Follow, to);
    if (error == 0 && S_ISDIR(to.st_mode)) {
        goal = InDirectory(goal, source);
        error = ReadStatus(goal, Links::Follow, to);
    }
    if (error != 0 && error != ENOENT) return Fail(error, goal);
    if (error == 0 && SameFile(from, to)) return Refuse(dirExists, goal);
    const bool linked = error == 0 && S_ISREG(to.st_mode) && to.st_nlink > 1;
    if (!(linked ? FileReplacement_Copy : CopyContents)(source, goal)) Refuse(dirFailed, goal);
}

void DirAcces_Move(std::string_view source, std::string_view target) {
    DirAcces_dirError = dirNone;
    struct stat from, to;
    if (const int error = ReadStatus(source, Links::Follow, from)) return Fail(error, source);
    if (S_ISDIR(from.st_mode)) return Refuse(dirNotPermitted, source);

    int error = ReadStatus(target, Links::Follow, to);
    const bool replaces = error == 0;
    if (replaces && S_ISDIR(to.st_mode)) return DirAcces_Move(source, InDirectory(target, source));
    if (replaces && SameFile(from, to)) return Refuse(dirExists, target);
    if (!replaces && error != ENOENT) return Fail(error, target);

    std::string directory, name;
    DirAcces_ExcludePath(target, directory, name);
    if (directory.empty()) directory = ".";
    if (!replaces) error = ReadStatus(directory, Links::Follow, to);
    if (error != 0) return Fail(error, directory);

    if (from.st_dev == to.st_dev) {
        const std::string oldName(source), newName(target);
        if (rename(oldName.c_str(), newName.c_str()) == 0) return;
        error = errno;
        if (error != EXDEV && !replaces) error = LinkAndRemove(oldName, newName);
        if (error == 0) return;
        if (error != EXDEV) return Refuse(CodeOf(error), target);
    }
    MoveAcross(source, target, directory);
}

bool DirAcces_TouchFile(std::string_view path, bool create) {
    const std::string name(path);
    int error = utimensat(AT_FDCWD, name.c_str(), nullptr, 0) == 0 ? 0 : errno;
    if (error == ENOENT && create) {
        const int descriptor = open(name.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666);
        error = descriptor >= 0 ? 0 : errno;
        if (descriptor >= 0) close(descriptor);
    }
    DirAcces_dirError = CodeOf(error);
    return error == 0;
}

bool DirAcces_RemoveFile(std::string_view path) {
    return Succeeds([&] { DirAcces_Remove(path); }) || DirAcces_dirError == dirNotFound;
}

bool DirAcces_LinkFile(std::string_view oldName, std::string_view newName) {
    return Succeeds([&] { DirAcces_Link(oldName, newName); });
}

bool DirAcces_CopyFile(std::string_view source, std::string_view target) {
    return Succeeds([&] { DirAcces_Copy(source, target); });
}

bool DirAcces_MoveFile(std::string_view source, std::string_view target) {
    return Succeeds([&] { DirAcces_Move(source, target); });
}

bool DirAcces_RecursiveMkDir(std::string_view path, std::uint32_t mode) {
    if (path.empty() || path == "/") return true;
    std::string parent, name;
    DirAcces_ExcludePath(path, parent, name);
    if (!parent.empty() && !DirAcces_Access(parent, AccessMode::Exists) &&
        !DirAcces_RecursiveMkDir(parent, mode)) {
        return false;
    }
    if (!Succeeds([&] { DirAcces_MkDir(path); }) && DirAcces_dirError != dirDirectoryExists) return false;
    return mode == 0 || Succeeds([&] { DirAcces_ChMod(path, mode); });
}
