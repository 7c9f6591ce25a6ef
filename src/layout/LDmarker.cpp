#include "layout/LDmarker.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "layout/LDparts.h"

#include <algorithm>

namespace {

bool FindIcon(const std::string& name, std::string& path) {
    const ErrorLevel level;
    const FileIO_Guard file(DirAcces_PathLookup("ICONS", name, FileAccessMode::Read));
    if (file) path = DirAcces_LastFilePath();
    return bool(file);
}

} // namespace

bool LDmarker_GetFreeSlot(const LDmarkerTable& table, std::size_t& slot) {
    slot = static_cast<std::size_t>(std::ranges::find(table, 0u, &LDmarkerSlot::number) - table.begin());
    return slot < table.size();
}

bool LDmarker_Get4FreeSlots(const LDmarkerTable& table, std::array<std::size_t, 4>& slots) {
    std::size_t found = 0;
    for (std::size_t i = 0; i < table.size() && found < slots.size(); ++i)
        if (table[i].number == 0) slots[found++] = i;
    return found == slots.size();
}

void LDmarker_Insert(LDmarkerTable& table, std::size_t slot, std::uint32_t number, SGeo2DPoint at) {
    if (slot < table.size()) table[slot] = {.number = number, .x = at.x, .y = at.y};
}

LDmarkerFile LDmarker_GetFileName(std::uint32_t number, std::string& path) {
    path.clear();
    if (number == 0) return LDmarkerFile::None;
    const std::string stem = "crop" + std::to_string(number);
    if (FindIcon(stem + ".qif", path)) return LDmarkerFile::Qif;
    if (!FindIcon(stem + ".pxm", path)) path = "crop1.pxm";
    return LDmarkerFile::Pixmap;
}

bool LDmarker_GetResolution(std::uint32_t number, std::int32_t& width, std::int32_t& height) {
    std::string path;
    LDpartsImageSize size;
    const bool opened =
        LDmarker_GetFileName(number, path) != LDmarkerFile::None && LDparts_GetResolution(path, size);
    width = size.width;
    height = size.height;
    return opened;
}

SGeo2DBox LDmarker_GetRectOnPage(std::uint32_t number, SGeo2DPoint centre, double resolution) {
    std::int32_t columns, rows;
    if (!LDmarker_GetResolution(number, columns, rows)) return {};
    const double width = columns / resolution, height = rows / resolution;
    return SGeo2D_RectToBox({centre.x - width / 2, centre.y - height / 2, width, height});
}
