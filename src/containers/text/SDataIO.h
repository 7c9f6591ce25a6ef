// Generic text records, in which the system keeps most of its files:
//
//     width     = 12.5;
//     kind      = flexo;
//     marks     = [1, 2, 3];
//     plate     = {
//         name      = "left";
//     };
//
// Modules describe their records by lists of fields (SDataIOFields.h), which stand on these operations.
//
// One record is read and one written at a time. Names are told apart by their first 32 characters; texts
// are cut at 5119. A TAB in a text is read as a blank.
#pragma once

#include "base/FunctionRef.h"
#include "base/Text.h"
#include "base/files/BFileIO.h"
#include "base/files/FileIO.h"
#include "containers/tables/SIdPool.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

class ChannelSet;

enum class SDataIOError : std::uint8_t { None = 0, Syntax = 1, NestedParse = 4 };
extern SDataIOError SDataIO_error; // of the last reading; what was read is to be discarded

using SDataIOFieldProc = FunctionRef<void(SIdPoolId field)>; // reads the value with one of the readers
using SDataIOWriteProc = FunctionRef<void()>;                // writes the fields
using SDataIONames = std::span<const SIdPoolId>;             // of an enumeration's values, in their order

// Fields that a reader doesn't know, as they stand in the file. A record that keeps them is saved whole.
struct SDataIOUnknown {
    SIdPoolId field;
    std::string value;
};
using SDataIOUnknownList = std::vector<SDataIOUnknown>;

// ---- Whole files -----------------------------------------------------------------------------------

// FALSE when the file can't be read or is damaged: discard what was read. The message is empty, or tells
// what is wrong, or which fields were unknown. Nothing is raised.
bool SDataIO_Load(std::string_view path, SDataIOFieldProc readField, std::string& message);

// Replaces the file when all is written, else leaves it as it was. Failures are raised by the file's module.
bool SDataIO_Save(std::string_view path, SDataIOWriteProc writeFields, std::size_t indentStep = 4);

// ---- Writing ---------------------------------------------------------------------------------------

void SDataIO_StartGenerate(FileIO file, std::size_t indentStep); // 4 in all of the system's files
bool SDataIO_FinishGenerate();                                   // closes the file; was all written?
bool SDataIO_FinishGenerateWithoutClose();

// At the position of a buffered file, which goes on behind the record.
void SDataIO_AttachGenerator(BFileIO file, std::size_t indentStep);
bool SDataIO_DetachGenerator(BFileIO file);

// Leaves out numbers that are 0, empty texts, sets and arrays; never enumerations and booleans.
void SDataIO_SurpressDefault(bool on);
bool SDataIO_IsSurpressionOn();

void SDataIO_WriteInt(SIdPoolId field, std::int32_t value);
void SDataIO_WriteCard(SIdPoolId field, std::uint32_t value); // from 2^31 on as a negative number
void SDataIO_WriteInt64(SIdPoolId field, std::int64_t value);
void SDataIO_WriteReal(SIdPoolId field, double value); // as short as the precision allows
void SDataIO_WriteStr(SIdPoolId field, std::string_view text);
void SDataIO_WriteBool(SIdPoolId field, bool value);
void SDataIO_WriteBitset(SIdPoolId field, std::uint32_t set);
void SDataIO_WriteChannelSet(SIdPoolId field, const ChannelSet& set); // without the mask

void SDataIO_WriteEnum(SIdPoolId field, std::size_t value, SDataIONames names);
template <class Enum>
    requires std::is_enum_v<Enum>
void SDataIO_WriteEnum(SIdPoolId field, Enum value, SDataIONames names) {
    SDataIO_WriteEnum(field, static_cast<std::size_t>(value), names);
}

void SDataIO_WriteCardArray(SIdPoolId field, std::span<const std::uint32_t> values);
void SDataIO_WriteIntArray(SIdPoolId field, std::span<const std::int32_t> values);
void SDataIO_WriteInt64Array(SIdPoolId field, std::span<const std::int64_t> values);
void SDataIO_WriteRealArray(SIdPoolId field, std::span<const double> values);

void SDataIO_WriteSub(SIdPoolId field, SDataIOWriteProc writeFields);
void SDataIO_WriteLiterally(SIdPoolId field, std::string_view value);
void SDataIO_WriteUnknown(const SDataIOUnknownList& list);

void SDataIO_WriteComment(std::string_view text); // in lines of at most 73 characters
void SDataIO_WriteEmptyLine();
void SDataIO_BeginComment(); // all fields up to the end are a comment
void SDataIO_EndComment();

// ---- Reading ---------------------------------------------------------------------------------------

// A parse inside another one is refused; its caller still finishes it, or closes its file.
bool SDataIO_IsParsing();
void SDataIO_StartParse(FileIO file);
void SDataIO_ParseFields(SDataIOFieldProc readField);

// Both close the parse. FALSE with a message when there were unknown fields; for the second one also when
// the file is damaged. SDataIO_error tells about damage in any case.
bool SDataIO_FinishParse(TextOut message);
bool SDataIO_FinishParseEnhanced(bool close, bool tolerateUnknown, TextOut message);
bool SDataIO_FinishParseWithoutClose(TextOut message); // something else may follow in the file

void SDataIO_AttachParser(BFileIO file);
bool SDataIO_DetachParser(BFileIO file, TextOut message);

// The value of the current field. One that can't be read is an error and leaves the variable as it was; a set
// or an array then has a part of it.
void SDataIO_ReadInt(std::int32_t& value);
void SDataIO_ReadCard(std::uint32_t& value);
void SDataIO_ReadInt64(std::int64_t& value);
void SDataIO_ReadReal(double& value);
void SDataIO_ReadStr(TextOut text);
void SDataIO_ReadBool(bool& value);
void SDataIO_ReadBitset(std::uint32_t& set);
void SDataIO_ReadChannelSet(ChannelSet& set);

void SDataIO_ReadEnum(std::size_t& value, SDataIONames names);
template <class Enum>
    requires std::is_enum_v<Enum>
void SDataIO_ReadEnum(Enum& value, SDataIONames names) {
    std::size_t index = static_cast<std::size_t>(value);
    SDataIO_ReadEnum(index, names);
    value = static_cast<Enum>(index);
}

// Elements that the file doesn't have stay as they are; too many are an error.
void SDataIO_ReadCardArray(std::span<std::uint32_t> values);
void SDataIO_ReadIntArray(std::span<std::int32_t> values);
void SDataIO_ReadInt64Array(std::span<std::int64_t> values);
void SDataIO_ReadRealArray(std::span<double> values);

void SDataIO_ReadSub(SDataIOFieldProc readField);
void SDataIO_ReadUnknown(SDataIOUnknownList& list, SIdPoolId field); // keeps the field
void SDataIO_UnknownAttribute(SIdPoolId field);                      // drops and reports it
void SDataIO_ReadLiterally(std::string& value);

// A number that begins at the current symbol, for readers with a syntax of their own.
void SDataIO_ReadNumber(std::uint32_t& value);
void SDataIO_ReadNumber(std::int32_t& value);
void SDataIO_ReadNumber(std::int64_t& value);
void SDataIO_ReadNumber(double& value);

// For readers that check what they read.
void SDataIO_ParseError(std::string_view text);
void SDataIO_SyntaxErrorExpected(std::string_view what);
void SDataIO_SyntaxErrorUnexpected(std::string_view what);
