// QGF, the format of engraving data: lines of bytes, one line for each track, with the geometry they need.
//
// Runs of white (255) and black (0) lines are skip codes; other lines are packed. A file has a directory of
// its lines; a stream has none and is read in order, and nothing behind the last line that was asked for is
// taken off it. Data come from outside: every size and count in them is checked here against the line and the
// file that it belongs to, before it is used.
//
// A failure sets SQGF_error and is raised in section "SQGF", so callers open an ErrorLevel. Reading from a
// connection waits inside the stream: for the server that is the stream of TarvEngraving_OpenQgfCB, which
// keeps yielding and fails when the job is cancelled.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "base/files/BFileIO.h"
#include "server/qgf/SGreyCount.h"

#include <array>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

struct InputStream;
struct SocketConnection;
struct SScan;

void SQGF_Body();

enum SQGFError : std::uint8_t {
    qgfNone = 0,
    qgfNoHandle = 1,
    qgfNoQgfFile = 2,
    qgfVersion = 3,
    qgfReadError = 4,
    qgfLineDirectory = 5, // none, or too many lines
    qgfNotAllowed = 6,    // in this mode or order
    qgfIllegalScan = 7,
    qgfAllLinesWritten = 8,
    qgfCorrupted = 9, // this and the next two come from the sanity check and are never raised
    qgfTooManyTracks = 10,
    qgfDataEndEarly = 11,
    qgfCompression = 12,
    qgfWriteError = 13,
    qgfNoSuchLine = 14,
    qgfCannotCopy = 15
};
extern std::uint8_t SQGF_error;

enum class SQGFCoding : std::uint8_t { Bilevel = 0, Greyscale = 1 };

struct SQGFParams { // lengths in micrometres; the aux fields are carried unchanged
    std::int32_t version = 2;
    std::int32_t lines = 0;
    std::int32_t bytesPerLine = 0;
    double linesCMx = 1000.0; // across the lines
    double linesCMy = 1000.0; // along a line
    char auxChar = 0;
    bool inverse = false;
    double laserIntensityFactor = 1.0;
    std::int32_t auxInt1 = 0;
    std::int32_t auxInt2 = 0;
    std::int32_t auxInt3 = 0;
    std::int32_t auxInt4 = 0;
    double axialAdvance = 10.0; // for each line
    double auxReal1 = 10.0;
    double focusAdvance = 0;
    double axialPosition = 0;
    double circumferencePosition = 0;
    double focusOffset = 0;
    double auxReal2 = 10.0;
    std::int32_t auxInt5 = 1;
    std::int32_t axialRepeat = 1;
    std::int32_t circumferenceRepeat = 1;
    SQGFCoding coding = SQGFCoding::Bilevel;
    Text<256> name;
};
void SQGF_SetDefaultParams(SQGFParams& params); // the name stays
bool SQGF_EqualParams(const SQGFParams& a, const SQGFParams& b, bool ignoreVersionAndName);

struct SQGF;
void Free(SQGF* qgf) noexcept; // without finishing what was written

enum class SQGFAccess : std::uint8_t { Read = 0, Update = 1, Write = 2 };
enum class SQGFOrder : std::uint8_t { FirstToLast = 0, LastToFirst = 1, Any = 2 }; // Any: GetVertScan only

Owned<SQGF> SQGF_Open(std::string_view name, SQGFAccess access, SQGFOrder order);

// The stream begins with the data, and stays until the handle is closed. With a copy name, all that is read
// is also written to a file that can be opened later, once every line has been read or skipped.
Owned<SQGF> SQGF_OpenFromStream(InputStream* stream, std::string_view copyName);

Owned<SQGF> SQGF_Create(std::string_view name, SocketConnection* connection, const SQGFParams& params);
Owned<SQGF> SQGF_CreateFile(std::string_view name, const SQGFParams& params); // with the suffix ".qgf"

// FALSE when something could not be written. A copy that isn't good is removed, so that opening it fails.
bool SQGF_Close(Owned<SQGF>& qgf);
bool SQGF_PrematureClose(Owned<SQGF>& qgf); // as a file of the lines written so far

