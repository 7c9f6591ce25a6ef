// RUZ job files: a job's engraving parameters, its areas, and the tables that turn grey levels into laser
// levels.
//
// The server only reads jobs; what changes one acts on writable jobs alone and leaves others as they are. QGF
// files, areas, layers and tables count from 1. Lengths are micrometres, areas lie in ten-thousandths of the
// unit of FLNTF_EngravingWidth.
//
// A failure sets FLNTF_error and is raised in section "FLNTF" with 200 added, so callers open an ErrorLevel.
// Null handles are accepted: most operations then give error 1.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/Text.h"
#include "production/FLTypes.h"
#include "server/ruz/FLEngrPrm.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

struct InputStream;
struct OutputStream;
struct SocketConnection;

void FLNTF_Body();

enum FLNTFError : std::uint8_t {
    ntfNone = 0,
    ntfNoHandle = 1,
    ntfNoRuzFile = 2,
    ntfVersion = 3,
    ntfReadError = 4, // also a header whose counts can't be true
    ntfNotConnected = 5,
    ntfNoSuchQgf = 6,
    ntfTooManyAreas = 7,
    ntfGradation = 8, // set, and raised only where the job is sent
    ntfWriteError = 9 // likewise where a table needs settings that can't be read
};
extern std::uint8_t FLNTF_error;

inline constexpr std::int32_t FLNTF_magic = 0x170699;
inline constexpr std::int32_t FLNTF_maxVersion = 6;
inline constexpr std::size_t FLNTF_headerSize = 1024;
inline constexpr std::int32_t FLNTF_maxAreas = 65536; // and QGF files

enum class FLTrackRepeatMode : std::uint8_t { Unknown = 0, File = 1, Track = 2, TrackMultiChannel = 3 };
enum class FLHelixCompensationMode : std::uint8_t { None = 0, Standard = 1, Randomized = 2 };
enum class FLInterruptMode : std::uint8_t { Off = 0, AfterArea = 1, BeforeArea = 2 };

struct FLNTFParams {
    FLAdvanceMode AdvanceMode = FLAdvanceMode::Helix;
    bool AdvanceModeOverride = false;
    bool DoBalance = false;
    bool CheckVacuum = false;
    bool WeekendMode = false;
    bool NotInverse = false;
    bool InverseOverride = false;
    std::uint8_t MultiChannel = 0; // beams used together; 0 counts as 1
    bool MirrorX = false;
    bool MirrorY = false;
    bool MirrorRotation = false;
    FLReturnMode ReturnMode = FLReturnMode::None;
    std::int32_t Material = 0;
    double LaserIntensity = 0; // per cent
    double RotationSpeed = 0;  // revolutions per minute
    double CylinderRadius = 0;
    double OffsetX = 0; // axial
    double OffsetY = 0; // circumferential
    double FocusOffset = 0;
    double FocusTracking = 0; // for each repeat
    double CrowningRadiusDelta = 0;
    double LaserLampCurrent = 0; // A
    std::int32_t TrackRepeat = 0;
    bool TrackRepeatOverride = false;
    FLTrackRepeatMode TrackRepeatMode = FLTrackRepeatMode::Unknown;
    std::int32_t TrackOverlay = 0;
    bool TrackOverlayOverride = false;
    std::uint8_t ShiftedTrackRepeatMode = 0; // not 0: two heads
    double BeamWidth = 0;
    bool BeamWidthOverride = false;
    double BeamDistance = 0;
    double BeamIntensFacb0 = 0;
    double BeamIntensFaca1 = 0;
    std::int32_t HelixCompensation = 0; // done by the sender
    bool RandomizeHelixComp = false;
    FLHelixCompensationMode HelixCompensationMode = FLHelixCompensationMode::None; // to be done here
    std::uint8_t BeamShiftCount = 0;
    bool NoFastAdvance = false;
    std::int32_t InterruptAfterTrack = 0;
    bool NewAdvanceMode = false;
    std::uint8_t EngravingMode = 0;
    std::uint8_t Channel2Signal = 0;
    bool Pulsed = false;
    std::uint8_t BaseIntensity = 0;
    FLInterruptMode AreaInterruptMode = FLInterruptMode::Off; // not stored
    double ScaleX = 0;                                        // 1.0: none
    bool NoFocusReturn = false;
    bool QGFMultiSend = false; // the sender sends a QGF file anew for each use
    FLBrushParams brush;
    FLLayerParams layer;
    Text<256> Description;
    Text<256> LaserGradation;
};

