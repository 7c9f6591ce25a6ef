// Whole texts: compare, join, cut and search. All positions are bytes; what isn't found is npos.
#pragma once

#include "base/Text.h"

#include <cstddef>
#include <string_view>

void Strings_Assign(std::string_view source, TextOut target);
std::size_t Strings_Length(std::string_view text);

// -1, 0 or 1 by unsigned bytes; a text is smaller than every longer one that begins with it.
int Strings_CompareStr(std::string_view a, std::string_view b);
bool Strings_Equal(std::string_view a, std::string_view b);

void Strings_Concat(std::string_view a, std::string_view b, TextOut result);
void Strings_Copy(std::string_view source, std::size_t index, std::size_t length, TextOut target);
void Strings_Delete(TextOut text, std::size_t index, std::size_t length);

// Whole and with room for a NUL behind the result, or not at all; behind the text's end nothing shows.
void Strings_Insert(std::string_view source, TextOut target, std::size_t index);

std::size_t Strings_Pos(std::string_view pattern, std::string_view text); // 0 for an empty pattern
std::size_t Strings_LastPos(std::string_view pattern,
                            std::string_view text); // the last byte for an empty one
