// Lets raster areas share a pass.
#include "production/layouts/FLRAreaParts.h"

#include "production/FLConfig.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

constexpr double tiny = FLRArea_tiny;
constexpr double infinite = std::numeric_limits<double>::infinity();
constexpr std::size_t mostAreas = 1024; // they are compared in pairs

bool SwitchedOn() {
    static const bool on = [] {
        FLConfigSettings settings;
        FLConfig_LoadSettings(settings);
        return settings.areaOptimize;
    }();
    return on;
}

// ---- Rectangles ----------------------------------------------------------------------------------------

bool Intersect(const SGeo2DRect& a, const SGeo2DRect& b) {
    SGeo2DRect common;
    return SGeo2D_Intersect(a, b, common);
}

bool IsInside(const SGeo2DRect& a, const SGeo2DRect& b) {
    return a.x >= b.x && a.y >= b.y && a.x + a.width <= b.x + b.width && a.y + a.height <= b.y + b.height;
}

bool Overlap(double a, double aLength, double b, double bLength) {
    return b + bLength >= a + tiny && a + aLength - tiny >= b;
}

double Gap(double a, double aLength, double b, double bLength) {
    return std::max({b - (a + aLength), a - (b + bLength), 0.0});
}

// Between the edges of those that face each other, else between the centres.
double Distance(const SGeo2DRect& a, const SGeo2DRect& b) {
    if (Overlap(a.x, a.width, b.x, b.width)) return Gap(a.y, a.height, b.y, b.height);
    if (Overlap(a.y, a.height, b.y, b.height)) return Gap(a.x, a.width, b.x, b.width);
    const double dx = a.x + a.width / 2 - (b.x + b.width / 2), dy = a.y + a.height / 2 - (b.y + b.height / 2);
    return std::sqrt(dx * dx + dy * dy);
}

double VerticalEdgeDistance(const SGeo2DRect& a, const SGeo2DRect& b) {
    const double aTop = a.y + a.height, bTop = b.y + b.height;
    return std::min({std::abs(a.y - b.y), std::abs(a.y - bTop), std::abs(aTop - b.y), std::abs(aTop - bTop)});
}

// ---- Areas ---------------------------------------------------------------------------------------------

bool Compatible(const FLRasterArea& a, const FLRasterArea& b) {
    return a.layerCount == b.layerCount && FLRArea_EqualResolutions(a.imageResolution, b.imageResolution) &&
           FLRArea_EqualResolutions(a.outputResolution, b.outputResolution);
}

void ChangeResolution(FLRAreaEntry& area, const FLRasterArea& model, const SGeo2DRect& page) {
    area.adaptable = false;
    if (Compatible(area, model)) return; // a seamless set might not find the same resolution again
    const FLScreenResolution image = model.imageResolution, output = model.outputResolution;
    for (FLSubArea& subArea : area.subAreas) {
        FLScreen& screen = subArea.screen;
        if (screen.type == FLScreenType::Halftone) // a set's x is the page's y
            FLScreen_SetResolution(screen, {image.y, image.x}, output.y);
        else
            FLScreen_SetResolution(screen, image, output.x);
        FLScreenResolution own, ownOutput;
        const bool fits =
            FLScreen_QueryResolution(screen, false, {1, 1}, own, ownOutput, page.width, page.height) &&
            FLRArea_EqualResolutions(own, image);
        if (SHlfScrSetDescriptor set;
            (!fits || area.layerCount != model.layerCount) && FLScreen_GetHalftoneSetValues(screen, set)) {
            if (!fits) set.seamless = SHlfScrSeamless::No; // its dots can't close around the drum here
            set.layer.count = model.layerCount;
            FLScreen_SetHalftoneSetValues(screen, set);
        }
    }
    area.imageResolution = model.imageResolution;
    area.outputResolution = model.outputResolution;
    area.layerCount = model.layerCount;
}

// An area that has joined another keeps its place, so that the indices hold, but has no sub-areas.
class Optimizer {
public:
    Optimizer(std::vector<FLRAreaEntry>& areas, const SGeo2DRect& page) : areas_(areas), page_(page) {}

    void Run() {
        for (std::size_t i = 0; i < areas_.size(); ++i)
            if (Exists(i) && areas_[i].plain && areas_[i].adaptable) JoinClosestSeparation(i);
        for (std::size_t i = 0; i < areas_.size(); ++i) {
            if (!Exists(i) || areas_[i].plain) continue;
            // A column that was begun goes before a new one.
            if (!TakeIn(i, VertClosestArea(i, 0, i, 2)))
                TakeIn(i, VertClosestArea(i, i + 1, areas_.size(), 1));
        }
    }

private:
    struct Union {
        SGeo2DRect rect;
        std::vector<bool> merged; // the further areas that it takes in
    };

