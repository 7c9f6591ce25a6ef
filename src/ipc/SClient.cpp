#include "ipc/SClient.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/messages/PBDebug.h"
#include "base/process/Argument.h"
#include "base/process/Processe.h"
#include "base/process/Utility.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>

struct SClient {
    Owned<SocketConnection> connection = {};
    std::int32_t timeLimit;
    std::string host;
    Owned<SProtocol> protocol;
    SProtocolClientId identity;
    SClientYield yield;
    std::int32_t errorCode = scNone; // of the last request, as the next two
    SProtocolError error = {};
    std::string errorText = {};
    Owned<SReqObj> eventMask = {};
    Owned<SEventBuffer> event = {};
    std::map<std::string, std::uint32_t, std::less<>> versions = {}; // as this connection's server answered
    void* addInfo = nullptr;
    SClientDestroy destroyAddInfo = SClient_NoopDestroyAddInfoCB;
};

namespace {

constexpr std::int32_t betweenAttempts = 300, slice = 100, withoutLimit = 1000; // ms

// Of the texts in section "SClient".
enum Detail : std::int32_t {
    NotConnected = 100,
    TimedOut = 101,
    NoCode = 102,
    NoLineFeed = 104,
    NotBuilt = 105,
    NoRequester = 106,
    NotSent = 107
};

constinit std::int32_t lastConnectionNumber = -1;
constinit Lasting<std::set<SClient*>> clients;

void ResetError(SClient& client) {
    client.errorCode = scNone;
    client.error = {.section = "SClient"};
    client.errorText.clear();
}

bool Fail(SClient& client, std::int32_t code, Detail detail, const std::string& text = "") {
    client.errorCode = code;
    SProtocol_SetError(client.error, "SClient", detail, text);
    return false;
}

std::string ServerName(const SClient& client) {
    std::string name;
    SProtocol_GetServerName(client.protocol, name);
    return name;
}

// What may lie half sent or half read between the two sides must not meet the next request.
void Abandon(SClient& client) {
    Socket_CloseConnWithoutFlush(client.connection);
}

bool FailLate(SClient& client) {
    Abandon(client);
    return Fail(client, scTimeout, TimedOut,
                ServerName(client) + SPrintf_Format(" (Timeout = %d ms)", client.timeLimit));
}

// ---- Requests on a connection that stands --------------------------------------------------------

// The server's own error, or what can be said about its code.
bool FailAsAnswered(SClient& client, const SProtocolRequest* request, const SReqObj* reply,
                    std::int32_t code) {
    client.errorCode = code;
    SReqObj* error = nullptr;
    if (SReqObj_GetArrayElement(reply, 1, error) && SProtocol_GetError(client.error, error)) return false;
    client.error = {.section = "SClient"};
    if (SReqObj_GetStringElement(reply, 1, client.errorText)) return false;
    if (code > 99) {
        client.errorText = SPrintf_Format("error code = %d", code);
    } else {
        client.error = {.section = "SProtocol", .code = code};
        SProtocol_GetRequestName(request, client.error.text);
    }
    return false;
}

bool TakeReply(SClient& client, const SProtocolRequest* request, std::int32_t budget,
               Owned<SReqObj>& result) {
    Owned<SReqObj> reply;
    if (!SReqObj_Receive(*client.connection, budget, reply)) return FailLate(client);
    bool done = Socket_WaitAvailable(*client.connection, 1, budget);
    if (!done || Socket_ReadChar(*client.connection, done) != '\n') {
        Abandon(client);
        return Fail(client, scBadReply, NoLineFeed);
    }
    std::int32_t code = 0;
    if (!SReqObj_GetIntElement(reply, 0, code)) {
        std::string text;
        SReqObj_ToString(reply, SReqObjForm::Plain, text);
        return Fail(client, scBadReply, NoCode, text.substr(0, 1024));
    }
    if (code != 0) return FailAsAnswered(client, request, reply, code);
    SReqObj_DeleteElements(reply, 0, 1);
    result = std::move(reply);
    return true;
}

bool ReceiveResult(SClient& client, const SProtocolRequest* request, Owned<SReqObj>& result) {
    const bool limited = client.timeLimit >= 0;
    for (std::int32_t waited = 0; !limited || waited < client.timeLimit;) {
        std::int32_t left = slice;
        if (Socket_WaitAvailable(*client.connection, 1, left)) {
            waited += slice - left;
            const std::int32_t budget = limited ? std::max(client.timeLimit - waited, 0) : withoutLimit;
            return TakeReply(client, request, budget, result);
        }
        if (limited) waited += slice;
        client.yield();
        if (!SClient_IsConnected(&client)) return false;
    }
    return FailLate(client);
}

// Without making a new connection: the first messages on each one are sent this way, too.
bool Exchange(SClient& client, const SProtocolRequest* request, SReqObj* parameters, Owned<SReqObj>& result) {
    result = nullptr;
    ResetError(client);
    const Owned<SReqObj> message = SProtocol_CreateRequestObj(request, parameters);
    if (!message) return Fail(client, scBadParameters, NotBuilt);
    SReqObjEncoding encoding;
    if (!SProtocol_GetRequestEncoding(request, encoding)) encoding = SProtocol_Encoding(client.protocol);
    if (!SReqObj_Send(*client.connection, message, encoding)) {
        Abandon(client);
        return Fail(client, scNoConnection, NotSent);
    }
    Socket_WriteChar(*client.connection, '\n');
    Socket_FlushConn(client.connection);
    return !SProtocol_HasResult(request) || ReceiveResult(client, request, result);
}

Owned<SReqObj> ArrayOf(Owned<SReqObj> value) {
    Owned<SReqObj> array = SReqObj_CreateArray(1);
    SReqObj_SetElement(array, 0, std::move(value));
    return array;
}

SProtocolRequest* StandardRequest(SClient& client, SProtocolStdRequest type) {
    return SProtocol_GetStdRequest(client.protocol, type);
}

// ---- Connections ---------------------------------------------------------------------------------

bool IsLocal(const SClient& client) {
    return client.host.empty() || client.host == "localhost" || client.host == DirAcces_GetMachineName();
}

bool ConnectOnce(SClient& client) {
    client.connection =
        Socket_Connect(client.host, SProtocol_Port(client.protocol), SProtocol_BufferSize(client.protocol));
    return SClient_IsConnected(&client);
}

// The server learns first who calls, then which events it wants.
void Introduce(SClient& client) {
    client.identity.connectionNumber = ++lastConnectionNumber;
    client.versions.clear();
    Owned<SReqObj> none;
    const Owned<SReqObj> identity = SProtocol_CreateClientIdObject(client.identity);
    Exchange(client, StandardRequest(client, SProtocolStdRequest::ClientId), identity, none);
    if (!client.eventMask || !SClient_IsConnected(&client)) return;
    const Owned<SReqObj> mask = ArrayOf(SReqObj_Copy(client.eventMask));
    Exchange(client, StandardRequest(client, SProtocolStdRequest::SetEventMask), mask, none);
}

void StartServer(const SClient& client) {
    const std::string name = ServerName(client);
    if (!name.empty()) Processe_System(ShellQuote(name) + " </dev/null &");
}

bool Request(SClient* client, SProtocolStdRequest type, SReqObj* parameters, Owned<SReqObj>& result) {
    return client && SClient_SendKnownRequest(client, StandardRequest(*client, type), parameters, result);
}

// For answers that are one list. What makes no line is passed over.
template <class LineOf>
Owned<StrVector> AskForLines(SClient* client, SProtocolStdRequest type, LineOf lineOf) {
    Owned<SReqObj> result;
    SReqObj* list = nullptr;
    if (!Request(client, type, nullptr, result) || !SReqObj_GetArrayElement(result, 0, list)) return nullptr;
    Owned<StrVector> lines = StrVector_Create(SReqObj_ArrayLength(list));
    std::string line;
    for (std::size_t i = 0; i < SReqObj_ArrayLength(list); ++i) {
        if (lineOf(list, i, line)) StrVector_AddElement(lines, line);
    }
    return lines;
}

} // namespace

