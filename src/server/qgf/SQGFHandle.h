// An open QGF file or stream, for the sources of SQGF only.
//
// Integers are stored with the most significant byte first, reals with the least significant one. They are
// decoded from blocks of bytes, so that no process-wide byte order is touched.
#pragma once

#include "base/Bytes.h"
#include "containers/streams/InputStream.h"
#include "containers/streams/OutputStream.h"
#include "image/storage/SCompress.h"
#include "server/qgf/SQGF.h"

#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <vector>

inline constexpr std::int32_t SQGF_magic = 0x00070499;
inline constexpr std::int32_t SQGF_maxVersion = 5;
inline constexpr std::int32_t SQGF_headerSize = 1024;
inline constexpr std::int32_t SQGF_maxLines = 10'000'000;

// The grey levels (255 - pixel) of a line, as they are stored.
class SQGFGreyLevels {
public:
    bool has(std::size_t level) const { return (bytes_[31 - level / 8] >> level % 8 & 1) != 0; }
    void add(std::size_t level) { bytes_[31 - level / 8] |= static_cast<std::uint8_t>(1u << level % 8); }

private:
    std::array<std::uint8_t, 32> bytes_ = {};
};

struct SQGFOffsets { // 0 in streams, which have none of these
    std::int64_t lineDir = 0;
    std::int64_t greyLevelDir = 0;
    std::int64_t tagList = 0;
};

// Receives all that is read from a stream, and becomes a file when every line has been taken.
struct SQGFCopy {
    std::string name;
    BFileIO file;
    const OutputStream* tee = nullptr; // belongs to the stream; null: no copy
    std::vector<std::int64_t> lineDir;
};

struct SQGFSkip { // uniform lines that are not written yet
    std::int32_t count = 0;
    bool white = true;
};

struct SQGFTag {
    std::string name;  // at most 127 characters
    std::string value; // at most 4095
};

struct SQGFStatistics { // lengths of runs
    std::int64_t shortRuns = 0;
    std::int64_t longRuns = 0;
    std::int64_t hugeRuns = 0;
};

struct SQGFSanityCheck {
    std::int64_t tracks = 0;   // accounted for so far
    std::int64_t position = 0; // of the next record, or of the fault
};

struct SQGF {
    std::string name;
    SQGFAccess access = SQGFAccess::Read;
    SQGFOrder order = SQGFOrder::FirstToLast;
    SQGFParams params;
    SQGFOffsets offsets;

    BFileIO file;
    InputStream* input = nullptr; // in place of a file; the caller's

    // Where the record of each line of a file begins. Lines of one skip code have the same offset.
    std::vector<std::int64_t> lineDir;          // while the file is written
    std::unique_ptr<std::byte[]> storedLineDir; // of one that was opened, as it stands there
    std::int32_t currentLine = 0;
    std::int32_t skipCode = 0; // lines of the last code that are still to come; negative for black ones

    // Reading.
    std::int64_t recordOffset = 0; // in a stream, of the last record begun
    SQGFCopy copy;
    std::vector<std::uint8_t> buffer; // coded data of a line
    std::vector<std::uint8_t> compressed;
    Owned<SCompressEngine> decompressor;
    std::optional<SQGFSanityCheck> sanityCheck;

    // Writing.
    Owned<OutputStream> fileOutput;
    Owned<OutputStream> socketOutput;
    SocketConnection* connection = nullptr; // the caller's
    bool headerChanged = false;
    std::vector<SQGFGreyLevels> greyLevelDir;
    std::vector<std::uint8_t> expanded; // a line that came as runs
    Owned<SCompressEngine> compressor;
    bool rawLines = false; // a line was stored uncompressed
    SQGFSkip fileSkip;
    SQGFSkip socketSkip;
    std::size_t headerFields = 0; // the header without its padding
    SQGFLut lut = {};
    bool lutSet = false;
    GreyLevelCount greyLevelCount = {};
    std::unique_ptr<SQGFStatistics> statistics;

    std::vector<SQGFTag> tags;
    std::size_t nextTag = 0;
    bool tagsRead = false;
    bool tagsChanged = false;
};

extern bool SQGF_debug;               // DEBUG names SQGF
extern bool SQGF_noSkip;              // QGF_NO_SKIP
extern bool SQGF_noLayerSpecificSkip; // QGF_NO_LAYER_SPECIFIC_SKIP
extern bool SQGF_doStatistics;

