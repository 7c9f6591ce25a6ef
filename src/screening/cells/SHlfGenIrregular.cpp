// Cells whose dots all lie differently on the pixels.
#include "screening/cells/SHybScr.h"

#include <algorithm>
#include <numeric>

namespace {

constexpr double core = 0.3125; // so far around its centre a moved dot keeps its shape

// Moves the core and stretches the rest, so that the borders of the cell stay.
double Warp(double c, double correction) {
    const double d = c - correction;
    if (d > core) return core + (d - core) / (1 - core - correction) * (1 - core);
    if (d < -core) return (d + core) / (correction + (1 - core)) * (1 - core) - core;
    return d;
}

bool IsSnapped(const SHlfGenScreen& screen) {
    return screen.form == SHlfGenForm::IrregularPlus && !screen.hexagon;
}

bool MovesDots(const SHlfGenScreen& screen, SHlfGenDisturb disturb) {
    return IsSnapped(screen) ||
           (disturb == SHlfGenDisturb::Yes && std::fabs(SHlfGen_disturbIrregStrength) > 1e-7 &&
            !screen.hexagon && screen.spot.function != SHlfGen_PropellerSpot);
}

void MoveDots(const SHlfGenScreen& screen, SHybScrTemplate& layout, SHlfGenSampler& sampler) {
    if (IsSnapped(screen))
        SHybScr_InitIrregPlus(layout, true);
    else
        SHybScr_InitIrreg(layout, SHlfGen_disturbIrregStrength);
    sampler.SetDotLayout(&layout);
}

void ForEachValue(SHlfGenSize size, SHlfGenSampler& sampler, auto visit) {
    for (std::int32_t y = 0; y < size.y; ++y)
        for (std::int32_t x = 0; x < size.x; ++x)
            if (const double value = sampler.CalcDot2(x, y); SHlfGenSampler::IsInDot(value))
                visit(x, y, value);
}

SHlfGenSteps CreateDistrCompensation(std::span<const std::int64_t> histogram, const SRGrada* gradation) {
    const std::int64_t total = std::accumulate(histogram.begin(), histogram.end(), std::int64_t{0});
    SHlfGenSteps steps;
    steps.back() = SHlfGen_aboveAll;
    for (std::size_t level = 0; level < 255; ++level) {
        const std::int64_t uninked = SHlfGen_UninkedCount(gradation, total, level);
        std::int64_t rest = uninked;
        std::size_t bin = 0;
        while (bin < histogram.size() && histogram[bin] <= rest) rest -= histogram[bin++];
        steps[level] = uninked == 0 ? SHlfGen_belowAll
                       : bin == histogram.size()
                           ? 10
                           : (static_cast<double>(bin) +
                              static_cast<double>(rest) / static_cast<double>(histogram[bin])) /
                                 static_cast<double>(histogram.size());
    }
    return steps;
}

// All dots print the same area, however many pixels they have; only the darkest tones, below the blend point,
// make up for the difference.
struct DotSteps {
    std::array<double, 255> uninked; // share of each level
    double expected;                 // pixels of a dot
    double blend;
    double noise;

    SHlfGenSteps Calc(std::span<const double> samples, double rounding) const {
        const auto count = static_cast<double>(samples.size());
        SHlfGenSteps steps;
        steps.back() = SHlfGen_aboveAll;
        for (std::size_t level = 0; level < 255; ++level) {
            const auto room = static_cast<double>(std::max<std::size_t>(std::min(level, 255 - level), 1));
            const double d = noise > room ? room * (rounding - 0.5) / noise + 0.5 : rounding,
                         p = uninked[level];
            const double k = p >= blend ? d + count - (1 - p) * expected
                                        : d + p * (count - (1 - blend) * expected) / blend;
            if (!(k >= 1) || samples.empty()) {
                steps[level] = SHlfGen_belowAll;
            } else if (k >= count) {
                steps[level] = 2 * samples.back();
            } else {
                const auto first = static_cast<std::size_t>(k);
                steps[level] = (samples[first - 1] + samples[first]) / 2;
            }
        }
        return steps;
    }
};

} // namespace

double SHlfGenSampler::CalcDot2(double x, double y) {
    if (!layout_) return CalcDot(x, y);
    SHlfGenPoint p = SHlfGen_Map(transform_, x, y);
    const std::int32_t i = SHlfGen_MapToSpotSpace(p.x), j = SHlfGen_MapToSpotSpace(p.y);
    if (i != lastI_ || j != lastJ_)
        SHybScr_GetDotCenter(*layout_, {lastI_ = i, lastJ_ = j}, correction_, offset_);
    p = {Warp(p.x, correction_.x), Warp(p.y, correction_.y)};
    // The cores of snapped dots are that of the first one, to the last bit.
    if (std::fabs(p.x) <= core && std::fabs(p.y) <= core && (offset_.x != 0 || offset_.y != 0))
        p = SHlfGen_Map(transform_, x - offset_.x, y - offset_.y);
    return 1 - spot_(p.x, p.y, size_);
}

