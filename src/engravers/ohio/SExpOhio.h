// Engrave layouts of Ohio engravers (".elo"): what to engrave on one cylinder, in the engravers' own notation
// of objects. They are built and written, numbered, and asked for a few values. Lengths are in millimetres.
//
// Failures are left in SExpOhio_error, never raised.
#pragma once

#include "base/Text.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

inline constexpr std::string_view SExpOhio_exportDirectoryConst =
    "gs900_layouts"; // of the projects directory
inline constexpr std::string_view SExpOhio_exportSuffixConst = ".elo";
inline constexpr std::size_t SExpOhio_longestLine = 127; // that has one value; the rest is cut off

// 1 to 11 are the failures of files, one below their IOErrorCode.
enum SExpOhioError : std::int32_t {
    ohioNone = 0,
    ohioNotFound = 2, // also: a gradation file that doesn't load
    ohioOtherFailure = 12,
    ohioNoNumber = 14,
    ohioBadCounter = 15
};
extern std::int32_t SExpOhio_error;
void SExpOhio_FileError(std::uint8_t ioError);

// ---- The objects -----------------------------------------------------------------------------------

struct SExpOhioObject {
    std::int32_t version = 2;
    std::int32_t backwardLimitVersion = 2;
};

struct SExpOhioEngraveLayout : SExpOhioObject {
    struct Head {
        double screen = 0, angle = 0;
        double resX = 0, resY = 0;
        double startX = 0, startY = 0, endX = 0, endY = 0;
    };
    Text<22> cylName;
    Text<16> cylColor;
    Text<20> jobId;
    Text<40> jobName;
    Text<40> formName;
    std::int32_t jobObjectId = 0;
    bool fastForward = false; // a fast-advance list lies beside the layout
    bool cL = false;          // circumferential linearisation
    std::int32_t cLValue = 0;
    bool alignMergeRes = false;
    Head metric, imperial;
    double digitalScreen = 0, digitalAngle = 0;
};

enum class SExpOhioMount : std::int32_t { Cones = 0, Unspecified = 1, Shafts = 2 };

struct SExpOhioEngraverParams : SExpOhioObject {
    double resX = 0, resY = 0;
    std::int32_t startX = 0, startY = 0, endX = 0, endY = 0;
    double screen = 0, angle = 0, horizontalNum = 0, verticalNum = 0;
    bool stepOverMode = false;
    double stylusAngle = 0;
    std::int32_t shadowWidth = 0, midWidth = 0, highlightWidth = 0;
    double shadowVolts = 0, midVolts = 0, highlightVolts = 0;
    std::int32_t channelWidth = 0, wallWidth = 0, fullCellWidth = 0, verticalGap = 0;
    SExpOhioMount cylMountType = SExpOhioMount::Unspecified;
    double cylFullLength = 0, cylFaceLength = 0;
    double cylLBearingLength = 0, cylRBearingLength = 0, cylLBearingDiameter = 0, cylRBearingDiameter = 0;
    double cylLGrabDistance = 0, cylRGrabDistance = 0, cylPierGrabDistance = 0;
    double cylMajorConeDiameter = 0, cylMinorConeDiameter = 0, cylTaperBoreLength = 0;
    bool cylKeywayPresent = false;
    double cylLKeywayLength = 0, cylRKeywayLength = 0;
    double cylZero = 10;
    std::int32_t engZeroReference = 0;
    double testCutPosX = 0, testCutPosY = 0, testCutWidth = 0, testCutHeight = 0;
    double postTestCutPosX = 0, postTestCutPosY = 0;
};

struct SExpOhioDigitalParams : SExpOhioObject {
    std::int32_t startX = 0, startY = 0, endX = 0, endY = 0;
    double res = 0, canvasWidth = 0, canvasHeight = 0, screen = 0, angle = 0;
};

