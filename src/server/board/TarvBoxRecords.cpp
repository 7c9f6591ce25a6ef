// The board's records: their first values, how they travel, and what a drive's state means.

#include "server/board/TarvBox.h"

#include "server/protocol/FVmessage.h"
#include "server/protocol/FVrecord.h"

#include <array>

constinit FVrecordDef* TarvBox_tarvStatusDef = nullptr;
constinit FVrecordDef* TarvBox_tarvPlotStateDef = nullptr;
constinit FVrecordDef* TarvBox_axialStatusDef = nullptr;
constinit FVrecordDef* TarvBox_focusStatusDef = nullptr;
constinit FVrecordDef* TarvBox_tarvEngraveParametersDef = nullptr;
constinit FVrecordDef* TarvBox_imageParametersDef = nullptr;

namespace {

constexpr std::uint32_t noSpeed = 0xFFFFFFFF; // of a drive that stands

constexpr std::array<std::string_view, 16> axialStateNames{"idle",
                                                           "reference",
                                                           "slow_move_to_0",
                                                           "slow_move_from_0",
                                                           "move_to_0",
                                                           "move_from_0",
                                                           "stop",
                                                           "block_to_0_mode",
                                                           "block_from_0_mode",
                                                           "spiral_to_0_mode",
                                                           "spiral_from_0_mode",
                                                           "error_bad_parameters",
                                                           "error_unreferenced",
                                                           "error_vini0",
                                                           "error_vinik",
                                                           "error_illegal_mode"};
constexpr std::array<std::string_view, 13> focusStateNames{
    "idle",        "reference",     "slow_move_to_0",       "slow_move_from_0",   "move_to_0",
    "move_from_0", "stop",          "error_bad_parameters", "error_unreferenced", "error_fini0",
    "error_finik", "error_finimax", "error_illegal_mode"};
constexpr std::uint8_t lastMove = 5, firstAxialError = 11, firstFocusError = 7;

template <std::size_t N>
std::string_view NameOf(const std::array<std::string_view, N>& names, std::uint8_t state) {
    return state < N ? names[state] : "unknown";
}

Owned<FVmessage> DriveError(std::uint32_t number, std::string_view text, bool calibrated,
                            std::string_view collision, std::string_view state) {
    Owned<FVmessage> message = FVmessage_Create(FVmessageCategory::Error, "TarvBox", number, text);
    if (!calibrated)
        FVmessage_AddMessage(message,
                             FVmessage_Create(FVmessageCategory::Info, "TarvBox", 5, "not calibrated"));
    else if (!collision.empty())
        FVmessage_AddMessage(
            message, FVmessage_With(FVmessage_Create(FVmessageCategory::Info, "TarvBox", 6,
                                                     "collision occurred (%s). New calibration required."),
                                    collision));
    else
        FVmessage_AddText(message, state);
    return message;
}

} // namespace

void TarvBox_InitTarvStatus(TarvStatus& status) {
    status = {};
}

void TarvBox_InitTarvPlotState(TarvPlotState& state) {
    state = {.state = TarvPlotIdle, .stopState = TarvStopNone};
}

void TarvBox_InitAxialStatus(AxialStatus& status) {
    status = {};
    status.currentSpeed = noSpeed;
}

void TarvBox_InitFocusStatus(FocusStatus& status) {
    status = {};
    status.currentSpeed = noSpeed;
}

void TarvBox_InitTarvBoxStatus(TarvBoxStatus& status) {
    TarvBox_InitTarvStatus(status.tarv);
    TarvBox_InitAxialStatus(status.advance);
    TarvBox_InitFocusStatus(status.focus);
}

void TarvBox_InitTarvEngraveParameters(TarvEngraveParameters& parameters) {
    parameters = {};
    parameters.spiral = true;
    for (double& intensity : parameters.neighborIntensitySingle) intensity = 1.0;
    for (double& intensity : parameters.neighborIntensityBoth) intensity = 1.0;
}

void TarvBox_InitImageParameters(ImageParameters& parameters) {
    parameters = {};
}

void TarvBox_AxialStatusToString(std::uint8_t state, TextOut name) {
    name.set(NameOf(axialStateNames, state));
}

void TarvBox_FocusStatusToString(std::uint8_t state, TextOut name) {
    name.set(NameOf(focusStateNames, state));
}

bool TarvBox_IsDriveMoving(std::uint8_t state) {
    return state >= driveReference && state <= lastMove;
}

bool TarvBox_IsAxialErrorState(std::uint8_t state) {
    return state >= firstAxialError && state < axialStateNames.size();
}

bool TarvBox_IsFocusErrorState(std::uint8_t state) {
    return state >= firstFocusError && state < focusStateNames.size();
}

