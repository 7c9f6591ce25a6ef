#include "server/board/TarvBox.h"

#include "base/files/DirAcces.h"
#include "base/process/Utility.h"
#include "base/texts/SPrintf.h"
#include "server/board/TarvBoxSimulator.h"
#include "server/board/TarvDebugImage.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace {

struct Drive {
    bool calibrated = false;          // when its status was last read
    std::uint32_t offset = 0;         // the origin, in steps
    std::uint32_t maxSteps = 150'000; // targets lie below it
};

} // namespace

struct TarvBox {
    TarvDeviceHandle board = nullptr;
    Owned<TarvBoxSimulator> simulator; // takes the board's place
    Drive advance;
    Drive focus;
    Owned<FVmessage> lastError;
    Owned<TarvDebugImage> debugImage;
    bool firstSkip = true; // it only tells the images where they begin
    std::uint32_t rebootOption = TarvKeepRunning;
    bool stopFailed = false;
};

namespace {

constexpr std::uint32_t unknownTickPeriod = 0x1FFFFF; // the drum stands

// What becomes of a failed call: its reason is kept for the caller, or logged here.
using Failure = void (*)(TarvBox* box, std::string_view operation);
constexpr Failure kept = TarvBox_UpdateLastError;
constexpr Failure logged = TarvBox_LogError;

// Asks the simulator or the board, whose function says in its last argument whether it could answer.
template <class Board, class Simulator>
auto Ask(TarvBox* box, std::string_view operation, Failure failure, Board board, Simulator simulator) {
    using Answer = decltype(simulator(box->simulator.get()));
    if (!box) return Answer();
    if (box->simulator) return simulator(box->simulator.get());
    bool ok = false;
    if constexpr (std::is_void_v<Answer>) {
        board(box->board, &ok);
        if (!ok) failure(box, operation);
    } else {
        const Answer answer = board(box->board, &ok);
        if (!ok) failure(box, operation);
        return answer;
    }
}

// A command: FALSE, with the reason kept, when the board refused it.
template <class Board, class Simulator>
bool Command(TarvBox* box, std::string_view operation, Board board, Simulator simulator) {
    return Ask(
        box, operation, kept,
        [&](TarvDeviceHandle device, bool* ok) {
            board(device, ok);
            return *ok;
        },
        simulator);
}

Owned<FVmessage> Unnumbered(FVmessageCategory category, std::string_view text) {
    return FVmessage_Create(category, "TarvBox", FVmessage_noNumber, text);
}

void ResetDebug(TarvBox& box) {
    TarvDebugImage_Close(box.debugImage, false);
    box.firstSkip = true;
}

// Lengths become whole steps, halves upwards. They come from outside and may be anything, also no number.
double ToSteps(double length, double stepSize) {
    return std::trunc(length / stepSize + 0.5);
}

// For messages only.
std::int64_t Shown(double steps) {
    constexpr double most = 1e15;
    return static_cast<std::int64_t>(std::fmin(std::fmax(steps, -most), most));
}

// A target between 0 and the limit, as the board counts it.
bool TargetInSteps(TarvBox* box, std::string_view operation, std::string_view drive, double position,
                   double stepSize, std::uint32_t offset, std::uint32_t limit, std::uint32_t& target) {
    const double exact = ToSteps(position, stepSize) + offset;
    if (exact >= 0 && exact < limit) {
        target = static_cast<std::uint32_t>(exact);
        return true;
    }
    TarvBox_SetLastError(
        box, operation,
        exact >= limit
            ? SPrintf_Format("%s position %d steps is too big (max %d steps)", drive, Shown(exact), limit)
            : SPrintf_Format("%s position %d steps is too small (min 0 steps)", drive, Shown(exact)));
    return false;
}

// The two drives do the same through functions of their own.
struct DriveFunctions {
    std::string_view name; // begins the operations' names
    std::string_view title;
    Drive TarvBox::*drive;
    double (*stepSize)();
    decltype(&tarv_axialMove) move;
    decltype(&tarv_axialMoveAbsolute) moveAbsolute;
    decltype(&tarv_axialStop) stop;
    decltype(&tarv_setAxialSignalPolarities) setSignalPolarities;
    decltype(&tarv_setAxialConfig) setConfig;
    decltype(&TarvBoxSimulator_AxialMove) simulateMove;
    decltype(&TarvBoxSimulator_AxialMoveAbsolute) simulateMoveAbsolute;
    decltype(&TarvBoxSimulator_AxialStop) simulateStop;
    decltype(&TarvBoxSimulator_SetAxialSignalPolarities) simulateSetSignalPolarities;
    decltype(&TarvBoxSimulator_SetAxialConfig) simulateSetConfig;
};

constexpr DriveFunctions axial{"axial",
                               "Advance",
                               &TarvBox::advance,
                               FVconfiguration_AdvanceStepSize,
                               tarv_axialMove,
                               tarv_axialMoveAbsolute,
                               tarv_axialStop,
                               tarv_setAxialSignalPolarities,
                               tarv_setAxialConfig,
                               TarvBoxSimulator_AxialMove,
                               TarvBoxSimulator_AxialMoveAbsolute,
                               TarvBoxSimulator_AxialStop,
                               TarvBoxSimulator_SetAxialSignalPolarities,
                               TarvBoxSimulator_SetAxialConfig};
constexpr DriveFunctions focus{"focus",
                               "Focus",
                               &TarvBox::focus,
                               FVconfiguration_FocusStepSize,
                               tarv_focusMove,
                               tarv_focusMoveAbsolute,
                               tarv_focusStop,
                               tarv_setFocusSignalPolarities,
                               tarv_setFocusConfig,
                               TarvBoxSimulator_FocusMove,
                               TarvBoxSimulator_FocusMoveAbsolute,
                               TarvBoxSimulator_FocusStop,
                               TarvBoxSimulator_SetFocusSignalPolarities,
                               TarvBoxSimulator_SetFocusConfig};

bool Move(TarvBox* box, const DriveFunctions& drive, DriveSpeed speed, double distance) {
    const std::string operation = std::string(drive.name) + "Move";
    const double exact = ToSteps(distance, drive.stepSize());
    if (!(std::abs(exact) <= std::numeric_limits<std::int32_t>::max())) {
        TarvBox_SetLastError(box, operation, SPrintf_Format("%d steps are too many", Shown(exact)));
        return false;
    }
    const auto steps = static_cast<std::int32_t>(exact);
    return Command(
        box, operation,
        [&](TarvDeviceHandle board, bool* ok) { drive.move(board, steps, speed == DriveSpeed::Slow, ok); },
        [&](TarvBoxSimulator* client) { return drive.simulateMove(client, speed, steps); });
}

bool MoveAbsolute(TarvBox* box, const DriveFunctions& functions, DriveSpeed speed, double position) {
    if (!box) return false;
    const std::string operation = std::string(functions.name) + "MoveAbsolute";
    const Drive& drive = box->*functions.drive;
    if (!drive.calibrated) {
        TarvBox_SetLastError(box, operation, std::string(functions.title) + " not calibrated");
        return false;
    }
    std::uint32_t target = 0;
    return TargetInSteps(box, operation, functions.name, position, functions.stepSize(), drive.offset,
                         drive.maxSteps, target) &&
           Command(
               box, operation,
               [&](TarvDeviceHandle board, bool* ok) {
                   functions.moveAbsolute(board, target, speed == DriveSpeed::Slow, ok);
               },
               [&](TarvBoxSimulator* client) {
                   return functions.simulateMoveAbsolute(client, speed, target);
               });
}

void Stop(TarvBox* box, const DriveFunctions& drive, DriveStop stop) {
    Ask(
        box, std::string(drive.name) + "Stop", logged,
        [&](TarvDeviceHandle board, bool* ok) { drive.stop(board, stop == DriveStop::Emergency, ok); },
        [&](TarvBoxSimulator* client) { drive.simulateStop(client, stop); });
}

bool SetSignalPolarities(TarvBox* box, const DriveFunctions& drive, std::string_view operation,
                         std::uint32_t polarities) {
    return Command(
        box, operation,
        [&](TarvDeviceHandle board, bool* ok) { drive.setSignalPolarities(board, polarities, ok); },
        [&](TarvBoxSimulator* client) { return drive.simulateSetSignalPolarities(client, polarities); });
}

bool SetConfig(TarvBox* box, const DriveFunctions& drive, std::string_view operation,
               const FVstepperConfig& config) {
    if (!box) return false;
    std::string reason;
    if (!TarvBox_CheckStepperConfig(config, reason)) {
        TarvBox_SetLastError(box, operation, reason);
        return false;
    }
    constexpr std::uint32_t perMicrosecond = 100; // the board's unit of time
    const bool done = Command(
        box, operation,
        [&](TarvDeviceHandle board, bool* ok) {
            drive.setConfig(
                board, config.active_time * perMicrosecond, config.max_inactive_time * perMicrosecond,
                config.min_inactive_time * perMicrosecond, config.inactive_time_delta * perMicrosecond,
                config.max_steps, config.max_steps_from_INI0, ok);
        },
        [&](TarvBoxSimulator* client) { return drive.simulateSetConfig(client, config); });
    if (done) (box->*drive.drive).maxSteps = config.max_steps;
    return done;
}

// The first failure may be an earlier command's, whose answer was still to come. Positions then count from
// the origin; what lies before it counts as 0.
template <class Status, class Board, class Simulator>
bool ReadDrive(TarvBox& box, std::string_view operation, Drive& drive, StatusReading reading, Status& status,
               Board board, Simulator simulator) {
    if (box.simulator) simulator(box.simulator, reading, status);
    bool ok = bool(box.simulator);
    for (int attempt = 0; attempt < 2 && !ok; ++attempt) {
        board(box.board, reading == StatusReading::Fresh, &status, &ok);
        if (!ok) TarvBox_LogError(&box, operation);
    }
    if (!ok) return false;
    status.currentPos = status.currentPos >= drive.offset ? status.currentPos - drive.offset : 0;
    drive.calibrated = status.referenceComplete;
    return true;
}

bool SendConfiguration(TarvBox* box) {
    FVstepperConfig advance, focus;
    FVconfiguration_GetAdvanceStepper(advance);
    FVconfiguration_GetFocusStepper(focus);
    return TarvBox_SetNumEncoderTicks(box, static_cast<std::uint32_t>(FVconfiguration_EncoderLines())) &&
           TarvBox_SetAxialSignalPolarities(box, FVconfiguration_AdvanceSignalPolarities()) &&
           TarvBox_SetFocusSignalPolarities(box, FVconfiguration_FocusSignalPolarities()) &&
           TarvBox_SetAxialConfig(box, advance) && TarvBox_SetFocusConfig(box, focus);
}

} // namespace

