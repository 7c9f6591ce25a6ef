#include "ipc/SRM.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/messages/SLog.h"
#include "base/numbers/BConvert.h"
#include "base/process/Argument.h"
#include "base/process/Backtrac.h"
#include "base/process/Processe.h"
#include "base/texts/SPrintf.h"
#include "ipc/SCipc.h"
#include "ipc/SClient.h"
#include "ipc/SRMproto.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <utility>

constinit std::uint8_t SRM_error = rmNone;

namespace {

constexpr std::int32_t timeLimit = 5000;         // ms, for a connection and for each answer
constexpr unsigned startRetries = 8;             // one each second, while the manager starts
constexpr std::int32_t sequenceEnd = 2147483646; // of the numbers in unique names

struct Held {
    Owned<SRegExpr> expression;
    int count = 0;
};

struct State {
    bool isConnected = false;
    int pid = 0; // of the process that connected
    Owned<SClient> client;
    Owned<SCipcConnection> pipes; // instead of the client, where the site wants it
    std::map<std::string, Held, std::less<>> held;
    std::int32_t sequence = 0;
};
constinit Lasting<State> state;

bool Fail(std::uint8_t code) {
    Messages_Error("SRM", code);
    SRM_error = code;
    return false;
}

// ---- The patterns that this process holds ---------------------------------------------------------

bool IsHeld(std::string_view pattern) {
    return std::any_of(state->held.begin(), state->held.end(),
                       [&](const auto& entry) { return SRegExpr_Match(entry.second.expression, pattern); });
}

void Hold(std::string_view pattern) {
    Held& entry = state->held[std::string(pattern)];
    if (entry.count++ == 0) entry.expression = SRMproto_RegExpr(pattern);
}

// ---- Connections ----------------------------------------------------------------------------------

// Jobs that another machine has given out would need the manager there.
std::string Employer() {
    const std::string name = DirAcces_EnvVar("CCJOB_EMPLOYER");
    if (name.empty() || name == DirAcces_GetMachineName()) return name;
    std::fprintf(stderr, "%s: Cannot connect to remote Vadazev\n", Argument_GetBinaryName().c_str());
    Processe_SetExitStatus(ExitStatus::Error);
    Processe_Exit();
    return name;
}

bool ConnectPipes() {
    state->pipes = nullptr; // first, as the new connection's pipe has the same name
    ErrorLevel level;
    state->pipes = SCipc_ConnectToServer(SRMproto_serviceID, 0);
    if (SCipc_scipcError == scipcNoService && !Processe_System("Vadazev </dev/null &"))
        state->pipes = SCipc_ConnectToServer(SRMproto_serviceID, startRetries);
    return bool(state->pipes);
}

bool IsReady() {
    if (!state->isConnected) return SRM_Connect();
    // A forked process must not speak on its parent's connection.
    if (std::exchange(state->pid, Processe_GetPID()) != Processe_GetPID()) SClient_CloseAllConnections();
    return true;
}

// ---- Requests over TCP ----------------------------------------------------------------------------

struct Form {
    std::string_view request, caller;
};

Form FormOf(const SRMRequest& request) {
    switch (request.opcode) {
    case SRMOpcode::QLDemon:
        return {"QLDEMON", "QLDemonRequestViaSocket"};
    case SRMOpcode::Debug:
        return {request.pattern == "+" || request.pattern == "-" ? "DEBUG" : "DUMP", "DumpRequestViaSocket"};
    case SRMOpcode::Free:
        return {"FREE", "FreeRequestViaSocket"};
    case SRMOpcode::Release:
        return {"RELEASE", "ReleaseRequestViaSocket"};
    case SRMOpcode::Reserve:
        return {"RESERVE", "ReserveViaSocket"};
    case SRMOpcode::Use:
        return {"USE", "UseRequestViaSocket"};
    }
    return {};
}

Owned<SReqObj> ParametersOf(const SRMRequest& request, std::string_view name) {
    Owned<SReqObj> parameters = SReqObj_CreateDynamicArray(4);
    const auto add = [&](Owned<SReqObj> value) { SReqObj_AddElement(parameters, std::move(value)); };
    if (name == "DEBUG") {
        add(SReqObj_CreateBool(request.pattern == "+"));
    } else if (name == "DUMP") {
        add(SReqObj_CreateString(request.pattern));
    } else {
        add(SReqObj_CreateString(request.host));
        if (name == "QLDEMON") return parameters;
        add(SReqObj_CreateInt(Processe_GetPID()));
        if (name == "RESERVE" || name == "USE") add(SReqObj_CreateBool(request.trap));
        add(SReqObj_CreateString(request.pattern));
    }
    return parameters;
}

void ReportLost(const SReqObj* parameters, std::string_view caller) {
    Backtrac_AddMoreStr("SRM", Processe_CheckStopFile() ? "ErrorOnSocketRequest() : stop file found"
                                                        : "ErrorOnSocketRequest() : no stop file found");
    std::string reason, values, text;
    if (SClient_GetError(state->client, reason)) reason += '\n';
    SReqObj_ToString(parameters, SReqObjForm::Plain, values);
    Messages_GetMsg("SRM", 3, text);
    std::fprintf(stderr, "%sparams were : %s\ncalled by => %s\n%s\n", reason.c_str(), values.c_str(),
                 std::string(caller).c_str(), text.c_str());
}

Owned<SReqObj> SendOverSocket(const SRMRequest& request) {
    const Form form = FormOf(request);
    const Owned<SReqObj> parameters = ParametersOf(request, form.request);
    Owned<SReqObj> result;
    if (!SClient_SendRequest(state->client, form.request, 1, parameters, result))
        ReportLost(parameters, form.caller);
    return result;
}

bool ReserveOverSocket(const SRMRequest& request, SRMHolder& holder) {
    const Owned<SReqObj> result = SendOverSocket(request);
    bool granted = false;
    SReqObj* other = nullptr;
    SReqObj_GetBoolElement(result, 0, granted);
    SRMHolder named;
    if (!granted && SReqObj_GetArrayElement(result, 1, other) &&
        SReqObj_GetStringElement(other, 0, named.host) && SReqObj_GetIntElement(other, 1, named.pid))
        holder = named;
    return granted;
}

// ---- Requests through named pipes -----------------------------------------------------------------

enum class Retry : std::uint8_t { Once, Never };

// Only a reservation has an answer.
bool SendThroughPipes(const SRMRequest& request, std::string& answer, Retry retry = Retry::Once) {
    const std::string message = SRMproto_BuildRequest(request);
    {
        ErrorLevel level;
        if (request.opcode == SRMOpcode::Reserve
                ? SCipc_SendRequestWithAnswer(state->pipes, SCipcPriority::High, message, answer)
                : SCipc_SendRequest(state->pipes, SCipcPriority::High, message))
            return true;
    }
    const bool isBroken = SCipc_scipcError == scipcNoAnswer || SCipc_scipcError == scipcNotWritten;
    if (isBroken && retry == Retry::Once && ConnectPipes())
        return SendThroughPipes(request, answer, Retry::Never);
    state->isConnected = !isBroken && state->pipes;
    return Fail(rmFailed);
}

// "OK", or after three bytes the holder's host in 17 and its pid as a text in 16.
bool ReserveThroughPipes(const SRMRequest& request, SRMHolder& holder) {
    std::string answer;
    if (!SendThroughPipes(request, answer)) return false;
    if (answer.starts_with("OK")) return true;
    if (answer.size() != 36) return false;
    holder.host = UpToNul(std::string_view(answer).substr(3, 17));
    std::string_view pid = UpToNul(std::string_view(answer).substr(20));
    BConvert_StrToInt(pid, holder.pid);
    return false;
}

// ---- Both -----------------------------------------------------------------------------------------

void Send(const SRMRequest& request) {
    SRM_error = rmNone;
    if (!IsReady()) return;
    std::string none;
    if (state->client)
        SendOverSocket(request);
    else
        SendThroughPipes(request, none);
}

bool Reserve(std::string_view pattern, SRMAtDeath atDeath, SRMHolder* holder) {
    SRM_error = rmNone;
    SRMHolder other;
    if (holder) *holder = other;
    if (IsHeld(pattern)) {
        SRM_Use(pattern, "", SRMAtDeath::IsReleased);
        return true;
    }
    if (!IsReady()) return Fail(rmNoConnection);
    const SRMRequest request{.opcode = SRMOpcode::Reserve,
                             .trap = atDeath == SRMAtDeath::IsReleased,
                             .wantsHolder = holder != nullptr,
                             .host = DirAcces_GetMachineName(),
                             .pattern = std::string(pattern)};
    const bool granted =
        state->client ? ReserveOverSocket(request, other) : ReserveThroughPipes(request, other);
    if (holder) *holder = other;
    if (granted && request.trap) Hold(pattern);
    return granted;
}

// ---- Logs -----------------------------------------------------------------------------------------

bool ReserveLog(std::string_view path, bool whole, std::string& reservation) {
    reservation = path;
    if (whole)
        SRM_UpdateResource(reservation);
    else
        SRM_ReadResource(reservation);
    return SRM_Reserve(reservation, SRMAtDeath::IsReleased);
}

} // namespace

