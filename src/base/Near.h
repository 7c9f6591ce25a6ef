// Equality of records whose reals have been through a text.
#pragma once

#include <cmath>
#include <concepts>

inline bool Near(double a, double b, double tolerance) {
    return std::abs(a - b) < tolerance;
}

// In the named members: reals are near, all else is equal.
//
//     Agree(a, b, 1e-8, &Screen::frequency, &Screen::shape)
template <class Record, class... Members>
bool Agree(const Record& a, const Record& b, double tolerance, Members... members) {
    const auto same = [tolerance]<class Value>(const Value& x, const Value& y) {
        if constexpr (std::floating_point<Value>) {
            return Near(x, y, tolerance);
        } else {
            return x == y;
        }
    };
    return (same(a.*members, b.*members) && ...);
}
