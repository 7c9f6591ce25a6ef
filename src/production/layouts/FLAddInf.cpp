#include "production/layouts/FLAddInf.h"

#include "production/FLDirs.h"
#include "production/FLExcept.h"
#include "production/layouts/FLDpages.h"

constinit FLAddInfError FLAddInf_error = FLAddInfError::None;

namespace {

bool Exists(const FLAddInf* info) {
    if (!info) FLAddInf_Error(FLAddInfError::NoRecord, "");
    return info != nullptr;
}

// These give what belongs to the record, to be changed if that may be; else they throw and give null.

auto* PrintOf(auto* info) {
    return FLAddInf_CheckType(info, FLLayoutType::Print) ? std::get_if<FLGraInf>(&info->layout) : nullptr;
}

auto* ChannelOf(auto* info, std::uint32_t channel) {
    auto* print = PrintOf(info);
    return print ? FLGraInf_GetChannelRef(*print, channel) : nullptr;
}

const FLEngravingPositions* PositionsOf(const FLAddInf* info, std::uint32_t channel) {
    if (FLAddInf_IsPrintLayout(info)) return ChannelOf(info, channel);
    return FLAddInf_Cylinder(info);
}

FLEngravingPositions* PositionsOf(FLAddInf* info, std::uint32_t channel) {
    return const_cast<FLEngravingPositions*>(PositionsOf(static_cast<const FLAddInf*>(info), channel));
}

FLCylInfSeparation* SeparationOf(FLAddInf* info, const FLGraSep& separation) {
    FLCylInf* cylinder = FLAddInf_Cylinder(info);
    return cylinder ? FLCylInf_FindSeparation(*cylinder, separation) : nullptr;
}

FLCylInfSeparation ValuesOf(const FLAddInf* info, const FLGraSep& separation) {
    const FLCylInf* cylinder = FLAddInf_Cylinder(info);
    return cylinder ? FLCylInf_GetSeparation(*cylinder, separation) : FLCylInfSeparation{};
}

auto* AreasOf(auto* info) {
    auto* cylinder = FLAddInf_Cylinder(info);
    return cylinder && cylinder->rasterAreas ? &*cylinder->rasterAreas : nullptr;
}

template <class Record, class Value> Value MemberOf(const Record* record, Value Record::*member) {
    return record ? record->*member : Value{};
}

} // namespace

void FLAddInf_Error(FLAddInfError code, std::string_view text) {
    FLAddInf_error = code;
    FLExcept_Throw("FLAddInf", static_cast<std::uint32_t>(code), text);
}

bool FLAddInf_IsDamaged(const FLAddInf* info) {
    return info && info->damaged;
}

FLAddInf FLAddInf_Create(LDpages& page, FLLayoutType type) {
    if (type == FLLayoutType::Print)
        return FLAddInf_CreatePrintlayout(page, FLPrintingMethod::Unknown, FLOneupVersion::HighResolution);
    FLAddInf info;
    info.ldlName = page.fileName;
    info.layout = FLCylInf_Create(page);
    FLAddInf_UpdatePartAddons(&info, page);
    return info;
}

FLAddInf FLAddInf_CreatePrintlayout(LDpages& page, FLPrintingMethod method, FLOneupVersion version) {
    return FLAddInf_CreatePrintlayoutFromOneup(page, method, version, "", 1, 1);
}

FLAddInf FLAddInf_CreatePrintlayoutFromOneup(LDpages& page, FLPrintingMethod method, FLOneupVersion version,
                                             std::string_view oneup, double factorX, double factorY) {
    FLAddInf info;
    info.ldlName = page.fileName;
    info.printingMethod = method;
    FLGraInf& print = info.layout.emplace<FLGraInf>(FLGraInf_Create(page, method, version));

    std::int32_t channels = 0;
    if (FLScreenResolution image; FLAddInf_GetImageInfos(oneup, channels, image) && channels == 1) {
        const auto placed = std::ranges::find_if(
            page.parts, [&](const LDpagesNode& node) { return LDparts_UsesFile(node.part, oneup); });
        if (placed != page.parts.end() && FLDpages_GetRotation(placed->part->imageMatrix).turn % 2 == 1)
            std::swap(image.x, image.y);
        for (FLGraInfChannel& channel : print.channels) {
            SHlfScrSetDescriptor set;
            if (!FLScreen_GetHalftoneSetValues(channel.screen, set)) continue;
            set.dontRaster = true;
            set.engrave3D = false;
            set.resolution = {image.y / factorY, image.x / factorX}; // a set's x runs around the cylinder
            FLScreen_SetHalftoneSetValues(channel.screen, set);
        }
    }
    FLAddInf_UpdatePartAddons(&info, page);
    return info;
}

