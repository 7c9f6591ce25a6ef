// The server itself: start-up and end, the main loop, requests, calibration and direct beams.
//
// All waits call TarvBoxServer_YieldCB. It is re-entered: a request that it serves may wait and yield again,
// so requests, messages and status records are locals. It also acts on noted signals.
#pragma once

#include "base/Owned.h"
#include "base/files/BFileIO.h"
#include "base/process/Processe.h"
#include "server/TarvDataService.h"
#include "server/TarvEngraving.h"
#include "server/protocol/FVmachine.h"
#include "server/protocol/FVmessage.h"
#include "server/protocol/FVparameter.h"
#include "server/protocol/FVrequest.h"

#include <array>
#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

struct TarvBoxServerState {
    Owned<TarvBox> box;
    Owned<FVmachine> machine;
    Owned<TarvDataService> dataService;
    Owned<TarvEngraving> engraving; // the one job, or none

    FVdriveSet runningCalibrations;
    FVdriveSet changedCalibrations; // their status has to be read afresh
    std::array<std::chrono::steady_clock::time_point, 3> calibrationTimeout{}; // by drive
    std::array<std::uint32_t, 3> calibrationRetries{};
    bool machineInitialized = false; // since the first "calibrate"

    bool directAccess = false; // wanted or active; a stop, an emergency and "terminate" end it
    Owned<FVparameter> directBeamLevels;
    bool newDirectBeamLevels = false; // for the next pass

    bool terminate = false;
    bool lastEngravingFailed = false;
    std::string dravimoHostname;

    bool simulateTarvBox = false; // -s
    std::string driverLog;        // -l
};
extern Lasting<TarvBoxServerState> TarvBoxServer_state;

// Start and end. Main never returns; every orderly end has status 1.
void TarvBoxServer_Main(int argc, char** argv);
void TarvBoxServer_DefineOptions();
void TarvBoxServer_MessageLoggedCB(const FVmessage& message);
void TarvBoxServer_Exit(const FVmessage* message); // null: no reason

// Beams off, the board stopped. The first and the last thing that every end of the program does, in order or
// not; harmless when nothing runs.
void TarvBoxServer_StopMachine();
void TarvBoxServer_TerminationDelay(); // serves the front-end for another second

// The main loop, until "terminate".
void TarvBoxServer_Server();
void TarvBoxServer_YieldCB(FVmachineStatus& status);
void TarvBoxServer_ServeClients();
void TarvBoxServer_SigUsr1Handler(QLsignal signal); // the next yield dumps the status
void TarvBoxServer_DumpStatus(BFileIO file, const FVmachineStatus& status);

// Requests. A refusal is a message; there is no other answer. The drives may be moved and calibrated while a
// job exists, as the front-end does so when it prepares an area.
void TarvBoxServer_ServeMachineRequest(FVrequest* request);
Owned<FVmessage> TarvBoxServer_CreateRequestError(const FVrequest* request, std::uint32_t number,
                                                  std::string_view text);
void TarvBoxServer_LogMessage(FVmessageCategory category, std::uint32_t number, std::string_view text);

// Reference runs: started here, watched by the yield procedure while they run.
void TarvBoxServer_Calibrate(FVdriveSet drives, bool force, bool retry);
std::chrono::steady_clock::time_point TarvBoxServer_CalibrationTimeout(FVdrive drive);
void TarvBoxServer_CheckAdvanceCalibration(FVmachineStatus& status);
void TarvBoxServer_CheckFocusCalibration(FVmachineStatus& status);

// Beams at fixed levels, until the mode is ended or a job exists. Returns with all beams off.
void TarvBoxServer_DirectAccess();
