// Colours in four models. RGB, saturation, value and lightness lie between 0 and 1, hues are degrees below
// 360, and CMY is in per cent.
#pragma once

#include "containers/numbers/SVector.h"

#include <cstdint>

enum class SColorsModel : std::uint8_t { RGB = 0, HSV = 1, HLS = 2, CMY = 3 };
SVector SColors_ConvertColor(SColorsModel from, SColorsModel to, const SVector& colour);

SVector SColors_RGBtoHSV(const SVector& rgb);
SVector SColors_RGBtoHLS(const SVector& rgb);
SVector SColors_RGBtoCMY(const SVector& rgb);
SVector SColors_HSVtoRGB(const SVector& hsv);
SVector SColors_HLStoRGB(const SVector& hls);
SVector SColors_CMYtoRGB(const SVector& cmy);

double SColors_Maximum(const SVector& colour);
double SColors_Minimum(const SVector& colour);
