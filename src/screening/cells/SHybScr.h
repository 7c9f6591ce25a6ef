// Dot layouts: a record for every dot of a supercell, such that the dots on opposite borders are the same.
// And the hybrid screens, which move their dots by it and let them vanish.
//
// Dot (i, j) has its centre at (2i, 2j) in spot space, whose units are half periods.
#pragma once

#include "base/numbers/SRandom.h"
#include "screening/cells/SHlfGenParts.h"

#include <optional>
#include <vector>

struct SHybScrIndex {
    std::int32_t i = 0;
    std::int32_t j = 0;
    bool operator==(const SHybScrIndex&) const = default;
};

struct SHybScrDot {
    double dx = 0; // from its place in the lattice; dot (0, 0) never moves
    double dy = 0;
    std::int32_t vanishLevel = 0;
};

struct SHybScrHybrid {
    std::int32_t hybridLevel = 255; // from here on the dots move
    std::int32_t minLevel = 255;    // here they have their least size, and begin to vanish
    std::int32_t topLevel = 255;    // here the last one is gone
    double radius = 0;              // at the hybrid level
    double minDot = 0;              // at the least size
};

// The indices of the field are two rectangles side by side: cornerB.i x cornerA.j, and -cornerA.i x
// cornerB.j.
struct SHybScrTemplate {
    SHlfGenSize size;
    STrans2DMatrix transform, inverse;
    SHybScrIndex cornerA, cornerB; // of the supercell: moving by either gives the same dot
    SHybScrIndex least;            // of the supercell's bounding box
    std::int32_t fieldWidth = 0, fieldHeight = 0;
    std::vector<SHybScrIndex> indices; // of each dot once, row by row
    std::vector<SHybScrDot> field;
    bool snapped = false; // the centres lie whole pixels apart
    SRandom_Generator random;
    SHybScrHybrid hybrid;

    std::size_t place(SHybScrIndex index) const {
        return static_cast<std::size_t>(index.j * fieldWidth + index.i);
    }
};

// None when the size is no supercell of the lattice.
std::optional<SHybScrTemplate> SHybScr_CreateDotLayoutTemplate(SHlfGenSize size,
                                                               const STrans2DMatrix& transform);

SHybScrIndex SHybScr_GetDotCoord(const SHybScrTemplate& layout, double x, double y); // of a pixel

// The same dot: inside the supercell's parallelogram, or one centred on dot (0, 0); and inside the field.
SHybScrIndex SHybScr_NormalizeDotCoord(const SHybScrTemplate& layout, SHybScrIndex index, bool centred);
SHybScrIndex SHybScr_GetDotIndex(const SHybScrTemplate& layout, SHybScrIndex index);
const SHybScrDot& SHybScr_GetDot(const SHybScrTemplate& layout, SHybScrIndex index);

// A dot's displacement and, when snapped, its distance from dot (0, 0) in pixels.
void SHybScr_GetDotCenter(const SHybScrTemplate& layout, SHybScrIndex index, SHlfGenPoint& displacement,
                          SHlfGenPoint& offset);
double SHybScr_GenerateRandom(SHybScrTemplate& layout);

void SHybScr_InitIrreg(SHybScrTemplate& layout, double strength);         // by up to so many pixels
void SHybScr_InitIrregPlus(SHybScrTemplate& layout, bool randomRounding); // to whole pixels
void SHybScr_InitDotField(SHybScrTemplate& layout);                       // far, but clear of each other
std::int32_t SHybScr_FindMaxSearchRadius(const SHybScrTemplate& layout);

// ---- Hybrid screens ----

std::optional<SHybScrTemplate> SHybScr_CreateTemplate(SHlfGenSize size, const STrans2DMatrix& transform,
                                                      const SHybScrHybrid& hybrid);
void SHybScr_SetGrada(SHybScrTemplate& layout, const SRGrada* gradation); // moves and orders the dots anew
Planes SHybScr_CalcHybrid(const SHybScrTemplate& layout, const Planes& cell);
