// A gradation curve, for the sources of SRGrada only.
#pragma once

#include "colour/SRGrada.h"

#include <vector>

struct SRGrada {
    Text<256> name{};
    SRGradaRanges ranges{};
    std::vector<SRGradaPoint> points{{0, 0, SRGradaProtection::X}, {1, 1, SRGradaProtection::X}};
    std::size_t current = npos;
    std::size_t cursor = npos;
    double nearness = 0.0001;
    bool clipsY = false; // there are points that the curve may not leave
};