struct SExpOhioGS900Params : SExpOhioObject {
    std::int32_t raster = 0, angle = 0;
    double webComp = 0;
    std::int32_t cylLearnSlot = 0;
    double cylTotalLength = 0, cylCopperLength = 0, cylJournalLength = 0, cylDriveShaftLength = 0;
    double cylDistToSlingerBar = 0, cylCircumference = 0, cylJournalDiameter = 0, cylDriveShaftDiameter = 0;
    std::int32_t cylKeywayPresent = 0;
    double cylEngageOffset = 0, cylStartOfEngrave = 0;
    std::vector<double> ribbons;
    double lastRibbonEnd = 0;
};

struct SExpOhioElement : SExpOhioObject {
    std::int32_t layer = 0;
    double originX = 0, originY = 0, width = 0, height = 0;
    std::int32_t filterMask = 4;
};

// The curves that an element's tones go through, by their numbers; -1 is none.
struct SExpOhioToning {
    std::int32_t gammaId = -1, edgeId = -1, densimetricId = -1, vIntelliedgeId = -1, hIntelliedgeId = -1;
    double densSmoothing = 0;
};

struct SExpOhioBitMapElement : SExpOhioElement, SExpOhioToning {
    std::string name; // of the image file
    bool mirrorHoriz = false, mirrorVert = false;
    double resX = 0, resY = 0, offsetX = 0, offsetY = 0, imageScaleX = 0, imageScaleY = 0;
    bool resample = true;
    std::int32_t transparent = 0;
};

struct SExpOhioConstantDensityElement : SExpOhioElement, SExpOhioToning {
    std::int32_t density = 0;
};

struct SExpOhioThresholdElement : SExpOhioElement {
    std::int32_t endLayer = 5;
    bool above = true, data = true;
    std::int32_t value = 0;
};

struct SExpOhioExclusionElement : SExpOhioElement {
    std::int32_t endLayer = 5;
};

template <class Value> struct SExpOhioCurve : SExpOhioObject {
    std::int32_t number = 0;
    std::array<Value, 256> data = {};
};
struct SExpOhioEngraveGamma : SExpOhioCurve<std::int32_t> {};
struct SExpOhioEngraveEdge : SExpOhioCurve<std::int32_t> {};
struct SExpOhioEngraveIntelliedge : SExpOhioCurve<double> {};
struct SExpOhioEngraveDensimetric : SExpOhioCurve<double> {};

// ---- Building and writing --------------------------------------------------------------------------

template <class Object> struct SExpOhioAdded {
    std::int32_t id = 0;
    Object object;
};
template <class Object> using SExpOhioList = std::vector<SExpOhioAdded<Object>>; // the newest first

struct SExpOhio {
    SExpOhioEngraveLayout header; // these five are the objects 0 to 4
    SExpOhioEngraverParams metric, imperial;
    SExpOhioDigitalParams digital;
    SExpOhioGS900Params gs900;

    SExpOhioList<SExpOhioBitMapElement> bitmaps;
    SExpOhioList<SExpOhioConstantDensityElement> constants;
    SExpOhioList<SExpOhioThresholdElement> thresholds;
    SExpOhioList<SExpOhioExclusionElement> exclusions;
    SExpOhioList<SExpOhioEngraveGamma> gammas;
    SExpOhioList<SExpOhioEngraveEdge> edges;
    SExpOhioList<SExpOhioEngraveIntelliedge> intelliedges;
    SExpOhioList<SExpOhioEngraveDensimetric> densimetrics;

    std::int32_t nextNumber = 5; // layers of elements and numbers of curves
    std::int32_t nextId = 5;     // of objects, by which the file refers to them
};

// Each gives a new record with the layout's next number. The caller fills it, and then adds it.
SExpOhioBitMapElement SExpOhio_InitializeBitmap(SExpOhio& layout);
SExpOhioConstantDensityElement SExpOhio_InitializeConstant(SExpOhio& layout);
SExpOhioThresholdElement SExpOhio_InitializeThreshold(SExpOhio& layout);
SExpOhioExclusionElement SExpOhio_InitializeExclusion(SExpOhio& layout);
SExpOhioEngraveGamma SExpOhio_InitializeGamma(SExpOhio& layout);
SExpOhioEngraveEdge SExpOhio_InitializeEdge(SExpOhio& layout);
SExpOhioEngraveIntelliedge SExpOhio_InitializeIntelliedge(SExpOhio& layout);
SExpOhioEngraveDensimetric SExpOhio_InitializeDensimetric(SExpOhio& layout);

