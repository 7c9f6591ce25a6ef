// The part of SImgSpCo that reads and writes its files:
//
//     BEGIN Color
//         NAME                ="Gold \050matt\051"
//         CATEGORY            =4
//         ASSIGN              =-3
//     END Color

#include "colour/SImgSpCo.h"

#include "base/FunctionRef.h"
#include "base/Near.h"
#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/files/FileReplacement.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"

#include <algorithm>

namespace {

constexpr std::string_view checks[] = {"off", "empty", "nonempty", "unknown"};
constexpr std::string_view cmykKeys[] = {"C_APPROX", "M_APPROX", "Y_APPROX", "K_APPROX"};
constexpr std::string_view rgbKeys[] = {"R_APPROX", "G_APPROX", "B_APPROX"};

// ---- Writing ------------------------------------------------------------------------------------------

std::string Line(std::string_view key, std::string_view value) {
    const std::string_view quote = value.find_first_of(" \t") == npos ? "" : "\"";
    return SPrintf_Format("    %-20s=%s%s%s\n", key, quote, value, quote);
}

std::string Line(std::string_view key, double value) {
    const bool whole = std::abs(value) < 1e15 && Near(value, std::trunc(value), 1e-7);
    return Line(key,
                whole ? std::to_string(static_cast<std::int64_t>(value)) : SPrintf_Format("%1.3f", value));
}

std::string StatusBlock(const SImgSpCoList& orderColors) {
    std::string text = "BEGIN ExportColorStatus\n";
    std::int32_t number = 0;
    for (const SImgSpCoEntry& colour : orderColors) {
        const std::string digits = SPrintf_Format("%02d", ++number);
        text += Line("NAME" + digits, colour.name) +
                Line("CATEGORY" + digits, static_cast<double>(colour.channel.kind)) +
                Line("COLORCHECK" + digits, checks[static_cast<std::size_t>(colour.check)]) +
                Line("OPACITY" + digits, colour.channel.opacity);
    }
    return text + "END ExportColorStatus\n";
}

std::string ColorBlocks(const SImgSpCoList& mapping) {
    std::string text;
    for (const SImgSpCoEntry& entry : mapping) {
        if (!SImgSpCo_ValidColorName(entry.name)) continue;
        const SColSepaChannel& channel = entry.channel;
        text +=
            "BEGIN Color\n" + Line("NAME", entry.name) + Line("CATEGORY", static_cast<double>(channel.kind));
        if (channel.kind >= SColSepaKind::Spot) {
            for (std::size_t i = 0; channel.cmykDefined && i < 4; ++i)
                text += Line(cmykKeys[i], channel.cmyk[i]);
            for (std::size_t i = 0; channel.rgbDefined && i < 3; ++i)
                text += Line(rgbKeys[i], channel.rgb[i]);
            text += Line("OPACITY", channel.opacity);
        }
        text += Line("ASSIGN", entry.assignment) + "END Color\n";
    }
    return text;
}

// ---- Reading ------------------------------------------------------------------------------------------

// The next one that is no comment.
bool NextLine(BFileIO file, std::string& line) {
    while (BOutIn_NextLine(file, line)) {
        StringOp_LRStrip(line); // the file has made blanks of the tabs
        if (!line.empty() && line[0] != '#') return true;
    }
    return false;
}

// FALSE when the file ends before the block.
bool ReadBlock(BFileIO file, std::string_view end,
               FunctionRef<void(std::string_view key, std::string_view value)> take) {
    for (std::string text; NextLine(file, text);) {
        const std::string_view line = text;
        const std::size_t equals = line.find('=');
        if (line.substr(0, equals).find(end) != npos) return true;
        if (equals == npos) continue;
        std::string_view value = StringOp_Stripped(line.substr(equals + 1));
        if (value.starts_with('"')) value = value.substr(1, value.rfind('"') - 1); // it may hold some, too
        take(StringOp_Stripped(line.substr(0, equals)), value);
    }
    return false;
}

// A block without an assignment has that of the one before.
void ReadColor(BFileIO file, const SImgSpCoList& orderColors, SImgSpCoList& mapping,
               std::int32_t& assignment) {
    SColSepaChannel channel;
    const auto take = [&](std::string_view key, std::string_view value) {
        const auto part = [&](std::span<const std::string_view> keys, double* parts, bool& defined) {
            if (const auto found = std::ranges::find(keys, key); found != keys.end()) {
                BConvert_StrToReal(value, parts[found - keys.begin()]);
                defined = true;
            }
        };
        part(cmykKeys, channel.cmyk, channel.cmykDefined);
        part(rgbKeys, channel.rgb, channel.rgbDefined);
        if (key == "NAME") channel.name.set(value);
        if (key == "OPACITY") BConvert_StrToReal(value, channel.opacity);
        if (key == "ASSIGN") BConvert_StrToInt(value, assignment);
        if (std::uint32_t kind = 0; key == "CATEGORY" && BConvert_StrToCard(value, kind))
            channel.kind =
                static_cast<SColSepaKind>(std::min(kind, static_cast<std::uint32_t>(SColSepaKind::Unknown)));
    };
    if (!ReadBlock(file, "END Color", take) || !SImgSpCo_ValidColorName(channel.name)) return;
    SImgSpCo_Append(orderColors, mapping, channel, assignment);
    mapping.back().channel.name = mapping.back().displayName; // the file has it escaped
}

bool ReadStatus(BFileIO file, SImgSpCoList& orderColors) {
    return ReadBlock(file, "END ExportColorStatus", [&](std::string_view key, std::string_view value) {
        const auto colourOf = [&](std::string_view word) -> SImgSpCoEntry* {
            if (!key.starts_with(word)) return nullptr;
            std::string_view digits = key.substr(word.size());
            std::int32_t number = 0;
            return BConvert_StrToInt(digits, number) && number > 0
                       ? SImgSpCo_FindName(orderColors, number - 1)
                       : nullptr;
        };
        if (SImgSpCoEntry* colour = colourOf("OPACITY")) BConvert_StrToReal(value, colour->channel.opacity);
        if (SImgSpCoEntry* colour = colourOf("COLORCHECK")) {
            const auto known = std::ranges::find(checks, value);
            colour->check = static_cast<SImgSpCoCheck>(known == std::end(checks) ? 0 : known - checks);
        }
    });
}

} // namespace

