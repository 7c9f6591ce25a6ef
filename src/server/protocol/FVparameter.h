// Typed values of requests, and their text form: a letter and the value ("c5", "S2:ab", "A2 c1 S1:x").
//
// Every operation accepts a null parameter. Values are never converted: a card does not read as an int.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/Text.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

struct FVmessage;

void FVparameter_Body();

enum class FVparamType : std::uint8_t {
    Bool = 0,
    Card = 1,
    Card8 = 2,
    Card16 = 3,
    Card64 = 4,
    Int = 5,
    Int16 = 6, // in records only, never on a connection
    Int64 = 7,
    Real = 8,
    String = 9,
    Array = 10,
    ByteArray = 11
};

struct FVparameter;
void Free(FVparameter* parameter) noexcept;

FVparamType FVparameter_Type(const FVparameter* parameter); // Bool for null

Owned<FVparameter> FVparameter_CreateBool(bool value);
Owned<FVparameter> FVparameter_CreateCard(std::uint32_t value);
Owned<FVparameter> FVparameter_CreateCard8(std::uint8_t value);
Owned<FVparameter> FVparameter_CreateCard16(std::uint16_t value);
Owned<FVparameter> FVparameter_CreateCard64(std::uint64_t value);
Owned<FVparameter> FVparameter_CreateInt(std::int32_t value);
Owned<FVparameter> FVparameter_CreateInt16(std::int16_t value);
Owned<FVparameter> FVparameter_CreateInt64(std::int64_t value);
Owned<FVparameter> FVparameter_CreateReal(double value);
Owned<FVparameter> FVparameter_CreateString(std::string_view text);
Owned<FVparameter> FVparameter_CreateStringPtr(std::span<const char> field); // null for an empty field
Owned<FVparameter> FVparameter_CreateArray(std::size_t length);          // its elements are null until set
Owned<FVparameter> FVparameter_CreateDynamicArray(std::size_t capacity); // empty; grows by AddElement
Owned<FVparameter> FVparameter_CreateByteArray(BytesIn bytes);
Owned<FVparameter> FVparameter_CreateByteArray(std::size_t zeros);
Owned<FVparameter> FVparameter_Copy(const FVparameter* parameter);
void FVparameter_Destroy(Owned<FVparameter>& parameter);

// FALSE, and the value zero or empty, unless the parameter has exactly that type.
bool FVparameter_GetBool(const FVparameter* parameter, bool& value);
bool FVparameter_GetCard(const FVparameter* parameter, std::uint32_t& value);
bool FVparameter_GetCard8(const FVparameter* parameter, std::uint8_t& value);
bool FVparameter_GetCard16(const FVparameter* parameter, std::uint16_t& value);
bool FVparameter_GetCard64(const FVparameter* parameter, std::uint64_t& value);
bool FVparameter_GetInt(const FVparameter* parameter, std::int32_t& value);
bool FVparameter_GetInt16(const FVparameter* parameter, std::int16_t& value);
bool FVparameter_GetInt64(const FVparameter* parameter, std::int64_t& value);
bool FVparameter_GetReal(const FVparameter* parameter, double& value);
bool FVparameter_GetString(const FVparameter* parameter, TextOut text);
bool FVparameter_GetStringPtr(const FVparameter* parameter,
                              std::span<char> field);                        // cut to leave room for a NUL
bool FVparameter_GetByteArray(const FVparameter* parameter, BytesOut bytes); // FALSE: didn't fit

// Arrays keep their elements. An element that finds no place is freed.
std::size_t FVparameter_ArrayLength(const FVparameter* parameter);
bool FVparameter_GetElement(const FVparameter* parameter, std::size_t index, const FVparameter*& element);
bool FVparameter_GetRealElement(const FVparameter* parameter, std::size_t index, double& value);
void FVparameter_SetElement(FVparameter* parameter, std::size_t index, Owned<FVparameter> element);
void FVparameter_AddElement(FVparameter* parameter, Owned<FVparameter> element); // dynamic arrays only

// The tolerance is for reals, also inside arrays.
bool FVparameter_AreEqual(const FVparameter* a, const FVparameter* b, double tolerance);

// Reads the value at the position and moves it on. The text comes from outside: NULs in it are data, arrays
// nest at most FVparameter_maxDepth deep, and no count is believed before its elements are there.
inline constexpr std::size_t FVparameter_maxDepth = 32;
bool FVparameter_Parse(std::string_view bytes, std::size_t& position, Owned<FVparameter>& parameter,
                       Owned<FVmessage>& message);
void FVparameter_Append(const FVparameter* parameter, std::string& bytes);

void FVparameter_TypeToString(FVparamType type, TextOut name);
bool FVparameter_CharToType(char letter, FVparamType& type);
void FVparameter_AddType(FVparamType type, char letter, std::string_view name); // at start-up
