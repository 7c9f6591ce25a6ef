// What is checked before a layout is engraved, and its images of high resolution.
#include "production/layouts/FLDpages.h"

#include "base/files/DirAcces.h"
#include "engravers/EngraverFiles.h"
#include "formats/drivers/own/SIqtf.h"
#include "image/SImgTag.h"
#include "production/FLDirs.h"
#include "production/layouts/FLDpagesTexts.h"

namespace {

// Empty when it has none.
std::string FaultOfImage(const LDparts& part, bool outlined) {
    const std::string name = EngraverFiles_NameOf(part.fileName);
    const ErrorLevel level;
    const Owned<SImage> image =
        SImage_OpenStored(part.fileName, true, SImageAccess::Read, SImageScanOrder::TopBottom);
    if (!image) return FLDpages_Text(FLDpagesText::ImageUnreadable, name);
    if (std::string tag; outlined && SImgTag_LoadString(image, "OUTLINEPARAMETER", tag))
        return FLDpages_Text(FLDpagesText::OutlinedTwice, name);
    return "";
}

// The layout's, then those of its parts, each with the channel that it is for.
std::vector<std::pair<const FLScreen*, std::uint32_t>> AllScreens(const LDpages& page, const FLAddInf& info) {
    std::vector<std::pair<const FLScreen*, std::uint32_t>> all;
    std::uint32_t channels = FLDpages_ChannelCount(page);
    if (const auto* cylinder = std::get_if<FLCylInf>(&info.layout))
        for (const auto& [text, entry] : cylinder->screens) all.emplace_back(&entry.screen, 0);
    if (const auto* print = std::get_if<FLGraInf>(&info.layout)) {
        channels = std::min(channels, FLAddInf_NumberOfChannels(&info));
        for (std::uint32_t i = 0; i < channels; ++i) all.emplace_back(&print->channels[i].screen, i);
    }
    for (const LDpagesNode& node : page.parts)
        if (const FLPartAddn* addon = FLPartAddn_Of(*node.part); FLPartAddn_HasScreen(addon))
            for (const auto& [channel, screen] : addon->screens)
                if (channel < channels) all.emplace_back(&screen, channel);
    return all;
}

} // namespace

bool FLDpages_HasPartScreen(const LDpages* page) {
    return page && std::ranges::any_of(page->parts, [](const LDpagesNode& node) {
               return FLPartAddn_HasScreen(FLPartAddn_Of(*node.part));
           });
}

void FLDpages_AdoptAllPartScreens(LDpages* page) {
    FLAddInf* info = FLDpages_GetAddInfo(page);
    if (!info) return;
    FLDpages_VisitParts(*page, [&](LDparts& part, const std::optional<FLGraSep>& separation) {
        FLPartAddn* addon = FLPartAddn_Of(part);
        if (!FLPartAddn_HasScreen(addon)) return;
        FLPartAddn_AdoptAllScreens(*addon, part, info, separation);
        // The information may be saved without the page, so the numbers must stay.
        if (info->partAddons && part.addonNumber >= 0) info->partAddons->addons[part.addonNumber] = *addon;
    });
}

bool FLDpages_AllPartsOkay(const LDpages* page, std::string& message) {
    message.clear();
    if (!page) return false;
    const FLAddInf* info = FLDpages_GetAddInfo(page);
    FLDpages_VisitParts(*page, [&](const LDparts& part, const std::optional<FLGraSep>& separation) {
        if (!message.empty() || part.kind != LDpartKind::Image) return;
        message = FaultOfImage(part, separation && FLAddInf_IsCylinderLayout(info) &&
                                         !SOutline2_IsNull(FLAddInf_GetSeparationOutline(info, *separation)));
    });
    return message.empty();
}

bool FLDpages_AllScreensOkay(const LDpages* page, std::string& missing, bool& isGradation,
                             double& maxResolution) {
    missing.clear();
    isGradation = false;
    maxResolution = 0;
    const FLAddInf* info = FLDpages_GetAddInfo(page);
    if (!info) return false;
    const bool seamless = FLDpages_SeamlessEngraving(page);
    for (const auto& [screen, channel] : AllScreens(*page, *info)) {
        if (!FLScreen_ScreenOkay(*screen, missing, isGradation)) return false;
        const FLSeamlessDivisor divisor =
            FLEngCls_GetSeamlessDivisor(FLAddInf_GetEngineClassID(info, channel));
        if (FLScreenResolution image, output; FLScreen_QueryResolution(
                *screen, seamless, divisor, image, output, page->backplane.width, page->backplane.height))
            maxResolution = std::max(maxResolution, output.y);
    }
    return true;
}

FLDpagesHRdata FLDpages_HRdata(const LDpages* page) {
    if (!page) return FLDpagesHRdata::None;
    bool with = false, without = false;
    for (const LDpagesNode& node : page->parts)
        if (node.part->kind == LDpartKind::Image)
            (DirAcces_Access(FLDirs_QhfName(node.part->fileName), AccessMode::Exists) ? with : without) =
                true;
    return !with ? FLDpagesHRdata::None : without ? FLDpagesHRdata::Some : FLDpagesHRdata::All;
}

bool FLDpages_ConvertToHRpage(LDpages* page) {
    if (!page) return false;
    bool all = true;
    for (LDpagesNode& node : page->parts) {
        if (node.part->kind != LDpartKind::Image) continue;
        std::string name = node.part->fileName.str();
        FLDirs_ConvertToHRpath(name);
        all = FLDpages_SetFileName(*node.part, name) && all;
    }
    return all;
}

Owned<LDpages> FLDpages_CreateHRpage(const LDpages* page) {
    Owned<LDpages> copy = LDpages_Copy(page);
    if (!FLDpages_ConvertToHRpage(copy)) return nullptr;
    return copy;
}

bool FLDpages_CorrectHRctResolution(std::string_view image) {
    LDpartsImageSize normal;
    if (!LDparts_GetResolution(image, normal) || !(normal.xResolution > 0 && normal.yResolution > 0))
        return false;
    std::string name(image);
    FLDirs_ConvertToHRpath(name);
    const ErrorLevel level;
    Owned<SImage> fine = SImage_OpenStored(name, false, SImageAccess::Update, SImageScanOrder::TopBottom);
    if (!fine) return false;
    const double x = fine->horiRes / (normal.width / normal.xResolution);
    const double y = fine->vertRes / (normal.height / normal.yResolution);
    const bool stored = fine->format == SImageFormatCode::Qif
                            ? SImgTag_SaveString(fine, "_LINERES", SPrintf_Format("%16.13f, %16.13f", x, y))
                            : SIqtf_ChangeLineResolution(fine, x, y);
    SImage_Close(fine);
    return stored && SImage_imgError == imgNone;
}
