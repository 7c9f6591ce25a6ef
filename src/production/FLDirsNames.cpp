// The names of orders, layouts and data files.

#include "production/FLDirs.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "containers/text/SRename.h"
#include "production/FLConfig.h"

#include <algorithm>
#include <functional>
#include <map>

namespace {

constexpr std::size_t longestDosName = 8; // in front of the suffix
constexpr std::size_t shortestName = 2;
constexpr std::size_t longestOneupName = 50;

constinit std::size_t longestOrderName = 8;

constinit Lasting<std::map<std::string, Owned<RenameScheme>, std::less<>>> schemes;

std::string WithoutSuffix(std::string_view path) {
    std::string stem(UpToNul(path));
    SFilMisc_StripAnySuffix(stem);
    return stem;
}

std::string LastComponent(std::string_view path) {
    std::string directory, name;
    DirAcces_ExcludePath(WithoutSuffix(path), directory, name);
    return name;
}

std::string Renamed(const std::string& path, std::string_view schemeName) {
    std::string directory, name, result;
    DirAcces_ExcludePath(path, directory, name);
    RenameScheme* scheme = FLDirs_GetNameScheme(schemeName);
    const ErrorLevel level;
    return scheme && SRename_Rename(scheme, name, result) ? DirAcces_IncludePath(directory, result) : path;
}

std::string DosName(const std::string& stem, std::int32_t number) {
    std::string directory, name, cylinder;
    DirAcces_ExcludePath(stem, directory, name);
    std::string numbers = std::to_string(number);
    if (std::int32_t cylinderNumber = 0; FLDirs_SplitCylinderLayoutName(stem, cylinder, cylinderNumber))
        numbers = std::to_string(cylinderNumber) + (number == 1 ? "" : "." + numbers);
    name.resize(std::min(name.size(), longestDosName - std::min(longestDosName, numbers.size())));
    return DirAcces_IncludePath(directory, numbers + name);
}

bool Refuse(std::uint32_t code, TextOut reason, std::size_t number = 0) {
    std::string text;
    Messages_GetMsg("FLDirs", code, text);
    reason.set(SPrintf_Format(text, number));
    return false;
}

bool IsCylinderMark(std::string_view token) {
    return token.starts_with('Z') && FLDirs_IsDecimalNum(token, 1);
}

} // namespace

void FLDirs_Init() {
    static constinit bool done = false;
    if (std::exchange(done, true)) return;
    FLConfigSettings settings;
    FLConfig_LoadSettings(settings);
    longestOrderName = static_cast<std::size_t>(settings.maxOrderNameLength);
}

bool FLDirs_NameOK(std::string_view name, std::size_t longest, TextOut reason) {
    if (name.size() > longest) return Refuse(1, reason, longest);
    if (name.size() < shortestName) return Refuse(2, reason, shortestName);
    if (!std::ranges::all_of(name, FLDirs_LetterDigitAllowedChar)) return Refuse(6, reason);
    return reason.set("");
}

bool FLDirs_OrderNameOK(std::string_view name, TextOut reason) {
    FLDirs_Init();
    if (name == "..") return Refuse(7, reason); // its directory would be the root
    return FLDirs_NameOK(name, longestOrderName, reason);
}

bool FLDirs_CylinderNameOK(std::string_view name, TextOut reason) {
    FLDirs_Init();
    return FLDirs_NameOK(WithoutSuffix(name), std::max<std::size_t>(16, longestOrderName + 7), reason);
}

bool FLDirs_BatchNameOK(std::string_view name, TextOut reason) {
    return FLDirs_CylinderNameOK(name, reason);
}

bool FLDirs_OneupNameOK(std::string_view name, TextOut reason) {
    return FLDirs_NameOK(name, longestOneupName, reason);
}

bool FLDirs_PrintLayoutNameOK(std::string_view name, TextOut reason) {
    return SFilMisc_SuffixOf(name) == ".ldl" ? reason.set("") : Refuse(5, reason);
}

bool FLDirs_LetterDigitAllowedChar(char c) {
    return FLDirs_InRange('a', c, 'z') || FLDirs_InRange('A', c, 'Z') || FLDirs_InRange('0', c, '9') ||
           c == '-' || c == '.' || c == '_';
}

bool FLDirs_InRange(char low, char c, char high) {
    return low <= c && c <= high;
}

bool FLDirs_IsDecimalNum(std::string_view text, std::size_t start) {
    return start < text.size() && std::ranges::all_of(text.substr(start), StringOp_IsDecimalNum);
}

void FLDirs_BuildValidName(std::string& name, std::size_t shortest, std::size_t longest) {
    name.resize(std::min(std::max(name.size(), shortest), longest), '_');
    std::ranges::replace_if(name, std::not_fn(FLDirs_LetterDigitAllowedChar), '_');
}

