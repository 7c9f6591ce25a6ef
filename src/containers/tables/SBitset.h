// Sets of the numbers below a size of their own. The last operation's failure is in SBitset_error.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

enum class SBitsetError : std::uint8_t { None = 0, IllegalSize = 1, NullSet = 2, OutOfRange = 4 };
extern SBitsetError SBitset_error;

struct SBitset;
void Free(SBitset* set) noexcept;

Owned<SBitset> SBitset_Create(std::size_t size); // 1 to 268435456 numbers, from 0; an empty set
Owned<SBitset> SBitset_Copy(const SBitset* set);
void SBitset_Destroy(Owned<SBitset>& set);
std::size_t SBitset_NumberOfBits(const SBitset* set); // its size

void SBitset_Include(SBitset* set, std::size_t element);
void SBitset_Exclude(SBitset* set, std::size_t element);
bool SBitset_In(const SBitset* set, std::size_t element);
void SBitset_Clear(SBitset* set);
void SBitset_Not(SBitset* set);

std::size_t SBitset_NumberOfSetBits(const SBitset* set);
std::size_t SBitset_LowestSetBit(const SBitset* set); // npos for an empty set
std::size_t SBitset_HighestSetBit(const SBitset* set);
bool SBitset_IsEmpty(const SBitset* set);
bool SBitset_IsEqual(const SBitset* a, const SBitset* b); // whatever their sizes

// New sets of the larger size.
Owned<SBitset> SBitset_Or(const SBitset* a, const SBitset* b);
Owned<SBitset> SBitset_And(const SBitset* a, const SBitset* b);
Owned<SBitset> SBitset_Difference(const SBitset* a, const SBitset* b);

void SBitset_ToString(const SBitset* set, TextOut text);  // "0-3,5"
Owned<SBitset> SBitset_FromString(std::string_view text); // just large enough; null for an empty text
