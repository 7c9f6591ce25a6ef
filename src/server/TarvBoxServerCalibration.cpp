// Reference runs: the drives look for their zero switches, and move to their origins from there.
#include "server/TarvBoxServer.h"

#include "base/process/Utility.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVlog.h"

#include <algorithm>

namespace {

constexpr std::uint32_t mostRetries = 10;

// The two drives do the same under different names.
struct Drive {
    FVdrive drive;
    bool (*reset)(TarvBox*);
    bool (*reference)(TarvBox*);
    bool (*move)(TarvBox*, DriveSpeed, double);
    void (*setOffset)(TarvBox*, std::uint32_t);
    std::uint32_t (*originOffset)();
    double (*stepSize)();
    void (*stepper)(FVstepperConfig&);
    std::uint32_t startedNumber, successNumber, failureNumber, timeoutNumber, retryNumber;
    std::string_view started, success, failure, timeout, retry;
};

constexpr Drive advance{.drive = FVdrive::Advance,
                        .reset = TarvBox_AxialReset,
                        .reference = TarvBox_AxialReference,
                        .move = TarvBox_AxialMove,
                        .setOffset = TarvBox_SetAxialOffset,
                        .originOffset = FVconfiguration_AdvanceOriginOffset,
                        .stepSize = FVconfiguration_AdvanceStepSize,
                        .stepper = FVconfiguration_GetAdvanceStepper,
                        .startedNumber = 11,
                        .successNumber = 7,
                        .failureNumber = 8,
                        .timeoutNumber = 28,
                        .retryNumber = 30,
                        .started = "Advance calibration started",
                        .success = "Advance calibration successful",
                        .failure = "Advance calibration failed",
                        .timeout = "Advance calibration timed out. Cancelled.",
                        .retry = "VINI0 active after advance calibration. Trying again (try %s)..."};

constexpr Drive focus{.drive = FVdrive::Focus,
                      .reset = TarvBox_FocusReset,
                      .reference = TarvBox_FocusReference,
                      .move = TarvBox_FocusMove,
                      .setOffset = TarvBox_SetFocusOffset,
                      .originOffset = FVconfiguration_FocusOriginOffset,
                      .stepSize = FVconfiguration_FocusStepSize,
                      .stepper = FVconfiguration_GetFocusStepper,
                      .startedNumber = 12,
                      .successNumber = 9,
                      .failureNumber = 10,
                      .timeoutNumber = 29,
                      .retryNumber = 31,
                      .started = "Focus calibration started",
                      .success = "Focus calibration successful",
                      .failure = "Focus calibration failed",
                      .timeout = "Focus calibration timed out. Cancelled.",
                      .retry = "FINI0 active after focus calibration. Trying again (try %s)..."};

struct DriveStatus {
    std::uint8_t state;
    bool calibrated;
    bool onSwitch;
};

// A drive's status, read afresh into the caller's record.
void Read(const Drive& drive, StatusReading reading, TarvBoxStatus& status) {
    TarvBox* box = TarvBoxServer_state->box;
    if (drive.drive == FVdrive::Advance)
        TarvBox_GetAxialStatus(box, reading, status.advance);
    else
        TarvBox_GetFocusStatus(box, reading, status.focus);
}

DriveStatus StatusOf(const Drive& drive, const TarvBoxStatus& status) {
    if (drive.drive == FVdrive::Advance)
        return {status.advance.axialState, status.advance.referenceComplete, status.advance.signalVINI0};
    return {status.focus.focusState, status.focus.referenceComplete, status.focus.signalFINI0};
}

void Show(FVmessageCategory category, std::uint32_t number, std::string_view text) {
    FVmachine_SendMessage(TarvBoxServer_state->machine,
                          FVmessage_Create(category, "TarvBoxServer", number, text));
}

void Start(const Drive& drive, bool force, bool retry) {
    TarvBoxServerState& server = *TarvBoxServer_state;
    TarvBoxStatus status;
    Read(drive, StatusReading::Last, status);
    if (force || StatusOf(drive, status).state != driveIdle) drive.reset(server.box);
    if (!drive.reference(server.box)) {
        FVlog_LogMessage(FVlog_log, TarvBox_GetLastError(server.box));
        return;
    }
    const auto index = static_cast<std::size_t>(drive.drive);
    server.runningCalibrations.add(drive.drive);
    server.changedCalibrations.add(drive.drive);
    TarvBoxServer_LogMessage(retry ? FVmessageCategory::Debug : FVmessageCategory::Info, drive.startedNumber,
                             drive.started);
    server.calibrationTimeout[index] = TarvBoxServer_CalibrationTimeout(drive.drive);
    server.calibrationRetries[index] = retry ? server.calibrationRetries[index] + 1 : 0;
}

// From the switch.
bool MoveToOrigin(const Drive& drive) {
    const std::uint32_t offset = drive.originOffset();
    if (!drive.move(TarvBoxServer_state->box, DriveSpeed::Normal, drive.stepSize() * offset)) return false;
    FVstepperConfig stepper;
    drive.stepper(stepper);
    Utility_Delay(static_cast<std::uint32_t>(
        std::min<std::uint64_t>(std::uint64_t{offset} * stepper.max_inactive_time / 1000, 100)));
    return true;
}

void Check(const Drive& drive, FVmachineStatus& record) {
    TarvBoxServerState& server = *TarvBoxServer_state;
    const auto index = static_cast<std::size_t>(drive.drive);
    if (StatusOf(drive, record.box).state != driveReference) Read(drive, StatusReading::Fresh, record.box);
    const DriveStatus status = StatusOf(drive, record.box);

    if (!status.calibrated && status.state == driveReference) {
        if (std::chrono::steady_clock::now() <= server.calibrationTimeout[index] || !drive.reset(server.box))
            return;
        server.changedCalibrations.add(drive.drive); // the next check finds it uncalibrated
        TarvBoxServer_LogMessage(FVmessageCategory::Error, drive.timeoutNumber, drive.timeout);
        return;
    }
    if (status.calibrated && status.onSwitch && server.calibrationRetries[index] < mostRetries) {
        const Owned<FVmessage> message = FVmessage_With(
            FVmessage_Create(FVmessageCategory::Debug, "TarvBoxServer", drive.retryNumber, drive.retry),
            server.calibrationRetries[index] + 2);
        FVmachine_SendMessage(server.machine, message);
        Utility_Delay(500);
        TarvBoxServer_Calibrate({drive.drive}, true, true);
        return;
    }
    if (status.state == driveReference) return;
    server.runningCalibrations.remove(drive.drive);
    // Also when another move keeps the drive from its origin: it counts as calibrated all the same.
    drive.setOffset(server.box, drive.originOffset());
    if (status.calibrated && status.state == driveIdle && !status.onSwitch && MoveToOrigin(drive))
        Show(FVmessageCategory::Info, drive.successNumber, drive.success);
    else
        Show(FVmessageCategory::Error, drive.failureNumber, drive.failure);
}

} // namespace

