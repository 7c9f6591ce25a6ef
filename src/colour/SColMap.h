// Colour-table dictionaries: the colours of an order, and what becomes of the colours of incoming pages.
// Their files (".colorTableDict") are PostScript dictionaries.
//
// Nothing is raised: operations that can fail clear SColMap_error and leave their failure there.
#pragma once

#include "base/Text.h"
#include "colour/SColSepa.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

enum class SColMapError : std::uint8_t {
    None = 0,
    NotOpened = 2,
    NotCreated = 3,
    Unresolved = 4, // a value of the map names no order colour
    Unknown = 5,    // the kind of an order colour, or a name that the map lacks
    Syntax = 6,
    NoOrderColors = 7,
    Index = 8,
    Opacity = 9,
    Version = 10,
    UnknownKey = 11
};
extern SColMapError SColMap_error;

// A page's colour is assigned to an order colour, by its number from 0, or to one of these.
inline constexpr std::int32_t SColMap_unassigned = -1;
inline constexpr std::int32_t SColMap_none = -2; // it is left out
inline constexpr std::int32_t SColMap_toCmyk = -3;
inline constexpr std::int32_t SColMap_leaveMeUnchanged = -4;

enum class SColMapDefault : std::uint8_t { None = 0, ToCmyk = 1, All = 2, LeaveMeUnchanged = 3 };

struct SColMapOrderColor {
    Text<80> name;
    SColSepaKind kind = SColSepaKind::Unknown;
    bool cmykDefined = false;
    std::array<double, 4> cmyk{}; // per cent, like the next
    double opacity = 0;
};

struct SColMapEntry {
    Text<80> name;
    SColSepaKind category = SColSepaKind::Spot; // a process colour, or this
    std::int32_t value = SColMap_unassigned;
    bool operator==(const SColMapEntry&) const = default;
};

inline constexpr std::size_t SColMap_mostOrderColors = 16;

struct SColMap {
    std::string fileName;                                   // last loaded or saved
    SColMapDefault defaultSpotColor = SColMapDefault::None; // for those without an entry
    std::vector<SColMapOrderColor> orderColors;
    std::vector<SColMapEntry> map;
    std::size_t cursor = 0;
};
bool SColMap_Equal(const SColMap& a, const SColMap& b);

void SColMap_Load(std::string_view path, SColMap& dictionary); // keeps what stands in front of an error
std::optional<SColMap> SColMap_CreateAndLoad(std::string_view path);
void SColMap_Save(SColMap& dictionary, std::string_view path); // a failure leaves the old file

// ---- Order colours ------------------------------------------------------------------------------------

void SColMap_EnterOrderColors(std::size_t count, const SColSepaTable& table, SColMap& dictionary);
void SColMap_EnterOrderColorChannel(std::size_t index, const SColSepaChannel& channel, SColMap& dictionary);
std::size_t SColMap_OrderChannels(const SColMap& dictionary);
void SColMap_GetOrderColorChannel(const SColMap& dictionary, std::size_t index, SColSepaChannel& channel);
std::int32_t SColMap_OrderColorIndex(const SColMap& dictionary, std::string_view name); // or -1

// ---- The map ------------------------------------------------------------------------------------------

void SColMap_EnterMapping(std::string_view name, SColSepaKind category, std::int32_t value,
                          SColMap& dictionary);
std::int32_t SColMap_ResolveColor(const SColMap& dictionary, std::string_view name);
bool SColMap_HasUnresolvedColors(const SColMap& dictionary); // a value that is no order colour
bool SColMap_GetMappingColor(SColMap& dictionary, bool fromStart, SColMapEntry& entry);
void SColMap_GetAssignedOrderColor(const SColMap& dictionary, const SColMapEntry& entry,
                                   SColMapOrderColor& colour);

// ---- Names --------------------------------------------------------------------------------------------

bool SColMap_IsQuelorColorName(std::string_view name); // reserved: the next, or an order colour's place
bool SColMap_IsQuelorDefaultSpotColorName(std::string_view name);
std::int32_t SColMap_GetChanOfQuelorColorName(std::string_view name); // -1: it is no such place

// The treatments "None", "ToCmyk", "All" and "LeaveMeUnchanged", with or without a slash.
bool SColMap_IsDefaultColorValue(std::string_view name);
std::int32_t SColMap_GetDefaultColorIndex(std::string_view name); // as a value of the map
SColMapDefault SColMap_GetDefaultSpotColorIndex(std::string_view name);
std::string_view SColMap_GetDefaultColorValue(SColMapDefault treatment);

SColSepaKind SColMap_GetColorCategory(std::string_view name);
bool SColMap_IllegalColor(SColSepaKind kind);

// As PostScript strings hold them: parentheses, backslashes and what isn't ASCII become three octal digits
// behind a backslash. What is escaped already stays.
std::string SColMap_EscapeMeta(std::string_view name);
std::string SColMap_ReEscapeMeta(std::string_view escaped);
bool SColMap_IsOctal(std::string_view text);       // begins with an escape
std::string SColMap_FormatOct(char c);             // its escape
char SColMap_FormatAscii(std::string_view escape); // NUL when it stands for no character
