// The record of an open file and the tags behind it, for the sources of STiffLib.
#pragma once

#include "base/FunctionRef.h"
#include "base/files/FileIO.h"
#include "formats/tiff/STiffLib.h"
#include "formats/tiff/TiffCommon.h"

#include <array>
#include <tiffio.h>
#include <vector>

// libtiff holds one strip, and decodes its rows only in their order: each plane has the file open once.
struct STiffLibReader {
    TIFF* tiff = nullptr;
    std::uint32_t nextRow = 0;
};

struct STiffLib {
    std::string name;
    TIFF* tiff = nullptr;
    std::vector<STiffLibReader> readers; // the first has the same file
    STiffLibInfo info;                   // of the file, also when it is reduced
    bool written = false, bigTIFF = false;
    bool zeroIsWhite = false;
    bool reduced = false;
    bool directRows = false; // any row can be read at once
    bool failed = false;     // a row was lost
    std::vector<std::array<std::uint8_t, 3>> lut;
    std::size_t rowSize = 0;
    std::vector<std::uint8_t> row;

    bool keepsStrip = false;
    bool fromYCbCr = false; // libtiff's picture reader fills the strip, with 4 bytes for a pixel
    std::vector<std::uint32_t> strip;
    std::int64_t firstRowHeld = -1;
};

inline constexpr std::size_t STiffLib_largestStrip = 16 << 20;

bool STiffLib_Error(STiffLibError code,
                    std::string_view name); // with libtiff's last complaint; answers FALSE

// libtiff also delivers rows that it has made up, and complains. Of fax data it says so in warnings; others
// mean nothing: sound files draw them.
bool STiffLib_ReadSound(const STiffLib& file, FunctionRef<bool()> read);

enum class STiffLibMode : std::uint8_t { Read, Write, Append };
TIFF* STiffLib_LibOpen(const std::string& name, STiffLibMode mode, bool bigTIFF);

bool STiffLib_IsHellHQH(TIFF* tiff);
bool STiffLib_GetTiffInfo(TIFF* tiff, STiffLibInfo& info);
bool STiffLib_GetLUT(TIFF* tiff, std::size_t count, std::vector<std::array<std::uint8_t, 3>>& lut);
std::span<const std::byte> STiffLib_GetICCProfile(TIFF* tiff);
bool STiffLib_SetTags(TIFF* tiff, const STiffLibInfo& info);
bool STiffLib_EmbedProfile(TIFF* tiff, std::string_view name); // leaves its reason for the caller's error

bool STiffLib_ZeroIsWhite(const STiffLibInfo& info);
bool STiffLib_IsFax(const STiffLibInfo& info);
bool STiffLib_RandomSequencePossible(const STiffLibInfo& info);
std::size_t STiffLib_BufferSize(TIFF* tiff, bool reading, const STiffLibInfo& info);
bool STiffLib_Supported(TIFF* tiff, STiffLibMode mode, const STiffLibInfo& info); // writing needs no file

void STiffLib_Dump(TIFF* tiff, FileIO stream, const STiffLibInfo& info);