void TarvBoxServer_Calibrate(FVdriveSet drives, bool force, bool retry) {
    for (const Drive* drive : {&advance, &focus}) {
        if (!drives.has(drive->drive) || force) continue;
        TarvBoxStatus record;
        Read(*drive, StatusReading::Last, record);
        const DriveStatus status = StatusOf(*drive, record);
        if (status.calibrated && status.state == driveIdle) drives.remove(drive->drive);
    }
    if (drives.has(FVdrive::Roller))
        TarvBoxServer_LogMessage(FVmessageCategory::Error, 24, "Cannot calibrate roller drive");
    for (const Drive* drive : {&advance, &focus})
        if (drives.has(drive->drive)) Start(*drive, force, retry);
}

std::chrono::steady_clock::time_point TarvBoxServer_CalibrationTimeout(FVdrive drive) {
    if (drive == FVdrive::Roller) return {};
    FVstepperConfig stepper;
    (drive == FVdrive::Advance ? advance : focus).stepper(stepper);
    const std::int64_t longest =
        std::int64_t{stepper.active_time + stepper.min_inactive_time} * stepper.max_steps +
        std::int64_t{stepper.active_time + stepper.max_inactive_time} * stepper.max_steps_from_INI0;
    return std::chrono::steady_clock::now() + std::chrono::microseconds(longest + longest / 10);
}

void TarvBoxServer_CheckAdvanceCalibration(FVmachineStatus& status) {
    Check(advance, status);
}

void TarvBoxServer_CheckFocusCalibration(FVmachineStatus& status) {
    Check(focus, status);
}
