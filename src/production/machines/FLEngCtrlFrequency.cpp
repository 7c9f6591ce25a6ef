#include "production/machines/FLEngCtrlFrequency.h"

#include "base/Near.h"
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "containers/text/FollowedFile.h"
#include "containers/text/SDataIOFields.h"
#include "production/FLDirs.h"
#include "production/layouts/FLDIO.h"
#include "production/layouts/FLDpages.h"
#include "production/machines/SEngFreq.h"
#include "production/machines/SMstDflt.h"
#include "raster/VImgCache.h"

namespace {

constexpr std::string_view section = "FLEngCtrl";
constexpr double tiny = 1e-8;

struct FLEngCtrlLayout {
    std::string ldlName;
    std::string sepName;
    std::int64_t modified = -1;
};

struct FLEngCtrlResult {
    SMDClayFrequency frequency = SMDClayFrequency::None; // None: there is no result
    double elongation = -1;
    bool setManually = false;
    SMstScrScreen screen; // these four are what it was computed from
    SMDClayParams params = SMDClay_GetDefaultParams();
    FLEngCtrlLayout printLayout, cylinderLayout;
};

} // namespace

struct FLEngCtrlComp {
    Owned<LDpages> page;
    std::string fileName;
    std::optional<FLGraSep> separation; // if it is the only one
    SMstScrScreen screen;
    std::optional<double> startingElongation; // none: the separation has no master screen
    FLEngCtrlResult result;
    bool accepted = false;
    std::string errorText;
};

void Free(FLEngCtrlComp* computation) noexcept {
    FreeRecord(computation);
}

