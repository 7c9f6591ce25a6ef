// Vectors of three reals: points and directions in space, or colours.
#pragma once

#include <cmath>

struct SVector {
    double x = 0, y = 0, z = 0;
    bool operator==(const SVector&) const = default;
};

constexpr SVector SVector_VAdd(const SVector& a, const SVector& b) {
    return {a.x + b.x, a.y + b.y, a.z + b.z};
}
constexpr SVector SVector_VSub(const SVector& a, const SVector& b) {
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
constexpr SVector SVector_VMul(const SVector& a, double factor) {
    return {factor * a.x, factor * a.y, factor * a.z};
}
constexpr double SVector_VDotProd(const SVector& a, const SVector& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
constexpr SVector SVector_VCrossProd(const SVector& a, const SVector& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline SVector SVector_VNormalize(const SVector& a) { // to length 1, but a zero vector stays one
    const double square = SVector_VDotProd(a, a);
    if (!(square > 0)) return a;
    const double length = std::sqrt(square);
    return {a.x / length, a.y / length, a.z / length};
}
