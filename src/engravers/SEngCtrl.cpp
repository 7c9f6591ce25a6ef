#include "engravers/SEngCtrl.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "containers/text/SDataIOFields.h"

using enum SEngCtrlEngineType;

namespace {

template <class Params> bool Get(const SEngCtrl& control, Params& params) {
    const Params* held = std::get_if<Params>(&control.params);
    if (held) params = *held;
    return held;
}

// Null for the types without parameters.
auto* GradationOf(auto& control) {
    auto* laser = std::get_if<SMDClayParams>(&control.params);
    auto* dtg = std::get_if<SMDCaxxParams>(&control.params);
    auto* rti = std::get_if<SMDCeloParams>(&control.params);
    return laser ? &laser->gradation : dtg ? &dtg->gradation : rti ? &rti->gamma : nullptr;
}

constexpr auto noFields = [](SDataIOFields&) {};

// The field of one type. It is read over that type's defaults.
template <class Params> void EngineField(SDataIOFields& io, std::string_view key, SEngCtrl& control,
                                         SEngCtrlEngineType type, void (*parse)(Params&),
                                         void (*generate)(SIdPoolId, const Params&)) {
    constexpr bool hasMode = requires(Params params) { params.directMode; };
    if (Params params; io.writing() && Get(control, params)) {
        if constexpr (hasMode) params.directMode = control.directMode;
        generate(SIdPool_EnterId(key), params);
    }
    if (!io.reads(key)) return;
    SEngCtrl_SetEngineType(control = {}, type, false);
    Params& params = std::get<Params>(control.params);
    parse(params);
    if constexpr (hasMode) control.directMode = params.directMode;
}

void Fields(SDataIOFields& io, SEngCtrl& control) {
    const SEngCtrlEngineType type = SEngCtrl_GetEngineType(control);
    if (io.when(type == None) && io("NONE", noFields)) control = {};
    if ((io.when(type == Foreign) && io("FORIGN", noFields)) || io.old("BARCO_CDI", noFields))
        SEngCtrl_SetEngineType(control, Foreign, false);
    EngineField(io, "MDC_LASER", control, MDCLaser, SMDClay_ParseParams, SMDClay_GenerateParams);
    EngineField(io, "MDC_DTG", control, MDCdtg, SMDCaxx_ParseParams, SMDCaxx_GenerateParams);
    EngineField(io, "MDC_RTI", control, MDCrti, SMDCelo_ParseParams, SMDCelo_GenerateParams);
}

} // namespace

SEngCtrlEngineType SEngCtrl_GetEngineType(const SEngCtrl& control) {
    return static_cast<SEngCtrlEngineType>(control.params.index());
}

void SEngCtrl_SetEngineType(SEngCtrl& control, SEngCtrlEngineType type, bool directMode) {
    if (type == SEngCtrl_GetEngineType(control) && directMode == control.directMode) return;
    control = {};
    if (type == MDCLaser) control = {true, SEngCtrl_GetDefaultMDCLaserParams()};
    if (type == MDCdtg) control = {directMode, SEngCtrl_GetDefaultMDCdtgParams(directMode)};
    if (type == Foreign) control = {false, SEngCtrlForeign{}};
    if (type == MDCrti) control = {directMode, SEngCtrl_GetDefaultMDCrtiParams(directMode)};
}

void SEngCtrl_SetMDCLaserParams(SEngCtrl& control, const SMDClayParams& params) {
    control.params = params;
}

void SEngCtrl_SetMDCdtgParams(SEngCtrl& control, const SMDCaxxParams& params) {
    control = {params.directMode, params};
}

void SEngCtrl_SetMDCrtiParams(SEngCtrl& control, const SMDCeloParams& params) {
    control = {params.directMode, params};
}

bool SEngCtrl_GetMDCLaserParams(const SEngCtrl& control, SMDClayParams& params) {
    return Get(control, params);
}

bool SEngCtrl_GetMDCdtgParams(const SEngCtrl& control, SMDCaxxParams& params) {
    return Get(control, params);
}

bool SEngCtrl_GetMDCrtiParams(const SEngCtrl& control, SMDCeloParams& params) {
    return Get(control, params);
}

SMDClayParams SEngCtrl_GetDefaultMDCLaserParams() {
    return SMDClay_GetDefaultParams();
}

