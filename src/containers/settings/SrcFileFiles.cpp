#include "base/files/BFileIO.h"
#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/numbers/RealText.h"
#include "base/process/Processe.h"
#include "base/process/Utility.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "containers/settings/SrcFile.h"
#include "containers/settings/SrcFileTable.h"

#include <cmath>
#include <optional>
#include <utility>

namespace {

constexpr std::string_view typeKeyChars = "BECIRSPFM"; // in the order of SrcFileTypeKey
constexpr std::string_view sharedFile = ".quelorrc", sharedSection = "[global]";
constexpr std::size_t longestName = 127;
constexpr char endOfFile = 26;               // for whoever reads text files
constexpr std::uint32_t writeProtected = 10; // the number of that warning

struct State {
    std::string current{sharedFile}; // the name of the file that was loaded last
    std::string lastOpened;
};
constinit Lasting<State> state;
constinit std::optional<SrcFileLocation> atExit{};

std::string FileNameOf(std::string_view program) {
    return program.empty() ? std::string(sharedFile) : "." + std::string(program) + "rc";
}

std::string_view SectionOf(std::string_view program) {
    return program.empty() ? sharedSection : "";
}

// ---- Values and their texts ----------------------------------------------------------------------

struct Formatted {
    std::string operator()(bool value) const { return value ? "ON" : "OFF"; }
    std::string operator()(const std::string& text) const {
        std::string line = text;
        StringOp_ReplaceChar(line, '\n', ' ');
        StringOp_ReplaceChar(line, endOfFile, ' ');
        return line;
    }
    std::string operator()(double value) const {
        const double size = std::fabs(value);
        const std::int32_t decimals = size > 9999.999    ? 9
                                      : size > 999.9999  ? 10
                                      : size > 99.99999  ? 11
                                      : size > 9.999999  ? 12
                                      : size > 0.9999999 ? 13
                                                         : -1;
        return FormatReal(decimals < 0 ? 18 : 15, decimals, value, ExponentDigits::AtLeastTwo);
    }
    std::string operator()(auto value) const { return std::to_string(value); }
};

std::string Written(const SettingValue& value) {
    return std::visit(Formatted(), value);
}

template <class Value> std::optional<SettingValue> NumberIn(std::string_view text) {
    std::int64_t number = 0;
    if (!BConvert_StrToInt64(text, number) || !std::in_range<Value>(number)) return std::nullopt;
    return static_cast<Value>(number);
}

std::optional<SettingValue> ValueIn(std::string_view text, SrcFileTypeKey type) {
    switch (type) {
    case SrcFileTypeKey::Bool: {
        const std::string_view word = text.substr(std::min(text.find_first_not_of(' '), text.size()));
        if (word == "ON" || word == "TRUE") return true;
        if (word == "OFF" || word == "FALSE") return false;
        return std::nullopt;
    }
    case SrcFileTypeKey::Enum:
        return NumberIn<std::uint8_t>(text);
    case SrcFileTypeKey::Card:
        return NumberIn<std::uint32_t>(text);
    case SrcFileTypeKey::Int:
        return NumberIn<std::int32_t>(text);
    case SrcFileTypeKey::Real: {
        double value = 0;
        if (!BConvert_StrToReal(text, value)) return std::nullopt;
        return value;
    }
    default: {
        std::string value(text);
        StringOp_LStrip(value);
        return value;
    }
    }
}

// ---- Reading -------------------------------------------------------------------------------------

BFileIO OpenQuietly(const std::string& path) {
    ErrorLevel level;
    const BFileIO file = BFileIO_Open(path, FileAccessMode::Read);
    if (file) state->lastOpened = path;
    return file;
}

// An empty file counts as none: it is what a full disk may have left.
BFileIO OpenWaiting(const std::string& path, std::uint32_t limit) {
    constexpr std::uint32_t pause = 100; // ms
    BFileIO file = OpenQuietly(path);
    for (std::uint32_t waited = 0; !file && waited <= limit && DirAcces_Access(path, AccessMode::Exists);
         waited += pause) {
        Utility_Delay(pause);
        file = OpenQuietly(path);
    }
    if (!file) return file;
    ErrorLevel level;
    DirEntry status;
    DirAcces_FileStatF(FileIO_IntToFile(BFileIO_FileDesc(file)), status);
    if (DirAcces_dirError != dirNone || status.size64 == 0) BFileIO_Close(file);
    return file;
}

BFileIO OpenSettings(const std::string& path, std::uint32_t limit) {
    const BFileIO file = OpenWaiting(path, limit);
    return file ? file : OpenWaiting(path + ".backup", limit);
}

enum class Reading { Lenient, Strict, Merging };

// What the program has changed since the last load or save counts, otherwise what the file says. A file holds
// reals and texts less exactly than the program that wrote it.
void MergeValue(SrcFileVariable& setting, const SettingValue& value) {
    const SettingValue mine = setting.value();
    if (mine == setting.copy && Written(mine) != Written(value)) setting.take(value);
}

// Names that the table doesn't hold yet are kept for the programs they belong to.
void TakeValue(std::string_view name, SrcFileTypeKey type, SettingValue value, Reading reading) {
    SrcFileVariable* const setting = FindSetting(name);
    if (!setting) {
        if (reading != Reading::Merging || !WasUndefined(name))
            AddSetting(name, MakeOwned<SrcFileVariable>(type, value));
        return;
    }
    if (!setting->defined) {
        if (!SameType(setting->type, type)) setting->copy = value; // its own program has changed the type
        setting->type = type;
    }
    if (std::uint8_t* const ordinal = std::get_if<std::uint8_t>(&value);
        ordinal && *ordinal > setting->maximum) {
        if (reading == Reading::Merging) return;
        *ordinal = 0;
    }
    if (reading == Reading::Merging) {
        MergeValue(*setting, value);
    } else {
        setting->take(value);
    }
}

// Comments, and what can't be read, are passed over; in a strictly read file the latter is an error.
void ReadSetting(std::string_view line, bool ended, std::string_view section, Reading reading) {
    const std::size_t letter = line.empty() ? npos : typeKeyChars.find(line[0]);
    if (letter == npos) return;
    const auto type = static_cast<SrcFileTypeKey>(letter);
    const std::size_t equals = line.find('=');
    const std::string name =
        std::string(section).append(equals == npos || equals < 2 ? "" : line.substr(2, equals - 2));
    std::optional<SettingValue> value;
    if (name.size() > section.size() && name.size() <= longestName)
        value = ValueIn(line.substr(equals + 1), type);

    const SrcFileVariable* const known = FindSetting(name);
    const bool fits = !known || !known->defined || SameType(known->type, type);
    if (value && fits) TakeValue(name, type, std::move(*value), reading);
    if (reading != Reading::Strict) return;
    if (!fits) {
        FailSetting(srcOtherType, name);
    } else if (!value || (!ended && type >= SrcFileTypeKey::String)) {
        FailSetting(srcUnreadable, line);
    }
}

// FALSE when the file could not be read to its end.
bool ReadSettings(BFileIO file, std::string_view section, Reading reading) {
    std::string line;
    while (SrcFile_error == srcNone) {
        ErrorLevel level;
        const bool ended = BOutIn_ReadString(file, line);
        const bool failed = BFileIO_ioError > ioEndOfFile;
        level.Catch();
        if (failed) return false;
        ReadSetting(line, ended, section, reading);
        if (!ended) break;
    }
    return true;
}

void ReadAndClose(BFileIO file, std::string_view program, Reading reading) {
    const bool whole = ReadSettings(file, SectionOf(program), reading);
    if (!whole && reading == Reading::Strict) FailSetting(srcUnreadable, program);
    ErrorLevel level;
    BFileIO_Close(file);
}

// ---- Writing -------------------------------------------------------------------------------------

bool Merge(const std::string& path, std::string_view section) {
    BFileIO file = OpenQuietly(path);
    if (!file) // one that is there but can't be read is not replaced, nor a link to what is out of reach
        return BFileIO_ioError == ioNotFound && DirAcces_ReadLink(path) == path;
    const bool done = ReadSettings(file, section, Reading::Merging);
    ErrorLevel level;
    BFileIO_Close(file);
    return done;
}

template <class Use> void ForEachIn(std::string_view section, Use use) {
    const Owned<StrHashIterator> iterator = StrHash_CreateIterator(&SettingsTable());
    std::string name;
    void* setting = nullptr;
    for (bool first = true; StrHash_Iterate(iterator, first, name, setting); first = false) {
        const std::size_t end = name.starts_with('[') ? name.find(']') : npos;
        if (name.substr(0, end == npos ? 0 : end + 1) == section)
            use(std::string_view(name).substr(section.size()), *static_cast<SrcFileVariable*>(setting));
    }
}

std::string SettingsText(std::string_view section) {
    std::string text;
    ForEachIn(section, [&](std::string_view name, const SrcFileVariable& setting) {
        text += typeKeyChars[static_cast<std::size_t>(setting.type)];
        text.append(" ").append(name).append("= ");
        text.append(Written(setting.value())).append("\n");
    });
    return text;
}

// Until it lies on the disk.
bool WriteFile(const std::string& path, std::string_view text) {
    ErrorLevel level;
    BFileIO file = BFileIO_Create(path, FileAccessMode::Write);
    if (!file) return false;
    BFileIO_Write(file, text.data(), text.size());
    bool done = BFileIO_ioError == ioNone;
    BFileIO_Sync(file);
    done = done && BFileIO_ioError == ioNone;
    BFileIO_Close(file);
    return done && BFileIO_ioError == ioNone;
}

void SaveToFile(std::string_view fileName, SrcFileLocation location, std::string_view section) {
    SrcFile_error = srcNone;
    const std::string path = SrcFile_BuildRCNameFullPath(fileName, location);
    if (DirAcces_Access(path, AccessMode::Exists) && !DirAcces_Access(path, AccessMode::Write)) {
        std::string pattern;
        Messages_GetMsg("SrcFile", writeProtected, pattern);
        WarnOfSettings(SPrintf_Format(pattern, path));
    }
    if (!Merge(path, section)) return FailSetting(srcRefused, path); // or others would lose their settings
    std::string file; // behind a link, what it leads to is replaced
    DirAcces_RealPath(path, file);
    const std::string temporary =
        file + SPrintf_Format(".%s-%d.tmp", DirAcces_GetMachineName(), Processe_GetPID());
    if (!WriteFile(temporary, SettingsText(section))) {
        DirAcces_RemoveFile(temporary);
        return FailSetting(srcRefused, temporary);
    }
    ErrorLevel level;
    DirAcces_ChMod(temporary, 0666);
    DirAcces_AtomicRename(temporary, file);
    const bool moved = DirAcces_dirError == dirNone;
    level.Catch();
    if (!moved) {
        DirAcces_RemoveFile(temporary);
        return FailSetting(srcRefused, path);
    }
    ForEachIn(section, [](std::string_view, SrcFileVariable& setting) { setting.copy = setting.value(); });
    DirAcces_CopyFile(path, path + ".backup");
}

void SaveAtExit() {
    ErrorLevel level; // there is nobody left to handle it, but the user should know
    SrcFile_Save(*atExit);
    level.CatchLogAndIgnore();
}

} // namespace

