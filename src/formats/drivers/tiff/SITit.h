// What the drivers of TIFF/IT offer beyond the image object.
//
// A contone, linework or high-resolution file that is opened shows the area of the final page beside it, or
// of the one that the clause f=name gives. The clauses of new files are those of TitOptions.
#pragma once

#include "image/SImage.h"

#include <cstdint>

// For the driver's next open.
void SITitCT_SetNoFP();
void SITitLW_SetNoFP();
void SITitHC_SetNoFP();
void SITitCT_OverrideOrientation(); // the data are taken as upright
void SITit_ForgetSwitches(
    SImageFormatCode format); // for an open that is refused before it reaches the driver

// The tag of the file that the driver opened last.
std::int32_t SITitCT_LastOrientation();
std::int32_t SITitLW_LastOrientation();
std::int32_t SITitHC_LastOrientation();
