#include "base/files/SFilMisc.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "base/process/Utility.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"

#include <cerrno>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <unistd.h>

namespace {

constexpr std::size_t longestName = 254;
constexpr std::string_view unresolvedDirectory = "${TMP}";

char LowerAscii(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}

bool EndsWith(std::string_view name, std::string_view extension) {
    return name.size() >= extension.size() &&
           std::equal(extension.begin(), extension.end(), name.end() - extension.size(),
                      [](char a, char b) { return LowerAscii(a) == LowerAscii(b); });
}

std::string LastComponent(std::string_view path) {
    std::string directory, name;
    DirAcces_ExcludePath(path, directory, name);
    return name;
}

std::string TemporaryName() {
    static constinit std::uint32_t count = 0;
    // The process is asked each time: a child would reuse the names of its parent.
    return SPrintf_Format("T%06d-%05d-", Processe_GetPID(), count++) +
           DirAcces_GetMachineName().substr(0, 16);
}

// Takes off digits; were there as many as that?
bool TakeDigits(std::string_view& text, std::size_t least) {
    const std::size_t count = std::min(text.find_first_not_of("0123456789"), text.size());
    text.remove_prefix(count);
    return count >= least;
}

bool Take(std::string_view& text, char c) {
    if (!text.starts_with(c)) return false;
    text.remove_prefix(1);
    return true;
}

} // namespace

std::string_view SFilMisc_SuffixOf(std::string_view name) {
    name = UpToNul(name);
    const std::size_t place = name.find_last_of("./");
    return place == npos || place == 0 || name[place] == '/' ? std::string_view() : name.substr(place);
}

bool SFilMisc_HasSuffix(std::string_view name) {
    return !SFilMisc_SuffixOf(name).empty();
}

bool SFilMisc_HasRightSuffix(std::string_view name, std::string_view suffix) {
    return SFilMisc_SuffixOf(name) == suffix;
}

void SFilMisc_StripExtension(TextOut name, std::string_view extension) {
    const std::string_view text = name.view();
    if (EndsWith(text, extension)) name.set(text.substr(0, text.size() - extension.size()));
}

void SFilMisc_StripSuffix(TextOut name, std::string_view suffix) {
    SFilMisc_StripExtension(name, suffix);
}

void SFilMisc_StripAnySuffix(TextOut name) {
    const std::string_view text = name.view();
    name.set(text.substr(0, text.size() - SFilMisc_SuffixOf(text).size()));
}

void SFilMisc_RequireExtension(TextOut name, std::string_view extension) {
    const std::string ending(UpToNul(extension)); // may be part of the name
    std::string directory, component;
    DirAcces_ExcludePath(name.view(), directory, component);
    SFilMisc_StripExtension(component, ending);
    if (component.size() + ending.size() > longestName) {
        component.resize(longestName - std::min(ending.size(), longestName));
    }
    name.set(DirAcces_IncludePath(directory, component + ending));
}

void SFilMisc_RequireSuffix(TextOut name, std::string_view suffix) {
    SFilMisc_RequireExtension(name, suffix);
}

void SFilMisc_EscapeShMetaChars(TextOut text) {
    std::string escaped(text.view());
    StringOp_EscapeShellMetaChars(escaped);
    if (escaped.find('\n') != npos || !text.set(escaped)) text.set("");
}

void SFilMisc_UnescapeShMetaChars(TextOut text) {
    const std::string_view old = text.view();
    std::string result;
    for (std::size_t i = 0; i < old.size(); ++i) {
        if (old[i] == '\\' && i + 1 < old.size() && StringOp_IsShellMetaChar(old[i + 1])) ++i;
        result += old[i];
    }
    text.set(result);
}

void SFilMisc_ReplaceShMetaChars(TextOut text, std::string_view replacement) {
    std::string result;
    for (const char c : text.view()) {
        if (StringOp_IsShellMetaChar(c)) {
            result += replacement;
        } else {
            result += c;
        }
    }
    text.set(result);
}

std::string_view SFilMisc_GetArg(std::string_view& line) {
    line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
    const bool quoted = Take(line, '"');
    const std::string_view argument = line.substr(0, line.find(quoted ? '"' : ' '));
    line.remove_prefix(argument.size());
    if (quoted) Take(line, '"');
    return argument;
}

void SFilMisc_ChMod(std::string_view path, std::string_view octal) {
    std::uint32_t mode = 0;
    for (const char digit : octal) {
        if (digit < '0' || digit > '7') break;
        mode = (mode << 3 | static_cast<std::uint32_t>(digit - '0')) & 07777;
    }
    DirAcces_ChMod(path, mode);
}

bool SFilMisc_Newer(std::string_view a, std::string_view b) {
    return DirAcces_LastModified(a) > DirAcces_LastModified(b); // -1 for a file that can't be read
}

void SFilMisc_ExplainReading(std::string_view path) {
    const std::string file(path);
    std::error_code ignored;
    if (access(file.c_str(), R_OK) != 0) {
        Messages_SupplyAdditionalInfo(std::strerror(errno));
    } else if (std::filesystem::is_directory(file, ignored)) {
        Messages_SupplyAdditionalInfo(std::strerror(EISDIR));
    }
}

void SFilMisc_ExplainWriting(std::string_view path) {
    const bool there = DirAcces_Access(path, AccessMode::Exists);
    const std::string place(there ? path : path.substr(0, path.rfind('/') + 1));
    if (access(place.empty() ? "." : place.c_str(), there ? W_OK : W_OK | X_OK) != 0)
        Messages_SupplyAdditionalInfo(std::strerror(errno));
}

void SFilMisc_CreateTmpNameWD(std::string& name, std::string_view extension) {
    std::string made = TemporaryName();
    if (!extension.empty()) SFilMisc_RequireExtension(made, extension);
    name = std::move(made);
}

void SFilMisc_CreateTmpName(std::string& path, std::string_view extension) {
    SFilMisc_CreateTmpNameWD(path, extension);
    path = DirAcces_IncludeSpecialPath(SpecialPath::Temporary, path);
}

void SFilMisc_CreateUnresolvedTmpName(std::string& path, std::string_view extension) {
    SFilMisc_CreateTmpNameWD(path, extension);
    path = DirAcces_IncludePath(unresolvedDirectory, path);
}

bool SFilMisc_IsUnresolvedTmpDir(std::string_view path) {
    return path.starts_with(unresolvedDirectory);
}

void SFilMisc_CreateUniqueVarName(std::string& path, std::string_view extension) {
    const std::string time = SPrintf_Format("-%014d", Utility_CurrentTimeMicros() / 1000);
    path = DirAcces_IncludePath(DirAcces_IncludeSpecialPath(SpecialPath::Data, "tmp"),
                                TemporaryName() + time + std::string(extension));
}

bool SFilMisc_IsTmpName(std::string_view path) {
    const std::string component = LastComponent(path);
    std::string_view rest = component;
    return Take(rest, 'T') && TakeDigits(rest, 6) && Take(rest, '-') && TakeDigits(rest, 5) &&
           Take(rest, '-');
}

bool SFilMisc_IsOldTmpName(std::string_view path) {
    const std::string component = LastComponent(path);
    std::string_view rest = component;
    return Take(rest, 'T') && TakeDigits(rest, 6);
}

std::string SFilMisc_IncludeYoltlibPath(std::string_view name) {
    Take(name, '/');
    return DirAcces_IncludeSpecialPath(SpecialPath::Installation, name);
}

void SFilMisc_CreateDemonRunFile() {}
