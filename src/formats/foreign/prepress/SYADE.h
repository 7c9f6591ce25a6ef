// YADE pictures: continuous tone of 3 or 4 channels, and linework of 4.
//
// A header of 1024 bytes, then the lines from the top; numbers have their lowest byte first. A CT line is one
// channel after the other. A line of linework is made of chunks: the line's size (in the first chunk, else
// 0), the chunk's size, two colours, and lengths of 16 bits for runs of the two colours in turn. In its
// colours 0 stands for 255, so 0 is stored as 1.
//
// Failures are raised in section "SYADE" and left in SYADE_yadeError. A line that is damaged or lost is only
// answered with FALSE.
#pragma once

#include "base/Owned.h"
#include "image/SScan.h"

#include <cstdint>
#include <string_view>

struct SYADE;
void Free(SYADE* yade) noexcept;

enum class SYADEError : std::uint8_t {
    None = 0,
    CannotOpen = 1,
    BadHeader = 2,
    CannotCreate = 3,
    NoSuchRow = 4
};
extern SYADEError SYADE_yadeError;

struct SYADEPicture {
    std::int32_t width = 0, height = 0, channels = 0;
    bool linework = false;
    bool bilevel = false; // of new linework: only full ink and none
};

Owned<SYADE> SYADE_Open(std::string_view name, SYADEPicture& picture);
// The name is that for the header: the one that the file at the path will have.
Owned<SYADE> SYADE_Create(std::string_view path, std::string_view name, const SYADEPicture& picture);

// Scans have all channels; those of linework may have runs. Row 0 is the bottom row; writing begins at the
// top.
bool SYADE_ReadScan(SYADE& yade, std::int32_t row, SScan& scan);
bool SYADE_WriteScan(SYADE& yade, const SScan& scan);

bool SYADE_Close(Owned<SYADE>& yade);
