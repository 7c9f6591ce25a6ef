// A table from addresses to addresses. What the values point to stays the caller's.
#pragma once

#include "base/Owned.h"

#include <cstddef>
#include <cstdint>

struct AdrHash;
void Free(AdrHash* table) noexcept;

inline constexpr AdrHash* AdrHash_Nil() {
    return nullptr;
}
Owned<AdrHash> AdrHash_CreateTable(std::uint32_t buckets); // it grows by itself
void AdrHash_DestroyTable(Owned<AdrHash>& table);

void AdrHash_PutEntry(AdrHash& table, const void* key, void* value); // replaces an older value
void* AdrHash_GetEntry(const AdrHash* table, const void* key);       // null when absent
void AdrHash_DestroyEntry(AdrHash& table, const void* key);          // also during the walk

// The table's one walk. At its end key and value are null.
bool AdrHash_GetFirst(AdrHash* table, const void*& key, void*& value);
bool AdrHash_GetNext(AdrHash* table, const void*& key, void*& value);

std::uint32_t AdrHash_HashCode(const void* key, std::uint32_t buckets);
void AdrHash_ResizeTable(AdrHash& table, std::uint32_t buckets); // ends the walk
