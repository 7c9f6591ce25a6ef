// Growable arrays of integers. A null vector counts as missing: nothing is done to it or found in it.
#pragma once

#include "base/Owned.h"

#include <cstddef>
#include <cstdint>

enum class SortOrder : std::uint8_t { Descending = 0, Ascending = 1 };

struct IntVector;
void Free(IntVector* vector) noexcept;

Owned<IntVector> IntVector_Create(std::size_t capacity); // it grows by itself
Owned<IntVector> IntVector_Copy(const IntVector* vector);
void IntVector_Destroy(Owned<IntVector>& vector);
std::size_t IntVector_ElementCount(const IntVector* vector);

bool IntVector_GetElement(const IntVector* vector, std::size_t index, std::int32_t& element);
void IntVector_AddElement(IntVector* vector, std::int32_t element);
void IntVector_ReplaceElement(IntVector* vector, std::size_t index, std::int32_t element);
void IntVector_SwapElements(IntVector* vector, std::size_t i, std::size_t j);
void IntVector_DeleteElement(IntVector* vector, std::size_t index);
void IntVector_DeleteElementRange(IntVector* vector, std::size_t first, std::size_t last);
void IntVector_DeleteAllElements(IntVector* vector, IntVector* indices); // sorts the indices
void IntVector_Clear(IntVector* vector);

std::size_t IntVector_FindFirstIndex(const IntVector* vector, std::int32_t value);      // npos if absent
Owned<IntVector> IntVector_FindAllIndices(const IntVector* vector, std::int32_t value); // null if absent
bool IntVector_AreEqual(const IntVector* a, const IntVector* b);
bool IntVector_HaveEqualElements(const IntVector* a, const IntVector* b); // same count, each of A's in B
void IntVector_Sort(IntVector* vector, SortOrder order);
