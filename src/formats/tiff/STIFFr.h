// The system's own reader and writer of baseline TIFF: the first directory, strips, 1 or 8 bits, and plain,
// LZW or (for reading) PackBits data. Unlike libtiff it reads and changes any part of a plain line.
//
// Line 0 is the bottom line. Lines hold a byte for each channel of each pixel, 255 for white, whatever the
// file's depth and ink sense; palette files give red, green and blue. Failures are raised in section
// "STIFFr", under numbers of their own, and left in STIFFr_tifrError.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/Text.h"
#include "image/ChannelSet.h"
#include "image/SImage.h"

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

enum class STIFFrError : std::uint8_t {
    None = 0,
    OpenFailed = 2,
    CreateFailed = 3,
    StripTooLarge = 5,
    StripLength = 7, // the line is there, but its strip has another length than the directory says
    OutOfSequence = 8,
    ReadFailed = 9,
    WriteFailed = 10
};
extern STIFFrError STIFFr_tifrError;

inline constexpr std::int32_t STIFFr_mostFiles = 16;

struct STIFFr;
void Free(STIFFr* file) noexcept; // closes it

struct STIFFrOptions {
    bool bilevel = false;
    bool packBits = false; // never written
    bool lzw = false;
    bool singleStrip = true;
    bool bigEndian = true;
    bool inch = false; // the unit of the stored resolutions
    bool minIsWhite = false;
    std::uint32_t orientation = 1; // only the tag; lines are never turned
};
inline void STIFFr_InitOptions(STIFFrOptions& options) {
    options = {};
}

struct STIFFrInfo {
    std::int32_t width = 0, height = 0, channels = 0;
    double xResolution = 120, yResolution = 120; // lines per cm
    std::int32_t bits = 8;
};

// ---- Reading ---------------------------------------------------------------------------------------

// The order Random demands access to parts of lines. The tags are dumped on standard output.
Owned<STIFFr> STIFFr_Open(std::string_view name, bool dumpTags, SImageScanOrder order, SImageAccess access,
                          STIFFrInfo& info);
void STIFFr_Close(Owned<STIFFr>& file);

// LZW files are read downwards only; lines may be left out.
void STIFFr_ReadScan(STIFFr& file, std::int32_t y, BytesOut line);
void STIFFr_GetScan(STIFFr& file, std::int32_t x, std::int32_t y, std::int32_t count, BytesOut pixels);
void STIFFr_PutScan(STIFFr& file, std::int32_t x, std::int32_t y, std::int32_t count, BytesIn pixels);

void STIFFr_GetPossibleSequences(const STIFFr* file, bool& bottomTop, bool& random);
bool STIFFr_HasPalette(const STIFFr& file);                               // then it can't be changed
double STIFFr_GetLDFAngle(const STIFFr* file);                            // 0 without one
std::span<const std::byte> STIFFr_GetEmbeddedProfile(const STIFFr* file); // lives until the close
void STIFFr_GetCreatorSoftware(const STIFFr* file, TextOut text);
bool STIFFr_GetOptions(const STIFFr* file, STIFFrOptions& options);

// ---- Writing ---------------------------------------------------------------------------------------

struct STIFFrNewFile {
    std::int32_t width = 0, height = 0;
    std::int32_t channels = 1; // a colour image in one file has 4, or else 3
    bool colour = false;       // else there is one channel
    bool perChannel = false;   // a file for each
    bool dither = false;       // bilevel lines; else they are cut at 128
    bool lowerCase = false;    // of the names of channel files
    ChannelSet channelSet =
        ChannelSet{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}; // that get a file
    STIFFrOptions options;
    std::array<double, STIFFr_mostFiles> yFactors = {}; // divide each file's y resolution; 0 is 1
    std::string description, software;
    double xResolution = 120, yResolution = 120;
    double ldfAngle = -1; // negative: that of the environment, or none
};
Owned<STIFFr> STIFFr_Create(std::string_view name, const STIFFrNewFile& layout);
double STIFFr_EnvironmentAngle(); // the variable MDC_LDF, or -1

// "scan.tif" has "scanC.tif", "scanM.tif" and so on.
std::string STIFFr_ChannelFileName(std::string_view name, std::size_t channel, bool lowerCase);

// Moves each channel file's picture upwards by so many lines; white fills in. Not for LZW.
void STIFFr_SetVShiftPxl(STIFFr& file, std::span<const std::int32_t> shifts);

// LZW files are written from the top down, without gaps. A failure is reported by the close, too.
void STIFFr_WriteScan(STIFFr& file, std::int32_t y, BytesIn line);
