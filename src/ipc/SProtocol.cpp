#include "ipc/SProtocol.h"

#include "base/files/DirAcces.h"
#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/messages/SLog.h"
#include "base/numbers/BConvert.h"
#include "base/process/Argument.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"

#include <algorithm>
#include <map>
#include <vector>

namespace {

struct Parameter {
    std::string name;
    SReqObjType type;
    std::int32_t minimum;
    std::int32_t maximum;
};

} // namespace

struct SProtocolRequest {
    std::string name;
    std::uint32_t version;
    bool hasResult;
    std::vector<std::optional<Parameter>> parameters;
    SProtocolStdRequest type = SProtocolStdRequest::None;
    bool asynchronous = false;
    std::optional<SReqObjEncoding> encoding = {};
    std::optional<std::uint32_t> addon = {};
};

struct SProtocol {
    using Requests = std::map<std::pair<std::string, std::uint32_t>, SProtocolRequest>; // by name and version

    std::uint16_t port;
    std::size_t bufferSize;
    std::string serverName;
    bool i18nByClient = true;
    SReqObjEncoding encoding = SReqObjEncoding::Undetermined;
    Requests requests = {};
    Requests::iterator walk = {};
    std::vector<SProtocolConnector> connectors = {};
};

namespace {

constexpr std::uint32_t highestVersion = 31;
constinit SLog* errorLog = nullptr;

std::uint16_t PortFromEnvironment(std::string_view serverName, std::uint16_t otherwise) {
    std::string variable = SPrintf_Format("QL_%s_PORT", serverName);
    StringOp_UpShift(variable);
    const std::string value = DirAcces_EnvVar(variable);
    std::string_view text = value;
    std::int32_t port = 0;
    return BConvert_StrToInt(text, port) && port > 0 && port <= UINT16_MAX ? static_cast<std::uint16_t>(port)
                                                                           : otherwise;
}

void AddStandardRequests(SProtocol* protocol) {
    using enum SReqObjType;
    using enum SProtocolStdRequest;
    struct Named {
        const char* name;
        SReqObjType type;
    };
    const struct {
        SProtocolStdRequest request;
        const char* name;
        bool hasResult;
        std::vector<Named> parameters;
    } all[] = {
        {ClientId,
         "CLIENTID",
         false,
         {{"hostname", String}, {"binaryName", String}, {"pid", Int}, {"connNo", Int}}},
        {TestService, "TEST_SERVICE", true, {}},
        {DebugService, "DEBUG_SERVICE", true, {{"debugMode", Int}}},
        {SupportedVersions, "SUPPORTED_VERSIONS", true, {{"requestName", String}}},
        {SProtocolStdRequest::SetEventMask, "SET_EVENT_MASK", false, {{"eventMask", Array}}},
        {CurrentClients, "CURRENT_CLIENTS", true, {}},
        {MemoryConsumption, "MEMORY_CONSUMPTION", true, {}},
        {ConnectConnector, "CONNECT_CONNECTOR", true, {{"connectionID", String}}},
        {AsynchronousRequests, "ASYNCHRONOUS_REQUESTS", true, {{"asynchron", Bool}}},
    };
    for (const auto& one : all) {
        const std::size_t count = one.parameters.size();
        const bool isClientId = one.request == ClientId;
        SProtocolRequest* const request =
            SProtocol_AddRequest(protocol, one.name, 1, count + isClientId, one.hasResult);
        request->type = one.request;
        for (std::size_t i = 0; i < count; ++i)
            SProtocol_SetParameter(request, i, one.parameters[i].type, one.parameters[i].name);
        if (isClientId)
            SProtocol_SetEnumParameter(request, count, static_cast<int>(SClientType::Connector),
                                       "clientType");
    }
}

void Describe(SProtocolRequest* request, std::size_t index, const Parameter& parameter) {
    if (index >= request->parameters.size())
        return SProtocol_DumpRequestError(request, "Parameter index out of range");
    if (request->parameters[index])
        return SProtocol_DumpRequestError(request, "Cannot redefine parameter", index);
    request->parameters[index] = parameter;
}

} // namespace

void Free(SProtocol* protocol) noexcept {
    FreeRecord(protocol);
}