// Numbers first to last, both included.
struct FLNTFRange {
    std::int32_t first = 0;
    std::int32_t last = 255;
    bool operator==(const FLNTFRange&) const = default;
};

struct FLNTFAreaParams {
    double positionX = 0;
    double positionY = 0;
    double width = 0;
    double beamDistance = 0;
    double beamIntensFacb0 = 1.0;
    double beamIntensFaca1 = 1.0;
    double focusOffset = 0;
    double laserIntensFac = 1.0;
    double rotationSpeedDelta = 0;
    FLInterruptMode interruptMode = FLInterruptMode::Off;
    bool returnFocusOnInterrupt = false;
    FLBrushMode brushMode = FLBrushMode::Off;
    bool cleanExhauster = false;
    bool inverse = false;
    bool mirrorX = false;
    FLEngraveKindSet engraveKindSet;
    std::int32_t LayeredScreenLayers = 0;
    Text<256> Gradation; // empty: the job's
};

// One way over the areas of a job with layers.
struct FLNTFPass {
    FLNTFRange range;
    std::int32_t layerNumber = 0; // none for an extra pass
    bool mirror = false;          // from the last area back to the first
    double focusOffset = 0;
    FLBrushMode brushMode = FLBrushMode::Off;
    bool cleanExhauster = false;
    std::optional<FLInterruptMode> interruptMode; // of the last area, in place of its own
    bool returnFocusOnInterrupt = false;
};

struct FLNTFArea {
    std::int32_t QGFNumber = 0;
    std::int32_t jobId = 0;
    FLNTFAreaParams params;
    std::int32_t tracksToEngrave = 0;
    std::int32_t LutEntry = 0; // 0: none
    FLNTFRange IntensityRange;
    FLLayerParams Layers;
    // What a stored batch has in place of them.
    std::shared_ptr<const std::vector<FLNTFPass>> passes;
    bool IsFirstLayer = true; // FALSE for a copy made for a later layer
    std::int32_t layerNumber = 0;
    bool imageMirrorX = false;
    bool isCopy = false;   // made by a save, for a layer or an extra pass
    bool asStored = false; // nobody has changed it or its layers since it was read: a save leaves it alone
};
void Free(FLNTFArea* area) noexcept;

// Laser level for each grey level. Stored levels may exceed 255; whoever applies them limits them.
using FLNTFLut = std::array<std::int32_t, 256>;

struct FLNTFLutParams {
    Text<256> Gradation;
    double IntensityFactor = 1.0;
    bool Inverse = false;
    std::uint8_t BaseIntensity = 0;
    FLNTFRange IntensityRange;
    std::int32_t LayerNumber = 0; // of a layered screen; not stored
};

struct FLNTFLutEntry {
    FLNTFLut Lut = {};
    FLNTFLutParams params;
};

struct FLNTFAreaOptions {
    FLInterruptMode interruptMode = FLInterruptMode::Off;
    bool cleanExhauster = false;
    bool inverse = false;
    bool mirrorX = false;
    double focusOffset = 0;
    double laserIntensFac = 1.0;
    FLLayerParams Layers;
};

struct FLNTFHandle;
void Free(FLNTFHandle* ruz) noexcept; // closes the file; saves nothing

// Opening. The name's suffix becomes ".ruz"; one that is given as ".qbj" or ".abj" is a batch job.
enum class FLNTFAccess : std::uint8_t { Read = 0, Change = 1 };
Owned<FLNTFHandle> FLNTF_Open(std::string_view name, FLNTFAccess access);
Owned<FLNTFHandle> FLNTF_OpenFromStream(InputStream* stream); // takes exactly the RUZ off it; QGF data follow
Owned<FLNTFHandle> FLNTF_Create(std::string_view name, double cylinderRadius);

// A job that arrives on a connection is collected without waiting, and opened once it is whole.
// The size that the begin of an RUZ announces for all of it; the header's size while that is incomplete, or
// when it is no RUZ and opening it will say so.
std::size_t FLNTF_AnnouncedSize(BytesIn begin);
Owned<FLNTFHandle> FLNTF_OpenFromBytes(BytesIn ruz);

