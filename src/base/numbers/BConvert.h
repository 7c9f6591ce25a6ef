// Numbers and their texts. Files and peers depend on the exact digits, so reals have a generator of their
// own.
//
// Writing appends. Reading moves the caller's view past what it consumed, also when it fails.
// Each operation returns what it also leaves in BConvert_done; a failed read leaves the value alone.
#pragma once

#include "base/Text.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

void BConvert_Body();

extern bool BConvert_done;

// Right-justified in a field of at least the width.
bool BConvert_CardToStr(TextOut text, std::uint32_t value, std::size_t width);
bool BConvert_Card64ToStr(TextOut text, std::uint64_t value, std::size_t width);
bool BConvert_IntToStr(TextOut text, std::int32_t value, std::size_t width);
bool BConvert_Int64ToStr(TextOut text, std::int64_t value, std::size_t width);
bool BConvert_CardToStrInHex(TextOut text, std::uint32_t value, std::size_t digits); // whole or not at all

// Fixed form with so many decimals; exponent form ("1.23E+005") when digits is negative.
bool BConvert_RealToStr(TextOut text, std::int32_t width, std::int32_t digits, double value);
bool BConvert_PrettyRealToStr(TextOut text, double value); // as short as the precision allows
void BConvert_SetPrettyRealPrecision(double tolerance);
void BConvert_StrToStr(TextOut text, std::string_view other);

// Leading blanks are skipped; "+" is a sign of reals only.
bool BConvert_StrToCard(std::string_view& text, std::uint32_t& value);
bool BConvert_StrToCard64(std::string_view& text, std::uint64_t& value);
bool BConvert_StrToInt(std::string_view& text, std::int32_t& value);
bool BConvert_StrToInt64(std::string_view& text, std::int64_t& value);
bool BConvert_StrToReal(std::string_view& text, double& value);
