// Numbers the colours of linework in the order in which they are met.
//
// Number 0 is the colour with 254 in every channel. It also stands for those that find the table full.
#pragma once

#include "image/SImage.h"

#include <array>
#include <cstddef>
#include <cstdint>

class ColourCollector {
public:
    // 1 to 128 channels; at most 256 colours, the first included. Greater bytes count as `highest`.
    ColourCollector(std::size_t channels, std::size_t mostColours, std::uint8_t highest = 255);

    // Of the colour at an entry of the scan, and of its first entries; channels that it lacks are white.
    std::uint8_t IndexOf(const SScan& scan, std::size_t entry);
    void IndexAll(const SScan& scan, std::size_t entries, std::uint8_t* indices); // may be its own channel

    std::size_t channels() const { return channels_; }
    std::size_t colours() const { return colours_; }
    const SImageLUT& lut() const { return lut_; }  // zeros behind the channels and the colours
    std::size_t misses() const { return misses_; } // how often the table was too small

private:
    std::uint8_t Enter(const SHypColPixel& colour);

    std::size_t channels_, mostColours_;
    std::uint8_t highest_;
    std::size_t colours_ = 0, misses_ = 0;
    SImageLUT lut_ = {};
    std::array<std::uint16_t, 1024> places_ = {}; // a hash table of numbers plus 1
};