// Closing. Close saves a writable job first and prints the reason when that fails; Save says it to the
// caller.
void FLNTF_Close(Owned<FLNTFHandle>& ruz);
void FLNTF_Destroy(Owned<FLNTFHandle>& ruz, bool removeFile);
bool FLNTF_Save(FLNTFHandle* ruz, TextOut message);
void FLNTF_WriteOnSocket(FLNTFHandle* ruz, SocketConnection* connection); // as it would be saved

// The whole RUZ, header and directories.
bool FLNTF_ReadHeader(FLNTFHandle* ruz, InputStream* stream);
bool FLNTF_WriteHeader(FLNTFHandle* ruz, OutputStream* stream);
std::int32_t FLNTF_Version(const FLNTFHandle* ruz); // that it was read with, or will be written with

// Job parameters.
void FLNTF_GetParams(const FLNTFHandle* ruz, FLNTFParams& params);
void FLNTF_SetParams(FLNTFHandle* ruz, const FLNTFParams& params);
void FLNTF_SetDefaultParams(FLNTFParams& params,
                            double cylinderRadius); // the customer's; may read reziz.conf
void FLNTF_EngraveToRUZParams(FLNTFParams& params, const FLEngraveParams& engraveParams,
                              double cylinderRadius);
void FLNTF_RUZToEngraveParams(FLEngraveParams& engraveParams, const FLNTFParams& params);
void FLNTF_BuildDescription(std::string_view name, TextOut description); // "host:name.ruz"

// Tracks. A negative number of layers asks for all passes of the job.
std::int32_t FLNTF_TracksToEngrave(const FLNTFHandle* ruz, std::int32_t layers);
void FLNTF_SetTracksToEngrave(FLNTFHandle* ruz, std::int32_t tracks);
std::int32_t FLNTF_CalcLayeredTracksToEngrave(const FLNTFHandle* ruz);
std::int32_t FLNTF_CalcUnlayeredTracksToEngrave(const FLNTFHandle* ruz);

// What the job holds.
bool FLNTF_HasAreaDirectory(const FLNTFHandle* ruz); // without one, each QGF file is one area
bool FLNTF_HasLutDirectory(const FLNTFHandle* ruz);
bool FLNTF_HasLayers(const FLNTFHandle* ruz);
bool FLNTF_HasRotationSpeedDelta(const FLNTFHandle* ruz);
std::int32_t FLNTF_QGFCount(const FLNTFHandle* ruz);
std::int32_t FLNTF_AreaCount(const FLNTFHandle* ruz);
std::int32_t FLNTF_QGFRepeat(const FLNTFHandle* ruz, std::int32_t qgfNumber,
                             bool allLayers);                  // areas that use it
FLEngraveKindSet FLNTF_EngraveKindSet(const FLNTFHandle* ruz); // asks the QGF files when the job doesn't say
double FLNTF_EngravingWidth(const FLNTFHandle* ruz);
enum class FLEngravingDirection : std::uint8_t { Mixed = 0, Straight = 1, Mirrored = 2 };
FLEngravingDirection FLNTF_EngravingDirection(const FLNTFHandle* ruz);

// QGF files lie beside the job; a job from a stream names them by its description.
void FLNTF_GetQGFFilename(const FLNTFHandle* ruz, std::int32_t qgfNumber, TextOut name);
void FLNTF_GetTmpQGFFilename(const FLNTFHandle* ruz, std::int32_t qgfNumber, TextOut name);

// Areas. An area that doesn't exist, or an empty slot, is all zeros: its QGF number 0 names no file.
struct FLNTFAreaInfo {
    std::int32_t qgfNumber = 0;
    std::int32_t lutEntry = 0;
    std::int32_t layerNumber = 0;
    double positionX = 0;
    double positionY = 0;
    bool imageMirrorX = false;
};
FLNTFAreaInfo FLNTF_GetArea(const FLNTFHandle* ruz, std::int32_t areaNumber);
void FLNTF_GetAreaParams(const FLNTFHandle* ruz, std::int32_t areaNumber, FLNTFAreaParams& params);
FLNTFRange FLNTF_GetJobIdAreaRange(const FLNTFHandle* ruz,
                                   std::int32_t jobId); // last is 0 when there is none
FLNTFRange FLNTF_GetLayerAreaRange(const FLNTFHandle* ruz, std::int32_t layer);
std::int32_t FLNTF_FindLastJobArea(const FLNTFHandle* ruz, std::int32_t areaNumber);

