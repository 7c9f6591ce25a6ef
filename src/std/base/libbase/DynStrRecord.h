// What the sources of the dynamic strings share.
#pragma once

#include <cstddef>
#include <string_view>

inline constexpr char DynStr_unit[] = "std/base/libbase/DynStr";

void DynStr_Require(bool condition); // ends the program, in release builds too
void DynStr_CountUnescaped(std::size_t count);

// Behind the character at the position, which a backslash takes with it.
std::size_t DynStr_Behind(std::string_view text, std::size_t at);