namespace {

// ---- The result and its file ---------------------------------------------------------------------------

FLEngCtrlLayout LayoutAsItIs(const FLGraSep& layout) {
    return {layout.ldlName, layout.sepName.str(), DirAcces_LastModified(layout.ldlName)};
}

bool LayoutModified(const FLEngCtrlLayout& layout) {
    return !layout.ldlName.empty() && layout.modified >= 0 &&
           DirAcces_LastModified(layout.ldlName) != layout.modified;
}

void LayoutFields(SDataIOFields& io, FLEngCtrlLayout& layout) {
    io("LDLNAME", layout.ldlName);
    io("SEPNAME", layout.sepName);
    io("MTIME", layout.modified);
}

void ResultFields(SDataIOFields& io, FLEngCtrlResult& result) {
    if (double kHz = SMDClay_FrequencyToReal(result.frequency); io("FREQUENCY", kHz))
        result.frequency = SMDClay_RealToFrequency(kHz);
    io("ELONGATION", result.elongation);
    io("ELONGATION_SET_MANUALLY", result.setManually);
    io("PRINTLAYOUT", result.printLayout, LayoutFields);
    io("CYLINDERLAYOUT", result.cylinderLayout, LayoutFields);
    io("ENGINECONTROL", result.params, SMDClay_ParseParams, SMDClay_GenerateParams);
    io("SCREEN", result.screen, SMstScr_Parse, SMstScr_Generate);
}

std::optional<FLEngCtrlResult> LoadResult(std::string_view fileName) {
    const std::string path = FLEngCtrl_ResultFilename(fileName);
    if (!DirAcces_Access(path, AccessMode::Read)) return std::nullopt;
    FLEngCtrlResult result;
    std::string message;
    SDataIO_LoadFields(
        path, [&](SDataIOFields& io) { ResultFields(io, result); }, message);
    return result;
}

const SMstScrScreen* MasterScreenOf(const FLScreen* screen) {
    if (!screen || screen->type != FLScreenType::Master || !screen->master) return nullptr;
    return std::get_if<SMstScrScreen>(&screen->master->record);
}

const FLCylInf* CylinderOf(const FLAddInf* info) {
    return info ? std::get_if<FLCylInf>(&info->layout) : nullptr;
}

bool GetLaserParams(const FLAddInf* info, SMDClayParams& params) {
    const FLCylInf* cylinder = CylinderOf(info);
    return cylinder && cylinder->engineControl &&
           SEngCtrl_GetMDCLaserParams(*cylinder->engineControl, params);
}

bool ResultValid(const FLAddInf* info, const FLEngCtrlResult& result) {
    SMDClayParams params;
    if (!GetLaserParams(info, params)) return true;
    if (params.gradation != result.params.gradation || LayoutModified(result.printLayout) ||
        LayoutModified(result.cylinderLayout))
        return false;
    const FLScreen* screen = FLAddInf_GetSeparationScreenRef(
        info, FLGraSep_Create(result.printLayout.ldlName, result.printLayout.sepName));
    const SMstScrScreen* master = MasterScreenOf(screen);
    if (!master) return screen != nullptr;
    return Agree(*master, result.screen, tiny, &SMstScrScreen::angleType, &SMstScrScreen::screenType,
                 &SMstScrScreen::frequency) &&
           (result.setManually || Near(master->elongation, result.screen.elongation, tiny));
}

// Pictures and outlines are replaced without touching the layouts. A null page is loaded.
bool ShowsNewerFiles(std::string_view fileName, const LDpages* page) {
    Owned<LDpages> own;
    if (!page && FLDIO_Load(fileName, true, own)) page = own.get();
    if (!page) return false;
    const std::int64_t computed = FileStamp::Of(FLEngCtrl_ResultFilename(fileName)).nanoseconds;
    const auto isNewer = [&](std::string_view path) { return FileStamp::Of(path).nanoseconds > computed; };
    return std::ranges::any_of(page->parts, [&](const LDpagesNode& node) {
        const LDparts& part = *node.part;
        std::string outline, path;
        LDparts_SplitGeoName(part.outlineName, outline, path);
        return (part.kind == LDpartKind::Image && isNewer(part.fileName)) ||
               (part.outlineFromFile && isNewer(outline));
    });
}

// ---- Computing -----------------------------------------------------------------------------------------

Owned<VFilter> CreateInput(LDpages& page, std::int32_t width, std::int32_t height) {
    page.backplane.xResolution = width / page.backplane.width;
    page.backplane.yResolution = height / page.backplane.height;
    ChannelSet first;
    first.add(0);
    VImgCache* cache = VImgCache_Create(VImgCache_CreateDirect, nullptr).release(); // the filter ends it
    Owned<VFilter> filter = VCompose_Create(page, false, first, VImgCache_CreateCached, cache);
    VCompose_SetDryRunCB(*filter, VImgCache_AddImage, nullptr, cache);
    VCompose_SetInputDisposeCB(*filter, [](void* data) { Free(static_cast<VImgCache*>(data)); });
    return filter;
}

std::string Message(std::uint32_t number) {
    std::string text;
    Messages_GetMsg(section, number, text);
    return text;
}

// FALSE when the information's file doesn't hold the result.
bool ComputeAndApply(std::string_view fileName, LDpages& page, FLAddInf* info) {
    const Owned<FLEngCtrlComp> computation = FLEngCtrl_CreateComp(info, &page, fileName);
    SMDClayParams params;
    if (!GetLaserParams(info, params) || !FLEngCtrl_ComputationPossible(computation, params) ||
        !FLEngCtrl_ComputeFrequency(computation, params))
        return true;
    FLEngCtrl_AcceptLastResult(computation);
    const bool screenChanged = FLEngCtrl_UseElongation(computation, info);
    params.frequency = computation->result.frequency;
    SEngCtrl_SetMDCLaserParams(*FLAddInf_GetEngineControl(info), params);
    const bool saved = FLAddInf_SaveChanges(fileName, *info);
    if (screenChanged) FLDpages_Reexport(page, info, FLDpages_NoNotify, FLDpagesUnset::Keeps);
    FLEngCtrl_SaveLastResult(computation);
    return saved;
}

} // namespace

