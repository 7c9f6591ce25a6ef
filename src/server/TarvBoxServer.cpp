#include "server/TarvBoxServer.h"

#include "base/files/BOutIn.h"
#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/process/Argument.h"
#include "base/process/Backtrac.h"
#include "base/process/UArgs.h"
#include "base/process/Utility.h"
#include "containers/settings/SOption2.h"
#include "ipc/SRM.h"
#include "ipc/Socket.h"
#include "layout/LDscheme.h"
#include "production/FLDirs.h"
#include "production/defaults/FLScreen.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVlog.h"
#include "server/qgf/SQGF.h"
#include "std/base/libbase/Signals.h"

#include <csignal>
#include <cstdio>
#include <unistd.h>

constinit Lasting<TarvBoxServerState> TarvBoxServer_state;

namespace {

constexpr std::int32_t configurationWait = 3000; // ms
constexpr std::int32_t terminationDelay = 1000;

constinit bool dumpStatus = false;  // asked for by a signal
constinit bool driveFailed = false; // and the other one may still travel
constinit volatile std::sig_atomic_t freezeNoted = 0;

void CatchUnlessTaken(int signal, HostSignalHandler handler) {
    if (ql_signalHandlerInstalled(signal) == 0) ql_signal(signal, handler);
}

// No signal that can be caught may end the program with the beams on.
void CatchEndingSignals() {
    Processe_InstallEmergencyProcedure([] { TarvBox_CutBeams(TarvBoxServer_state->box); });
    for (const QLsignal fault :
         {QLsignal::Abrt, QLsignal::Ill, QLsignal::Trap, QLsignal::Sys, QLsignal::Stkflt})
        Processe_InstallSignalHandlerConditionally(fault, Processe_AbortHandler);
    const HostSignalHandler endInOrder = [](int) { std::raise(SIGTERM); };
    for (const int signal : {SIGHUP, SIGUSR2, SIGPWR, SIGIO, SIGVTALRM, SIGPROF, SIGXCPU, SIGXFSZ})
        CatchUnlessTaken(signal, endInOrder);
    for (int signal = SIGRTMIN; signal <= SIGRTMAX; ++signal) CatchUnlessTaken(signal, endInOrder);
}

constexpr int freezingSignals[] = {SIGTSTP, SIGTTIN, SIGTTOU};

// Ignored until it is served: the terminal would send it again for each attempt to write.
void NoteFreeze(int signal) {
    freezeNoted = 1;
    ql_signal(signal, SIG_IGN);
}

void WriteError(const FVmessage* message) {
    std::string text;
    FVmessage_GetText(message, false, text);
    OutIn_WriteStringLn(FileIO_StdErr(), text);
}

// In the order in which their first values depend on each other.
void RunBodies() {
    UArgs_Body();
    Argument_Body();
    Messages_Body();
    Backtrac_Body();
    BConvert_Body();
    FVparameter_Body();
    TarvBox_Body();
    FLEngrPrm_Body();
    FLDirs_Body();
    LDscheme_Body();
    FLScreen_Body();
    SQGF_Body();
    FLNTF_Body();
    FVmachine_Body();
    FVconfiguration_Body();
}

void ReadOptions() {
    TarvBoxServer_DefineOptions();
    if (!SOption2_GetOptions()) Processe_Exit(); // it has told the reason
}

// The board can't be opened before the machine is known.
void WaitForConfiguration() {
    TarvBoxServerState& server = *TarvBoxServer_state;
    for (std::int32_t left = configurationWait; left >= 0 && !FVconfiguration_IsValid(); left -= 10) {
        Utility_Delay(10);
        Owned<FVrequest> request;
        if (!FVmachine_ReceiveRequest(server.machine, request)) continue;
        std::string name;
        FVrequest_GetName(request, name);
        if (name == "setConfiguration") {
            TarvBoxServer_ServeMachineRequest(request);
            continue;
        }
        const Owned<FVmessage> refusal =
            FVmessage_With(FVmessage_Create(FVmessageCategory::Error, "TarvBoxServer", 6,
                                            "Cannot serve request %s before the configuration has been sent"),
                           name);
        FVlog_LogMessage(FVlog_log, refusal);
        WriteError(refusal);
    }
    if (!FVconfiguration_IsValid())
        TarvBoxServer_Exit(FVmessage_Create(FVmessageCategory::Error, "TarvBoxServer", 14,
                                            "Fotravo (Java) has not sent a valid configuration"));
}

void OpenBoard() {
    TarvBoxServerState& server = *TarvBoxServer_state;
    Owned<FVmessage> reason;
    server.box = TarvBox_Open(server.simulateTarvBox, "", server.driverLog, reason);
    if (!server.box) {
        if (!reason) // a simulator that doesn't answer gives none
            reason = FVmessage_With(
                FVmessage_Create(FVmessageCategory::Error, "TarvBox", 2, "Cannot open TarvBox: %s"),
                "no board simulator at port 4005");
        TarvBoxServer_Exit(reason);
    }
    std::string version;
    TarvBox_GetFirmwareVersion(server.box, version);
    FVlog_LogMessage(
        FVlog_log,
        FVmessage_With(FVmessage_Create(FVmessageCategory::Info, "TarvBoxServer", FVmessage_noNumber,
                                        "TarvBox firmware version: %s, serial number: "
                                        "%s"),
                       version, TarvBox_SerialNumber(server.box)));
}

void Close() {
    TarvBoxServer_StopMachine();
    TarvBox_Close(TarvBoxServer_state->box, false);
    FVmachine_Destroy(TarvBoxServer_state->machine);
    TarvBoxServer_LogMessage(FVmessageCategory::Info, 18, "TarvBoxServer terminated");
}

} // namespace

