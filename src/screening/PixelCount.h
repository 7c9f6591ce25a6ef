// Counts of pixels that are computed from reals of the settings, which may be anything.
#pragma once

#include <cmath>
#include <cstdint>

// Can it be cut to a 32-bit number, with room to round that up? Not what is infinite or undefined.
inline bool IsPixelCount(double count) {
    return std::fabs(count) < 2147483000.0;
}

// Cuts off both fractions. When one of the two is no count, both get the failure's value.
inline void SetPixelCounts(std::int32_t& width, std::int32_t& height, double x, double y,
                           std::int32_t failure = 0) {
    const bool valid = IsPixelCount(x) && IsPixelCount(y);
    width = valid ? static_cast<std::int32_t>(x) : failure;
    height = valid ? static_cast<std::int32_t>(y) : failure;
}
