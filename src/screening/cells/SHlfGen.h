// Threshold cells: from a screen's frequency and angle to a supercell that tiles the plane, and its levels.
//
// Frequencies and resolutions are per centimetre. Angles are degrees from the y axis towards x. A level says
// where a pixel switches: it is inked for the grey values below it, so dots have their highest levels at the
// centre, and 0 is never inked. The same description always gives the same cell.
#pragma once

#include "base/Owned.h"
#include "colour/SRGrada.h"
#include "image/SImagBuf.h"

#include <cstdint>
#include <string>
#include <string_view>

enum class SHlfGenShape : std::uint8_t {
    Circle = 0,
    Ellipse = 1,
    Square = 2,
    Line = 3,
    Other = 4,
    UserDefined = 5,
    Hexagon = 6,
    HexagonCircle = 7,
    RoundedSquare = 8,
    Weaved = 9, // from here on they can't be stored
    BiCircle = 10,
    OffsetEllipse = 11,
    Pillow = 12,
    RezizEllipse = 13,
    Propeller = 14
};

// Regular and symmetric screens have whole lattice vectors, so that all dots are alike. The others meet
// frequency and angle better; "plus" moves their dots to whole pixels.
enum class SHlfGenForm : std::uint8_t { Irregular = 0, Regular = 1, Symmetric = 2, IrregularPlus = 3 };

std::string SHlfGen_PointshapeToString(SHlfGenShape shape);
std::string SHlfGen_RasterformToString(SHlfGenForm form);
bool SHlfGen_IsHexShape(SHlfGenShape shape);
bool SHlfGen_HasWholeVectors(SHlfGenForm form);
bool SHlfGen_ShapeAcceptableForIrregPlus(SHlfGenShape shape);
bool SHlfGen_ShapeAcceptableForDoubleDots(SHlfGenShape shape);

// ---- Settings ----------------------------------------------------------------------------------------

enum class SHlfGenIrregMode : std::uint8_t { Default = 0, Old = 1, New = 2, NewForPlus = 3 };

extern std::uint32_t SHlfGen_maxSize; // edge of a supercell
extern std::uint32_t SHlfGen_minSize; // of an irregular one; only ever lowered, to half the maximum
extern double SHlfGen_irregNoise;
extern double SHlfGen_disturbIrregStrength;

void SHlfGen_SetMaxSize(std::uint32_t size);
std::uint32_t SHlfGen_GetMaxSize();
void SHlfGen_SetAnglePrecision(double degrees);
double SHlfGen_GetAnglePrecision();
void SHlfGen_SetFrequencyPrecision(double share);
double SHlfGen_GetFrequencyPrecision();
void SHlfGen_SetIrregRasterMode(SHlfGenIrregMode mode);
SHlfGenIrregMode SHlfGen_GetIrregRasterMode(); // never Default
void SHlfGen_SetIrregDisturbStrength(double strength);

// ---- Geometry ----------------------------------------------------------------------------------------

struct SHlfGenSize {
    std::int32_t x = 0;
    std::int32_t y = 0;
    bool operator==(const SHlfGenSize&) const = default;
};

struct SHlfGenResolution {
    double x = -1; // not known
    double y = -1;
};

// From a dot to its neighbours, in pixels. The second one lies along the screen's angle.
struct SHlfGenVectors {
    double dX1 = 0;
    double dY1 = 0;
    double dX2 = 0;
    double dY2 = 0;
    double det() const { return dX1 * dY2 - dY1 * dX2; } // a dot's area, with a sign
};

enum class SHlfGenSizeMode : std::uint8_t { Full = 0, Half = 1, Quarter = 2 }; // of the maximum size

struct SHlfGenRequest {
    double frequency = 0;
    double angle = 0;
    SHlfGenForm form = SHlfGenForm::Regular;
    SHlfGenResolution resolution;
    SHlfGenSizeMode sizeMode = SHlfGenSizeMode::Full;
    bool hexagon = false;
    bool doubleDots = false;
    std::int32_t subdivision = 1;
};

struct SHlfGenSupercell {
    SHlfGenSize size;
    SHlfGenVectors vectors;
    double frequency = 0; // as achieved
    double angle = 0;
};

// FALSE, and the cell as it was, when none fits.
bool SHlfGen_SupercellParams(const SHlfGenRequest& request, SHlfGenSupercell& cell);