void Free(SClient* client) noexcept {
    clients->erase(client);
    Socket_CloseConn(client->connection);
    SClient_ResetAddInfo(client);
    FreeRecord(client);
}

void SClient_NoopYield() {}

Owned<SClient> SClient_Connect(std::string_view host, std::int32_t timeLimit, SClientType type,
                               Owned<SProtocol> protocol, SClientYield yield) {
    const std::string machine = DirAcces_GetMachineName();
    Owned<SClient> client = MakeOwned<SClient>(SClient{
        .timeLimit = timeLimit,
        .host = host.empty() || host == machine ? "localhost" : std::string(host),
        .protocol = std::move(protocol),
        .identity = {machine, Argument_GetBinaryName(), Processe_GetPID(), -1, type},
        .yield = yield ? yield : SClient_NoopYield,
    });
    SClient_Reconnect(client);
    clients->insert(client);
    return client;
}

void SClient_CloseConn(Owned<SClient>& client) {
    client = nullptr;
}

void SClient_CloseAllConnections() {
    for (SClient* const client : *clients) {
        Abandon(*client); // whatever it holds is the business of the process that sent it
        client->identity.pid = Processe_GetPID();
    }
}

bool SClient_IsConnected(const SClient* client) {
    return client && Socket_GetConnStatus(client->connection.get()) == SocketStatus::Open;
}

