// Finds calls that take too long, and traces system calls: only in the programs K5V, K5VC and K5VD, and
// only with the switch PRINTER_MORVICA_DEBUG. Elsewhere these do nothing.
#pragma once

#include <cstdint>
#include <string_view>

void PBDebug_Body();

double PBDebug_StartCall(); // the time in milliseconds, or -1
void PBDebug_EndCall(std::string_view name, std::string_view argument, double start, double threshold);

void PBDebug_Write(std::string_view text);
void PBDebug_WriteString(std::string_view label, std::string_view text);
void PBDebug_WriteInt(std::string_view label, std::int32_t number);

int PBDebug_StartTrace(std::string_view tag); // the tracing process, or -1
void PBDebug_EndTrace(int pid);
