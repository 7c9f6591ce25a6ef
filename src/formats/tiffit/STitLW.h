// TIFF/IT linework: runs of colour numbers, from the top, and a table of up to 256 colours.
//
// Scans hold the numbers in channel 0, as runs when they have a place for lengths. In a colour, 255 is an ink
// that lets the picture through. Failures are raised in section "STitLW".
#pragma once

#include "base/Owned.h"
#include "formats/tiffit/STitHDR.h"
#include "image/SImage.h"

struct STitLW;
void Free(STitLW* file) noexcept; // written files and changed tables need STitLW_Close

// The image's channels are those of the colours. Its orientation is only told, never applied.
Owned<STitLW> STitLW_Open(std::string_view name, const TitOpenOptions& options, TitImage& image);
Owned<STitLW> STitLW_Create(std::string_view name, const TitImage& image, const TitCoding& coding);
bool STitLW_Close(Owned<STitLW>& file); // FALSE when anything that was written is lost
std::string STitLW_GetName(const STitLW* file);

// An opened file takes as many colours as its table has room for. They are stored at the close, unless
// another file has taken its place. One that can't be written leaves error 6 in SImage_imgError.
void STitLW_GetLUT(const STitLW& file, SImageLUT& lut, std::size_t& colours);
void STitLW_PutLUT(STitLW& file, const SImageLUT& lut, std::size_t colours);

// After FALSE a scan that was to be filled is empty. Lines that ask to be repeated aren't served.
bool STitLW_WriteIndexScan(STitLW& file, const SScan& scan);
bool STitLW_ReadIndexScan(STitLW& file, SScan& scan);

// Where the lines begin. A file that has one is read through it only, and outlives it.
struct STitLWLineDir;
void Free(STitLWLineDir* directory) noexcept;

Owned<STitLWLineDir> STitLW_CreateLineDir(STitLW& file);
bool STitLW_GetIndexScan(STitLWLineDir& directory, std::int32_t x, std::int32_t y, std::int32_t count,
                         SScan& scan);
void STitLW_DestroyLineDir(Owned<STitLWLineDir>& directory);
