// A file that is written byte by byte, or read so: forwards, or backwards from the end of a window.
//
// Each direction has its own position. Once a byte was missing or lost, SBuffIO_BufEOF stays on and reads
// give 0. Open and create answer null on failure, whose reason the file layer has raised.
#pragma once

#include "base/Owned.h"
#include "formats/common/FormatInput.h"
#include "formats/common/FormatOutput.h"

#include <cstdint>
#include <string_view>
#include <vector>

struct SBuffIO {
    bool writing = false;
    FormatOutput output{};
    FormatInput input{};
    std::int64_t windowStart = 0, windowEnd = 0;
    std::vector<std::uint8_t> behind{}; // the next bytes going backwards, from its end
    std::int64_t behindStart = 0;       // where they stand in the file
};
void Free(SBuffIO* file) noexcept;

Owned<SBuffIO> SBuffIO_CreateBufFile(std::string_view name);
Owned<SBuffIO> SBuffIO_OpenBufFile(std::string_view name); // the window is the whole file
bool SBuffIO_CloseBufFile(Owned<SBuffIO>& file);           // FALSE: written bytes were lost

// A negative bound stays as it is. Both let reading begin anew at the window's two ends.
void SBuffIO_DefBufDataWindow(SBuffIO& file, std::int64_t start, std::int64_t end);
void SBuffIO_ResetBufFile(SBuffIO& file);

inline void SBuffIO_BufPut(SBuffIO& file, std::uint8_t byte) {
    file.output.Byte(byte);
}
inline std::uint8_t SBuffIO_BufGetFWD(SBuffIO& file) { // up to the end of the file
    return file.input.Byte();
}
std::uint8_t SBuffIO_BufGetREV(SBuffIO& file);
void SBuffIO_BufSkipFWD(SBuffIO& file, std::int64_t count);
void SBuffIO_BufSkipREV(SBuffIO& file, std::int64_t count);

inline bool SBuffIO_BufEOF(const SBuffIO& file) {
    return !(file.writing ? file.output.ok() : file.input.ok());
}

std::int64_t SBuffIO_GetFileSize(std::string_view name);
