// Buffered files, pipes and commands. Failures are raised in section "BFileIO" and left in BFileIO_ioError.
#pragma once

#include "base/files/FileIO.h"

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string_view>
#include <utility>

void BFileIO_Body();

// Codes 0 to 11 are those of FileIO; the last two differ.
enum : std::uint8_t { bioTooLarge = 13, bioBrokenPipe = 14 };
extern std::uint8_t BFileIO_ioError;
extern std::size_t BFileIO_bytesTransferred;

// An open stream. Copies are the same stream; somebody has to close it.
struct BFileIO {
    std::FILE* stream = nullptr;
    explicit operator bool() const { return stream != nullptr; }
    bool operator==(const BFileIO&) const = default;
};
inline constexpr BFileIO BFileIO_Nil() {
    return {};
}
BFileIO BFileIO_StdIn();
BFileIO BFileIO_StdOut();
BFileIO BFileIO_StdErr();

// Opening for writing empties the file, other than FileIO_Open does.
BFileIO BFileIO_Open(std::string_view name, FileAccessMode mode);
BFileIO BFileIO_OpenLargeFile(std::string_view name, FileAccessMode mode);
BFileIO BFileIO_Create(std::string_view name, FileAccessMode mode);
BFileIO BFileIO_CreateLargeFile(std::string_view name, FileAccessMode mode);
BFileIO BFileIO_FileDescOpen(int descriptor, FileAccessMode mode);
BFileIO BFileIO_Dup(BFileIO file);
void BFileIO_Pipe(BFileIO& readEnd, BFileIO& writeEnd);
void BFileIO_Close(BFileIO& file); // accepts null

// Shell commands: Read takes their output, Write gives them input. PClose tells whether they failed.
BFileIO BFileIO_POpen(std::string_view command, FileAccessMode mode);
bool BFileIO_PClose(BFileIO& file);

// Closes on an early return, and leaves the error that caused it.
class BFileIO_Guard {
public:
    explicit BFileIO_Guard(BFileIO file) : file_(file) {}
    ~BFileIO_Guard() {
        const std::uint8_t error = BFileIO_ioError;
        BFileIO_Close(file_);
        if (BFileIO_ioError == ioNone) BFileIO_ioError = error;
    }
    BFileIO_Guard(const BFileIO_Guard&) = delete;
    BFileIO_Guard& operator=(const BFileIO_Guard&) = delete;
    BFileIO get() const { return file_; }
    operator BFileIO() const { return file_; }
    explicit operator bool() const { return bool(file_); }
    BFileIO release() { return std::exchange(file_, BFileIO{}); }

private:
    BFileIO file_;
};

void BFileIO_Read(BFileIO file, void* buffer, std::size_t count); // fewer bytes: ioEndOfFile

// Bytes that can't be written are noted in BFileIO_ioError, not raised; so they are by each later flush, sync
// and the close. Only when these leave no error has everything arrived.
void BFileIO_Write(BFileIO file, const void* buffer, std::size_t count);

// The text rules of FileIO_ReadChar, but at the end c stays as it is. A failure is noted only, as ioFailed.
void BFileIO_ReadChar(BFileIO file, char& c);
void BFileIO_UngetChar(BFileIO file);
void BFileIO_PreserveTABs(BFileIO file);
void BFileIO_WriteChar(BFileIO file, char c);

void BFileIO_Flush(BFileIO file);
void BFileIO_Sync(BFileIO file);
void BFileIO_Truncate(BFileIO file, double length);
void BFileIO_Seek(BFileIO file, SeekOrigin origin, double position); // also between reading and writing
void BFileIO_Seek64(BFileIO file, std::int64_t offset, SeekOrigin origin);
double BFileIO_GetPos(BFileIO file);
std::int64_t BFileIO_GetPos64(BFileIO file);

bool BFileIO_FEof(BFileIO file);
bool BFileIO_FError(BFileIO file);
void BFileIO_ClearErr(BFileIO file);
int BFileIO_FileDesc(BFileIO file);
bool BFileIO_IsaTTY(BFileIO file);
bool BFileIO_Equal(BFileIO a, BFileIO b);
bool BFileIO_LegalFileHandle(BFileIO file);

void BFileIO_Lock(BFileIO file);
void BFileIO_UnLock(BFileIO file);
bool BFileIO_TestAndLock(BFileIO file);
bool BFileIO_IsLocked(BFileIO file);
