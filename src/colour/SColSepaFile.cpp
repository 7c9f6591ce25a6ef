// The separation file: "#QKS " and a version, then a line for each channel, at least 16 of them.
//
//        0.0  20.0  90.0  10.0 0.830 0.690 0.220L72.000 4.000 61.000O 0.500,Gold
//
// CMYK, RGB, Lab and opacity are each optional. The mark before the name tells the kind.
#include "colour/SColSepa.h"

#include "base/Owned.h"
#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/files/FileReplacement.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/numbers/RealText.h"
#include "base/texts/StringOp.h"
#include "containers/text/FollowedFile.h"
#include "image/overviews/SIsuffix.h"

#include <algorithm>
#include <fcntl.h>
#include <span>

constinit std::uint8_t SColSepa_error = sepNone;

namespace {

using enum SColSepaKind;

constexpr std::string_view magic = "#QKS ";
constexpr std::size_t fewestLines = 16;
constexpr std::int32_t longVersion = 4; // the only one with more lines

// The table that was read or written last.
struct Cache {
    std::string path;
    FileStamp stamp;
    std::size_t lines = 0;
    SColSepaTable table;
};

struct State {
    bool trimNames = DirAcces_CheckFlag("COLOR_NAMES_REMOVE_LEADING_WHITESPACE");
    Cache cache;
};

constinit Lasting<State> state;

void Fail(SColSepaError code, std::string_view path = {}) {
    SColSepa_error = code;
    if (!path.empty()) Messages_SupplyAdditionalInfo(path);
    Messages_Error("SColSepa", code);
}

std::size_t LinesFor(std::int32_t count) {
    return static_cast<std::size_t>(std::clamp<std::int32_t>(count, fewestLines, SColSepaTable{}.size()));
}

// ---- Reading ---------------------------------------------------------------------------------------

char ReadChar(BFileIO file) {
    char c = '\0'; // stays at the end of the file
    BFileIO_ReadChar(file, c);
    return c;
}

std::size_t ReadReals(BFileIO file, std::span<double> values) {
    std::size_t count = 0;
    while (count < values.size() && BOutIn_ReadReal(file, values[count])) ++count;
    return count;
}

bool ReadChannel(BFileIO file, SColSepaChannel& channel) {
    const std::size_t reals = ReadReals(file, channel.cmyk);
    channel.cmykDefined = reals == 4;
    if (reals == 3) {
        std::ranges::copy_n(channel.cmyk, 3, channel.rgb);
        std::ranges::fill(channel.cmyk, 0.0);
        channel.rgbDefined = true;
    }
    char mark = ReadChar(file);
    if (mark == ' ') {
        channel.rgbDefined = ReadReals(file, channel.rgb) == 3;
        mark = ReadChar(file);
    }
    if (mark == 'L') {
        channel.labDefined = ReadReals(file, channel.lab) == 3;
        mark = ReadChar(file);
    }
    if (mark == 'O') {
        BOutIn_ReadReal(file, channel.opacity);
        mark = ReadChar(file);
    }
    if (std::string_view("?:!,").find(mark) == npos) return false;

    std::string name;
    BOutIn_ReadString(file, name);
    if (state->trimNames) name.erase(0, name.find_first_not_of(' '));
    channel.name.set(name);
    channel.kind = mark == '?' ? Unknown : mark == ':' ? White : mark == '!' ? Mask : SColSepa_KindOf(name);
    return true;
}

// A process colour that the table has already is printed as a spot colour of that ink.
void MakeSpot(SColSepaChannel& channel) {
    SColSepaChannel spot{channel.name, Spot, true};
    if (channel.cmykDefined) {
        std::ranges::copy(channel.cmyk, spot.cmyk);
    } else {
        spot.cmyk[static_cast<std::size_t>(channel.kind)] = 100;
    }
    channel = spot;
}

SColSepaError ReadTable(BFileIO file, std::size_t lines, SColSepaTable& table) {
    for (const char expected : magic)
        if (ReadChar(file) != expected) return sepWrongHeader;
    std::int32_t version = 0;
    if (!BOutIn_ReadInt(file, version)) return sepWrongHeader;
    if (version > longVersion) return sepTooNew;
    BOutIn_ReadLn(file);

    bool met[4] = {};
    for (SColSepaChannel& place : std::span(table).first(version == longVersion ? lines : fewestLines)) {
        SColSepaChannel channel;
        if (!ReadChannel(file, channel)) return sepBadLine;
        if (channel.kind <= Black && std::exchange(met[static_cast<std::size_t>(channel.kind)], true))
            MakeSpot(channel);
        place = channel;
    }
    return sepNone;
}

// ---- Writing ---------------------------------------------------------------------------------------

std::string Real(std::int32_t width, std::int32_t digits, double value) {
    return FormatReal(width, digits, value, ExponentDigits::AtLeastTwo);
}

std::int32_t VersionOf(const SColSepaTable& table, std::size_t lines) {
    if (lines > fewestLines) return longVersion;
    std::int32_t version = 0;
    for (const SColSepaChannel& channel : table)
        version = std::max(version, channel.labDefined     ? 3
                                    : channel.opacity != 0 ? 2
                                    : channel.rgbDefined   ? 1
                                                           : 0);
    return version;
}

std::string LineOf(const SColSepaChannel& channel) {
    std::string line;
    if (channel.cmykDefined)
        for (const double value : channel.cmyk) line += Real(6, 1, value);
    if (channel.rgbDefined)
        for (const double value : channel.rgb) line += Real(6, 3, value);
    if (channel.labDefined)
        for (std::size_t i = 0; i < 3; ++i) line += (i == 0 ? 'L' : ' ') + Real(5, 3, channel.lab[i]);
    if (channel.opacity > 0) line += 'O' + Real(6, 3, channel.opacity);
    line += channel.kind == Mask ? '!' : channel.kind == Unknown ? '?' : channel.kind == White ? ':' : ',';
    line += channel.kind == Black ? "Black" : channel.name.view();
    std::ranges::replace(line, '\n', ' ');
    return line + '\n';
}

// The file would tell no more than the default, not even another word for an ink, by which cylinders refer to
// it, or what an unnamed spot colour looks like.
bool NeedsNoFile(const SColSepaTable& table, std::int32_t count) {
    const auto tellsMore = [](const SColSepaChannel& c) {
        if (c.kind == Spot) return c.cmykDefined || c.rgbDefined || c.labDefined || c.opacity > 0;
        SColSepaChannel standard;
        SColSepa_InitChannel(standard, c.kind);
        return c.kind < Black && c.name != standard.name && SColSepa_KindOf(c.name) == c.kind;
    };
    return SColSepa_IsDefault(table, count) &&
           std::none_of(table.begin(), table.begin() + std::clamp<std::int32_t>(count, 0, 128), tellsMore);
}

bool HasSeveralLinks(std::string_view path) {
    const ErrorLevel level;
    DirEntry entry;
    DirAcces_FileStatN(path, entry);
    return DirAcces_dirError == dirNone && entry.links > 1;
}

// No old byte is touched before there is room for all the new ones.
bool RewriteInPlace(std::string_view path, std::string_view text) {
    FileIO_Guard guard(FileIO_Open(path, FileAccessMode::ReadWrite));
    if (!guard || posix_fallocate(FileIO_FileToInt(guard), 0, std::ssize(text)) != 0) return false;
    FileIO_Write(guard, text.data(), text.size());
    if (FileIO_ioError != ioNone) return false;
    FileIO_Truncate(guard, static_cast<double>(text.size()));
    if (FileIO_ioError != ioNone) return false;
    FileIO file = guard.release();
    FileIO_Close(file);
    return FileIO_ioError == ioNone;
}

} // namespace

