// Debug output by topics, switched on from outside: DEBUG holds their names, separated by commas, or ALL.
//
// It goes to "/tmp/debuglog.", the program's name, "." and the process id; with the topics "stdout" or
// "stderr" to these. Callers test Debug_debug or Debug_IsEnabled first: writing doesn't.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

void Debug_Body();

extern bool Debug_debug;              // DEBUG is not empty
extern std::int32_t Debug_debuglevel; // DEBUG as a number, or 0

bool Debug_IsEnabled(std::string_view topic); // upper and lower case are the same
bool Debug_HoldsTopic(std::string_view topics, std::string_view topic);

void Debug_WriteCard(std::uint32_t value, std::size_t width);
void Debug_WriteInt(std::int32_t value, std::size_t width);
void Debug_WriteInt64(std::int64_t value, std::size_t width);
void Debug_WriteHex(std::uint32_t value);     // 000A, of the low 16 bits
void Debug_WriteLongHex(std::uint32_t value); // 0000000A
void Debug_WriteReal(double value, std::int32_t width, std::int32_t digits);
void Debug_WriteString(std::string_view text);
void Debug_WriteBool(bool value);
void Debug_WriteLn();

void Debug_WriteCardLn(std::uint32_t value, std::size_t width);
void Debug_WriteIntLn(std::int32_t value, std::size_t width);
void Debug_WriteInt64Ln(std::int64_t value, std::size_t width);
void Debug_WriteRealLn(double value, std::int32_t width, std::int32_t digits);
void Debug_WriteStringLn(std::string_view text);
void Debug_WriteBoolLn(bool value);

void Debug_StopLogging(); // closes this process's own file