SMDCaxxParams SEngCtrl_GetDefaultMDCdtgParams(bool directMode) {
    SMDCaxxParams params = SMDCaxx_GetDefaultParams();
    params.directMode = directMode;
    if (!directMode) {
        params.screen.mdcAngle = SDTGScrMDCAngle::No;
        params.screen.mdcScreen = {};
        params.helical = false;
    }
    return params;
}

SMDCeloParams SEngCtrl_GetDefaultMDCrtiParams(bool directMode) {
    SMDCeloParams params = SMDCelo_GetDefaultParams();
    params.directMode = directMode;
    return params;
}

void SEngCtrl_RegisterDefaultParams(const SEngCtrl& control) {
    if (SMDClayParams laser; Get(control, laser)) SMDClay_RegisterDefaultParams(laser);
    if (SMDCaxxParams dtg; Get(control, dtg)) SMDCaxx_RegisterDefaultParams(dtg);
    if (SMDCeloParams rti; Get(control, rti)) SMDCelo_RegisterDefaultParams(rti);
}

void SEngCtrl_Generate(SIdPoolId key, const SEngCtrl& control) {
    SDataIO_Generate(key, control, Fields);
}

void SEngCtrl_Parse(SEngCtrl& control) {
    SDataIO_Parse(control = {}, Fields);
}

bool SEngCtrl_Equal(const SEngCtrl& a, const SEngCtrl& b) {
    if (a.directMode != b.directMode || a.params.index() != b.params.index()) return false;
    if (const auto* laser = std::get_if<SMDClayParams>(&a.params))
        return SMDClay_EqualParams(*laser, std::get<SMDClayParams>(b.params));
    if (const auto* dtg = std::get_if<SMDCaxxParams>(&a.params))
        return SMDCaxx_EqualParams(*dtg, std::get<SMDCaxxParams>(b.params));
    if (const auto* rti = std::get_if<SMDCeloParams>(&a.params))
        return SMDCelo_EqualParams(*rti, std::get<SMDCeloParams>(b.params));
    return true;
}

void SEngCtrl_SetGradation(SEngCtrl& control, std::string_view path) {
    if (std::string* gradation = GradationOf(control)) *gradation = path;
}

bool SEngCtrl_CheckGradation(const SEngCtrl& control, std::string& path) {
    const std::string* gradation = GradationOf(control);
    path = gradation ? *gradation : "";
    return path.empty() || DirAcces_Access(path, AccessMode::Exists);
}

bool SEngCtrl_CheckStartPos(const SEngCtrl& control, std::string& message) {
    enum Fault : std::uint32_t { NegativeStart = 1, TestCutInEngraving = 2 };
    const auto refuse = [&](Fault fault) {
        Messages_GetMsg("SEngCtrl", fault, message);
        return false;
    };
    message.clear();
    if (const auto* laser = std::get_if<SMDClayParams>(&control.params); laser && laser->horizontalOffset < 0)
        return refuse(NegativeStart);
    if (const auto* rti = std::get_if<SMDCeloParams>(&control.params)) {
        const SMDCeloTestCut& cut = rti->automation.testCut;
        const double start = rti->automation.engraveStart;
        if (start < 0) return refuse(NegativeStart);
        const double width = cut.positionX > 0 && cut.width <= 0 ? 0.5 : cut.width;
        if (cut.positionX + width > start) return refuse(TestCutInEngraving);
    }
    return true;
}

double SEngCtrl_CenterEngraving(SEngCtrl& control, double total, double used) {
    const double offset = total > used ? (total - used) * 0.5 : 0.0;
    if (auto* laser = std::get_if<SMDClayParams>(&control.params)) laser->horizontalOffset = offset;
    if (auto* rti = std::get_if<SMDCeloParams>(&control.params)) rti->automation.engraveStart = offset;
    return offset;
}

bool SEngCtrl_Supported(SEngCtrlEngineType type) {
    return type == MDCLaser || type == MDCdtg || type == MDCrti;
}

bool SEngCtrl_ChecksumSupported(SEngCtrlEngineType type) {
    return type == MDCLaser;
}

std::string SEngCtrl_GetSuffix(SEngCtrlEngineType type, SDTGScrMDCAngle angle) {
    if (type == MDCdtg) return SMDCaxx_GetSuffix(angle);
    return type == MDCLaser ? ".lay" : type == MDCrti ? ".elo" : "";
}