void SRM_Body() {
    static constinit bool done = false;
    if (done) return;
    done = true;
    Messages_Body();
    SLog_InstallReserver({.reserve = ReserveLog, .release = SRM_Release});
}

bool SRM_Connect() {
    const std::string host = Employer();
    state->pid = Processe_GetPID();
    state->client = nullptr;
    if (SRMproto_UseSocketService()) {
        state->pipes = nullptr;
        state->client = SClient_Connect(host, timeLimit, SClientType::Requester, SRMproto_CreateProtocol(),
                                        SClient_NoopYield);
        state->isConnected = SClient_IsConnected(state->client);
    } else {
        state->isConnected = ConnectPipes();
    }
    return state->isConnected;
}

bool SRM_Reserve(std::string_view pattern, SRMAtDeath atDeath) {
    return Reserve(pattern, atDeath, nullptr);
}

bool SRM_ReserveVerbose(std::string_view pattern, SRMAtDeath atDeath, SRMHolder& holder) {
    return Reserve(pattern, atDeath, &holder);
}

void SRM_Use(std::string_view pattern, std::string_view host, SRMAtDeath atDeath) {
    const bool trap = atDeath == SRMAtDeath::IsReleased;
    Send(
        {.opcode = SRMOpcode::Use, .trap = trap, .host = std::string(host), .pattern = std::string(pattern)});
    if (trap) Hold(pattern);
}

