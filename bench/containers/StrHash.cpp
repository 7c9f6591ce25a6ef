#include "containers/StrHash.h"

#include <benchmark/benchmark.h>

#include <string>
#include <unordered_map>
#include <vector>

namespace {

std::vector<std::string> makeKeys(std::int64_t count) {
    std::vector<std::string> keys;
    for (std::int64_t i = 0; i < count; ++i) keys.push_back("Entry" + std::to_string(i * 7919));
    return keys;
}

void PutAndGet(benchmark::State& state) {
    auto keys = makeKeys(state.range(0));
    for (auto _ : state) {
        auto table = StrHash_CreateTable(16);
        for (std::string& key : keys) StrHash_PutEntry(*table, key, &key);
        for (const std::string& key : keys) benchmark::DoNotOptimize(StrHash_GetEntry(table, key));
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

void StandardMap(benchmark::State& state) {
    auto keys = makeKeys(state.range(0));
    for (auto _ : state) {
        std::unordered_map<std::string, void*> table;
        for (std::string& key : keys) table[key] = &key;
        for (const std::string& key : keys) benchmark::DoNotOptimize(table.find(key)->second);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(PutAndGet)->Arg(1000)->Arg(1'000'000);
BENCHMARK(StandardMap)->Arg(1000)->Arg(1'000'000);

} // namespace
