// Arrays of slots that keep their numbers: a freed slot is used again, the lowest first. They can be stored.
//
// Failures are raised in section "SDynArr": 0 no slot is left, 1 no such slot, 2 elements too large,
// 3 freed slots of less than 4 bytes can't be stored.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/files/FileIO.h"

#include <cstddef>
#include <cstdint>

struct SDynArr;
void Free(SDynArr* array) noexcept;

inline constexpr std::size_t SDynArr_maxSlots = 16384, SDynArr_maxElementSize = 508;
inline constexpr std::uint32_t SDynArr_noSlot = 65535;

Owned<SDynArr> SDynArr_CreateArray(std::size_t elementSize);
void SDynArr_DisposeArray(Owned<SDynArr>& array);
Owned<SDynArr> SDynArr_CopyDynArr(const SDynArr* array);
std::size_t SDynArr_ElementSize(const SDynArr* array);
std::uint32_t SDynArr_HighPlusOne(const SDynArr& array); // above all slots ever used

std::uint32_t SDynArr_InsertElement(SDynArr* array, BytesIn element); // its slot, or SDynArr_noSlot
std::uint32_t SDynArr_GetMem(SDynArr* array);                         // a slot to be filled
void SDynArr_PutMem(SDynArr& array, std::uint32_t slot);              // frees it
void SDynArr_PutElement(SDynArr& array, std::uint32_t slot, BytesIn element);
void SDynArr_GetElement(const SDynArr& array, std::uint32_t slot, BytesOut element);
bool SDynArr_Traverse(SDynArr* array, bool restart, std::uint32_t& slot); // the used ones, ascending

void SDynArr_SaveDynArr(FileIO file, const SDynArr& array);
Owned<SDynArr> SDynArr_LoadDynArr(FileIO file); // null for a file that holds none