// The same with values. The first takes them from the first channel of a gradation file: test the error.
SExpOhioEngraveGamma SExpOhio_InitializeEngraveGamma(SExpOhio& layout, std::string_view gradationFile);
SExpOhioEngraveGamma SExpOhio_InitializeEngraveGammaData(SExpOhio& layout,
                                                         std::span<const std::uint8_t, 256> table);
SExpOhioEngraveEdge SExpOhio_InitializeEngraveEdge(SExpOhio& layout, std::int32_t level,
                                                   std::int32_t threshold, std::int32_t mix);
SExpOhioEngraveDensimetric SExpOhio_InitializeEngraveDensimetric(SExpOhio& layout, double highlight,
                                                                 double shadow);

void SExpOhio_AddBitmapObject(SExpOhio& layout, const SExpOhioBitMapElement& element);
void SExpOhio_AddConstantDensity(SExpOhio& layout, const SExpOhioConstantDensityElement& element);
void SExpOhio_AddThresholdObject(SExpOhio& layout, const SExpOhioThresholdElement& element);
void SExpOhio_AddExclusionObject(SExpOhio& layout, const SExpOhioExclusionElement& element);
void SExpOhio_AddGammaObject(SExpOhio& layout, const SExpOhioEngraveGamma& curve);
void SExpOhio_AddEdgeObject(SExpOhio& layout, const SExpOhioEngraveEdge& curve);
void SExpOhio_AddIntelliedgeObject(SExpOhio& layout, const SExpOhioEngraveIntelliedge& curve);
void SExpOhio_AddDensimetricObject(SExpOhio& layout, const SExpOhioEngraveDensimetric& curve);
bool SExpOhio_GetGammaObject(const SExpOhio& layout, std::int32_t number, SExpOhioEngraveGamma& curve);

// The name gets the suffix ".elo". Without a name, the next number in the export directory is taken.
bool SExpOhio_WriteLayoutFile(const SExpOhio& layout, std::string_view path);

// ---- Numbered names, which no two processes get alike ----------------------------------------------

// In the export directory, by a counter of the site that is reserved at the resource manager.
bool SExpOhio_CreateLayoutName(std::string& path);
bool SExpOhio_GetCounter(std::uint32_t& counter); // advances it; for who holds the reservation
bool SExpOhio_AssertOutDirIsWritable();           // makes or mends the export directory

// In any directory, by a counter there; empty on failure. All who share it must lock it in the same way.
enum class SExpOhioLocking : std::uint8_t { OpenFile, LockFile };
std::string SExpOhio_GetFreeName(std::string_view directory,
                                 SExpOhioLocking locking = SExpOhioLocking::OpenFile);

bool SExpOhio_RemoveFile(std::string_view path); // TRUE also when there was none

// ---- Asking a file ---------------------------------------------------------------------------------

bool SExpOhio_ParseHeader(std::string_view path, std::string& cylinderName,
                          std::string& jobId); // was it read?

// TRUE when all was found: texts not empty, numbers above 0. A number that wasn't is -1.
bool SExpOhio_ParseLayoutForCylName(std::string_view path, std::string& cylinderName);
bool SExpOhio_ParseLayoutHeader(std::string_view path, std::string& jobId, std::int32_t& side,
                                std::string& name);
bool SExpOhio_ParseLayoutForRaster(std::string_view path, std::int32_t& raster);
bool SExpOhio_ParseLayoutForRasterAndSize(std::string_view path, std::int32_t& raster, double& lastRibbonEnd);

// "Side 2 - name". From where it doesn't read so, the results stay as they are.
void SExpOhio_DecomposeCylName(std::string_view text, std::int32_t& side, std::string& name);
