// Operations on linked lists of the caller's records: any struct with a member `next` that points to the next
// one. A list is the address of its first record; an empty one is null.
//
// Ordered tests answer a bool that is compared with a flag. In ascending order, equal records as they were:
// a test for "less or equal" with the flag FALSE, or one for "greater" with TRUE.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"

#include <cstddef>
#include <utility>

template <class T>
concept LinkedRecord = requires(T* record) { record = record->next; };

template <LinkedRecord T> std::size_t SLnkList_CountList(const T* list) {
    std::size_t count = 0;
    for (; list; list = list->next) ++count;
    return count;
}

template <LinkedRecord T> T* SLnkList_GetNthElement(T* list, std::size_t n) { // from 0
    while (list && n-- > 0) list = list->next;
    return list;
}

// Searching. Records are found by address, or by a comparison that answers 0 for the one wanted.
template <LinkedRecord T> std::size_t SLnkList_FindAndGetIndex(const T* list, const T* record) {
    for (std::size_t i = 0; list; list = list->next, ++i)
        if (list == record) return i;
    return npos;
}
template <LinkedRecord T> bool SLnkList_Find(const T* list, const T* record) {
    return SLnkList_FindAndGetIndex(list, record) != npos;
}
template <LinkedRecord T> T* SLnkList_GetPrevious(T* list, const T* record) {
    while (list && list->next != record) list = list->next;
    return record ? list : nullptr;
}
template <LinkedRecord T, class Key, class Compare> // compare(record, key)
T* SLnkList_FindEqual(T* list, const Key& key, Compare compare) {
    while (list && compare(list, key) != 0) list = list->next;
    return list;
}
template <LinkedRecord T, class Key, class Compare> // compare(key, record); above 0 ends the search
T* SLnkList_FindEqualInSorted(T* list, const Key& key, Compare compare) {
    for (; list; list = list->next)
        if (const int result = compare(key, list); result >= 0) return result == 0 ? list : nullptr;
    return nullptr;
}
template <LinkedRecord T, class Predicate> T* SLnkList_FindDate(T* list, Predicate predicate) {
    while (list && !predicate(list)) list = list->next;
    return list;
}

// Joining.
template <LinkedRecord T> void SLnkList_Prepend(T*& list, T* record) {
    if (record) record->next = std::exchange(list, record);
}
template <LinkedRecord T> void SLnkList_AppendList(T*& list, T* more) {
    T** end = &list;
    while (*end) end = &(*end)->next;
    *end = more;
}
template <LinkedRecord T> void SLnkList_Append(T*& list, T* record) {
    if (record) record->next = nullptr;
    SLnkList_AppendList(list, record);
}
template <LinkedRecord T> void SLnkList_Concat(T*& list, T*& more) { // leaves the second one empty
    SLnkList_AppendList(list, std::exchange(more, nullptr));
}

template <LinkedRecord T> void SLnkList_Remove(T*& list, T* record) {
    for (T** link = &list; record && *link; link = &(*link)->next) {
        if (*link != record) continue;
        *link = std::exchange(record->next, nullptr);
        return;
    }
}

// Adding a record that may have an equal one in the list, by compare(existing, record) = 0. That one is
// returned: unlinked when it was replaced, still in the list when the new record was rejected.
template <LinkedRecord T, class Compare> T* SLnkList_Replace(T*& list, T* record, Compare compare) {
    for (T** link = &list; *link; link = &(*link)->next) {
        if (compare(*link, record) != 0) continue;
        T* old = std::exchange(*link, record);
        record->next = std::exchange(old->next, nullptr);
        return old;
    }
    return nullptr;
}
template <LinkedRecord T, class Compare> T* SLnkList_AppendOrReplace(T*& list, T* record, Compare compare) {
    T* old = record ? SLnkList_Replace(list, record, compare) : nullptr;
    if (record && !old) SLnkList_Append(list, record);
    return old;
}
template <LinkedRecord T, class Compare> T* SLnkList_PrependOrReplace(T*& list, T* record, Compare compare) {
    T* old = record ? SLnkList_Replace(list, record, compare) : nullptr;
    if (!old) SLnkList_Prepend(list, record);
    return old;
}
template <LinkedRecord T, class Compare> T* SLnkList_AppendOrReject(T*& list, T* record, Compare compare) {
    T* found = record ? SLnkList_FindEqual(list, record, compare) : nullptr;
    if (record && !found) SLnkList_Append(list, record);
    return found;
}
template <LinkedRecord T, class Compare> T* SLnkList_PrependOrReject(T*& list, T* record, Compare compare) {
    T* found = record ? SLnkList_FindEqual(list, record, compare) : nullptr;
    if (!found) SLnkList_Prepend(list, record);
    return found;
}

