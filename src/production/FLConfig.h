// The site's global settings: reziz.cfg in the customer directory, with a comment on each key.
//
// Everybody loads a copy whenever it is needed; the file is parsed again only after it has changed. Programs
// other than the engraving server bring an old or missing file up to date.
#pragma once

#include "base/Text.h"
#include "production/FLTypes.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

enum class FLIrregularScreenMode : std::uint8_t { Default = 0, OldStyle = 1, NewStyle = 2, PlusNewStyle = 3 };
enum class FLOpaqueWhiteMode : std::uint8_t { Always = 0, Never = 1, DependingOnUserSetting = 2 };
enum class FLLaserControlSoftware : std::uint8_t { Unknown = 0, Vormd = 1, Fotravo = 2 };
enum class FLPrintingSideMirroring : std::uint8_t { Standard = 0, TaverlindVerpackung = 1 };

struct FLConfigSettings {
    bool anilox = false;
    bool areaOptimize = true;
    bool repeatOptimize = true;
    bool whiteOptimize = true;
    bool composeByFilter = true;
    bool blueBox = false;
    bool rotationSpeedTest = false;
    bool crowning = false;
    std::int32_t maxVertPixel = 400000;
    std::int32_t minVertOffsetPixel = 3;
    bool flexoPlates = true;
    FLPrintingMethodSet printingMethods = FLTypes_AllPrintingMethods();
    FLPrintingMethod defaultPrintingMethod = FLPrintingMethod::Reziz; // always one of them
    bool showCylinderDiameter = false;
    bool scaleAtScreening = true;
    bool distortByAdaptingResolution = true;
    Text<1024> archiveDir;                 // empty: no automatic backup
    std::int32_t deleteArchivesAfter = 90; // days
    struct {
        bool sketch = true;
        bool orderInfos = true;
        bool oneupInfos = false;
        bool repeatValues = false;
        bool softwareVersions = false;
    } infoPrint;
    bool focusOriginAtAxis = false;
    bool trackRepeat = false;
    bool trackRepeatByMultiChannel = false;
    bool shiftedTrackRepeat = false;
    bool trackRepeatBrush = false;
    bool showScreenFrequencyInDpi = false;
    Text<1024> mdcLaserGradationFolder;
    Text<1024> mdcRtiGradationFolder;
    bool positiveScreenAngle = false;
    bool dotGainGradation = false;
    bool layeredScreen = false;
    bool engrave3D = false;
    bool screen3DPreserveWhite = true;
    bool direct3DIsDefault = false;
    bool twinBeamParameter = false;
    double screenAnglePrecision = 0.05;
    double screenFrequencyPrecision = 0.001;
    std::int32_t maxSupercellSize = 1200; // pixels
    FLIrregularScreenMode irregularScreenMode = FLIrregularScreenMode::Default;
    bool allScreenRangesSeamless = false;
    std::int32_t helixCompensation = 0; // 0, or the number of beams
    struct {
        double circumferencePart = 0.01;
        std::int32_t stripWidth = 8;
    } randomizeHelixCompensation;
    bool dotCheck = false;
    FLImportMode importMode = FLImportMode::None;
    std::int32_t maxOrderNameLength = 8; // 8 to 32
    FLLaserControlSoftware laserControlSoftware = FLLaserControlSoftware::Unknown;
    double beamDistance = 0; // micrometres, as the next one
    std::int32_t headCount = 1;
    double headDistance = 0;
    std::int32_t maxOutlineRanges = 2;
    std::int32_t qgfVersion = 2; // negative: not to be adapted to the engraver
    bool rightLeftEngraving = false;
    bool pulsedEngraving = false;
    bool pulsedByVormd = false;
    double maxLaserLampCurrent = 60.0; // A
    bool baseIntensity = false;
    bool engravingWidthAdjustment = false;
    bool blackLasers3D = false;
    bool newInverseStyle = false;
    bool greyOutlines = false;
    FLOpaqueWhiteMode correctOpaqueWhiteMode = FLOpaqueWhiteMode::Always;
    Text<1024> infoPrintArchivePath;
    struct {
        FLProofExportMode mode = FLProofExportMode::None;
        Text<1024> destinationPath;
    } proofExport;
    struct {
        FLMISExportMode mode = FLMISExportMode::None;
        Text<1024> destinationPath;
    } misExport;
    bool reserveLaserEngine = true;
    bool modalEngraving = false;
    Text<1024> globalImagingLog;
    struct {
        bool diodeCurrent = true;
        bool modeAperture = true;
        bool checkVacuumPump = true;
        bool balanceCylinder = true;
    } engravingParameter; // what operators see
    struct {
        Text<512> to;
        Text<512> cc;
        Text<128> smtpServer;
    } engravingFailedMail;
    Text<1024> readyFilesPath;
    Text<1024> checkOutPath;
    Text<1024> checkInPath;
    Text<1024> importHotfolder;
    Text<1024> orderImportPath;
    Text<1024> orderExportPath;
    bool nameOrderArchiveAfterDessin = false;
    bool removeArchiveAfterImport = true;
    bool removeOneupAfterInput = false;
    bool forceRemoveAfterExport = false;
    FLPrintingSideMirroring printingSideMirroring = FLPrintingSideMirroring::Standard;
};
void FLConfig_InitSettings(FLConfigSettings& settings); // the defaults, some of which depend on switches

