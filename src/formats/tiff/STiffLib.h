// The system's one way into libtiff: the rows of a file's first image as scans, and new files.
//
// Row 0 is the bottom row; scans have 255, or the bit 1, for white. Failures are raised in section "STiffLib"
// and left in STiffLib_error.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "image/SScan.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

enum class STiffLibError : std::uint8_t {
    None = 0,
    NullHandle = 1,
    NotOpened = 2,
    NoInfo = 3,
    NoPalette = 4,
    NotSupported = 5,
    ReadFailed = 6,
    WriteFailed = 7,
    NotCreated = 8,
    TagsNotWritten = 9,
    CompressionRefused = 10,
    ProfileNotEmbedded = 11
};
extern STiffLibError STiffLib_error;

// Codes are those of the standard.
struct STiffLibInfo {
    std::uint32_t width = 0, length = 0;
    std::uint32_t channels = 0;                  // that are delivered: 3 for a palette
    double xResolution = 120, yResolution = 120; // lines per cm, whatever the unit
    std::uint32_t bitsPerSample = 1, samplesPerPixel = 1;
    std::uint32_t rowsPerStrip = 0; // at most the length, in an opened file
    std::uint32_t extraSamples = 0;
    std::uint32_t compression = 1, planarConfiguration = 1, resolutionUnit = 2, photometric = 1;
    std::uint32_t orientation = 1; // only the tag; rows are never turned
    double ldfAngle = -1;
    Text<128> description, software;
    Text<32> dateTime;
};

enum class STiffLibCompression : std::uint8_t { None, Huffman, Group3, Group4, LZW, JPEG, PackBits, Deflate };

struct STiffLibCreateOptions {
    std::uint32_t width = 0, length = 0;
    std::uint32_t channels = 1; // or 3 for RGB, 4 for CMYK
    double xResolution = 120, yResolution = 120;
    std::uint32_t bitsPerSample = 8; // or 1, as with all fax codings
    STiffLibCompression compression = STiffLibCompression::None;
    std::uint32_t resolutionUnit = 3;
    bool bigTIFF = false;
    bool minIsWhite = false; // of one channel
    double ldfAngle = -1;    // negative: none
    std::uint32_t orientation = 1;
    std::string profileName; // a file to embed
    std::string description, software;
};

struct STiffLib;
void Free(STiffLib* file) noexcept; // closes it without a word; new files need STiffLib_Close

void STiffLib_Init(); // libtiff learns the private tags; opening and creating call it
bool STiffLib_BigTIFFEnabled();

// With bottomTop, compressed strips are kept whole; that is refused for separate planes and above 16 MB.
// The dump goes to standard error, as it does for every refused kind of file.
Owned<STiffLib> STiffLib_Open(std::string_view name, bool bottomTop, bool dump);
Owned<STiffLib> STiffLib_OpenBM8(std::string_view name, bool dump); // 8 x 8 bits become one grey pixel
Owned<STiffLib> STiffLib_Create(std::string_view name, const STiffLibCreateOptions& options);
void STiffLib_Close(Owned<STiffLib>& file); // only now is it known that a new file is whole

bool STiffLib_GetInfo(const STiffLib* file, STiffLibInfo& info);
std::span<const std::byte> STiffLib_GetEmbeddedProfile(const STiffLib* file); // lives until the close

// The selected samples go into the scan's channels in their order. 1-bit scans are for 1-bit files.
void STiffLib_ReadScan(STiffLib* file, std::int32_t y, const ChannelSet& channels, SScan& scan);
void STiffLib_WriteScan(STiffLib* file, std::int32_t y, const ChannelSet& channels,
                        const SScan& scan); // from the top
