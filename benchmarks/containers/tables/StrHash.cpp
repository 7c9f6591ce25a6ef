#include "Bench.h"

#include "containers/tables/StrHash.h"

#include <string>
#include <unordered_map>
#include <vector>

namespace {

template <int count> void PutAndGet() {
    std::vector<std::string> keys;
    for (std::int64_t i = 0; i < count; ++i) keys.push_back("Entry" + std::to_string(i * 7919));
    Compare(
        [&] {
            auto table = StrHash_CreateTable(16);
            for (std::string& key : keys) StrHash_PutEntry(*table, key, &key);
            for (const std::string& key : keys) Keep(StrHash_GetEntry(table, key));
        },
        [&] {
            std::unordered_map<std::string, void*> table;
            for (std::string& key : keys) table[key] = &key;
            for (const std::string& key : keys) Keep(table.find(key)->second);
        });
}

const Row thousand("table: 1,000 texts put and got", "std::unordered_map", 1.5, PutAndGet<1000>);
const Row million("table: 1,000,000 texts put and got", "std::unordered_map", 1.5, PutAndGet<1'000'000>);

} // namespace
