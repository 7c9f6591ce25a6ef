// The machine's configuration: one record for the process, sent by the front-end with "setConfiguration".
//
// Lengths are micrometres. The board gets its part only when it is opened (TarvBox_Open); a later
// "setConfiguration" changes this record and not the board.
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <span>

struct FVparamTable;
struct FVrecordDef;

void FVconfiguration_Body();

struct FVstepperConfig { // times in microseconds
    std::uint32_t active_time = 0;
    std::uint32_t max_inactive_time = 0;
    std::uint32_t min_inactive_time = 0;
    std::uint32_t inactive_time_delta = 0;
    std::uint32_t max_steps = 0;
    std::uint32_t max_steps_to_INI0 = 0;
    std::uint32_t max_steps_from_INI0 = 0;
};

struct FVrandomHelixCompensation {
    double circumferenceFraction = 0;
    std::int32_t stripWidth = 0; // lines
};

struct FVconfiguration {
    bool invalid = true;      // until a whole configuration has arrived
    double focusDistance = 0; // from the focus drive's zero to the cylinder's axis
    std::int32_t encoderLines = 0;
    double advanceStepSize = 0;
    double focusStepSize = 0;
    std::uint32_t advanceOriginOffset = 0; // steps from the reference switch to the origin
    std::uint32_t focusOriginOffset = 0;
    double shiftedTrackRepeatOffset = 0;
    std::int32_t blockHeadSettleTime = 0;
    std::int32_t cleanExhausterTimeout = 0;
    std::int32_t minCleanExhausterTimeLag = 0; // ms
    bool alwaysCleanExhauster = false;
    std::uint32_t advanceSignalPolarities = 0;
    std::uint32_t focusSignalPolarities = 0;
    std::uint32_t laserSystem = 0;
    double multiBeamIntensityFacSingle1 = 0;
    double multiBeamIntensityFacSingle2 = 0;
    double multiBeamIntensityFacBoth1 = 0;
    double multiBeamIntensityFacBoth2 = 0;
    double beamDistance = 0;
    double beamShift[8] = {}; // the one field that may be absent
    Text<128> ftpLogin;
    Text<128> ftpPassword;
    FVstepperConfig advanceStepper;
    FVstepperConfig focusStepper;
    FVrandomHelixCompensation randomHelixCompensation;
};
extern FVconfiguration FVconfiguration_config;

extern FVrecordDef* FVconfiguration_configDef;
extern FVrecordDef* FVconfiguration_stepperConfigDef; // also for the simulator
extern FVrecordDef* FVconfiguration_randomHelixCompDef;

// Built-in values.
void FVconfiguration_InitConfig(FVconfiguration& config);
void FVconfiguration_InitStepperConfig(FVstepperConfig& config, bool focus);
void FVconfiguration_InitRandomHelixCompensation(FVrandomHelixCompensation& compensation);
void FVconfiguration_InitDefs();

// From a "setConfiguration". What is missing or mistyped is logged with its one cause; a configuration that
// was valid stays so.
void FVconfiguration_SetValues(FVparamTable* table);
bool FVconfiguration_IsValid();
void FVconfiguration_LimitReal(double& value, double minimum, double maximum);

double FVconfiguration_MaxFocusPos(); // focusDistance
std::int32_t FVconfiguration_EncoderLines();
double FVconfiguration_AdvanceStepSize();
double FVconfiguration_FocusStepSize();
std::uint32_t FVconfiguration_AdvanceOriginOffset();
std::uint32_t FVconfiguration_FocusOriginOffset();
double FVconfiguration_ShiftedTrackRepeatOffset();
double FVconfiguration_BeamDistance();
std::int32_t FVconfiguration_BlockHeadSettleTime();
std::int32_t FVconfiguration_CleanExhausterTimeout();
std::int32_t FVconfiguration_MinCleanExhausterTimeLag();
std::uint32_t FVconfiguration_LaserSystem();
bool FVconfiguration_AlwaysCleanExhauster();
std::uint32_t FVconfiguration_AdvanceSignalPolarities();
std::uint32_t FVconfiguration_FocusSignalPolarities();
void FVconfiguration_GetFtpLogin(TextOut login, TextOut password);
void FVconfiguration_GetAdvanceStepper(FVstepperConfig& config);
void FVconfiguration_GetFocusStepper(FVstepperConfig& config);
void FVconfiguration_GetRandomHelixCompensation(double& circumferenceFraction, std::int32_t& stripWidth);

// TRUE when there is something to compensate. Shifts beyond the eighth are 0.
bool FVconfiguration_GetMultiBeamIntensityCompensation(double& single1, double& single2, double& both1,
                                                       double& both2);
bool FVconfiguration_GetBeamShift(std::span<double> shifts);
