#include "production/layouts/FLDIO.h"

#include "base/files/DirAcces.h"
#include "base/files/OutIn.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "engravers/EngraverFiles.h"
#include "layout/LDIO.h"
#include "production/FLDirs.h"
#include "production/layouts/FLDpages.h"

#include <cmath>

namespace {

using PathConversion = void (*)(std::string& path);

bool ConvertPaths(LDpages& page, PathConversion ofOneup, PathConversion ofPrintLayout) {
    bool all = true;
    for (LDpagesNode& node : page.parts) {
        std::string name = node.part->fileName.str();
        if (node.part->kind == LDpartKind::Image) ofOneup(name);
        if (node.part->kind == LDpartKind::Frame) name = FLGraSep_ConvertPath(name, ofPrintLayout);
        all = FLDpages_SetFileName(*node.part, name) && all;
    }
    return all;
}

void LoadSeparations(LDpages& page) {
    const ErrorLevel level;
    const LDparts* last = nullptr; // a repeated one-up is looked up once
    for (LDpagesNode& node : page.parts) {
        LDparts& part = *node.part;
        if (part.kind != LDpartKind::Image || part.fileName.empty()) continue;
        if (last && last->fileName == part.fileName && last->channels == part.channels) {
            part.separations = last->separations;
        } else {
            SColSepa_Load(part.fileName, static_cast<std::int32_t>(part.channels), part.separations);
        }
        last = &part;
    }
}

bool WritePage(LDpages& page, bool clipPaths) {
    std::vector<std::string> names;
    for (const LDpagesNode& node : page.parts) names.push_back(node.part->fileName.str());
    if (clipPaths) FLDIO_ClipPaths(page);
    const bool written = LDIO_Write(std::string(page.fileName), page);
    auto name = names.begin();
    for (LDpagesNode& node : page.parts) node.part->fileName.set(*name++);
    if (written) DirAcces_ChMod(page.fileName, 0666);
    return written;
}

} // namespace

bool FLDIO_Load(std::string_view fileName, bool completePaths, Owned<LDpages>& page) {
    const std::string name(fileName); // which may be the old page's
    page = nullptr;
    FLScreen_Body();
    FLAddInf_error = FLAddInfError::None;
    const ErrorLevel level;
    Owned<LDpages> read;
    if (!LDIO_Read(name, read) || (completePaths && !FLDIO_CompletePaths(*read, true))) return false;
    FLAddInf* info = FLAddInf_Load(*read, completePaths);
    if (!info) return false;
    if (FLAddInf_IsCylinderLayout(info)) {
        FLDpages_ClipAllPartsAccordingly(read);
        FLAddInf_PageModified(info, *read);
    }
    page = std::move(read);
    return true;
}

bool FLDIO_Save(LDpages* page, bool clipPaths) {
    if (!page) return false;
    const ErrorLevel level;
    LDIO_lioError = lioNone;
    SFilMisc_RequireExtension(page->fileName, ".ldl");
    FLAddInf* info = FLDpages_GetAddInfo(page);
    if (!info) return WritePage(*page, clipPaths);
    FLAddInf_UpdatePartAddons(info, *page);
    info->ldlName = page->fileName;
    if (FLAddInf_IsCylinderLayout(info)) FLDIO_EqualizeScaling(*page, *info);
    // The information knows the parts by their numbers in the page, so both files are replaced or none.
    const auto savePage = [&] { return WritePage(*page, clipPaths); };
    if (!FLAddInf_Save(page->fileName, info, clipPaths, savePage)) return false;
    info->damaged = false;
    return true;
}

bool FLDIO_CompletePaths(LDpages& page, bool loadSeparations) {
    const bool all = ConvertPaths(page, FLDirs_CompleteOneupPath, FLDirs_CompletePrintlayoutPath);
    if (loadSeparations) LoadSeparations(page);
    return all;
}

void FLDIO_ClipPaths(LDpages& page) {
    ConvertPaths(page, FLDirs_ClipOneupPath, FLDirs_ClipPrintlayoutPath);
}

void FLDIO_EqualizeScaling(const LDpages& page, FLAddInf& info) {
    for (const LDpagesNode& node : page.parts) {
        const std::optional<FLGraSep> separation = FLGraSep_CreateFromPart(node.part);
        if (!separation) continue;
        const FLCropValues crop = FLAddInf_GetCropValues(&info, *separation);
        if (!(crop.bruttoWidth > 0 && crop.bruttoHeight > 0)) continue;
        const SGeo2DRect frame = FLDpages_GetSeparationGeometry(*node.part);
        const double x = frame.width / crop.bruttoWidth, y = frame.height / crop.bruttoHeight;
        FLScaleValues scale = FLAddInf_GetScaleValues(&info, *separation);
        if (std::abs(scale.scaleX - x) <= 1e-5 && std::abs(scale.scaleY - y) <= 1e-5) continue;
        OutIn_WriteStringLn(
            FileIO_stdout,
            SPrintf_Format("%s: Different scaling in LDL (%8.6f, %8.6f) and FLDL (%8.6f, %8.6f). "
                           "Values in FLDL adapted.",
                           EngraverFiles_WithSuffix(EngraverFiles_NameOf(page.fileName), ""), x, y,
                           scale.scaleX, scale.scaleY));
        scale.scaleX = x;
        scale.scaleY = y;
        FLAddInf_SetScaleValues(&info, *separation, scale);
    }
}