void SQGF_Error(SQGFError code); // sets SQGF_error and raises

// Header and directories. What is read is checked before anything is made of its size.
bool SQGF_TakeBytes(SQGF& qgf, BytesOut bytes); // the next ones of the file or stream
bool SQGF_ReadHeader(SQGF& qgf);
std::size_t SQGF_EncodeHeader(const SQGFParams& params, const SQGFOffsets& offsets,
                              std::array<std::byte, SQGF_headerSize>& block); // the size of its fields
bool SQGF_RewriteHeader(BFileIO file, const SQGFParams& params, const SQGFOffsets& offsets);
bool SQGF_FitOffsets(std::int32_t& version, std::int64_t end); // raises a version that is too old for them
bool SQGF_ReadLineDir(SQGF& qgf);
bool SQGF_WriteLineDir(BFileIO file, const std::vector<std::int64_t>& lineDir, std::int32_t version);
std::int32_t SQGF_ListedLines(const SQGF& qgf); // in its line directory
std::int64_t SQGF_RecordOffset(const SQGF& qgf, std::int32_t line);
std::int64_t SQGF_RecordLength(const SQGF& qgf, std::int32_t line); // 0 inside a run, negative if damaged
bool SQGF_UseGreyLevelDir(const SQGF& qgf);
bool SQGF_ReadGreyLevelDir(SQGF& qgf);
bool SQGF_WriteGreyLevelDir(const SQGF& qgf);

// Coding of lines, in SQGFCoding.cpp. A window is a part of a line.
struct SQGFWindow {
    std::span<std::uint8_t> pixels;
    std::size_t first = 0;    // of the line's pixels
    std::size_t position = 0; // how far the line has been decoded

    bool full() const { return position >= first + pixels.size(); }
};
void SQGF_DecodeByte(std::uint8_t byte, std::uint8_t& value, std::size_t& count); // of a bilevel line
std::size_t SQGF_BufferToScanRLC(std::span<const std::uint8_t> coded, SQGFCoding coding,
                                 SQGFWindow& window); // the bytes that the window needed
void SQGF_BufferToScanDelta(std::span<const std::uint8_t> coded, SQGFWindow& window);
void SQGF_BufferToScanInv(std::span<const std::uint8_t> coded, SQGFWindow& window);

// Reading a record. When its code is 0, the line's data follow, of a length that only a directory knows; null
// passes over them.
inline constexpr std::int64_t SQGF_anyLength = std::numeric_limits<std::int64_t>::max();
bool SQGF_ReadCode(SQGF& qgf, std::int32_t line, std::int32_t& code);
bool SQGF_TakeLine(SQGF& qgf, std::int64_t length, SQGFWindow* window);

// The other way round: whole lines into a buffer of twice their length, and the size of the coded data.
std::size_t SQGF_ScanToBuffer(std::span<const std::uint8_t> line, std::uint8_t* coded,
                              SQGFStatistics* statistics);
std::size_t SQGF_ScanToBuffer_GreyscaleRLC(std::span<const std::uint8_t> line, std::uint8_t* coded,
                                           SQGFStatistics* statistics);
std::size_t SQGF_ScanToBuffer_GreyscaleDelta(std::span<const std::uint8_t> line, std::uint8_t* coded);
std::size_t SQGF_ScanToBuffer_GreyscaleInv(std::span<const std::uint8_t> line, std::uint8_t* coded);

// Writing.
bool SQGF_FinishWriting(SQGF& qgf); // skips, directories, tags and the final header
void SQGF_AddSkips(SQGF& qgf, std::int32_t count, bool white);
void SQGF_AddSkipSocket(SQGF& qgf, std::int32_t count, bool white);
void SQGF_WriteSkipFile(SQGF& qgf);
void SQGF_WriteSkipSocket(SQGF& qgf);
bool SQGF_LineIsWhite(const SQGFGreyLevels& levels, const SQGFLut& lut); // unengraved by that layer

// Tags. They are read when the first one is asked for.
void SQGF_ReadTagList(SQGF& qgf);
std::int64_t SQGF_CalcTagListSize(const SQGF& qgf);
bool SQGF_WriteTagList(const SQGF& qgf); // at the file's position
void SQGF_SetGreyStatistics(SQGF& qgf);
void SQGF_SetCreatorTag(SQGF& qgf);