const std::string& LastSettingsFile() {
    return state->lastOpened;
}

void SrcFile_Body() {
    static constinit bool done = false;
    if (done) return;
    done = true;
    DirAcces_Body();
    Messages_Body();
    SrcFile_Load("");
}

std::string SrcFile_BuildRCNameFullPath(std::string_view fileName, SrcFileLocation location) {
    if (location == SrcFileLocation::Customer)
        return DirAcces_IncludeSpecialPath(SpecialPath::Customer, fileName);
    return DirAcces_IncludePath(location == SrcFileLocation::Home ? DirAcces_EnvVar("HOME") : ".", fileName);
}

void SrcFile_Load(std::string_view name) {
    SrcFile_Body();
    SrcFile_error = srcNone;
    state->current = FileNameOf(name);
    for (const SrcFileLocation location :
         {SrcFileLocation::Current, SrcFileLocation::Home, SrcFileLocation::Customer}) {
        const std::uint32_t limit = location == SrcFileLocation::Current ? 500 : 1000;
        const BFileIO file = OpenSettings(SrcFile_BuildRCNameFullPath(state->current, location), limit);
        if (file) return ReadAndClose(file, name, Reading::Lenient);
    }
}

void SrcFile_LoadFromLocation(std::string_view name, SrcFileLocation location) {
    SrcFile_Body();
    SrcFile_error = srcNone;
    state->current = FileNameOf(name);
    const BFileIO file = OpenSettings(SrcFile_BuildRCNameFullPath(state->current, location), 1500);
    if (file) ReadAndClose(file, name, Reading::Lenient);
}

