#include "production/layouts/FLCylInf.h"

#include "production/FLDirs.h"
#include "production/FLExcept.h"
#include "production/layouts/FLDIO.h"
#include "production/layouts/FLDpages.h"
#include "production/machines/FLEngCtrl.h"

#include <algorithm>
#include <set>

constinit FLCylInfError FLCylInf_error = FLCylInfError::None;

namespace {

std::string ScreenKey(std::optional<FLGraSep> separation) {
    if (!separation) return "";
    separation->number = 0;
    return FLGraSep_ToString(*separation);
}

// Moves a caller's walk on.
template <class Value> Value* Step(StrTable<Value>& table, FLCursor<std::string>& last, bool first,
                                   std::optional<FLGraSep>& separation) {
    const auto* entry = first ? table.first() : last ? table.after(*last) : nullptr;
    last.reset();
    separation.reset();
    if (!entry) return nullptr;
    separation = FLGraSep_CreateFromString(last.emplace(entry->key));
    return table.find(entry->key);
}

void ImportValues(FLCylInf& info, const FLGraSep& separation) {
    Owned<LDpages> page;
    if (!FLDIO_Load(separation.ldlName, true, page) || !FLAddInf_IsPrintLayout(FLDpages_GetAddInfo(page)) ||
        FLAddInf_IsDamaged(FLDpages_GetAddInfo(page)))
        return FLCylInf_Error(FLCylInfError::NoPrintLayout);
    const std::optional<std::uint32_t> channel = FLDpages_FindChannel(*page, separation.sepName);
    if (!channel) return FLCylInf_Error(FLCylInfError::NoSeparation);
    FLAddInf* print = FLDpages_GetAddInfo(page.get());
    bool changed = false;
    FLCylInf_SetAddInfo(info, separation, print, *channel, changed);
    if (changed) FLAddInf_SaveChanges(separation.ldlName, *print);
}

} // namespace

void FLCylInf_Error(FLCylInfError code) {
    FLCylInf_error = code;
    FLExcept_Throw("FLCylInf", static_cast<std::uint32_t>(code), "");
}

FLCylInf FLCylInf_Create(const LDpages& page) {
    FLScreen_Body();
    FLCylInf_error = FLCylInfError::None;
    FLCylInf info;
    FLCylInf_SetEngineClassID(info, FLEngCls_DefaultClassID());
    for (const LDpagesNode& node : page.parts)
        if (const auto separation = FLGraSep_CreateFromPart(node.part)) ImportValues(info, *separation);
    info.rasterAreas = FLRArea_Create(page, info);
    return info;
}

void FLCylInf_PageModified(FLCylInf& info, const LDpages& page) {
    FLCylInf_CheckRemoved(info, page);
    info.rasterAreas = FLRArea_Create(page, info);
}

void FLCylInf_CheckRemoved(FLCylInf& info, const LDpages& page) {
    std::set<std::string> placed;
    for (const LDpagesNode& node : page.parts)
        if (const auto separation = FLGraSep_CreateFromPart(node.part))
            placed.insert(FLGraSep_ToString(*separation));
    info.separations.eraseIf([&](const auto& entry) {
        if (entry.key.empty() || placed.contains(entry.key)) return false;
        const std::string key = FLGraSep_SepToImportStr(entry.key);
        if (FLCylInfScreen* shared = info.screens.find(key); shared && --shared->useCount == 0)
            info.screens.erase(key);
        return true;
    });
}

// ---- Separations -----------------------------------------------------------------------------------

FLCylInfScreen& FLCylInf_AddSeparation(FLCylInf& info, std::string_view text) {
    const bool isNew = !info.separations.contains(text);
    info.separations.put(text, {});
    const std::string key = FLGraSep_SepToImportStr(text);
    FLCylInfScreen* shared = info.screens.find(key);
    if (!shared) return info.screens.put(key, {});
    shared->useCount += isNew;
    return *shared;
}

std::vector<FLGraSep> FLCylInf_Separations(const FLCylInf& info) {
    std::vector<FLGraSep> all;
    for (const auto& [text, values] : info.separations)
        if (auto separation = FLGraSep_CreateFromString(text)) all.push_back(std::move(*separation));
    return all;
}

FLCylInfSeparation* FLCylInf_FindSeparation(FLCylInf& info, const FLGraSep& separation) {
    return info.separations.find(FLGraSep_ToString(separation));
}

FLCylInfSeparation FLCylInf_GetSeparation(const FLCylInf& info, const FLGraSep& separation) {
    const FLCylInfSeparation* found = info.separations.find(FLGraSep_ToString(separation));
    return found ? *found : FLCylInfSeparation{};
}

const FLScreen* FLCylInf_GetSeparationScreenRef(const FLCylInf& info,
                                                const std::optional<FLGraSep>& separation) {
    const FLCylInfScreen* entry = info.screens.find(ScreenKey(separation));
    return entry ? &entry->screen : nullptr;
}

void FLCylInf_SetSeparationScreen(FLCylInf& info, const std::optional<FLGraSep>& separation,
                                  FLScreen screen) {
    if (separation && !FLCylInf_FindSeparation(info, *separation))
        FLCylInf_AddSeparation(info, FLGraSep_ToString(*separation));
    FLScreen_SetInPrintLayout(screen, false);
    info.screens[ScreenKey(separation)].screen = std::move(screen);
}

void FLCylInf_SetScreenById(FLCylInf& info, const FLGraSep& separation, FLScreen screen) {
    FLScreen_SetInPrintLayout(screen, false);
    if (FLCylInfScreen* entry = info.screens.find(ScreenKey(separation))) entry->screen = std::move(screen);
}