// FALSE, and the identity, when there is no such entry.
bool FLNTF_GetLutEntry(const FLNTFHandle* ruz, std::int32_t lutNumber, FLNTFLut& lut);

// Building a job. AddQGF gives the name under which the QGF data have to be stored. One that was saved
// without an area directory takes neither areas nor options: error 1.
void FLNTF_AddQGFAndTracks(FLNTFHandle* ruz, std::int32_t tracks, TextOut fileName,
                           const FLNTFAreaParams& params);
void FLNTF_AddQGF(FLNTFHandle* ruz, TextOut fileName, const FLNTFAreaParams& params);
void FLNTF_AddArea(FLNTFHandle* ruz, std::int32_t qgfNumber, const FLNTFAreaParams& params);
void FLNTF_ResetQGFsAndAreas(FLNTFHandle* ruz);
void FLNTF_SetCurrentJobId(FLNTFHandle* ruz, std::int32_t jobId); // of the areas added from now on
void FLNTF_SetCurrentAreaWidth(FLNTFHandle* ruz, double width);   // of the last area
void FLNTF_CorrectCurrentAreaWidth(FLNTFHandle* ruz, std::int32_t tracks, double width);
Owned<FLNTFArea> FLNTF_RebuildArea(const FLNTFHandle* ruz,
                                   std::int32_t qgfNumber); // from the QGF file's header

// A job with one area for each QGF file, which needs no area directory, is saved without its areas' options.
void FLNTF_SetAreaOpts(const FLNTFHandle* ruz, FLNTFArea* area, const FLNTFAreaOptions& options);
void FLNTF_SetAllAreaOptions(FLNTFHandle* ruz, const FLNTFAreaOptions& options);
void FLNTF_SetAreaOptions(FLNTFHandle* ruz, std::int32_t jobId, const FLNTFAreaOptions& options);

// Values of new records.
void FLNTF_SetDefaultAreaParams(FLNTFAreaParams& params);
void FLNTF_InitAreaOptions(FLNTFAreaOptions& options);
void FLNTF_InitRange(FLNTFRange& range);
void FLNTF_InitLutParams(FLNTFLutParams& params);
void FLNTF_InitLutEntry(FLNTFLutEntry& entry); // the identity
Owned<FLNTFArea> FLNTF_CreateArea();
Owned<FLNTFArea> FLNTF_CopyArea(const FLNTFArea* area);
void FLNTF_DestroyArea(Owned<FLNTFArea>& area);

void FLNTF_TrackRepeatModeToString(FLTrackRepeatMode mode, TextOut text);
void FLNTF_BrushModeToString(FLBrushMode mode, TextOut text);

// What saving does to a job with layers: an area for each layer and pass, and a table for each that needs
// one.
bool FLNTF_SetLayerRepeats(FLNTFHandle* ruz, TextOut message);
void FLNTF_ResetLayerRepeats(FLNTFHandle* ruz);
bool FLNTF_CreateLutDir(FLNTFHandle* ruz, TextOut message);
bool FLNTF_GetLutParams(const FLNTFHandle* ruz, const FLNTFArea* area,
                        FLNTFLutParams& params); // null: the job's
bool FLNTF_FillLutEntry(const FLNTFLutParams& params, FLNTFLutEntry& entry, TextOut message);

// Comparing, with the first difference as message; and a listing line by line.
bool FLNTF_Equal(const FLNTFHandle* a, const FLNTFHandle* b, bool ignoreKindAndWidth, TextOut message);
bool FLNTF_EqualParams(const FLNTFParams& a, const FLNTFParams& b);
bool FLNTF_EqualAreas(const FLNTFArea* a, const FLNTFArea* b);
bool FLNTF_EqualAreaParams(const FLNTFAreaParams& a, const FLNTFAreaParams& b);
bool FLNTF_EqualLutParams(const FLNTFLutParams& a, const FLNTFLutParams& b);
bool FLNTF_EqualLuts(const FLNTFLut& a, const FLNTFLut& b);
bool FLNTF_EqualRanges(const FLNTFRange& a, const FLNTFRange& b);
using FLNTFWriteLine = void (*)(std::string_view line, void* context);
void FLNTF_Dump(std::string_view name, bool brief, FLNTFWriteLine writeLine, void* context);
void FLNTF_DumpHandle(const FLNTFHandle* ruz, bool brief, FLNTFWriteLine writeLine, void* context);
