// What the front-end asks for.
#include "server/TarvBoxServer.h"

#include "server/TarvTask.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVlog.h"

#include <algorithm>

namespace {

// The request being served. A parameter that it lacks is noted, and then reported.
class Parameters {
public:
    explicit Parameters(FVrequest* request) : request_(request) {}

    FVrequest* request() const { return request_; }
    const std::string& missing() const { return missing_; }

    bool Get(std::string_view name, std::string& value) {
        return Note(name, FVrequest_GetString(request_, name, value));
    }
    bool Get(std::string_view name, bool& value) {
        return Note(name, FVrequest_GetBool(request_, name, value));
    }
    bool Get(std::string_view name, double& value) {
        return Note(name, FVrequest_GetReal(request_, name, value));
    }
    bool Get(std::string_view name, const FVparameter*& array) {
        return Note(name, FVrequest_GetArray(request_, name, array));
    }
    bool Flag(std::string_view name) { // optional
        bool value = false;
        FVrequest_GetBool(request_, name, value);
        return value;
    }

private:
    bool Note(std::string_view name, bool found) {
        if (!found && missing_.empty()) missing_ = name;
        return found;
    }
    FVrequest* request_;
    std::string missing_;
};

using Reply = Owned<FVmessage>; // a refusal or a piece of news; null: nothing to say

TarvBoxServerState& Server() {
    return *TarvBoxServer_state;
}

Reply Message(FVmessageCategory category, std::uint32_t number, std::string_view text) {
    return FVmessage_Create(category, "TarvBoxServer", number, text);
}

Reply ErrorUnless(bool done) {
    return done ? nullptr : TarvBox_GetLastError(Server().box);
}

DriveSpeed SpeedOf(bool slow) {
    return slow ? DriveSpeed::Slow : DriveSpeed::Normal;
}

DriveStop StopOf(bool emergency) {
    return emergency ? DriveStop::Emergency : DriveStop::Normal;
}

// ---- Engraving -----------------------------------------------------------------------------------------

Reply StartEngraving(Parameters& parameters) {
    std::string uri, sourceHost;
    const bool named = parameters.Get("ruzURI", uri);
    FVrequest_GetString(parameters.request(), "sourceHostIP", sourceHost);
    if (Server().engraving)
        return Message(FVmessageCategory::Error, 2,
                       "Cannot start second engraving, there is already one running");
    if (!named) return nullptr;
    Server().engraving = TarvEngraving_CreateFTP(uri, sourceHost);
    return nullptr;
}

Reply PauseEngraving(Parameters& parameters) {
    TarvEngraving_Pause(Server().engraving, parameters.Flag("external"));
    return nullptr;
}

Reply ResumeEngraving(Parameters&) {
    TarvEngraving_Resume(Server().engraving);
    return nullptr;
}

Reply StopEngraving(Parameters& parameters) {
    TarvBoxServerState& server = Server();
    const bool emergency = parameters.Flag("emergency");
    if (server.engraving) {
        TarvEngraving_Cancel(server.engraving, emergency ? TarvCancelMode::Emergency : TarvCancelMode::Stop);
        if (!emergency) return nullptr; // drives that are being calibrated for the job go on
    } else if (emergency && server.directAccess) {
        TarvBoxServer_StopMachine();
        server.directAccess = false;
    } else if (TarvBox_HasStopFailed(server.box) && !TarvBox_StopEngraving(server.box)) {
        FVlog_LogMessage(FVlog_log, TarvBox_GetLastError(server.box));
    } else if (server.runningCalibrations.empty()) {
        return Message(FVmessageCategory::Warning, 25, "There is no engraving to stop");
    }
    if (server.runningCalibrations.has(FVdrive::Advance) && TarvBox_AxialReset(server.box))
        server.changedCalibrations.add(FVdrive::Advance);
    if (server.runningCalibrations.has(FVdrive::Focus) && TarvBox_FocusReset(server.box))
        server.changedCalibrations.add(FVdrive::Focus);
    return nullptr;
}

Reply SetTaskStatus(Parameters& parameters) {
    std::string id, text;
    if (!parameters.Get("id", id) || !parameters.Get("status", text)) return nullptr;
    TarvTaskStatus status;
    if (!TarvTask_StringToStatus(text, status))
        return FVmessage_With(
            TarvBoxServer_CreateRequestError(parameters.request(), 5, "unknown task status: %s"), text);
    TarvTask_SetStatus(id, status);
    return nullptr;
}

// ---- Drives --------------------------------------------------------------------------------------------

template <bool (*move)(TarvBox*, DriveSpeed, double), std::uint32_t number>
Reply SetPosition(std::string_view text, Parameters& parameters) {
    double position = 0;
    if (!parameters.Get("position", position)) return nullptr;
    if (!move(Server().box, DriveSpeed::Normal, position)) return TarvBox_GetLastError(Server().box);
    Reply reply = Message(FVmessageCategory::Debug, number, text);
    FVmessage_AddTextReal(reply, 3, position / 1000.0);
    return reply;
}

Reply SetAdvancePosition(Parameters& parameters) {
    return SetPosition<TarvBox_AxialMoveAbsolute, 32>("Moving advance to %s mm...", parameters);
}

Reply SetFocusPosition(Parameters& parameters) {
    return SetPosition<TarvBox_FocusMoveAbsolute, 33>("Moving focus to %s mm...", parameters);
}

template <bool (*move)(TarvBox*, DriveSpeed, double)> Reply Move(Parameters& parameters) {
    double delta = 0;
    bool slow = false;
    if (!parameters.Get("delta", delta) || !parameters.Get("slow", slow)) return nullptr;
    return ErrorUnless(move(Server().box, SpeedOf(slow), delta));
}

template <void (*stop)(TarvBox*, DriveStop)> Reply Stop(Parameters& parameters) {
    stop(Server().box, StopOf(parameters.Flag("emergency")));
    return nullptr;
}

Reply Calibrate(Parameters& parameters) {
    Server().machineInitialized = true;
    std::string text;
    if (!parameters.Get("toCalibrate", text)) return nullptr;
    FVdriveSet drives;
    if (!FVbase_ParseDriveEnumSet(text, drives))
        return FVmessage_With(
            TarvBoxServer_CreateRequestError(parameters.request(), 13, "unknown drive enum set: %s"), text);
    TarvBoxServer_Calibrate(drives, true, false);
    return nullptr;
}

// ---- Beams and settings --------------------------------------------------------------------------------

Reply SetLaserBeamsDirect(Parameters& parameters) {
    TarvBoxServerState& server = Server();
    const FVparameter* levels = nullptr;
    const bool given = parameters.Get("levels", levels);
    if (server.engraving)
        return Message(FVmessageCategory::Error, 19,
                       "Cannot activate DirectAccess because an engraving is running");
    if (!given) return nullptr;
    server.directBeamLevels = FVparameter_Copy(levels);
    server.newDirectBeamLevels = true;
    server.directAccess = true;
    return nullptr;
}

Reply EndLaserBeamsDirectMode(Parameters&) {
    Server().directAccess = false;
    return nullptr;
}

Reply SetConfiguration(Parameters& parameters) {
    FVconfiguration_SetValues(FVrequest_GetParameterTableRef(parameters.request()));
    return nullptr;
}

Reply SetLanguage(Parameters& parameters) {
    std::string text;
    Language language;
    if (parameters.Get("language", text) && SLanguage_String3ToLanguage(text, language))
        FVmessage_SetLanguage(language);
    return nullptr;
}

Reply SetDravimoHostname(Parameters& parameters) {
    std::string host;
    if (parameters.Get("hostname", host)) Server().dravimoHostname = host;
    return nullptr;
}

Reply Terminate(Parameters&) {
    Server().terminate = true;
    return nullptr;
}

struct Service {
    std::string_view name;
    Reply (*serve)(Parameters&);
};
constexpr Service services[] = {
    {"startEngraving", StartEngraving},
    {"pauseEngraving", PauseEngraving},
    {"resumeEngraving", ResumeEngraving},
    {"stopEngraving", StopEngraving},
    {"setConfiguration", SetConfiguration},
    {"setAdvancePosition", SetAdvancePosition},
    {"setFocusPosition", SetFocusPosition},
    {"setLanguage", SetLanguage},
    {"setDravimoHostname", SetDravimoHostname},
    {"moveAdvance", Move<TarvBox_AxialMove>},
    {"moveFocus", Move<TarvBox_FocusMove>},
    {"stopAdvance", Stop<TarvBox_AxialStop>},
    {"stopFocus", Stop<TarvBox_FocusStop>},
    {"calibrate", Calibrate},
    {"setTaskStatus", SetTaskStatus},
    {"setLaserBeamsDirect", SetLaserBeamsDirect},
    {"endLaserBeamsDirectMode", EndLaserBeamsDirectMode},
    {"terminate", Terminate},
};

} // namespace

void TarvBoxServer_ServeMachineRequest(FVrequest* request) {
    FVlog_LogRequest(FVlog_log, request);
    std::string name;
    FVrequest_GetName(request, name);
    Parameters parameters(request);
    const auto* service = std::ranges::find(services, std::string_view(name), &Service::name);
    Reply reply = service != std::end(services)
                      ? service->serve(parameters)
                      : TarvBoxServer_CreateRequestError(request, 3, "unknown request");
    if (!reply && !parameters.missing().empty())
        reply = FVmessage_With(
            TarvBoxServer_CreateRequestError(request, 1, "parameter %s is missing or has wrong type"),
            parameters.missing());
    FVlog_LogMessage(FVlog_log, reply);
}

Owned<FVmessage> TarvBoxServer_CreateRequestError(const FVrequest* request, std::uint32_t number,
                                                  std::string_view text) {
    std::string name;
    FVrequest_GetName(request, name);
    return FVmessage_CreateRequestError("TarvBoxServer", name, "TarvBoxServer", number, text);
}
