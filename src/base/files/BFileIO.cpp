#include "base/files/BFileIO.h"

#include "base/Owned.h"
#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "base/process/UCommon.h"
#include "base/texts/SPrintf.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <stdio_ext.h>
#include <string>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

std::uint8_t BFileIO_ioError = ioNone;
std::size_t BFileIO_bytesTransferred = 0;

namespace {

struct Entry {
    bool pushedBack = false; // the last character is delivered again
    bool keepTabs = false;
    char last = '\0';
    std::uint8_t lost = ioNone;   // the error of a write that didn't arrive whole
    std::size_t largestPiece = 0; // to write at once; 0 until it is asked for
};

struct State {
    std::vector<Entry> entries = std::vector<Entry>(1024); // by descriptor number
    std::string lastName;                                  // the last one opened, for messages
};
constinit Lasting<State> state;

Entry& At(int descriptor) {
    std::vector<Entry>& entries = state->entries;
    const auto index = static_cast<std::size_t>(descriptor);
    if (index >= entries.size()) entries.resize(std::max(index + 1, entries.size() * 2));
    return entries[index];
}

void Raise(std::uint8_t code) {
    BFileIO_ioError = code;
    if (code <= ioEndOfFile) return;
    if (code == ioNotFound || code == ioNotPermitted || code == ioNoDevice) {
        std::string text;
        Messages_GetMsg("BFileIO", 1, text);
        Messages_SupplyAdditionalInfo(SPrintf_Format(text, state->lastName));
    }
    Messages_Error("BFileIO", code);
    BFileIO_ioError = code; // looking up texts may have opened files
}

std::uint8_t CodeOf(int error) {
    return error == EFBIG   ? std::uint8_t{bioTooLarge}
           : error == EPIPE ? std::uint8_t{bioBrokenPipe}
           : error == ESRCH ? std::uint8_t{ioNotFound}
                            : FileIO_CodeOf(error);
}

// The library drops what it could not write, also when a signal interrupted it: there is no second try.
void ServeSignalOf(int error) {
    if (error == EINTR) Processe_ServeSignals();
}

void RaiseSystemError() {
    const int error = errno;
    ServeSignalOf(error);
    Messages_SupplyAdditionalInfo(SPrintf_Format("unix error %d : %s", error, std::strerror(error)));
    Raise(CodeOf(error));
}

// Clears the error variable; FALSE, with the error raised, for a null stream.
bool Usable(BFileIO file) {
    BFileIO_ioError = ioNone;
    if (!file) Raise(ioNotOpen);
    return bool(file);
}

// What a standard stream call answered.
void Check(bool succeeded) {
    if (!succeeded) RaiseSystemError();
}

// The same for those that see the written bytes off: the library forgets what it could not write before.
void CheckWritten(bool succeeded, std::uint8_t lost) {
    Check(succeeded);
    if (succeeded) BFileIO_ioError = lost;
}

// Somebody else may have flushed the stream and dropped the answer, as before a command is started.
std::uint8_t Lost(std::FILE* stream) {
    std::uint8_t& lost = At(fileno(stream)).lost;
    if (lost == ioNone && __fwritable(stream) && std::ferror(stream)) lost = ioFailed;
    return lost;
}

// What a call answered that writes the buffer first.
bool Flushed(std::FILE* stream, int answer) {
    if (answer != 0 && __fwritable(stream) && std::ferror(stream)) At(fileno(stream)).lost = CodeOf(errno);
    return answer == 0;
}

// A signal has come while a read waited for a pipe; it is served, and the read can go on.
bool Interrupted(std::FILE* stream) {
    if (!std::ferror(stream) || errno != EINTR) return false;
    std::clearerr(stream);
    Processe_ServeSignals();
    return true;
}

// With so little, the library writes no more than its buffer, which fits into a pipe that has room.
std::size_t LargestPiece(std::FILE* stream) {
    std::size_t& largest = At(fileno(stream)).largestPiece;
    struct stat status;
    if (largest == 0)
        largest = fstat(fileno(stream), &status) == 0 && S_ISREG(status.st_mode) ? npos : PIPE_BUF / 2;
    return largest;
}

// Comes before every write that may wait for a pipe's reader: here a signal does no harm. FALSE, with the
// bytes given up, when the program is to end.
bool AwaitRoom(std::FILE* stream) {
    if (LargestPiece(stream) == npos) return true;
    constexpr int slice = 500; // ms, as a signal may come just before the wait
    pollfd end{fileno(stream), POLLOUT, 0};
    while (true) {
        const int ready = poll(&end, 1, Processe_TerminationRequested() ? 0 : slice);
        if (ready > 0) Processe_ServeSignals();
        if (ready > 0 || (ready < 0 && errno != EINTR)) return true;
        if (Processe_TerminationRequested()) break;
    }
    __fpurge(stream); // or the exit would wait for the reader, too
    At(fileno(stream)).lost = ioFailed;
    errno = EINTR;
    return false;
}

bool AwaitRoomFor(std::size_t count, std::FILE* stream) {
    return __fpending(stream) + count < __fbufsize(stream) || AwaitRoom(stream);
}

bool Flush(std::FILE* stream) {
    return (__fpending(stream) == 0 || AwaitRoom(stream)) && Flushed(stream, std::fflush(stream));
}

BFileIO Opened(std::FILE* stream) {
    if (!stream) {
        RaiseSystemError();
        return {};
    }
    const int descriptor = fileno(stream);
    FileIO_SetOpen(descriptor, FileAccessMode::ReadWrite, false);
    At(descriptor) = Entry{};
    return {stream};
}

BFileIO OpenNamed(std::string_view name, std::string how) {
    BFileIO_ioError = ioNone;
    state->lastName = UpToNul(name);
    how += 'e'; // closed to the programs that this one starts
    while (true) {
        std::FILE* stream = std::fopen(state->lastName.c_str(), how.c_str());
        if (stream || errno != EINTR) return Opened(stream);
        Processe_ServeSignals(); // it has waited for a named pipe
    }
}

const char* OpenMode(FileAccessMode mode) {
    return mode == FileAccessMode::Read ? "r" : mode == FileAccessMode::Write ? "w" : "r+";
}

// A stream that can do what the descriptor can. Closes a descriptor that it can't use.
BFileIO StreamOf(FileIO file) {
    const int access = fcntl(file.descriptor, F_GETFL) & O_ACCMODE;
    const BFileIO stream =
        BFileIO_FileDescOpen(file.descriptor, access == O_RDONLY   ? FileAccessMode::Read
                                              : access == O_WRONLY ? FileAccessMode::Write
                                                                   : FileAccessMode::ReadWrite);
    if (!stream) FileIO_Close(file);
    return stream;
}

// Of the unbuffered module, which raised it itself.
void TakeOverError() {
    BFileIO_ioError = FileIO_ioError;
}

} // namespace

