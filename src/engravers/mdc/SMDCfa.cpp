#include "engravers/mdc/SMDCfa.h"

#include "base/texts/SPrintf.h"
#include "engravers/EngraverFiles.h"

struct SMDCfa : AdvanceList {
    SMDCfaZeroLine zeroLine = SMDCfaZeroLine::First;
    double scale = 1;
};

void Free(SMDCfa* list) noexcept {
    FreeRecord(list);
}

Owned<SMDCfa> SMDCfa_Open(std::string_view name, SMDCfaZeroLine zeroLine, FileAccessMode mode) {
    auto list = MakeOwned<SMDCfa>();
    list->zeroLine = zeroLine;
    const auto read = [&](std::string_view line) {
        SMDCAdvance advance;
        if (!AdvanceList_ReadRows(line, advance)) return false;
        if (advance.from != 0 || advance.to != 0) list->advances.push_back(advance);
        return true;
    };
    if (!AdvanceList_Open(*list, name, mode, read)) return nullptr;
    return list;
}

void SMDCfa_SetScaleFactor(SMDCfa* list, double factor) {
    if (list) list->scale = factor;
}

void SMDCfa_AddAdvance(SMDCfa* list, std::int32_t from, std::int32_t to) {
    if (!list) return;
    if (list->scale != 1.0) { // rows that the range only touches are engraved
        if (from > 0) from = EngraverFiles_Whole(EngraverFiles_Whole(from * list->scale + 0.99999999) + 1.0);
        to = EngraverFiles_Whole(EngraverFiles_Whole(to * list->scale) - 1.0);
    }
    list->advances.push_back({from, to});
}

bool SMDCfa_GetFirstAdvance(SMDCfa* list, SMDCAdvance& advance) {
    return AdvanceList_First(list, advance);
}

bool SMDCfa_GetNextAdvance(SMDCfa* list, SMDCAdvance& advance) {
    return AdvanceList_Next(list, advance);
}

bool SMDCfa_Close(Owned<SMDCfa>& handle) {
    const Owned<SMDCfa> list = std::move(handle);
    if (!list) return true;
    std::string text;
    for (const SMDCAdvance& advance : list->advances)
        text += SPrintf_Format("%d %d\n", advance.from, advance.to);
    text.insert(list->zeroLine == SMDCfaZeroLine::First ? 0 : text.size(), "0 0\n");
    return AdvanceList_Close(*list, text);
}