SColSepaKind SColSepa_KindOf(std::string_view name) {
    std::string word(name);
    StringOp_LowShift(word);
    if (word == "cyan") return Cyan;
    if (word == "magenta") return Magenta;
    if (word == "yellow" || word == "gelb") return Yellow;
    if (word == "black" || word == "key" || word == "noire" || word == "schwarz") return Black;
    return Spot;
}

std::string SColSepa_MakeQKSname(std::string_view name) {
    name = UpToNul(name);
    std::string suffix(SFilMisc_SuffixOf(name));
    if (suffix.size() >= 3 && StringOp_Upper(suffix[1]) == 'Q' && StringOp_Upper(suffix[2]) == 'K')
        return std::string(name);
    const std::string stem(name.substr(0, name.size() - suffix.size()));
    if (suffix == ".ldl") return stem + ".qks";
    if (!suffix.starts_with(".QH")) SIsuffix_OvwSuffix(suffix, false, suffix);
    suffix[2] = 'K';
    return stem + suffix;
}

void SColSepa_Load(std::string_view name, std::int32_t count, SColSepaTable& table) {
    SColSepa_error = sepNone;
    const std::string path = SColSepa_MakeQKSname(name);
    SColSepa_Default(count, table);
    const FileStamp stamp = FileStamp::Of(path);
    if (!stamp.exists()) return;
    const std::size_t lines = LinesFor(count);
    if (const Cache& cache = state->cache;
        cache.path == path && cache.stamp == stamp && lines <= cache.lines) {
        table = cache.table;
        return;
    }

    ErrorLevel level;
    SColSepaError error = sepNone;
    if (const BFileIO_Guard file(BFileIO_Open(path, FileAccessMode::Read)); file) {
        error = ReadTable(file, lines, table);
    } else if (BFileIO_ioError == ioNotFound && DirAcces_ReadLink(path) == path) {
        return;
    } else {
        error = sepNotOpened;
    }
    level.Catch();
    if (error != sepNone) return Fail(error, path);
    state->cache = {path, stamp, lines, table};
}

void SColSepa_Save(std::string_view name, std::int32_t count, const SColSepaTable& table) {
    if (!NeedsNoFile(table, count)) return SColSepa_SaveAlways(name, count, table);
    SColSepa_error = sepNone;
    DirAcces_RemoveFile(SColSepa_MakeQKSname(name));
}

void SColSepa_SaveAlways(std::string_view name, std::int32_t count, const SColSepaTable& table) {
    SColSepa_error = sepNone;
    const std::string path = SColSepa_MakeQKSname(name);
    const std::size_t lines = LinesFor(count);
    std::string text = std::string(magic) + std::to_string(VersionOf(table, lines)) + '\n';
    for (const SColSepaChannel& channel : std::span(table).first(lines)) text += LineOf(channel);

    const bool inPlace = HasSeveralLinks(path);
    ErrorLevel writing;
    const bool written = inPlace ? RewriteInPlace(path, text) : FileReplacement_Save(path, text);
    writing.End();
    if (!written) return Fail(sepNotCreated);

    const ErrorLevel level; // the file may be another user's
    DirAcces_ChMod(path, 0666);
    state->cache = {path, FileStamp::Of(path), lines, table};
}