// A multiple of the cell, large enough that the order in which dots vanish shows no pattern.
void SHlfGen_EnsureHybridRasterSize(SHlfGenSize& size, double frequency, const SHlfGenResolution& resolution);

double SHlfGen_Rad(double degrees);
double SHlfGen_Deg(double radians);
double SHlfGen_GetPassesPerDot(double angle, double frequency, double resolution);
double SHlfGen_GetResYFromPasses(double angle, double frequency, double passes);

// ---- Spot functions ----------------------------------------------------------------------------------

// A dot's cell spans -1 to 1 along both vectors; points with small values are inked first. The sized
// functions answer 1000 outside a dot of that size.
using SHlfGenSpotFunc = double (*)(void* context, double x, double y, double size);
struct SHlfGenSpot {
    SHlfGenSpotFunc function = nullptr;
    void* context = nullptr; // weaved: null or the gap, a double; pillow: null or two 32-bit sizes
    double operator()(double x, double y, double size) const { return function(context, x, y, size); }
};
SHlfGenSpot SHlfGen_GetStdRasterFunc(SHlfGenShape shape, bool sized);

// ---- Cells -------------------------------------------------------------------------------------------

struct SHlfGenScreen {
    SHlfGenSize size;
    SHlfGenVectors vectors;
    SHlfGenForm form = SHlfGenForm::Regular;
    SHlfGenSpot spot;
    bool hexagon = false;
    double wall = 0;                    // between full dots, as a share of the period
    const SRGrada* gradation = nullptr; // an embeddable one
};

Owned<SRGrada> SHlfGen_LoadGradation(std::string_view name); // the file's first curve, or null
bool SHlfGen_IsEmbeddableGradation(SRGrada* gradation);      // null, or one that never falls

// Has a regular or symmetric screen pixels of each of these levels? Its size is not asked.
bool SHlfGen_IsIdealRasterRange(std::int32_t first, std::int32_t last, const SHlfGenScreen& screen);

// All generators give null when there is no such cell. With a subdivision of n, up to 15, the dots of each
// n x n group appear one after another.
Owned<SImagBuf> SHlfGen_GenerateRaster(const SHlfGenScreen& screen, std::int32_t subdivision = 1);
Owned<SImagBuf> SHlfGen_GenerateBinRaster(const SHlfGenScreen& screen); // 255 inside the half tone's dots

// In the highlights of a hybrid screen dots stop shrinking and vanish one by one. They also move, so a pixel
// may switch several times: the channels hold its levels, the highest first, and zeros behind the last.
struct SHlfGenHybrid {
    SHlfGenShape shape = SHlfGenShape::Circle; // or the rounded square; stands for the screen's spot
    std::int32_t level = 255;                  // dots move from here on
    double minDot = 0;                         // its diameter, as a share of the period
    bool opaqueWhite = true;                   // no dot is left at level 254
};
Owned<SImagBuf> SHlfGen_GenerateHybRaster(const SHlfGenScreen& screen, const SHlfGenHybrid& hybrid);

// Every other dot takes the light half of the tones, the rest the dark half. Hybrid unless its level is 255.
// The cell tiles only if both its edges span an even number of steps; twice any supercell does.
Owned<SImagBuf> SHlfGen_GenerateDoubleDotRaster(const SHlfGenScreen& screen, const SHlfGenHybrid& hybrid,
                                                double doubleDotSize);

// Vario screens have round dots that keep a minimum size until they vanish; small ones may fill the gaps.
enum class SHlfGenVarioMode : std::uint8_t { None = 0, Hybrid, Vario, FillUp, FillUpGradually };

struct SHlfGenVario { // sizes in micrometres
    SHlfGenVarioMode mode = SHlfGenVarioMode::None;
    double minDotSize = 13;
    double vanishDotSize = 27;
    double minDotSize2 = 19; // from Vario on
    double minDotMix = 0.3;
    double minFillDotSize = 13; // from FillUp on
    double maxFillDotSize = 13; // the rest only gradually
    double fillStartSize = 0;
    double startFillRate = 0.1;
    double endFillRate = 1;
};
void SHlfGen_InitVario(SHlfGenVario& vario, SHlfGenVarioMode mode);
bool SHlfGen_EqualVario(const SHlfGenVario& a, const SHlfGenVario& b); // in what their mode uses
Owned<SImagBuf> SHlfGen_GenerateVarioRaster(const SHlfGenSupercell& cell, const SRGrada* gradation,
                                            const SHlfGenVario& vario);
