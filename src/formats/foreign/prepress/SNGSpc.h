// NGS previews: a byte for each pixel, with 3 bits of cyan, 3 of magenta and 2 of yellow.
//
// Rows, names and failures are as in SNGSct.h.
#pragma once

#include "base/Owned.h"
#include "formats/foreign/prepress/NGSFile.h"

struct SScan;

struct SNGSpc;
void Free(SNGSpc* file) noexcept; // written files need SNGSpc_Close

inline constexpr std::string_view SNGSpc_suffix = "-RP";

Owned<SNGSpc> SNGSpc_Open(std::string_view name, NGSImage& image);
Owned<SNGSpc> SNGSpc_Create(std::string& name, const NGSImage& image);
bool SNGSpc_Close(Owned<SNGSpc>& file);

bool SNGSpc_GetScan(SNGSpc& file, std::int32_t row, SScan& scan);       // three channels
bool SNGSpc_PutScan(SNGSpc& file, std::int32_t row, const SScan& scan); // a fourth darkens them; dithered