void TarvBox_Body() {
    static constinit bool done = false;
    if (std::exchange(done, true)) return;
    FVconfiguration_Body();
    TarvBox_InitDefs();
}

void Free(TarvBox* box) noexcept {
    bool ignored = false;
    if (box->board) tarv_close(box->board, box->rebootOption, &ignored);
    ResetDebug(*box);
    FreeRecord(box);
}

Owned<TarvBox> TarvBox_Open(bool simulate, std::string_view simulatorHost, std::string_view driverLog,
                            Owned<FVmessage>& message) {
    message = nullptr;
    Owned<TarvBox> box = MakeOwned<TarvBox>();
    if (simulate) {
        box->simulator = TarvBoxSimulator_Open(simulatorHost);
        if (!box->simulator) return nullptr;
    } else {
        if (!driverLog.empty()) tarv_prepareLogging(std::string(driverLog).c_str());
        bool ok = false;
        box->board = tarv_open(0, &ok);
        if (!ok) {
            std::string reason;
            TarvBox_GetLastDeviceError(reason);
            message = FVmessage_With(
                FVmessage_Create(FVmessageCategory::Error, "TarvBox", 2, "Cannot open TarvBox: %s"), reason);
            return nullptr;
        }
    }
    if (!SendConfiguration(box)) {
        message = std::move(box->lastError);
        return nullptr;
    }
    return box;
}