Owned<SProtocol> SProtocol_Create(std::uint16_t port, std::size_t bufferSize, std::string_view serverName) {
    Owned<SProtocol> protocol =
        MakeOwned<SProtocol>(PortFromEnvironment(serverName, port), bufferSize, std::string(serverName));
    protocol->walk = protocol->requests.end();
    AddStandardRequests(protocol);
    return protocol;
}

void SProtocol_Destroy(Owned<SProtocol>& protocol) {
    protocol = nullptr;
}

std::uint16_t SProtocol_Port(const SProtocol* protocol) {
    return protocol ? protocol->port : 0;
}

void SProtocol_SetPort(SProtocol* protocol, std::uint16_t port) {
    if (protocol) protocol->port = port;
}

std::size_t SProtocol_BufferSize(const SProtocol* protocol) {
    return protocol ? protocol->bufferSize : 1024;
}

void SProtocol_GetServerName(const SProtocol* protocol, TextOut name) {
    name.set(protocol ? protocol->serverName : "");
}

bool SProtocol_I18nByClient(const SProtocol* protocol) {
    return !protocol || protocol->i18nByClient;
}

void SProtocol_SetI18nByClient(SProtocol* protocol, bool byClient) {
    if (protocol) protocol->i18nByClient = byClient;
}

SReqObjEncoding SProtocol_Encoding(const SProtocol* protocol) {
    return protocol ? protocol->encoding : SReqObjEncoding::Undetermined;
}

void SProtocol_SetEncoding(SProtocol* protocol, SReqObjEncoding encoding) {
    if (protocol) protocol->encoding = encoding;
}

// ---- Requests ------------------------------------------------------------------------------------

SProtocolRequest* SProtocol_AddRequest(SProtocol* protocol, std::string_view name, std::uint32_t version,
                                       std::size_t parameters, bool hasResult) {
    if (!protocol || version > highestVersion) return nullptr;
    SProtocolRequest& request = protocol->requests[{std::string(name), version}];
    request = {std::string(name), version, hasResult, std::vector<std::optional<Parameter>>(parameters)};
    return &request;
}

void SProtocol_SetParameter(SProtocolRequest* request, std::size_t index, SReqObjType type,
                            std::string_view name) {
    if (!request) return SProtocol_DumpError("Invalid request in SetParameter()", "");
    Describe(request, index, {std::string(name), type, INT32_MIN, INT32_MAX});
}

void SProtocol_SetEnumParameter(SProtocolRequest* request, std::size_t index, std::int32_t maximum,
                                std::string_view name) {
    if (!request) return SProtocol_DumpError("Invalid request in SetEnumParameter()", "");
    Describe(request, index, {std::string(name), SReqObjType::Int, 0, maximum});
}

void SProtocol_SetAsynchronousExecution(SProtocolRequest* request, bool asynchronous) {
    if (!request) return SProtocol_DumpError("Invalid request in SetAsynchronousExecution()", "");
    request->asynchronous = asynchronous;
}

bool SProtocol_AsynchronousExecution(const SProtocolRequest* request) {
    return request && request->asynchronous;
}

void SProtocol_SetRequestEncoding(SProtocolRequest* request, SReqObjEncoding encoding) {
    if (!request) return SProtocol_DumpError("Invalid request in SetRequestEncoding()", "");
    request->encoding = encoding;
}

bool SProtocol_GetRequestEncoding(const SProtocolRequest* request, SReqObjEncoding& encoding) {
    const bool found = request && request->encoding;
    encoding = found ? *request->encoding : SReqObjEncoding::Undetermined;
    return found;
}

void SProtocol_SetRequestAddon(SProtocolRequest* request, std::optional<std::uint32_t> addon) {
    if (request) request->addon = addon;
}

std::optional<std::uint32_t> SProtocol_RequestAddon(const SProtocolRequest* request) {
    return request ? request->addon : std::nullopt;
}

bool SProtocol_HasResult(const SProtocolRequest* request) {
    return request && request->hasResult;
}

SProtocolStdRequest SProtocol_RequestType(const SProtocolRequest* request) {
    return request ? request->type : SProtocolStdRequest::None;
}

std::uint32_t SProtocol_RequestVersion(const SProtocolRequest* request) {
    return request ? request->version : 0;
}

void SProtocol_GetRequestName(const SProtocolRequest* request, TextOut name) {
    name.set(request ? request->name : "");
}

