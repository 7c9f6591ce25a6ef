// What the print simulations share: the walk over a row.
#pragma once

#include "image/SScan.h"

#include <algorithm>
#include <array>
#include <cstdint>

using PrintedColour = std::array<std::int32_t, 3>;

inline std::size_t PrintedLength(const SScan& input, const SScan& output) {
    return std::min({input.length, input.allocLength, output.allocLength});
}

// `print` gets the bytes of a pixel's first channels, once for each run of equal pixels, and answers its
// colour; `show` makes the three bytes of every pixel from that. Input and output may be one row.
template <std::size_t channels> void PrintRow(const SScan& input, SScan& output, auto print, auto show) {
    std::array<const std::uint8_t*, channels> from;
    std::copy_n(input.channels.begin(), channels, from.begin());
    std::uint8_t *const red = output.channels[0], *const green = output.channels[1],
                        *const blue = output.channels[2];
    const std::size_t count = PrintedLength(input, output);

    std::uint64_t last = ~std::uint64_t{0}; // no pixel has eight bytes
    PrintedColour colour{};
    for (std::size_t x = 0; x < count; ++x) {
        std::array<std::uint8_t, channels> pixel;
        std::uint64_t key = 0;
#pragma GCC unroll 7
        for (std::size_t c = 0; c < channels; ++c) key = key << 8 | (pixel[c] = from[c][x]);
        if (key != last) colour = print(pixel);
        last = key;
        const auto [r, g, b] = show(colour);
        red[x] = static_cast<std::uint8_t>(r);
        green[x] = static_cast<std::uint8_t>(g);
        blue[x] = static_cast<std::uint8_t>(b);
    }
    output.length = output.entries = count;
    for (std::size_t c = 0; c < 3; ++c) output.uniChannels.remove(c);
}
