#include "screening/cells/SVarioScr.h"

#include "screening/cells/SHybScr.h"

#include <algorithm>

namespace {

constexpr std::int32_t none = -1;

struct Dot {
    std::int32_t vanishLevel = none;
    std::int32_t fillLevel = none;
    bool large = false;
    double value = 0; // while errors are diffused
};

// The rectangle around a layout's field. Positions that the field lacks show the dots that they fold onto.
class DotArray {
public:
    explicit DotArray(const SHybScrTemplate& layout)
        : width_(layout.fieldWidth), height_(layout.fieldHeight), dots_(layout.field.size()) {
        for (std::int32_t y = 0; y < height_; ++y)
            for (std::int32_t x = 0; x < width_; ++x)
                positions_.push_back(&dots_[layout.place(SHybScr_GetDotIndex(layout, {x, y}))]);
    }

    std::span<Dot* const> positions() const { return positions_; }
    Dot& GetDot(std::int32_t x, std::int32_t y) {
        return *positions_[static_cast<std::size_t>(Wrapped(y, height_) * width_ + Wrapped(x, width_))];
    }

    // Floyd and Steinberg's way: decide says whether a dot counts as 1, so that this share of them does.
    void Diffuse(double share, auto decide) {
        for (Dot* dot : positions_) dot->value = share;
        for (std::int32_t y = 0; y < height_; ++y) {
            for (std::int32_t x = 0; x < width_; ++x) {
                Dot& dot = GetDot(x, y);
                const double target = decide(dot) ? 1 : 0, error = std::exchange(dot.value, target) - target;
                GetDot(x + 1, y).value += error * 7 / 16;
                GetDot(x - 1, y + 1).value += error * 3 / 16;
                GetDot(x, y + 1).value += error * 5 / 16;
                GetDot(x + 1, y + 1).value += error / 16;
            }
        }
    }

private:
    std::int32_t width_, height_;
    std::vector<Dot> dots_;
    std::vector<Dot*> positions_;
};

// From the vanish level on all dots have about the area of the first one there.
void CalcVanishLevels(DotArray& dots, SHybScrTemplate& layout, std::int32_t vanish, std::int64_t dotArea,
                      const SRGrada* gradation) {
    const double pixels = static_cast<double>(layout.size.x) * layout.size.y;
    for (std::int32_t level = vanish; level <= 255; ++level) {
        const auto inked =
            static_cast<std::int64_t>(SHlfGen_Graded(gradation, (255 - level) / 255.0) * pixels + 0.5);
        const auto wanted = static_cast<double>(dotArea == 0 ? 0 : inked / dotArea);
        // Off 0 and 45 degrees there are more positions than dots, so light highlights come out lighter. That
        // stays: a site's measured curves may make up for it.
        dots.Diffuse(wanted / static_cast<double>(dots.positions().size()), [&](Dot& dot) {
            if (dot.vanishLevel == none && !(dot.value > 0.4 + SHybScr_GenerateRandom(layout) / 5))
                dot.vanishLevel = level;
            return dot.vanishLevel == none;
        });
    }
}

// Towards the darker levels ever more of the gaps get a fill dot.
void CalcFillLevels(DotArray& dots, SHybScrTemplate& layout, const SVarioScrLevels& levels) {
    const double span = levels.fillStart - levels.vanish;
    for (std::int32_t level = levels.fillStart; level >= levels.vanish; --level) {
        const auto isGap = [&](const Dot* dot) {
            return dot->vanishLevel != none && dot->vanishLevel <= level;
        };
        double gaps = 0, filled = 0;
        for (const Dot* dot : dots.positions()) {
            gaps += isGap(dot);
            filled += isGap(dot) && dot->fillLevel >= level;
        }
        const double progress = span > 0 ? (levels.fillStart - level) / span : 1;
        const double rate = progress * (levels.endFillRate - levels.startFillRate) + levels.startFillRate;
        for (Dot* dot : dots.positions())
            if (isGap(dot) && dot->fillLevel == none &&
                (rate * gaps - filled) / (gaps - filled) >= SHybScr_GenerateRandom(layout))
                dot->fillLevel = level;
    }
}

// The level of a pixel in a dot that doesn't vanish: the least dot lasts to the end.
std::int32_t SizedLevel(std::int32_t level, std::int32_t minLevel, std::int32_t vanish) {
    return level < vanish ? level : minLevel == 0 ? 255 : std::min(level + 254 - minLevel, 255);
}

// The same in a fill dot, which grows from its least size to its largest.
std::int32_t FillLevel(std::int32_t level, const SVarioScrLevels& levels) {
    const std::int32_t start = levels.fillStart + 1, core = std::min(levels.minFill + 1, 255);
    if (level >= core) return start;
    const double share = static_cast<double>(core - level) / (core - levels.maxFill);
    return std::clamp(start - static_cast<std::int32_t>(share * (start - levels.vanish) + 0.5), 0, 255);
}

std::int32_t NewLevel(std::int32_t level, const Dot& dot, const SVarioScrLevels& levels) {
    const std::int32_t sized = SizedLevel(level, dot.large ? levels.minDot2 : levels.minDot, levels.vanish);
    if (dot.vanishLevel == none || sized <= dot.vanishLevel) return sized;
    if (levels.mode == SHlfGenVarioMode::FillUp && level > levels.minFill) return 255;
    if (dot.fillLevel < dot.vanishLevel || level <= levels.maxFill) return dot.vanishLevel;
    return std::clamp(FillLevel(level, levels), dot.vanishLevel, dot.fillLevel + 1);
}

} // namespace

