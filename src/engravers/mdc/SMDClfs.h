// Fast skips of MDC laser jobs: the rows that are not engraved, and where they lie. Nothing is raised.
#pragma once

#include "base/Owned.h"
#include "engravers/mdc/AdvanceList.h"

inline constexpr std::string_view SMDClfs_suffix = ".lfs";

struct SMDClfs;
void Free(SMDClfs* list) noexcept; // writes nothing

Owned<SMDClfs> SMDClfs_Open(std::string_view name, FileAccessMode mode);

// For the comment at the head of the file; sizes in centimetres.
void SMDClfs_SetJobname(SMDClfs* list, std::string_view name);
void SMDClfs_SetSepname(SMDClfs* list, std::string_view name);
void SMDClfs_SetSizes(SMDClfs* list, double x, double y);

void SMDClfs_SetAxialResolution(SMDClfs* list, double rowsPerCentimetre); // for later ranges
void SMDClfs_AddAdvance(SMDClfs* list, std::int32_t from, std::int32_t to);
bool SMDClfs_GetFirstAdvance(SMDClfs* list, SMDCAdvance& advance);
bool SMDClfs_GetNextAdvance(SMDClfs* list, SMDCAdvance& advance);
bool SMDClfs_Close(Owned<SMDClfs>& list); // FALSE when it wasn't written; an empty list leaves no file
