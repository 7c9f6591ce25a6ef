// The order in which the dots of a hybrid screen vanish, and the levels at which its pixels switch.
#include "screening/cells/SHybScr.h"

#include <algorithm>
#include <queue>

namespace {

// Lets the dot in the densest neighbourhood vanish, again and again. Only the dots that had it as a neighbour
// are looked at after each.
class Fading {
public:
    explicit Fading(SHybScrTemplate& layout)
        : layout_(layout), maxRadius_(SHybScr_FindMaxSearchRadius(layout)), elements_(layout.field.size()),
          left_(layout.indices) {}

    std::size_t remaining() const { return left_.size(); }

    void LetVanish(std::size_t count, std::int32_t level) {
        level_ = level;
        scale_ = (level - layout_.hybrid.hybridLevel) / (255.0 - layout_.hybrid.hybridLevel);
        densest_ = {};
        for (const SHybScrIndex index : left_) {
            At(index).count = 0;
            At(index).watchers.clear();
        }
        for (const SHybScrIndex index : left_) CalcDensity(index);
        while (count > 0) {
            const Entry top = densest_.top();
            densest_.pop();
            if (!Lives(top.place) || elements_[top.place].density != top.density) continue; // outdated
            layout_.field[top.place].vanishLevel = level;
            if (--count == 0) break;
            for (const SHybScrIndex watcher : elements_[top.place].watchers)
                if (Lives(layout_.place(watcher))) CalcDensity(watcher);
        }
        std::erase_if(left_, [&](SHybScrIndex index) { return !Lives(layout_.place(index)); });
    }

private:
    static constexpr std::size_t kept = 9, counted = 7; // of the nearest neighbours

    struct Neighbour {
        double distance; // squared
        std::size_t place;
    };
    struct Element {
        std::array<Neighbour, kept> nearest;
        std::size_t count = 0;
        std::int32_t firstRing = 1; // those inside it are empty
        double density = 0;
        std::vector<SHybScrIndex> watchers; // the dots that have, or had, this one among their nearest
    };
    struct Entry {
        double density;
        std::size_t place;
        auto operator<=>(const Entry&) const = default;
    };

    Element& At(SHybScrIndex index) { return elements_[layout_.place(index)]; }
    bool Lives(std::size_t place) const { return layout_.field[place].vanishLevel > level_; }

    void CalcDensity(SHybScrIndex index) {
        Element& e = At(index);
        const auto living = std::remove_if(e.nearest.begin(), e.nearest.begin() + e.count,
                                           [&](const Neighbour& n) { return !Lives(n.place); });
        e.count = static_cast<std::size_t>(living - e.nearest.begin());
        if (e.count < counted) FindNearest(index, e);
        e.density = 0;
        for (std::size_t n = 0; n < std::min(e.count, counted); ++n) e.density += 1 / e.nearest[n].distance;
        densest_.push({e.density, layout_.place(index)});
    }

    void FindNearest(SHybScrIndex index, Element& e) {
        const SHybScrDot& self = layout_.field[layout_.place(index)];
        const SHlfGenPoint own{scale_ * self.dx, scale_ * self.dy};
        const auto measure = [&](std::int32_t di, std::int32_t dj) {
            const std::size_t place =
                layout_.place(SHybScr_GetDotIndex(layout_, {index.i + di, index.j + dj}));
            if (!Lives(place)) return;
            const double x = 2 * di + scale_ * layout_.field[place].dx - own.x;
            const double y = 2 * dj + scale_ * layout_.field[place].dy - own.y;
            Enter(e, {x * x + y * y, place});
        };
        const auto complete = [&](std::int32_t r) {
            const double x = 2 * r - std::fabs(own.x), y = 2 * r - std::fabs(own.y);
            return e.count == kept && e.nearest.back().distance <= x * x + y * y;
        };

        e.count = 0;
        std::int32_t r = e.firstRing;
        for (; r <= maxRadius_ && !complete(r); ++r) {
            for (std::int32_t dj = -r; dj <= r; ++dj) {
                measure(-r, dj);
                measure(r, dj);
            }
            for (std::int32_t di = 1 - r; di < r; ++di) {
                measure(di, -r);
                measure(di, r);
            }
            if (e.count == 0) e.firstRing = r + 1;
        }
        if (!complete(r)) {
            e.count = 0;
            e.firstRing = maxRadius_ + 1;
            for (const SHybScrIndex other : left_) {
                if (other == index || !Lives(layout_.place(other))) continue;
                const auto way =
                    SHybScr_NormalizeDotCoord(layout_, {other.i - index.i, other.j - index.j}, true);
                measure(way.i, way.j);
            }
        }
        for (std::size_t n = 0; n < e.count; ++n) elements_[e.nearest[n].place].watchers.push_back(index);
    }

    static void Enter(Element& e, Neighbour neighbour) {
        if (e.count == kept && !(neighbour.distance < e.nearest.back().distance)) return;
        std::size_t n = e.count == kept ? kept - 1 : e.count++;
        for (; n > 0 && e.nearest[n - 1].distance > neighbour.distance; --n) e.nearest[n] = e.nearest[n - 1];
        e.nearest[n] = neighbour;
    }