// ---- Start and end --------------------------------------------------------------------------------------

void TarvBoxServer_Main(int argc, char** argv) {
    UArgs_Store(argc, argv, environ);
    RunBodies();
    Processe_SetApplicationType(ApplicationType::Daemon);
    Processe_SetExitStatus(ExitStatus::Error);
    CatchEndingSignals();
    {
        ErrorLevel level; // without it the built-in texts are shown
        Messages_UseMsgCat("REREDOViru");
    }
    ReadOptions();

    TarvBoxServerState& server = *TarvBoxServer_state;
    FVlog_log = FVlog_Create().release();
    if (server.simulateTarvBox)
        TarvBoxServer_LogMessage(FVmessageCategory::Info, 17, "TarvBoxServer started (simulating TarvBox)");
    else
        TarvBoxServer_LogMessage(FVmessageCategory::Info, 16, "TarvBoxServer started");
    FVlog_SetMessageLoggedCB(FVlog_log, TarvBoxServer_MessageLoggedCB);

    Owned<FVmessage> reason;
    server.machine = FVmachine_Create(reason);
    if (!server.machine) TarvBoxServer_Exit(reason);
    WaitForConfiguration();
    OpenBoard();
    server.dataService = TarvDataService_Create();
    if (!server.dataService)
        TarvBoxServer_Exit(FVmessage_With(FVmessage_Create(FVmessageCategory::Error, "TarvBoxServer", 15,
                                                           "Cannot setup data socket service at port %s"),
                                          std::int32_t{TarvDataService_port}));

    Messages_Try(); // what the library raises from here on must not end an engraving
    TarvBoxServer_Server();
    Messages_EndTry();
    TarvDataService_Destroy(server.dataService);
    TarvBoxServer_Exit(nullptr);
}

void TarvBoxServer_DefineOptions() {
    TarvBoxServerState& server = *TarvBoxServer_state;
    server.simulateTarvBox = false;
    server.driverLog.clear();
    SOption2_DefineOption('s', &server.simulateTarvBox, "-s : simulate TarvBox");
    SOption2_DefineOption('l', &server.driverLog, "-l <file> : log file name (Vavod TarvDevice)");
}

