#include "server/protocol/FVrequest.h"

#include "ipc/Socket.h"
#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"
#include "server/protocol/FVrecord.h"

namespace {

constexpr std::size_t maxName = 128;
constexpr int mostReported = 100; // parameters that nobody asked for; nonsense may hold a million
constexpr std::string_view whiteSpace("\t\n \0", 4);

} // namespace

struct FVrequest {
    std::string name;
    std::string peerName;
    Owned<FVparamTable> parameters;
    bool received = false;
};

namespace {

template <class... Arguments> Owned<FVmessage> Error(const FVrequest& request, std::uint32_t number,
                                                     std::string_view text, Arguments&&... arguments) {
    return FVmessage_With(
        FVmessage_CreateRequestError(request.peerName, request.name, "FVrequest", number, text),
        std::forward<Arguments>(arguments)...);
}

Owned<FVmessage> ReadError(std::uint32_t number, std::string_view text) {
    return FVmessage_Create(FVmessageCategory::Error, "FVrequest", number, text);
}

// The parameters behind the name, one after the other.
Owned<FVmessage> ReadParameters(FVrequest& request, std::string_view bytes, std::size_t position) {
    while ((position = bytes.find_first_not_of(whiteSpace, position)) != npos) {
        const std::size_t end = bytes.find('=', position);
        const std::string_view name = bytes.substr(position, end == npos ? npos : end - position);
        if (name.empty()) return Error(request, 3, "emtpy parameter name");
        position = end == npos ? bytes.size() : end + 1;

        Owned<FVparameter> value;
        Owned<FVmessage> reason;
        if (!FVparameter_Parse(bytes, position, value, reason))
            return Error(request, 4, "parameter %s: parse error: %s", name.substr(0, maxName),
                         std::move(reason));
        FVparamTable_AddParameter(request.parameters, name.substr(0, maxName), std::move(value));
    }
    return nullptr;
}

} // namespace

void Free(FVrequest* request) noexcept {
    std::string_view name;
    for (int reported = 0; request->received && reported < mostReported &&
                           FVparamTable_IterateNotInquired(request->parameters, reported == 0, name);
         ++reported)
        FVlog_LogMessage(FVlog_log, Error(*request, 5, "unhandled parameter: %s", name));
    FreeRecord(request);
}

Owned<FVrequest> FVrequest_Create(std::string_view name, std::string_view peerName) {
    Owned<FVrequest> request = MakeOwned<FVrequest>();
    request->name = name.substr(0, maxName);
    request->peerName = peerName.substr(0, maxName);
    request->parameters = FVparamTable_Create();
    return request;
}

void FVrequest_Destroy(Owned<FVrequest>& request) {
    request = nullptr;
}

void FVrequest_GetName(const FVrequest* request, TextOut name) {
    name.set(request ? request->name : std::string());
}

bool FVrequest_Read(SocketConnection* connection, std::string_view peerName, Owned<FVrequest>& request,
                    Owned<FVmessage>& message) {
    request = nullptr;
    message = nullptr;
    bool done = false;
    const std::uint32_t length = connection ? Socket_ReadCardinal(*connection, done) : 0;
    if (!done) {
        message = ReadError(1, "Cannot read request length");
        return false;
    }
    std::string bytes;
    if (length <= FVrequest_maxLength) {
        bytes.resize(length);
        Socket_ReadData(*connection, bytes, done);
    }
    if (!done || length > FVrequest_maxLength) {
        message = FVmessage_With(ReadError(2, "Cannot read request (%s bytes)"), length);
        return false;
    }
    return FVrequest_Parse(bytes, peerName, request, message);
}

bool FVrequest_Parse(std::string_view bytes, std::string_view peerName, Owned<FVrequest>& request,
                     Owned<FVmessage>& message) {
    const std::size_t end = bytes.find(' ');
    std::string_view name = bytes.substr(0, end);
    if (end == npos && name.ends_with('\n')) name.remove_suffix(1);

    request = FVrequest_Create(name, peerName);
    request->received = true;
    message = end == npos ? nullptr : ReadParameters(*request, bytes, end);
    if (message) request = nullptr;
    return bool(request);
}

