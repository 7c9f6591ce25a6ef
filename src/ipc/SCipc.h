// Requests and answers between processes of one machine, through named pipes in "scipc" of VUDOVUR.
//
// A service has two queues, and each client a pipe of its own for the answers. An identifier counts with its
// first 9 characters. Failures are raised in section "SCipc" and left in SCipc_scipcError; a second service
// of the same identifier is only noted. At most 100 clients are served; others see the service end.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/files/FileIO.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

enum SCipcError : std::uint8_t {
    scipcNone = 0,
    scipcServed = 1, // by another process
    scipcTooLong = 3,
    scipcNoAnswer = 4, // the service has ended
    scipcNoService = 5,
    scipcNull = 9,
    scipcNoSuchClient = 11,
    scipcNoQueue = 12,
    scipcNoAnswerPipe = 13, // also: the process id is too large for the messages
    scipcNotWritten = 14
};
extern std::uint8_t SCipc_scipcError;

inline constexpr std::size_t SCipc_maxRequest = 7100, SCipc_maxAnswer = 65535;

void SCipc_Finalize(); // ends every service and connection of the process; its exit does it

// ---- The service ---------------------------------------------------------------------------------

struct SCipcService;
void Free(SCipcService* service) noexcept; // tells the clients that it has ended

Owned<SCipcService> SCipc_ConnectToClient(std::string_view id);

// Waits for the next request. High ones come first, but never more than five of them before a low one. The
// client is the number to answer to.
bool SCipc_GetRequest(SCipcService* service, std::string& request, std::size_t& client);
bool SCipc_AnswerRequest(SCipcService* service, std::size_t client, BytesIn answer); // not an empty one
void SCipc_DefineNoRequestHandler(void (*handler)()); // called before a wait; null for none

int SCipc_NrOfRequestsPending(const SCipcService* service); // queues that hold requests
bool SCipc_RequestsPending(const SCipcService* service);
void SCipc_GetFds(const SCipcService* service, int& high, int& low); // for a poll() of the caller's own
void SCipc_ServerShutdown(Owned<SCipcService>& service);

// ---- Its clients ---------------------------------------------------------------------------------

struct SCipcConnection;
void Free(SCipcConnection* connection) noexcept;

enum class SCipcPriority : std::uint8_t { Low, High };

// Tries once more each second. A connection that has broken sends and receives nothing more.
Owned<SCipcConnection> SCipc_ConnectToServer(std::string_view id, unsigned retries);
bool SCipc_SendRequest(SCipcConnection* connection, SCipcPriority priority, BytesIn request);
bool SCipc_ReadAnswer(SCipcConnection* connection, std::string& answer); // waits while the service lives
bool SCipc_SendRequestWithAnswer(SCipcConnection* connection, SCipcPriority priority, BytesIn request,
                                 std::string& answer);
FileIO SCipc_AnswerHandle(const SCipcConnection* connection); // for a poll() of the caller's own
void SCipc_ClientShutdown(Owned<SCipcConnection>& connection);
