// Skip lists of DTG jobs: the tracks that are not engraved. Nothing is raised.
#pragma once

#include "base/Owned.h"
#include "engravers/mdc/AdvanceList.h"

inline constexpr std::string_view SMDCsvs_suffix = ".svs";

struct SMDCsvs;
void Free(SMDCsvs* list) noexcept; // writes nothing

Owned<SMDCsvs> SMDCsvs_Open(std::string_view name, FileAccessMode mode);
void SMDCsvs_AddAdvance(SMDCsvs* list, std::int32_t from, std::int32_t to);
bool SMDCsvs_GetFirstAdvance(SMDCsvs* list, SMDCAdvance& advance);
bool SMDCsvs_GetNextAdvance(SMDCsvs* list, SMDCAdvance& advance);
bool SMDCsvs_Close(Owned<SMDCsvs>& list); // FALSE when it wasn't written; an empty list leaves no file
