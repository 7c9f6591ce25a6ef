// Fills the placeholders of templates and catalogue texts.
//
// "%d" takes integers, "%f" reals, "%s" texts, "%c" characters. In front of the letter: a width (negative:
// to the left), "0" to fill with zeros, ".N" decimals, "!" or "$" to cut on the right or left at the width,
// marked with ">" or "<". "%%" is a percent sign.
#pragma once

#include "base/Text.h"

#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

// One value for SPrintf_Format.
class SPrintfValue {
public:
    enum class Kind : std::uint8_t { Signed, Unsigned, Real, Text, Char };

    SPrintfValue(std::signed_integral auto value)
        : kind(Kind::Signed), integer(static_cast<std::uint64_t>(std::int64_t{value})) {}
    SPrintfValue(std::unsigned_integral auto value) : kind(Kind::Unsigned), integer(value) {}
    SPrintfValue(double value) : kind(Kind::Real), real(value) {}
    SPrintfValue(char value) : kind(Kind::Char), integer(static_cast<unsigned char>(value)) {}
    SPrintfValue(std::string_view value) : kind(Kind::Text), text(UpToNul(value)) {}
    SPrintfValue(const char* value) : SPrintfValue(std::string_view(value)) {}
    SPrintfValue(const std::string& value) : SPrintfValue(std::string_view(value)) {}
    template <std::size_t N> SPrintfValue(const Text<N>& value) : SPrintfValue(value.view()) {}

    Kind kind;
    std::uint64_t integer = 0;
    double real = 0;
    std::string_view text;
};

// Fills the whole template in one pass: each placeholder takes the next value of its kind, and what was
// inserted is never read again. Paths, names and whatever comes from outside go through this one.
std::string SPrintf_Fill(std::string_view pattern, std::span<const SPrintfValue> values);
template <class... Values> std::string SPrintf_Format(std::string_view pattern, const Values&... values) {
    const SPrintfValue list[] = {SPrintfValue(values)...};
    return SPrintf_Fill(pattern, list);
}

// Each of these fills the first placeholder of its kind in place. A text that was inserted before is
// searched too, so these are for numbers and fixed words only.
void SPrintf_Card(TextOut text, std::uint32_t value);
void SPrintf_Card64(TextOut text, std::uint64_t value);
void SPrintf_Int(TextOut text, std::int32_t value);
void SPrintf_Int64(TextOut text, std::int64_t value);
void SPrintf_LongInt(TextOut text, std::int64_t value);
void SPrintf_Real(TextOut text, double value);
void SPrintf_String(TextOut text, std::string_view value);
void SPrintf_EscapedPath(TextOut text, std::string_view path); // empty if it isn't safe; see ShellQuote
void SPrintf_Char(TextOut text, char value);
void SPrintf_Date(TextOut text);                                                       // 31.12.2026
void SPrintf_ISODate(TextOut text);                                                    // 2026-12-31
void SPrintf_Time(TextOut text);                                                       // 23:59
void SPrintf_FlexiTime(TextOut text, std::string_view separator, std::uint32_t parts); // 1 to 4: h, m, s, ms