bool TarvBox_IsPausedPlotState(std::uint8_t state) {
    return state == TarvPlotPaused || state == TarvPlotPausedToo;
}

bool TarvBox_HasError(const TarvBoxStatus& status, Owned<FVmessage>& message) {
    message = nullptr;
    const AxialStatus& advance = status.advance;
    const FocusStatus& focus = status.focus;
    if (!advance.referenceComplete || TarvBox_IsAxialErrorState(advance.axialState)) {
        const std::string_view name = NameOf(axialStateNames, advance.axialState);
        message = DriveError(3, "Advance error: %s", advance.referenceComplete,
                             name == "error_vini0"   ? "VINI0"
                             : name == "error_vinik" ? "VINIK"
                                                     : "",
                             name);
    } else if (!focus.referenceComplete || TarvBox_IsFocusErrorState(focus.focusState)) {
        const std::string_view name = NameOf(focusStateNames, focus.focusState);
        message = DriveError(4, "Focus error: %s", focus.referenceComplete,
                             name == "error_fini0"     ? "FINI0"
                             : name == "error_finik"   ? "FINIK"
                             : name == "error_finimax" ? "FINIMAX"
                                                       : "",
                             name);
    }
    return bool(message);
}

// The fields travel under their own names.
#define FIELD(name) FVrecord_AddField(def, #name, sample, sample.name)
#define ARRAY(name) FVrecord_AddArrayField(def, #name, sample, sample.name)

void TarvBox_InitDefs() {
    if (TarvBox_tarvStatusDef) return;
    {
        FVrecordDef* def = TarvBox_tarvStatusDef = FVrecord_CreateDefinition().release();
        const TarvStatus sample{};
        FIELD(fpgaTemperature);
        FIELD(vccInt);
        FIELD(vccAux);
        FIELD(encoderTicks);
        FIELD(encoderTicksMeasured);
        FIELD(encoderPosition);
        FIELD(maxTickPeriod);
        FIELD(minTickPeriod);
        FIELD(encoderJitter);
        FIELD(encoderErrors);
        FIELD(numDrumPixelsRequested);
        FIELD(numDrumPixelsMeasured);
        FIELD(numPixelClockErrors);
        FIELD(numPlotRotationsRequested);
        FIELD(numPlotRotationsLeft);
        FIELD(plotStatus);
        FIELD(fpgaUptime);
        FIELD(osUptime);
        FIELD(rearPanelInputs);
    }
    {
        FVrecordDef* def = TarvBox_tarvPlotStateDef = FVrecord_CreateDefinition().release();
        const TarvPlotState sample{};
        FIELD(state);
        FIELD(stopState);
    }
    {
        FVrecordDef* def = TarvBox_axialStatusDef = FVrecord_CreateDefinition().release();
        const AxialStatus sample{};
        FIELD(axialState);
        FIELD(referenceComplete);
        FIELD(signalVINI0);
        FIELD(signalVINIK);
        FIELD(signalVDIR);
        FIELD(currentPos);
        FIELD(currentSpeed);
        FIELD(currentCmdTime);
        FIELD(prevCmd);
        FIELD(prevCmdTime);
    }
    {
        FVrecordDef* def = TarvBox_focusStatusDef = FVrecord_CreateDefinition().release();
        const FocusStatus sample{};
        FIELD(focusState);
        FIELD(referenceComplete);
        FIELD(signalFINI0);
        FIELD(signalFINIK);
        FIELD(signalFINIMAX);
        FIELD(signalFDIR);
        FIELD(currentPos);
        FIELD(currentSpeed);
        FIELD(currentCmdTime);
        FIELD(prevCmd);
        FIELD(prevCmdTime);
    }
    {
        FVrecordDef* def = TarvBox_tarvEngraveParametersDef = FVrecord_CreateDefinition().release();
        const TarvEngraveParameters sample{};
        FIELD(numDrumPixels);
        FIELD(isBilevel);
        FIELD(spiral);
        ARRAY(fullPixelBeamDelays);
        ARRAY(subPixelBeamDelays);
        ARRAY(neighborIntensityOff);
        ARRAY(neighborIntensitySingle);
        ARRAY(neighborIntensityBoth);
        FIELD(advanceTicksPerRotation);
        FIELD(headSettleTime);
    }
    {
        FVrecordDef* def = TarvBox_imageParametersDef = FVrecord_CreateDefinition().release();
        const ImageParameters sample;
        FIELD(pixelX);
        FIELD(pixelY);
        FIELD(linesCMx);
        FIELD(linesCMy);
        FIELD(advancePerRotation);
        FIELD(beamCount);
        FIELD(interleave);
        FIELD(separateFiles);
        FIELD(reverseBeamOrder);
        FIELD(twinHeadMode);
        ARRAY(beamMapping);
    }
}

#undef FIELD
#undef ARRAY