bool FLAddInf_GetImageInfos(std::string_view image, std::int32_t& channels, FLScreenResolution& resolution) {
    LDpartsImageSize size;
    const bool opened = !image.empty() && LDparts_GetResolution(image, size);
    channels = opened ? static_cast<std::int32_t>(size.channels) : 8;
    resolution =
        opened ? FLScreenResolution{size.xResolution, size.yResolution} : FLScreenResolution{1000, 1000};
    return opened;
}

// ---- Both types ------------------------------------------------------------------------------------

FLLayoutType FLAddInf_LayoutType(const FLAddInf* info) {
    return Exists(info) && FLAddInf_IsCylinderLayout(info) ? FLLayoutType::Cylinder : FLLayoutType::Print;
}

bool FLAddInf_CheckType(const FLAddInf* info, FLLayoutType type) {
    if (!Exists(info)) return false;
    const bool right = FLAddInf_LayoutType(info) == type;
    if (!right) FLAddInf_Error(FLAddInfError::WrongType, "");
    return right;
}

bool FLAddInf_IsPrintLayout(const FLAddInf* info) {
    return info && std::holds_alternative<FLGraInf>(info->layout);
}

bool FLAddInf_IsCylinderLayout(const FLAddInf* info) {
    return info && !FLAddInf_IsPrintLayout(info);
}

bool FLAddInf_GradationUsed(const FLAddInf* info, std::string_view name) {
    if (!info) return false;
    if (info->partAddons && FLAddonTab_GradationUsed(*info->partAddons, name)) return true;
    if (const auto* print = std::get_if<FLGraInf>(&info->layout)) return FLGraInf_GradationUsed(*print, name);
    const auto* cylinder = std::get_if<FLCylInf>(&info->layout);
    return cylinder && FLCylInf_GradationUsed(*cylinder, name);
}

FLEngraveKindSet FLAddInf_EngraveKindSet(const FLAddInf* info) {
    FLEngraveKindSet kinds;
    if (!info) return kinds;
    if (const auto* print = std::get_if<FLGraInf>(&info->layout))
        for (const FLGraInfChannel& channel : print->channels)
            kinds |= FLScreen_EngraveKindSet(channel.screen);
    if (const auto* cylinder = std::get_if<FLCylInf>(&info->layout))
        for (const auto& [text, entry] : cylinder->screens) kinds |= FLScreen_EngraveKindSet(entry.screen);
    return kinds;
}

bool FLAddInf_GetImportedOrder(const FLAddInf* info, std::string& order) {
    order.clear();
    if (!info) return false;
    if (FLPrintLayoutNumber number; FLAddInf_IsPrintLayout(info))
        return FLDirs_SplitPrintLayoutName(info->ldlName, order, number);
    const FLCylInf* cylinder = FLAddInf_Cylinder(info);
    return cylinder && FLCylInf_GetImportedOrder(*cylinder, order);
}

void FLAddInf_PageModified(FLAddInf* info, const LDpages& page) {
    if (FLAddInf_IsPrintLayout(info)) return FLGraInf_PageModified(*PrintOf(info), page);
    if (FLCylInf* cylinder = FLAddInf_Cylinder(info)) FLCylInf_PageModified(*cylinder, page);
}

void FLAddInf_UpdatePartAddons(FLAddInf* info, LDpages& page) {
    if (Exists(info)) info->partAddons = FLAddonTab_Create(page, *info);
}

FLEngClassRef FLAddInf_GetEngineClassID(const FLAddInf* info, std::uint32_t channel) {
    return FLAddInf_IsPrintLayout(info) ? MemberOf(ChannelOf(info, channel), &FLGraInfChannel::engineClass)
                                        : MemberOf(FLAddInf_Cylinder(info), &FLCylInf::engineClass);
}

void FLAddInf_SetEngineClassID(FLAddInf* info, std::uint32_t channel, const FLEngClassRef& id) {
    if (FLAddInf_IsPrintLayout(info)) return FLGraInf_SetEngineClassID(*PrintOf(info), channel, id);
    if (FLCylInf* cylinder = FLAddInf_Cylinder(info)) FLCylInf_SetEngineClassID(*cylinder, id);
}

