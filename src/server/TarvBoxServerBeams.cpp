// Beams at fixed levels, as the front-end wants them. Whatever happens, they go off again.
#include "server/TarvBoxServer.h"

#include "base/process/Utility.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVlog.h"

#include <algorithm>

namespace {

constinit bool enabled = false;        // on the board
constinit std::uint32_t usedBeams = 0; // beam numbers below it may be lit

bool IsWanted() {
    const TarvBoxServerState& server = *TarvBoxServer_state;
    return enabled && server.directAccess && !server.engraving && !server.terminate &&
           FVmachine_IsConnected(server.machine);
}

// Logs why the board has failed to do something.
bool Succeeds(bool done) {
    if (!done) FVlog_LogMessage(FVlog_log, TarvBox_GetLastError(TarvBoxServer_state->box));
    return done;
}

void SetLevels(FVmachineStatus& status) {
    TarvBoxServerState& server = *TarvBoxServer_state;
    server.newDirectBeamLevels = false;
    const auto count = static_cast<std::uint32_t>(
        std::min<std::size_t>(FVparameter_ArrayLength(server.directBeamLevels), TarvNumBeams));
    const std::uint32_t lit = usedBeams; // by the levels before
    usedBeams = std::max(usedBeams, count);
    for (std::uint32_t beam = 0; beam < usedBeams && IsWanted(); ++beam) {
        double level = 0;
        if (!FVparameter_GetRealElement(server.directBeamLevels, beam, level) && beam < count)
            FVlog_LogMessage(
                FVlog_log,
                FVmessage_With(
                    FVmessage_Create(FVmessageCategory::Error, "TarvBoxServer", 23,
                                     "Real array element expected (request 'setLaserBeamsDirect', index %s)"),
                    beam));
        if (level < 1e-8) level = 0;
        if ((level > 0 || beam < lit) && !Succeeds(TarvBox_SetBeamToLevel(server.box, beam, level)))
            TarvBoxServer_YieldCB(status); // it may have taken long, and the beams be unwanted by now
    }
}

bool LeaveInOrder(TarvBox* box) {
    for (std::uint32_t beam = 0; beam < usedBeams; ++beam)
        if (!TarvBox_SetBeamToLevel(box, beam, 0)) return false;
    return TarvBox_EnableDirectAccess(box, false);
}

// Beams off, shutter closed. A reset does it, too, and overtakes what keeps the board from other commands.
void Leave(bool atOnce) {
    TarvBox* box = TarvBoxServer_state->box;
    enabled = (atOnce || !Succeeds(LeaveInOrder(box))) && !Succeeds(TarvBox_StopEngraving(box)) &&
              !Succeeds(TarvBox_StopEngraving(box)); // the first failure may be an earlier command's
    if (!enabled) {
        TarvBoxServer_LogMessage(FVmessageCategory::Info, 21, "TarvBox DirectAccess deactivated");
        usedBeams = 0;
    }
    FVmachine_SendSignals(TarvBoxServer_state->machine,
                          {{FVsignal::LaserOpenShutter, false}, {FVsignal::LaserCloseShutter, true}});
}

} // namespace

void TarvBoxServer_StopMachine() {
    TarvBoxServerState& server = *TarvBoxServer_state;
    if (!server.box) return;
    if (enabled) Leave(true);
    if (server.engraving) TarvBox_StopEngraving(server.box);
}

void TarvBoxServer_DirectAccess() {
    TarvBoxServerState& server = *TarvBoxServer_state;
    enabled = TarvBox_EnableDirectAccess(server.box, true);
    if (enabled) {
        TarvBoxServer_LogMessage(FVmessageCategory::Info, 20, "TarvBox DirectAccess activated");
        if (FVconfiguration_LaserSystem() != 1)
            FVmachine_SetSignal(server.machine, FVsignal::LaserStart, false);
        FVmachine_SendSignals(server.machine, {{FVsignal::LaserStartPump, true},
                                               {FVsignal::LaserPower, true},
                                               {FVsignal::LaserStandby, false},
                                               {FVsignal::LaserOpenShutter, true},
                                               {FVsignal::LaserCloseShutter, false}});
        Utility_Delay(100);
        FVmachineStatus status;
        server.newDirectBeamLevels = true;
        while (IsWanted()) {
            if (server.newDirectBeamLevels) {
                SetLevels(status);
            } else {
                TarvBoxServer_YieldCB(status);
                Utility_Delay(100);
            }
        }
        if (enabled) Leave(false); // an emergency has done it already
    } else {
        FVlog_LogMessage(FVlog_log, TarvBox_GetLastError(server.box));
        TarvBox_StopEngraving(server.box); // it may have entered the mode all the same
    }
    FVparameter_Destroy(server.directBeamLevels);
    server.directAccess = false;
}