void TarvBox_Close(Owned<TarvBox>& box, bool reboot) {
    if (box && reboot) box->rebootOption = TarvReboot;
    box = nullptr;
}

// Errors.

Owned<FVmessage> TarvBox_GetLastError(const TarvBox* box) {
    return box ? FVmessage_Copy(box->lastError) : nullptr;
}

void TarvBox_GetLastDeviceError(TextOut text) {
    text.set(std::string_view(tarv_lastError()).substr(0, 5120));
}

void TarvBox_UpdateLastError(TarvBox* box, std::string_view operation) {
    if (!box) return;
    box->lastError = nullptr;
    if (box->simulator) return;

    std::string reason;
    TarvBox_GetLastDeviceError(reason);
    if (operation == "getStatus") {
        box->lastError = FVmessage_With(Unnumbered(FVmessageCategory::Error, "%s"), reason);
        return;
    }
    TarvBox_SetLastError(box, operation, reason);

    // Why a drive refuses to move shows in its state.
    const auto addState = [&](bool known, bool calibrated, std::uint8_t state, std::string_view text) {
        if (!known) return;
        if (!calibrated) text = "%s() failed: %s (NOT CALIBRATED)";
        FVmessage_ChangeText(box->lastError, "TarvBox", FVmessage_noNumber, text);
        if (calibrated) FVmessage_AddTextCard(box->lastError, state);
    };
    bool ok = false;
    if (operation == "axialMove" || operation == "axialMoveAbsolute") {
        AxialStatus status{};
        tarv_getAxialStatus(box->board, false, &status, &ok);
        addState(ok, status.referenceComplete, status.axialState, "%s() failed: %s (axial state = %s)");
    } else if (operation == "focusMove" || operation == "focusMoveAbsolute") {
        FocusStatus status{};
        tarv_getFocusStatus(box->board, false, &status, &ok);
        addState(ok, status.referenceComplete, status.focusState, "%s() failed: %s (focus state = %s)");
    }
}

