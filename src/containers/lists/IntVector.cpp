#include "containers/lists/IntVector.h"

#include "containers/lists/Vector.h"

#include <algorithm>

struct IntVector : Vector<std::int32_t> {};

namespace {

int Compare(std::int32_t a, std::int32_t b) {
    return a < b ? -1 : a > b;
}

} // namespace

void Free(IntVector* vector) noexcept {
    FreeRecord(vector);
}

Owned<IntVector> IntVector_Create(std::size_t capacity) {
    auto vector = MakeOwned<IntVector>();
    vector->elements.reserve(capacity);
    return vector;
}

Owned<IntVector> IntVector_Copy(const IntVector* vector) {
    return vector ? MakeOwned<IntVector>(*vector) : nullptr;
}

void IntVector_Destroy(Owned<IntVector>& vector) {
    vector = nullptr;
}

std::size_t IntVector_ElementCount(const IntVector* vector) {
    return Vector_ElementCount(vector);
}

bool IntVector_GetElement(const IntVector* vector, std::size_t index, std::int32_t& element) {
    if (!vector) element = 0;
    return Vector_GetElement(vector, index, element);
}

void IntVector_AddElement(IntVector* vector, std::int32_t element) {
    Vector_AddElement(vector, element);
}

void IntVector_ReplaceElement(IntVector* vector, std::size_t index, std::int32_t element) {
    Vector_ReplaceElement(vector, index, element);
}

void IntVector_SwapElements(IntVector* vector, std::size_t i, std::size_t j) {
    Vector_SwapElements(vector, i, j);
}

void IntVector_DeleteElement(IntVector* vector, std::size_t index) {
    Vector_DeleteElement(vector, index);
}

void IntVector_DeleteElementRange(IntVector* vector, std::size_t first, std::size_t last) {
    Vector_DeleteElementRange(vector, first, last);
}

void IntVector_DeleteAllElements(IntVector* vector, IntVector* indices) {
    Vector_DeleteAllElements(vector, indices);
}

void IntVector_Clear(IntVector* vector) {
    Vector_Clear(vector);
}

std::size_t IntVector_FindFirstIndex(const IntVector* vector, std::int32_t value) {
    return Vector_FindFirstIndex(vector, value, Compare);
}

Owned<IntVector> IntVector_FindAllIndices(const IntVector* vector, std::int32_t value) {
    return Vector_FindAllIndices(vector, value, Compare);
}

bool IntVector_AreEqual(const IntVector* a, const IntVector* b) {
    return Vector_AreEqual(a, b, Compare);
}

bool IntVector_HaveEqualElements(const IntVector* a, const IntVector* b) {
    return Vector_HaveEqualElements(a, b, Compare);
}

void IntVector_Sort(IntVector* vector, SortOrder order) {
    if (!vector) return;
    if (order == SortOrder::Ascending)
        std::sort(vector->elements.begin(), vector->elements.end());
    else
        std::sort(vector->elements.rbegin(), vector->elements.rend());
}