SProtocolRequest* SProtocol_GetRequest(SProtocol* protocol, std::string_view name, std::uint32_t version) {
    if (!protocol) return nullptr;
    const auto found = protocol->requests.find({std::string(name), version});
    return found == protocol->requests.end() ? nullptr : &found->second;
}

SProtocolRequest* SProtocol_GetStdRequest(SProtocol* protocol, SProtocolStdRequest type) {
    if (!protocol || type == SProtocolStdRequest::None) return nullptr;
    for (auto& [key, request] : protocol->requests) {
        if (request.type == type) return &request;
    }
    return nullptr;
}

bool SProtocol_IterateRequests(SProtocol* protocol, bool first, SProtocolRequest*& request) {
    request = nullptr;
    if (!protocol) return false;
    auto& walk = protocol->walk;
    if (first) {
        walk = protocol->requests.begin();
    } else if (walk != protocol->requests.end()) {
        ++walk;
    }
    if (walk == protocol->requests.end()) return false;
    request = &walk->second;
    return true;
}

std::uint32_t SProtocol_SupportedRequestVersions(const SProtocol* protocol, std::string_view name) {
    std::uint32_t versions = 0;
    if (!protocol) return versions;
    for (const auto& [key, request] : protocol->requests) {
        if (request.name == name) versions |= 1u << request.version;
    }
    return versions;
}

bool SProtocol_HasAsynchronousRequests(const SProtocol* protocol) {
    return protocol &&
           std::ranges::any_of(protocol->requests, [](const auto& one) { return one.second.asynchronous; });
}

void SProtocol_InitConnector(SProtocolConnector& connector) {
    connector = {};
}

void SProtocol_AddConnector(SProtocol* protocol, const SProtocolConnector& connector) {
    if (protocol) protocol->connectors.push_back(connector);
}

std::size_t SProtocol_ConnectorCount(const SProtocol* protocol) {
    return protocol ? protocol->connectors.size() : 0;
}

bool SProtocol_GetConnector(const SProtocol* protocol, std::size_t index, SProtocolConnector& connector) {
    connector =
        index < SProtocol_ConnectorCount(protocol) ? protocol->connectors[index] : SProtocolConnector{};
    return !connector.name.empty();
}

// ---- Messages ------------------------------------------------------------------------------------

bool SProtocol_CheckParameterTypes(const SProtocolRequest* request, const SReqObj* parameters) {
    if (!request) return false;
    const auto refuse = [&](std::string_view reason, std::size_t index = npos) {
        SProtocol_DumpRequestError(request, reason, index);
        return false;
    };
    const std::size_t count = request->parameters.size();
    if (!parameters && count == 0) return true;
    if (SReqObj_Type(parameters) != SReqObjType::Array)
        return refuse("Parameter object has to be of type ARRAY");
    if (SReqObj_ArrayLength(parameters) != count) return refuse("Wrong number of parameters");
    for (std::size_t i = 0; i < count; ++i) {
        const std::optional<Parameter>& expected = request->parameters[i];
        const SReqObjType type = SReqObj_ElementType(parameters, i);
        const bool any = expected && expected->type == SReqObjType::Nil;
        if (!any && type != (expected ? expected->type : SReqObjType::Nil))
            return refuse("Type mismatch for parameter", i);
        std::int32_t value = 0;
        if (expected && !any && SReqObj_GetIntElement(parameters, i, value) &&
            (value < expected->minimum || value > expected->maximum))
            return refuse("Value out of range for parameter", i);
    }
    return true;
}

Owned<SReqObj> SProtocol_CreateRequestObj(const SProtocolRequest* request, SReqObj* parameters) {
    if (!request) {
        SProtocol_DumpError("Empty request", "");
        return nullptr;
    }
    SReqObj_ConvertToArray(parameters);
    if (!SProtocol_CheckParameterTypes(request, parameters)) return nullptr;
    constexpr std::size_t head = 3;
    Owned<SReqObj> message = SReqObj_CreateArray(head + request->parameters.size());
    SReqObj_SetStringElement(message, 0, request->name);
    SReqObj_SetCardElement(message, 1, request->version);
    SReqObj_SetBoolElement(message, 2, request->hasResult);
    SReqObj_CopyElements(parameters, message, head);
    return message;
}

