// What the sources of the dynamic strings share.
#pragma once

#include <cstddef>

inline constexpr char DynStr_unit[] = "std/base/libbase/DynStr";

void DynStr_Require(bool condition); // ends the program, in release builds too
void DynStr_CountUnescaped(std::size_t count);