Planes SHlfGen_GenerateRawRaster(const SHlfGenScreen& screen, SHlfGenDisturb disturb) {
    Planes cell(screen.size, 1);
    if (!cell) return cell;
    SHlfGenSampler sampler(screen, SHlfGenOffset::Odd);
    std::optional<SHybScrTemplate> layout;
    if (MovesDots(screen, disturb)) {
        layout = SHybScr_CreateDotLayoutTemplate(screen.size, sampler.transform());
        if (!layout) return {};
        MoveDots(screen, *layout, sampler);
    }
    constexpr std::size_t lastBin = 12221;
    std::vector<std::int64_t> histogram(lastBin + 1);
    ForEachValue(screen.size, sampler, [&](std::int32_t, std::int32_t, double value) {
        ++histogram[static_cast<std::size_t>(std::clamp(value, 0.0, 1.0) * lastBin)];
    });
    const SHlfGenSteps steps = CreateDistrCompensation(histogram, screen.gradation);
    ForEachValue(screen.size, sampler, [&](std::int32_t x, std::int32_t y, double value) {
        cell.row(y)[x] = SHlfGen_GreyLookup(steps, value);
    });
    return sampler.failed() ? Planes() : std::move(cell);
}

Planes SHlfGen_GenerateRawRaster2(const SHlfGenScreen& screen, SHlfGenDisturb disturb) {
    Planes cell(screen.size, 1);
    if (!cell) return cell;
    SHlfGenSampler sampler(screen, SHlfGenOffset::Odd);
    std::optional<SHybScrTemplate> layout = SHybScr_CreateDotLayoutTemplate(screen.size, sampler.transform());
    if (!layout) return {};
    if (MovesDots(screen, disturb)) MoveDots(screen, *layout, sampler);

    DotSteps dotSteps{.expected = std::fabs(screen.vectors.det()),
                      .blend = screen.spot.function == SHlfGen_EllipsePDFSpot ? 0.5 : 0.2,
                      .noise = IsSnapped(screen) ? 0 : SHlfGen_irregNoise};
    const bool neutral = SRGrada_IsNeutral(screen.gradation);
    for (std::size_t level = 0; level < 255; ++level) {
        const double share = static_cast<double>(level) / 255;
        dotSteps.uninked[level] = neutral ? share : 1 - SRGrada_Value(screen.gradation, 1 - share);
    }
    if (screen.wall > 0) {
        double inDots = 0;
        ForEachValue(screen.size, sampler, [&](std::int32_t, std::int32_t, double) { ++inDots; });
        dotSteps.expected = inDots / static_cast<double>(layout->indices.size());
    }

    std::vector<std::pair<std::uint8_t*, double>> pixels;
    std::vector<double> samples;
    for (const SHybScrIndex index : layout->indices) {
        pixels.clear();
        samples.clear();
        const auto sample = [&](std::int32_t x, std::int32_t y) {
            const double value = sampler.CalcDot2(x, y);
            if (!SHlfGenSampler::IsInDot(value)) return;
            pixels.emplace_back(cell.row(Wrapped(y, cell.height())) + Wrapped(x, cell.width()), value);
            samples.push_back(value);
        };
        SHlfGen_ForEachPixelOfDot(sampler.transform(), screen.vectors, index.i - layout->least.i,
                                  index.j - layout->least.j, sample);
        std::ranges::sort(samples);
        const SHlfGenSteps steps =
            dotSteps.Calc(samples, (SHybScr_GenerateRandom(*layout) - 0.5) * dotSteps.noise + 0.5);
        for (const auto& [pixel, value] : pixels) *pixel = SHlfGen_GreyLookup(steps, value);
    }
    return sampler.failed() ? Planes() : std::move(cell);
}

// The pixels keep their order by level. Within a level they are taken in a staircase, not row by row.
void SHlfGen_LevelRaster(Planes& cell, const SRGrada* gradation) {
    if (!cell) return;
    std::array<std::int64_t, 257> rank{}; // of each level's next pixel
    for (const std::uint8_t level : cell.plane(0)) rank[level + 1u] += level != 0;
    std::partial_sum(rank.begin(), rank.end(), rank.begin());

    const auto total = static_cast<double>(rank.back());
    const double full = SHlfGen_Graded(gradation, 1);
    std::array<std::int64_t, 255> ends{}; // of the new levels' ranks; 255 takes the rest
    for (std::size_t level = 1; level < ends.size(); ++level) {
        const double share = static_cast<double>(level) / 255;
        const double graded = full >= 0.01 ? 1 - SHlfGen_Graded(gradation, 1 - share) * full : share;
        ends[level] = std::max(ends[level - 1], static_cast<std::int64_t>(graded * total + 0.5));
    }
    const auto level = [&](std::int32_t x, std::int32_t y) {
        std::uint8_t& pixel = cell.row(y)[x];
        if (pixel != 0)
            pixel = static_cast<std::uint8_t>(std::ranges::upper_bound(ends, rank[pixel]++) - ends.begin());
    };
    for (std::int32_t k = 0; k < std::min(cell.width(), cell.height()); ++k) {
        for (std::int32_t x = k; x < cell.width(); ++x) level(x, k);
        for (std::int32_t y = k + 1; y < cell.height(); ++y) level(k, y);
    }
}
