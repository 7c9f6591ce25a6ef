#include "colour/SColMap.h"

#include "base/Near.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"

#include <algorithm>

constinit SColMapError SColMap_error = SColMapError::None;

namespace {

using enum SColMapError;

constexpr std::string_view treatments[] = {"/None", "/ToCmyk", "/All", "/LeaveMeUnchanged"};
constexpr std::size_t escapeLength = 4;

// TRUE when it holds; else it is this error.
bool Require(bool condition, SColMapError error) {
    SColMap_error = condition ? None : error;
    return condition;
}

std::string_view WithoutSlash(std::string_view name) {
    name = UpToNul(name);
    return name.substr(name.starts_with('/') ? 1 : 0);
}

std::size_t TreatmentOf(std::string_view name) {
    return static_cast<std::size_t>(std::ranges::find(treatments, WithoutSlash(name), WithoutSlash) -
                                    treatments);
}

bool IsOrderColor(const SColMap& dictionary, std::int32_t value) {
    return value >= 0 && value < std::ssize(dictionary.orderColors);
}

SColMapOrderColor OrderColorOf(const SColSepaChannel& channel) {
    SColMapOrderColor colour{
        .kind = channel.kind, .cmykDefined = channel.cmykDefined, .opacity = channel.opacity};
    if (channel.kind <= SColSepaKind::Spot) colour.name.set(channel.name);
    std::ranges::copy(channel.cmyk, colour.cmyk.begin());
    return colour;
}

} // namespace

bool SColMap_Equal(const SColMap& a, const SColMap& b) {
    const auto same = [](const SColMapOrderColor& x, const SColMapOrderColor& y) {
        using C = SColMapOrderColor;
        const auto near = [](double u, double v) { return Near(u, v, 1e-5); };
        return Agree(x, y, 1e-5, &C::kind, &C::cmykDefined, &C::opacity, &C::name) &&
               (!x.cmykDefined || std::ranges::equal(x.cmyk, y.cmyk, near));
    };
    return a.defaultSpotColor == b.defaultSpotColor &&
           std::ranges::equal(a.orderColors, b.orderColors, same) && a.map == b.map;
}

void SColMap_EnterOrderColors(std::size_t count, const SColSepaTable& table, SColMap& dictionary) {
    if (!Require(count <= SColMap_mostOrderColors, Index)) return;
    dictionary.orderColors.clear();
    for (std::size_t i = 0; i < count && SColMap_error == None; ++i)
        SColMap_EnterOrderColorChannel(i, table[i], dictionary);
}

void SColMap_EnterOrderColorChannel(std::size_t index, const SColSepaChannel& channel, SColMap& dictionary) {
    std::vector<SColMapOrderColor>& colours = dictionary.orderColors;
    if (!Require(index < SColMap_mostOrderColors && index <= colours.size() + 1, Index) ||
        !Require(!SColMap_IllegalColor(channel.kind), Unknown))
        return;
    if (index >= colours.size()) colours.resize(index + 1);
    colours[index] = OrderColorOf(channel);
}

std::size_t SColMap_OrderChannels(const SColMap& dictionary) {
    Require(!dictionary.orderColors.empty(), NoOrderColors);
    return dictionary.orderColors.size();
}

void SColMap_GetOrderColorChannel(const SColMap& dictionary, std::size_t index, SColSepaChannel& channel) {
    if (!Require(index < dictionary.orderColors.size(), Index)) return;
    const SColMapOrderColor& colour = dictionary.orderColors[index];
    channel = {.kind = colour.kind, .cmykDefined = colour.cmykDefined, .rgb = {}};
    channel.name.set(colour.name);
    std::ranges::copy(colour.cmyk, channel.cmyk);
}

std::int32_t SColMap_OrderColorIndex(const SColMap& dictionary, std::string_view name) {
    const std::size_t count = SColMap_OrderChannels(dictionary);
    for (std::size_t i = 0; i < count; ++i)
        if (dictionary.orderColors[i].name == UpToNul(name).substr(0, Text<80>::capacity))
            return static_cast<std::int32_t>(i);
    return SColMap_unassigned;
}

void SColMap_EnterMapping(std::string_view name, SColSepaKind category, std::int32_t value,
                          SColMap& dictionary) {
    SColMap_error = None;
    SColMapEntry entry{.category = category, .value = value};
    entry.name.set(category < SColSepaKind::Spot ? WithoutSlash(name) : name);
    const auto old = std::ranges::find(dictionary.map, entry.name, &SColMapEntry::name);
    (old == dictionary.map.end() ? dictionary.map.emplace_back() : *old) = entry;
}

std::int32_t SColMap_ResolveColor(const SColMap& dictionary, std::string_view name) {
    if (SColMap_OrderChannels(dictionary) == 0) return SColMap_unassigned;
    Text<80> key;
    key.set(name);
    const auto entry = std::ranges::find(dictionary.map, key, &SColMapEntry::name);
    return Require(entry != dictionary.map.end(), Unknown) ? entry->value : SColMap_unassigned;
}

