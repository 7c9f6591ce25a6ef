// LEN files: a header of 256 bytes, a track of runs for each row of one channel, and a directory of the
// tracks. Track 0 is the top row. A track of one value has no bytes; its entry in the directory holds that.
//
// The reasons of failures are left for the caller, who raises them.
#pragma once

#include "base/FunctionRef.h"
#include "formats/common/FormatInput.h"
#include "formats/common/FormatOutput.h"
#include "image/SImageFormat.h"
#include "server/qgf/SGreyCount.h"

#include <vector>

// The header's fields, a line for each; or why the file can't be opened.
void SIlen_Dump(std::string_view fileName, FunctionRef<void(std::string_view line)> write);

// ---- For the driver --------------------------------------------------------------------------------

// What a code consists of. A track ends with a code of zeros.
enum class SIlenType : std::uint32_t {
    Linework = 1, // 1 bit for black, 15 of length
    Raster = 2,   // 1 bit for black, 7 of length
    Contone = 3,  // 8 bits of length, 8 of ink
    Special = 4   // only read; the low 5 bits are the length, the low 8 the ink
};

struct SIlenHeader {
    std::uint32_t nlines = 0; // tracks
    double advance = 0;       // between them, mm
    double xsize = 0, ysize = 0;
    SIlenType type = SIlenType::Contone;
    std::uint32_t ydots = 0; // pixels of a track
    double shift = 0;
    std::uint32_t flags = 0;
    double ufgap = 0, afgap = 0;
    std::uint32_t ufrep = 0, afrep = 0;
    double umfang = 0;
    double yres = 0; // pixels per mm
    std::uint32_t mostCodes = 0;
    std::uint32_t directoryOffset = 0;
};

inline constexpr std::int32_t SIlen_headerSize = 256;
inline constexpr std::int32_t SIlen_directoryWindow = 1000000; // entries; also the most of a new file

struct SIlenReader {
    FormatInput input;
    SIlenHeader header;
    ByteOrder order = ByteOrder::BigEndian;
    std::vector<std::int32_t> directory; // a window of it
    std::uint32_t firstTrack = 0;
    std::vector<std::uint8_t> codes; // of the last track that was read
    bool inverting = false;          // ink in place of pixels
};

bool SIlen_LENOpen(std::string_view fileName, bool update, SIlenReader& file);
bool SIlen_LoadTrackDir(SIlenReader& file, std::uint32_t firstTrack);
bool SIlen_ReadTrack(SIlenReader& file, const SImageSpan& span, SScan& scan); // white behind a short one

struct SIlenWriter {
    FormatOutput output;
    SIlenHeader header;
    std::vector<std::int32_t> directory;
    Owned<SGreyCount> greyCount;
};

bool SIlen_WriteScan(SIlenWriter& file, std::size_t track, const SScan& scan);
bool SIlen_LENWriteHeader(SIlenWriter& file, double linesCMx, double linesCMy); // and the directory
