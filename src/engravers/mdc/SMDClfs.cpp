#include "engravers/mdc/SMDClfs.h"

#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"

struct SMDClfs : AdvanceList {
    Text<128> jobName;
    Text<128> separationName;
    double sizeX = 0;
    double sizeY = 0;
    double resolution = 1;
};

namespace {

constexpr std::string_view heading = "[LDF FastSkip]";

bool ReadSkip(std::string_view line, SMDCAdvance& skip) {
    if (!AdvanceList_ReadRows(line, skip) || !BConvert_StrToReal(line, skip.start) ||
        !BConvert_StrToReal(line, skip.end))
        return false;
    skip.start /= 10;
    skip.end /= 10;
    return true;
}

} // namespace

void Free(SMDClfs* list) noexcept {
    FreeRecord(list);
}

Owned<SMDClfs> SMDClfs_Open(std::string_view name, FileAccessMode mode) {
    auto list = MakeOwned<SMDClfs>();
    bool first = true;
    const auto read = [&](std::string_view line) {
        return std::exchange(first, false) ? line == heading : ReadSkip(line, list->advances.emplace_back());
    };
    if (!AdvanceList_Open(*list, name, mode, read)) return nullptr;
    return list;
}

void SMDClfs_SetJobname(SMDClfs* list, std::string_view name) {
    if (list) list->jobName.set(name);
}

void SMDClfs_SetSepname(SMDClfs* list, std::string_view name) {
    if (list) list->separationName.set(name);
}

void SMDClfs_SetSizes(SMDClfs* list, double x, double y) {
    if (!list) return;
    list->sizeX = x;
    list->sizeY = y;
}

void SMDClfs_SetAxialResolution(SMDClfs* list, double rowsPerCentimetre) {
    if (list) list->resolution = rowsPerCentimetre;
}

void SMDClfs_AddAdvance(SMDClfs* list, std::int32_t from, std::int32_t to) {
    if (list) list->advances.push_back({from, to, from / list->resolution, to / list->resolution});
}

bool SMDClfs_GetFirstAdvance(SMDClfs* list, SMDCAdvance& advance) {
    return AdvanceList_First(list, advance);
}

bool SMDClfs_GetNextAdvance(SMDClfs* list, SMDCAdvance& advance) {
    return AdvanceList_Next(list, advance);
}

bool SMDClfs_Close(Owned<SMDClfs>& handle) {
    const Owned<SMDClfs> list = std::move(handle);
    if (!list) return true;
    std::string text = std::string(heading) + "\n\n";
    if (!list->jobName.empty()) text += SPrintf_Format("# Jobname: %s\n", list->jobName);
    if (!list->separationName.empty()) text += SPrintf_Format("# Separation: %s\n", list->separationName);
    text += SPrintf_Format("# Size: %.3f cm x %.3f cm\n#\n", list->sizeX, list->sizeY);
    for (const SMDCAdvance& skip : list->advances) {
        text += SPrintf_Format("%d %d %.3f %.3f %d %d\n", skip.from, skip.to, 10 * skip.start, 10 * skip.end,
                               skip.from, skip.to);
    }
    return AdvanceList_Close(*list, text);
}
