// The part of SRGrada that reshapes whole curves.

#include "colour/SRGradaHandle.h"

#include <algorithm>
#include <cmath>

namespace {

using Samples = std::vector<double>; // at equal distances from x = 0 to x = 1

double PlaceOf(std::size_t sample, const Samples& samples) {
    return static_cast<double>(sample) / static_cast<double>(samples.size() - 1);
}

Samples Sample(const SRGrada& curve, std::size_t count) {
    Samples samples(count);
    for (std::size_t k = 0; k < count; ++k) samples[k] = SRGrada_Value(&curve, PlaceOf(k, samples));
    return samples;
}

// A copy whose points lie on the samples.
Owned<SRGrada> Follow(const SRGrada& curve, const Samples& samples) {
    const Owned<SRGrada> smooth = SRGrada_Create("smooth tmp", {});
    for (std::size_t k = 0; k < samples.size(); ++k)
        SRGrada_NewPoint(smooth, SRGradaProtection::None, true, PlaceOf(k, samples), samples[k]);
    Owned<SRGrada> copy = SRGrada_Copy(&curve, "");
    for (const SRGradaPoint& point : curve.points)
        SRGrada_NewPoint(copy, point.protection, true, point.x, SRGrada_Value(smooth, point.x));
    return copy;
}

// Solves (I + lambda D'D) z = y in place, D being the differences of the order: a Whittaker smoother.
void Penalise(Samples& y, std::size_t order, double lambda) {
    std::vector<double> difference(order + 1);
    difference[0] = 1;
    for (std::size_t step = 0; step < order; ++step)
        for (std::size_t i = order; i > 0; --i) difference[i] -= difference[i - 1];

    const std::size_t count = y.size();
    std::vector<std::vector<double>> band(count, std::vector<double>(order + 1)); // [row][column - row]
    for (std::size_t row = 0; row < count; ++row) band[row][0] = 1;
    for (std::size_t first = 0; first + order < count; ++first)
        for (std::size_t i = 0; i <= order; ++i)
            for (std::size_t j = i; j <= order; ++j)
                band[first + i][j - i] += lambda * difference[i] * difference[j];

    // The matrix is symmetric and positive definite, so the elimination stays in the band.
    for (std::size_t row = 0; row < count; ++row) {
        for (std::size_t i = 1; i <= order && row + i < count; ++i) {
            const double factor = band[row][i] / band[row][0];
            for (std::size_t j = i; j <= order; ++j) band[row + i][j - i] -= factor * band[row][j];
            y[row + i] -= factor * y[row];
        }
    }
    for (std::size_t row = count; row-- > 0;) {
        for (std::size_t i = 1; i <= order && row + i < count; ++i) y[row] -= band[row][i] * y[row + i];
        y[row] /= band[row][0];
    }
}

void AddEntry(SRGrada& curve, SRGradaProtection protection, SRGradaTable table, std::size_t entry) {
    double x = static_cast<double>(entry), y = table[entry];
    SRGrada_Normalize(&curve, x, y);
    SRGrada_NewPoint(&curve, protection, false, x, y);
}

void Refine(SRGrada& curve, SRGradaTable table, std::size_t low, std::size_t high, double threshold) {
    std::size_t worst = low;
    double largest = 0;
    for (std::size_t k = low + 1; k < high; ++k) {
        const double deviation =
            std::abs(255 * SRGrada_Value(&curve, static_cast<double>(k) / 255) - table[k]);
        if (deviation <= largest) continue;
        largest = deviation;
        worst = k;
    }
    if (worst == low || largest <= threshold) return;
    AddEntry(curve, SRGradaProtection::None, table, worst);
    Refine(curve, table, low, worst, threshold);
    Refine(curve, table, worst, high, threshold);
}

void SplitLongestSegment(SRGrada& curve) {
    const SRGradaPoint* start = nullptr;
    double longest = 0;
    for (std::size_t i = 0; i + 1 < curve.points.size(); ++i) {
        const SRGradaPoint &a = curve.points[i], &b = curve.points[i + 1];
        const double length = (b.x - a.x) * (b.x - a.x) + (b.y - a.y) * (b.y - a.y);
        if (length <= longest) continue;
        longest = length;
        start = &a;
    }
    if (!start) return;
    const double x = start[0].x + (start[1].x - start[0].x) * 0.5;
    SRGrada_NewPoint(&curve, std::min(start[0].protection, start[1].protection), false, x,
                     SRGrada_Value(&curve, x));
}

void RemoveLeastNeededPoint(SRGrada& curve, SRGradaKeepProc keep) {
    std::vector<SRGradaPoint>& points = curve.points;
    std::ptrdiff_t best = 0;
    double smallest = INFINITY;
    for (std::ptrdiff_t i = 1; i + 1 < std::ssize(points); ++i) {
        const SRGradaPoint point = points.begin()[i];
        points.erase(points.begin() + i);
        const double deviation = std::abs(SRGrada_Value(&curve, point.x) - point.y);
        points.insert(points.begin() + i, point);
        double x = point.x, y = point.y;
        SRGrada_Transform(&curve, x, y);
        if (deviation >= smallest || keep(x, y)) continue;
        smallest = deviation;
        best = i;
    }
    if (best == 0) return;
    points.erase(points.begin() + best);
    curve.current = curve.cursor = npos;
}

Owned<SRGrada> Resample(const SRGrada& old, std::size_t count) {
    Owned<SRGrada> curve = MakeOwned<SRGrada>(old.name, old.ranges);
    const double step = 1.0 / static_cast<double>(count - 1);
    double place = 0;
    for (std::size_t i = 2; i < count; ++i) {
        place += step;
        SRGrada_NewPoint(curve, SRGradaProtection::X, false, place, SRGrada_Value(&old, place));
    }
    std::vector<SRGradaPoint>& points = curve->points;
    for (const double x : {0.0, 0.2, 0.4, 0.6, 0.8, 1.0}) {
        const auto distance = [x](const SRGradaPoint& point) { return std::abs(point.x - x); };
        SRGradaPoint& nearest = *std::ranges::min_element(points, {}, distance);
        const bool isEnd = &nearest == &points.front() || &nearest == &points.back();
        if (isEnd && nearest.x != x) continue; // the ends stay in their places
        nearest.x = x;
        nearest.y = SRGrada_Value(&old, x);
    }
    return curve;
}

} // namespace