const FLEngineClass* FLAddInf_GetEngineClass(const FLAddInf* info, std::uint32_t channel) {
    return FLEngCls_GetEngineClass(FLAddInf_GetEngineClassID(info, channel));
}

void FLAddInf_SetEngineClass(FLAddInf* info, std::uint32_t channel, const FLEngineClass* engineClass) {
    FLAddInf_SetEngineClassID(info, channel, engineClass ? FLEngClassRef(engineClass->id) : std::nullopt);
}

bool FLAddInf_GetEngravingShift(const FLAddInf* info, std::uint32_t channel, double& shift) {
    const FLEngravingPositions* positions = PositionsOf(info, channel);
    return FLAddInf_IsSet(shift = positions ? positions->engravingShift : FLAddInf_notSet);
}

bool FLAddInf_GetPassPosition(const FLAddInf* info, std::uint32_t channel, double& position) {
    const FLEngravingPositions* positions = PositionsOf(info, channel);
    return FLAddInf_IsSet(position = positions ? positions->passPosition : FLAddInf_notSet);
}

void FLAddInf_SetEngravingShift(FLAddInf* info, std::uint32_t channel, double shift) {
    if (FLEngravingPositions* positions = PositionsOf(info, channel)) positions->engravingShift = shift;
}

void FLAddInf_SetPassPosition(FLAddInf* info, std::uint32_t channel, double position) {
    if (FLEngravingPositions* positions = PositionsOf(info, channel)) positions->passPosition = position;
}

// ---- Print layouts ---------------------------------------------------------------------------------

std::uint32_t FLAddInf_NumberOfChannels(const FLAddInf* info) {
    const FLGraInf* print = PrintOf(info);
    return print ? static_cast<std::uint32_t>(print->channels.size()) : 0;
}

std::string FLAddInf_GetSeparationName(const FLAddInf* info, std::uint32_t channel) {
    return MemberOf(FLAddInf_GetScreenRef(info, channel), &FLScreen::name).str();
}

const FLScreen* FLAddInf_GetScreenRef(const FLAddInf* info, std::uint32_t channel) {
    const FLGraInfChannel* found = ChannelOf(info, channel);
    return found ? &found->screen : nullptr;
}

FLScreen* FLAddInf_GetScreenRef(FLAddInf* info, std::uint32_t channel) {
    return const_cast<FLScreen*>(FLAddInf_GetScreenRef(static_cast<const FLAddInf*>(info), channel));
}

void FLAddInf_SetScreen(FLAddInf* info, std::uint32_t channel, const FLScreen& screen) {
    if (FLGraInf* print = PrintOf(info)) FLGraInf_SetScreen(*print, channel, screen);
}

SOutline2Parameter FLAddInf_GetOutline(const FLAddInf* info, std::uint32_t channel) {
    return MemberOf(ChannelOf(info, channel), &FLGraInfChannel::outline);
}

void FLAddInf_SetOutline(FLAddInf* info, std::uint32_t channel, const SOutline2Parameter& outline) {
    if (FLGraInfChannel* found = ChannelOf(info, channel)) found->outline = outline;
}

bool FLAddInf_GetRepeatValues(const FLAddInf* info, FLGraInfRepeatValues& values) {
    const auto stored = MemberOf(PrintOf(info), &FLGraInf::repeatValues);
    if (stored) values = *stored;
    return stored.has_value();
}

void FLAddInf_SetRepeatValues(FLAddInf* info, const FLGraInfRepeatValues& values) {
    if (FLGraInf* print = PrintOf(info)) print->repeatValues = values;
}

bool FLAddInf_SetResolution(FLAddInf* info) {
    if (FLGraInf* print = PrintOf(info)) FLGraInf_SetResolution(*print);
    return false;
}

// ---- Cylinders -------------------------------------------------------------------------------------

const FLCylInf* FLAddInf_Cylinder(const FLAddInf* info) {
    if (!FLAddInf_CheckType(info, FLLayoutType::Cylinder)) return nullptr;
    const auto* cylinder = std::get_if<FLCylInf>(&info->layout);
    if (!cylinder) FLCylInf_Error(FLCylInfError::NoRecord);
    return cylinder;
}

FLCylInf* FLAddInf_Cylinder(FLAddInf* info) {
    return const_cast<FLCylInf*>(FLAddInf_Cylinder(static_cast<const FLAddInf*>(info)));
}

