// A table of numbers to addresses. The addresses stay the caller's.
#pragma once

#include "base/Owned.h"

#include <cstddef>
#include <cstdint>

struct Hash;
void Free(Hash* table) noexcept;

extern void* const Hash_notNIL; // a value for those who only store that a number is there

Owned<Hash> Hash_CreateTable(std::size_t size); // the entries expected; it grows by itself
void Hash_DestroyTable(Owned<Hash>& table);
void Hash_PutEntry(Hash& table, std::uint32_t key, void* value); // replaces an older value
void* Hash_GetEntry(const Hash* table, std::uint32_t key);       // null when absent
void Hash_DestroyEntry(Hash& table, std::uint32_t key);
std::size_t Hash_Entries(const Hash* table);

// One walk at a time. At its end the key is 4294967295 and the value null.
void* Hash_GetFirst(Hash* table, std::uint32_t& key);
void* Hash_GetNext(Hash* table, std::uint32_t& key);
