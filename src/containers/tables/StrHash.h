// The system's dictionary: texts to addresses. The addresses stay the caller's.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

// Callers see the order of the buckets in their lists, so the hash stays as it is.
constexpr std::uint32_t StrHash_Hash(std::string_view key) {
    std::uint32_t hash = 0;
    for (const char c : key) hash = hash * 31 + static_cast<unsigned char>(c);
    return hash;
}

struct StrHash;
void Free(StrHash* table) noexcept;

Owned<StrHash> StrHash_CreateTable(std::size_t size); // the entries expected; it grows by itself
void StrHash_DestroyTable(Owned<StrHash>& table);

void StrHash_PutEntry(StrHash& table, std::string_view key, void* value); // replaces an older value
void* StrHash_GetEntry(const StrHash* table, std::string_view key);       // null when absent
void StrHash_DestroyEntry(StrHash& table, std::string_view key);          // also during any walk
std::size_t StrHash_Entries(const StrHash* table);

// The table's own walk: one at a time, to its end. A walk that is left early keeps the table from growing
// until the next one reaches its end; whoever only searches takes an iterator.
void* StrHash_GetFirst(StrHash* table, TextOut key); // at the end null, and the key stays as it is
void* StrHash_GetNext(StrHash* table, TextOut key);
void* StrHash_GetFirstNoID(StrHash* table);
void* StrHash_GetNextNoID(StrHash* table);
bool StrHash_AtEnd(const StrHash* table);

// Any number of walks side by side. The first step restarts; an iterator may outlive its table.
struct StrHashIterator;
void Free(StrHashIterator* iterator) noexcept;
Owned<StrHashIterator> StrHash_CreateIterator(StrHash* table);
bool StrHash_Iterate(StrHashIterator* iterator, bool restart, TextOut key, void*& value);
void StrHash_DestroyIterator(Owned<StrHashIterator>& iterator);

// The entries of this moment in the sorter's order, without those that are destroyed later.
// The sorter tells whether A may stay before B; answering TRUE for equal ones keeps their order.
using StrHashSorter = bool (*)(std::string_view keyA, std::string_view keyB, void* valueA, void* valueB);
bool StrHash_NoopSorter(std::string_view keyA, std::string_view keyB, void* valueA, void* valueB);
struct StrHashSortedIterator;
void Free(StrHashSortedIterator* iterator) noexcept;
Owned<StrHashSortedIterator> StrHash_CreateSortedIterator(const StrHash* table, StrHashSorter sorter);
bool StrHash_SortedIterate(StrHashSortedIterator* iterator, bool restart, TextOut key, void*& value);
void StrHash_DestroySortedIterator(Owned<StrHashSortedIterator>& iterator);