void FLAddInf_SetAddInfo(FLAddInf* cylinder, const FLGraSep& separation, FLAddInf* print,
                         std::uint32_t channel, bool& changed) {
    changed = false;
    FLCylInf* target = FLAddInf_Cylinder(cylinder);
    if (!target || !ChannelOf(print, channel)) return;
    FLCylInf_SetAddInfo(*target, separation, print, channel, changed);
    cylinder->printingMethod = print->printingMethod;
}

void FLAddInf_Reexport(const FLAddInf* cylinder, const FLGraSep& separation, FLAddInf* print,
                       std::uint32_t channel) {
    const FLCylInf* source = Exists(print) ? FLAddInf_Cylinder(cylinder) : nullptr;
    if (!source || !ChannelOf(print, channel)) return;
    if (const FLScreen* screen = FLCylInf_GetSeparationScreenRef(*source, separation))
        FLAddInf_SetScreen(print, channel, *screen);
    FLAddInf_SetEngineClassID(print, channel, source->engineClass);
    FLAddInf_SetOutline(print, channel, FLCylInf_GetSeparation(*source, separation).outline);
}

bool FLAddInf_IterateId(FLAddInf* info, bool first, std::optional<FLGraSep>& separation) {
    separation.reset();
    FLCylInf* cylinder = FLAddInf_Cylinder(info);
    return cylinder && FLCylInf_IterateId(*cylinder, first, separation);
}

bool FLAddInf_IterateScreen(FLAddInf* info, bool first, std::optional<FLGraSep>& separation,
                            FLScreen*& screen) {
    separation.reset();
    screen = nullptr;
    FLCylInf* cylinder = FLAddInf_Cylinder(info);
    return cylinder && FLCylInf_IterateScreen(*cylinder, first, separation, screen);
}

const FLScreen* FLAddInf_GetSeparationScreenRef(const FLAddInf* info,
                                                const std::optional<FLGraSep>& separation) {
    const FLCylInf* cylinder = FLAddInf_Cylinder(info);
    return cylinder ? FLCylInf_GetSeparationScreenRef(*cylinder, separation) : nullptr;
}

FLScreen* FLAddInf_GetSeparationScreenRef(FLAddInf* info, const std::optional<FLGraSep>& separation) {
    return const_cast<FLScreen*>(
        FLAddInf_GetSeparationScreenRef(static_cast<const FLAddInf*>(info), separation));
}

void FLAddInf_SetSeparationScreen(FLAddInf* info, const std::optional<FLGraSep>& separation,
                                  const FLScreen& screen) {
    if (FLCylInf* cylinder = FLAddInf_Cylinder(info))
        FLCylInf_SetSeparationScreen(*cylinder, separation, screen);
}

void FLAddInf_SetScreenById(FLAddInf* info, const FLGraSep& separation, const FLScreen& screen) {
    if (FLCylInf* cylinder = FLAddInf_Cylinder(info)) FLCylInf_SetScreenById(*cylinder, separation, screen);
}

FLCropValues FLAddInf_GetCropValues(const FLAddInf* info, const FLGraSep& separation) {
    return ValuesOf(info, separation).crop;
}

FLScaleValues FLAddInf_GetScaleValues(const FLAddInf* info, const FLGraSep& separation) {
    return ValuesOf(info, separation).scale;
}

SOutline2Parameter FLAddInf_GetSeparationOutline(const FLAddInf* info, const FLGraSep& separation) {
    return ValuesOf(info, separation).outline;
}

void FLAddInf_SetCropValues(FLAddInf* info, const FLGraSep& separation, const FLCropValues& values) {
    if (FLCylInfSeparation* found = SeparationOf(info, separation)) found->crop = values;
}

void FLAddInf_SetScaleValues(FLAddInf* info, const FLGraSep& separation, const FLScaleValues& values) {
    if (FLCylInfSeparation* found = SeparationOf(info, separation)) found->scale = values;
}

void FLAddInf_SetSeparationOutline(FLAddInf* info, const FLGraSep& separation,
                                   const SOutline2Parameter& outline) {
    if (FLCylInfSeparation* found = SeparationOf(info, separation)) found->outline = outline;
}

std::optional<FLPlatesPlate> FLAddInf_GetPlate(const FLAddInf* info) {
    return MemberOf(FLAddInf_Cylinder(info), &FLCylInf::plate);
}