std::string_view SVarioScr_VarioModeToString(SHlfGenVarioMode mode) {
    constexpr std::string_view names[] = {"none", "hybrid", "vario", "vario +", "vario ++"};
    return mode <= SHlfGenVarioMode::FillUpGradually ? names[static_cast<std::size_t>(mode)] : "unknown";
}

Planes SVarioScr_CalcVario(const Planes& cell, const SHlfGenVectors& vectors,
                           const SVarioScrLevels& givenLevels, const SRGrada* gradation) {
    if (cell.channels() != 1) return {};
    auto layout =
        SHybScr_CreateDotLayoutTemplate(cell.size(), SHlfGen_CreateTransform(SHlfGenOffset::Odd, vectors));
    if (!layout) return {};
    SVarioScrLevels levels = givenLevels;
    levels.fillStart = std::min(levels.fillStart, 254);
    const auto forEachPixel = [&](SHybScrIndex index, auto visit) {
        SHlfGen_ForEachPixelOfDot(layout->transform, vectors, index.i - layout->least.i,
                                  index.j - layout->least.j, [&](std::int32_t x, std::int32_t y) {
                                      visit(Wrapped(x, cell.width()), Wrapped(y, cell.height()));
                                  });
    };

    DotArray dots(*layout);
    if (levels.mode >= SHlfGenVarioMode::Vario)
        dots.Diffuse(levels.minDotMix, [](Dot& dot) { return dot.large = dot.value >= 0.5; });
    std::int64_t dotArea = 0;
    forEachPixel(layout->indices.front(),
                 [&](std::int32_t x, std::int32_t y) { dotArea += cell.row(y)[x] > levels.vanish; });
    CalcVanishLevels(dots, *layout, levels.vanish, dotArea, gradation);
    if (levels.mode == SHlfGenVarioMode::FillUpGradually) CalcFillLevels(dots, *layout, levels);

    Planes result = cell;
    for (const SHybScrIndex index : layout->indices) {
        const Dot& dot = dots.GetDot(index.i, index.j);
        forEachPixel(index, [&](std::int32_t x, std::int32_t y) {
            result.row(y)[x] = static_cast<std::uint8_t>(NewLevel(cell.row(y)[x], dot, levels));
        });
    }
    return result;
}
