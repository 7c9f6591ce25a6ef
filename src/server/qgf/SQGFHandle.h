// An open QGF file or stream, for the sources of SQGF only.
//
// Directories, tags and skip codes go through the binary file procedures inside a ByteOrderScope of the most
// significant byte first. Headers go through streams, whose reals change the process-wide order: they need
// the scope, too.
#pragma once

#include "base/BTypes.h"
#include "containers/InputStream.h"
#include "containers/OutputStream.h"
#include "image/SCompress.h"
#include "image/SScan.h"
#include "server/qgf/SQGF.h"

#include <memory>
#include <vector>

inline constexpr std::int32_t SQGF_magic = 0x00070499;
inline constexpr std::int32_t SQGF_maxVersion = 5;
inline constexpr std::int64_t SQGF_headerSize = 1024;
inline constexpr std::int32_t SQGF_maxLines = 10'000'000;

// Bit g: the line has pixels of 255 - g. Files store the last byte first.
using SQGFGreyLevels = std::bitset<256>;

struct SQGFLineDirEntry {
    std::int64_t offset = 0;
    std::int32_t length = 0; // of the record; 0 inside a run that one skip code stands for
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

struct SQGFSanityCheck; // defined by the check

struct SQGF {
    std::string name;
    SQGFAccess access = SQGFAccess::Read;
    SQGFOrder order = SQGFOrder::FirstToLast;

    BFileIO file;
    InputStream* input = nullptr;
    Owned<InputStream> ownInput; // what input points to, for a file
    Owned<OutputStream> fileOutput;
    Owned<OutputStream> socketOutput;
    SocketConnection* connection = nullptr; // the caller's
    bool fileOnly = false;                  // this line does not go to the socket

    std::int32_t currentLine = 0;
    std::int32_t skipCode =
        0; // lines of the last code that are still to be delivered; negative for black ones

    SQGFParams params;
    std::int64_t dataOffset = SQGF_headerSize;
    std::int64_t lineDirOffset = 0;
    std::int64_t greyLevelDirOffset = 0;
    std::int64_t tagListOffset = 0;
    bool headerChanged = false;

    std::vector<SQGFLineDirEntry> lineDir;
    std::vector<SQGFGreyLevels> greyLevelDir;
    bool lineDirChanged = false;

    std::vector<std::uint8_t> buffer; // coded data of a line
    std::vector<std::uint8_t> compressed;
    Owned<SCompressEngine> compressor;
    Owned<SCompressEngine> decompressor;
    bool rawLines = false; // a line was stored uncompressed
    SQGFSkip fileSkip;
    SQGFSkip socketSkip;
    Owned<SScan> whiteScan;
    std::int64_t bytesWritten = 0;

    std::vector<SQGFTag> tags;
    std::size_t nextTag = 0;
    bool tagsRead = false;
    bool tagsChanged = false;

    SQGFLut lut = {};
    bool lutSet = false;
    GreyLevelCount greyLevelCount = {};
    std::unique_ptr<SQGFStatistics> statistics;
    std::shared_ptr<SQGFSanityCheck> sanityCheck;

    // Receives a copy of the stream that is being read. Its output is a tee of the caller's stream, which
    // would free it once more: take it back with InputStream_RemoveTee on every way out.
    Owned<SQGF> copy;
    const OutputStream* tee = nullptr;
};

extern bool SQGF_debug;
extern bool SQGF_noSkip;              // QGF_NO_SKIP
extern bool SQGF_noLayerSpecificSkip; // QGF_NO_LAYER_SPECIFIC_SKIP
extern bool SQGF_doStatistics;

void SQGF_Error(SQGFError code); // sets SQGF_error and raises

// The file.
bool SQGF_ReadHeader(SQGF* qgf);
bool SQGF_WriteHeader(SQGF* qgf);
bool SQGF_CreateLineDir(SQGF* qgf);
bool SQGF_UseGreyLevelDir(const SQGF* qgf);
void SQGF_InitBuffers(SQGF* qgf);
std::size_t SQGF_CalcBufferSize(const SQGF* qgf);  // of one decoded line
bool SQGF_WriteInt(SQGF* qgf, std::int32_t value); // to both outputs
bool SQGF_WriteData(SQGF* qgf, BytesIn data);

// Skips.
void SQGF_AddSkips(SQGF* qgf, std::int32_t count, bool white);
void SQGF_AddSkipSocket(SQGF* qgf, SQGFSkip& skip, std::int32_t count, bool white);
void SQGF_WriteSkips(SQGF* qgf);
void SQGF_WriteSkipFile(SQGF* qgf, SQGFSkip& skip);
void SQGF_FlushSocket(SQGF* qgf);
void SQGF_InitStatistics(SQGF* qgf);
void SQGF_WriteStatistics(const SQGF* qgf);

// Grey levels.
bool SQGF_TrackIsWhite(const GreyLevelCount& counts, const SQGFLut& lut);
bool SQGF_LineIsWhite(const SQGFGreyLevels& levels, const SQGFLut& lut);
SQGFGreyLevels SQGF_CreateGreyLevel(const GreyLevelCount& counts);

// Tags.
void SQGF_ReadTagList(SQGF* qgf);
void SQGF_WriteTagList(SQGF* qgf);
std::int64_t SQGF_CalcTagListSize(const SQGF* qgf);
void SQGF_SetGreyStatistics(SQGF* qgf);
void SQGF_SetCreatorTag(SQGF* qgf);
