// Reals in their shortest form, and vectors and colours in double angle brackets: <<1, 0.5, 0>>.
//
// Each operation returns what it also leaves in SOutIn_done.
#pragma once

#include "base/files/FileIO.h"
#include "containers/numbers/SVector.h"

#include <cstdint>

extern bool SOutIn_done;

bool SOutIn_WritePrettyReal(FileIO file, double value);
bool SOutIn_WriteVector(FileIO file, const SVector& vector);
bool SOutIn_WriteVector2D(FileIO file, const SVector& vector); // without z
bool SOutIn_ReadVector(FileIO file, SVector& vector); // brackets and commas may be missing; TRUE for one real

// What the components are tells how many decimals they need.
enum class SOutInColor : std::uint8_t { Fractions = 0, FirstWhole1 = 1, FirstWhole2 = 2, Whole = 3 };
bool SOutIn_WriteColor(FileIO file, SOutInColor kind, const SVector& color);
