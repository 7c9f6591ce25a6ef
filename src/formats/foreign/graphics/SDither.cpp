#include "formats/foreign/graphics/SDither.h"

namespace {

constexpr int SDither_dm16[4][4] = {{0, 8, 2, 10}, {12, 4, 14, 6}, {3, 11, 1, 9}, {15, 7, 13, 5}};

// Of a component's upper six bits, the first ones are its level and the others stand against the threshold.
// The brightest value is never lowered, so that white stays white.
template <int bits> int Level(std::uint8_t component, int threshold) {
    constexpr int step = 64 >> bits;
    const int value = component / 4, level = value / step;
    return level > 0 && value < 63 && threshold > value % step * 16 / step ? level - 1 : level;
}

template <int red, int green, int blue> std::uint8_t Index(std::int32_t x, std::int32_t y, SDitherRGB rgb) {
    const int threshold = SDither_dm16[x & 3][y & 3];
    return static_cast<std::uint8_t>(Level<red>(rgb[0], threshold) << (green + blue) |
                                     Level<green>(rgb[1], threshold) << blue |
                                     Level<blue>(rgb[2], threshold));
}

} // namespace

std::uint8_t SDither_DitherRGB64I256C(std::int32_t x, std::int32_t y, SDitherRGB rgb) {
    return Index<3, 3, 2>(x, y, rgb);
}

std::uint8_t SDither_DitherRGB64I016C(std::int32_t x, std::int32_t y, SDitherRGB rgb) {
    return Index<2, 1, 1>(x, y, rgb);
}
