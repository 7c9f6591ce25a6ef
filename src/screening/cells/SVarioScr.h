// Vario screens: rewrites the highlights of a cell of round dots, so that these keep one of two least sizes
// until error diffusion lets them vanish.
#pragma once

#include "screening/cells/Planes.h"
#include "screening/cells/SHlfGen.h"

#include <string_view>

// The sizes of SHlfGenVario as the levels, 0 to 255, at which an ordinary dot has them.
struct SVarioScrLevels {
    SHlfGenVarioMode mode = SHlfGenVarioMode::None;
    double minDotMix = 0;
    double startFillRate = 0;
    double endFillRate = 0;
    std::int32_t minDot = 0;
    std::int32_t minDot2 = 0;
    std::int32_t minFill = 0;
    std::int32_t maxFill = 0;
    std::int32_t fillStart = 0;
    std::int32_t vanish = 0;
};

std::string_view SVarioScr_VarioModeToString(SHlfGenVarioMode mode);

// None unless the cell has one channel and is a supercell of the vectors.
Planes SVarioScr_CalcVario(const Planes& cell, const SHlfGenVectors& vectors, const SVarioScrLevels& levels,
                           const SRGrada* gradation);
