#include "containers/lists/StrVector.h"

#include "base/texts/StringOp.h"
#include "containers/lists/Vector.h"

#include <string>

struct StrVector : Vector<std::string> {};

namespace {

int Compare(std::string_view a, std::string_view b) {
    return a.compare(b);
}

void Join(const StrVector* vector, char separator, std::string_view between, TextOut text) {
    const char escaped[] = {separator, '\\'};
    std::string result;
    for (std::size_t i = 0; i < StrVector_ElementCount(vector); ++i) {
        std::string element = vector->elements[i];
        StringOp_Escape(element, {escaped, sizeof escaped});
        if (!result.empty()) result += between;
        result += element;
    }
    text.set(result);
}

} // namespace

void Free(StrVector* vector) noexcept {
    FreeRecord(vector);
}

Owned<StrVector> StrVector_Create(std::size_t capacity) {
    auto vector = MakeOwned<StrVector>();
    vector->elements.reserve(capacity);
    return vector;
}

Owned<StrVector> StrVector_Copy(const StrVector* vector) {
    return vector ? MakeOwned<StrVector>(*vector) : nullptr;
}

void StrVector_Destroy(Owned<StrVector>& vector) {
    vector = nullptr;
}

std::size_t StrVector_ElementCount(const StrVector* vector) {
    return Vector_ElementCount(vector);
}

bool StrVector_GetElement(const StrVector* vector, std::size_t index, TextOut text) {
    const bool fits =
        index < StrVector_ElementCount(vector) && vector->elements[index].size() < text.capacity();
    text.set(fits ? std::string_view(vector->elements[index]) : "");
    return fits;
}

std::string_view StrVector_ElementAt(const StrVector* vector, std::size_t index) {
    return index < StrVector_ElementCount(vector) ? std::string_view(vector->elements[index]) : "";
}

void StrVector_AddElement(StrVector* vector, std::string_view text) {
    Vector_AddElement(vector, std::string(UpToNul(text)));
}

void StrVector_AddVector(StrVector* vector, const StrVector* source, bool unique) {
    const std::size_t count = StrVector_ElementCount(source); // the vector may be added to itself
    for (std::size_t i = 0; i < count; ++i)
        if (!unique || StrVector_FindFirstIndex(vector, source->elements[i]) == npos)
            StrVector_AddElement(vector, source->elements[i]);
}

void StrVector_ReplaceElement(StrVector* vector, std::size_t index, std::string_view text) {
    Vector_ReplaceElement(vector, index, std::string(UpToNul(text)));
}

void StrVector_SwapElements(StrVector* vector, std::size_t i, std::size_t j) {
    Vector_SwapElements(vector, i, j);
}

void StrVector_DeleteElement(StrVector* vector, std::size_t index) {
    Vector_DeleteElement(vector, index);
}

void StrVector_DeleteAllElements(StrVector* vector, IntVector* indices) {
    Vector_DeleteAllElements(vector, indices);
}

void StrVector_Clear(StrVector* vector) {
    Vector_Clear(vector);
}

std::size_t StrVector_FindFirstIndex(const StrVector* vector, std::string_view text) {
    return Vector_FindFirstIndex(vector, UpToNul(text), Compare);
}

Owned<IntVector> StrVector_FindAllIndices(const StrVector* vector, std::string_view text) {
    return Vector_FindAllIndices(vector, UpToNul(text), Compare);
}

bool StrVector_AreEqual(const StrVector* a, const StrVector* b) {
    return Vector_AreEqual(a, b, Compare);
}

bool StrVector_HaveEqualElements(const StrVector* a, const StrVector* b) {
    return Vector_HaveEqualElements(a, b, Compare);
}

void StrVector_Sort(StrVector* vector, SortOrder order) {
    Vector_Sort(vector, Compare, order);
}

Owned<StrVector> StrVector_SplitString(std::string_view text, char separator) {
    auto vector = StrVector_Create(1);
    text = UpToNul(text);
    while (!text.empty()) {
        std::string element(StringOp_Stripped(StringOp_NextToken(text, separator)));
        StringOp_Unescape(element);
        if (!element.empty()) StrVector_AddElement(vector, element);
    }
    return vector;
}

void StrVector_ToString(const StrVector* vector, char separator, TextOut text) {
    const char between[] = {separator, ' '};
    Join(vector, separator, {between, sizeof between}, text);
}

void StrVector_ToCompactString(const StrVector* vector, char separator, TextOut text) {
    Join(vector, separator, {&separator, 1}, text);
}
