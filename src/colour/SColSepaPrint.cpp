// The part of SColSepa that prepares a print simulation for a table's channels.

#include "colour/SColSepa.h"

#include "colour/SPSim.h"
#include "image/Smuxchan.h"

#include <algorithm>

namespace {

constexpr std::size_t processInks = 4;

// One channel alone shows in its own colour, or grey where it has none.
void MapOne(const SColSepaChannel& channel, std::uint32_t source, bool useRGB, SColSepaTable& printed,
            SColSepaMap& map) {
    map.fill(SColSepa_noSource);
    if (useRGB) {
        std::fill_n(map.begin(), 3, source);
    } else if (channel.kind < SColSepaKind::Spot) {
        map[static_cast<std::size_t>(channel.kind)] = source;
    } else if (channel.kind == SColSepaKind::Spot && channel.cmykDefined) {
        std::fill_n(map.begin(), processInks, Smuxchan_key);
        map[processInks] = source;
        printed[processInks] = channel;
    } else if (channel.kind != SColSepaKind::Unknown) {
        std::fill_n(map.begin(), processInks, source);
    }
}

} // namespace

void SColSepa_PrepareMuxAndPProc(const SColSepaTable& table, const ChannelSet& set, bool useRGB,
                                 SPSim* simulation, SColSepaMap& map, std::int32_t& count) {
    SColSepaTable printed;
    SColSepa_Default(processInks, printed);
    if (ChannelSet_NumberOfSetBits(set) > 1) {
        ChannelSet unmatched;
        SColSepa_Match(table, printed, set, map, unmatched);
        if (!unmatched.empty() && SColSepa_Add(printed, table, unmatched))
            SColSepa_Match(table, printed, set, map, unmatched);
    } else {
        std::uint32_t only = 0;
        for (std::uint32_t c = 0; c < table.size(); ++c)
            if (set.has(c)) only = c;
        MapOne(table[only], only, useRGB, printed, map);
    }

    count = processInks;
    for (std::int32_t slot = 1; slot <= SPSim_slots; ++slot) {
        const SColSepaChannel& channel = printed[processInks + static_cast<std::size_t>(slot) - 1];
        const bool special = channel.kind >= SColSepaKind::Spot && channel.kind != SColSepaKind::Unknown;
        if (special) count = slot + std::int32_t{processInks};
        const auto [r, g, b] = channel.rgb;
        if (special && useRGB && channel.rgbDefined) {
            SColSepa_SetSpecialColor(simulation, slot, channel.name,
                                     {(1 - r) * 100, (1 - g) * 100, (1 - b) * 100, 0}, channel.opacity);
        } else if (special && channel.cmykDefined) {
            SColSepa_SetSpecialColor(simulation, slot, channel.name, channel.cmyk, channel.opacity);
        } else {
            SPSim_UnsetSpecialColor(simulation, slot);
        }
    }
}

void SColSepa_SetSpecialColor(SPSim* simulation, std::int32_t slot, std::string_view name,
                              const double (&cmyk)[4], double opacity) {
    SPSimSpecialColor colour{.opacity = opacity}, old;
    colour.name.set(name);
    for (std::size_t i = 0; i < processInks; ++i)
        colour.cmyk[i] = cmyk[i] > 0 ? static_cast<std::int32_t>(2.55 * std::min(cmyk[i], 100.0) + 0.5) : 0;
    if (!SPSim_GetSpecialColor(simulation, slot, old) || old.cmyk != colour.cmyk || old.opacity != opacity)
        SPSim_SetSpecialColor(simulation, slot, colour);
}
