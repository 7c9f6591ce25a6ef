// Small sets of numbers, and sets of characters, for formatted printing and scanning; others use SBitset.
#pragma once

#include "base/Owned.h"

#include <cstddef>
#include <cstdint>

enum class LongSetsError : std::uint8_t {
    TooLarge = 0,
    NullSet = 2,
    OutOfRange = 3,
    EmptyRange = 4,
    DifferentSizes = 5
};
extern bool LongSets_done;             // after an operation that can fail
extern LongSetsError LongSets_lsError; // of the last failure

struct LongSet;
void Free(LongSet* set) noexcept;

Owned<LongSet> LongSets_LSCreate(std::size_t size); // at most 16384 numbers, from 0; an empty set
void LongSets_LSDelete(Owned<LongSet>& set);
std::size_t LongSets_LSSize(const LongSet* set);

void LongSets_LSIncl(LongSet* set, std::size_t element);
void LongSets_LSExcl(LongSet* set, std::size_t element);
bool LongSets_LSIn(const LongSet* set, std::size_t element);
void LongSets_LSSet(LongSet* set, std::size_t first, std::size_t last);
void LongSets_LSReset(LongSet* set, std::size_t first, std::size_t last);

// All sets of one operation have the same size; otherwise nothing changes.
void LongSets_LSAssign(const LongSet* source, LongSet* target);
bool LongSets_LSEqual(const LongSet* a, const LongSet* b);
void LongSets_LSUnion(const LongSet* a, const LongSet* b, LongSet* result);
void LongSets_LSIntersection(const LongSet* a, const LongSet* b, LongSet* result);
void LongSets_LSDifference(const LongSet* a, const LongSet* b, LongSet* result);
void LongSets_LSSymDifference(const LongSet* a, const LongSet* b, LongSet* result);

Owned<LongSet> LongSets_CSCreate();
void LongSets_CSIncl(LongSet* set, char c);
void LongSets_CSExcl(LongSet* set, char c);
bool LongSets_CSIn(const LongSet* set, char c);
void LongSets_CSSet(LongSet* set, char first, char last);
void LongSets_CSReset(LongSet* set, char first, char last);
