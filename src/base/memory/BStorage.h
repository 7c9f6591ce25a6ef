// Blocks of storage whose size is computed. Records are made by MakeOwned (base/Owned.h).
#pragma once

#include <cstddef>
#include <cstdint>

void BStorage_Body();

extern std::uint64_t BStorage_usedMem; // bytes allocated and not yet freed, by the callers' sizes
extern bool BStorage_initTest;         // fresh blocks are filled with 0x55 (MALLOC_CHECK_ is set)

void* BStorage_Allocate(std::size_t size);
void BStorage_Free(void* block, std::size_t size);

// Null with error 0 when memory is exhausted, or error 1 for size 0. The contents are undefined.
template <class T> void BStorage_ALLOCATE(T*& block, std::size_t size) {
    block = static_cast<T*>(BStorage_Allocate(size));
}

// Takes the size that was allocated; accepts null and leaves null.
template <class T> void BStorage_DEALLOCATE(T*& block, std::size_t size) {
    BStorage_Free(block, size);
    block = nullptr;
}