    SHybScrTemplate& layout_;
    std::int32_t maxRadius_;
    std::vector<Element> elements_; // by their places in the field
    std::vector<SHybScrIndex> left_;
    std::priority_queue<Entry> densest_;
    std::int32_t level_ = 0;
    double scale_ = 0; // how much of their way the dots have gone at this level
};

void FadeOut(SHybScrTemplate& layout, const SRGrada* gradation) {
    const std::int32_t minLevel = layout.hybrid.minLevel, top = layout.hybrid.topLevel;
    const double base = SHlfGen_Graded(gradation, (255 - minLevel) / 255.0);
    Fading fading(layout);
    for (std::int32_t level = minLevel + 1; level < top; ++level) {
        const double coverage =
            SHlfGen_Graded(gradation, (top - level) * (255 - minLevel) / ((top - minLevel) * 255.0));
        const double wanted = std::floor(coverage / base * static_cast<double>(layout.indices.size()) + 0.5);
        if (wanted < static_cast<double>(fading.remaining()))
            fading.LetVanish(fading.remaining() - static_cast<std::size_t>(wanted), level);
    }
}

// Levels from one to below another.
struct Range {
    double from = 0, to = 0;
};

// Where a t² + b t + c is below 0.
bool SolveQuadEquation(double a, double b, double c, double& t1, double& t2) {
    const double q = b / 2 / a, discriminant = q * q - c / a;
    if (discriminant < 1e-20) return false;
    t1 = -q - std::sqrt(discriminant);
    t2 = std::sqrt(discriminant) - q;
    return true;
}

// A dot goes its way while t runs from 0 at the hybrid level to 1 at white. Its area shrinks evenly at first.
struct Motion {
    double hybridLevel, minLevel, span, radius2, minDot2;
    double end = 0, shrinking = 0; // the t of the least size, and the change of the squared radius with t

    explicit Motion(const SHybScrHybrid& h)
        : hybridLevel(h.hybridLevel), minLevel(h.minLevel), span(255 - hybridLevel),
          radius2(h.radius * h.radius), minDot2(h.minDot * h.minDot) {
        if (minLevel <= hybridLevel) return;
        end = (minLevel - hybridLevel) / span;
        shrinking = (minDot2 - radius2) / end;
    }

    // The squared way of the dot, the squared distance of the pixel, and the product of both vectors.
    Range ShrinkRange(double way2, double distance2, double product) const {
        if (end == 0) return {};
        double t1 = 0, t2 = 0;
        if (way2 < 1e-6)
            t2 = (distance2 - radius2) / shrinking;
        else if (!SolveQuadEquation(way2, -(2 * product + shrinking), distance2 - radius2, t1, t2))
            return {};
        if (!(t2 > 0) || t1 >= end) return {};
        return {t1 > 0 ? std::ceil(t1 * span + hybridLevel) : hybridLevel,
                t2 < end ? std::min(std::trunc(t2 * span + hybridLevel) + 1, minLevel) : minLevel};
    }

    Range VanishRange(double way2, double distance2, double product, double vanishLevel) const {
        if (way2 < 1e-6) return distance2 < minDot2 ? Range{minLevel, vanishLevel} : Range{};
        double t1, t2;
        if (!SolveQuadEquation(way2, -2 * product, distance2 - minDot2, t1, t2)) return {};
        const double enters = span * t1 + hybridLevel, leaves = span * t2 + hybridLevel;
        if (enters >= vanishLevel || minLevel >= leaves) return {};
        return {std::max(minLevel, std::ceil(enters)),
                leaves >= vanishLevel ? vanishLevel : std::trunc(leaves) + 1};
    }
};

} // namespace

std::optional<SHybScrTemplate> SHybScr_CreateTemplate(SHlfGenSize size, const STrans2DMatrix& transform,
                                                      const SHybScrHybrid& hybrid) {
    std::optional<SHybScrTemplate> layout = SHybScr_CreateDotLayoutTemplate(size, transform);
    if (!layout) return layout;
    layout->hybrid = hybrid;
    SHybScr_SetGrada(*layout, nullptr);
    return layout;
}

void SHybScr_SetGrada(SHybScrTemplate& layout, const SRGrada* gradation) {
    SHybScr_InitDotField(layout);
    FadeOut(layout, gradation);
}

Planes SHybScr_CalcHybrid(const SHybScrTemplate& layout, const Planes& cell) {
    if (cell.channels() != 1 || cell.size() != layout.size) return {};
    constexpr std::int32_t mostSwitches = 5;
    Planes result(cell.size(), mostSwitches);
    if (!result) return result;

    const Motion motion(layout.hybrid);
    SHybScrIndex current;
    const auto find = [&] {
        return &SHybScr_GetDot(layout, {current.i - layout.least.i, current.j - layout.least.j});
    };
    const SHybScrDot* dot = find();
    std::int32_t longest = 1;
    for (std::int32_t y = 0; y < cell.height(); ++y) {
        for (std::int32_t x = 0; x < cell.width(); ++x) {
            const SHlfGenPoint p = SHlfGen_Map(layout.transform, x, y);
            const SHybScrIndex index{FloorToInt((p.x + 1) / 2), FloorToInt((p.y + 1) / 2)};
            if (std::exchange(current, index) != index) dot = find();
            const double u = p.x - 2 * index.i, v = p.y - 2 * index.j;
            const double way2 = dot->dx * dot->dx + dot->dy * dot->dy, product = u * dot->dx + v * dot->dy;

            double switches[mostSwitches] = {std::min<double>(cell.row(y)[x], motion.hybridLevel)};
            std::int32_t last = 0;
            for (const Range range : {motion.ShrinkRange(way2, u * u + v * v, product),
                                      motion.VanishRange(way2, u * u + v * v, product, dot->vanishLevel)}) {
                if (range.from >= range.to) continue;
                if (switches[last] < range.from) {
                    switches[last + 1] = range.from;
                    last += 2;
                }
                switches[last] = range.to;
            }
            for (std::int32_t channel = 0; channel <= last; ++channel)
                result.row(y, channel)[x] = static_cast<std::uint8_t>(switches[last - channel]);
            longest = std::max(longest, last + 1);
        }
    }
    result.KeepChannels(longest);
    return result;
}
