// The index of an RGB pixel in a fixed palette, with an ordered dither of 4 x 4 pixels.
#pragma once

#include <array>
#include <cstdint>

using SDitherRGB = std::array<std::uint8_t, 3>;

std::uint8_t SDither_DitherRGB64I256C(std::int32_t x, std::int32_t y, SDitherRGB rgb); // bits RRRGGGBB
std::uint8_t SDither_DitherRGB64I016C(std::int32_t x, std::int32_t y, SDitherRGB rgb); // bits RRGB
