#include "base/files/FileIO.h"

#include "base/Owned.h"
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "base/process/UCommon.h"
#include "base/texts/SPrintf.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <string>
#include <sys/file.h>
#include <unistd.h>
#include <vector>

std::uint8_t FileIO_ioError = ioNone;
std::size_t FileIO_bytesTransferred = 0;

namespace {

struct Entry {
    bool open = false;
    bool pushedBack = false; // the last character is delivered again
    bool terminal = false;   // has no position
    bool flocked = false;    // by this process, with flock
    char last = '\0';
};

// One entry for each descriptor number, whether this module opened it or not.
struct Pool {
    std::vector<Entry> entries = std::vector<Entry>(1024);
    Pool() {
        for (int descriptor = 0; descriptor < 3; ++descriptor) {
            Entry& entry = entries[static_cast<std::size_t>(descriptor)];
            entry.open = true;
            entry.terminal = isatty(descriptor) == 1;
        }
    }
};
constinit Lasting<Pool> pool;

Entry* Find(FileIO file) {
    std::vector<Entry>& entries = pool->entries;
    const auto index = static_cast<std::size_t>(file.descriptor);
    return file && index < entries.size() ? &entries[index] : nullptr;
}

Entry& Register(int descriptor) {
    FileIO_EnsureFilePoolSize(descriptor);
    Entry& entry = pool->entries[static_cast<std::size_t>(descriptor)];
    entry = Entry{.open = true};
    return entry;
}

// Clears the error variable; null, with the error raised, for a file that isn't open.
Entry* Opened(FileIO file) {
    FileIO_ioError = ioNone;
    Entry* entry = Find(file);
    if (entry && entry->open) return entry;
    FileIO_IOError(ioNotOpen, "");
    return nullptr;
}

std::string NameOf(FileIO file) {
    if (!Find(file)) return "";
    char name[1024];
    const std::string link = "/proc/self/fd/" + std::to_string(file.descriptor);
    const ssize_t length = readlink(link.c_str(), name, sizeof name);
    return {name, static_cast<std::size_t>(length > 0 ? length : 0)};
}

void Raise(std::uint8_t code, std::string_view name, int systemError) {
    FileIO_ioError = code;
    if (code <= ioEndOfFile) return;
    if (!name.empty()) {
        std::string text;
        Messages_GetMsg("FileIO", 1, text);
        Messages_SupplyAdditionalInfo(text.append(name).append("' "));
        FileIO_ioError = code; // reading the catalogue may have opened files
    }
    if (systemError != 0) {
        Messages_SupplyAdditionalInfo(
            SPrintf_Format("internal error %d : %s", systemError, std::strerror(systemError)));
    }
    Messages_Error("FileIO", code);
    FileIO_ioError = code;
}

FileIO Opened(int descriptor, std::string_view name) {
    if (descriptor < 0) {
        Raise(FileIO_CodeOf(errno), name, errno);
        return {};
    }
    FileIO_EnsureFilePoolSize(descriptor);
    if (Find({descriptor})->open) {
        // Somebody closed the number behind this module's back and may still use it. The new file keeps it
        // occupied, so that the next one gets another.
        FileIO_IOError(ioTooManyOpen, name);
        return {};
    }
    Register(descriptor);
    return {descriptor};
}

// A signal has come while a call waited; it is served, and the call can be made again.
bool Interrupted() {
    if (errno != EINTR) return false;
    Processe_ServeSignals();
    return true;
}

FileIO OpenPath(std::string_view name, int flags) {
    while (true) {
        const int descriptor = open(std::string(name).c_str(), flags | O_CLOEXEC, 0666);
        if (descriptor >= 0 || !Interrupted()) return Opened(descriptor, name); // a named pipe waits
    }
}

// ---- Locks ---------------------------------------------------------------------------------------

enum class LockCommand : std::uint8_t { Unlock, Lock, TestAndLock, Test };

bool WholeFileLocks() {
    static const bool on = DirAcces_CheckFlag("USE_FLOCK_INSTEAD_OF_LOCKF");
    return on;
}

bool Flock(int descriptor, Entry& entry, LockCommand command) {
    if (command == LockCommand::Test && entry.flocked) return true; // trying would release it
    const int operation = command == LockCommand::Unlock ? LOCK_UN
                          : command == LockCommand::Lock ? LOCK_EX
                                                         : LOCK_EX | LOCK_NB;
    if (flock(descriptor, operation) != 0) return false;
    if (command == LockCommand::Test) return flock(descriptor, LOCK_UN) == 0;
    entry.flocked = command != LockCommand::Unlock;
    return true;
}

bool Lockf(int descriptor, LockCommand command) {
    constexpr int commands[] = {F_ULOCK, F_LOCK, F_TLOCK, F_TEST};
    if (command != LockCommand::Unlock)
        return lockf(descriptor, commands[static_cast<std::size_t>(command)], 0) == 0;
    // The position has moved since the lock was taken from there on.
    const struct flock all = {.l_type = F_UNLCK, .l_whence = SEEK_SET, .l_start = 0, .l_len = 0, .l_pid = 0};
    return fcntl(descriptor, F_SETLK, &all) == 0;
}

// FALSE when another process holds the lock, or nobody can tell.
bool ApplyLock(FileIO file, LockCommand command) {
    Entry* entry = Opened(file);
    if (!entry) return false;
    const bool whole = WholeFileLocks();
    do {
        if (whole ? Flock(file.descriptor, *entry, command) : Lockf(file.descriptor, command)) return true;
    } while (Interrupted());
    if (errno != EAGAIN && errno != EACCES) FileIO_UnixError(whole ? "flock" : "lockf", errno, file);
    return false;
}

} // namespace

