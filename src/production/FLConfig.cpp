#include "production/FLConfigFile.h"

#include "base/files/DirAcces.h"
#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/process/Argument.h"
#include "base/texts/SPrintf.h"
#include "containers/text/FollowedFile.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr std::string_view server = "TarvBoxServer"; // never writes the file
constexpr std::string_view movedArchives = "/opt/ruvenko/archives";

FLConfigFile Defaults() {
    FLConfigFile file;
    FLConfig_InitSettings(file.settings);
    return file;
}

struct State {
    FLConfigFile file = Defaults();
    FileStamp stamp;      // before it was parsed
    std::string error;    // of the last load
    bool guessed = false; // callers have defaults for what couldn't be read
};

constinit Lasting<State> state;

std::string ConfigPath() {
    return DirAcces_IncludeSpecialPath(SpecialPath::Customer, "reziz.cfg");
}

bool IsDirectory(std::string_view path) {
    const ErrorLevel level;
    DirEntry entry;
    DirAcces_FileStatN(path, entry);
    return DirAcces_dirError == dirNone && entry.isDirectory;
}

// What stands in front of an error counts.
void Parse(FileIO opened, FLConfigFile& file, std::string& error) {
    const auto list = [&](SDataIOFields& io) { FLConfig_Fields(io, file); };
    SDataIO_StartParse(opened);
    SDataIO_ParseFields([&](SIdPoolId field) { SDataIO_ReadField(field, list); });
    SDataIO_FinishParseEnhanced(true, true, error);
}

void AdaptToVersion(FLConfigFile& file) {
    FLConfigSettings& settings = file.settings;
    if (settings.importMode != FLImportMode::Taverlind) return;
    if (file.version <= 61) settings.forceRemoveAfterExport = true;
    if (file.version <= 59) settings.printingSideMirroring = FLPrintingSideMirroring::TaverlindVerpackung;
}

// They follow the installation to its new place.
bool MoveArchives(FLConfigSettings& settings) {
    std::string directory;
    if (settings.archiveDir != movedArchives || !FLConfig_GetDistLocation(directory) ||
        !IsDirectory(directory))
        return false;
    settings.archiveDir.set(DirAcces_IncludePath(directory, "archives"));
    return true;
}

bool Save(const FLConfigSettings& settings) {
    if (!state->error.empty()) return false;
    FLConfigFile file = state->file;
    file.version = FLConfig_version;
    file.settings = settings;
    const ErrorLevel level;
    if (!SDataIO_SaveFields(ConfigPath(), 4, [&](SDataIOFields& io) { FLConfig_Fields(io, file); }))
        return false;
    state->stamp = {};
    return true;
}

void Load() {
    if (SDataIO_IsParsing()) return; // there is one lexer
    const std::string path = ConfigPath();
    const FileStamp stamp = FileStamp::Of(path);
    if (stamp.exists() && stamp == state->stamp) return;

    const ErrorLevel level;
    FLConfigFile file = Defaults();
    std::string error;
    const FileIO opened = FileIO_Open(path, FileAccessMode::Read);
    if (opened) {
        Parse(opened, file, error);
        if (!error.empty()) OutIn_WriteStringLn(FileIO_stderr, "Parse error: " + path + "\n  " + error);
    } else if (stamp.exists() || FileIO_ioError != ioNotFound) {
        Messages_GetMsg("FileIO", FileIO_ioError, error);
        if (error != state->error) OutIn_WriteStringLn(FileIO_stderr, "Cannot open: " + path); // told once
    }
    AdaptToVersion(file);
    const bool outdated = MoveArchives(file.settings) || file.version < FLConfig_version;
    // One that couldn't be opened is tried again.
    *state = {file, opened ? stamp : FileStamp{}, error, state->guessed};
    if (outdated && Argument_GetBinaryName() != server) Save(file.settings);
}

} // namespace

void FLConfig_InitSettings(FLConfigSettings& settings) {
    settings = {};
    settings.anilox = DirAcces_CheckFlag("ENABLE_ANILOX");
    settings.blueBox = DirAcces_CheckFlag("ENABLESEPCOLOR");
    settings.areaOptimize = !DirAcces_CheckFlag("NOAREAOPTIMIZE");
    settings.repeatOptimize = !DirAcces_CheckFlag("NOREPEATOPTIMIZE");
    auto& randomize = settings.randomizeHelixCompensation;
    DirAcces_CheckRealFlag("ANILOX_KBA_RANDOMIZE_WIDTH", randomize.circumferencePart,
                           randomize.circumferencePart);
    DirAcces_CheckIntFlag("ANILOX_KBA_STRIP_WIDTH", randomize.stripWidth, randomize.stripWidth);

    std::string directory;
    if (!FLConfig_GetDistLocation(directory)) directory = "/opt/quelor";
    settings.archiveDir.set(IsDirectory(directory) ? DirAcces_IncludePath(directory, "archives")
                                                   : "/archives");
}

void FLConfig_LoadSettings(FLConfigSettings& settings) {
    Load();
    settings = state->file.settings;
    state->guessed = !state->error.empty();
}

bool FLConfig_GetLoadError(TextOut text) {
    text.set("");
    if (state->error.empty()) return false;
    std::string message;
    Messages_GetMsg("FLConfig", 1, message);
    text.set(SPrintf_Format(message, ConfigPath(), state->error));
    return true;
}

bool FLConfig_SaveSettings(const FLConfigSettings& settings) {
    if (state->guessed) return false; // also when the file was repaired meanwhile
    Load();
    return Save(settings);
}

FLImportMode FLConfig_ImportMode() {
    if (!state->stamp.exists()) Load();
    return state->file.settings.importMode;
}

bool FLConfig_UseProjectNumber() {
    if (!state->stamp.exists()) Load();
    return state->file.settings.misExport.mode == FLMISExportMode::GodX;
}

bool FLConfig_GetDistLocation(std::string& directory) {
    std::string name;
    DirAcces_ExcludePath(DirAcces_GetSpecialPath(SpecialPath::Installation), directory, name);
    return !directory.empty();
}

bool FLConfig_GetBeamShift(std::size_t beams, std::span<double> shifts) {
    Load();
    std::fill(shifts.begin(), shifts.end(), 0.0);
    if (beams < 1 || beams > FLConfig_maxBeams || shifts.size() < beams) return false;
    const auto& stored = state->file.beamShifts[beams - 1].shifts;
    std::copy_n(stored.begin(), std::min(stored.size(), shifts.size()), shifts.begin());
    return std::any_of(shifts.begin(), shifts.end(), [](double shift) { return std::abs(shift) > 1e-7; });
}

bool FLConfig_GetBeamShiftStr(std::size_t beams, TextOut text) {
    FLBeamShift shift;
    text.set("");
    if (!FLConfig_GetBeamShift(beams, shift.shifts)) return false;
    FLConfig_BeamShiftToString(shift, beams, text);
    return true;
}

bool FLConfig_SetBeamShift(std::size_t beams, std::span<const double> shifts, double focusOffset) {
    if (beams < 1 || beams > FLConfig_maxBeams) return false;
    Load();
    FLBeamShift shift;
    std::copy_n(shifts.begin(), std::min(beams, shifts.size()), shift.shifts.begin());
    shift.focusOffset = focusOffset;
    FLBeamShift& stored = state->file.beamShifts[beams - 1];
    std::swap(stored, shift);
    if (Save(state->file.settings)) return true;
    std::swap(stored, shift);
    return false;
}

void FLConfig_GetOrderTableDef(FLOrderTableDef& table) {
    Load();
    table = state->file.orderTable;
}
