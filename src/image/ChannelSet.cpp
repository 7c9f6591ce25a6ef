#include "image/ChannelSet.h"

#include <string>

std::size_t ChannelSet_NumberOfSetBits(const ChannelSet& set) {
    std::size_t count = 0;
    for (std::size_t channel = 0; channel < ChannelSet_size; ++channel) count += set.has(channel);
    return count;
}

void ChannelSet_ToString(const ChannelSet& set, TextOut text) {
    std::string runs;
    for (std::size_t first = 0; first < ChannelSet_size; ++first) {
        if (!set.has(first)) continue;
        std::size_t last = first;
        while (set.has(last + 1)) ++last;
        if (!runs.empty()) runs += ',';
        runs += std::to_string(first);
        if (last > first) runs += '-' + std::to_string(last);
        first = last;
    }
    text.set(runs);
}

std::uint32_t ChannelSet_ToBitset(const ChannelSet& set) {
    std::uint32_t word = 0;
    for (std::size_t channel = 0; channel < 32; ++channel) {
        if (set.has(channel)) word |= std::uint32_t{1} << channel;
    }
    return word;
}

void ChannelSet_FromBitset(std::uint32_t word, ChannelSet& set) {
    set = {};
    for (std::size_t channel = 0; channel < 32; ++channel) {
        if ((word >> channel & 1) != 0) set.add(channel);
    }
}
