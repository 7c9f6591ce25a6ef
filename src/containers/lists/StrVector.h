// Growable arrays of texts. A null vector counts as missing: nothing is done to it or found in it.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "containers/lists/IntVector.h"

#include <cstddef>
#include <string_view>

struct StrVector;
void Free(StrVector* vector) noexcept;

Owned<StrVector> StrVector_Create(std::size_t capacity); // it grows by itself
Owned<StrVector> StrVector_Copy(const StrVector* vector);
void StrVector_Destroy(Owned<StrVector>& vector);
std::size_t StrVector_ElementCount(const StrVector* vector);

// An element that doesn't fit with a NUL behind it gives an empty text and FALSE.
bool StrVector_GetElement(const StrVector* vector, std::size_t index, TextOut text);
std::string_view StrVector_ElementAt(const StrVector* vector, std::size_t index); // empty for a bad index

void StrVector_AddElement(StrVector* vector, std::string_view text);
void StrVector_AddVector(StrVector* vector, const StrVector* source, bool unique); // only those it hasn't yet
void StrVector_ReplaceElement(StrVector* vector, std::size_t index, std::string_view text);
void StrVector_SwapElements(StrVector* vector, std::size_t i, std::size_t j);
void StrVector_DeleteElement(StrVector* vector, std::size_t index);
void StrVector_DeleteAllElements(StrVector* vector, IntVector* indices); // sorts the indices
void StrVector_Clear(StrVector* vector);

std::size_t StrVector_FindFirstIndex(const StrVector* vector, std::string_view text);      // npos if absent
Owned<IntVector> StrVector_FindAllIndices(const StrVector* vector, std::string_view text); // null if absent
bool StrVector_AreEqual(const StrVector* a, const StrVector* b);
bool StrVector_HaveEqualElements(const StrVector* a, const StrVector* b); // same count, each of A's in B
void StrVector_Sort(StrVector* vector, SortOrder order);                  // by bytes

// Lists as texts: "a, b\,c". Splitting drops white space around the elements, and empty ones.
Owned<StrVector> StrVector_SplitString(std::string_view text, char separator);
void StrVector_ToString(const StrVector* vector, char separator, TextOut text);
void StrVector_ToCompactString(const StrVector* vector, char separator, TextOut text); // without blanks
