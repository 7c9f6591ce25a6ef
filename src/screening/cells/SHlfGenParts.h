// What the generators of SHlfGen share.
#pragma once

#include "containers/numbers/STrans2D.h"
#include "screening/cells/Planes.h"
#include "screening/cells/SHlfGen.h"

#include <array>
#include <cmath>
#include <span>
#include <vector>

struct SHybScrTemplate;

// ---- Spot space ----

double SHlfGen_EllipsePDFSpot(void* context, double x, double y, double size);
double SHlfGen_PropellerSpot(void* context, double x, double y, double size);

// Hexagonal lattices and some shapes need a wrapper, which then takes the spot's place while the record
// lives.
struct SHlfGenSpecialSpot;
void Free(SHlfGenSpecialSpot* special) noexcept;
Owned<SHlfGenSpecialSpot> SHlfGen_GetSpecialSpotFunc(bool hexagon, SHlfGenSpot& spot,
                                                     const SHlfGenVectors& vectors);
bool SHlfGen_SpotFailed(const SHlfGenSpecialSpot* special); // the propeller's program didn't answer

// Where a pixel is sampled. The odd place keeps pixels from having equal values.
enum class SHlfGenOffset : std::uint8_t { Corner = 0, Centre = 1, Odd = 2 };
SHlfGenOffset SHlfGen_OffsetMode(SHlfGenForm form, bool hexagon, double wall);

// From pixels to spot space, where dot (i, j) has its centre at (2i, 2j).
STrans2DMatrix SHlfGen_CreateTransform(SHlfGenOffset offset, const SHlfGenVectors& vectors);
bool SHlfGen_IsLattice(const SHlfGenVectors& vectors); // of dots that can be worked on

struct SHlfGenPoint {
    double x, y;
};
inline SHlfGenPoint SHlfGen_Map(const STrans2DMatrix& m, double x, double y) {
    return {x * m[0][0] + y * m[1][0] + m[2][0], x * m[0][1] + y * m[1][1] + m[2][1]};
}

// Moves a coordinate into -1 to 1, and tells the number of the dot.
inline std::int32_t SHlfGen_MapToSpotSpace(double& c) {
    if (c >= -1 && c <= 1) return 0;
    const std::int32_t segment = FloorToInt((c + 1) / 2);
    c -= 2 * segment;
    return segment;
}

// The values of a screen's pixels: 1 at a dot's centre, falling outwards.
class SHlfGenSampler {
public:
    SHlfGenSampler(const SHlfGenScreen& screen, SHlfGenOffset offset);
    const STrans2DMatrix& transform() const { return transform_; }
    bool failed() const { return SHlfGen_SpotFailed(special_); }

    double CalcDot(double x, double y) const;
    void SetDotLayout(const SHybScrTemplate* layout) { layout_ = layout; }
    double CalcDot2(double x, double y); // with the dots where the layout has them

    static bool IsInDot(double value) { return value >= -100; } // not in a wall

private:
    SHlfGenSpot spot_;
    Owned<SHlfGenSpecialSpot> special_;
    STrans2DMatrix transform_;
    double size_;

    const SHybScrTemplate* layout_ = nullptr;
    std::int32_t lastI_ = 0, lastJ_ = 0;
    SHlfGenPoint correction_{}, offset_{}; // of that dot
};

// Visits the pixels of dot (i, j) row by row; they may lie outside the supercell. A pixel on the border of
// two dots belongs to the one with the higher number, however its coordinates are rounded.
void SHlfGen_ForEachPixelOfDot(const STrans2DMatrix& transform, const SHlfGenVectors& v, std::int32_t i,
                               std::int32_t j, auto visit) {
    const double centreX = i * v.dX1 + j * v.dX2, halfX = (std::fabs(v.dX2) + std::fabs(v.dX1)) / 2 + 0.5;
    const double centreY = i * v.dY1 + j * v.dY2, halfY = (std::fabs(v.dY2) + std::fabs(v.dY1)) / 2 + 0.5;
    const auto inside = [](double c) { return c >= -1 - 1e-9 && c < 1 - 1e-9; };
    for (std::int32_t y = FloorToInt(centreY - halfY); y < centreY + halfY + 1; ++y) {
        for (std::int32_t x = FloorToInt(centreX - halfX); x < centreX + halfX + 1; ++x) {
            const SHlfGenPoint p = SHlfGen_Map(transform, x, y);
            if (inside(p.x - 2 * i) && inside(p.y - 2 * j)) visit(x, y);
        }
    }
}

// ---- From values to levels ----

// A pixel gets the first level whose step lies above its value.
using SHlfGenSteps = std::array<double, 256>;
inline constexpr double SHlfGen_belowAll = -10, SHlfGen_aboveAll = 100;

inline std::uint8_t SHlfGen_GreyLookup(const SHlfGenSteps& steps, double value) {
    if (!SHlfGenSampler::IsInDot(value)) return 0;
    std::size_t level = 0;
    for (std::size_t half = 128; half > 0; half /= 2) level += steps[level + half - 1] > value ? 0 : half;
    return static_cast<std::uint8_t>(level);
}

// What a gradation makes of a coverage, and the level that prints one. Null is neutral.
double SHlfGen_Graded(const SRGrada* gradation, double coverage);
bool SHlfGen_LevelOfCoverage(const SRGrada* gradation, double coverage, std::int32_t& level);

// How many of so many pixels stay without ink at a level.
std::int64_t SHlfGen_UninkedCount(const SRGrada* gradation, std::int64_t pixels, std::size_t level);

// ---- Cells; none on failure ----

// The dots of an irregular screen are moved a little at random, unless they are to be moved later.
enum class SHlfGenDisturb : std::uint8_t { No, Yes };

Planes SHlfGen_GenerateCell(const SHlfGenScreen& screen, SHlfGenDisturb disturb);
Planes SHlfGen_GenerateIdealRaster(const SHlfGenScreen& screen);
void SHlfGen_MakePseudoFreqRaster(Planes& cell, std::int32_t n, bool hexagon, const SHlfGenVectors& vectors);

// The old style evens out the levels of the whole cell, the new one those of every dot.
Planes SHlfGen_GenerateRawRaster(const SHlfGenScreen& screen, SHlfGenDisturb disturb);
Planes SHlfGen_GenerateRawRaster2(const SHlfGenScreen& screen, SHlfGenDisturb disturb);
void SHlfGen_LevelRaster(Planes& cell, const SRGrada* gradation); // gives each level its exact share