void FLCylInf_SetAddInfo(FLCylInf& info, const FLGraSep& separation, FLAddInf* print, std::uint32_t channel,
                         bool& changed) {
    changed = false;
    const FLScreen* screen = FLAddInf_GetScreenRef(print, channel);
    if (!screen) return;
    FLCylInf_SetSeparationScreen(info, separation, *screen);

    const FLEngClassRef wanted = FLAddInf_GetEngineClassID(print, channel);
    if (!info.engineClass || (wanted && wanted != info.engineClass)) {
        changed = info.engineClass && info.separations.size() > 1;
        if (changed) {
            FLAddInf_SetEngineClassID(print, channel, info.engineClass);
            FLCylInf_SetSeparationScreen(info, separation, *screen); // it may be of another type now
        } else {
            FLCylInf_SetEngineClassID(info, wanted);
        }
    }
    FLCylInf_FindSeparation(info, separation)->outline = FLAddInf_GetOutline(print, channel);
}

bool FLCylInf_IterateId(FLCylInf& info, bool first, std::optional<FLGraSep>& separation) {
    return Step(info.separations, info.lastSeparation, first, separation) != nullptr;
}

bool FLCylInf_IterateScreen(FLCylInf& info, bool first, std::optional<FLGraSep>& separation,
                            FLScreen*& screen) {
    FLCylInfScreen* entry = Step(info.screens, info.lastScreen, first, separation);
    screen = entry ? &entry->screen : nullptr;
    return entry != nullptr;
}

bool FLCylInf_GetImportedOrder(const FLCylInf& info, std::string& order) {
    std::set<std::string> orders;
    for (const FLGraSep& separation : FLCylInf_Separations(info))
        orders.insert(FLDirs_OrderName(separation.ldlName));
    orders.erase("");
    order = orders.size() == 1 ? *orders.begin() : "";
    return !order.empty();
}

bool FLCylInf_GradationUsed(const FLCylInf& info, std::string_view name) {
    return std::ranges::any_of(info.separations, [&](const auto& entry) {
        const FLCylInfScreen* shared = info.screens.find(FLGraSep_SepToImportStr(entry.key));
        return shared && FLScreen_GradationUsed(shared->screen, name);
    });
}

// ---- The engraver ----------------------------------------------------------------------------------

void FLCylInf_SetEngineClassID(FLCylInf& info, const FLEngClassRef& id) {
    info.engineClass = id;
    if (FLEngCls_Known(id)) FLCylInf_SetAllScreenTypes(info, FLEngCls_GetScreenType(id));
    FLCylInf_EnsureEnginetypeConsistency(info);
}

void FLCylInf_SetAllScreenTypes(FLCylInf& info, FLScreenType type) {
    for (auto& [text, entry] : info.screens) FLScreen_SetScreenType(entry.screen, type);
    if (type != FLScreenType::Master) return;
    for (auto& [text, values] : info.separations) {
        values.outline.mainOutline = SOutline2_InitOutline(SOutline2Kind::Main);
        values.outline.subOutlineCount = 0;
    }
}

void FLCylInf_EnsureEnginetypeConsistency(FLCylInf& info) {
    if (!info.engineClass && !FLEngCls_Known({})) return; // the default class may be of any type
    const SEngCtrlEngineType type = FLEngCls_GetEngineType(info.engineClass);
    if (info.engineControl && SEngCtrl_GetEngineType(*info.engineControl) != type) info.engineControl.reset();
    if (!info.engineControl && FLEngCtrl_Supported(type))
        SEngCtrl_SetEngineType(info.engineControl.emplace(), type, false);
}

void FLCylInf_SetEngineControl(FLCylInf& info, const SEngCtrl& control) {
    if (SEngCtrl_GetEngineType(control) == FLEngCls_GetEngineType(info.engineClass))
        info.engineControl = control;
}

void FLCylInf_AppendPartner(FLCylInf& info, const FLEngravingPartner& partner) {
    if (partner.cylinderName.empty()) return;
    info.partners.push_back(partner);
    if (!info.partners.back().isMaster) return;
    for (FLEngravingPartner& other : info.partners) other.isMaster = &other == &info.partners.back();
}

void FLCylInf_DeletePartner(FLCylInf& info, std::string_view name) {
    const std::string gone(name); // it may be a partner's own
    for (std::size_t i = info.partners.size(); i-- > 0;) {
        if (info.partners[i].cylinderName != gone) continue;
        info.partners.erase(info.partners.begin() + static_cast<std::ptrdiff_t>(i));
        if (info.nextPartner && *info.nextPartner > i) --*info.nextPartner;
    }
}

bool FLCylInf_IteratePartner(FLCylInf& info, bool first, FLEngravingPartner& partner) {
    if (first) info.nextPartner.emplace(0);
    const bool more = info.nextPartner && *info.nextPartner < info.partners.size();
    partner = more ? info.partners[(*info.nextPartner)++] : FLEngravingPartner{};
    return more;
}

std::string FLCylInf_GetMasterPartner(const FLCylInf& info) {
    const auto master = std::ranges::find_if(info.partners, &FLEngravingPartner::isMaster);
    return master == info.partners.end() ? "" : master->cylinderName.str();
}

void FLCylInf_SetMasterPartner(FLCylInf& info, std::string_view name) {
    for (FLEngravingPartner& partner : info.partners) partner.isMaster = partner.cylinderName == name;
}
