// Sets of channel numbers, 0 to 128: 128 colour channels and a mask behind them.
#pragma once

#include "base/Text.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>

inline constexpr std::size_t ChannelSet_size = 129;

class ChannelSet {
public:
    constexpr ChannelSet() = default;
    constexpr ChannelSet(std::initializer_list<std::size_t> channels) {
        for (const std::size_t channel : channels) add(channel);
    }
    constexpr bool has(std::size_t channel) const {
        return channel < ChannelSet_size && (bytes_[channel / 8] >> channel % 8 & 1) != 0;
    }
    constexpr void add(std::size_t channel) {
        if (channel < ChannelSet_size) bytes_[channel / 8] |= static_cast<std::uint8_t>(1u << channel % 8);
    }
    constexpr void remove(std::size_t channel) {
        if (channel < ChannelSet_size) bytes_[channel / 8] &= static_cast<std::uint8_t>(~(1u << channel % 8));
    }
    constexpr bool empty() const { return *this == ChannelSet(); }
    constexpr bool operator==(const ChannelSet&) const = default;

private:
    std::array<std::uint8_t, 17> bytes_ = {}; // as files store it: channel c is bit c mod 8 of byte c div 8
};

std::size_t ChannelSet_NumberOfSetBits(const ChannelSet& set);
void ChannelSet_ToString(const ChannelSet& set, TextOut text); // "0-2,5"

// The first 32 channels as a word.
std::uint32_t ChannelSet_ToBitset(const ChannelSet& set);
void ChannelSet_FromBitset(std::uint32_t word, ChannelSet& set);
