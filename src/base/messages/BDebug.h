// The buffered twin of Debug, for much output: it writes the file of the same name with ".B" behind it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

void BDebug_Body();

extern bool BDebug_debug; // DEBUG is not empty
extern std::int32_t BDebug_debuglevel;

bool BDebug_IsEnabled(std::string_view topic);

void BDebug_WriteCard(std::uint32_t value, std::size_t width);
void BDebug_WriteInt(std::int32_t value, std::size_t width);
void BDebug_WriteHex(std::uint32_t value);
void BDebug_WriteLongHex(std::uint32_t value);
void BDebug_WriteReal(double value, std::int32_t width, std::int32_t digits);
void BDebug_WriteString(std::string_view text);
void BDebug_WriteLn();

void BDebug_Flush();
void BDebug_StopLogging();
void BDebug_Terminate(); // closes the file; also at the program's end
