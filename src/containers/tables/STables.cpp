#include "containers/tables/STables.h"

#include "containers/lists/SLnkList.h"

struct STable {
    STableErase erase;
    STableEntry* entries = nullptr;
};

namespace {

STableEntry* Find(const STable& table, SIdPoolId id) {
    return SLnkList_FindEqual(table.entries, id, [](const STableEntry* entry, SIdPoolId wanted) {
        return entry->id == wanted ? 0 : 1;
    });
}

} // namespace

void Free(STableEntry* entry) noexcept {
    FreeRecord(entry);
}

void Free(STable* table) noexcept {
    STables_ClearTable(*table);
    FreeRecord(table);
}

Owned<STable> STables_CreateTable(STableErase erase) {
    return MakeOwned<STable>(erase);
}

void STables_KillTable(Owned<STable>& table) {
    table = nullptr;
}

void STables_ClearTable(STable& table) {
    table.entries = SLnkList_RevertList(table.entries); // the oldest value goes first
    SLnkList_DestroyList(table.entries, [&](STableEntry* entry) {
        table.erase(entry->value);
        FreeRecord(entry);
    });
}

void STables_EnterID(STable& table, SIdPoolId id, void* value) {
    STables_DeleteID(table, id, true);
    SLnkList_Prepend(table.entries, MakeOwned<STableEntry>(nullptr, id, value).release());
}

bool STables_SearchID(const STable& table, SIdPoolId id, void*& value) {
    const STableEntry* entry = Find(table, id);
    if (entry) value = entry->value;
    return entry != nullptr;
}

void STables_DeleteID(STable& table, SIdPoolId id, bool eraseValue) {
    STableEntry* entry = Find(table, id);
    if (!entry) return;
    SLnkList_Remove(table.entries, entry);
    if (eraseValue) table.erase(entry->value);
    FreeRecord(entry);
}

const STableEntry* STables_TraverseList(const STable& table) {
    return table.entries;
}
