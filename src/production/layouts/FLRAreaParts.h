// What the sources of FLRArea share.
#pragma once

#include "production/layouts/FLRArea.h"

inline constexpr double FLRArea_tiny = 1e-7;

bool FLRArea_EqualResolutions(FLScreenResolution a, FLScreenResolution b);
void FLRArea_SortedInsert(FLRArea& set, FLRAreaEntry area);

// One after the other, each to the front. They come from an area with these scales.
void FLRArea_AddSubAreas(FLRasterArea& area, FLSubAreaList subAreas, double scaleX, double scaleY);
