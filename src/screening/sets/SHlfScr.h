// Screen sets: how the grey values 0 to 255 of a separation are screened, range by range.
//
// A set is a value. SHlfScr{}, without any range, is the null set, which every operation accepts. Resolutions
// and frequencies are per centimetre, x runs around the cylinder; walls and dot sizes are micrometres.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "containers/tables/SIdPool.h"
#include "screening/cells/SHlfGen.h"
#include "screening/sets/SGrada.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The screen of one range.
struct SHlfScrDescriptor {
    bool isFileRaster = false;
    SHlfGenShape pointShape = SHlfGenShape::Circle;
    bool isMaster = false;    // the range that a seamless set fits its resolution to
    bool isRemaining = false; // takes all grey values that no other range has
    SHlfGenForm rasterForm = SHlfGenForm::Regular;
    bool hasWallWidth = false;
    bool isHybrid = false;
    std::uint8_t hybridLevel = 204;
    bool dontRaster = false; // thresholded, not screened
    std::uint8_t threshold = 127;
    std::int32_t greyValue = -1; // what such a range puts out; -1: none
    double frequency = 60;
    double angle = 45;
    double anglePrecision = 0.1;
    double wallWidth = 0;
    double minDotSize = 50;
    SHlfGenVario vario;
    std::string screenFile;
    Text<127> name;
    std::string gradation;
    std::string dotgainGradation;
    std::int32_t inheritSizeFrom = -1;           // the range whose cell size a screen file takes
    std::optional<std::string> keptDotgain = {}; // see SHlfScr_KeepUnused
};

struct SHlfScrDotDescription {
    double tableauRadius = 0;
    double floorRadiusLW = 0;
    double floorDepth = 40;
    double floorDepth50 = 40;
    double slopeStartDepth = 15;
    double maxUndercut = 10;
    std::uint32_t ctUndercutThreshold = 10;
    std::string ctUndercutGradation;
    double lwUndercutThickness = 40;
    bool isolateLW = false;
    bool completeDots = true;
};

enum class SHlfScrMaskType : std::uint8_t { None = 0, Hexagon30 = 1, Hexagon60 = 2, Square45 = 3 };
struct SHlfScrMaskDescription {
    SHlfScrMaskType type = SHlfScrMaskType::None;
    double frequency = 60;
    double width = 20;
};

struct SHlfScr3DDescription {
    std::string gradation; // the laser's
    SHlfScrDotDescription dot;
    SHlfScrMaskDescription mask;
};

struct SHlfScrPatternedSolids {
    std::uint8_t startLevel = 0; // 0: none
    std::string screenFile;
    std::uint8_t screenLevel = 255;
    std::int32_t outlineWidth = 2;
    bool operator==(const SHlfScrPatternedSolids&) const = default;
};

enum class SHlfScrSmallDotMode : std::uint8_t { Default = 0, FullSize = 1, Engrave = 2 };
struct SHlfScrLayer {
    std::int32_t count = 0; // layered above 1
    SHlfScrSmallDotMode smallDotMode = SHlfScrSmallDotMode::Default;
    bool operator==(const SHlfScrLayer&) const = default;
};

enum class SHlfScrSeamless : std::uint8_t { No = 0, AdjustResolution = 1, AddPixels = 2, AllRanges = 3 };

struct SHlfScrSetDescriptor {
    SHlfGenResolution resolution{1000, 1000};
    std::int32_t outputResFactor = 1; // 1 but for screened 3D engraving
    Text<127> name;
    SHlfScrSeamless seamless = SHlfScrSeamless::No;
    bool dontRaster = false; // alone: thresholded; with engrave3D: analog output
    std::uint8_t threshold = 127;
    std::int32_t scrambleRadius = 0;
    bool correctOpaqueWhite = true;
    bool engrave3D = false;
    SHlfScr3DDescription description3D;
    SHlfScrPatternedSolids patternedSolids;
    SHlfScrLayer layer;
    std::optional<bool> keptOpaqueWhite = {}; // see SHlfScr_KeepUnused
};

struct SHlfScrRange {
    std::int32_t first = 0;
    std::int32_t last = 255;
    SHlfScrDescriptor descriptor;
    SHlfGenSupercell cell; // 0 x 0 when there is none; a screen file has no vectors
    SHlfGenSize fileSize;
    SHlfGenResolution resolution; // that the cell was computed for, or the file's
    bool bilevel = false;         // a screen file of only 0 and 255
    bool notFound = false;
    std::int32_t formerIndex = -1; // during an edit
};

// Read it freely; the operations below keep its ranges in order, and their cells up to date.
struct SHlfScr {
    SHlfScrSetDescriptor descriptor;
    std::vector<SHlfScrRange> ranges;      // ascending; without a remaining range they leave no gap
    std::optional<SHlfScrRange> remaining; // has the index behind the last of them
    std::optional<SHlfGenSupercell> mask;  // of analog output

