#include "formats/common/ColourCollector.h"

#include "formats/common/Runs.h"

#include <algorithm>
#include <cstring>

ColourCollector::ColourCollector(std::size_t channels, std::size_t mostColours, std::uint8_t highest)
    : channels_(std::min(channels, std::tuple_size_v<SHypColPixel>)),
      mostColours_(std::min(mostColours, std::tuple_size_v<SImageLUT>)), highest_(highest) {
    SHypColPixel first;
    first.fill(254);
    Enter(first);
}

std::uint8_t ColourCollector::Enter(const SHypColPixel& colour) {
    std::uint32_t hash = 0;
    for (std::size_t c = 0; c < channels_; ++c) hash = (hash + colour[c] + 1) * 0x9E3779B1;
    std::size_t place = hash >> 22;
    for (; places_[place] != 0; place = (place + 1) % places_.size()) {
        const std::size_t index = places_[place] - 1u;
        if (std::memcmp(lut_[index].data(), colour.data(), channels_) == 0)
            return static_cast<std::uint8_t>(index);
    }
    if (colours_ == mostColours_) {
        ++misses_;
        return 0;
    }
    std::copy_n(colour.begin(), channels_, lut_[colours_].begin());
    places_[place] = static_cast<std::uint16_t>(++colours_);
    return static_cast<std::uint8_t>(colours_ - 1);
}

std::uint8_t ColourCollector::IndexOf(const SScan& scan, std::size_t entry) {
    SHypColPixel colour;
    for (std::size_t c = 0; c < channels_; ++c)
        colour[c] = c < static_cast<std::size_t>(scan.channelCount)
                        ? std::min(scan.channels[c][entry], highest_)
                        : highest_;
    return Enter(colour);
}

void ColourCollector::IndexAll(const SScan& scan, std::size_t entries, std::uint8_t* indices) {
    SScan plain = scan; // each entry counts once
    plain.rChannel = {};
    std::size_t done = 0;
    Runs_ForEach(plain, channels_, entries, entries, [&](std::size_t entry, std::size_t length) {
        std::memset(indices + done, IndexOf(scan, entry), length);
        done += length;
    });
}
