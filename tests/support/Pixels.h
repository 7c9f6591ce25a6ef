// Scans from lists of pixels, and back.
#pragma once

#include "image/SScan.h"

#include <cstring>
#include <initializer_list>
#include <random>
#include <vector>

using Pixels = std::vector<int>;

inline Pixels PixelsOf(const SScan* scan, std::size_t channel = 0) {
    const std::uint8_t* bytes = scan->channels[channel];
    return Pixels(bytes, bytes + scan->entries);
}

inline Pixels RunsOf(const SScan* scan) {
    const std::uint8_t* lengths = scan->rChannel;
    return Pixels(lengths, lengths + scan->entries);
}

// One channel for each list; room is the length of the buffers.
inline Owned<SScan> ScanOf(const std::vector<Pixels>& channels, std::size_t room = 0) {
    auto scan =
        SScan_Create(static_cast<std::int32_t>(channels.size()), std::max(room, channels[0].size()), false);
    scan->length = scan->entries = channels[0].size();
    for (std::size_t c = 0; c < channels.size(); ++c) {
        std::copy(channels[c].begin(), channels[c].end(), static_cast<std::uint8_t*>(scan->channels[c]));
    }
    return scan;
}

// Values that repeat often, so that there are runs of all lengths.
inline Pixels RandomPixels(std::mt19937& random, std::size_t count) {
    Pixels pixels;
    while (pixels.size() < count) {
        const std::size_t run = random() % 3 == 0 ? random() % 600 : random() % 4 + 1;
        pixels.insert(pixels.end(), std::min(run, count - pixels.size()),
                      static_cast<int>(random() % 3 * 100));
    }
    return pixels;
}