bool SColMap_HasUnresolvedColors(const SColMap& dictionary) {
    const auto resolved = [&](const SColMapEntry& entry) { return IsOrderColor(dictionary, entry.value); };
    return !Require(std::ranges::all_of(dictionary.map, resolved), Unresolved);
}

bool SColMap_GetMappingColor(SColMap& dictionary, bool fromStart, SColMapEntry& entry) {
    if (fromStart) dictionary.cursor = 0;
    if (dictionary.cursor >= dictionary.map.size()) return false;
    entry = dictionary.map[dictionary.cursor++];
    return true;
}

void SColMap_GetAssignedOrderColor(const SColMap& dictionary, const SColMapEntry& entry,
                                   SColMapOrderColor& colour) {
    const auto index = static_cast<std::size_t>(entry.value);
    if (Require(index < SColMap_mostOrderColors, Unresolved))
        colour = IsOrderColor(dictionary, entry.value) ? dictionary.orderColors[index] : SColMapOrderColor{};
}

bool SColMap_IsQuelorColorName(std::string_view name) {
    return StringOp_Stripped(name).starts_with("QuelorOrderColor") ||
           SColMap_IsQuelorDefaultSpotColorName(name);
}

bool SColMap_IsQuelorDefaultSpotColorName(std::string_view name) {
    return StringOp_Stripped(name).starts_with("QuelorDefaultSpotColor");
}

std::int32_t SColMap_GetChanOfQuelorColorName(std::string_view name) {
    std::int32_t number = -1;
    if (!SColMap_IsQuelorColorName(name) || SColMap_IsQuelorDefaultSpotColorName(name)) return number;
    std::string_view digits = UpToNul(name);
    digits.remove_prefix(digits.size() - 2);
    BConvert_StrToInt(digits, number);
    return number;
}

bool SColMap_IsDefaultColorValue(std::string_view name) {
    return TreatmentOf(name) < std::size(treatments);
}

std::int32_t SColMap_GetDefaultColorIndex(std::string_view name) {
    constexpr std::int32_t values[] = {SColMap_none, SColMap_toCmyk, SColMap_none, SColMap_leaveMeUnchanged,
                                       SColMap_unassigned};
    return values[TreatmentOf(name)];
}

SColMapDefault SColMap_GetDefaultSpotColorIndex(std::string_view name) {
    return SColMap_IsDefaultColorValue(name) ? static_cast<SColMapDefault>(TreatmentOf(name))
                                             : SColMapDefault::None;
}

std::string_view SColMap_GetDefaultColorValue(SColMapDefault treatment) {
    const auto index = static_cast<std::size_t>(treatment);
    return treatments[index < std::size(treatments) ? index : 0];
}

SColSepaKind SColMap_GetColorCategory(std::string_view name) {
    constexpr std::string_view process[] = {"Cyan", "Magenta", "Yellow", "Black"};
    return static_cast<SColSepaKind>(std::ranges::find(process, WithoutSlash(name)) - process);
}

bool SColMap_IllegalColor(SColSepaKind kind) {
    return kind == SColSepaKind::Unknown;
}

std::string SColMap_EscapeMeta(std::string_view name) {
    std::string escaped;
    for (name = UpToNul(name); !name.empty(); name.remove_prefix(1)) {
        const char c = name[0];
        const bool special =
            c < 32 || c > 127 || c == '(' || c == ')' || (c == '\\' && !SColMap_IsOctal(name));
        escaped += special ? SColMap_FormatOct(c) : std::string(1, c);
    }
    return escaped;
}

std::string SColMap_ReEscapeMeta(std::string_view escaped) {
    std::string name;
    for (escaped = UpToNul(escaped); !escaped.empty();) {
        const bool octal = SColMap_IsOctal(escaped);
        if (const char c = octal ? SColMap_FormatAscii(escaped) : escaped[0]) name += c;
        escaped.remove_prefix(octal ? escapeLength : 1);
    }
    return name;
}

bool SColMap_IsOctal(std::string_view text) {
    return text.size() >= escapeLength && text[0] == '\\' &&
           text.find_first_not_of("01234567", 1) >= escapeLength;
}

std::string SColMap_FormatOct(char c) {
    const auto digit = [c](int shift) { return static_cast<char>('0' + (c >> shift & 7)); };
    return {'\\', digit(6), digit(3), digit(0)};
}

char SColMap_FormatAscii(std::string_view escape) {
    if (!SColMap_IsOctal(escape) || escape[1] > '3') return '\0';
    return static_cast<char>((escape[1] - '0') << 6 | (escape[2] - '0') << 3 | (escape[3] - '0'));
}
