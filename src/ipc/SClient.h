// The client's side of a request protocol: a connection that is made again whenever it is needed.
//
//     Owned<SClient> client = SClient_Connect("", 5000, SClientType::Requester, std::move(protocol), yield);
//     if (SClient_SendRequest(client, "RESERVE", 1, parameters, result)) ...
//
// A server on this machine that doesn't run is started. While it waits, the client calls the yield procedure
// some ten times a second; that must not use the same client. Nothing is raised.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "containers/lists/StrVector.h"
#include "ipc/SEvent.h"
#include "ipc/SProtocol.h"
#include "ipc/Socket.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

struct SClient;
void Free(SClient* client) noexcept; // as SClient_CloseConn does

inline constexpr SClient* SClient_NoConnection() {
    return nullptr;
}

// Returns the client also when nobody answers. The time limit, for connecting and for each reply, is in
// milliseconds; a negative one means none, and 0 doesn't even try. The host is at first this machine.
using SClientYield = void (*)();
void SClient_NoopYield();
Owned<SClient> SClient_Connect(std::string_view host, std::int32_t timeLimit, SClientType type,
                               Owned<SProtocol> protocol, SClientYield yield);
void SClient_CloseConn(Owned<SClient>& client);
void SClient_CloseAllConnections(); // after a fork: each client makes its own when it needs one
bool SClient_IsConnected(const SClient* client);
bool SClient_IsStillConnected(SClient* client); // looks whether the server has gone
bool SClient_Reconnect(SClient* client);        // within the time limit
bool SClient_TryReconnect(SClient* client);     // once, without waiting

// The result is what stands behind the reply's code, or null. The parameters, an array or null, stay the
// caller's.
bool SClient_SendRequest(SClient* client, std::string_view name, std::uint32_t version, SReqObj* parameters,
                         Owned<SReqObj>& result);
bool SClient_SendKnownRequest(SClient* client, const SProtocolRequest* request, SReqObj* parameters,
                              Owned<SReqObj>& result);

// What every server understands.
bool SClient_SendClientID(SClient* client);
bool SClient_TestService(SClient* client);
bool SClient_SetDebugMode(SClient* client, std::uint8_t mode, TextOut answer);
bool SClient_SetAsynchronousRequests(SClient* client, bool on);
std::uint32_t SClient_SupportedRequestVersions(SClient* client, std::string_view name); // a set; 0: unknown
Owned<StrVector> SClient_CurrentClients(SClient* client);                               // lines; null: failed
Owned<StrVector> SClient_MemoryConsumption(SClient* client);

// Events come only to clients that aren't requesters. The buffer stays the client's.
bool SClient_SetEventMask(SClient* client, const SReqObj* mask);
bool SClient_ReceiveEvent(SClient* client, SEventBuffer*& event); // never waits for one

// Why the last request failed: one of these, or the code that the server answered.
enum SClientError : std::int32_t {
    scNone = 0, // also when the connection was lost while waiting
    scNull = 1,
    scBadParameters = 2,
    scTimeout = 6,
    scBadReply = 8,
    scNoConnection = 9
};
std::int32_t SClient_ErrorCode(const SClient* client);
bool SClient_HasFatalError(const SClient* client); // not one that the server answered
bool SClient_GetError(const SClient* client, TextOut text);
void SClient_GetRawError(const SClient* client, SProtocolError& error);

std::int32_t SClient_Timeout(const SClient* client);
void SClient_SetTimeout(SClient* client, std::int32_t milliseconds);
SClientType SClient_ClientType(const SClient* client);
std::int32_t SClient_ConnectionID(const SClient* client); // a new number for each connection; -1: none yet
SocketConnection* SClient_SocketConnection(SClient* client);

// Something of the caller's that lives as long as the client.
using SClientDestroy = void (*)(void* info);
void SClient_NoopDestroyAddInfoCB(void* info);
void SClient_SetAddInfo(SClient* client, void* info, SClientDestroy destroy); // destroys another one
void* SClient_AddInfo(const SClient* client);
void SClient_ResetAddInfo(SClient* client);