std::string FLEngCtrl_ResultFilename(std::string_view fileName) {
    return FLEngCtrl_HiddenBeside(fileName, ".freq");
}

bool FLEngCtrl_ValidFreqComputation(std::string_view fileName, const FLAddInf* info,
                                    std::optional<FLError>& error) {
    error.reset();
    if (!FLAddInf_IsCylinderLayout(info)) return true;
    const std::optional<FLEngCtrlResult> result = LoadResult(fileName);
    if (result && ResultValid(info, *result)) return true;
    SMDClayParams params;
    const bool lacksGradation = GetLaserParams(info, params) && params.gradation.empty();
    error = FLError_CreateActionError(FLAction::ExportEngravingData, section,
                                      lacksGradation ? 9
                                      : result       ? 5
                                                     : 4);
    return false;
}

bool FLEngCtrl_AssertFreqComputation(std::string_view fileName, LDpages& page,
                                     std::optional<FLError>& error) {
    error.reset();
    const ErrorLevel level;
    FLAddInf* info = FLDpages_GetAddInfo(&page);
    if (FLAddInf_IsDamaged(info)) return FLError_Fail(error, section, 8);
    if (FLEngCls_GetEngineType(FLAddInf_GetEngineClassID(info, 0)) != SEngCtrlEngineType::MDCLaser ||
        (FLEngCtrl_ValidFreqComputation(fileName, info, error) && !ShowsNewerFiles(fileName, &page)))
        return true;
    const bool kept = ComputeAndApply(fileName, page, info);
    const bool valid = FLEngCtrl_ValidFreqComputation(fileName, info, error);
    // Else the next export would trust the result, and engrave with the file's old frequency.
    if (!kept) DirAcces_RemoveFile(FLEngCtrl_ResultFilename(fileName));
    return valid;
}

Owned<FLEngCtrlComp> FLEngCtrl_CreateComp(const FLAddInf* info, const LDpages* page,
                                          std::string_view fileName) {
    if (!CylinderOf(info)) return nullptr;
    Owned<FLEngCtrlComp> c = MakeOwned<FLEngCtrlComp>();
    c->page = LDpages_Copy(page);
    c->fileName = fileName;
    if (const std::vector<FLGraSep> all = FLCylInf_Separations(*CylinderOf(info)); all.size() == 1) {
        c->separation = all[0];
        c->result.printLayout = LayoutAsItIs(all[0]);
        if (const SMstScrScreen* master = MasterScreenOf(FLAddInf_GetSeparationScreenRef(info, all[0]))) {
            c->screen = *master;
            c->startingElongation = master->elongation;
        }
    }
    if (const auto kept = LoadResult(fileName);
        kept && ResultValid(info, *kept) && !ShowsNewerFiles(fileName, page))
        c->result = *kept;
    return c;
}

void FLEngCtrl_DestroyComp(Owned<FLEngCtrlComp>& computation) {
    computation = nullptr;
}

bool FLEngCtrl_ComputationPossible(const FLEngCtrlComp* c, const SMDClayParams& params) {
    return c && c->startingElongation && !params.gradation.empty();
}

bool FLEngCtrl_ComputationNecessary(const FLEngCtrlComp* c) {
    return !FLEngCtrl_LastResultValid(c);
}