SImgSpCoLoaded SImgSpCo_Load(std::string_view path, SImgSpCoList& orderColors, SImgSpCoList& mapping) {
    const ErrorLevel level;
    const BFileIO_Guard file(BFileIO_Open(path, FileAccessMode::Read));
    if (!file) return SImgSpCoLoaded::NotOpened;
    std::int32_t assignment = SColMap_unassigned;
    for (std::string line; NextLine(file, line);) {
        std::string_view rest = line;
        const std::string_view begin = StringOp_NextWord(rest), block = StringOp_NextWord(rest);
        if (begin != "BEGIN" || block.empty()) return SImgSpCoLoaded::Syntax;
        if (block == "Color") ReadColor(file, orderColors, mapping, assignment);
        if (block == "ExportColorStatus" && !ReadStatus(file, orderColors)) return SImgSpCoLoaded::Syntax;
    }
    return BFileIO_ioError > ioEndOfFile ? SImgSpCoLoaded::NotOpened : SImgSpCoLoaded::Done;
}

SImgSpCoSaved SImgSpCo_Save(std::string_view path, const SImgSpCoList& orderColors,
                            const SImgSpCoList& mapping) {
    if (mapping.empty()) return SImgSpCoSaved::NoMapping;
    const ErrorLevel level;
    const std::string text = StatusBlock(orderColors) + ColorBlocks(mapping);
    if (!FileReplacement_Save(path, text)) return SImgSpCoSaved::Failed;
    DirAcces_ChMod(path, 0666);
    return SImgSpCoSaved::Done;
}

bool SImgSpCo_ContainsChangedColors(const SImgSpCoList& orderColors, const SImgSpCoList& mapping,
                                    std::string_view path) {
    SImgSpCoList storedColors = orderColors, storedMapping;
    if (SImgSpCo_Load(path, storedColors, storedMapping) != SImgSpCoLoaded::Done) return false;
    const auto sameStatus = [](const SImgSpCoEntry& a, const SImgSpCoEntry& b) {
        return a.check == b.check && std::abs(a.channel.opacity - b.channel.opacity) <= 0.01;
    };
    const auto isStored = [&](const SImgSpCoEntry& entry) {
        const SImgSpCoEntry* stored = SImgSpCo_FindColor(storedMapping, entry.name);
        return entry.channel.kind < SColSepaKind::Spot || (stored && stored->assignment == entry.assignment);
    };
    return !std::ranges::equal(orderColors, storedColors, sameStatus) ||
           !std::ranges::all_of(mapping, isStored);
}

void SImgSpCo_DumpTable(std::string_view title, const SImgSpCoList& orderColors,
                        const SImgSpCoList& mapping) {
    if (!Debug_debug) return;
    Debug_WriteString(
        SPrintf_Format("--- Colormapping-Table ---\n%s\n--------------------------\n%s%s", title,
                       orderColors.empty() ? "*** orderColors ist NIL\n" : StatusBlock(orderColors),
                       mapping.empty() ? "*** map ist NIL\n" : ColorBlocks(mapping)));
}
