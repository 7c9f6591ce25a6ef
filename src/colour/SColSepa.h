// Separation tables: what each channel of a page or an image is.
#pragma once

#include "base/Text.h"

#include <array>
#include <cstddef>
#include <cstdint>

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

void SColSepa_InitChannel(SColSepaChannel& channel, SColSepaKind kind);
void SColSepa_Default(std::int32_t count, SColSepaTable& table);
bool SColSepa_Equal(const SColSepaTable& a, const SColSepaTable& b, std::int32_t count);
