// The filter that scales its input.
#pragma once

#include "raster/VBasis.h"

// Quick takes the nearest pixel. A width or height below 2 can't be allocated.
Owned<VFilter> VScale_Create(Owned<VFilter> input, bool quick, std::int32_t width, std::int32_t height);