void FileIO_Body() {
    static constinit bool done = false;
    if (done) return;
    done = true;
    Messages_Body();
    DirAcces_Body();
}

FileIO FileIO_Open(std::string_view name, FileAccessMode mode) {
    FileIO_ioError = ioNone;
    constexpr int flags[] = {O_RDONLY, O_WRONLY, O_RDWR};
    return OpenPath(name, flags[static_cast<std::size_t>(mode)]);
}

FileIO FileIO_Create(std::string_view name, FileAccessMode mode) {
    FileIO_ioError = ioNone;
    if (mode == FileAccessMode::Read) {
        FileIO_IOError(ioNotPermitted, name);
        return {};
    }
    return OpenPath(name, (mode == FileAccessMode::Write ? O_WRONLY : O_RDWR) | O_CREAT | O_TRUNC);
}

FileIO FileIO_CreatePrivate(std::string_view name) {
    FileIO_ioError = ioNone;
    const std::string path(name);
    unlink(path.c_str());
    return Opened(open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600), name);
}

FileIO FileIO_Dup(FileIO file) {
    FileIO_ioError = ioNone;
    const int copy = dup(file.descriptor);
    if (copy < 0) {
        FileIO_UnixError("dup", errno, file);
        return {};
    }
    Entry& entry = Register(copy);
    if (const Entry* original = Find(file)) entry = *original;
    entry.open = true;
    return {copy};
}

void FileIO_Pipe(FileIO& readEnd, FileIO& writeEnd) {
    FileIO_ioError = ioNone;
    int ends[2];
    if (pipe(ends) != 0) {
        readEnd = writeEnd = FileIO{};
        FileIO_UnixError("", errno, {});
        return;
    }
    for (const int end : ends) Register(end);
    readEnd = {ends[0]};
    writeEnd = {ends[1]};
}

void FileIO_Close(FileIO& file) {
    FileIO_ioError = ioNone;
    if (!file) return;
    Entry* entry = Opened(file);
    if (!entry) return;
    *entry = Entry{};
    const FileIO closed = std::exchange(file, FileIO{});
    if (close(closed.descriptor) != 0) FileIO_UnixError("close", errno, closed);
}

void FileIO_CloseAll() {
    FileIO_ioError = std::fflush(nullptr) == 0 ? std::uint8_t{ioNone} : FileIO_CodeOf(errno);
    std::vector<Entry>& entries = pool->entries;
    for (std::size_t i = entries.size(); i-- > 0;) {
        if (!entries[i].open) continue;
        entries[i] = Entry{};
        close(static_cast<int>(i));
    }
}

void FileIO_Read(FileIO file, void* buffer, std::size_t count) {
    FileIO_ioError = ioNone;
    FileIO_bytesTransferred = 0;
    if (count == 0) return;
    Entry* entry = Opened(file);
    if (!entry) return;
    char* bytes = static_cast<char*>(buffer);
    std::size_t done = 0;
    if (entry->pushedBack) {
        entry->pushedBack = false;
        bytes[done++] = entry->last;
    }
    int error = 0;
    while (done < count) {
        const ssize_t length = read(file.descriptor, bytes + done, count - done);
        if (length < 0 && Interrupted()) continue;
        if (length < 0) error = errno;
        if (length <= 0) break;
        done += static_cast<std::size_t>(length);
    }
    FileIO_bytesTransferred = done;
    if (done > 0) entry->last = bytes[done - 1];
    if (error != 0) {
        FileIO_UnixError("read", error, file);
    } else if (done < count) {
        FileIO_ioError = ioEndOfFile;
    }
}

void FileIO_ReadChar(FileIO file, char& c) {
    Entry* entry = Find(file);
    if (entry && entry->pushedBack) {
        FileIO_ioError = ioNone;
        entry->pushedBack = false;
        c = entry->last;
        return;
    }
    do {
        c = ' ';
        FileIO_Read(file, &c, 1);
    } while (c == '\r' && FileIO_ioError == ioNone);
    if (c == '\t') c = ' ';
    if (c == 26) FileIO_ioError = ioEndOfFile;
    if (entry) entry->last = c;
}

void FileIO_UngetChar(FileIO file) {
    Entry* entry = Opened(file);
    if (!entry) return;
    if (entry->pushedBack) {
        FileIO_IOError(ioSecondUnget, "");
    } else {
        entry->pushedBack = true;
    }
}