void FLDirs_BuildValidOrderName(std::string& name) {
    if (name == "..") name.clear();
    FLDirs_BuildValidName(name, shortestName, longestOrderName);
}

void FLDirs_BuildValidOneupName(std::string& name) {
    FLDirs_BuildValidName(name, shortestName, longestOneupName);
}

bool FLDirs_EqualPrintLayoutNumber(FLPrintLayoutNumber a, FLPrintLayoutNumber b) {
    return a.number == b.number && std::max(a.letter, 0) == std::max(b.letter, 0);
}

std::string FLDirs_BuildPrintLayoutName(std::string_view order, FLPrintLayoutNumber number) {
    if (number.letter <= 0) return SPrintf_Format("%s_%02d.ldl", order, number.number);
    const char letter = number.letter <= 26 ? static_cast<char>('a' + number.letter - 1) : '?';
    return SPrintf_Format("%s_%d%c.ldl", order, number.number, letter);
}

bool FLDirs_SplitPrintLayoutName(std::string_view path, std::string& order, FLPrintLayoutNumber& number) {
    const std::string name = LastComponent(path);
    order.clear();
    number = {};
    const std::size_t line = name.rfind('_');
    if (line == npos || line == 0) return false;
    order = name.substr(0, line);
    std::string_view rest = std::string_view(name).substr(line + 1);
    if (!BConvert_StrToInt(rest, number.number)) return false;
    if (rest.size() != 1 || !FLDirs_InRange('a', rest[0], 'z')) return rest.empty();
    number.letter = rest[0] - 'a' + 1;
    return true;
}

std::string FLDirs_OrderFromLDLName(std::string_view path) {
    std::string order;
    FLPrintLayoutNumber number;
    return FLDirs_SplitPrintLayoutName(path, order, number) ? order : "";
}

std::string FLDirs_PrintLayoutFromLDLName(std::string_view path) {
    return LastComponent(path);
}

std::string FLDirs_CylinderFromLDLName(std::string_view path) {
    return LastComponent(path);
}

std::string FLDirs_BuildCylinderLayoutName(std::string_view name, std::int32_t number) {
    return FLDirs_CylinderFullName(SPrintf_Format("%s_Z%d", name, number));
}

bool FLDirs_OrderFromCylinderName(std::string_view name, std::string& order) {
    const std::string layout = LastComponent(name);
    std::string_view rest = layout;
    const std::string_view first = StringOp_NextToken(rest, '_');
    const std::string_view second = StringOp_NextToken(rest, '_');
    const std::string_view third = StringOp_NextToken(rest, '_');
    const bool fits =
        third.empty() ? IsCylinderMark(second) : IsCylinderMark(third) && FLDirs_IsDecimalNum(second, 0);
    order = fits && rest.empty() ? first : "";
    return !order.empty();
}

std::string FLDirs_GravDataFileName(std::string_view layout, std::string_view suffix, std::int32_t number,
                                    bool forDos, std::string_view scheme) {
    const std::string stem = WithoutSuffix(layout);
    std::string name = stem + "_" + std::to_string(number);
    if (!scheme.empty()) name = Renamed(name, scheme);
    if (forDos && name.size() > longestDosName) name = DosName(stem, number);
    SFilMisc_RequireExtension(name, suffix);
    return name;
}

bool FLDirs_SplitGravDataFileName(std::string_view path, std::string& cylinder, std::int32_t& cylinderNumber,
                                  std::int32_t& number) {
    const std::string name = LastComponent(path);
    cylinder.clear();
    cylinderNumber = number = 0;
    const std::size_t line = name.rfind('_');
    if (line == npos) return false;
    std::string_view digits = std::string_view(name).substr(line + 1);
    if (!BConvert_StrToInt(digits, number) || !digits.empty()) return false;
    return FLDirs_SplitCylinderLayoutName(name.substr(0, line), cylinder, cylinderNumber);
}

std::string FLDirs_GravDataFileCounter(std::string_view layout) {
    std::string directory, name;
    DirAcces_ExcludePath(WithoutSuffix(layout), directory, name);
    return DirAcces_IncludePath(directory, "." + name + ".fileCount");
}

RenameScheme* FLDirs_GetNameScheme(std::string_view name) {
    const auto known = schemes->find(name);
    if (known != schemes->end()) return known->second;
    const ErrorLevel level;
    Owned<RenameScheme> loaded = SRename_Load(name);
    if (!loaded) return nullptr;
    return schemes->emplace(name, std::move(loaded)).first->second;
}

bool FLDirs_SplitCylinderLayoutName(std::string_view path, std::string& name, std::int32_t& number) {
    const std::string layout = LastComponent(path);
    const std::size_t mark = layout.rfind("_Z");
    name.clear();
    number = -1;
    if (mark == npos || mark == 0) return false;
    std::string_view digits = std::string_view(layout).substr(mark + 2);
    name = layout.substr(0, mark);
    return BConvert_StrToInt(digits, number);
}
