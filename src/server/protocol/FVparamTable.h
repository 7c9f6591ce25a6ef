// The parameters of one request by name, and which names somebody has asked for.
//
// Asking marks a name, whether the table holds it or not; what nobody asked for is reported when a received
// request is freed. Every operation accepts a null table.
#pragma once

#include "server/protocol/FVparameter.h"

struct FVparamTable;
void Free(FVparamTable* table) noexcept;

Owned<FVparamTable> FVparamTable_Create();
Owned<FVparamTable> FVparamTable_Copy(const FVparamTable* table);
void FVparamTable_Destroy(Owned<FVparamTable>& table);
std::size_t FVparamTable_ParameterCount(const FVparamTable* table);

// Lent; null when there is none.
const FVparameter* FVparamTable_GetParameter(FVparamTable* table, std::string_view name);

// FALSE, and the value zero or empty, when the name is missing or its value has another type.
bool FVparamTable_GetBool(FVparamTable* table, std::string_view name, bool& value);
bool FVparamTable_GetCard(FVparamTable* table, std::string_view name, std::uint32_t& value);
bool FVparamTable_GetCard8(FVparamTable* table, std::string_view name, std::uint8_t& value);
bool FVparamTable_GetCard16(FVparamTable* table, std::string_view name, std::uint16_t& value);
bool FVparamTable_GetCard64(FVparamTable* table, std::string_view name, std::uint64_t& value);
bool FVparamTable_GetInt(FVparamTable* table, std::string_view name, std::int32_t& value);
bool FVparamTable_GetInt16(FVparamTable* table, std::string_view name, std::int16_t& value);
bool FVparamTable_GetInt64(FVparamTable* table, std::string_view name, std::int64_t& value);
bool FVparamTable_GetReal(FVparamTable* table, std::string_view name, double& value);
bool FVparamTable_GetString(FVparamTable* table, std::string_view name, TextOut text);
bool FVparamTable_GetByteArray(FVparamTable* table, std::string_view name, BytesOut bytes);

// Replaces an earlier value of that name; null is ignored.
void FVparamTable_AddParameter(FVparamTable* table, std::string_view name, Owned<FVparameter> parameter);

// " name=value" for each, in no promised order.
void FVparamTable_Append(const FVparamTable* table, std::string& bytes);

// TRUE while an entry is delivered; one walk at a time, and no change to the table meanwhile. Names are lent.
bool FVparamTable_IterateParameters(FVparamTable* table, bool first, const FVparameter*& parameter,
                                    std::string_view& name);
bool FVparamTable_IterateNotInquired(FVparamTable* table, bool first, std::string_view& name);
