#include "colour/SColors.h"

#include <algorithm>

namespace {

constexpr double tiny = 1e-5;

// Of a colour that isn't grey.
double HueOf(const SVector& rgb) {
    const double most = SColors_Maximum(rgb), spread = most - SColors_Minimum(rgb);
    const double r = (most - rgb.x) / spread, g = (most - rgb.y) / spread, b = (most - rgb.z) / spread;
    const double hue = 60 * (most == rgb.x ? b - g : most == rgb.y ? 2 + r - b : 4 + g - r);
    return hue < 0 ? hue + 360 : hue;
}

} // namespace

SVector SColors_ConvertColor(SColorsModel from, SColorsModel to, const SVector& colour) {
    using Conversion = SVector (*)(const SVector&);
    constexpr Conversion same = [](const SVector& rgb) { return rgb; };
    constexpr Conversion toRGB[] = {same, SColors_HSVtoRGB, SColors_HLStoRGB, SColors_CMYtoRGB};
    constexpr Conversion fromRGB[] = {same, SColors_RGBtoHSV, SColors_RGBtoHLS, SColors_RGBtoCMY};
    if (from == to) return colour;
    return fromRGB[static_cast<std::size_t>(to)](toRGB[static_cast<std::size_t>(from)](colour));
}

SVector SColors_RGBtoHSV(const SVector& rgb) {
    const double most = SColors_Maximum(rgb);
    const double saturation = most < tiny ? 0 : (most - SColors_Minimum(rgb)) / most;
    return {saturation < tiny ? 0 : HueOf(rgb), saturation, most};
}

SVector SColors_RGBtoHLS(const SVector& rgb) {
    const double most = SColors_Maximum(rgb), least = SColors_Minimum(rgb);
    const double lightness = (most + least) / 2, spread = most - least;
    if (spread < tiny) return {0, lightness, 0};
    return {HueOf(rgb), lightness, spread / (lightness <= 0.5 ? most + least : 2 - most - least)};
}

SVector SColors_RGBtoCMY(const SVector& rgb) {
    return {100 * (1 - rgb.x), 100 * (1 - rgb.y), 100 * (1 - rgb.z)};
}

SVector SColors_HSVtoRGB(const SVector& hsv) {
    const auto [hue, s, v] = hsv;
    if (s < tiny) return {v, v, v};
    const double sixths = hue >= 0 && hue < 360 ? hue / 60 : 0;
    const auto sector = static_cast<std::size_t>(sixths);
    const double f = sixths - static_cast<double>(sector);
    const double p = v * (1 - s), q = v * (1 - s * f), t = v * (1 - s * (1 - f));
    const SVector sectors[] = {{v, t, p}, {q, v, p}, {p, v, t}, {p, q, v}, {t, p, v}, {v, p, q}};
    return sectors[sector % 6];
}

SVector SColors_HLStoRGB(const SVector& hls) {
    const double l = hls.y, s = hls.z;
    if (s < tiny) return {l, l, l};
    const double high = l <= 0.5 ? l * (1 + s) : l + s - l * s, low = 2 * l - high;
    const auto at = [&](double hue) {
        hue += hue > 360 ? -360 : hue < 0 ? 360 : 0;
        if (hue < 60) return low + (high - low) * hue / 60;
        if (hue < 180) return high;
        return hue < 240 ? low + (high - low) * (240 - hue) / 60 : low;
    };
    return {at(hls.x + 120), at(hls.x), at(hls.x - 120)};
}

SVector SColors_CMYtoRGB(const SVector& cmy) {
    return {1 - cmy.x / 100, 1 - cmy.y / 100, 1 - cmy.z / 100};
}

double SColors_Maximum(const SVector& colour) {
    return std::max({colour.x, colour.y, colour.z});
}

double SColors_Minimum(const SVector& colour) {
    return std::min({colour.x, colour.y, colour.z});
}