void BFileIO_Body() {
    static constinit bool done = false;
    if (done) return;
    done = true;
    FileIO_Body();
    Messages_Body();
}

BFileIO BFileIO_StdIn() {
    return {stdin};
}

BFileIO BFileIO_StdOut() {
    return {stdout};
}

BFileIO BFileIO_StdErr() {
    return {stderr};
}

BFileIO BFileIO_Open(std::string_view name, FileAccessMode mode) {
    return OpenNamed(name, OpenMode(mode));
}

BFileIO BFileIO_OpenLargeFile(std::string_view name, FileAccessMode mode) {
    return BFileIO_Open(name, mode);
}

BFileIO BFileIO_Create(std::string_view name, FileAccessMode mode) {
    if (mode != FileAccessMode::Read) return OpenNamed(name, mode == FileAccessMode::Write ? "w" : "w+");
    state->lastName = UpToNul(name);
    Raise(ioNotPermitted);
    return {};
}

BFileIO BFileIO_CreateLargeFile(std::string_view name, FileAccessMode mode) {
    return BFileIO_Create(name, mode);
}

BFileIO BFileIO_FileDescOpen(int descriptor, FileAccessMode mode) {
    BFileIO_ioError = ioNone;
    std::FILE* stream = fdopen(descriptor, OpenMode(mode));
    if (!stream) {
        RaiseSystemError();
        return {};
    }
    At(descriptor) = Entry{};
    return {stream};
}

BFileIO BFileIO_Dup(BFileIO file) {
    if (!Usable(file)) return {};
    const FileIO copy = FileIO_Dup({fileno(file.stream)});
    if (copy) return StreamOf(copy);
    TakeOverError();
    return {};
}