    bool empty() const { return ranges.empty() && !remaining; }
};

// ---- Settings ----------------------------------------------------------------------------------------

enum class SHlfScrOpaqueWhiteMode : std::uint8_t { Always = 0, Never = 1, PerSet = 2 };

extern Lasting<SHlfScrDescriptor> SHlfScr_defaultDescriptor;
extern Lasting<SHlfScrSetDescriptor> SHlfScr_defaultSetDescriptor;

void SHlfScr_SetDefaultGradation(std::string_view gradation, std::string_view dotgainGradation);
void SHlfScr_SetDefaultLaserGradation(std::string_view name); // unless 3D gradations are ignored
void SHlfScr_SetUseDotgainGradation(bool on);
void SHlfScr_SetIgnore3DGradation(bool on);
void SHlfScr_SetRezizMode(bool on); // tables of gradations in grey levels are mirrored
void SHlfScr_SetCorrectOpaqueWhiteMode(SHlfScrOpaqueWhiteMode mode);
// While a site's settings can't be read: dot gains and marks for opaque white that aren't in use are written
// as they were read.
void SHlfScr_KeepUnused(bool on);

// ---- Making and asking -------------------------------------------------------------------------------

// With one range, the master. Here and in a rebuilt set a range whose cell can't be computed is kept.
SHlfScr SHlfScr_NewRasterSet(const SHlfScrSetDescriptor& setDescriptor, const SHlfScrDescriptor& descriptor);

void SHlfScr_GetRasterSetValues(const SHlfScr& set, SHlfScrSetDescriptor& descriptor); // null: the default
void SHlfScr_SetRasterSetName(SHlfScr& set, std::string_view name);
std::int32_t SHlfScr_GetRasterCount(const SHlfScr& set);
const SHlfScrRange* SHlfScr_GetRasterByIndex(const SHlfScr& set, std::int32_t index); // below 0: the first
std::int32_t SHlfScr_GetRasterIndex(const SHlfScr& set, const SHlfScrRange* range);   // -1: not one of its
bool SHlfScr_GetRasterRange(const SHlfScr& set, std::int32_t index, std::int32_t& first, std::int32_t& last,
                            SHlfScrDescriptor& descriptor);
bool SHlfScr_GetRasterInfo(const SHlfScr& set, std::int32_t index, SHlfGenSupercell& cell); // files: the size
bool SHlfScr_GetMaskInfo(const SHlfScr& set, SHlfGenSize& size, double& frequency);

// Without such a range FALSE, the default descriptor and the index -1.
bool SHlfScr_GetMasterValues(const SHlfScr& set, SHlfScrDescriptor& descriptor);
bool SHlfScr_GetRemainingValues(const SHlfScr& set, std::int32_t& index, SHlfScrDescriptor& descriptor);

bool SHlfScr_EqualRasterSets(const SHlfScr& a, const SHlfScr& b); // their names aside
bool SHlfScr_EqualSetDescriptions(const SHlfScrSetDescriptor& a, const SHlfScrSetDescriptor& b);
bool SHlfScr_EqualDescriptions(const SHlfScrDescriptor& a, const SHlfScrDescriptor& b);

void SHlfScr_Generate(SIdPoolId key, const SHlfScr& set);
void SHlfScr_Parse(SHlfScr& set);

// ---- Editing; what fails leaves the set as it was ----------------------------------------------------

// The new range's index, or -1. Its neighbours make room. The second form takes the descriptor's inheritance
// unchecked, and may leave all references as they are while the indices move.
std::int32_t SHlfScr_SetRasterRange(SHlfScr& set, std::int32_t first, std::int32_t last,
                                    const SHlfScrDescriptor& descriptor);
std::int32_t SHlfScr_SetRasterRangeExt(SHlfScr& set, std::int32_t first, std::int32_t last, bool renumber,
                                       const SHlfScrDescriptor& descriptor);
bool SHlfScr_ChangeRasterRange(SHlfScr& set, std::int32_t index, std::int32_t first, std::int32_t last);
bool SHlfScr_RemoveRasterRange(SHlfScr& set, std::int32_t index);
void SHlfScr_SetRasterSetValues(SHlfScr& set, const SHlfScrSetDescriptor& descriptor); // computes all anew

// The ranges whose cell size this range's screen file can take. The second gives the first of them to every
// file that has none.
std::vector<std::int32_t> SHlfScr_GetInheritSizeFromVector(const SHlfScr& set, std::int32_t index);
void SHlfScr_SetInheritSizeFrom(SHlfScr& set);

// ---- Resolution --------------------------------------------------------------------------------------

