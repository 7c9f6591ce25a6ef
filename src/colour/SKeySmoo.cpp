#include "colour/SKeySmoo.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int keyPoints = 16;
constexpr double spacing = 1.0 / (keyPoints - 1);

// The average of the values around a key point, which count the less the further away they are.
double ValueAt(const SKeySmooRaw& raw, int keyPoint) {
    const auto indexOf = [](int k) {
        return static_cast<int>(std::floor(255 * std::clamp(k, 0, keyPoints - 1) * spacing + 0.5));
    };
    double sum = 0, weights = 0;
    for (int i = indexOf(keyPoint - 1); i <= indexOf(keyPoint + 1); ++i) {
        const double weight = 1 - std::abs(i / 255.0 - keyPoint * spacing) / spacing;
        sum += weight * std::min(raw[static_cast<std::size_t>(i)] * 1.00393700787402, 255.0); // 254 is white
        weights += weight;
    }
    return sum / weights * 128.498039215686; // 32767 for 255
}

} // namespace

void SKeySmoo_SmoothLUT(const SKeySmooRaw& raw, SKeySmooTable& smoothed) {
    std::array<double, keyPoints> values;
    for (int k = 0; k < keyPoints; ++k) values[static_cast<std::size_t>(k)] = ValueAt(raw, k);
    for (std::size_t i = 0; i < smoothed.size(); ++i) {
        const double place = static_cast<double>(i) / 255 / spacing;
        const auto k = std::min(static_cast<std::size_t>(place), values.size() - 2);
        const double u = place - static_cast<double>(k), share = 3 * u * u - 2 * u * u * u;
        smoothed[i] = static_cast<std::int32_t>(share * values[k + 1] + (1 - share) * values[k] + 0.5);
    }
}
