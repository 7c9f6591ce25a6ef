// Request protocols: where a server listens, which requests it understands, and the messages both sides send.
//
// A request is the array [name, version, has a result, parameters...], a reply [0, result...] or [code,
// error]; each is followed by a line feed. A reply comes only to requests that have a result.
//
// A null protocol or request counts as an empty one. Mistakes are reported on standard error and in a log
// under /tmp; nothing is raised.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "ipc/SReqObj.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct SProtocol;
struct SProtocolRequest; // belongs to its protocol
void Free(SProtocol* protocol) noexcept;

// The requests that every protocol has, of version 1.
enum class SProtocolStdRequest : std::uint8_t {
    None = 0,
    ClientId = 1,
    TestService = 2,
    DebugService = 3,
    SupportedVersions = 4,
    SetEventMask = 5,
    CurrentClients = 6,
    MemoryConsumption = 7,
    ConnectConnector = 8,
    AsynchronousRequests = 9
};

// The environment can give another port: QL_VADAZEV_PORT for the server "Vadazev".
Owned<SProtocol> SProtocol_Create(std::uint16_t port, std::size_t bufferSize, std::string_view serverName);
void SProtocol_Destroy(Owned<SProtocol>& protocol);
std::uint16_t SProtocol_Port(const SProtocol* protocol);
void SProtocol_SetPort(SProtocol* protocol, std::uint16_t port);
std::size_t SProtocol_BufferSize(const SProtocol* protocol);
void SProtocol_GetServerName(const SProtocol* protocol, TextOut name); // also its program's
bool SProtocol_I18nByClient(const SProtocol* protocol);                // who translates texts
void SProtocol_SetI18nByClient(SProtocol* protocol, bool byClient);
SReqObjEncoding SProtocol_Encoding(const SProtocol* protocol); // of strings in requests
void SProtocol_SetEncoding(SProtocol* protocol, SReqObjEncoding encoding);

// ---- Requests ------------------------------------------------------------------------------------

// Versions are 0 to 31. Null when it can't be added.
SProtocolRequest* SProtocol_AddRequest(SProtocol* protocol, std::string_view name, std::uint32_t version,
                                       std::size_t parameters, bool hasResult);
void SProtocol_SetParameter(SProtocolRequest* request, std::size_t index, SReqObjType type,
                            std::string_view name); // Nil: any type
void SProtocol_SetEnumParameter(SProtocolRequest* request, std::size_t index, std::int32_t maximum,
                                std::string_view name);
void SProtocol_SetAsynchronousExecution(SProtocolRequest* request, bool asynchronous);
bool SProtocol_AsynchronousExecution(const SProtocolRequest* request);
void SProtocol_SetRequestEncoding(SProtocolRequest* request, SReqObjEncoding encoding); // not the protocol's
bool SProtocol_GetRequestEncoding(const SProtocolRequest* request, SReqObjEncoding& encoding);
void SProtocol_SetRequestAddon(SProtocolRequest* request, std::optional<std::uint32_t> addon); // the server's
std::optional<std::uint32_t> SProtocol_RequestAddon(const SProtocolRequest* request);

bool SProtocol_HasResult(const SProtocolRequest* request);
SProtocolStdRequest SProtocol_RequestType(const SProtocolRequest* request);
std::uint32_t SProtocol_RequestVersion(const SProtocolRequest* request);
void SProtocol_GetRequestName(const SProtocolRequest* request, TextOut name);

SProtocolRequest* SProtocol_GetRequest(SProtocol* protocol, std::string_view name, std::uint32_t version);
SProtocolRequest* SProtocol_GetStdRequest(SProtocol* protocol, SProtocolStdRequest request);
bool SProtocol_IterateRequests(SProtocol* protocol, bool first, SProtocolRequest*& request); // one walk
std::uint32_t SProtocol_SupportedRequestVersions(const SProtocol* protocol, std::string_view name); // a set
bool SProtocol_HasAsynchronousRequests(const SProtocol* protocol);

struct SProtocolConnector { // its other half is the server's business
    Text<128> name;
    std::array<std::byte, 128> data = {};
};
void SProtocol_InitConnector(SProtocolConnector& connector);
void SProtocol_AddConnector(SProtocol* protocol, const SProtocolConnector& connector);
std::size_t SProtocol_ConnectorCount(const SProtocol* protocol);
bool SProtocol_GetConnector(const SProtocol* protocol, std::size_t index, SProtocolConnector& connector);

// ---- Messages ------------------------------------------------------------------------------------

bool SProtocol_CheckParameterTypes(const SProtocolRequest* request, const SReqObj* parameters);

// Null when the parameters don't fit. A single one is made into an array, in place.
Owned<SReqObj> SProtocol_CreateRequestObj(const SProtocolRequest* request, SReqObj* parameters);

struct SProtocolError {
    std::string section; // of the message catalogues
    std::int32_t code = -1;
    std::string text;
};
void SProtocol_InitError(SProtocolError& error);
void SProtocol_SetError(SProtocolError& error, std::string_view section, std::int32_t code,
                        std::string_view text);
Owned<SReqObj> SProtocol_CreateErrorObject(const SProtocolError& error);
bool SProtocol_GetError(SProtocolError& error, const SReqObj* object);
void SProtocol_GetErrorText(const SProtocolError& error, std::string_view language, TextOut text);

enum class SClientType : std::uint8_t { Requester = 0, Listener = 1, OtherListener = 2, Connector = 3 };
struct SProtocolClientId {
    std::string hostName;
    std::string binaryName;
    std::int32_t pid = -1;
    std::int32_t connectionNumber = -1;
    SClientType type = SClientType::Requester;
    bool operator==(const SProtocolClientId&) const = default;
};
void SProtocol_InitClientID(SProtocolClientId& client);
Owned<SReqObj> SProtocol_CreateClientIdObject(const SProtocolClientId& client);
bool SProtocol_GetClientId(SProtocolClientId& client, const SReqObj* object);

// Reports, with the program's name in front.
void SProtocol_DumpError(std::string_view text, std::string_view detail);
void SProtocol_DumpRequestError(const SProtocolRequest* request, std::string_view text,
                                std::size_t parameter = npos);
void SProtocol_DumpClientError(const SProtocolClientId& client, std::string_view text,
                               std::string_view detail);