bool SClient_IsStillConnected(SClient* client) {
    if (SClient_IsConnected(client)) Socket_Available(*client->connection);
    return SClient_IsConnected(client);
}

bool SClient_Reconnect(SClient* client) {
    if (!client || SClient_IsConnected(client)) return true;
    Socket_CloseConn(client->connection);
    for (std::int32_t waited = 0; client->timeLimit < 0 || waited < client->timeLimit;) {
        if (ConnectOnce(*client)) break;
        if (waited == 0 && IsLocal(*client)) StartServer(*client);
        Utility_Delay(betweenAttempts);
        if (waited < INT32_MAX - betweenAttempts) waited += betweenAttempts;
        client->yield();
    }
    if (!SClient_IsConnected(client)) return false;
    Socket_SetNoDelay(client->connection, true);
    Introduce(*client);
    return SClient_IsConnected(client);
}

bool SClient_TryReconnect(SClient* client) {
    if (!client || SClient_IsConnected(client)) return true;
    Socket_CloseConn(client->connection);
    if (!ConnectOnce(*client)) return false;
    Introduce(*client);
    return SClient_IsConnected(client);
}

// ---- Requests ------------------------------------------------------------------------------------

bool SClient_SendRequest(SClient* client, std::string_view name, std::uint32_t version, SReqObj* parameters,
                         Owned<SReqObj>& result) {
    result = nullptr;
    if (!client) return false;
    const SProtocolRequest* const request = SProtocol_GetRequest(client->protocol, name, version);
    if (!request) {
        SProtocol_DumpError("Unknown request", name);
        return false;
    }
    if (!SProtocol_CheckParameterTypes(request, parameters)) return false;
    if (SClient_SendKnownRequest(client, request, parameters, result)) return true;
    std::string reason;
    if (SClient_HasFatalError(client) && SClient_GetError(client, reason))
        SProtocol_DumpError(SPrintf_Format("Cannot send request %s", name), reason);
    return false;
}

bool SClient_SendKnownRequest(SClient* client, const SProtocolRequest* request, SReqObj* parameters,
                              Owned<SReqObj>& result) {
    result = nullptr;
    if (!client) return false;
    ResetError(*client);
    if (client->identity.type != SClientType::Requester && SProtocol_HasResult(request))
        return Fail(*client, scNone, NoRequester);
    if (!SClient_IsStillConnected(client) && !SClient_Reconnect(client))
        return Fail(*client, scNoConnection, NotConnected, ServerName(*client));
    return Exchange(*client, request, parameters, result);
}

bool SClient_SendClientID(SClient* client) {
    if (!client) return false;
    Owned<SReqObj> none;
    const Owned<SReqObj> identity = SProtocol_CreateClientIdObject(client->identity);
    return Request(client, SProtocolStdRequest::ClientId, identity, none);
}

bool SClient_TestService(SClient* client) {
    Owned<SReqObj> result;
    return Request(client, SProtocolStdRequest::TestService, nullptr, result);
}

bool SClient_SetDebugMode(SClient* client, std::uint8_t mode, TextOut answer) {
    Owned<SReqObj> result;
    const Owned<SReqObj> parameters = ArrayOf(SReqObj_CreateInt(mode));
    const bool done = Request(client, SProtocolStdRequest::DebugService, parameters, result);
    SReqObj_GetStringElement(result, 0, answer);
    return done;
}

bool SClient_SetAsynchronousRequests(SClient* client, bool on) {
    Owned<SReqObj> result;
    const Owned<SReqObj> parameters = ArrayOf(SReqObj_CreateBool(on));
    return Request(client, SProtocolStdRequest::AsynchronousRequests, parameters, result);
}

std::uint32_t SClient_SupportedRequestVersions(SClient* client, std::string_view name) {
    if (!SClient_IsStillConnected(client) && !SClient_Reconnect(client)) return 0; // forgets old answers
    if (!client) return 0;
    if (const auto known = client->versions.find(name); known != client->versions.end()) return known->second;
    Owned<SReqObj> result;
    const Owned<SReqObj> parameters = ArrayOf(SReqObj_CreateString(name));
    std::uint32_t versions = 0;
    if (!Request(client, SProtocolStdRequest::SupportedVersions, parameters, result) ||
        !SReqObj_GetBitsetElement(result, 0, versions))
        return 0;
    client->versions.emplace(name, versions);
    return versions;
}

