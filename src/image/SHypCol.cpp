#include "image/SHypCol.h"

#include <algorithm>
#include <cmath>

void SHypCol_Fill(SHypCol& colour, double value) {
    colour.fill(value);
}
void SHypCol_HyperWhite(SHypCol& colour) {
    colour.fill(0.0);
}
void SHypCol_HyperBlack(SHypCol& colour) {
    colour.fill(100.0);
}

bool SHypCol_Equal(const SHypCol& a, const SHypCol& b) {
    return SHypCol_EqualInChans(a, b, -1);
}

bool SHypCol_EqualInChans(const SHypCol& a, const SHypCol& b, std::int32_t count) {
    const auto last = count <= 0 ? a.end() : a.begin() + std::min<std::size_t>(std::size_t(count), a.size());
    return std::equal(a.begin(), last, b.begin(), [](double x, double y) { return std::abs(x - y) <= 1e-6; });
}

void SHypCol_CMYintoHypCol(const SHypColCMY& cmy, SHypCol& colour) {
    std::copy(cmy.begin(), cmy.end(), colour.begin());
}

void SHypCol_HypColtoCMY(const SHypCol& colour, SHypColCMY& cmy) {
    std::copy_n(colour.begin(), cmy.size(), cmy.begin());
}

void SHypCol_HypColtoScan(const SHypCol& colour, SHypColPixel& pixel) {
    for (std::size_t i = 0; i < colour.size(); ++i) {
        const double ink = std::clamp(2.55 * colour[i] + 0.5, -1e9, 1e9);
        pixel[i] = static_cast<std::uint8_t>(255 - static_cast<std::int32_t>(ink));
    }
}

void SHypCol_ScantoHypCol(const SHypColPixel& pixel, SHypCol& colour) {
    for (std::size_t i = 0; i < pixel.size(); ++i) {
        colour[i] = std::clamp(100.0 - pixel[i] / 2.55, 0.0, 100.0);
    }
}
