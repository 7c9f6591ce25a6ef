// What the program was started with. main stores it before any module's body runs.
#pragma once

#include "base/Text.h"

#include <cstddef>

void UArgs_Body();

void UArgs_Store(int argc, char** argv, char** envp);
void UArgs_InitArgs(); // takes over what was stored

extern std::size_t UArgs_argc;
extern char** UArgs_argv; // entry 0 is the program's path as it was started
extern char** UArgs_envp;

std::size_t UArgs_ArgC();
void UArgs_GetParam(std::size_t index, TextOut text); // empty when there is none
