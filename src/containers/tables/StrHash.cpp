#include "containers/tables/StrHash.h"

#include "containers/lists/SLnkList.h"
#include "containers/tables/Buckets.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <string>
#include <utility>

namespace {

// Sorted iterators share the entries, and see by `destroyed` that one has left its table.
struct Entry {
    Entry* next;
    std::string key;
    void* value;
    std::uint32_t hash;
    std::uint32_t holders = 1;
    bool destroyed = false;
};

void Free(Entry* entry) noexcept {
    FreeRecord(entry);
}

void Release(Entry* entry) {
    if (--entry->holders == 0) Free(entry);
}

void Destroy(Entry* entry) {
    entry->destroyed = true;
    Release(entry);
}

} // namespace

struct StrHashIterator {
    StrHashIterator* next = nullptr;
    StrHash* table = nullptr; // null once the table is gone
    Buckets<Entry>::Cursor cursor{};
};

struct StrHash {
    Buckets<Entry> buckets; // their number is a power of two
    Buckets<Entry>::Cursor walk{};
    bool atEnd = true;
    StrHashIterator* iterators = nullptr;

    Entry** find(std::string_view key, std::uint32_t hash) {
        return buckets.find(hash & (buckets.size() - 1),
                            [&](const Entry& entry) { return entry.hash == hash && entry.key == key; });
    }
    void growWhenDue() {
        if (buckets.crowded() && atEnd && !iterators)
            buckets.grow([](const Entry& entry, std::size_t count) { return entry.hash & (count - 1); });
    }
};

void Free(StrHash* table) noexcept {
    table->buckets.clear(Destroy);
    for (StrHashIterator* iterator = table->iterators; iterator; iterator = iterator->next)
        iterator->table = nullptr;
    FreeRecord(table);
}

Owned<StrHash> StrHash_CreateTable(std::size_t size) {
    return MakeOwned<StrHash>(Buckets<Entry>(std::bit_ceil(std::max<std::size_t>(size, 2))));
}

void StrHash_DestroyTable(Owned<StrHash>& table) {
    table = nullptr;
}

void StrHash_PutEntry(StrHash& table, std::string_view key, void* value) {
    table.growWhenDue();
    key = UpToNul(key);
    const std::uint32_t hash = StrHash_Hash(key);
    Entry** link = table.find(key, hash);
    if (*link) {
        (*link)->value = value;
    } else {
        table.buckets.append(link, MakeOwned<Entry>(nullptr, std::string(key), value, hash).release());
    }
}

void* StrHash_GetEntry(const StrHash* table, std::string_view key) {
    if (!table) return nullptr;
    key = UpToNul(key);
    const Entry* entry = *const_cast<StrHash*>(table)->find(key, StrHash_Hash(key));
    return entry ? entry->value : nullptr;
}

void StrHash_DestroyEntry(StrHash& table, std::string_view key) {
    key = UpToNul(key);
    Entry** link = table.find(key, StrHash_Hash(key));
    Entry* entry = *link;
    if (!entry) return;
    table.walk.leave(entry);
    for (StrHashIterator* iterator = table.iterators; iterator; iterator = iterator->next)
        iterator->cursor.leave(entry);
    Destroy(table.buckets.remove(link));
}

std::size_t StrHash_Entries(const StrHash* table) {
    return table ? table->buckets.entries() : 0;
}

// The table's own walk.

namespace {

void Restart(StrHash* table) {
    if (!table) return;
    table->growWhenDue();
    table->walk = {0};
    table->atEnd = false;
}

const Entry* Step(StrHash* table) {
    if (!table || table->atEnd) return nullptr;
    const Entry* entry = table->buckets.step(table->walk);
    table->atEnd = !entry;
    return entry;
}

} // namespace

void* StrHash_GetFirst(StrHash* table, TextOut key) {
    Restart(table);
    return StrHash_GetNext(table, key);
}

void* StrHash_GetNext(StrHash* table, TextOut key) {
    const Entry* entry = Step(table);
    if (!entry) return nullptr;
    key.set(entry->key);
    return entry->value;
}

void* StrHash_GetFirstNoID(StrHash* table) {
    Restart(table);
    return StrHash_GetNextNoID(table);
}

void* StrHash_GetNextNoID(StrHash* table) {
    const Entry* entry = Step(table);
    return entry ? entry->value : nullptr;
}

bool StrHash_AtEnd(const StrHash* table) {
    return !table || table->atEnd;
}

// Iterators.

void Free(StrHashIterator* iterator) noexcept {
    if (StrHash* table = iterator->table) {
        SLnkList_Remove(table->iterators, iterator);
        table->growWhenDue();
    }
    FreeRecord(iterator);
}

Owned<StrHashIterator> StrHash_CreateIterator(StrHash* table) {
    if (!table) return nullptr;
    auto iterator = MakeOwned<StrHashIterator>(nullptr, table);
    SLnkList_Prepend(table->iterators, iterator.get());
    return iterator;
}

bool StrHash_Iterate(StrHashIterator* iterator, bool restart, TextOut key, void*& value) {
    key.set("");
    value = nullptr;
    if (!iterator || !iterator->table) return false;
    if (restart) iterator->cursor = {0};
    const Entry* entry = iterator->table->buckets.step(iterator->cursor);
    if (!entry) return false;
    key.set(entry->key);
    value = entry->value;
    return true;
}

void StrHash_DestroyIterator(Owned<StrHashIterator>& iterator) {
    iterator = nullptr;
}

// Sorted iterators.

namespace {

struct Snapshot {
    Snapshot* next;
    Entry* entry;
    void* value;
};

void Free(Snapshot* node) noexcept {
    Release(node->entry);
    FreeRecord(node);
}

} // namespace

struct StrHashSortedIterator {
    Snapshot* first = nullptr;
    Snapshot* next = nullptr;
};

void Free(StrHashSortedIterator* iterator) noexcept {
    SLnkList_DestroyList(iterator->first, [](Snapshot* node) { Free(node); });
    FreeRecord(iterator);
}

bool StrHash_NoopSorter(std::string_view, std::string_view, void*, void*) {
    return true;
}

Owned<StrHashSortedIterator> StrHash_CreateSortedIterator(const StrHash* table, StrHashSorter sorter) {
    if (!table) return nullptr;
    Snapshot* list = nullptr;
    Buckets<Entry>::Cursor walk{0};
    while (Entry* entry = table->buckets.step(walk)) {
        ++entry->holders;
        SLnkList_Prepend(list, MakeOwned<Snapshot>(nullptr, entry, entry->value).release());
    }
    const auto mayStay = [sorter](const Snapshot* a, const Snapshot* b) {
        return sorter(a->entry->key, b->entry->key, a->value, b->value);
    };
    return MakeOwned<StrHashSortedIterator>(SLnkList_SortList(list, mayStay, false));
}

bool StrHash_SortedIterate(StrHashSortedIterator* iterator, bool restart, TextOut key, void*& value) {
    key.set("");
    value = nullptr;
    if (!iterator) return false;
    if (restart) iterator->next = iterator->first;
    while (iterator->next && iterator->next->entry->destroyed) iterator->next = iterator->next->next;
    const Snapshot* node = iterator->next;
    if (!node) return false;
    iterator->next = node->next;
    key.set(node->entry->key);
    value = node->value;
    return true;
}

void StrHash_DestroySortedIterator(Owned<StrHashSortedIterator>& iterator) {
    iterator = nullptr;
}
