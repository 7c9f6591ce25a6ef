// Pairs of (index, length) bytes into indices, and indices into colours. SRunRLC makes them.
#pragma once

#include "image/SImage.h"

#include <cstddef>
#include <cstdint>
#include <span>

struct SScan;

// Decodes one line and answers the number of entries: pixels, or runs when there is a place for as many run
// lengths as indices. Length 0 announces one of 16 bits, high byte first; when that is 0 the line ends.
// With a width the line is cut to it, or filled with index 0. What finds no room is dropped.
std::size_t SRunRLD_Expand(std::span<const std::uint8_t> code, bool framed, std::size_t width,
                           std::uint8_t* runLengths, std::span<std::uint8_t> indices);

// Sets the scan's entries; its length and run lengths are the caller's. The indices may be its channel 0.
void SRunRLD_GetColors(std::span<const std::uint8_t> indices, const SImageLUT& lut, std::size_t channels,
                       SScan& scan);