void BFileIO_Pipe(BFileIO& readEnd, BFileIO& writeEnd) {
    BFileIO_ioError = ioNone;
    readEnd = writeEnd = BFileIO{};
    FileIO readFile, writeFile;
    FileIO_Pipe(readFile, writeFile);
    if (FileIO_ioError != ioNone) {
        Raise(FileIO_ioError);
        return;
    }
    readEnd = StreamOf(readFile);
    if (readEnd) {
        writeEnd = StreamOf(writeFile);
    } else {
        FileIO_Close(writeFile);
    }
}

void BFileIO_Close(BFileIO& file) {
    if (!file) return;
    BFileIO_ioError = ioNone;
    std::FILE* stream = std::exchange(file, BFileIO{}).stream;
    const int descriptor = fileno(stream);
    if (__fpending(stream) > 0 && !AwaitRoom(stream)) Processe_ServeSignals();
    const std::uint8_t lost = Lost(stream);
    const bool closed = std::fclose(stream) == 0;
    const int error = errno;
    At(descriptor) = Entry{};
    FileIO_SetClose(descriptor); // fclose has closed the number, and somebody else may have it by now
    errno = error;
    CheckWritten(closed, lost);
}

BFileIO BFileIO_POpen(std::string_view command, FileAccessMode mode) {
    BFileIO_ioError = ioNone;
    if (mode == FileAccessMode::ReadWrite) {
        Raise(ioNotPermitted);
        return {};
    }
    return Opened(popen(std::string(command).c_str(), OpenMode(mode)));
}

bool BFileIO_PClose(BFileIO& file) {
    if (!Usable(file)) return true;
    std::FILE* stream = std::exchange(file, BFileIO{}).stream;
    const int descriptor = fileno(stream);
    const std::uint8_t lost = Lost(stream);
    At(descriptor) = Entry{};
    FileIO_SetClose(descriptor);
    const bool flushed = Flush(stream);
    if (!flushed) ServeSignalOf(errno);
    return pclose(stream) != 0 || !flushed || lost != ioNone;
}

// The program is one thread, so that streams need no lock, which would take half the time of small pieces.
void BFileIO_Read(BFileIO file, void* buffer, std::size_t count) {
    BFileIO_bytesTransferred = 0;
    if (!Usable(file) || count == 0) return;
    char* bytes = static_cast<char*>(buffer);
    std::size_t done = 0;
    Entry& entry = At(fileno(file.stream));
    if (entry.pushedBack) {
        entry.pushedBack = false;
        bytes[done++] = entry.last;
    }
    do {
        done += fread_unlocked(bytes + done, 1, count - done, file.stream);
    } while (done < count && Interrupted(file.stream));
    BFileIO_bytesTransferred = done;
    if (done == count) return;
    const bool failed = std::ferror(file.stream) != 0;
    Lost(file.stream);
    std::clearerr(file.stream);
    if (failed) {
        RaiseSystemError();
        BFileIO_bytesTransferred = done;
    } else {
        BFileIO_ioError = ioEndOfFile;
    }
}

void BFileIO_Write(BFileIO file, const void* buffer, std::size_t count) {
    BFileIO_bytesTransferred = 0;
    if (!Usable(file)) return;
    const char* bytes = static_cast<const char*>(buffer);
    const std::size_t largest = count > PIPE_BUF / 2 ? LargestPiece(file.stream) : count;
    std::size_t done = 0;
    while (done < count) {
        const std::size_t piece = std::min(count - done, largest);
        const std::size_t written =
            AwaitRoomFor(piece, file.stream) ? fwrite_unlocked(bytes + done, 1, piece, file.stream) : 0;
        done += written;
        if (written == piece) continue;
        const int error = errno;
        ServeSignalOf(error);
        At(fileno(file.stream)).lost = BFileIO_ioError = CodeOf(error);
        break;
    }
    BFileIO_bytesTransferred = done;
}

void BFileIO_ReadChar(BFileIO file, char& c) {
    if (!Usable(file)) return;
    Entry& entry = At(fileno(file.stream));
    if (entry.pushedBack) {
        entry.pushedBack = false;
        c = entry.last;
        return;
    }
    int next;
    do {
        next = getc_unlocked(file.stream);
    } while (next == '\r' || (next == EOF && Interrupted(file.stream)));
    if (next == EOF) { // also behind an earlier failure: the text isn't whole
        BFileIO_ioError = std::ferror(file.stream) ? ioFailed : ioEndOfFile;
        return;
    }
    if (next == 26) BFileIO_ioError = ioEndOfFile;
    c = next == '\t' && !entry.keepTabs ? ' ' : static_cast<char>(next);
    entry.last = c;
}

