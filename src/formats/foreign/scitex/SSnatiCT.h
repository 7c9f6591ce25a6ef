// Continuous tone as a Scitex system keeps it on its own volumes: four channels, only read, from the top.
//
// Nothing is raised.
#pragma once

#include "base/Owned.h"
#include "formats/foreign/scitex/SciSUPP.h"

struct SScan;

extern bool SSnatiCT_done; // the last operation has succeeded

struct SSnatiCT;
void Free(SSnatiCT* file) noexcept;

// The header lies at the offset, whose sign doesn't count. It has no resolution, and no mark to know it by.
Owned<SSnatiCT> SSnatiCT_Open(std::string_view name, std::int64_t offset, SciImage& image);
void SSnatiCT_Close(Owned<SSnatiCT>& file);

bool SSnatiCT_Read(SSnatiCT* file, SScan& scan); // where the file is cut: FALSE, and white
bool SSnatiCT_Skip(SSnatiCT* file);
