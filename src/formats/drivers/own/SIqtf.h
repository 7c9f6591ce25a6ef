// The driver of tile files. Clauses of a new one: C=1 to 4 its coding, T=0 to 3 the size of its tiles, L
// indexed, O with an overview, G with counts of the grey levels, Z compressed. O opens the overview.
#pragma once

#include "image/SImage.h"

bool SIqtf_IsChannelEmpty(SImage* image, std::int32_t channel);     // FALSE for other images
bool SIqtf_ChangeLineResolution(SImage* image, double x, double y); // likewise
