// TIFF/IT high-resolution contone: runs that carry their own inks, from the top.
//
// 255 lets the picture through; a solid ink, 0, comes back as 1. Scans hold runs when they have a place for
// lengths. Failures are raised in section "STitHC".
#pragma once

#include "base/Owned.h"
#include "formats/tiffit/STitHDR.h"
#include "image/SScan.h"

struct STitHC;
void Free(STitHC* file) noexcept; // written files need STitHC_Close

// The orientation is only told, never applied.
Owned<STitHC> STitHC_Open(std::string_view name, const TitOpenOptions& options, TitImage& image);
Owned<STitHC> STitHC_Create(std::string_view name, const TitImage& image, const TitCoding& coding);
bool STitHC_Close(Owned<STitHC>& file); // FALSE when anything that was written is lost
std::string STitHC_GetName(const STitHC* file);

bool STitHC_ReadScan(STitHC& file, SScan& scan); // after FALSE the scan is empty
bool STitHC_WriteScan(STitHC& file, const SScan& scan);
