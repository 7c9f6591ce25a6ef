// The text operations that go with the older conversions; others use Strings (base/texts/Strings.h).
// All of them leave BMisc_serviceDone set.
#pragma once

#include "base/Text.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

std::size_t BStrings_Length(std::string_view text);
bool BStrings_IsNullString(std::string_view text);

enum class BStringsOrder : std::uint8_t { Before = 0, Equal = 1, After = 2 };
BStringsOrder BStrings_CmpString(std::string_view a, std::string_view b);

// "?" stands for a character, "*" for any number of them. What stands between two "*" isn't looked at.
bool BStrings_Match(std::string_view pattern, std::string_view text);
std::size_t BStrings_Pos(std::string_view pattern, std::string_view text); // 0 for an empty pattern

void BStrings_Assign(std::string_view source, TextOut target);
void BStrings_Concat(std::string_view a, std::string_view b, TextOut result);
void BStrings_Concat3(std::string_view a, std::string_view b, std::string_view c, TextOut result);
void BStrings_Append(TextOut text, std::string_view other);
std::size_t BStrings_VAssign(std::string_view source, TextOut target); // the characters copied, plus one
std::size_t BStrings_VConcat(std::string_view a, std::string_view b, TextOut result); // the result's length
std::size_t BStrings_VAppend(TextOut text, std::string_view other); // the characters appended
void BStrings_Copy(std::string_view source, std::size_t index, std::size_t count, TextOut target);
void BStrings_Delete(TextOut text, std::size_t index, std::size_t count);
void BStrings_Insert(std::string_view source, TextOut target, std::size_t index); // whole or not at all

void BStrings_ToUpper(TextOut text); // only the letters a to z, and back
void BStrings_ToLower(TextOut text);