void TarvBox_SetLastError(TarvBox* box, std::string_view operation, std::string_view reason) {
    if (box)
        box->lastError =
            FVmessage_With(Unnumbered(FVmessageCategory::Error, "%s() failed: %s"), operation, reason);
}

void TarvBox_LogError(TarvBox* box, std::string_view operation) {
    TarvBox_UpdateLastError(box, operation);
    if (box) FVlog_LogMessage(FVlog_log, box->lastError);
}

// What the box is.

std::uint32_t TarvBox_FirmwareVersion(TarvBox* box) {
    return Ask(box, "firmwareVersion", kept, tarv_firmwareVersion, TarvBoxSimulator_FirmwareVersion);
}

void TarvBox_GetFirmwareVersion(TarvBox* box, TextOut version) {
    const std::uint32_t number = TarvBox_FirmwareVersion(box);
    version.set(SPrintf_Format("%d.%d.%d", number >> 20, number >> 10 & 0x3FF, number & 0x3FF));
}

std::uint32_t TarvBox_SerialNumber(TarvBox* box) {
    return Ask(box, "serialNumber", kept, tarv_serialNumber, TarvBoxSimulator_SerialNumber);
}

bool TarvBox_SetNumEncoderTicks(TarvBox* box, std::uint32_t ticks) {
    return Command(
        box, "setNumEncoderTicks",
        [=](TarvDeviceHandle board, bool* ok) { tarv_setNumEncoderTicks(board, ticks, ok); },
        [=](TarvBoxSimulator* client) { return TarvBoxSimulator_SetNumEncoderTicks(client, ticks); });
}

// Status.

void TarvBox_GetStatus(TarvBox* box, TarvStatus& status) {
    TarvBox_InitTarvStatus(status);
    if (!box) return;
    if (box->simulator) {
        TarvBoxSimulator_GetStatus(box->simulator, status);
    } else {
        bool ok = false;
        tarv_getStatus(box->board, &status, &ok);
        if (!ok) {
            TarvBox_LogError(box, "getStatus");
            return;
        }
        if (status.minTickPeriod == unknownTickPeriod) status.minTickPeriod = 0;
        if (status.maxTickPeriod == unknownTickPeriod) status.maxTickPeriod = 0;
    }
}

bool TarvBox_GetAxialStatus(TarvBox* box, StatusReading reading, AxialStatus& status) {
    TarvBox_InitAxialStatus(status);
    return ReadDrive(*box, "getAxialStatus", box->advance, reading, status, tarv_getAxialStatus,
                     TarvBoxSimulator_GetAxialStatus);
}

bool TarvBox_GetFocusStatus(TarvBox* box, StatusReading reading, FocusStatus& status) {
    TarvBox_InitFocusStatus(status);
    return ReadDrive(*box, "getFocusStatus", box->focus, reading, status, tarv_getFocusStatus,
                     TarvBoxSimulator_GetFocusStatus);
}

