// Small helpers on signed numbers; their texts are those of Cardinal with a sign.
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <string_view>

std::int32_t Integer_Min(std::int32_t a, std::int32_t b);
std::int32_t Integer_Max(std::int32_t a, std::int32_t b);
void Integer_Swap(std::int32_t& a, std::int32_t& b);
std::uint32_t Integer_ToBitset(std::int32_t value);
std::int32_t Integer_FromBitset(std::uint32_t set);
void Integer_ToHexString(std::int32_t value, bool grouped, TextOut text);
void Integer_ToOctalString(std::int32_t value, bool grouped, TextOut text);
void Integer_ToBinaryString(std::int32_t value, bool grouped, TextOut text);
bool Integer_FromOctalString(std::string_view text, std::int32_t& value);
