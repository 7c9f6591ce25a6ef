#include "colour/SColSepa.h"

#include <algorithm>
#include <string_view>

namespace {

std::size_t InUse(std::int32_t count) {
    return static_cast<std::size_t>(std::clamp<std::int32_t>(count, 0, SColSepaTable{}.size()));
}

bool IsInk(const SColSepaChannel& channel) {
    return channel.kind != SColSepaKind::Mask && channel.kind != SColSepaKind::Unknown;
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

bool SColSepa_ChannelsEqual(const SColSepaChannel& a, const SColSepaChannel& b) {
    return a.kind == b.kind && (a.kind != SColSepaKind::Spot || a.name == b.name);
}

bool SColSepa_Equal(const SColSepaTable& a, const SColSepaTable& b, std::int32_t count) {
    return std::equal(a.begin(), a.begin() + static_cast<std::ptrdiff_t>(InUse(count)), b.begin(),
                      SColSepa_ChannelsEqual);
}

bool SColSepa_IsDefault(const SColSepaTable& table, std::int32_t count) {
    SColSepaTable standard;
    SColSepa_Default(count, standard);
    return SColSepa_Equal(table, standard, count);
}

std::int32_t SColSepa_Defined(const SColSepaTable& table) {
    return static_cast<std::int32_t>(std::ranges::find(table, SColSepaKind::Unknown, &SColSepaChannel::kind) -
                                     table.begin());
}

std::int32_t SColSepa_WhereIs(const SColSepaTable& table, SColSepaKind kind) {
    const auto found = std::ranges::find(table, kind, &SColSepaChannel::kind);
    return found == table.end() ? -1 : static_cast<std::int32_t>(found - table.begin());
}

bool SColSepa_WhereAreCMY(const SColSepaTable& table, std::int32_t& c, std::int32_t& m, std::int32_t& y) {
    c = SColSepa_WhereIs(table, SColSepaKind::Cyan);
    m = SColSepa_WhereIs(table, SColSepaKind::Magenta);
    y = SColSepa_WhereIs(table, SColSepaKind::Yellow);
    return c >= 0 && m >= 0 && y >= 0;
}

void SColSepa_Copy(const SColSepaTable& source, std::int32_t count, const ChannelSet& set,
                   SColSepaTable& target, std::int32_t& copied) {
    std::size_t next = 0;
    for (std::size_t i = 0; i < InUse(count); ++i)
        if (set.has(i)) target[next++] = source[i];
    std::fill(target.begin() + next, target.end(), SColSepaChannel{});
    copied = static_cast<std::int32_t>(next);
}

bool SColSepa_Add(SColSepaTable& target, const SColSepaTable& source, const ChannelSet& set) {
    const std::size_t count = InUse(SColSepa_Defined(source));
    std::size_t next = InUse(SColSepa_Defined(target));
    for (std::size_t i = 0; i < count; ++i) {
        if (!set.has(i)) continue;
        if (next == target.size()) return false;
        target[next++] = source[i];
    }
    return true;
}

void SColSepa_Match(const SColSepaTable& a, const SColSepaTable& b, const ChannelSet& set, SColSepaMap& map,
                    ChannelSet& unmatched) {
    for (std::size_t j = 0; j < b.size(); ++j)
        map[j] = b[j].kind == SColSepaKind::White ? SColSepa_whiteWithoutSource : SColSepa_noSource;
    const auto fits = [&](const SColSepaChannel& source, std::size_t j) {
        if (SColSepa_ChannelsEqual(source, b[j]) && (source.kind != SColSepaKind::Spot || source.name != "-"))
            return true;
        return source.kind == b[j].kind && (source.name == "-" || b[j].name == "-") &&
               map[j] == SColSepa_noSource;
    };
    ChannelSet left;
    for (std::uint32_t i = 0; i < a.size() && IsInk(a[i]); ++i) {
        if (!set.has(i)) continue;
        std::size_t j = 0;
        while (j < b.size() && !fits(a[i], j)) ++j;
        if (j < b.size()) {
            map[j] = i;
        } else {
            left.add(i);
        }
    }
    unmatched = left;
}
