// The gradations and screen files that a screen names.

#include "production/defaults/FLScreen.h"

#include "base/Near.h"
#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "colour/SImgGrad.h"
#include "image/SImage.h"
#include "production/FLDirs.h"

#include <set>
#include <vector>

namespace {

Owned<SRGrada> FirstCurve(std::string_view path) {
    const Owned<SImgGrad> gradation = SImgGrad_Load(path);
    return gradation ? SRGrada_Copy(SImgGrad_Ref(gradation, 0), "") : nullptr;
}

bool HoldsCurve(std::string_view path, SRGrada* curve) {
    const Owned<SRGrada> other = FirstCurve(path);
    if (!other || SRGrada_NPoints(other) != SRGrada_NPoints(curve)) return false;
    SRGradaPoint a, b;
    SRGrada_FirstPoint(curve, a);
    SRGrada_FirstPoint(other, b);
    do {
        if (!Agree(a, b, 1e-7, &SRGradaPoint::x, &SRGradaPoint::y)) return false;
    } while (SRGrada_NextPoint(curve, a) && SRGrada_NextPoint(other, b));
    return true;
}

// A directory's own files come first. Links may lead back to one that was seen.
std::string FindCurve(const std::string& directory, SRGrada* curve, std::set<std::string>& seen) {
    if (std::string real; !DirAcces_RealPath(directory, real) || !seen.insert(real).second) return "";
    std::vector<std::string> below;
    const Owned<DirType> listing = DirAcces_OpenDir(directory);
    for (SmallDirEntry entry; listing && DirAcces_GetSmallDirEntry(listing, entry);) {
        std::string path = DirAcces_IncludePath(directory, entry.name);
        if (entry.kind == FileKind::Directory && !entry.name.starts_with('.')) below.push_back(path);
        if (entry.kind == FileKind::Regular && SFilMisc_HasRightSuffix(path, ".grd") &&
            HoldsCurve(path, curve))
            return path;
    }
    for (const std::string& next : below)
        if (std::string found = FindCurve(next, curve, seen); !found.empty()) return found;
    return "";
}

} // namespace

bool FLScreen_WhiteStaysWhite(const FLScreen& screen) {
    return screen.type != FLScreenType::Halftone || SHlfScr_WhiteStaysWhite(screen.halftone);
}

bool FLScreen_IsGravureScreen(const FLScreen& screen) {
    if (screen.type == FLScreenType::Halftone) return SHlfScr_IsGravureRasterSet(screen.halftone);
    return screen.type == FLScreenType::Master;
}

bool FLScreen_ScreenOkay(const FLScreen& screen, std::string& missing, bool& isGradation) {
    const ErrorLevel level;
    missing.clear();
    const auto lacks = [&](const std::string& name, bool gradation) {
        missing = name;
        isGradation = gradation;
        return false;
    };
    const auto hasGradation = [&](const std::string& name) {
        return name.empty() || FirstCurve(name) || lacks(name, true);
    };
    const auto hasImage = [&](const std::string& name) {
        return SImage_OpenStored(name, true, SImageAccess::Read, SImageScanOrder::TopBottom) ||
               lacks(name, false);
    };

    if (screen.type == FLScreenType::None)
        return !screen.noScreen || hasGradation(screen.noScreen->gradation);
    if (screen.type != FLScreenType::Halftone) return true;
    const SHlfScrSetDescriptor& set = screen.halftone.descriptor;
    if (set.engrave3D && !hasGradation(set.description3D.gradation)) return false;
    if (set.dontRaster) return true;
    for (std::int32_t i = SHlfScr_GetRasterCount(screen.halftone); i-- > 0;) {
        const SHlfScrDescriptor& range = SHlfScr_GetRasterByIndex(screen.halftone, i)->descriptor;
        if (range.dontRaster) continue;
        if (range.isFileRaster ? !hasImage(range.screenFile)
                               : !hasGradation(range.gradation) || !hasGradation(range.dotgainGradation))
            return false;
    }
    return true;
}

bool FLScreen_GetGlobalGradationName(std::string_view given, std::string& globalName) {
    const std::string name(given);
    const bool isDefault = FLScreen_IsDefaultGlobalGradationName(name);
    globalName = name;
    if (!isDefault && !FLDirs_IsOrderLocal(name) && !FLDirs_IsCylinderLocal(name)) return true;

    globalName.clear();
    const ErrorLevel level;
    const Owned<SRGrada> curve = FirstCurve(name);
    if (!curve) return false;
    std::string origin;
    SRGradaRanges ranges;
    SRGrada_Inquire(curve, origin, ranges);
    if (origin.starts_with('/')) {
        if (HoldsCurve(origin, curve)) globalName = origin;
    } else if (std::set<std::string> seen; !isDefault) {
        globalName = FindCurve(FLDirs_GetGradaDir(), curve, seen);
    }
    return !globalName.empty();
}

bool FLScreen_IsDefaultGlobalGradationName(std::string_view name) {
    constexpr std::string_view prefix = "gradation_";
    std::string directory, file;
    DirAcces_ExcludePath(name, directory, file);
    SFilMisc_StripExtension(file, ".grd");
    return directory == FLDirs_GetGradaDir() && file.starts_with(prefix) &&
           FLDirs_IsDecimalNum(file, prefix.size());
}
