#include "engravers/SUnixDos.h"

#include "base/Owned.h"
#include "base/files/DirAcces.h"
#include "base/texts/StringOp.h"
#include "engravers/EngraverFiles.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace {

struct Entry {
    std::string unixPrefix, dosPrefix; // without a separator at the end
};
constinit Lasting<std::vector<Entry>> table;
constinit bool loaded = false;

constexpr std::string_view network = "/nfs/";

// Empty when the path doesn't lie below the prefix.
std::string Moved(std::string_view path, std::string_view prefix, char separator, std::string_view newPrefix,
                  char newSeparator) {
    if (!path.starts_with(prefix) || !path.substr(prefix.size()).starts_with(separator)) return {};
    std::string moved = std::string(newPrefix).append(path.substr(prefix.size()));
    std::ranges::replace(moved, separator, newSeparator);
    return moved;
}

} // namespace

void SUnixDos_Init() {
    loaded = true;
    table->clear();
    std::vector<std::string> lines;
    EngraverFiles_ReadLines(DirAcces_IncludeSpecialPath(SpecialPath::Customer, "unixdos.Quelor"), lines);
    for (const std::string& line : lines) {
        std::string_view rest = StringOp_Stripped(line);
        if (rest.starts_with('#')) continue;
        std::string_view unixPrefix = StringOp_NextWord(rest);
        std::string_view dosPrefix = StringOp_NextWord(rest);
        if (unixPrefix.empty() || dosPrefix.empty()) continue;
        if (unixPrefix.ends_with('/')) unixPrefix.remove_suffix(1);
        if (dosPrefix.ends_with('\\')) dosPrefix.remove_suffix(1);
        table->push_back({std::string(unixPrefix), std::string(dosPrefix)});
    }
}

bool SUnixDos_UnixToDosPath(std::string_view unixPath, std::string& dosPath) {
    if (!loaded) SUnixDos_Init();
    const bool empty = unixPath.empty();
    std::string local(unixPath);
    StringOp_LStrip(local);
    dosPath.clear();
    if (empty) return true;

    const std::string remote =
        local.starts_with(network)
            ? local
            : DirAcces_IncludePath(std::string(network) + DirAcces_GetMachineName(), local);
    for (const Entry& entry : *table) {
        const std::string& path = entry.unixPrefix.starts_with(network) ? remote : local;
        dosPath = Moved(path, entry.unixPrefix, '/', entry.dosPrefix, '\\');
        if (!dosPath.empty()) return true;
    }
    return false;
}

bool SUnixDos_DosToUnixPath(std::string_view dosPath, std::string& unixPath) {
    std::string found;
    for (const Entry& entry : *table) {
        found = Moved(dosPath, entry.dosPrefix, '\\', entry.unixPrefix, '/');
        if (!found.empty()) break;
    }
    unixPath = std::move(found);
    return !unixPath.empty();
}