void TarvBox_GetPlotState(TarvBox* box, StatusReading reading, TarvPlotState& state) {
    TarvBox_InitTarvPlotState(state);
    Ask(
        box, "getPlotState", logged,
        [&](TarvDeviceHandle board, bool* ok) {
            tarv_getPlotState(board, reading == StatusReading::Fresh, &state, ok);
            if (*ok) return;
            TarvBox_LogError(box, "getPlotState"); // perhaps an earlier command's failure
            tarv_getPlotState(board, reading == StatusReading::Fresh, &state, ok);
        },
        [&](TarvBoxSimulator* client) { TarvBoxSimulator_GetPlotState(client, reading, state); });
}

// Engraving.

bool TarvBox_PrepareEngraving(TarvBox* box, const TarvEngraveParameters& parameters) {
    return Command(
        box, "prepareEngraving",
        [&](TarvDeviceHandle board, bool* ok) { tarv_prepareEngraving(board, &parameters, ok); },
        [&](TarvBoxSimulator* client) { return TarvBoxSimulator_PrepareEngraving(client, parameters); });
}

void TarvBox_PrepareImageStoring(TarvBox* box, const ImageParameters& parameters) {
    if (!box) return;
    TarvBoxSimulator_PrepareImageStoring(box->simulator, parameters);
    ResetDebug(*box);
    if (parameters.beamCount > 0 && parameters.pixelX > 0 && parameters.pixelY > 0 &&
        DirAcces_CheckFlag("FOTRAVO_DEBUG"))
        box->debugImage = TarvDebugImage_Create(parameters);
}

void TarvBox_GetDebugImageFilename(const TarvBox* box, TextOut name) {
    name.set("");
    if (box) TarvDebugImage_GetFilename(box->debugImage, name);
}

std::uint32_t TarvBox_GetBufferSize(TarvBox* box) {
    return Ask(box, "getBufferSize", logged, tarv_getBufferSize, TarvBoxSimulator_GetBufferSize);
}

std::uint32_t TarvBox_GetTotalBuffers(TarvBox* box) {
    return Ask(box, "getTotalBuffers", logged, tarv_getTotalBuffers, TarvBoxSimulator_GetTotalBuffers);
}

std::uint32_t TarvBox_GetFreeBuffers(TarvBox* box) {
    return TarvBox_CountFreeBuffers(box, StatusReading::Last).value_or(0);
}

std::optional<std::uint32_t> TarvBox_CountFreeBuffers(TarvBox* box, StatusReading reading) {
    if (!box) return std::nullopt;
    if (box->simulator) return TarvBoxSimulator_CountFreeBuffers(box->simulator, reading);
    for (int attempt = 0; attempt < 2; ++attempt) { // the first failure may be an earlier command's
        bool ok = false;
        const std::uint32_t count = tarv_getFreeBuffers(box->board, &ok);
        if (ok) return count;
        TarvBox_LogError(box, "getFreeBuffers");
    }
    return std::nullopt;
}

std::uint32_t TarvBox_GetPlottedBuffers(TarvBox* box) {
    return Ask(box, "getPlottedBuffers", logged, tarv_getPlottedBuffers, TarvBoxSimulator_GetPlottedBuffers);
}

bool TarvBox_SkipToEngravingPosition(TarvBox* box, double position) {
    std::uint32_t target = 0;
    if (!box ||
        !TargetInSteps(box, "skipToEngravingPosition", "axial", position, FVconfiguration_AdvanceStepSize(),
                       box->advance.offset, std::numeric_limits<std::int32_t>::max(), target))
        return false;
    const bool done = Command(
        box, "skipToEngravingPosition",
        [=](TarvDeviceHandle board, bool* ok) { tarv_skipToEngravingPosition(board, target, ok); },
        [=](TarvBoxSimulator* client) {
            TarvBoxSimulator_SkipToEngravingPosition(*client, static_cast<std::int32_t>(target));
            return true;
        });
    if (box->debugImage && std::exchange(box->firstSkip, false))
        TarvDebugImage_SetCurrentAdvancePos(box->debugImage, position);
    else
        TarvDebugImage_WriteSkip(box->debugImage, position);
    return done;
}

