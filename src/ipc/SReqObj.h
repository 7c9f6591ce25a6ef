// The values that peers of a request protocol exchange: typed objects and arrays of them.
//
// Nil is the null handle, also as an element. An array owns its elements; what a getter lends belongs to its
// object. Getters answer FALSE and an empty value for a missing object or one of another type, setters do
// nothing then. Nothing is raised.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/Text.h"
#include "std/base/libbase/DynStr.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

struct SocketConnection; // ipc/Socket.h

// Each has its letter on the wire and in logs: "VBILRSAD".
enum class SReqObjType : std::uint8_t {
    Nil = 0,
    Bool = 1,
    Int = 2,
    Int64 = 3,
    Real = 4,
    String = 5,
    Array = 6,
    Data = 7
};
char SReqObj_TypeToChar(SReqObjType type);
bool SReqObj_CharToType(char letter, SReqObjType& type);

// The character set of a string, as far as it is known.
enum class SReqObjEncoding : std::uint8_t { Undetermined = 0, Ascii = 1, Iso8859_15 = 2, Utf8 = 3 };

struct SReqObj;
void Free(SReqObj* object) noexcept; // with its elements

// Making.
Owned<SReqObj> SReqObj_CreateBool(bool value);
Owned<SReqObj> SReqObj_CreateInt(std::int32_t value);
Owned<SReqObj> SReqObj_CreateCard(std::uint32_t value); // travels as an Int
Owned<SReqObj> SReqObj_CreateInt64(std::int64_t value);
Owned<SReqObj> SReqObj_CreateReal(double value);
Owned<SReqObj> SReqObj_CreateString(std::string_view text);
Owned<SReqObj> SReqObj_CreateData(BytesIn bytes);
Owned<SReqObj> SReqObj_CreateArray(std::size_t length);      // so many nils; its length is fixed
Owned<SReqObj> SReqObj_CreateDynamicArray(std::size_t room); // empty, for SReqObj_AddElement
Owned<SReqObj> SReqObj_Copy(const SReqObj* object);          // the copy of an array has a fixed length
void SReqObj_Destroy(Owned<SReqObj>& object);

SReqObjType SReqObj_Type(const SReqObj* object);
std::size_t SReqObj_ArrayLength(const SReqObj* object); // 0 for anything else

// Values.
bool SReqObj_GetBool(const SReqObj* object, bool& value);
bool SReqObj_GetInt(const SReqObj* object, std::int32_t& value);
bool SReqObj_GetCard(const SReqObj* object, std::uint32_t& value); // FALSE for a negative one
bool SReqObj_GetInt64(const SReqObj* object, std::int64_t& value);
bool SReqObj_GetReal(const SReqObj* object, double& value);
bool SReqObj_GetString(const SReqObj* object, TextOut text);
std::span<const std::byte> SReqObj_GetData(const SReqObj* object);

void SReqObj_SetBool(SReqObj* object, bool value);
void SReqObj_SetInt(SReqObj* object, std::int32_t value);
void SReqObj_SetCard(SReqObj* object, std::uint32_t value);
void SReqObj_SetInt64(SReqObj* object, std::int64_t value);
void SReqObj_SetReal(SReqObj* object, double value);
void SReqObj_SetString(SReqObj* object, std::string_view text);

