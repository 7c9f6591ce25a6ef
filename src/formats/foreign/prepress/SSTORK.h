// Stork pictures of four channels: the lines in "name.pre", their type and size in "name.idx".
//
// A pixel is black, cyan, magenta and yellow, each inverted. In run-length files a length of 16 bits, lowest
// byte first, stands before it, and runs end with their line.
//
// Failures are raised in section "SSTORK" and left in SSTORK_storkError. A line that is damaged or lost is
// only answered with FALSE.
#pragma once

#include "base/Owned.h"
#include "image/SScan.h"

#include <cstdint>
#include <string>
#include <string_view>

struct SSTORK;
void Free(SSTORK* stork) noexcept;

enum class SSTORKError : std::uint8_t {
    None = 0,
    CannotOpen = 1,
    BadIndex = 2,
    CannotCreate = 3,
    CannotWriteIndex = 4,
    WrongType = 5
};
extern SSTORKError SSTORK_storkError;

struct SSTORKPicture {
    std::int32_t width = 0, height = 0; // 1 to 65535
    bool runLength = false;
};

std::string SSTORK_IndexName(std::string_view name);

Owned<SSTORK> SSTORK_Open(std::string_view name, SSTORKPicture& picture);
Owned<SSTORK> SSTORK_Create(std::string_view name, const SSTORKPicture& picture);

// From the top; channels 0 to 3 are C, M, Y and K. The scans of run-length files may have runs.
bool SSTORK_ReadScan(SSTORK& stork, SScan& scan);
bool SSTORK_SkipScan(SSTORK& stork);
bool SSTORK_WriteScan(SSTORK& stork, const SScan& scan);

bool SSTORK_Close(Owned<SSTORK>& stork);
void SSTORK_Remove(std::string_view name); // both files, by either name
