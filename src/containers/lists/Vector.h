// Growable arrays whose elements are copied in and out.
//
// A null vector counts as missing: nothing is done to it or found in it. A bad index does nothing, or answers
// FALSE. Comparisons answer 0 for equal elements, and less than 0 when the first sorts before the second.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "containers/lists/IntVector.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

// The operations are friends, so that an Owned<Vector<T>> is lent to them like any other record.
template <class T> struct Vector {
    std::vector<T> elements;

    friend void Free(Vector* vector) noexcept { FreeRecord(vector); }
    friend void Vector_Destroy(Owned<Vector>& vector) { vector = nullptr; }
    friend Owned<Vector> Vector_Copy(const Vector* vector) {
        return vector ? MakeOwned<Vector>(*vector) : nullptr;
    }
    friend std::size_t Vector_ElementCount(const Vector* vector) {
        return vector ? vector->elements.size() : 0;
    }

    friend bool Vector_GetElement(const Vector* vector, std::size_t index, T& element) {
        if (index >= Vector_ElementCount(vector)) return false;
        element = vector->elements[index];
        return true;
    }
    friend void Vector_AddElement(Vector* vector, T element) {
        if (vector) vector->elements.push_back(std::move(element));
    }
    friend void Vector_InsertElement(Vector* vector, std::size_t index, T element) { // also behind the last
        if (vector && index <= vector->elements.size())
            vector->elements.insert(vector->at(index), std::move(element));
    }
    friend void Vector_ReplaceElement(Vector* vector, std::size_t index, T element) {
        if (index < Vector_ElementCount(vector)) vector->elements[index] = std::move(element);
    }
    friend void Vector_SwapElements(Vector* vector, std::size_t i, std::size_t j) {
        if (std::max(i, j) < Vector_ElementCount(vector)) std::swap(vector->elements[i], vector->elements[j]);
    }
    friend void Vector_DeleteElement(Vector* vector, std::size_t index) {
        if (index < Vector_ElementCount(vector)) vector->elements.erase(vector->at(index));
    }
    friend void Vector_DeleteElementRange(Vector* vector, std::size_t first, std::size_t last) {
        const std::size_t count = Vector_ElementCount(vector);
        if (first >= count || last < first) return;
        vector->elements.erase(vector->at(first),
                               last < count ? vector->at(last + 1) : vector->elements.end());
    }
    friend void Vector_DeleteAllElements(Vector* vector, IntVector* indices) { // sorts the indices
        if (!vector) return;
        IntVector_Sort(indices, SortOrder::Descending);
        std::int32_t index = 0;
        for (std::size_t i = 0; IntVector_GetElement(indices, i, index); ++i)
            if (index >= 0) Vector_DeleteElement(vector, static_cast<std::size_t>(index));
    }
    friend void Vector_Clear(Vector* vector) {
        if (vector) vector->elements.clear();
    }

    // compare(element, key)
    template <class Key, class Compare>
    friend std::size_t Vector_FindFirstIndex(const Vector* vector, const Key& key, Compare compare) {
        for (std::size_t i = 0; i < Vector_ElementCount(vector); ++i)
            if (compare(vector->elements[i], key) == 0) return i;
        return npos;
    }
    template <class Key, class Compare> // null when there is none
    friend Owned<IntVector> Vector_FindAllIndices(const Vector* vector, const Key& key, Compare compare) {
        Owned<IntVector> found;
        for (std::size_t i = 0; i < Vector_ElementCount(vector); ++i) {
            if (compare(vector->elements[i], key) != 0) continue;
            if (!found) found = IntVector_Create(2);
            IntVector_AddElement(found, static_cast<std::int32_t>(i));
        }
        return found;
    }

    template <class Compare> friend bool Vector_AreEqual(const Vector* a, const Vector* b, Compare compare) {
        if (a == b) return true;
        return a && b &&
               std::equal(a->elements.begin(), a->elements.end(), b->elements.begin(), b->elements.end(),
                          [&](const T& x, const T& y) { return compare(x, y) == 0; });
    }
    // The same count, and each element of A is found in B. Repetitions aren't counted.
    template <class Compare>
    friend bool Vector_HaveEqualElements(const Vector* a, const Vector* b, Compare compare) {
        if (a == b) return true;
        if (!a || !b || a->elements.size() != b->elements.size()) return false;
        return std::all_of(a->elements.begin(), a->elements.end(), [&](const T& x) {
            return std::any_of(b->elements.begin(), b->elements.end(),
                               [&](const T& y) { return compare(x, y) == 0; });
        });
    }

    // Elements that compare equal come out in the order of this very partition, which stored lists show.
    template <class Compare> friend void Vector_Sort(Vector* vector, Compare compare, SortOrder order) {
        if (vector) vector->sort(0, vector->elements.size(), compare, order == SortOrder::Ascending);
    }

private:
    auto at(std::size_t index) { return elements.begin() + static_cast<std::ptrdiff_t>(index); }

    template <class Compare> void sort(std::size_t first, std::size_t end, Compare& compare, bool ascending) {
        while (end - first > 1) {
            const std::size_t last = end - 1;
            std::swap(elements[first], elements[last]);
            std::size_t middle = first;
            for (std::size_t i = first; i < last; ++i)
                if ((compare(elements[last], elements[i]) < 0) != ascending)
                    std::swap(elements[i], elements[middle++]);
            std::swap(elements[middle], elements[last]);

            // Recursing into the smaller side only keeps the depth low on sorted input.
            if (middle - first < end - middle - 1) {
                sort(first, middle, compare, ascending);
                first = middle + 1;
            } else {
                sort(middle + 1, end, compare, ascending);
                end = middle;
            }
        }
    }
};

template <class T> Owned<Vector<T>> Vector_Create(std::size_t capacity) { // it grows by itself
    auto vector = MakeOwned<Vector<T>>();
    vector->elements.reserve(capacity);
    return vector;
}
