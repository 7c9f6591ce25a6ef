// Fast-advance lists: the rows over which an Ohio engraver may advance without engraving. Nothing is raised.
#pragma once

#include "base/Owned.h"
#include "engravers/mdc/AdvanceList.h"

inline constexpr std::string_view SMDCfa_suffix = ".fa";
inline constexpr std::string_view SMDCfa_internalSuffix = ".fastAdvance"; // in the image's own rows

struct SMDCfa;
void Free(SMDCfa* list) noexcept; // writes nothing

enum class SMDCfaZeroLine : std::uint8_t { First, Last }; // where the line "0 0" is written

Owned<SMDCfa> SMDCfa_Open(std::string_view name, SMDCfaZeroLine zeroLine, FileAccessMode mode);
void SMDCfa_SetScaleFactor(SMDCfa* list, double factor); // for later ranges, which then shrink by a row
void SMDCfa_AddAdvance(SMDCfa* list, std::int32_t from, std::int32_t to);
bool SMDCfa_GetFirstAdvance(SMDCfa* list, SMDCAdvance& advance);
bool SMDCfa_GetNextAdvance(SMDCfa* list, SMDCAdvance& advance);
bool SMDCfa_Close(Owned<SMDCfa>& list); // FALSE when it wasn't written; an empty list leaves no file
