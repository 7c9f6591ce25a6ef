#include "engravers/mdc/SMDCsvs.h"

#include "base/texts/SPrintf.h"

struct SMDCsvs : AdvanceList {};

void Free(SMDCsvs* list) noexcept {
    FreeRecord(list);
}

Owned<SMDCsvs> SMDCsvs_Open(std::string_view name, FileAccessMode mode) {
    auto list = MakeOwned<SMDCsvs>();
    const auto read = [&](std::string_view line) {
        return AdvanceList_ReadRows(line, list->advances.emplace_back());
    };
    if (!AdvanceList_Open(*list, name, mode, read)) return nullptr;
    return list;
}

void SMDCsvs_AddAdvance(SMDCsvs* list, std::int32_t from, std::int32_t to) {
    if (list) list->advances.push_back({from, to});
}

bool SMDCsvs_GetFirstAdvance(SMDCsvs* list, SMDCAdvance& advance) {
    return AdvanceList_First(list, advance);
}

bool SMDCsvs_GetNextAdvance(SMDCsvs* list, SMDCAdvance& advance) {
    return AdvanceList_Next(list, advance);
}

bool SMDCsvs_Close(Owned<SMDCsvs>& handle) {
    const Owned<SMDCsvs> list = std::move(handle);
    if (!list) return true;
    std::string text;
    for (const SMDCAdvance& advance : list->advances)
        text += SPrintf_Format("%d %d\r\n", advance.from, advance.to);
    return AdvanceList_Close(*list, text);
}
