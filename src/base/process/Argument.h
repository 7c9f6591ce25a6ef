// Walks the program's arguments, and knows the program's name.
#pragma once

#include "base/Text.h"

#include <cstddef>
#include <string>

void Argument_Body();

extern std::size_t Argument_argIndex; // of the last argument taken

std::size_t Argument_Number(); // not yet taken
const char* Argument_Get();    // null when none is left
const char* Argument_Shift();
bool Argument_GetArg(TextOut argument);
void Argument_Unget();
void Argument_Rewind();
const char* Argument_Seek(std::size_t index); // without taking it; 0 is the program's path

std::string Argument_GetBinaryName(); // without its directory; "???" when unknown
