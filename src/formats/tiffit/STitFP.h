// TIFF/IT final pages: a file without pixels that places a contone picture and linework on a page.
//
// The page is read as one image, from the top, at the picture's resolution. Failures are raised in section
// "STitFP".
#pragma once

#include "base/Owned.h"
#include "formats/tiffit/STitHDR.h"
#include "image/SImage.h"

struct STitFP;
void Free(STitFP* page) noexcept;

// The options are those of PageCombiner.h. With L, scans must be of runs.
Owned<STitFP> STitFP_Open(std::string_view name, std::string_view options, bool dump, TitImage& image);
void STitFP_Close(Owned<STitFP>& page);

bool STitFP_ReadScan(STitFP& page, SScan& scan);
bool STitFP_SkipScan(STitFP& page);
ShrScan* STitFP_ReadHRScan(STitFP& page); // of the line just read, once; else null

bool STitFP_HasLUT(const STitFP& page); // the option L
void STitFP_GetLUT(STitFP& page, std::size_t& colours, std::size_t& channels, SImageLUT& lut);
void STitFP_SetLUT(STitFP& page, std::size_t colours, std::size_t channels, const SImageLUT& lut);

struct STitFPComponent { // zeros when the page has none
    std::string name;
    TitImage image;
    std::int32_t offsetX = 0, offsetY = 0; // from the left and the top, in its own pixels
};
bool STitFP_Infos(const STitFP* page, TitImage& image, STitFPComponent& contone, STitFPComponent& linework);

// The names as the page has them; a high-resolution file counts as linework. With resolve, those that aren't
// found beside the page are replaced by the spellings that are.
bool STitFP_GetSubImages(std::string_view name, bool resolve, std::string& ctName, std::string& lwName);

// Both begin at the top left. One name may be empty.
bool STitFP_CreateFP(std::string_view name, std::string_view ctName, std::string_view lwName);