Owned<SRGrada> SRGrada_SmoothAvg(const SRGrada& curve, std::int32_t width, double low, double high) {
    constexpr std::int32_t last = 99;
    if (low > high) std::swap(low, high);
    width = std::max(width, 1);
    const Samples samples = Sample(curve, last + 1);
    const auto x = [](std::int32_t k) { return k / double{last}; };
    std::int32_t from = 0;
    while (from <= last && x(from) < low) ++from;
    std::int32_t to = from;
    while (to <= last && x(to) <= high) ++to;

    const std::int32_t half = width / 2;
    Samples smooth = samples;
    for (std::int32_t k = std::max(from, half); k <= std::min(to, last - half); ++k) {
        double sum = 0;
        for (std::int32_t j = 0; j < width; ++j) sum += samples.begin()[k - half + j];
        smooth.begin()[k] = sum / width;
    }
    return Follow(curve, smooth);
}

Owned<SRGrada> SRGrada_SmoothGem(const SRGrada& curve, std::int32_t order, double lambda) {
    Samples samples = Sample(curve, 101);
    if (lambda > 0) Penalise(samples, static_cast<std::size_t>(std::clamp(order, 0, 5)), lambda);
    return Follow(curve, samples);
}

Owned<SRGrada> SRGrada_ApproximateLUT(std::string_view name, SRGradaTable table, const SRGradaRanges& ranges,
                                      double threshold) {
    Owned<SRGrada> curve = SRGrada_Create(name, ranges);
    if (!curve) return nullptr;
    AddEntry(*curve, SRGradaProtection::X, table, 0);
    AddEntry(*curve, SRGradaProtection::X, table, 255);
    Refine(*curve, table, 0, 255, threshold);
    return curve;
}

void SRGrada_SetNoOfControlPoints(Owned<SRGrada>& curve, std::size_t count, SRGradaKeepProc keep,
                                  SRGradaPointMode mode) {
    if (!curve || count <= 2 || count == curve->points.size()) return;
    if (mode == SRGradaPointMode::Resample) {
        curve = Resample(*curve, count);
        return;
    }
    const std::size_t present = curve->points.size();
    for (std::size_t n = present; n < count; ++n) SplitLongestSegment(*curve);
    for (std::size_t n = present; n > count; --n) RemoveLeastNeededPoint(*curve, keep);
}

bool SRGrada_DivBy5KeepPointProc(double x, double) {
    const double fifth = std::abs(x / 5);
    return fifth - std::floor(fifth) < 0.001;
}

bool SRGrada_FalseKeepPointProc(double, double) {
    return false;
}