// Into a sorted list: before the first record for which test(existing, record) answers the flag.
template <LinkedRecord T, class Test> void SLnkList_Insert(T*& list, T* record, Test test, bool flag) {
    T** link = &list;
    while (*link && test(*link, record) != flag) link = &(*link)->next;
    SLnkList_Prepend(*link, record);
}

// The comparison answers exactly -1, 0 or 1; the search goes on while (result = -1) equals the flag.
template <LinkedRecord T, class Compare>
T* SLnkList_InsertOrReplace(T*& list, T* record, Compare compare, bool flag) {
    T** link = &list;
    for (; *link; link = &(*link)->next) {
        const int result = compare(*link, record);
        if (result == 0) return SLnkList_Replace(*link, record, [](T*, T*) { return 0; });
        if ((result == -1) != flag) break;
    }
    SLnkList_Prepend(*link, record);
    return nullptr;
}
template <LinkedRecord T, class Compare>
T* SLnkList_InsertOrReject(T*& list, T* record, Compare compare, bool flag) {
    T** link = &list;
    for (; *link; link = &(*link)->next) {
        const int result = compare(*link, record);
        if (result == 0) return *link;
        if ((result == -1) != flag) break;
    }
    SLnkList_Prepend(*link, record);
    return nullptr;
}

// Taking apart and sorting. The lists handed in are used up.
template <LinkedRecord T, class Predicate> // returns those for which it answers TRUE
T* SLnkList_SplitOutList(T*& list, Predicate predicate) {
    T* taken = nullptr;
    T** end = &taken;
    for (T** link = &list; *link;) {
        if (predicate(*link)) {
            *end = *link;
            *link = std::exchange((*end)->next, nullptr);
            end = &(*end)->next;
        } else {
            link = &(*link)->next;
        }
    }
    return taken;
}
template <LinkedRecord T> T* SLnkList_RevertList(T* list) {
    T* reverted = nullptr;
    while (list) SLnkList_Prepend(reverted, std::exchange(list, list->next));
    return reverted;
}
template <LinkedRecord T, class Test> // test(first of A, first of B) = flag takes the one of B
T* SLnkList_MergeSortedLists(T* a, T* b, Test test, bool flag) {
    T* merged = nullptr;
    T** end = &merged;
    while (a && b) {
        T*& next = test(a, b) == flag ? b : a;
        *end = next;
        end = &next->next;
        next = next->next;
    }
    *end = a ? a : b;
    return merged;
}
template <LinkedRecord T, class Test> T* SLnkList_SortList(T* list, Test test, bool flag) {
    // Takes the first `count` records off the list.
    const auto sorted = [&](const auto& self, std::size_t count) -> T* {
        if (count == 0) return nullptr;
        if (count == 1) {
            T* record = std::exchange(list, list->next);
            record->next = nullptr;
            return record;
        }
        T* earlier = self(self, count / 2);
        T* later = self(self, count - count / 2);
        return SLnkList_MergeSortedLists(earlier, later, test, flag);
    };
    return sorted(sorted, SLnkList_CountList(list));
}

// Copying and freeing.
template <LinkedRecord T, class CopyRecord> T* SLnkList_Copy(const T* list, CopyRecord copy) {
    T* result = nullptr;
    for (T** end = &result; list; list = list->next, end = &(*end)->next) {
        *end = copy(list);
        (*end)->next = nullptr;
    }
    return result;
}
template <LinkedRecord T> T* SLnkList_SimpleCopy(const T* list) {
    return SLnkList_Copy(list, [](const T* record) { return MakeOwned<T>(*record).release(); });
}
template <LinkedRecord T, class DestroyRecord> void SLnkList_DestroyList(T*& list, DestroyRecord destroy) {
    while (list) destroy(std::exchange(list, list->next));
}
template <LinkedRecord T> void SLnkList_DestroySimpleList(T*& list) {
    SLnkList_DestroyList(list, [](T* record) { FreeRecord(record); });
}