bool TarvBox_FillNextBuffer(TarvBox* box, BytesIn buffer, bool blockDone) {
    if (!box) return false;
    bool done = true;
    if (box->simulator) {
        TarvBoxSimulator_FillNextBuffer(*box->simulator, buffer, blockDone);
    } else if (buffer.size() < TarvBox_GetBufferSize(box)) {
        TarvBox_SetLastError(box, "fillNextBuffer", "The buffer is too short.");
        return false;
    } else {
        const auto* bytes = reinterpret_cast<const std::uint8_t*>(buffer.data());
        tarv_fillNextBuffer(box->board, bytes, blockDone, &done);
        if (!done) {
            Utility_Delay(10);
            tarv_fillNextBuffer(box->board, bytes, blockDone, &done);
            if (done)
                FVlog_LogMessage(FVlog_log,
                                 Unnumbered(FVmessageCategory::Debug,
                                            "TarvBox.FillNextBuffer() failed once but retry was successful"));
            else
                TarvBox_UpdateLastError(box, "fillNextBuffer");
        }
    }
    TarvDebugImage_WriteBuffer(box->debugImage, buffer);
    return done;
}

void TarvBox_SignalEndOfDownloads(TarvBox* box) {
    Ask(box, "signalEndOfDownloads", logged, tarv_signalEndOfDownloads,
        TarvBoxSimulator_SignalEndOfDownloads);
    if (box && box->debugImage) ResetDebug(*box);
}

bool TarvBox_AllBuffersPlotted(TarvBox* box, bool* failed) {
    if (!box) return true;
    if (box->simulator) return TarvBoxSimulator_AllBuffersPlotted(box->simulator);
    for (int attempt = 0; attempt < 2; ++attempt) { // the first failure may be an earlier command's, too
        bool ok = false;
        const bool plotted = tarv_allBuffersPlotted(box->board, &ok);
        if (ok) return plotted;
        TarvBox_LogError(box, "allBuffersPlotted");
    }
    if (failed) *failed = true;
    return false;
}

bool TarvBox_StartEngraving(TarvBox* box) {
    return Command(box, "startEngraving", tarv_startEngraving, TarvBoxSimulator_StartEngraving);
}

bool TarvBox_PauseEngraving(TarvBox* box) {
    return Command(box, "pauseEngraving", tarv_pauseEngraving, TarvBoxSimulator_PauseEngraving);
}

bool TarvBox_ResumeEngraving(TarvBox* box) {
    return Command(box, "resumeEngraving", tarv_resumeEngraving, TarvBoxSimulator_ResumeEngraving);
}

bool TarvBox_StopEngraving(TarvBox* box) {
    const bool done = Command(box, "stopEngraving", tarv_stopEngraving, TarvBoxSimulator_StopEngraving);
    if (!box) return done;
    box->stopFailed = !done;
    TarvDebugImage_Close(box->debugImage, true);
    return done;
}

bool TarvBox_HasStopFailed(const TarvBox* box) {
    return box && box->stopFailed;
}

void TarvBox_CutBeams(TarvBox* box) {
    bool ignored = false;
    if (box && box->board) tarv_cutBeams(box->board, &ignored);
    if (box && box->simulator) TarvBoxSimulator_StopEngraving(box->simulator);
}

// Drives.

bool TarvBox_AxialMove(TarvBox* box, DriveSpeed speed, double distance) {
    return Move(box, axial, speed, distance);
}
bool TarvBox_FocusMove(TarvBox* box, DriveSpeed speed, double distance) {
    return Move(box, focus, speed, distance);
}

bool TarvBox_AxialMoveAbsolute(TarvBox* box, DriveSpeed speed, double position) {
    return MoveAbsolute(box, axial, speed, position);
}
bool TarvBox_FocusMoveAbsolute(TarvBox* box, DriveSpeed speed, double position) {
    return MoveAbsolute(box, focus, speed, position);
}

void TarvBox_AxialStop(TarvBox* box, DriveStop mode) {
    Stop(box, axial, mode);
}
void TarvBox_FocusStop(TarvBox* box, DriveStop mode) {
    Stop(box, focus, mode);
}

