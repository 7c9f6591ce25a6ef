#include "server/protocol/FVconfiguration.h"

#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"
#include "server/protocol/FVrecord.h"

#include <algorithm>
#include <cmath>
#include <utility>

constinit FVconfiguration FVconfiguration_config;
constinit FVrecordDef* FVconfiguration_configDef = nullptr;
constinit FVrecordDef* FVconfiguration_stepperConfigDef = nullptr;
constinit FVrecordDef* FVconfiguration_randomHelixCompDef = nullptr;

void FVconfiguration_Body() {
    static constinit bool done = false;
    if (std::exchange(done, true)) return;
    FVparameter_Body();
    FVmessage_Body();
    FVconfiguration_InitConfig(FVconfiguration_config);
    FVconfiguration_InitDefs();
}

void FVconfiguration_InitConfig(FVconfiguration& config) {
    config = {};
    config.focusDistance = 300000.0;
    config.encoderLines = 9000;
    config.advanceStepSize = 1.0;
    config.focusStepSize = 5.0;
    config.advanceOriginOffset = 100;
    config.focusOriginOffset = 100;
    config.multiBeamIntensityFacSingle1 = 1.0;
    config.multiBeamIntensityFacSingle2 = 1.0;
    config.multiBeamIntensityFacBoth1 = 1.0;
    config.multiBeamIntensityFacBoth2 = 1.0;
    config.ftpLogin = "CZDVH38";
    config.ftpPassword = "qorvent";
    FVconfiguration_InitStepperConfig(config.advanceStepper, false);
    FVconfiguration_InitStepperConfig(config.focusStepper, true);
    FVconfiguration_InitRandomHelixCompensation(config.randomHelixCompensation);
}

void FVconfiguration_InitStepperConfig(FVstepperConfig& config, bool focus) {
    config.active_time = 9;
    config.max_inactive_time = 1000;
    config.min_inactive_time = focus ? 400 : 120;
    config.inactive_time_delta = 1;
    config.max_steps = focus ? 3000000 : 8000000;
    config.max_steps_to_INI0 = focus ? 40000 : 10000000;
    config.max_steps_from_INI0 = focus ? 500 : 4000;
}

void FVconfiguration_InitRandomHelixCompensation(FVrandomHelixCompensation& compensation) {
    compensation.circumferenceFraction = 0.01;
    compensation.stripWidth = 8;
}

// The fields travel under their own names.
#define FIELD(name) FVrecord_AddField(def, #name, sample, sample.name)

void FVconfiguration_InitDefs() {
    if (FVconfiguration_configDef) return;
    {
        FVrecordDef* def = FVconfiguration_stepperConfigDef = FVrecord_CreateDefinition().release();
        const FVstepperConfig sample;
        FIELD(active_time);
        FIELD(max_inactive_time);
        FIELD(min_inactive_time);
        FIELD(inactive_time_delta);
        FIELD(max_steps);
        FIELD(max_steps_to_INI0);
        FIELD(max_steps_from_INI0);
    }
    {
        FVrecordDef* def = FVconfiguration_randomHelixCompDef = FVrecord_CreateDefinition().release();
        const FVrandomHelixCompensation sample;
        FIELD(circumferenceFraction);
        FIELD(stripWidth);
    }
    FVrecordDef* def = FVconfiguration_configDef = FVrecord_CreateDefinition().release();
    const FVconfiguration& sample = FVconfiguration_config;
    FIELD(focusDistance);
    FIELD(encoderLines);
    FIELD(advanceStepSize);
    FIELD(focusStepSize);
    FIELD(advanceOriginOffset);
    FIELD(focusOriginOffset);
    FIELD(shiftedTrackRepeatOffset);
    FIELD(blockHeadSettleTime);
    FIELD(cleanExhausterTimeout);
    FIELD(minCleanExhausterTimeLag);
    FIELD(alwaysCleanExhauster);
    FIELD(advanceSignalPolarities);
    FIELD(focusSignalPolarities);
    FIELD(laserSystem);
    FIELD(multiBeamIntensityFacSingle1);
    FIELD(multiBeamIntensityFacSingle2);
    FIELD(multiBeamIntensityFacBoth1);
    FIELD(multiBeamIntensityFacBoth2);
    FIELD(beamDistance);
    FVrecord_AddArrayField(def, "beamShift", sample, sample.beamShift);
    FVrecord_SetFieldIsOptional(def, "beamShift", true);
    FIELD(ftpLogin);
    FIELD(ftpPassword);
    FVrecord_AddRecordField(def, "advanceStepper", FVconfiguration_stepperConfigDef, sample,
                            sample.advanceStepper);
    FVrecord_AddRecordField(def, "focusStepper", FVconfiguration_stepperConfigDef, sample,
                            sample.focusStepper);
    FVrecord_AddRecordField(def, "randomHelixCompensation", FVconfiguration_randomHelixCompDef, sample,
                            sample.randomHelixCompensation);
}

