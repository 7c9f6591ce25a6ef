// Master screens of the production model, and their old record.
#pragma once

#include "screening/engraver/SScreen.h"

#include <cstdint>

SScreen FLMstScr_NewDefaultRaster();
void FLMstScr_Parse(SScreen& screen); // none of the old record's fields is known any more
std::uint8_t FLMstScr_GetScreenType(std::uint32_t oldDotShape, SMstScrAngleType angleType);
