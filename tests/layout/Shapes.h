// Figures for the tests of layouts.
#pragma once

#include "layout/geometry/SPath2D.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>

inline SPath2D Square(double x0, double y0, double x1, double y1) {
    return SPath2D_QuadToPath(SGeo2D_BoxToQuad({x0, y0, x1, y1}));
}

// Four curves in the unit square.
inline SPath2D Disc() {
    constexpr double near = 0.5 - 0.27614237, far = 0.5 + 0.27614237;
    return {{{1, 0.5}, 1}, {{1, far}, 4},  {{far, 1}, 4},  {{0.5, 1}, 4},  {{near, 1}, 4},
            {{0, far}, 4}, {{0, 0.5}, 4},  {{0, near}, 4}, {{near, 0}, 4}, {{0.5, 0}, 4},
            {{far, 0}, 4}, {{1, near}, 4}, {{1, 0.5}, 20}};
}

// Of two records of reals.
template <class T> testing::AssertionResult Close(const T& a, const T& b) {
    using Reals = std::array<double, sizeof(T) / sizeof(double)>;
    const auto x = std::bit_cast<Reals>(a), y = std::bit_cast<Reals>(b);
    for (std::size_t i = 0; i < x.size(); ++i)
        if (!(std::fabs(x[i] - y[i]) < 1e-6))
            return testing::AssertionFailure()
                   << testing::PrintToString(x) << " is not " << testing::PrintToString(y);
    return testing::AssertionSuccess();
}