void BFileIO_UngetChar(BFileIO file) {
    if (!Usable(file)) return;
    Entry& entry = At(fileno(file.stream));
    if (entry.pushedBack) {
        Raise(ioSecondUnget);
    } else {
        entry.pushedBack = true;
    }
}

void BFileIO_PreserveTABs(BFileIO file) {
    if (Usable(file)) At(fileno(file.stream)).keepTabs = true;
}

void BFileIO_WriteChar(BFileIO file, char c) {
    if (!Usable(file)) return;
    const bool written = AwaitRoomFor(1, file.stream) && putc_unlocked(c, file.stream) != EOF;
    if (!written) At(fileno(file.stream)).lost = CodeOf(errno);
    Check(written);
}

void BFileIO_Flush(BFileIO file) {
    if (!Usable(file)) return;
    const bool flushed = Flush(file.stream);
    CheckWritten(flushed, Lost(file.stream));
}

void BFileIO_Sync(BFileIO file) {
    if (!Usable(file)) return;
    const bool synced = Flush(file.stream) && fsync(fileno(file.stream)) == 0;
    CheckWritten(synced, Lost(file.stream));
}

void BFileIO_Truncate(BFileIO file, double length) {
    if (!Usable(file)) return;
    std::int64_t bytes = 0;
    UCommon_RealToOff_t(bytes, length);
    Check(Flush(file.stream) && ftruncate(fileno(file.stream), bytes) == 0);
}

void BFileIO_Seek(BFileIO file, SeekOrigin origin, double position) {
    std::int64_t offset = 0;
    BFileIO_Seek64(file, UCommon_RealToOff_t(offset, position), origin);
}

void BFileIO_Seek64(BFileIO file, std::int64_t offset, SeekOrigin origin) {
    constexpr int origins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
    if (Usable(file))
        Check(Flushed(file.stream, fseeko(file.stream, offset, origins[static_cast<std::size_t>(origin)])));
}

double BFileIO_GetPos(BFileIO file) {
    return static_cast<double>(BFileIO_GetPos64(file));
}

std::int64_t BFileIO_GetPos64(BFileIO file) {
    if (!Usable(file)) return 0;
    const std::int64_t position = ftello(file.stream);
    Check(position >= 0);
    return std::max<std::int64_t>(position, 0);
}

bool BFileIO_FEof(BFileIO file) {
    return Usable(file) && std::feof(file.stream) != 0;
}

bool BFileIO_FError(BFileIO file) {
    return Usable(file) && std::ferror(file.stream) != 0;
}

void BFileIO_ClearErr(BFileIO file) {
    if (!Usable(file)) return;
    Lost(file.stream); // is not forgotten
    std::clearerr(file.stream);
}

int BFileIO_FileDesc(BFileIO file) {
    return Usable(file) ? fileno(file.stream) : -1;
}

bool BFileIO_IsaTTY(BFileIO file) {
    return Usable(file) && isatty(fileno(file.stream)) == 1;
}

bool BFileIO_Equal(BFileIO a, BFileIO b) {
    return a == b;
}

bool BFileIO_LegalFileHandle(BFileIO file) {
    return bool(file);
}

void BFileIO_Lock(BFileIO file) {
    if (!Usable(file)) return;
    FileIO_Lock({fileno(file.stream)});
    TakeOverError();
}

void BFileIO_UnLock(BFileIO file) {
    if (!Usable(file)) return;
    const bool flushed = Flush(file.stream);
    const int error = errno;
    FileIO_UnLock({fileno(file.stream)});
    TakeOverError();
    errno = error;
    Check(flushed);
}

bool BFileIO_TestAndLock(BFileIO file) {
    if (!Usable(file)) return false;
    const bool locked = FileIO_TestAndLock({fileno(file.stream)});
    TakeOverError();
    return locked;
}

bool BFileIO_IsLocked(BFileIO file) {
    BFileIO_ioError = ioNone;
    if (!file) return false;
    const bool locked = FileIO_IsLocked({fileno(file.stream)});
    TakeOverError();
    return locked;
}