void SRM_Release(std::string_view pattern) {
    const auto entry = state->held.find(pattern);
    if (entry != state->held.end() && --entry->second.count < 1) state->held.erase(entry);
    SRM_ReleaseOnHost(pattern, DirAcces_GetMachineName());
}

void SRM_ReleaseOnHost(std::string_view pattern, std::string_view host) {
    Send({.opcode = SRMOpcode::Release, .host = std::string(host), .pattern = std::string(pattern)});
}

void SRM_Free(std::string_view pattern) {
    const Owned<SRegExpr> expression = SRMproto_RegExpr(pattern);
    std::erase_if(state->held, [&](const auto& entry) { return SRegExpr_Match(expression, entry.first); });
    Send({.opcode = SRMOpcode::Free, .host = DirAcces_GetMachineName(), .pattern = std::string(pattern)});
}

bool SRM_QueryInUse(std::string_view pattern) {
    SRMHolder holder;
    return SRM_QueryInUseVerbose(pattern, holder);
}

bool SRM_QueryInUseVerbose(std::string_view pattern, SRMHolder& holder) {
    SRM_error = rmNone;
    holder = {};
    if (IsHeld(pattern)) return true;
    if (!SRM_ReserveVerbose(pattern, SRMAtDeath::IsReleased, holder)) return true;
    SRM_Release(pattern);
    return false;
}

void SRM_ReadResource(std::string& name) {
    name += SPrintf_Format(":%05d-%d-%8s", Processe_GetPID(), state->sequence, DirAcces_GetMachineName());
    state->sequence = (state->sequence + 1) % sequenceEnd;
}

void SRM_UpdateResource(std::string& name) {
    name += ":*";
}

void SRM_QLDemonStartup() {
    Send({.opcode = SRMOpcode::QLDemon, .host = DirAcces_GetMachineName()});
}

void SRM_StartDebugLog() {
    SRM_DumpResourceDatabase("+");
}

void SRM_StopDebugLog() {
    SRM_DumpResourceDatabase("-");
}

void SRM_DumpResourceDatabase(std::string_view file) {
    Send({.opcode = SRMOpcode::Debug, .host = DirAcces_GetMachineName(), .pattern = std::string(file)});
}