bool TarvBox_AxialReset(TarvBox* box) {
    return Command(box, "axialReset", tarv_axialReset, TarvBoxSimulator_AxialReset);
}
bool TarvBox_FocusReset(TarvBox* box) {
    return Command(box, "focusReset", tarv_focusReset, TarvBoxSimulator_FocusReset);
}

bool TarvBox_AxialReference(TarvBox* box) {
    return Command(box, "axialReference", tarv_axialReference, TarvBoxSimulator_AxialReference);
}
bool TarvBox_FocusReference(TarvBox* box) {
    return Command(box, "focusReference", tarv_focusReference, TarvBoxSimulator_FocusReference);
}

void TarvBox_LogDriveRefusals(TarvBox* box) {
    bool ok = false;
    while (box && box->board && tarv_takeDriveRefusal(box->board, &ok)) {
        std::string reason;
        TarvBox_GetLastDeviceError(reason);
        FVlog_LogMessage(FVlog_log, FVmessage_With(Unnumbered(FVmessageCategory::Error, "%s"), reason));
    }
}

void TarvBox_SetAxialOffset(TarvBox* box, std::uint32_t steps) {
    if (box) box->advance.offset = steps;
}
void TarvBox_SetFocusOffset(TarvBox* box, std::uint32_t steps) {
    if (box) box->focus.offset = steps;
}

bool TarvBox_SetAxialSignalPolarities(TarvBox* box, std::uint32_t polarities) {
    return SetSignalPolarities(box, axial, "setAxialSignalPolarities", polarities);
}
bool TarvBox_SetFocusSignalPolarities(TarvBox* box, std::uint32_t polarities) {
    return SetSignalPolarities(box, focus, "setFocusSignalPolarities", polarities);
}

bool TarvBox_SetAxialConfig(TarvBox* box, const FVstepperConfig& config) {
    return SetConfig(box, axial, "setAxialConfig", config);
}
bool TarvBox_SetFocusConfig(TarvBox* box, const FVstepperConfig& config) {
    return SetConfig(box, focus, "setFocusConfig", config);
}

bool TarvBox_CheckStepperConfig(const FVstepperConfig& config, TextOut reason) {
    const std::pair<std::uint32_t, std::string_view> positive[] = {
        {config.active_time, "activeTime"},
        {config.min_inactive_time, "minInactiveTime"},
        {config.max_inactive_time, "maxInactiveTime"},
        {config.max_steps_from_INI0, "maxStepsFromINI0"},
        {config.inactive_time_delta, "inactiveTimeDelta"},
        {config.max_steps, "maxSteps"},
    };
    reason.set("");
    for (const auto& [value, name] : positive) {
        if (value > 0) continue;
        reason.set(SPrintf_Format("%s has to be greater than zero", name));
        return false;
    }
    if (config.min_inactive_time <= config.max_inactive_time) return true;
    reason.set(SPrintf_Format("minInactiveTime must not be greater than maxInactiveTime (minInactiveTime=%d, "
                              "maxInactiveTime=%d)",
                              config.min_inactive_time, config.max_inactive_time));
    return false;
}

// Direct beams.

bool TarvBox_EnableDirectAccess(TarvBox* box, bool enable) {
    // The board may have carried out a stop that it answered late. Only another one tells, and later it would
    // put out these beams.
    if (enable && TarvBox_HasStopFailed(box)) {
        AxialStatus ignored;
        TarvBox_GetAxialStatus(box, StatusReading::Fresh, ignored); // a stop overtakes moves that still wait
        if (!TarvBox_StopEngraving(box)) return false;
    }
    return Command(
        box, "enableDirectAccess",
        [=](TarvDeviceHandle board, bool* ok) { tarv_enableDirectAccess(board, enable, ok); },
        [=](TarvBoxSimulator* client) { return TarvBoxSimulator_EnableDirectAccess(client, enable); });
}

bool TarvBox_SetBeamToLevel(TarvBox* box, std::uint32_t beam, double level) {
    return Command(
        box, "setBeamToLevel",
        [=](TarvDeviceHandle board, bool* ok) {
            tarv_setBeamToLevel(board, static_cast<std::int32_t>(beam), level, ok);
        },
        [=](TarvBoxSimulator* client) { return TarvBoxSimulator_SetBeamToLevel(client, beam, level); });
}
