#include "image/Smuxchan.h"

#include "colour/SKey.h"
#include "image/SScan.h"
#include "image/ScanOps.h"

#include <algorithm>
#include <cstring>

struct Smuxchan {
    SmuxchanMap map = {};
    Owned<SKey> key{}; // null when no channel needs it
    Owned<SScan> input{};
    Owned<SScan> output{};
    ChannelSet inputChannels{};
};

namespace {

constexpr std::int32_t keyInputs = 3;

Owned<SScan> NewWhiteLine(std::size_t length) {
    auto white = SScan_Create(1, length, false);
    if (white) std::memset(white->channels[0], 255, length);
    return white;
}

// The line that is everybody's is not long enough for every image.
Owned<SScan> WhiteLine(std::size_t length) {
    return length <= ScanOps_plainSize ? ScanOps_WhiteScan() : NewWhiteLine(length);
}

} // namespace

void Free(Smuxchan* multiplexer) noexcept {
    FreeRecord(multiplexer);
}

SmuxchanMap Smuxchan_Cascade(const SmuxchanMap& first, const SmuxchanMap& second) {
    SmuxchanMap result = second;
    for (std::uint32_t& entry : result) {
        if (entry < first.size()) entry = first[entry];
    }
    return result;
}

bool Smuxchan_Equal(const SmuxchanMap& a, const SmuxchanMap& b) {
    return a == b;
}

Owned<Smuxchan> Smuxchan_Create(const SmuxchanMap& map, std::size_t length, std::int32_t inputs,
                                std::int32_t outputs, SmuxchanInputs selection) {
    const auto available = static_cast<std::uint32_t>(std::clamp(inputs, 0, 128));
    const std::span used(map.data(), static_cast<std::size_t>(std::clamp(outputs, 0, 128)));
    auto result = MakeOwned<Smuxchan>(map);
    if (inputs >= keyInputs && std::ranges::count(used, Smuxchan_key) > 0) result->key = SKey_Create();

    ChannelSet& channels = result->inputChannels;
    const std::int32_t always = result->key ? keyInputs : 0;
    SScan_GetChannelSet(selection == SmuxchanInputs::All ? inputs : always, channels);
    for (const std::uint32_t entry : used) {
        if (entry < available) channels.add(entry);
    }
    const auto count = static_cast<std::int32_t>(ChannelSet_NumberOfSetBits(channels));
    result->input = SScan_Create(count, length, false);
    result->output = SScan_Create(0, length, false);
    const auto white = WhiteLine(length);
    if (!result->input || !white) return nullptr;

    for (const std::uint32_t entry : used) {
        if (entry < available) {
            std::size_t place = 0;
            for (std::size_t c = 0; c < entry; ++c) place += channels.has(c) ? 1 : 0;
            SScan_Join(result->output, result->input, {place});
        } else {
            const bool key = entry == Smuxchan_key;
            const auto own = key ? NewWhiteLine(length) : nullptr;
            if (key && !own) return nullptr;
            SScan_Join(result->output, key ? own.get() : white.get(), {0});
        }
    }
    return result;
}

void Smuxchan_Destroy(Owned<Smuxchan>& multiplexer) {
    multiplexer = nullptr;
}

const ChannelSet& Smuxchan_InputChannels(const Smuxchan& multiplexer) {
    return multiplexer.inputChannels;
}

SScan* Smuxchan_Input(Smuxchan& multiplexer) {
    return multiplexer.input;
}

const SScan* Smuxchan_Output(const Smuxchan& multiplexer) {
    return multiplexer.output;
}

void Smuxchan_Mux(Smuxchan& multiplexer) {
    if (!multiplexer.key) return;
    for (std::int32_t c = 0; c < multiplexer.output->channelCount; ++c) {
        if (multiplexer.map[static_cast<std::size_t>(c)] == Smuxchan_key)
            SKey_Key(multiplexer.key, *multiplexer.input, *multiplexer.output, c);
    }
}