#undef FIELD

void FVconfiguration_SetValues(FVparamTable* table) {
    FVconfiguration config = FVconfiguration_config; // a refused one changes nothing
    Owned<FVmessage> message;
    if (!FVrecord_Fill(table, "TarvBoxServer", "setConfiguration", "", &config, FVconfiguration_configDef,
                       message)) {
        FVlog_LogMessage(FVlog_log, message);
        return;
    }
    config.invalid = false;
    FVconfiguration_LimitReal(config.multiBeamIntensityFacSingle1, 0.0, 1.0);
    FVconfiguration_LimitReal(config.multiBeamIntensityFacSingle2, 0.0, 1.0);
    FVconfiguration_LimitReal(config.multiBeamIntensityFacBoth1, 0.0, 1.0);
    FVconfiguration_LimitReal(config.multiBeamIntensityFacBoth2, 0.0, 1.0);
    FVconfiguration_config = config;
}

bool FVconfiguration_IsValid() {
    return !FVconfiguration_config.invalid;
}

void FVconfiguration_LimitReal(double& value, double minimum, double maximum) {
    if (value > maximum) value = maximum;
    if (value < minimum) value = minimum;
}

double FVconfiguration_MaxFocusPos() {
    return FVconfiguration_config.focusDistance;
}
std::int32_t FVconfiguration_EncoderLines() {
    return FVconfiguration_config.encoderLines;
}
double FVconfiguration_AdvanceStepSize() {
    return FVconfiguration_config.advanceStepSize;
}
double FVconfiguration_FocusStepSize() {
    return FVconfiguration_config.focusStepSize;
}
std::uint32_t FVconfiguration_AdvanceOriginOffset() {
    return FVconfiguration_config.advanceOriginOffset;
}
std::uint32_t FVconfiguration_FocusOriginOffset() {
    return FVconfiguration_config.focusOriginOffset;
}
double FVconfiguration_ShiftedTrackRepeatOffset() {
    return FVconfiguration_config.shiftedTrackRepeatOffset;
}
double FVconfiguration_BeamDistance() {
    return FVconfiguration_config.beamDistance;
}
std::int32_t FVconfiguration_BlockHeadSettleTime() {
    return FVconfiguration_config.blockHeadSettleTime;
}
std::int32_t FVconfiguration_CleanExhausterTimeout() {
    return FVconfiguration_config.cleanExhausterTimeout;
}
std::int32_t FVconfiguration_MinCleanExhausterTimeLag() {
    return FVconfiguration_config.minCleanExhausterTimeLag;
}
std::uint32_t FVconfiguration_LaserSystem() {
    return FVconfiguration_config.laserSystem;
}
bool FVconfiguration_AlwaysCleanExhauster() {
    return FVconfiguration_config.alwaysCleanExhauster;
}
std::uint32_t FVconfiguration_AdvanceSignalPolarities() {
    return FVconfiguration_config.advanceSignalPolarities;
}
std::uint32_t FVconfiguration_FocusSignalPolarities() {
    return FVconfiguration_config.focusSignalPolarities;
}

void FVconfiguration_GetFtpLogin(TextOut login, TextOut password) {
    login.set(FVconfiguration_config.ftpLogin);
    password.set(FVconfiguration_config.ftpPassword);
}

void FVconfiguration_GetAdvanceStepper(FVstepperConfig& config) {
    config = FVconfiguration_config.advanceStepper;
}

void FVconfiguration_GetFocusStepper(FVstepperConfig& config) {
    config = FVconfiguration_config.focusStepper;
}

void FVconfiguration_GetRandomHelixCompensation(double& circumferenceFraction, std::int32_t& stripWidth) {
    circumferenceFraction = FVconfiguration_config.randomHelixCompensation.circumferenceFraction;
    stripWidth = FVconfiguration_config.randomHelixCompensation.stripWidth;
}

bool FVconfiguration_GetMultiBeamIntensityCompensation(double& single1, double& single2, double& both1,
                                                       double& both2) {
    single1 = FVconfiguration_config.multiBeamIntensityFacSingle1;
    single2 = FVconfiguration_config.multiBeamIntensityFacSingle2;
    both1 = FVconfiguration_config.multiBeamIntensityFacBoth1;
    both2 = FVconfiguration_config.multiBeamIntensityFacBoth2;
    return std::min({single1, single2, both1, both2}) < 0.999999;
}

bool FVconfiguration_GetBeamShift(std::span<double> shifts) {
    std::ranges::fill(shifts, 0.0);
    const std::size_t count = std::min(shifts.size(), std::size(FVconfiguration_config.beamShift));
    std::copy_n(FVconfiguration_config.beamShift, count, shifts.begin());
    return std::ranges::any_of(shifts, [](double shift) { return std::abs(shift) > 1e-6; });
}
