#include "containers/tables/Hash.h"

#include "containers/tables/Buckets.h"

#include <algorithm>
#include <limits>

namespace {

struct Entry {
    Entry* next;
    std::uint32_t key;
    void* value;
};

void Free(Entry* entry) noexcept {
    FreeRecord(entry);
}

std::size_t BucketOf(const Entry& entry, std::size_t buckets) {
    return entry.key % buckets;
}

constinit char present = 0;

} // namespace

void* const Hash_notNIL = &present;

struct Hash {
    Buckets<Entry> buckets;
    Buckets<Entry>::Cursor walk{0};

    Entry** find(std::uint32_t key) {
        return buckets.find(key % buckets.size(), [key](const Entry& entry) { return entry.key == key; });
    }
};

void Free(Hash* table) noexcept {
    table->buckets.clear(FreeRecord<Entry>);
    FreeRecord(table);
}

Owned<Hash> Hash_CreateTable(std::size_t size) {
    return MakeOwned<Hash>(Buckets<Entry>(std::max<std::size_t>(size, 2)));
}

void Hash_DestroyTable(Owned<Hash>& table) {
    table = nullptr;
}

void Hash_PutEntry(Hash& table, std::uint32_t key, void* value) {
    if (table.buckets.crowded() && !table.walk.next) table.buckets.grow(BucketOf);
    Entry** link = table.find(key);
    if (*link)
        (*link)->value = value;
    else
        table.buckets.append(link, MakeOwned<Entry>(nullptr, key, value).release());
}

void* Hash_GetEntry(const Hash* table, std::uint32_t key) {
    const Entry* entry = table ? *const_cast<Hash*>(table)->find(key) : nullptr;
    return entry ? entry->value : nullptr;
}

void Hash_DestroyEntry(Hash& table, std::uint32_t key) {
    Entry** link = table.find(key);
    if (!*link) return;
    table.walk.leave(*link);
    FreeRecord(table.buckets.remove(link));
}

std::size_t Hash_Entries(const Hash* table) {
    return table ? table->buckets.entries() : 0;
}

void* Hash_GetFirst(Hash* table, std::uint32_t& key) {
    if (table) {
        if (table->buckets.crowded()) table->buckets.grow(BucketOf);
        table->walk = {0};
    }
    return Hash_GetNext(table, key);
}

void* Hash_GetNext(Hash* table, std::uint32_t& key) {
    const Entry* entry = table ? table->buckets.step(table->walk) : nullptr;
    key = entry ? entry->key : std::numeric_limits<std::uint32_t>::max();
    return entry ? entry->value : nullptr;
}
