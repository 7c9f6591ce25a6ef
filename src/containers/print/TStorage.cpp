#include "containers/print/TStorage.h"

#include "containers/print/BMisc.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace {

constexpr std::size_t largest = 60000;
constexpr std::size_t front = 16; // keeps the caller's area aligned; its last 4 bytes hold the size
constexpr std::uint32_t sizeWord = 4;

} // namespace

void* TStorage_Allocate(std::size_t size) {
    auto* const start = size <= largest ? static_cast<std::byte*>(std::malloc(front + size)) : nullptr;
    if (!start) BMisc_Halt();
    const auto recorded = static_cast<std::uint32_t>(size) + sizeWord;
    std::memcpy(start + front - sizeWord, &recorded, sizeWord);
    return start + front;
}

void TStorage_Free(void* block) {
    if (block) std::free(static_cast<std::byte*>(block) - front);
}

std::uint32_t TStorage_MSize(const void* block) {
    std::uint32_t recorded;
    std::memcpy(&recorded, static_cast<const std::byte*>(block) - sizeWord, sizeWord);
    return recorded;
}

void* TStorage_Resize(void* block, std::size_t size) {
    void* const larger = TStorage_Allocate(size);
    if (block) std::memcpy(larger, block, std::min<std::size_t>(size, TStorage_MSize(block) - sizeWord));
    TStorage_Free(block);
    return larger;
}
