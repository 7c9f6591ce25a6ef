#include "production/layouts/FLRAreaParts.h"

#include "base/Near.h"
#include "production/layouts/FLDpages.h"

#include <algorithm>

namespace {

constexpr double tiny = FLRArea_tiny;

// For the parts outside the separations.
FLScreen DefaultScreen(const FLCylInf& info) {
    if (const auto* first = info.separations.first())
        if (const auto* entry = info.screens.find(FLGraSep_SepToImportStr(first->key))) return entry->screen;
    FLScreen screen;
    screen.type = FLEngCls_GetScreenType(info.engineClass);
    FLScreen_SetDefaultScreen(screen, false, false);
    return screen;
}

SGeo2DRect GrownRect(const LDparts& part, double margin) {
    const SGeo2DBox box = LDparts_BBox(&part, LDpartsShape::Geometry);
    return SGeo2D_BoxToRect({box.x0 - margin, box.y0 - margin, box.x1 + margin, box.y1 + margin});
}

bool AnyIntersect(const std::vector<FLRAreaEntry>& areas) {
    for (auto a = areas.begin(); a != areas.end(); ++a)
        for (auto b = std::next(a); b != areas.end(); ++b)
            if (SGeo2DRect common;
                SGeo2D_Intersect(a->rect, b->rect, common) && common.width > tiny && common.height > tiny)
                return true;
    return false;
}

bool ShareAPass(const FLRasterArea& a, const FLRasterArea& b) {
    const auto close = [](FLScreenResolution p, FLScreenResolution q) {
        return std::abs(p.x - q.x) <= 1e-6 && std::abs(p.y - q.y) <= 1e-6;
    };
    return close(a.imageResolution, b.imageResolution) && close(a.outputResolution, b.outputResolution) &&
           a.layerCount == b.layerCount;
}

} // namespace

bool FLAddInf_WhiteStaysWhite(const FLRasterArea& area) {
    return std::ranges::all_of(area.subAreas, FLScreen_WhiteStaysWhite, &FLSubArea::screen);
}

FLEngraveKindSet FLAddInf_AreaEngraveKindSet(const FLRasterArea& area) {
    FLEngraveKindSet kinds;
    for (const FLSubArea& subArea : area.subAreas) kinds |= FLScreen_EngraveKindSet(subArea.screen);
    return kinds;
}

bool FLRArea_EqualResolutions(FLScreenResolution a, FLScreenResolution b) {
    return Near(a.x, b.x, tiny) && Near(a.y, b.y, tiny);
}

void FLRArea_SortedInsert(FLRArea& set, FLRAreaEntry area) {
    const SGeo2DRect own = area.rect;
    const auto behind = std::ranges::find_if(set.areas, [&](const FLRAreaEntry& other) {
        return Near(other.rect.x, own.x, tiny) ? other.rect.y >= own.y : other.rect.x > own.x;
    });
    set.areas.insert(behind, std::move(area));
}

void FLRArea_AddSubAreas(FLRasterArea& area, FLSubAreaList subAreas, double scaleX, double scaleY) {
    area.screening =
        area.screening || std::ranges::any_of(subAreas, FLScreen_IsScreening, &FLSubArea::screen);
    if (area.scaleX > 0 && std::abs(area.scaleX - scaleX) > tiny) area.scaleX = -1;
    if (area.scaleY > 0 && std::abs(area.scaleY - scaleY) > tiny) area.scaleY = -1;
    subAreas.reverse();
    area.subAreas.splice(area.subAreas.begin(), subAreas);
}