void SrcFile_LoadFromLocationAndName(std::string_view name, SrcFileLocation location) {
    SrcFile_Body();
    SrcFile_error = srcNone;
    const std::string path = SrcFile_BuildRCNameFullPath(FileNameOf(name), location);
    const BFileIO file = OpenSettings(path, 1500);
    if (!file) return FailSetting(srcNoFile, path);
    ReadAndClose(file, name, Reading::Strict);
}

void SrcFile_GetEntryFromLocation(std::string_view name, SrcFileLocation location, std::string_view key,
                                  TextOut value) {
    const std::string wanted = std::string(key) + "=";
    value.set("");
    ErrorLevel level;
    const BFileIO_Guard file(OpenQuietly(SrcFile_BuildRCNameFullPath(FileNameOf(name), location)));
    std::string line;
    for (bool more = bool(file); more;) {
        more = BOutIn_ReadString(file, line);
        std::string_view rest = line;
        StringOp_NextWord(rest);
        if (StringOp_NextWord(rest) != wanted) continue;
        value.set(rest.substr(std::min(rest.find_first_not_of(' '), rest.size())));
        return;
    }
}

void SrcFile_Save(SrcFileLocation location) {
    SrcFile_Body();
    SaveToFile(state->current, location, "");
}

void SrcFile_SaveGlobal(SrcFileLocation location) {
    SrcFile_Body();
    SaveToFile(sharedFile, location, sharedSection);
}

void SrcFile_SaveToLocation(std::string_view name, SrcFileLocation location) {
    SrcFile_Body();
    SaveToFile(FileNameOf(name), location, SectionOf(name));
}

void SrcFile_AutoSave(SrcFileLocation location) {
    if (!atExit) Processe_InstallTerminationProcedure(SaveAtExit);
    atExit = location;
}
