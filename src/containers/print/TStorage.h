// Small blocks that know their own size. Running out of memory, or more than 60000 bytes, ends the program.
#pragma once

#include <cstddef>
#include <cstdint>

void* TStorage_Allocate(std::size_t size);
void TStorage_Free(void* block); // accepts null

std::uint32_t TStorage_MSize(const void* block); // what was asked for, and 4

template <class T> void TStorage_ALLOCATE(T*& block, std::size_t size) {
    block = static_cast<T*>(TStorage_Allocate(size));
}

template <class T> void TStorage_DEALLOCATE(T*& block) {
    TStorage_Free(block);
    block = nullptr;
}

template <class T> void TStorage_MAlloc(T*& block, std::size_t size) {
    TStorage_ALLOCATE(block, size);
}

template <class T> void TStorage_MFree(T*& block) {
    TStorage_DEALLOCATE(block);
}

void* TStorage_Resize(void* block, std::size_t size); // keeps what fits
template <class T> void TStorage_MRealloc(T*& block, std::size_t size) {
    block = static_cast<T*>(TStorage_Resize(block, size));
}
