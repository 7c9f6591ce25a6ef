// A million addresses put, found and taken away again, against the standard library's table.

#include "base/AdrHash.h"

#include <benchmark/benchmark.h>

#include <unordered_map>

namespace {

constexpr std::uintptr_t count = 1'000'000;

// Buffers lie a few kilobytes apart.
void* Address(std::uintptr_t i) {
    return reinterpret_cast<void*>(0x7f0000000000 + i * 4112);
}

void StandardTable(benchmark::State& state) {
    for (auto _ : state) {
        std::unordered_map<const void*, void*> table;
        for (std::uintptr_t i = 0; i < count; ++i) table[Address(i)] = Address(i);
        for (std::uintptr_t i = 0; i < count; ++i) benchmark::DoNotOptimize(table.find(Address(i)));
        for (std::uintptr_t i = 0; i < count; ++i) table.erase(Address(i));
    }
}

void AddressTable(benchmark::State& state) {
    for (auto _ : state) {
        const Owned<AdrHash> table = AdrHash_CreateTable(64);
        for (std::uintptr_t i = 0; i < count; ++i) AdrHash_PutEntry(*table, Address(i), Address(i));
        for (std::uintptr_t i = 0; i < count; ++i)
            benchmark::DoNotOptimize(AdrHash_GetEntry(table, Address(i)));
        for (std::uintptr_t i = 0; i < count; ++i) AdrHash_DestroyEntry(*table, Address(i));
    }
}

BENCHMARK(StandardTable)->Unit(benchmark::kMillisecond);
BENCHMARK(AddressTable)->Unit(benchmark::kMillisecond);

} // namespace
