// Growable arrays of records that a procedure destroys when they are deleted, replaced or go with the vector.
//
// A null vector counts as missing: nothing is done to it or found in it. A bad index does nothing, or answers
// FALSE. Elements may be null. Comparisons answer 0 for equal elements, and less than 0 when the first sorts
// before the second.
#pragma once

#include "base/Owned.h"
#include "containers/lists/IntVector.h"
#include "containers/lists/Vector.h"

#include <cstddef>
#include <cstdint>
#include <utility>

template <class T> void AdrVector_FreeElement(T*& element) { // for records that an Owned could hold
    Owned<T>(std::exchange(element, nullptr));
}
template <class T> void AdrVector_NoopDestroyElement(T*&) {}
template <class T> int AdrVector_CmpAddress(const T* a, const T* b) {
    return a == b ? 0 : 1;
}

// The operations are friends, so that an Owned<AdrVector<T>> is lent to them like any other record.
template <class T> struct AdrVector {
    using DestroyElement = void (*)(T*& element); // never called with null

    Vector<T*> elements;
    DestroyElement destroyElement = AdrVector_FreeElement<T>;

    friend void Free(AdrVector* vector) noexcept {
        AdrVector_Clear(vector);
        FreeRecord(vector);
    }
    friend void AdrVector_Destroy(Owned<AdrVector>& vector) { vector = nullptr; }

    // copy(element) for each element, null ones too.
    template <class CopyElement>
    friend Owned<AdrVector> AdrVector_Copy(const AdrVector* vector, CopyElement copy) {
        if (!vector) return nullptr;
        auto result = MakeOwned<AdrVector>(Vector<T*>{}, vector->destroyElement);
        for (T* element : vector->elements.elements) AdrVector_AddElement(result, copy(element));
        return result;
    }
    friend std::size_t AdrVector_ElementCount(const AdrVector* vector) {
        return vector ? vector->elements.elements.size() : 0;
    }
    friend T* AdrVector_ElementAt(const AdrVector* vector, std::size_t index) { // null for a bad index
        return index < AdrVector_ElementCount(vector) ? vector->elements.elements[index] : nullptr;
    }
    friend bool AdrVector_GetElement(const AdrVector* vector, std::size_t index, T*& element) {
        if (!vector) element = nullptr;
        return vector && Vector_GetElement(&vector->elements, index, element);
    }

    // The vector takes the element over.
    friend void AdrVector_AddElement(AdrVector* vector, T* element) {
        if (vector) Vector_AddElement(&vector->elements, element);
    }
    friend void AdrVector_InsertElement(AdrVector* vector, std::size_t index, T* element) {
        if (vector) Vector_InsertElement(&vector->elements, index, element);
    }
    friend void AdrVector_ReplaceElement(AdrVector* vector, std::size_t index, T* element) {
        if (index >= AdrVector_ElementCount(vector)) return;
        vector->destroy(index);
        Vector_ReplaceElement(&vector->elements, index, element);
    }
    friend void AdrVector_SwapElements(AdrVector* vector, std::size_t i, std::size_t j) {
        if (vector) Vector_SwapElements(&vector->elements, i, j);
    }
    friend void AdrVector_DeleteElement(AdrVector* vector, std::size_t index) {
        AdrVector_DeleteElementRange(vector, index, index);
    }
    friend void AdrVector_DeleteElementRange(AdrVector* vector, std::size_t first, std::size_t last) {
        if (!vector) return;
        for (std::size_t i = first; i <= last && i < AdrVector_ElementCount(vector); ++i) vector->destroy(i);
        Vector_DeleteElementRange(&vector->elements, first, last);
    }
    friend void AdrVector_DeleteAllElements(AdrVector* vector, IntVector* indices) { // sorts the indices
        if (!vector) return;
        IntVector_Sort(indices, SortOrder::Descending);
        std::int32_t index = 0;
        for (std::size_t i = 0; IntVector_GetElement(indices, i, index); ++i)
            if (index >= 0) AdrVector_DeleteElement(vector, static_cast<std::size_t>(index));
    }
    friend void AdrVector_Clear(AdrVector* vector) { AdrVector_DeleteElementRange(vector, 0, npos); }

    // compare(element, key)
    template <class Key, class Compare>
    friend std::size_t AdrVector_FindFirstIndex(const AdrVector* vector, const Key& key, Compare compare) {
        return vector ? Vector_FindFirstIndex(&vector->elements, key, compare) : npos;
    }
    template <class Key, class Compare> // null when there is none
    friend Owned<IntVector> AdrVector_FindAllIndices(const AdrVector* vector, const Key& key,
                                                     Compare compare) {
        return vector ? Vector_FindAllIndices(&vector->elements, key, compare) : nullptr;
    }
    template <class Compare>
    friend bool AdrVector_AreEqual(const AdrVector* a, const AdrVector* b, Compare compare) {
        return a == b || (a && b && Vector_AreEqual(&a->elements, &b->elements, compare));
    }
    template <class Compare>
    friend bool AdrVector_HaveEqualElements(const AdrVector* a, const AdrVector* b, Compare compare) {
        return a == b || (a && b && Vector_HaveEqualElements(&a->elements, &b->elements, compare));
    }
    template <class Compare> friend void AdrVector_Sort(AdrVector* vector, Compare compare, SortOrder order) {
        if (vector) Vector_Sort(&vector->elements, compare, order);
    }

private:
    void destroy(std::size_t index) {
        if (T*& element = elements.elements[index]) {
            destroyElement(element);
            element = nullptr;
        }
    }
};

template <class T> // it grows by itself
Owned<AdrVector<T>>
AdrVector_Create(std::size_t capacity,
                 typename AdrVector<T>::DestroyElement destroy = AdrVector_FreeElement<T>) {
    auto vector = MakeOwned<AdrVector<T>>(Vector<T*>{}, destroy);
    vector->elements.elements.reserve(capacity);
    return vector;
}
