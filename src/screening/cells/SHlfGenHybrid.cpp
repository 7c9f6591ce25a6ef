// Cells that are built on an ordinary one: hybrid, double-dot and vario.
#include "screening/cells/SHybScr.h"
#include "screening/cells/SVarioScr.h"

#include <algorithm>
#include <numbers>

namespace {

using std::numbers::pi;

// In spot space, where a cell has the area 4.
struct FullDot {
    double radius = 1, area = 4;

    FullDot(double wall, bool round) {
        if (!(wall > 0)) return;
        radius = 1 - wall;
        area = radius * radius * (round ? pi : 4);
    }
    double CoverageOf(double size) const { return size * size * pi / area; }
};

bool CalcHybridValues(const SHlfGenScreen& screen, const SHlfGenHybrid& hybrid, SHybScrHybrid& values) {
    if (hybrid.shape != SHlfGenShape::Circle && hybrid.shape != SHlfGenShape::RoundedSquare) return false;
    const FullDot full(screen.wall, hybrid.shape == SHlfGenShape::Circle);
    values = {.topLevel = hybrid.opaqueWhite ? 254 : 255, .minDot = hybrid.minDot};
    if (!(hybrid.minDot < full.radius) ||
        !SHlfGen_LevelOfCoverage(screen.gradation, full.CoverageOf(hybrid.minDot), values.minLevel))
        return false;
    values.hybridLevel = std::clamp(hybrid.level, 0, values.minLevel);
    values.radius =
        std::sqrt(SHlfGen_Graded(screen.gradation, (255 - values.hybridLevel) / 255.0) * full.area / pi);
    if (values.radius < full.radius) return true;
    values.radius = full.radius; // dots can't move while they touch
    return SHlfGen_LevelOfCoverage(screen.gradation, std::min(full.CoverageOf(full.radius), 1.0),
                                   values.hybridLevel);
}

Planes HybridCell(SHlfGenScreen screen, const SHlfGenHybrid& hybrid) {
    SHybScrHybrid values;
    if (!CalcHybridValues(screen, hybrid, values)) return {};
    screen.spot = SHlfGen_GetStdRasterFunc(hybrid.shape, screen.wall > 0);
    screen.hexagon = false;
    const Planes cell = SHlfGen_GenerateCell(screen, SHlfGenDisturb::No);
    if (!cell) return {};
    auto layout = SHybScr_CreateTemplate(
        screen.size,
        SHlfGen_CreateTransform(SHlfGen_OffsetMode(screen.form, false, screen.wall), screen.vectors), values);
    if (!layout) return {};
    if (!SRGrada_IsNeutral(screen.gradation)) SHybScr_SetGrada(*layout, screen.gradation);
    return SHybScr_CalcHybrid(*layout, cell);
}

// How many levels the odd dots give away in the shadows, so that a hole of that size stays open.
bool DoubleDotLevels(SHlfGenShape shape, double wall, double size, std::int32_t& levels) {
    using enum SHlfGenShape;
    const FullDot full(wall, shape == Circle || shape == Ellipse || shape == OffsetEllipse ||
                                 shape == RezizEllipse);
    levels = 0;
    if (size <= 0) return true;
    if (!(size < full.radius)) return false;
    levels = 255 - static_cast<std::int32_t>(255 - full.CoverageOf(size) * 255);
    return true;
}

// From the levels of a neutral cell to those that print the same through the gradation.
bool InverseLevels(const SRGrada* gradation, std::array<std::uint8_t, 256>& levels) {
    for (std::size_t level = 0; level < levels.size(); ++level) {
        double coverage = 1 - static_cast<double>(level) / 255;
        if (gradation) {
            coverage = std::min(std::max(coverage, SRGrada_Value(gradation, 0)), SRGrada_Value(gradation, 1));
            if (!SRGrada_InvValue(gradation, coverage, coverage)) return false;
        }
        levels[level] = static_cast<std::uint8_t>((1 - coverage) * 255 + 0.5);
    }
    return true;
}

bool IsOddDot(const SHlfGenVectors& v, std::int32_t x, std::int32_t y) {
    return (FloorToInt((y * v.dX1 - x * v.dY1) / v.det() + 0.5) +
            FloorToInt((x * v.dY2 - y * v.dX2) / v.det() + 0.5)) &
           1;
}

bool CalcVarioValues(const SRGrada* gradation, const SHlfGenVario& vario, double frequency,
                     SVarioScrLevels& levels) {
    levels = {vario.mode, vario.minDotMix, vario.startFillRate, vario.endFillRate};
    const auto level = [&](double micrometres, std::int32_t& result) {
        const double diameter = micrometres * frequency / 10000;
        return SHlfGen_LevelOfCoverage(gradation, pi * diameter * diameter / 4, result);
    };
    return level(vario.minDotSize, levels.minDot) && level(vario.minDotSize2, levels.minDot2) &&
           level(vario.minFillDotSize, levels.minFill) && level(vario.maxFillDotSize, levels.maxFill) &&
           level(vario.fillStartSize, levels.fillStart) && level(vario.vanishDotSize, levels.vanish);
}

} // namespace