bool FLEngCtrl_ComputeFrequency(FLEngCtrlComp* c, const SMDClayParams& params) {
    if (!c) return false;
    const ErrorLevel level;
    if (!c->page) {
        if (!FLDIO_Load(c->fileName, true, c->page) || FLAddInf_IsDamaged(FLDpages_GetAddInfo(c->page))) {
            c->page = nullptr;
            c->errorText = SPrintf_Format(Message(1), FLDirs_CylinderFromLDLName(c->fileName));
            return false;
        }
        FLDpages_Reimport(*c->page, FLDpages_GetAddInfo(c->page), FLDpages_NoNotify);
    }
    FLEngCtrlResult& result = c->result;
    result.cylinderLayout = LayoutAsItIs(FLGraSep_Create(c->fileName, ""));
    result.printLayout = LayoutAsItIs(c->separation.value_or(FLGraSep{}));
    if (result.elongation > -1) c->screen.elongation = result.elongation;
    const auto input = [&](std::int32_t width, std::int32_t height) {
        return CreateInput(*c->page, width, height);
    };
    const LDbackpl& backplane = c->page->backplane;
    result.frequency =
        SEngFreq_GetLaserFrequency(true, input, backplane.width, backplane.height, c->screen, params);
    if (!SMstDflt_GetElongation(result.frequency, result.elongation, c->screen)) result.elongation = -1;
    result.screen = c->screen;
    result.params = params;
    return true;
}

std::string FLEngCtrl_GetLastError(const FLEngCtrlComp* c) {
    return c && !c->errorText.empty() ? c->errorText : Message(3);
}

bool FLEngCtrl_LastResultValid(const FLEngCtrlComp* c) {
    return c && c->result.frequency != SMDClayFrequency::None;
}

bool FLEngCtrl_GetLastResult(const FLEngCtrlComp* c, SMDClayFrequency& frequency, double& elongation) {
    const bool valid = FLEngCtrl_LastResultValid(c);
    frequency = valid ? c->result.frequency : SMDClayFrequency::None;
    elongation = valid ? c->result.elongation : -1;
    return valid;
}

void FLEngCtrl_AcceptLastResult(FLEngCtrlComp* c) {
    if (!FLEngCtrl_LastResultValid(c)) return;
    FLEngCtrlResult& result = c->result;
    result.params.frequency = result.frequency;
    if (result.elongation > -1) {
        c->screen.elongation = result.screen.elongation = result.elongation;
        result.setManually = false;
    }
    c->accepted = true;
}

void FLEngCtrl_InvalidateLastResult(FLEngCtrlComp* c) {
    if (!c) return;
    c->result.frequency = SMDClayFrequency::None;
    c->result.elongation = -1;
    c->accepted = false;
}

void FLEngCtrl_SaveLastResult(const FLEngCtrlComp* c) {
    if (!FLEngCtrl_LastResultValid(c) || !c->accepted) return;
    const ErrorLevel level;
    FLEngCtrlResult result = c->result;
    SDataIO_SaveFields(FLEngCtrl_ResultFilename(c->fileName), 2,
                       [&](SDataIOFields& io) { ResultFields(io, result); });
}

bool FLEngCtrl_GetElongation(const FLEngCtrlComp* c, double& elongation) {
    const bool has = c && c->startingElongation;
    elongation = has ? c->screen.elongation : 0;
    return has;
}

void FLEngCtrl_SetElongation(FLEngCtrlComp* c, double elongation) {
    if (!c) return;
    c->screen.elongation = elongation;
    c->result.setManually = true;
}

void FLEngCtrl_SetDefaultElongation(FLEngCtrlComp* c, SMDClayFrequency frequency) {
    if (double elongation = 0;
        c && c->startingElongation && SMstDflt_GetElongation(frequency, elongation, c->screen))
        FLEngCtrl_SetElongation(c, elongation);
}

bool FLEngCtrl_UseElongation(const FLEngCtrlComp* c, FLAddInf* info) {
    if (!c || !c->startingElongation || Near(c->screen.elongation, *c->startingElongation, tiny) ||
        !CylinderOf(info))
        return false;
    const FLScreen* own = FLAddInf_GetSeparationScreenRef(info, c->separation);
    if (!MasterScreenOf(own)) return false;
    FLScreen screen = *own;
    std::get<SMstScrScreen>(screen.master->record).elongation = c->screen.elongation;
    FLAddInf_SetSeparationScreen(info, c->separation, screen);
    return true;
}
