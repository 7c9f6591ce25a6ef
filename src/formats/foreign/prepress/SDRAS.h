// DRAS raster files: RGB, or indices with a table of colours.
//
// A header of 128 bytes, four bytes on each channel, the channels' tables, perhaps an index of the lines, and
// then the lines from the top. A line has a record for each channel: one byte, then the pixels, or pairs of
// value and count (0 is 256). Numbers have their lowest byte first.
//
// Failures are raised in section "SDRAS" and left in SDRAS_drasError. A line that is missing or lost is only
// answered with FALSE.
#pragma once

#include "base/Owned.h"
#include "image/SScan.h"

#include <array>
#include <cstdint>
#include <string_view>

struct SDRAS;
void Free(SDRAS* dras) noexcept;

enum class SDRASError : std::uint8_t {
    None = 0,
    CannotOpen = 1,
    BadHeader = 2,
    BadChannels = 3,
    NotIndexed = 4,
    CannotCreate = 5
};
extern SDRASError SDRAS_drasError;

struct SDRASPicture {
    std::int32_t width = 0, height = 0; // 1 to 65535
    bool runLength = false;
    // These are told by the open.
    bool indexed = false;                            // one channel; else three
    std::uint32_t scaledWidth = 0, scaledHeight = 0; // in square pixels
};

using SDRASColours = std::array<std::array<std::uint8_t, 3>, 256>;

Owned<SDRAS> SDRAS_Open(std::string_view name, SDRASPicture& picture);
void SDRAS_GetLUT(const SDRAS& dras, SDRASColours& colours);
Owned<SDRAS> SDRAS_Create(std::string_view name, const SDRASPicture& picture);

// From the top; scans without runs.
bool SDRAS_ReadScan(SDRAS& dras, SScan& scan);
bool SDRAS_SkipScan(SDRAS& dras);
bool SDRAS_WriteScan(SDRAS& dras, const SScan& scan);

bool SDRAS_Close(Owned<SDRAS>& dras);