void TarvBoxServer_MessageLoggedCB(const FVmessage& message) {
    FVmachine_SendMessage(TarvBoxServer_state->machine, &message);
}

void TarvBoxServer_Exit(const FVmessage* message) {
    if (message) {
        FVlog_LogMessage(FVlog_log, message);
        WriteError(message);
    }
    Close();
    Processe_Exit();
}

void TarvBoxServer_TerminationDelay() {
    TarvBoxServerState& server = *TarvBoxServer_state;
    if (!server.box || !server.machine) return;
    TarvBoxServer_StopMachine();
    TarvEngraving_Cancel(server.engraving, TarvCancelMode::Emergency); // nothing resumes it from here on
    for (std::int32_t left = terminationDelay; left > 0 && !server.terminate;) {
        Owned<FVrequest> request;
        if (FVmachine_ReceiveRequest(server.machine, request)) {
            TarvBoxServer_ServeMachineRequest(request);
        } else {
            Utility_Delay(100);
            left -= 100;
        }
    }
    Close();
}

void TarvBoxServer_LogMessage(FVmessageCategory category, std::uint32_t number, std::string_view text) {
    FVlog_LogMessage(FVlog_log, FVmessage_Create(category, "TarvBoxServer", number, text));
}

// ---- The main loop -------------------------------------------------------------------------------------

void TarvBoxServer_Server() {
    TarvBoxServerState& server = *TarvBoxServer_state;
    Processe_InstallSignalHandler(QLsignal::Usr1, TarvBoxServer_SigUsr1Handler);
    for (const int signal : freezingSignals) CatchUnlessTaken(signal, NoteFreeze);
    Processe_InstallTerminationProcedure(TarvBoxServer_TerminationDelay);
    server.terminate = false;
    server.directAccess = false;
    FVmachineStatus status;
    while (!server.terminate) {
        TarvBoxServer_YieldCB(status);
        if (server.directAccess) {
            TarvBoxServer_DirectAccess();
        } else if (server.engraving) {
            Owned<FVmessage> driveError;
            if (TarvBox_HasError(status.box, driveError)) {
                FVlog_LogMessage(FVlog_log, driveError);
                server.lastEngravingFailed = true;
            } else {
                server.lastEngravingFailed = !TarvEngraving_Engrave(server.engraving, server.box,
                                                                    server.machine, TarvBoxServer_YieldCB);
            }
            if (TarvEngraving_CancelMode(server.engraving) == TarvCancelMode::Emergency)
                TarvDataService_DropWaiting(server.dataService,
                                            "the job before it ended in an emergency stop");
            TarvEngraving_Destroy(server.engraving);
        } else {
            Utility_Delay(100);
        }
    }
}

