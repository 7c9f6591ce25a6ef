// Helpers on unsigned numbers and their texts in groups of bits: "0102", grouped "00.00.01.02".
#pragma once

#include "base/Text.h"

#include <cstdint>
#include <string_view>

std::uint32_t Cardinal_Min(std::uint32_t a, std::uint32_t b);
std::uint32_t Cardinal_Max(std::uint32_t a, std::uint32_t b);
std::uint32_t Cardinal_GCD(std::uint32_t a, std::uint32_t b); // 0 when either is 0
std::uint32_t Cardinal_LCM(std::uint32_t a, std::uint32_t b); // 0 when either is 0
std::uint32_t Cardinal_ToBitset(std::uint32_t value);
std::uint32_t Cardinal_FromBitset(std::uint32_t set);
void Cardinal_ToHexString(std::uint32_t value, bool grouped, TextOut text);
void Cardinal_ToOctalString(std::uint32_t value, bool grouped, TextOut text); // two digits for 6 bits
void Cardinal_ToBinaryString(std::uint32_t value, bool grouped, TextOut text);
bool Cardinal_FromOctalString(std::string_view text, std::uint32_t& value);