Owned<StrVector> SClient_CurrentClients(SClient* client) {
    return AskForLines(
        client, SProtocolStdRequest::CurrentClients,
        [](const SReqObj* list, std::size_t i, std::string& line) {
            SReqObj *entry = nullptr, *identity = nullptr;
            SProtocolClientId id;
            if (!SReqObj_GetArrayElement(list, i, entry) || !SReqObj_GetArrayElement(entry, 0, identity) ||
                !SProtocol_GetClientId(id, identity) || !SReqObj_GetStringElement(entry, 1, line))
                return false;
            const char* const kind = id.type == SClientType::Requester   ? ""
                                     : id.type == SClientType::Connector ? "(Connector)"
                                                                         : "(Listener)";
            line = SPrintf_Format("%s  %s (PID=%d)  %s  %s", id.hostName, id.binaryName, id.pid, line, kind);
            return true;
        });
}

Owned<StrVector> SClient_MemoryConsumption(SClient* client) {
    return AskForLines(client, SProtocolStdRequest::MemoryConsumption,
                       [](const SReqObj* list, std::size_t i, std::string& line) {
                           return SReqObj_GetStringElement(list, i, line);
                       });
}

// ---- Events --------------------------------------------------------------------------------------

bool SClient_SetEventMask(SClient* client, const SReqObj* mask) {
    Owned<SReqObj> none;
    const Owned<SReqObj> parameters = ArrayOf(SReqObj_Copy(mask));
    if (!Request(client, SProtocolStdRequest::SetEventMask, parameters, none)) return false;
    client->eventMask = SReqObj_Copy(mask);
    return true;
}

bool SClient_ReceiveEvent(SClient* client, SEventBuffer*& event) {
    event = nullptr;
    if (!client || client->identity.type == SClientType::Requester) return false;
    if (!SClient_IsConnected(client)) {
        const double start = PBDebug_StartCall();
        const bool connected = SClient_TryReconnect(client);
        PBDebug_EndCall("SClient.TryReconnect()", "", start, 1000);
        if (!connected) return false;
    }
    if (!client->event) client->event = SEvent_CreateBuffer(1024);
    const double start = PBDebug_StartCall();
    const bool received = SEvent_Receive(client->connection, client->event);
    PBDebug_EndCall("SEvent.Receive()", received ? "successful" : "failed", start, 500);
    if (received) event = client->event;
    return received;
}

// ---- Errors and settings -------------------------------------------------------------------------

std::int32_t SClient_ErrorCode(const SClient* client) {
    return client ? client->errorCode : scNull;
}

bool SClient_HasFatalError(const SClient* client) {
    const std::int32_t code = SClient_ErrorCode(client);
    return code == 2 || code == 4 || code == 6 || code == 8 || code == 9;
}

bool SClient_GetError(const SClient* client, TextOut text) {
    text.set("");
    if (!client) return false;
    if (client->error.code >= 0) {
        std::string pattern;
        Messages_GetMsg(client->error.section, static_cast<std::uint32_t>(client->error.code), pattern);
        text.set(SPrintf_Format(pattern, client->error.text));
    } else {
        text.set(client->errorText);
    }
    return !text.view().empty();
}

void SClient_GetRawError(const SClient* client, SProtocolError& error) {
    error = client ? client->error : SProtocolError{};
}

std::int32_t SClient_Timeout(const SClient* client) {
    return client ? client->timeLimit : 0;
}

void SClient_SetTimeout(SClient* client, std::int32_t milliseconds) {
    if (client) client->timeLimit = milliseconds;
}

SClientType SClient_ClientType(const SClient* client) {
    return client ? client->identity.type : SClientType::Requester;
}

std::int32_t SClient_ConnectionID(const SClient* client) {
    return client ? client->identity.connectionNumber : -1;
}

SocketConnection* SClient_SocketConnection(SClient* client) {
    return client ? client->connection.get() : nullptr;
}

void SClient_NoopDestroyAddInfoCB(void*) {}

void SClient_SetAddInfo(SClient* client, void* info, SClientDestroy destroy) {
    if (!client) return;
    if (client->addInfo != info) SClient_ResetAddInfo(client);
    client->addInfo = info;
    client->destroyAddInfo = destroy ? destroy : SClient_NoopDestroyAddInfoCB;
}

void* SClient_AddInfo(const SClient* client) {
    return client ? client->addInfo : nullptr;
}

void SClient_ResetAddInfo(SClient* client) {
    if (!client) return;
    if (void* const info = std::exchange(client->addInfo, nullptr)) client->destroyAddInfo(info);
}
