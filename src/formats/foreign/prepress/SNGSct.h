// NGS continuous tone: four inks for each pixel, in lines that are stored from the right.
//
// Row 0 is the bottom row. A new file is named by its maker, after its kind and size; one that lacks lines at
// the close is removed. Nothing is raised.
#pragma once

#include "base/Owned.h"
#include "formats/foreign/prepress/NGSFile.h"

struct SScan;

struct SNGSct;
void Free(SNGSct* file) noexcept; // written files need SNGSct_Close

inline constexpr std::string_view SNGSct_suffix = "-RC";

Owned<SNGSct> SNGSct_Open(std::string_view name, NGSImage& image);
Owned<SNGSct> SNGSct_Create(std::string& name, std::int32_t width, std::int32_t height, double resolution);
bool SNGSct_Close(Owned<SNGSct>& file); // FALSE when a new file hasn't come to be

// FALSE outside the image, for a scan without room, and on a failure.
bool SNGSct_GetScan(SNGSct& file, std::int32_t row, SScan& scan);
bool SNGSct_PutScan(SNGSct& file, std::int32_t row, const SScan& scan);

// From an image's values, 255 for no ink, to those of a file with these for 0 and 100 per cent; and back.
using NGSValueTable = std::array<std::uint8_t, 256>;
NGSValueTable SNGSct_NGSLUT(std::uint8_t value0, std::uint8_t value100);
NGSValueTable SNGSct_QuelorLUT(std::uint32_t value0, std::uint32_t value100); // gives 1 to 254