Owned<SImagBuf> SHlfGen_GenerateHybRaster(const SHlfGenScreen& screen, const SHlfGenHybrid& hybrid) {
    return HybridCell(screen, hybrid).ToBuffer();
}

Owned<SImagBuf> SHlfGen_GenerateDoubleDotRaster(const SHlfGenScreen& screen, const SHlfGenHybrid& hybrid,
                                                double doubleDotSize) {
    std::int32_t given = 0;
    std::array<std::uint8_t, 256> graded;
    if (screen.hexagon || !DoubleDotLevels(hybrid.shape, screen.wall, doubleDotSize, given) ||
        !InverseLevels(screen.gradation, graded))
        return nullptr;

    SHlfGenScreen neutral = screen;
    neutral.gradation = nullptr;
    SHlfGenHybrid light = hybrid; // the odd dots go through their tones twice as fast
    light.level = 255 - std::min(2 * (255 - hybrid.level), 127);
    const Planes even = SHlfGen_GenerateCell(neutral, SHlfGenDisturb::Yes);
    const Planes odd = hybrid.level == 255 ? even : HybridCell(neutral, light);
    if (!even || !odd) return nullptr;

    const double share = given / 255.0;
    const auto dark = [&](std::int32_t level, double ofRange) {
        return graded[static_cast<std::size_t>(level / 255.0 / (2 * ofRange) * 255 + 0.5)];
    };
    Planes result(screen.size, odd.channels() + 2);
    std::vector<std::uint8_t> levels;
    for (std::int32_t y = 0; y < result.height(); ++y) {
        for (std::int32_t x = 0; x < result.width(); ++x) {
            if (!IsOddDot(screen.vectors, x, y)) {
                if (const std::int32_t level = even.row(y)[x]; level != 0)
                    result.row(y)[x] = level < 255 - given ? dark(level, 1 - share) : graded[127];
                continue;
            }
            levels.clear();
            for (std::int32_t channel = 0; channel < odd.channels(); ++channel) {
                const std::size_t level = odd.row(y, channel)[x];
                levels.push_back(level == 0 ? 0 : graded[(level + 1) / 2 + 127]);
            }
            if (const std::int32_t level = odd.row(y)[x]; level != 0 && level < given) {
                const auto place =
                    std::find_if(levels.begin() + 1, levels.end(), [&](auto l) { return l <= graded[127]; });
                levels.insert(place, {graded[127], dark(level, share)});
            }
            for (std::int32_t channel = 0; const std::uint8_t level : levels)
                result.row(y, channel++)[x] = level;
        }
    }
    return result.ToBuffer();
}

Owned<SImagBuf> SHlfGen_GenerateVarioRaster(const SHlfGenSupercell& cell, const SRGrada* gradation,
                                            const SHlfGenVario& vario) {
    SVarioScrLevels levels;
    if (!CalcVarioValues(gradation, vario, cell.frequency, levels)) return nullptr;
    const SHlfGenScreen screen{.size = cell.size,
                               .vectors = cell.vectors,
                               .form = SHlfGenForm::IrregularPlus,
                               .spot = SHlfGen_GetStdRasterFunc(SHlfGenShape::Circle, false),
                               .gradation = gradation};
    return SVarioScr_CalcVario(SHlfGen_GenerateCell(screen, SHlfGenDisturb::Yes), cell.vectors, levels,
                               gradation)
        .ToBuffer();
}
