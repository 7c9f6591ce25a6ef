// Separation tables: what each channel of a page or an image is, and the file beside it that tells.
//
// Failures are raised in section "SColSepa" and left in SColSepa_error.
#pragma once

#include "base/Text.h"
#include "image/ChannelSet.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

enum SColSepaError : std::uint8_t {
    sepNone = 0,
    sepNotCreated = 1, // or not written
    sepWrongHeader = 2,
    sepTooNew = 3,
    sepBadLine = 4,
    sepNotOpened = 5
};
extern std::uint8_t SColSepa_error; // of the last load or save

enum class SColSepaKind : std::uint8_t {
    Cyan = 0,
    Magenta = 1,
    Yellow = 2,
    Black = 3,
    Spot = 4,
    White = 5,
    Mask = 6,
    Unknown = 7
};

struct SColSepaChannel {
    Text<128> name;
    SColSepaKind kind = SColSepaKind::Unknown;
    bool cmykDefined = false;
    double cmyk[4] = {}; // per cent
    bool rgbDefined = false;
    double rgb[3] = {1, 1, 1};
    bool labDefined = false;
    double lab[3] = {};
    double opacity = 0; // 0: none
};

// The channels in use stand in front of the first unknown one.
using SColSepaTable = std::array<SColSepaChannel, 128>;

SColSepaKind SColSepa_KindOf(std::string_view name); // a process colour in any of its words, or Spot
void SColSepa_InitChannel(SColSepaChannel& channel, SColSepaKind kind);
void SColSepa_Default(std::int32_t count, SColSepaTable& table);

// Kinds count, and the names of spot colours; colour values don't.
bool SColSepa_ChannelsEqual(const SColSepaChannel& a, const SColSepaChannel& b);
bool SColSepa_Equal(const SColSepaTable& a, const SColSepaTable& b, std::int32_t count);
bool SColSepa_IsDefault(const SColSepaTable& table, std::int32_t count);

std::int32_t SColSepa_Defined(const SColSepaTable& table);                    // the number of channels in use
std::int32_t SColSepa_WhereIs(const SColSepaTable& table, SColSepaKind kind); // the first one, or -1
bool SColSepa_WhereAreCMY(const SColSepaTable& table, std::int32_t& c, std::int32_t& m, std::int32_t& y);

// The channels of the set: to the front of the target, or behind its channels in use. FALSE: not all fitted.
void SColSepa_Copy(const SColSepaTable& source, std::int32_t count, const ChannelSet& set,
                   SColSepaTable& target, std::int32_t& copied);
bool SColSepa_Add(SColSepaTable& target, const SColSepaTable& source, const ChannelSet& set);

// For each channel of b its source among a's channels in the set, or one of these two. A spot colour named
// "-" fits any other that has no source yet.
inline constexpr std::uint32_t SColSepa_whiteWithoutSource = 254;
inline constexpr std::uint32_t SColSepa_noSource = 255;
using SColSepaMap = std::array<std::uint32_t, 128>;
void SColSepa_Match(const SColSepaTable& a, const SColSepaTable& b, const ChannelSet& set, SColSepaMap& map,
                    ChannelSet& unmatched);

// ---- For a print simulation --------------------------------------------------------------------------

// A map for Smuxchan that puts the channels of the set into the order C, M, Y, K and spot colours, how many
// that are, and those colours in the simulation: by their RGB values, if that is wished and they have some.
struct SPSim;
void SColSepa_PrepareMuxAndPProc(const SColSepaTable& table, const ChannelSet& set, bool useRGB,
                                 SPSim* simulation, SColSepaMap& map, std::int32_t& count);
void SColSepa_SetSpecialColor(SPSim* simulation, std::int32_t slot, std::string_view name,
                              const double (&cmyk)[4],
                              double opacity); // all in per cent

// ---- The separation file. Names are those of the image or layout. ------------------------------------

std::string SColSepa_MakeQKSname(std::string_view name); // page.ldl has page.qks, photo.tif has photo.QKt

// Without a file the table is the default one. After a failure it has the channels read until then.
void SColSepa_Load(std::string_view name, std::int32_t count, SColSepaTable& table);

// The first removes the file when it would tell no more than the default table. A full disk leaves the old
// file. One that has several links is rewritten in place so that they go on sharing it.
void SColSepa_Save(std::string_view name, std::int32_t count, const SColSepaTable& table);
void SColSepa_SaveAlways(std::string_view name, std::int32_t count, const SColSepaTable& table);
