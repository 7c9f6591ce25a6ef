#include "base/memory/AdrHash.h"

#include <algorithm>
#include <vector>

namespace {

constexpr std::uint32_t none = ~std::uint32_t{0};

struct Entry {
    const void* key;
    void* value;
    std::uint32_t next; // in the chain, or in the list of unused entries
};

} // namespace

struct AdrHash {
    std::vector<std::uint32_t> buckets; // the first entry of each chain
    std::vector<Entry> entries = {};
    std::uint32_t unused = none;
    std::uint32_t count = 0;
    std::uint32_t walkBucket = 0; // the next one
    std::uint32_t walkEntry = none;
};

namespace {

// The link that leads to the key's entry, or the end of its chain.
std::uint32_t& Find(AdrHash& table, const void* key) {
    const auto size = static_cast<std::uint32_t>(table.buckets.size());
    std::uint32_t* link = &table.buckets[AdrHash_HashCode(key, size)];
    while (*link != none && table.entries[*link].key != key) link = &table.entries[*link].next;
    return *link;
}

void GrowWhenDue(AdrHash& table) {
    const std::size_t size = table.buckets.size();
    if (table.count >= 2 * size) AdrHash_ResizeTable(table, static_cast<std::uint32_t>(4 * size));
}

} // namespace

void Free(AdrHash* table) noexcept {
    FreeRecord(table);
}

Owned<AdrHash> AdrHash_CreateTable(std::uint32_t buckets) {
    return MakeOwned<AdrHash>(std::vector(std::max(buckets, 2u), none));
}

void AdrHash_DestroyTable(Owned<AdrHash>& table) {
    table = nullptr;
}

void AdrHash_PutEntry(AdrHash& table, const void* key, void* value) {
    if (table.walkEntry == none) GrowWhenDue(table);
    std::uint32_t entry = Find(table, key);
    if (entry != none) {
        table.entries[entry].value = value;
        return;
    }
    if (table.unused == none) {
        entry = static_cast<std::uint32_t>(table.entries.size());
        table.entries.push_back({key, value, none});
    } else {
        entry = table.unused;
        table.unused = table.entries[entry].next;
        table.entries[entry] = {key, value, none};
    }
    Find(table, key) = entry; // the links may have moved
    ++table.count;
}

void* AdrHash_GetEntry(const AdrHash* table, const void* key) {
    if (!table) return nullptr;
    const std::uint32_t entry = Find(const_cast<AdrHash&>(*table), key);
    return entry == none ? nullptr : table->entries[entry].value;
}

void AdrHash_DestroyEntry(AdrHash& table, const void* key) {
    std::uint32_t& link = Find(table, key);
    const std::uint32_t entry = link;
    if (entry == none) return;
    const std::uint32_t next = table.entries[entry].next;
    if (table.walkEntry == entry) table.walkEntry = next;
    link = next;
    table.entries[entry].next = table.unused;
    table.unused = entry;
    --table.count;
}

bool AdrHash_GetFirst(AdrHash* table, const void*& key, void*& value) {
    if (table) {
        GrowWhenDue(*table);
        table->walkBucket = 0;
        table->walkEntry = none;
    }
    return AdrHash_GetNext(table, key, value);
}

bool AdrHash_GetNext(AdrHash* table, const void*& key, void*& value) {
    key = value = nullptr;
    if (!table) return false;
    while (table->walkEntry == none) {
        if (table->walkBucket == table->buckets.size()) return false;
        table->walkEntry = table->buckets[table->walkBucket++];
    }
    const Entry& entry = table->entries[table->walkEntry];
    key = entry.key;
    value = entry.value;
    table->walkEntry = entry.next; // so that the caller may destroy this one
    return true;
}

std::uint32_t AdrHash_HashCode(const void* key, std::uint32_t buckets) {
    return static_cast<std::uint32_t>((reinterpret_cast<std::uintptr_t>(key) >> 3) % buckets);
}

// Entries keep their order within a chain, and so does the walk.
void AdrHash_ResizeTable(AdrHash& table, std::uint32_t buckets) {
    buckets = std::max(buckets, 2u);
    const std::vector<std::uint32_t> old = std::exchange(table.buckets, std::vector(buckets, none));
    std::vector<std::uint32_t> last(buckets, none);
    for (std::uint32_t entry : old) {
        while (entry != none) {
            const std::uint32_t next = std::exchange(table.entries[entry].next, none);
            const std::uint32_t bucket = AdrHash_HashCode(table.entries[entry].key, buckets);
            (last[bucket] == none ? table.buckets[bucket] : table.entries[last[bucket]].next) = entry;
            last[bucket] = entry;
            entry = next;
        }
    }
    table.walkBucket = buckets;
    table.walkEntry = none;
}
