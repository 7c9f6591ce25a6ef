// Files by descriptor. Failures are raised in section "FileIO" and left in FileIO_ioError.
#pragma once

#include "base/Text.h"

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <utility>

void FileIO_Body();

enum class FileAccessMode : std::uint8_t { Read = 0, Write = 1, ReadWrite = 2 };
enum class SeekOrigin : std::uint8_t { Start = 0, Current = 1, End = 2 };

enum IOErrorCode : std::uint8_t {
    ioNone = 0,
    ioEndOfFile = 1, // noted, never raised
    ioNotFound = 3,
    ioTooManyOpen = 4,
    ioNotOpen = 5,
    ioBusy = 6,
    ioSecondUnget = 7,
    ioNotPermitted = 8,
    ioNoSpace = 9,
    ioFailed = 10,
    ioNoDevice = 11,
    ioTooLarge = 12,
    ioBrokenPipe = 13
};
extern std::uint8_t FileIO_ioError;         // of the last operation
extern std::size_t FileIO_bytesTransferred; // by the last read or write

// An open file: its descriptor. Copies are the same file; somebody has to close it.
struct FileIO {
    int descriptor = -1;
    explicit operator bool() const { return descriptor >= 0; }
    bool operator==(const FileIO&) const = default;
};
inline constexpr FileIO FileIO_stdin{0}, FileIO_stdout{1}, FileIO_stderr{2};
inline constexpr FileIO FileIO_Nil() {
    return {};
}
inline constexpr int FileIO_FileToInt(FileIO file) {
    return file.descriptor;
}
inline constexpr FileIO FileIO_IntToFile(int descriptor) {
    return {descriptor};
}
inline constexpr bool FileIO_Equal(FileIO a, FileIO b) {
    return a.descriptor == b.descriptor;
}

FileIO FileIO_Open(std::string_view name, FileAccessMode mode);   // neither creates nor truncates
FileIO FileIO_Create(std::string_view name, FileAccessMode mode); // empties an existing file
FileIO FileIO_CreatePrivate(std::string_view name); // a new one for its owner only, never behind a link
FileIO FileIO_Dup(FileIO file);
void FileIO_Pipe(FileIO& readEnd, FileIO& writeEnd);
void FileIO_Close(FileIO& file); // accepts the null file
void FileIO_CloseAll();

// Closes on an early return, and leaves the error that caused it.
class FileIO_Guard {
public:
    explicit FileIO_Guard(FileIO file) : file_(file) {}
    ~FileIO_Guard() {
        const std::uint8_t error = FileIO_ioError;
        FileIO_Close(file_);
        if (FileIO_ioError == ioNone) FileIO_ioError = error;
    }
    FileIO_Guard(const FileIO_Guard&) = delete;
    FileIO_Guard& operator=(const FileIO_Guard&) = delete;
    FileIO get() const { return file_; }
    operator FileIO() const { return file_; }
    explicit operator bool() const { return bool(file_); }
    FileIO release() { return std::exchange(file_, FileIO{}); }

private:
    FileIO file_;
};

void FileIO_Read(FileIO file, void* buffer, std::size_t count); // fewer bytes: ioEndOfFile
void FileIO_Write(FileIO file, const void* buffer, std::size_t count);

// Text rules: TAB reads as a blank, CR is dropped, 26 ends the file, and at its end c is a blank.
void FileIO_ReadChar(FileIO file, char& c);
void FileIO_UngetChar(FileIO file); // the last character again, once
void FileIO_WriteChar(FileIO file, char c);

void FileIO_Seek(FileIO file, SeekOrigin origin, double position);
void FileIO_Seek64(FileIO file, std::int64_t offset, SeekOrigin origin);
double FileIO_GetPos(FileIO file);
std::int64_t FileIO_GetPos64(FileIO file);
void FileIO_Truncate(FileIO file, double length);
void FileIO_Sync(FileIO file);

// Exclusive locks between processes.
void FileIO_Lock(FileIO file);
void FileIO_UnLock(FileIO file);
bool FileIO_TestAndLock(FileIO file);
bool FileIO_IsLocked(FileIO file); // by another process

bool FileIO_LegalFileHandle(FileIO file);
bool FileIO_IsaTTY(FileIO file);
bool FileIO_AbortRequested();
FileIO FileIO_StdErr();

// Raising: the module's own codes, or a system error with the call that failed.
std::uint8_t FileIO_CodeOf(int systemError);
void FileIO_IOError(std::uint8_t code, std::string_view name);
void FileIO_UnixError(std::string_view call, int error, FileIO file);

// For BFileIO, whose streams use descriptors of this table.
void FileIO_SetOpen(int descriptor, FileAccessMode mode, bool large);
void FileIO_SetClose(int descriptor);
void FileIO_EnsureFilePoolSize(int descriptor);
