#include "server/protocol/FVparamTable.h"

#include <map>

namespace {

struct Entry {
    Owned<FVparameter> value; // null: only asked for
    bool inquired = false;
};
using Entries = std::map<std::string, Entry, std::less<>>;

} // namespace

struct FVparamTable {
    Entries entries;
    Entries::const_iterator walk;
};

namespace {

Entry& EntryOf(FVparamTable& table, std::string_view name) {
    const auto found = table.entries.find(name);
    return found != table.entries.end() ? found->second : table.entries[std::string(name)];
}

const Entries::value_type* Next(FVparamTable* table, bool first) {
    if (!table) return nullptr;
    if (first) table->walk = table->entries.begin();
    while (table->walk != table->entries.end()) {
        const auto& entry = *table->walk++;
        if (entry.second.value) return &entry;
    }
    return nullptr;
}

} // namespace

void Free(FVparamTable* table) noexcept {
    FreeRecord(table);
}

Owned<FVparamTable> FVparamTable_Create() {
    Owned<FVparamTable> table = MakeOwned<FVparamTable>();
    table->walk = table->entries.end();
    return table;
}

Owned<FVparamTable> FVparamTable_Copy(const FVparamTable* table) {
    if (!table) return nullptr;
    Owned<FVparamTable> copy = FVparamTable_Create();
    for (const auto& [name, entry] : table->entries)
        copy->entries[name] = {FVparameter_Copy(entry.value), entry.inquired};
    return copy;
}

void FVparamTable_Destroy(Owned<FVparamTable>& table) {
    table = nullptr;
}

std::size_t FVparamTable_ParameterCount(const FVparamTable* table) {
    std::size_t count = 0;
    if (table)
        for (const auto& [name, entry] : table->entries) count += entry.value ? 1 : 0;
    return count;
}

const FVparameter* FVparamTable_GetParameter(FVparamTable* table, std::string_view name) {
    if (!table) return nullptr;
    Entry& entry = EntryOf(*table, name);
    entry.inquired = true;
    return entry.value;
}

bool FVparamTable_GetBool(FVparamTable* table, std::string_view name, bool& value) {
    return FVparameter_GetBool(FVparamTable_GetParameter(table, name), value);
}
bool FVparamTable_GetCard(FVparamTable* table, std::string_view name, std::uint32_t& value) {
    return FVparameter_GetCard(FVparamTable_GetParameter(table, name), value);
}
bool FVparamTable_GetCard8(FVparamTable* table, std::string_view name, std::uint8_t& value) {
    return FVparameter_GetCard8(FVparamTable_GetParameter(table, name), value);
}
bool FVparamTable_GetCard16(FVparamTable* table, std::string_view name, std::uint16_t& value) {
    return FVparameter_GetCard16(FVparamTable_GetParameter(table, name), value);
}
bool FVparamTable_GetCard64(FVparamTable* table, std::string_view name, std::uint64_t& value) {
    return FVparameter_GetCard64(FVparamTable_GetParameter(table, name), value);
}
bool FVparamTable_GetInt(FVparamTable* table, std::string_view name, std::int32_t& value) {
    return FVparameter_GetInt(FVparamTable_GetParameter(table, name), value);
}
bool FVparamTable_GetInt16(FVparamTable* table, std::string_view name, std::int16_t& value) {
    return FVparameter_GetInt16(FVparamTable_GetParameter(table, name), value);
}
bool FVparamTable_GetInt64(FVparamTable* table, std::string_view name, std::int64_t& value) {
    return FVparameter_GetInt64(FVparamTable_GetParameter(table, name), value);
}
bool FVparamTable_GetReal(FVparamTable* table, std::string_view name, double& value) {
    return FVparameter_GetReal(FVparamTable_GetParameter(table, name), value);
}
bool FVparamTable_GetString(FVparamTable* table, std::string_view name, TextOut text) {
    return FVparameter_GetString(FVparamTable_GetParameter(table, name), text);
}
bool FVparamTable_GetByteArray(FVparamTable* table, std::string_view name, BytesOut bytes) {
    return FVparameter_GetByteArray(FVparamTable_GetParameter(table, name), bytes);
}

void FVparamTable_AddParameter(FVparamTable* table, std::string_view name, Owned<FVparameter> parameter) {
    if (table && parameter) EntryOf(*table, name).value = std::move(parameter);
}

void FVparamTable_Append(const FVparamTable* table, std::string& bytes) {
    if (!table) return;
    for (const auto& [name, entry] : table->entries) {
        if (!entry.value) continue;
        bytes.append(" ").append(name).append("=");
        FVparameter_Append(entry.value, bytes);
    }
}

bool FVparamTable_IterateParameters(FVparamTable* table, bool first, const FVparameter*& parameter,
                                    std::string_view& name) {
    const auto* entry = Next(table, first);
    if (!entry) return false;
    parameter = entry->second.value;
    name = entry->first;
    return true;
}

bool FVparamTable_IterateNotInquired(FVparamTable* table, bool first, std::string_view& name) {
    const auto* entry = Next(table, first);
    while (entry && entry->second.inquired) entry = Next(table, false);
    if (!entry) return false;
    name = entry->first;
    return true;
}
