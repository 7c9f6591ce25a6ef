// The filter that delivers the rows that its owner puts in.
#pragma once

#include "raster/VBasis.h"

Owned<VFilter> VPutFilt_Create(std::int32_t width, std::int32_t height, std::int32_t channels);

// Copies the row. FALSE beyond the height, for a row that is too short or has too few channels, and for
// another kind of filter.
bool VPutFilt_PutScan(VFilter& filter, const SScan& scan);