void SProtocol_InitError(SProtocolError& error) {
    error = {};
}

void SProtocol_SetError(SProtocolError& error, std::string_view section, std::int32_t code,
                        std::string_view text) {
    error = {std::string(section), code, std::string(text)};
}

Owned<SReqObj> SProtocol_CreateErrorObject(const SProtocolError& error) {
    Owned<SReqObj> object = SReqObj_CreateArray(3);
    SReqObj_SetStringElement(object, 0, error.section);
    SReqObj_SetIntElement(object, 1, error.code);
    SReqObj_SetStringElement(object, 2, error.text);
    return object;
}

bool SProtocol_GetError(SProtocolError& error, const SReqObj* object) {
    SProtocolError found;
    const bool sound = SReqObj_GetStringElement(object, 0, found.section) &&
                       SReqObj_GetIntElement(object, 1, found.code) &&
                       SReqObj_GetStringElement(object, 2, found.text);
    error = sound ? found : SProtocolError{};
    return sound;
}

void SProtocol_GetErrorText(const SProtocolError& error, std::string_view language, TextOut text) {
    std::string pattern;
    const bool found =
        error.code >= 0 &&
        Messages_GetForeignMsg(language, error.section, static_cast<std::uint32_t>(error.code), pattern);
    text.set(found ? SPrintf_Format(pattern, error.text) : "");
}

void SProtocol_InitClientID(SProtocolClientId& client) {
    client = {};
}

Owned<SReqObj> SProtocol_CreateClientIdObject(const SProtocolClientId& client) {
    Owned<SReqObj> object = SReqObj_CreateArray(5);
    SReqObj_SetStringElement(object, 0, client.hostName);
    SReqObj_SetStringElement(object, 1, client.binaryName);
    SReqObj_SetIntElement(object, 2, client.pid);
    SReqObj_SetIntElement(object, 3, client.connectionNumber);
    SReqObj_SetIntElement(object, 4, static_cast<std::int32_t>(client.type));
    return object;
}

bool SProtocol_GetClientId(SProtocolClientId& client, const SReqObj* object) {
    SProtocolClientId found;
    std::int32_t type = 0;
    const bool sound = SReqObj_GetStringElement(object, 0, found.hostName) &&
                       SReqObj_GetStringElement(object, 1, found.binaryName) &&
                       SReqObj_GetIntElement(object, 2, found.pid) &&
                       SReqObj_GetIntElement(object, 3, found.connectionNumber) &&
                       SReqObj_GetIntElement(object, 4, type) && type >= 0 &&
                       type <= static_cast<int>(SClientType::Connector);
    found.type = static_cast<SClientType>(type);
    client = sound ? found : SProtocolClientId{};
    return sound;
}

// ---- Reports -------------------------------------------------------------------------------------

void SProtocol_DumpError(std::string_view text, std::string_view detail) {
    std::string message(text);
    if (!detail.empty()) message.append(": ").append(detail);
    const std::string program = Argument_GetBinaryName();
    ErrorLevel errors; // a report that gets lost must not end the program
    OutIn_WriteStringLn(FileIO_StdErr(), program + ": " + message);
    if (!errorLog) {
        errorLog = SLog_UseFullpath("/tmp/" + program + ".protocol.errors").release();
        SLog_SetLockMode(errorLog, SLogLock::None);
        SLog_RefuseLinks(errorLog);
    }
    SLog_WriteDT(errorLog, message);
}

void SProtocol_DumpRequestError(const SProtocolRequest* request, std::string_view text,
                                std::size_t parameter) {
    std::string detail;
    if (parameter != npos) {
        const bool known =
            request && parameter < request->parameters.size() && request->parameters[parameter];
        detail = SPrintf_Format("Parameter #%d (%s)", parameter,
                                known ? request->parameters[parameter]->name : "");
    }
    SProtocol_DumpError(SPrintf_Format("Request %s:", request ? request->name : "???").append(text), detail);
}

void SProtocol_DumpClientError(const SProtocolClientId& client, std::string_view text,
                               std::string_view detail) {
    const std::string who = SPrintf_Format("<%s;%d@%s>", client.binaryName, client.pid, client.hostName);
    SProtocol_DumpError(text, detail.empty() ? who : std::string(detail) + " " + who);
}