bool FVrequest_Send(const FVrequest* request, SocketConnection* connection, bool flush) {
    if (!request || !connection) return false;
    std::string bytes;
    FVrequest_ToString(request, bytes);
    Socket_WriteCardinal(*connection, static_cast<std::uint32_t>(bytes.size()));
    Socket_WriteData(*connection, bytes);
    if (flush)
        Socket_FlushConn(connection);
    else
        Socket_TryFlush(connection);
    return Socket_GetConnStatus(connection) == SocketStatus::Open;
}

void FVrequest_ToString(const FVrequest* request, std::string& bytes, std::string_view secret) {
    bytes.clear();
    if (!request) return;
    bytes = request->name;
    Owned<FVparamTable> shown;
    if (!secret.empty()) {
        shown = FVparamTable_Copy(request->parameters);
        if (FVparamTable_GetParameter(shown, secret))
            FVparamTable_AddParameter(shown, secret, FVparameter_CreateString("***"));
    }
    FVparamTable_Append(shown ? shown : request->parameters, bytes);
}

bool FVrequest_GetBool(FVrequest* request, std::string_view name, bool& value) {
    return FVparamTable_GetBool(FVrequest_GetParameterTableRef(request), name, value);
}
bool FVrequest_GetCard(FVrequest* request, std::string_view name, std::uint32_t& value) {
    return FVparamTable_GetCard(FVrequest_GetParameterTableRef(request), name, value);
}
bool FVrequest_GetInt(FVrequest* request, std::string_view name, std::int32_t& value) {
    return FVparamTable_GetInt(FVrequest_GetParameterTableRef(request), name, value);
}
bool FVrequest_GetReal(FVrequest* request, std::string_view name, double& value) {
    return FVparamTable_GetReal(FVrequest_GetParameterTableRef(request), name, value);
}
bool FVrequest_GetString(FVrequest* request, std::string_view name, TextOut text) {
    return FVparamTable_GetString(FVrequest_GetParameterTableRef(request), name, text);
}
bool FVrequest_GetByteArray(FVrequest* request, std::string_view name, BytesOut bytes) {
    return FVparamTable_GetByteArray(FVrequest_GetParameterTableRef(request), name, bytes);
}

bool FVrequest_GetArray(FVrequest* request, std::string_view name, const FVparameter*& array) {
    array = FVparamTable_GetParameter(FVrequest_GetParameterTableRef(request), name);
    return FVparameter_Type(array) == FVparamType::Array;
}

bool FVrequest_GetRecord(FVrequest* request, const FVrecordDef* definition, void* record,
                         Owned<FVmessage>& message) {
    message = nullptr;
    return request && FVrecord_Fill(request->parameters, request->peerName, request->name, "", record,
                                    definition, message);
}

FVparamTable* FVrequest_GetParameterTableRef(FVrequest* request) {
    return request ? request->parameters.get() : nullptr;
}

void FVrequest_AddParameter(FVrequest* request, std::string_view name, Owned<FVparameter> parameter) {
    FVparamTable_AddParameter(FVrequest_GetParameterTableRef(request), name, std::move(parameter));
}

void FVrequest_AddRecord(FVrequest* request, const void* record, const FVrecordDef* definition) {
    FVrecord_Add(FVrequest_GetParameterTableRef(request), "", record, definition);
}

void FVrequest_AddChangedRecordFields(FVrequest* request, const void* newRecord, const void* oldRecord,
                                      const FVrecordDef* definition) {
    FVrecord_AddChangedFields(FVrequest_GetParameterTableRef(request), "", newRecord, oldRecord, definition);
}

std::size_t FVrequest_ParameterCount(const FVrequest* request) {
    return request ? FVparamTable_ParameterCount(request->parameters) : 0;
}
