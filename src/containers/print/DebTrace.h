// Traces of calls and values in the debug log (base/messages/Debug.h), marked with the depth of the calls:
//
//     ( 0)--> Init
//     ( 1)count: "5"
//     ( 1)<-- Init
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

extern std::int32_t DebTrace_procLevel; // counts also while debugging is off

void DebTrace_ProcIn(std::string_view name);
void DebTrace_ProcOut(std::string_view name);

void DebTrace_WriteCard(std::string_view description, std::uint32_t value, std::size_t width);
void DebTrace_WriteInt(std::string_view description, std::int32_t value, std::size_t width);
void DebTrace_WriteInt64(std::string_view description, std::int64_t value, std::size_t width);
void DebTrace_WriteReal(std::string_view description, std::int32_t width, std::int32_t digits, double value);
void DebTrace_WriteString(std::string_view description, std::string_view text);
void DebTrace_WriteChar(std::string_view description, char value);
void DebTrace_WriteBool(std::string_view description, bool value);
void DebTrace_WriteAdr(std::string_view description, const void* address);
void DebTrace_WriteMessage(std::string_view text);