// Never fails: what the file doesn't tell, or nobody can read, has its default.
void FLConfig_LoadSettings(FLConfigSettings& settings);
bool FLConfig_GetLoadError(TextOut text); // FALSE: the last load went well

// Refused while the file can't be read whole, and after a load of that time: its settings would be lost. Beam
// shifts and columns stay as the file has them now.
bool FLConfig_SaveSettings(const FLConfigSettings& settings);

FLImportMode FLConfig_ImportMode();
bool FLConfig_UseProjectNumber();
bool FLConfig_GetDistLocation(std::string& directory); // above the installation; FALSE when it is unknown

// ---- Beam shifts ---------------------------------------------------------------------------------

// Along the circumference, in micrometres, for engraving with so many beams. The file keeps those of 2, 3,
// 4, 6 and 8 beams.
inline constexpr std::size_t FLConfig_maxBeams = 8;
struct FLBeamShift {
    std::array<double, FLConfig_maxBeams> shifts{};
    double focusOffset = 0;
};

// Fills all places; FALSE when there are fewer than beams, or when no beam is shifted.
bool FLConfig_GetBeamShift(std::size_t beams, std::span<double> shifts);
bool FLConfig_GetBeamShiftStr(std::size_t beams, TextOut text);
bool FLConfig_SetBeamShift(std::size_t beams, std::span<const double> shifts, double focusOffset); // saves

// ---- The table of orders -------------------------------------------------------------------------

enum class FLOrderColumn : std::uint8_t { None = 0, Name = 1, Number = 2, Dessin = 3, Description = 4 };
struct FLOrderTableColumn {
    FLOrderColumn kind = FLOrderColumn::None;
    bool sortable = false;
};
struct FLOrderTableDef {
    std::array<FLOrderTableColumn, 5> columns{};
    std::size_t count = 0;
};
void FLConfig_GetOrderTableDef(FLOrderTableDef& table);

// ---- Text forms of values ------------------------------------------------------------------------

// The bool is FALSE for a text that is refused; the value then stays as it was.
void FLConfig_ParsePrintingMethodStr(std::string_view text, FLPrintingMethodSet& methods); // "Reziz Gravure"
void FLConfig_GeneratePrintingMethodStr(FLPrintingMethodSet methods, TextOut text);
bool FLConfig_StringToTableDef(std::string_view text, FLOrderTableDef& table); // "NAME(sortable) DESSIN"
void FLConfig_TableDefToString(const FLOrderTableDef& table, TextOut text);
bool FLConfig_StringToBeamShift(std::string_view text, std::size_t beams, FLBeamShift& shift); // "0 12 (1.5)"
void FLConfig_BeamShiftToString(const FLBeamShift& shift, std::size_t beams, TextOut text);
void FLConfig_StringToPrintingSideMirroring(std::string_view text, FLPrintingSideMirroring& mirroring);
void FLConfig_PrintingSideMirroringToString(FLPrintingSideMirroring mirroring, TextOut text);
bool FLConfig_StringToFotravoSoftware(std::string_view text, FLLaserControlSoftware& software);
void FLConfig_FotravoSoftwareToString(FLLaserControlSoftware software, TextOut text);
