// PostScript and EPS, only to be written. The templates are "ps" and "eps"; they draw 1, 3 or 4 channels as
// grey, RGB or CMYK.
//
// Flags:   f a file for each channel, h hexadecimal, n negative, m a margin with marks and title, r mirrored,
//          c centred, p without marks and title, t the whole name as title, d two pages, l linework only.
// Clauses: D other templates, S screening file, R turn by 90 or -90, P the separation of a single channel,
//          N copies, L label, X and Y the linework's pixels and lines (with l those of the image), V and O
//          device and profile directory, B the net borders in cm (left bottom right top), W web distance.
#pragma once

#include "image/SImage.h"

#include <cstdint>
#include <span>

// The next line of linework, as for Sps_PuthrLWscan. With the flag l, written scans go this way by
// themselves.
void SIps_PuthrLWscan(SImage& image, std::size_t channel, std::span<const std::uint8_t> colours,
                      std::span<const std::uint8_t> runLengths);