namespace {

double DrumSpeed(const TarvStatus& board) {
    const std::int32_t lines = FVconfiguration_EncoderLines();
    if ((board.maxTickPeriod == 0 && board.minTickPeriod == 0) || lines == 0) return 0;
    const double meanPeriod = (board.maxTickPeriod + board.minTickPeriod) * 5.0 * 0.5; // ns
    return meanPeriod > 0 ? 60.0 / (lines * meanPeriod / 1e9) : 0;
}

// Not the one with the error: a stop would clear that, and the next job would begin.
void StopMovingDrives(TarvBox* box) {
    AxialStatus advance;
    driveFailed = !TarvBox_GetAxialStatus(box, StatusReading::Fresh, advance);
    if (TarvBox_IsDriveMoving(advance.axialState)) TarvBox_AxialStop(box, DriveStop::Emergency);
    FocusStatus focus;
    driveFailed |= !TarvBox_GetFocusStatus(box, StatusReading::Fresh, focus);
    if (TarvBox_IsDriveMoving(focus.focusState)) TarvBox_FocusStop(box, DriveStop::Emergency);
}

FVstatusCode StatusCode(const FVmachineStatus& status) {
    TarvBoxServerState& server = *TarvBoxServer_state;
    if (!server.machineInitialized) return FVstatusCode::Initializing;
    if (!server.runningCalibrations.empty()) return FVstatusCode::Calibrating;
    if (server.directAccess) return FVstatusCode::DirectAccess;
    if (!server.engraving)
        return server.lastEngravingFailed || !FVconfiguration_IsValid() ? FVstatusCode::Error
                                                                        : FVstatusCode::Idle;
    const FVstatusCode job = TarvEngraving_JobStatus(server.engraving);
    Owned<FVmessage> driveError;
    if (job != FVstatusCode::Cancelling && TarvBox_HasError(status.box, driveError)) {
        FVmachine_SendMessage(server.machine, driveError);
        TarvEngraving_Cancel(server.engraving, TarvCancelMode::Emergency);
        driveFailed = true;
    }
    return job;
}

// After "terminate" a job still runs to its end, but only the board does so alone: once the front-end has
// gone, nobody prepares the machine for the next area or resumes a pause.
void CancelAbandonedJob() {
    const TarvBoxServerState& server = *TarvBoxServer_state;
    if (!server.terminate || !server.engraving || FVmachine_IsConnected(server.machine)) return;
    const FVstatusCode job = TarvEngraving_JobStatus(server.engraving);
    if (job != FVstatusCode::Running && job != FVstatusCode::Cancelling)
        TarvEngraving_Cancel(server.engraving, TarvCancelMode::ByServer);
}

// Until SIGCONT. A stop that the board has no room for must reach it before.
void Freeze() {
    TarvBox* box = TarvBoxServer_state->box;
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    while (TarvBox_HasStopFailed(box) && std::chrono::steady_clock::now() < deadline)
        TarvBox_StopEngraving(box);
    std::raise(SIGSTOP);
    freezeNoted = 0;
    for (const int signal : freezingSignals) ql_signal(signal, NoteFreeze);
}

StatusReading ReadingOf(FVdrive drive) {
    FVdriveSet& changed = TarvBoxServer_state->changedCalibrations;
    const bool fresh = changed.has(drive);
    changed.remove(drive);
    return fresh ? StatusReading::Fresh : StatusReading::Last;
}

} // namespace

void TarvBoxServer_YieldCB(FVmachineStatus& status) {
    TarvBoxServerState& server = *TarvBoxServer_state;
    Processe_ServeSignals();
    const bool freezing = freezeNoted != 0;
    if (freezing) { // a frozen server could neither feed the board nor stop it
        TarvBoxServer_StopMachine();
        server.directAccess = false;
        TarvEngraving_Cancel(server.engraving, TarvCancelMode::Emergency);
    }
    FVmachine_InitStatus(status);
    TarvBox_GetStatus(server.box, status.box.tarv);
    bool drivesKnown = TarvBox_GetAxialStatus(server.box, ReadingOf(FVdrive::Advance), status.box.advance);
    drivesKnown &= TarvBox_GetFocusStatus(server.box, ReadingOf(FVdrive::Focus), status.box.focus);
    TarvBox_LogDriveRefusals(server.box);
    status.rotations = DrumSpeed(status.box.tarv);
    TarvEngraving_GetStatus(server.engraving, status.engraving);

    if (server.runningCalibrations.has(FVdrive::Advance)) TarvBoxServer_CheckAdvanceCalibration(status);
    if (server.runningCalibrations.has(FVdrive::Focus)) TarvBoxServer_CheckFocusCalibration(status);
    status.status = StatusCode(status);
    if (driveFailed && drivesKnown) StopMovingDrives(server.box);
    FVmachine_SendStatus(server.machine, status);
    FVmachine_SendSignals(server.machine); // those that found no front-end, or no room
    if (freezing) Freeze();
    if (dumpStatus) {
        dumpStatus = false;
        TarvBoxServer_DumpStatus(BFileIO_StdErr(), status);
    }
    TarvBoxServer_ServeClients();
    CancelAbandonedJob();
}

