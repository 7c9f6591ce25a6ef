// Short tables of identifiers to addresses, which a procedure erases when they go.
#pragma once

#include "base/Owned.h"
#include "containers/tables/SIdPool.h"

struct STable;
void Free(STable* table) noexcept;

struct STableEntry {
    STableEntry* next;
    SIdPoolId id;
    void* value;
};
void Free(STableEntry* entry) noexcept;

using STableErase = void (*)(void*& value);
Owned<STable> STables_CreateTable(STableErase erase);
void STables_KillTable(Owned<STable>& table);
void STables_ClearTable(STable& table);

void STables_EnterID(STable& table, SIdPoolId id, void* value); // erases an older value
bool STables_SearchID(const STable& table, SIdPoolId id, void*& value);
void STables_DeleteID(STable& table, SIdPoolId id, bool eraseValue);
const STableEntry* STables_TraverseList(const STable& table); // the newest entry; the others follow
