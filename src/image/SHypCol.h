// A colour as percentages of ink, 0 (white) to 100, one for each channel.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

using SHypCol = std::array<double, 128>;
using SHypColCMY = std::array<double, 3>;
using SHypColPixel = std::array<std::uint8_t, 128>; // channel bytes: 255 is white

void SHypCol_Fill(SHypCol& colour, double value);
void SHypCol_HyperWhite(SHypCol& colour);
void SHypCol_HyperBlack(SHypCol& colour);
bool SHypCol_Equal(const SHypCol& a, const SHypCol& b);
bool SHypCol_EqualInChans(const SHypCol& a, const SHypCol& b, std::int32_t count); // all, for 0 or less

void SHypCol_CMYintoHypCol(const SHypColCMY& cmy, SHypCol& colour); // the other channels stay
void SHypCol_HypColtoCMY(const SHypCol& colour, SHypColCMY& cmy);
void SHypCol_HypColtoScan(const SHypCol& colour, SHypColPixel& pixel);
void SHypCol_ScantoHypCol(const SHypColPixel& pixel, SHypCol& colour);
