// Data that the engraver gets unscreened, at a plain resolution.
#pragma once

#include "containers/tables/SIdPool.h"

#include <cstdint>

struct SNoScrScreen {
    double resolutionX = 120; // pixels per centimetre
    double resolutionY = 120;
};

void SNoScr_Generate(SIdPoolId key, const SNoScrScreen& screen);
void SNoScr_Parse(SNoScrScreen& screen);
bool SNoScr_ParseField(SNoScrScreen& screen, SIdPoolId key); // FALSE, and nothing read, for a foreign one
bool SNoScr_Equal(const SNoScrScreen& a, const SNoScrScreen& b);

void SNoScr_GetInputSize(std::int32_t& width, std::int32_t& height, double sizeX, double sizeY,
                         double resolutionX, double resolutionY);
