// Channel lists, ".prs": the number of channels, then a line for each with the name of an image of one
// channel, or "null". What a member doesn't cover is white.
//
// Flags of the open: n inverts the members, x leaves 1-bit TIFF files their size, which else come as grey of
// an eighth of it. Where all are "null" the first clause gives the size: "d=width,height,lines/cm,lines/cm".
#pragma once

#include <cstddef>
#include <string_view>

void SIprfS_Body();
extern bool SIprfS_noBitmapScale; // the switch NOBITMAPSCALE: x for every list

void SIprfS_RemoveAllPRSBMFs(std::string_view list, std::size_t& removed); // its members that are ".bmf"
