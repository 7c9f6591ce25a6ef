// The screens that a page gets: the customer's, or the built-in ones.

#include "production/defaults/FLDefaultParts.h"

#include "production/defaults/FLMstScr.h"

#include <algorithm>
#include <optional>

namespace {

using enum FLDefaultClass;

std::size_t Channels(const FLDefaultElementInfo& info) {
    return std::min(info.channels, FLDefault_maxChannels);
}

FLScreen BuiltInScreen(const FLDefaultElementInfo& info, std::optional<double> angle) {
    FLScreen screen{.type = info.screenType};
    if (info.screenType == FLScreenType::None) screen.noScreen.emplace();
    if (info.screenType == FLScreenType::Master) screen.master = FLMstScr_NewDefaultRaster();
    if (info.screenType == FLScreenType::Halftone) {
        SHlfScrSetDescriptor set;
        SHlfScrDescriptor range;
        FLDefault_GetDefaultDescriptions(info.method, set, range);
        range.angle = angle.value_or(range.angle);
        screen.halftone = SHlfScr_NewRasterSet(set, range);
    }
    return screen;
}

bool FillIn(std::string& name, const std::string& standard) {
    if (!name.empty() || standard.empty()) return false;
    name = standard;
    return true;
}

void Complete(FLScreen& screen, std::optional<double> angle) {
    if (screen.type != FLScreenType::Halftone) return;
    const FLDefaultGradation gradation = FLDefault_LoadGradation();
    for (std::int32_t i = 0; i < FLScreen_ScreenCount(screen); ++i) {
        SHlfScrRange range = *SHlfScr_GetRasterByIndex(screen.halftone, i);
        SHlfScrDescriptor& descriptor = range.descriptor;
        descriptor.angle = angle.value_or(descriptor.angle);
        const bool filled = FillIn(descriptor.gradation, gradation.file);
        if (FillIn(descriptor.dotgainGradation, gradation.dotGainFile) || filled || angle)
            FLScreen_SetHalftoneValues(screen, range.first, range.last, descriptor);
    }
    std::string laserGradation;
    FLDefault_LoadLaserGradation(laserGradation);
    SHlfScrSetDescriptor set = screen.halftone.descriptor;
    if (set.engrave3D && FillIn(set.description3D.gradation, laserGradation))
        FLScreen_SetHalftoneSetValues(screen, set);
}

} // namespace

void FLDefault_GetDefaultDescriptions(FLPrintingMethod method, SHlfScrSetDescriptor& set,
                                      SHlfScrDescriptor& range) {
    FLScreen_Body();
    set = *SHlfScr_defaultSetDescriptor;
    range = *SHlfScr_defaultDescriptor;
    if (method == FLPrintingMethod::Gravure) {
        range.pointShape = SHlfGenShape::RoundedSquare;
        range.hasWallWidth = true;
        range.wallWidth = 30;
    }
    if (method == FLPrintingMethod::Embossing) set.dontRaster = true;
}

FLDefaultAngleGroup FLDefault_SetDefaultScreenAngle(const FLDefaultElementInfo& info) {
    if (info.channels == 1) return {info, {45}};
    if (info.channels != 4) return {info, {15, 75, 0, 45, 30, 60, 5, 50, 10, 55, 20, 65, 25, 70, 35, 80}};
    if (info.method == FLPrintingMethod::Reziz) return {info, {7.5, 67.5, 82.5, 37.5}};
    return {info, {45, 15, 60, 75}};
}

FLDefaultScreen FLDefault_SetDefaultScreen(const FLDefaultElementInfo& info) {
    return {info.method, BuiltInScreen(info, std::nullopt)};
}

FLDefaultScreenGroup FLDefault_SetDefaultScreenGroup(const FLDefaultElementInfo& info) {
    const auto angles =
        FLDefault_LoadScreenAngle({FLScreenType::Halftone, info.channels, info.method}).angles;
    FLDefaultScreenGroup group{.info = info, .builtIn = true};
    for (std::size_t i = 0; i < Channels(info); ++i) group.screens.push_back(BuiltInScreen(info, angles[i]));
    return group;
}

FLDefaultAngleGroup FLDefault_LoadScreenAngle(const FLDefaultElementInfo& info) {
    const FLDefaultAccess access;
    const auto* standard = access.standard<FLDefaultAngleGroup>(ScreenAngle, info);
    return standard ? *standard : FLDefault_SetDefaultScreenAngle(info);
}

FLDefaultScreenGroup FLDefault_LoadScreens(const FLDefaultElementInfo& info) {
    const FLDefaultAccess access;
    if (const auto* standard = access.standard<FLDefaultScreenGroup>(ScreenGroup, info)) {
        FLDefaultScreenGroup group{.info = info, .screens = standard->screens};
        for (FLScreen& screen : group.screens) Complete(screen, std::nullopt);
        return group;
    }
    const auto* one = access.standard<FLDefaultScreen>(
        info.screenType == FLScreenType::Master ? MasterScreen : Screen, info);
    return one ? FLDefault_SetScreenGroup(*one, info) : FLDefault_SetDefaultScreenGroup(info);
}

FLDefaultScreenGroup FLDefault_SetScreenGroup(const FLDefaultScreen& one, const FLDefaultElementInfo& info) {
    const FLDefaultAccess access(FLDefaultAccess::Edit); // the screen may be an element's
    const auto angles = FLDefault_LoadScreenAngle(info).angles;
    FLDefaultScreenGroup group{.info = info};
    for (std::size_t i = 0; i < Channels(info); ++i)
        Complete(group.screens.emplace_back(one.screen), angles[i]);
    return group;
}

std::vector<FLDefaultNamed<FLDefaultScreenGroup>> FLDefault_LoadScreenList(const FLDefaultElementInfo& info) {
    const FLDefaultAccess access;
    std::vector<FLDefaultNamed<FLDefaultScreenGroup>> list;
    for (const FLDefaultElement& element : access.list(Screen)) {
        const auto& one = std::get<FLDefaultScreen>(element.values);
        if (one.method == info.method)
            list.insert(list.begin(), {element.name.str(), FLDefault_SetScreenGroup(one, info)});
    }
    return list;
}

void FLDefault_UpdateScreenGroup(FLDefaultScreenGroup& group, const FLDefaultElementInfo& info) {
    const FLDefaultAccess access(FLDefaultAccess::Edit);
    const bool wasSingle = group.info.channels == 1;
    if (info.channels == 1 && !wasSingle) {
        group = FLDefault_SetDefaultScreenGroup(info);
        return;
    }
    const auto angles = FLDefault_LoadScreenAngle(info).angles;
    std::vector<FLScreen>& screens = group.screens;
    const std::size_t kept = screens.size();
    screens.resize(Channels(info));
    for (std::size_t i = 0; i < screens.size(); ++i) {
        const bool turned = i == 0 && kept > 0 && wasSingle && info.channels != 1;
        if (i < kept && !turned) continue;
        SHlfScrSetDescriptor set;
        SHlfScrDescriptor range, master;
        FLDefault_GetDefaultDescriptions(info.method, set, range);
        const SHlfScr& model = screens[i == 0 ? 0 : i - 1].halftone;
        const bool hasMaster = SHlfScr_GetMasterValues(model, master);
        if (hasMaster || turned) SHlfScr_GetRasterSetValues(model, set);
        if (hasMaster) range = master;
        range.angle = angles[i];
        FLScreen_SetHalftoneScreen(screens[i], SHlfScr_NewRasterSet(set, range));
    }
    group.info = info;
}