    bool Exists(std::size_t i) const { return !areas_[i].subAreas.empty(); }

    // Of two areas, at the second one's resolution, and grown by all that is in its way. None when one of
    // those needs another resolution.
    std::optional<Union> UnionOf(std::size_t i, std::size_t j) {
        Union result{SGeo2D_Union(areas_[i].rect, areas_[j].rect), std::vector<bool>(areas_.size())};
        for (bool grown = true; std::exchange(grown, false);) {
            for (std::size_t k = 0; k < areas_.size(); ++k) {
                FLRAreaEntry& area = areas_[k];
                if (k == i || k == j || !Exists(k) || result.merged[k] || !Intersect(area.rect, result.rect))
                    continue;
                if (area.adaptable) ChangeResolution(area, areas_[j], page_);
                if (!Compatible(area, areas_[j])) return std::nullopt;
                result.rect = SGeo2D_Union(area.rect, result.rect);
                result.merged[k] = grown = true;
            }
        }
        return result;
    }

    void Merge(FLRAreaEntry& target, const Union& joined) {
        target.rect = joined.rect;
        for (std::size_t k = 0; k < areas_.size(); ++k) {
            if (!joined.merged[k]) continue;
            FLRAreaEntry& area = areas_[k];
            FLRArea_AddSubAreas(target, std::exchange(area.subAreas, {}), area.scaleX, area.scaleY);
        }
    }

    FLSubArea* ClosestSeparation(const SGeo2DRect& rect, std::size_t& holder) {
        FLSubArea* closest = nullptr;
        double least = infinite;
        for (std::size_t k = 0; k < areas_.size(); ++k) {
            if (areas_[k].plain) continue;
            for (FLSubArea& subArea : areas_[k].subAreas) {
                if (const double distance = Distance(rect, subArea.rect); distance < least) {
                    least = distance;
                    closest = &subArea;
                    holder = k;
                }
            }
        }
        return closest;
    }

    void JoinClosestSeparation(std::size_t i) {
        FLRAreaEntry& plain = areas_[i];
        std::size_t j = 0;
        FLSubArea* closest = ClosestSeparation(plain.rect, j);
        const std::optional<Union> joined = closest ? UnionOf(i, j) : std::nullopt;
        if (!joined) return;
        if (!IsInside(plain.rect, closest->rect)) {
            const bool alone = std::ranges::find(joined->merged, true) == joined->merged.end();
            if (alone && FLScreen_WhiteStaysWhite(closest->screen)) { // what lies between them stays blank
                closest->rect = SGeo2D_Union(closest->rect, plain.rect);
            } else {
                FLRArea_AddSubAreas(areas_[j], {FLSubArea{plain.origin, plain.rect, closest->screen, {}}},
                                    plain.scaleX, plain.scaleY);
            }
        }
        plain.subAreas.clear();
        Merge(areas_[j], *joined);
    }

    // Among the areas from the first to before the end that have so many sub-areas; npos when none fits.
    std::size_t VertClosestArea(std::size_t i, std::size_t first, std::size_t end,
                                std::size_t subAreas) const {
        const FLRAreaEntry& own = areas_[i];
        std::size_t closest = npos;
        double least = infinite;
        for (std::size_t k = first; k < end; ++k) {
            const FLRAreaEntry& area = areas_[k];
            if (area.subAreas.size() < subAreas || !Compatible(area, own) ||
                !Overlap(own.rect.x, own.rect.width, area.rect.x, area.rect.width))
                continue;
            if (const double distance = VerticalEdgeDistance(own.rect, area.rect); distance < least) {
                least = distance;
                closest = k;
            }
        }
        return closest;
    }

    bool TakeIn(std::size_t i, std::size_t j) {
        std::optional<Union> joined = j == npos ? std::nullopt : UnionOf(i, j);
        if (!joined) return false;
        joined->merged[j] = true;
        Merge(areas_[i], *joined);
        return true;
    }

    std::vector<FLRAreaEntry>& areas_;
    SGeo2DRect page_;
};

} // namespace

void FLRArea_Optimize(FLRArea& set) {
    if (set.optimized || !SwitchedOn() || set.areas.size() < 2 || set.areas.size() > mostAreas) return;
    std::vector<FLRAreaEntry> areas = std::exchange(set.areas, {});
    Optimizer(areas, set.page).Run();
    for (FLRAreaEntry& area : areas)
        if (!area.subAreas.empty()) FLRArea_SortedInsert(set, std::move(area));
    set.optimized = true;
    set.next.reset();
}
