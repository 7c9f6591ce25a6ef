#include "Bench.h"

#include "base/memory/AdrHash.h"

#include <unordered_map>

namespace {

constexpr std::uintptr_t count = 10'000;

// Buffers lie a few kilobytes apart.
void* Address(std::uintptr_t i) {
    return reinterpret_cast<void*>(0x7f0000000000 + i * 4112);
}

const Row addresses("table: 10,000 addresses put, got, removed", "std::unordered_map", 1.5, [] {
    Compare(
        [] {
            const Owned<AdrHash> table = AdrHash_CreateTable(64);
            for (std::uintptr_t i = 0; i < count; ++i) AdrHash_PutEntry(*table, Address(i), Address(i));
            for (std::uintptr_t i = 0; i < count; ++i) Keep(AdrHash_GetEntry(table, Address(i)));
            for (std::uintptr_t i = 0; i < count; ++i) AdrHash_DestroyEntry(*table, Address(i));
        },
        [] {
            std::unordered_map<const void*, void*> table;
            for (std::uintptr_t i = 0; i < count; ++i) table[Address(i)] = Address(i);
            for (std::uintptr_t i = 0; i < count; ++i) Keep(table.find(Address(i)));
            for (std::uintptr_t i = 0; i < count; ++i) table.erase(Address(i));
        });
});

} // namespace
