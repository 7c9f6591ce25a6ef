// Scitex pages: a file without pixels that names linework, and a picture with its place under that.
//
// The page is read as one image, from the top, at the picture's resolution. Names with ".Xpg" lie on a disk
// (SciUFS.h). Only the combiner and the components' lines raise errors.
#pragma once

#include "base/Owned.h"
#include "formats/foreign/scitex/SciSUPP.h"
#include "image/SImage.h"

struct SSciFP;
void Free(SSciFP* page) noexcept;

// The options are those of PageCombiner.h. With L the image is the linework's one channel of numbers, and
// scans may be of runs.
Owned<SSciFP> SSciFP_Open(std::string_view name, std::string_view options, SciImage& image);
void SSciFP_Close(Owned<SSciFP>& page);

bool SSciFP_ReadScan(SSciFP& page, SScan& scan);
bool SSciFP_SkipScan(SSciFP& page);
ShrScan* SSciFP_ReadHRScan(SSciFP& page); // of the line just read, once; else null

bool SSciFP_HasLUT(const SSciFP& page); // the option L
void SSciFP_GetLUT(SSciFP& page, std::size_t& colours, std::size_t& channels, SImageLUT& lut);
void SSciFP_SetLUT(SSciFP& page, std::size_t colours, std::size_t channels, const SImageLUT& lut);

struct SSciFPInfos {
    SciImage page, contone, linework; // the page has no size if it is too large and was opened with L
    std::string ctName, lwName;
    std::int32_t offsetX = 0, offsetY = 0; // of the picture, from the left and the top
};
bool SSciFP_Infos(const SSciFP* page, SSciFPInfos& infos);

// The names as the page has them. With resolve, those that aren't found beside the page are replaced by the
// spellings that are.
bool SSciFP_GetSubImages(std::string_view name, bool resolve, std::string& ctName, std::string& lwName);