void TarvBoxServer_ServeClients() {
    TarvBoxServerState& server = *TarvBoxServer_state;
    Owned<SocketConnection> connection;
    std::string ruz;
    if (!server.engraving && !server.terminate &&
        TarvDataService_NextJob(server.dataService, connection, ruz))
        server.engraving = TarvEngraving_CreateOnline(std::move(connection), ruz);
    for (Owned<FVrequest> request; FVmachine_ReceiveRequest(server.machine, request);)
        TarvBoxServer_ServeMachineRequest(request);
}

void TarvBoxServer_SigUsr1Handler(QLsignal) {
    dumpStatus = true;
}

void TarvBoxServer_DumpStatus(BFileIO file, const FVmachineStatus& status) {
    const auto line = [file](std::string_view item, std::string_view value) {
        BOutIn_WriteStringLn(file, std::string("TarvBoxServer.").append(item).append(" = ").append(value));
    };
    const auto flag = [&line](std::string_view item, bool value) { line(item, value ? "TRUE" : "FALSE"); };
    const auto card = [&line](std::string_view item, std::uint32_t value) {
        line(item, std::to_string(value));
    };
    const auto real = [&line](std::string_view item, double value) {
        std::string text;
        BConvert_RealToStr(text, 0, 2, value);
        line(item, text);
    };
    std::string name;
    FVbase_StatusToString(status.status, name);
    line("status", name);
    real("rotations", status.rotations);

    const AxialStatus& advance = status.box.advance;
    TarvBox_AxialStatusToString(advance.axialState, name);
    line("tarvBox.advance.axialState", name);
    flag("tarvBox.advance.calibrated", advance.referenceComplete);
    flag("tarvBox.advance.signalVINI0", advance.signalVINI0);
    flag("tarvBox.advance.signalVINIK", advance.signalVINIK);
    flag("tarvBox.advance.signalVDIR", advance.signalVDIR);
    card("tarvBox.advance.currentPos", advance.currentPos);

    const FocusStatus& focus = status.box.focus;
    TarvBox_FocusStatusToString(focus.focusState, name);
    line("tarvBox.focus.focusState", name);
    flag("tarvBox.focus.calibrated", focus.referenceComplete);
    flag("tarvBox.focus.signalFINI0", focus.signalFINI0);
    flag("tarvBox.focus.signalFINIK", focus.signalFINIK);
    flag("tarvBox.focus.signalFINIMAX", focus.signalFINIMAX);
    flag("tarvBox.focus.signalFDIR", focus.signalFDIR);
    card("tarvBox.focus.currentPos", focus.currentPos);

    const TarvStatus& board = status.box.tarv;
    real("tarvBox.tarv.fpgaTemperature", board.fpgaTemperature);
    card("tarvBox.tarv.encoderTicks", board.encoderTicks);
    card("tarvBox.tarv.encoderTicksMeasured", board.encoderTicksMeasured);
    card("tarvBox.tarv.encoderPosition", board.encoderPosition);
    card("tarvBox.tarv.maxTickPeriod", board.maxTickPeriod);
    card("tarvBox.tarv.minTickPeriod", board.minTickPeriod);
    card("tarvBox.tarv.encoderJitter", board.encoderJitter);
    card("tarvBox.tarv.encoderErrors", board.encoderErrors);
    card("tarvBox.tarv.numDrumPixelsRequested", board.numDrumPixelsRequested);
    card("tarvBox.tarv.numDrumPixelsMeasured", board.numDrumPixelsMeasured);
    card("tarvBox.tarv.numPixelClockErrors", board.numPixelClockErrors);
    card("tarvBox.tarv.numPlotRotationsRequested", board.numPlotRotationsRequested);
    card("tarvBox.tarv.numPlotRotationsLeft", board.numPlotRotationsLeft);
    BFileIO_Flush(file);
}