// Elements of an array.
bool SReqObj_GetElement(const SReqObj* array, std::size_t index, SReqObj*& element); // TRUE also for a nil
SReqObjType SReqObj_ElementType(const SReqObj* array, std::size_t index);
bool SReqObj_GetBoolElement(const SReqObj* array, std::size_t index, bool& value);
bool SReqObj_GetIntElement(const SReqObj* array, std::size_t index, std::int32_t& value);
bool SReqObj_GetCardElement(const SReqObj* array, std::size_t index, std::uint32_t& value);
bool SReqObj_GetBitsetElement(const SReqObj* array, std::size_t index, std::uint32_t& set); // of any Int
bool SReqObj_GetInt64Element(const SReqObj* array, std::size_t index, std::int64_t& value);
bool SReqObj_GetRealElement(const SReqObj* array, std::size_t index, double& value);
bool SReqObj_GetStringElement(const SReqObj* array, std::size_t index, TextOut text);
bool SReqObj_GetStringElementEscaped(const SReqObj* array, std::size_t index, TextOut text); // unescapes it
bool SReqObj_GetDynStringElement(const SReqObj* array, std::size_t index, DynStr*& string);
bool SReqObj_GetArrayElement(const SReqObj* array, std::size_t index, SReqObj*& element);
bool SReqObj_GetDataElement(const SReqObj* array, std::size_t index, SReqObj*& element);

// An element of another type is replaced.
void SReqObj_SetElement(SReqObj* array, std::size_t index, Owned<SReqObj> object);
void SReqObj_SetBoolElement(SReqObj* array, std::size_t index, bool value);
void SReqObj_SetIntElement(SReqObj* array, std::size_t index, std::int32_t value);
void SReqObj_SetCardElement(SReqObj* array, std::size_t index, std::uint32_t value);
void SReqObj_SetBitsetElement(SReqObj* array, std::size_t index, std::uint32_t set);
void SReqObj_SetInt64Element(SReqObj* array, std::size_t index, std::int64_t value);
void SReqObj_SetRealElement(SReqObj* array, std::size_t index, double value);
void SReqObj_SetStringElement(SReqObj* array, std::size_t index, std::string_view text);
void SReqObj_SetStringElementEscaped(SReqObj* array, std::size_t index, std::string_view text); // escapes it
void SReqObj_SetDynStringElement(SReqObj* array, std::size_t index, Owned<DynStr> string);
void SReqObj_SetStringElementEncoding(SReqObj* array, std::size_t index, SReqObjEncoding encoding);

// Whole arrays.
void SReqObj_AddElement(SReqObj* array, Owned<SReqObj> object); // only to a dynamic array
void SReqObj_InsertElement(SReqObj* array, std::size_t index, Owned<SReqObj> object); // at most at its end
void SReqObj_DeleteElements(Owned<SReqObj>& array, std::size_t first, std::size_t count); // of all: null
void SReqObj_CopyElements(const SReqObj* source, SReqObj* target, std::size_t start); // as far as they fit
void SReqObj_ConvertToArray(SReqObj* object); // a single value becomes the element of an array

// Transfer. Strings are recoded to the encoding where that can be done. After FALSE the connection has part
// of an object in it and must be closed: something in the object was too long, or didn't arrive in time.
bool SReqObj_Send(SocketConnection& connection, const SReqObj* object, SReqObjEncoding encoding);
bool SReqObj_Receive(SocketConnection& connection, std::int32_t& millisecondsLeft, Owned<SReqObj>& object);

// For logs: A2S3abcI5. The pretty form has a line for each element.
enum class SReqObjForm : std::uint8_t { Plain, Pretty };
void SReqObj_ToString(const SReqObj* object, SReqObjForm form, TextOut text); // a cut text ends in "..."
void SReqObj_WriteDebug(const SReqObj* object, SReqObjForm form);

// Escaped texts are ASCII: "*3B" stands for a semicolon. TRUE when anything was escaped.
bool SReqObj_EscapeString(std::string_view text, TextOut escaped);
void SReqObj_UnescapeString(std::string_view text, TextOut plain);

// TRUE when a conversion took place; else the result is empty, and the text can or must stay as it is.
bool SReqObj_RecodeString(SReqObjEncoding from, SReqObjEncoding to, std::string_view text, TextOut result);
bool SReqObj_RecodeDynString(SReqObjEncoding from, SReqObjEncoding to, const DynStr& string, DynStr& result);

void SReqObj_GetHeapSize(std::size_t& size, std::size_t& strings); // of all strings in objects