void FileIO_Write(FileIO file, const void* buffer, std::size_t count) {
    const char* bytes = static_cast<const char*>(buffer);
    std::size_t done = 0;
    int error = 0;
    while (done < count && error == 0) {
        const ssize_t length = write(file.descriptor, bytes + done, count - done);
        if (length > 0) {
            done += static_cast<std::size_t>(length);
            if (done < count) Processe_ServeSignals(); // one may have cut it short while it waited for a pipe
        } else if (length == 0 || !Interrupted()) {
            error = length < 0 ? errno : EIO;
        }
    }
    FileIO_ioError = ioNone;
    if (error != 0) FileIO_UnixError("write", error, file);
    FileIO_bytesTransferred = done;
}

void FileIO_WriteChar(FileIO file, char c) {
    FileIO_Write(file, &c, 1);
}

void FileIO_Seek(FileIO file, SeekOrigin origin, double position) {
    std::int64_t offset = 0;
    FileIO_Seek64(file, UCommon_RealToOff_t(offset, position), origin);
}

void FileIO_Seek64(FileIO file, std::int64_t offset, SeekOrigin origin) {
    Entry* entry = Opened(file);
    if (!entry) return;
    if (!entry->terminal) {
        constexpr int origins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
        if (origin == SeekOrigin::Current && entry->pushedBack) --offset;
        if (lseek(file.descriptor, offset, origins[static_cast<std::size_t>(origin)]) < 0) {
            FileIO_UnixError("lseek", errno, file);
            return;
        }
    }
    entry->pushedBack = false;
}

double FileIO_GetPos(FileIO file) {
    return static_cast<double>(FileIO_GetPos64(file));
}

std::int64_t FileIO_GetPos64(FileIO file) {
    const Entry* entry = Opened(file);
    if (!entry || entry->terminal) return 0;
    const std::int64_t position = lseek(file.descriptor, 0, SEEK_CUR);
    if (position < 0) {
        FileIO_UnixError("lseek", errno, file);
        return 0;
    }
    return position - (entry->pushedBack ? 1 : 0);
}

void FileIO_Truncate(FileIO file, double length) {
    if (!Opened(file)) return;
    std::int64_t bytes = 0;
    if (ftruncate(file.descriptor, UCommon_RealToOff_t(bytes, length)) != 0) {
        FileIO_UnixError("ftruncate", errno, file);
    }
}

void FileIO_Sync(FileIO file) {
    FileIO_ioError = ioNone;
    if (!file || !Opened(file)) return;
    if (fsync(file.descriptor) != 0) FileIO_UnixError("sync", errno, file);
}

void FileIO_Lock(FileIO file) {
    ApplyLock(file, LockCommand::Lock);
}

void FileIO_UnLock(FileIO file) {
    ApplyLock(file, LockCommand::Unlock);
}

bool FileIO_TestAndLock(FileIO file) {
    return ApplyLock(file, LockCommand::TestAndLock);
}

bool FileIO_IsLocked(FileIO file) {
    return !ApplyLock(file, LockCommand::Test);
}

bool FileIO_LegalFileHandle(FileIO file) {
    return Find(file) != nullptr;
}

bool FileIO_IsaTTY(FileIO file) {
    return isatty(file.descriptor) == 1;
}

bool FileIO_AbortRequested() {
    return false;
}

FileIO FileIO_StdErr() {
    return FileIO_stderr;
}

std::uint8_t FileIO_CodeOf(int systemError) {
    switch (systemError) {
    case 0:
        return ioNone;
    case EPERM:
    case EACCES:
    case ENOTBLK:
    case EEXIST:
    case ENODEV:
    case ENOTDIR:
    case EISDIR:
    case ETXTBSY:
    case ESPIPE:
    case EROFS:
        return ioNotPermitted;
    case ENOENT:
        return ioNotFound;
    case ENXIO:
        return ioNoDevice;
    case EBADF:
        return ioNotOpen;
    case EBUSY:
        return ioBusy;
    case ENFILE:
    case EMFILE:
        return ioTooManyOpen;
    case EFBIG:
        return ioTooLarge;
    case ENOSPC:
        return ioNoSpace;
    case EPIPE:
        return ioBrokenPipe;
    default:
        return ioFailed;
    }
}

void FileIO_IOError(std::uint8_t code, std::string_view name) {
    Raise(code, name, 0);
}

void FileIO_UnixError(std::string_view call, int error, FileIO file) {
    const std::string name = NameOf(file);
    if (!call.empty()) Messages_SupplyAdditionalInfo(SPrintf_Format("causing call = %s", call));
    Raise(FileIO_CodeOf(error), name, error);
}

void FileIO_SetOpen(int descriptor, FileAccessMode, bool) {
    Register(descriptor);
}

void FileIO_SetClose(int descriptor) {
    if (Entry* entry = Find({descriptor})) *entry = Entry{};
}

void FileIO_EnsureFilePoolSize(int descriptor) {
    std::vector<Entry>& entries = pool->entries;
    std::size_t size = entries.size();
    while (static_cast<std::size_t>(descriptor) >= size) size *= 2;
    entries.resize(size);
}
