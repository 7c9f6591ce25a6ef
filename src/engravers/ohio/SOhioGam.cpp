#include "engravers/ohio/SOhioGam.h"

#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"
#include "engravers/EngraverFiles.h"

#include <algorithm>
#include <numeric>
#include <span>

namespace {

using Lines = std::span<const std::string>;

// Takes the next line that is neither a comment nor a mark like "%EOF%". An empty one is the file's end.
std::string_view Next(Lines& lines) {
    while (!lines.empty()) {
        const std::string_view line = StringOp_Stripped(lines[0]);
        lines = line.empty() ? Lines() : lines.subspan(1);
        if (!line.starts_with("//") && !(line.starts_with('%') && line.ends_with('%'))) return line;
    }
    return "";
}

// With the lines that continue it.
std::string NextEntry(Lines& lines) {
    std::string entry(Next(lines));
    while (entry.ends_with('\\')) {
        entry.pop_back();
        entry += Next(lines);
    }
    return entry;
}

// Through the references "name class number" to the object's opening brace.
bool FindObject(Lines& lines) {
    while (true) {
        std::string_view line = Next(lines);
        const std::string_view name = StringOp_NextWord(line);
        const std::string_view type = StringOp_NextWord(line);
        if (std::int32_t number = 0; !BConvert_StrToInt(line, number) || !line.empty()) return false;
        if (name != "_root" && type == "COGamma") return Next(lines) == "{";
    }
}

bool ReadTable(std::string_view numbers, SOhioGamLUT& table) {
    for (std::uint8_t& level : table) {
        std::uint32_t number = 0;
        if (!BConvert_StrToCard(numbers, number)) return false;
        level = static_cast<std::uint8_t>(number);
    }
    return true;
}

void ReadPoint(std::string_view numbers, std::vector<SOhioGam::Point>& points) {
    double x = 0, y = 0;
    std::int32_t flag = 0;
    if (!BConvert_StrToReal(numbers, x) || !BConvert_StrToReal(numbers, y) ||
        !BConvert_StrToInt(numbers, flag))
        return;
    if (flag == 1 && x >= 0 && x <= 255 && y >= 0 && y <= 255)
        points.insert(std::ranges::upper_bound(points, x, {}, &SOhioGam::Point::x), {x, y});
}

} // namespace

std::optional<SOhioGam> SOhioGam_Load(std::string_view path) {
    std::vector<std::string> all;
    if (!EngraverFiles_ReadLines(path, all)) return std::nullopt;
    Lines lines = all;
    if (!FindObject(lines)) return std::nullopt;

    SOhioGam gamma;
    bool hasTable = false;
    while (!lines.empty()) {
        const std::string entry = NextEntry(lines);
        std::string_view value = entry;
        const std::string_view key = StringOp_NextWord(value);
        if (key == "control") ReadPoint(value, gamma.controlPoints);
        if (key != "data") continue;
        if (!ReadTable(value, gamma.table)) return std::nullopt;
        hasTable = true;
    }
    if (!hasTable) return std::nullopt;
    return gamma;
}

SOhioGamLUT SOhioGam_GetLUT(const SOhioGam* gamma) {
    if (gamma) return gamma->table;
    SOhioGamLUT table;
    std::iota(table.begin(), table.end(), std::uint8_t{0});
    return table;
}

bool SOhioGam_GetFirstControlPoint(SOhioGam& gamma, double& x, double& y) {
    gamma.cursor = 0;
    return SOhioGam_GetNextControlPoint(gamma, x, y);
}

bool SOhioGam_GetNextControlPoint(SOhioGam& gamma, double& x, double& y) {
    const bool more = gamma.cursor < gamma.controlPoints.size();
    const SOhioGam::Point point = more ? gamma.controlPoints[gamma.cursor++] : SOhioGam::Point{};
    x = point.x;
    y = point.y;
    return more;
}