std::optional<FLPlatesVacuumCylinder> FLAddInf_GetVacuumCylinder(const FLAddInf* info) {
    return MemberOf(FLAddInf_Cylinder(info), &FLCylInf::vacuumCylinder);
}

std::vector<std::string> FLAddInf_GetCylinderNumbers(const FLAddInf* info) {
    return MemberOf(FLAddInf_Cylinder(info), &FLCylInf::cylinderNumbers);
}

SEngCtrl* FLAddInf_GetEngineControl(FLAddInf* info) {
    FLCylInf* cylinder = FLAddInf_Cylinder(info);
    return cylinder && cylinder->engineControl ? &*cylinder->engineControl : nullptr;
}

void FLAddInf_SetPlate(FLAddInf* info, const std::optional<FLPlatesPlate>& plate) {
    if (FLCylInf* cylinder = FLAddInf_Cylinder(info)) cylinder->plate = plate;
}

void FLAddInf_SetVacuumCylinder(FLAddInf* info, const std::optional<FLPlatesVacuumCylinder>& vacuumCylinder) {
    if (FLCylInf* cylinder = FLAddInf_Cylinder(info)) cylinder->vacuumCylinder = vacuumCylinder;
}

void FLAddInf_SetCylinderNumbers(FLAddInf* info, std::vector<std::string> numbers) {
    if (FLCylInf* cylinder = FLAddInf_Cylinder(info)) cylinder->cylinderNumbers = std::move(numbers);
}

void FLAddInf_SetEngineControl(FLAddInf* info, const SEngCtrl& control) {
    if (FLCylInf* cylinder = FLAddInf_Cylinder(info)) FLCylInf_SetEngineControl(*cylinder, control);
}

bool FLAddInf_IteratePartner(FLAddInf* info, bool first, FLEngravingPartner& partner) {
    partner = {};
    FLCylInf* cylinder = FLAddInf_Cylinder(info);
    return cylinder && FLCylInf_IteratePartner(*cylinder, first, partner);
}

void FLAddInf_AppendPartner(FLAddInf* info, const FLEngravingPartner& partner) {
    if (FLCylInf* cylinder = FLAddInf_Cylinder(info)) FLCylInf_AppendPartner(*cylinder, partner);
}

void FLAddInf_DeletePartner(FLAddInf* info, std::string_view name) {
    if (FLCylInf* cylinder = FLAddInf_Cylinder(info)) FLCylInf_DeletePartner(*cylinder, name);
}

std::string FLAddInf_GetMasterPartner(const FLAddInf* info) {
    const FLCylInf* cylinder = FLAddInf_Cylinder(info);
    return cylinder ? FLCylInf_GetMasterPartner(*cylinder) : "";
}

void FLAddInf_SetMasterPartner(FLAddInf* info, std::string_view name) {
    if (FLCylInf* cylinder = FLAddInf_Cylinder(info)) FLCylInf_SetMasterPartner(*cylinder, name);
}

bool FLAddInf_GetFirstRasterArea(FLAddInf* info, FLRasterArea& area) {
    area = {};
    FLRArea* set = AreasOf(info);
    return set && FLRArea_GetFirstArea(*set, area);
}

bool FLAddInf_GetNextRasterArea(FLAddInf* info, FLRasterArea& area) {
    area = {};
    FLRArea* set = AreasOf(info);
    return set && FLRArea_GetNextArea(*set, area);
}

void FLAddInf_SetCurrRasterAreaAddon(FLAddInf* info, void* addon) {
    if (FLRArea* set = AreasOf(info)) FLRArea_SetCurrAreaAddon(*set, addon);
}

FLSubAreaList FLAddInf_GetSubAreaList(FLAddInf* info, const FLGraSep& separation) {
    FLRArea* set = AreasOf(info);
    return set ? FLRArea_GetSubAreaList(*set, separation) : FLSubAreaList{};
}

bool FLAddInf_GetSingleRasterArea(const FLAddInf* info, FLRasterArea& area) {
    area = {};
    const FLRArea* set = AreasOf(info);
    return set && FLRArea_GetSingleArea(*set, area);
}

bool FLAddInf_IntersectingRasterAreas(const FLAddInf* info) {
    return MemberOf(AreasOf(info), &FLRArea::intersecting);
}

bool FLAddInf_GetResolution(const FLAddInf* info, FLScreenResolution& output) {
    output = {};
    const FLRArea* set = AreasOf(info);
    return set && FLRArea_GetResolution(*set, output);
}
