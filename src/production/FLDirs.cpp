#include "production/FLDirs.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "containers/text/SRename.h"

#include <algorithm>
#include <functional>
#include <map>

namespace {

constexpr std::size_t longestDosName = 8; // in front of the suffix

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

} // namespace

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