FLRArea FLRArea_Create(const LDpages& page, const FLCylInf& info) {
    FLRArea set;
    set.page = {0, 0, page.backplane.width, page.backplane.height};
    const FLSeamlessDivisor divisor = FLEngCls_GetSeamlessDivisor(info.engineClass);
    const bool seamless = FLDpages_SeamlessEngraving(&page);
    const FLScreen defaultScreen = DefaultScreen(info);
    const double widestExpand = FLRArea_MaxAreaExpand(defaultScreen, info);

    const auto add = [&](const LDparts& part, std::uint32_t index,
                         const std::optional<FLGraSep>& separation) {
        const FLScreen* screen =
            separation ? FLCylInf_GetSeparationScreenRef(info, separation) : &defaultScreen;
        FLRAreaEntry area;
        if (!screen ||
            !SGeo2D_Intersect(GrownRect(part, separation ? FLScreen_AreaExpand(*screen) : widestExpand),
                              set.page, area.rect) ||
            !FLScreen_QueryResolution(*screen, seamless, divisor, area.imageResolution, area.outputResolution,
                                      set.page.width, set.page.height))
            return;
        const FLCylInfSeparation values =
            separation ? FLCylInf_GetSeparation(info, *separation) : FLCylInfSeparation{};
        area.origin = {FLDpages_GetSeparationRotation(&part).turn, values.outline, index};
        area.plain = area.adaptable = !separation;
        area.layerCount = FLScreen_LayerCount(*screen);
        area.scaleX = values.scale.scaleX;
        area.scaleY = values.scale.scaleY;
        area.screening = FLScreen_IsScreening(*screen);
        area.subAreas.push_back({area.origin, area.rect, *screen, separation});
        FLRArea_SortedInsert(set, std::move(area));
    };
    std::uint32_t index = 0;
    for (auto node = page.parts.begin(); node != page.parts.end(); ++index) {
        const std::optional<FLGraSep> separation = FLGraSep_CreateFromPart(node->part);
        add(*node->part, index, separation);
        node = separation ? FLDpages_BehindSeparation(page, node) : std::next(node);
    }
    set.intersecting = AnyIntersect(set.areas);
    return set;
}

double FLRArea_MaxAreaExpand(const FLScreen& screen, const FLCylInf& info) {
    double widest = FLScreen_AreaExpand(screen);
    for (const auto& [text, entry] : info.screens)
        widest = std::max(widest, FLScreen_AreaExpand(entry.screen));
    return widest;
}

bool FLRArea_GetFirstArea(FLRArea& set, FLRasterArea& area) {
    FLRArea_Optimize(set);
    set.next.emplace(0);
    return FLRArea_GetNextArea(set, area);
}

bool FLRArea_GetNextArea(FLRArea& set, FLRasterArea& area) {
    const bool more = set.next && *set.next < set.areas.size();
    area = more ? static_cast<const FLRasterArea&>(set.areas[(*set.next)++]) : FLRasterArea{};
    return more;
}

void FLRArea_SetCurrAreaAddon(FLRArea& set, void* addon) {
    if (set.next && *set.next > 0) set.areas[*set.next - 1].addon = addon;
}

FLSubAreaList FLRArea_GetSubAreaList(FLRArea& set, const FLGraSep& separation) {
    FLRArea_Optimize(set);
    FLSubAreaList found;
    for (const FLRAreaEntry& area : set.areas)
        for (const FLSubArea& subArea : area.subAreas)
            if (subArea.separation == separation) found.push_front(subArea);
    return found;
}

bool FLRArea_GetSingleArea(const FLRArea& set, FLRasterArea& area) {
    area = {};
    if (set.areas.empty()) return true;
    area = set.areas.front();
    area.rect = set.page;
    for (const FLRAreaEntry& other : std::span(set.areas).subspan(1)) {
        if (!ShareAPass(area, other)) {
            area.subAreas.clear();
            return false;
        }
        FLRArea_AddSubAreas(area, other.subAreas, other.scaleX, other.scaleY);
    }
    return true;
}

bool FLRArea_GetResolution(const FLRArea& set, FLScreenResolution& output) {
    const bool common = !set.areas.empty() && std::ranges::all_of(set.areas, [&](const FLRAreaEntry& area) {
        return FLRArea_EqualResolutions(area.outputResolution, set.areas.front().outputResolution);
    });
    output = common ? set.areas.front().outputResolution : FLScreenResolution{};
    return common;
}
