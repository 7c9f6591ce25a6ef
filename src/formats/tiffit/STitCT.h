// TIFF/IT continuous tone: plain bytes, by pixels, lines or channels, in any of eight orientations.
//
// Callers see the image upright, row 0 at the bottom, in the order C, M, Y, K. What crosses the stored lines
// goes through SISCache, so only up to its number of lines. Failures are raised in section "STitCT".
#pragma once

#include "base/Owned.h"
#include "formats/tiffit/STitHDR.h"
#include "image/SScan.h"

struct STitCT;
void Free(STitCT* file) noexcept; // written files need STitCT_Close

void STitCT_OverrideOrientation(); // the next open takes the data as upright, whatever the tag says

// A file that is opened for update is never placed in a page. The image gets the tag's orientation.
Owned<STitCT> STitCT_Open(std::string_view name, const TitOpenOptions& options, bool update, TitImage& image);
Owned<STitCT> STitCT_Create(std::string_view name, const TitImage& image, const TitCoding& coding);
bool STitCT_Close(Owned<STitCT>& file); // FALSE when anything that was put is lost
std::string STitCT_GetName(const STitCT* file);

// FALSE outside the image, for the wrong access and on a failure; a scan to be filled is then empty.
bool STitCT_GetScan(STitCT& file, std::int32_t x, std::int32_t y, std::int32_t count, SScan& scan);
bool STitCT_GetColumn(STitCT& file, std::int32_t x, std::int32_t y, std::int32_t count, SScan& scan);
bool STitCT_PutScan(STitCT& file, std::int32_t x, std::int32_t y, std::int32_t count, const SScan& scan);
bool STitCT_PutColumn(STitCT& file, std::int32_t x, std::int32_t y, std::int32_t count, const SScan& scan);