void SQGF_GetParams(const SQGF* qgf, SQGFParams& params);
void SQGF_SetParams(SQGF* qgf, const SQGFParams& params); // files only; what their lines depend on stays
std::int32_t SQGF_HoriRes(const SQGF* qgf);               // lines
std::int32_t SQGF_VertRes(const SQGF* qgf);               // bytes of a line
double SQGF_LinesCMx(const SQGF* qgf);
double SQGF_LinesCMy(const SQGF* qgf);

// Reading. A line of one value throughout is marked in the scan's uniChannels.
bool SQGF_ReadScan(SQGF* qgf, SScan* scan); // the next line in the handle's order, whole or not at all
bool SQGF_SkipScans(SQGF* qgf, std::int32_t count);
bool SQGF_GetVertScan(SQGF* qgf, std::int32_t line, std::int32_t x, std::int32_t count, SScan* scan);
bool SQGF_GetRawTrack(SQGF* qgf, std::int32_t line, std::string& record); // as stored

// Lines of the wanted kind that follow, without taking them; the count is negative for black ones.
bool SQGF_SkipPending(SQGF* qgf, bool white, std::int32_t& count);

// Writing. A line's grey levels are counted as 255 - pixel.
void SQGF_WriteScanLeftRight(SQGF* qgf, const SScan* scan);
void SQGF_WriteNWhiteScans(SQGF* qgf, std::int32_t count);
void SQGF_GetCurrSizes(const SQGF* qgf, std::int64_t& bytes, std::int32_t& lines);

// Levels of the layer that the socket stream serves: lines that it leaves unengraved are skipped there.
using SQGFLut = std::array<std::int32_t, 256>;
void SQGF_SetLUT(SQGF* qgf, const SQGFLut& lut);

// Tags: named texts behind the data. The getters tell whether the tag is there and has that form.
void SQGF_SetStringTag(SQGF* qgf, std::string_view name, std::string_view value);
void SQGF_SetBoolTag(SQGF* qgf, std::string_view name, bool value);
void SQGF_SetIntTag(SQGF* qgf, std::string_view name, std::int32_t value);
void SQGF_SetRealTag(SQGF* qgf, std::string_view name, double value);
bool SQGF_GetStringTag(SQGF* qgf, std::string_view name, TextOut value);
bool SQGF_GetBoolTag(SQGF* qgf, std::string_view name, bool& value);
bool SQGF_GetIntTag(SQGF* qgf, std::string_view name, std::int32_t& value);
bool SQGF_GetRealTag(SQGF* qgf, std::string_view name, double& value);
bool SQGF_GetFirstTag(SQGF* qgf, TextOut name, TextOut value);
bool SQGF_GetNextTag(SQGF* qgf, TextOut name, TextOut value);
void SQGF_DeleteTag(SQGF* qgf, std::string_view name);
void SQGF_DeleteAllTags(SQGF* qgf);
bool SQGF_GetGreyStatistics(SQGF* qgf, GreyLevelCount& counts); // by pixel value

// Whole files. The check reports to the output and raises nothing.
bool SQGF_SanityCheck(SQGF* qgf, BFileIO output);
bool SQGF_StartSanityCheck(SQGF* qgf);
enum class SQGFTrackKind : std::uint8_t { Skip = 0, Uncompressed = 1, RunLength = 2, ZLib = 3 };
bool SQGF_TrackSanityCheck(SQGF* qgf, std::uint32_t& track, std::int32_t& skipCode, SQGFTrackKind& kind);
bool SQGF_AllTracksChecked(const SQGF* qgf);
bool SQGF_FinishSanityCheck(SQGF* qgf);
void SQGF_DumpLineDirectory(const SQGF* qgf, BFileIO output);

// To a connection, with a layer's blank lines as skips; null: no levels.
bool SQGF_Send(std::string_view name, SocketConnection* connection, bool backwards, bool layerSpecific,
               const SQGFLut* lut);
