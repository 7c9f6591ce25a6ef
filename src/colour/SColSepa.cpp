#include "colour/SColSepa.h"

#include <algorithm>
#include <string_view>

namespace {

std::size_t InUse(std::int32_t count) {
    return static_cast<std::size_t>(std::clamp<std::int32_t>(count, 0, SColSepaTable{}.size()));
}

bool ChannelsEqual(const SColSepaChannel& a, const SColSepaChannel& b) {
    return a.kind == b.kind && (a.kind != SColSepaKind::Spot || a.name == b.name);
}

} // namespace

void SColSepa_InitChannel(SColSepaChannel& channel, SColSepaKind kind) {
    constexpr std::string_view names[] = {"Cyan", "Magenta", "Yellow", "Black", "", "White", "Mask", ""};
    channel = {};
    channel.kind = kind;
    channel.name.set(names[std::min<std::size_t>(static_cast<std::size_t>(kind), std::size(names) - 1)]);
}

void SColSepa_Default(std::int32_t count, SColSepaTable& table) {
    for (SColSepaChannel& channel : table) SColSepa_InitChannel(channel, SColSepaKind::Unknown);
    const std::size_t channels = InUse(count);
    if (channels == 1) SColSepa_InitChannel(table[0], SColSepaKind::Black);
    if (channels == 2) table[0].name = table[1].name = "-";
    if (channels < 3) return;
    for (std::size_t i = 0; i < channels; ++i) {
        SColSepa_InitChannel(table[i], static_cast<SColSepaKind>(std::min<std::size_t>(i, 4)));
        if (i >= 4) table[i].name = "-";
    }
}

bool SColSepa_Equal(const SColSepaTable& a, const SColSepaTable& b, std::int32_t count) {
    return std::equal(a.begin(), a.begin() + static_cast<std::ptrdiff_t>(InUse(count)), b.begin(),
                      ChannelsEqual);
}
