// Requests: what crosses the front-end link and the simulator link in both directions.
//
// On a connection: four bytes, the length of the text, most significant first, and the text "name a=c1
// b=S2:xy". Nobody replies; a peer answers, if at all, with requests of its own.
#pragma once

#include "server/protocol/FVparamTable.h"

struct FVrecordDef;
struct SocketConnection;

struct FVrequest;

// A received request reports each parameter that nobody asked for.
void Free(FVrequest* request) noexcept;

// The peer is the program that serves the request; its name shows in messages only.
Owned<FVrequest> FVrequest_Create(std::string_view name, std::string_view peerName);
void FVrequest_Destroy(Owned<FVrequest>& request);
void FVrequest_GetName(const FVrequest* request, TextOut name);

// The longest text that is read. After a longer one is announced the stream is out of step: the connection
// has to be closed.
inline constexpr std::uint32_t FVrequest_maxLength = 16 * 1024 * 1024;

// Waits for the whole frame, so it is for the simulator's answers. What the front-end sends is collected by
// FVmachine_ReceiveRequest, which never waits.
bool FVrequest_Read(SocketConnection* connection, std::string_view peerName, Owned<FVrequest>& request,
                    Owned<FVmessage>& message);
bool FVrequest_Parse(std::string_view bytes, std::string_view peerName, Owned<FVrequest>& request,
                     Owned<FVmessage>& message);

// TRUE when the connection is in order afterwards. With flush it waits until the socket has taken everything.
bool FVrequest_Send(const FVrequest* request, SocketConnection* connection, bool flush);

// As it is sent; for a log the value of a secret parameter is hidden.
void FVrequest_ToString(const FVrequest* request, std::string& bytes, std::string_view secret = {});

// FALSE, and the value zero or empty, when the parameter is missing or has another type.
bool FVrequest_GetBool(FVrequest* request, std::string_view name, bool& value);
bool FVrequest_GetCard(FVrequest* request, std::string_view name, std::uint32_t& value);
bool FVrequest_GetInt(FVrequest* request, std::string_view name, std::int32_t& value);
bool FVrequest_GetReal(FVrequest* request, std::string_view name, double& value);
bool FVrequest_GetString(FVrequest* request, std::string_view name, TextOut text);
bool FVrequest_GetByteArray(FVrequest* request, std::string_view name, BytesOut bytes);
bool FVrequest_GetArray(FVrequest* request, std::string_view name, const FVparameter*& array); // lent
bool FVrequest_GetRecord(FVrequest* request, const FVrecordDef* definition, void* record,
                         Owned<FVmessage>& message);
FVparamTable* FVrequest_GetParameterTableRef(FVrequest* request);

void FVrequest_AddParameter(FVrequest* request, std::string_view name, Owned<FVparameter> parameter);
void FVrequest_AddRecord(FVrequest* request, const void* record, const FVrecordDef* definition);
void FVrequest_AddChangedRecordFields(FVrequest* request, const void* newRecord, const void* oldRecord,
                                      const FVrecordDef* definition);
std::size_t FVrequest_ParameterCount(const FVrequest* request);