// The resolutions at which a seamless set closes around a circumference, with a count of pixels that is also
// a multiple of the factor. Only x is ever changed. FALSE, with the set's own, when nothing fits.
bool SHlfScr_QueryResolution(const SHlfScr& set, std::uint32_t factor, double& resolutionX,
                             double& resolutionY, double length);

// The number of whole periods; 0, and the resolution as it was, when there is none.
std::uint32_t SHlfScr_AdoptResolution(std::int32_t cellSize, std::uint32_t factor, double& resolution,
                                      double length);
std::int32_t SHlfScr_BestCircumflexPixelCount(std::span<const std::int32_t> cellSizes, std::int32_t pixels);

// The lowest x resolution, from the y resolution on, at which all ranges can show each of their levels; or
// -1.
double SHlfScr_FindSufficientRes(SHlfScr& set, double step, double maximum);
double SHlfScr_GetPassesPerDot(double angle, double frequency, double resolution);
double SHlfScr_GetResYFromPasses(double angle, double frequency, double passes);

// ---- Screen files: images of thresholds, with their parameters in the information beside them --------

struct SHlfScrFileParams {
    SHlfScrDescriptor descriptor;
    SHlfGenVectors vectors; // x and y exchanged against the image
    double realFrequency = 0;
    double realAngle = 0;
    bool doubleDots = false;
};

// FALSE, with start values, for a file without information. All but the first read it again only when the
// image has changed.
bool SHlfScr_LookupParams(std::string_view fileName, SHlfScrFileParams& params);
bool SHlfScr_LookupFileRasterParams(std::string_view fileName, SHlfScrFileParams& params);
bool SHlfScr_GetFileRasterParams(std::string_view fileName, SHlfScrDescriptor& descriptor,
                                 double& realFrequency, double& realAngle, bool& doubleDots);
bool SHlfScr_GetFileRasterCellDesc(std::string_view fileName, SHlfGenVectors& vectors);
bool SHlfScr_UpdateFileRasterParams(SHlfScrDescriptor& descriptor); // keeps what belongs to the range

// What is wanted, where that is at least 1; else the file's size at the set's resolution.
SHlfGenSize SHlfScr_CalcFileRasterSize(SHlfGenSize fileSize, SHlfGenSize wanted, SHlfGenResolution ofFile,
                                       SHlfGenResolution ofSet);

// ---- Threshold rasters -------------------------------------------------------------------------------

struct SHlfScrRaster {
    Owned<SImagBuf> buffer; // row 0 at the bottom; when it is null the message says why
    bool bilevel = false;
    bool hasGradation = false; // built into the levels
    std::string message;
};

// "inherited" is the cell whose size and vectors a screen file is rebuilt for; 0 x 0 without one.
SHlfScrRaster SHlfScr_CreateSupercell(const SHlfScr& set, const SHlfScrDescriptor& descriptor);
SHlfScrRaster SHlfScr_CreateTmpRaster(const SHlfScrSetDescriptor& setDescriptor,
                                      const SHlfScrDescriptor& descriptor, const SHlfGenSupercell& inherited);
SHlfScrRaster SHlfScr_LoadTmpRaster(const SHlfScrDescriptor& descriptor, SHlfGenResolution resolution,
                                    const SHlfGenSupercell& inherited);
bool SHlfScr_SaveSupercell(const SHlfScr& set, std::int32_t index, std::string_view fileName);

struct SHlfScrHistogram {
    std::int32_t pixelCount = 0;
    std::int64_t valueSum = 0; // of level times count
    std::array<std::int32_t, 256> counts =
        {}; // pixels that are inked at a level, less those that are cleared
};
bool SHlfScr_GetHistogram(const SHlfScr& set, SHlfScrHistogram& histogram,
                          const SHlfScrDescriptor& descriptor);

// ---- Gradations and checks; a gradation that can't be loaded counts as none --------------------------

// A range's gradation together with its dot gain.
Owned<SRGrada> SHlfScr_LoadGradation(const SHlfScrDescriptor& descriptor);
Owned<SRGrada> SHlfScr_GetEmbeddableGradation(const SHlfScrDescriptor& descriptor);
bool SHlfScr_LoadGradationLUT(const SHlfScrDescriptor& descriptor, bool mirror, SGradaTable& table);

bool SHlfScr_LoadGravGrada(std::string_view name, bool mirror, SGradaTable& table); // never one in per cent
void SHlfScr_MirrorGrada(SGradaTable& table);

bool SHlfScr_WhiteStaysWhite(const SHlfScr& set);
bool SHlfScr_IsGravureRaster(const SHlfScrDescriptor& descriptor); // do walls stay in the full tone?
bool SHlfScr_IsGravureRasterSet(const SHlfScr& set);
