#include "base/numbers/Integer.h"

#include "containers/numbers/Cardinal.h"

#include <algorithm>
#include <string>
#include <utility>

namespace {

void WithSign(std::int32_t value, bool grouped, void (*write)(std::uint32_t, bool, TextOut), TextOut text) {
    const std::uint32_t bits = static_cast<std::uint32_t>(value);
    std::string digits;
    write(value < 0 ? 0 - bits : bits, grouped, digits);
    text.set(value < 0 ? "-" + digits : digits);
}

} // namespace

std::int32_t Integer_Min(std::int32_t a, std::int32_t b) {
    return std::min(a, b);
}

std::int32_t Integer_Max(std::int32_t a, std::int32_t b) {
    return std::max(a, b);
}

void Integer_Swap(std::int32_t& a, std::int32_t& b) {
    std::swap(a, b);
}

std::uint32_t Integer_ToBitset(std::int32_t value) {
    return static_cast<std::uint32_t>(value);
}

std::int32_t Integer_FromBitset(std::uint32_t set) {
    return static_cast<std::int32_t>(set);
}

void Integer_ToHexString(std::int32_t value, bool grouped, TextOut text) {
    WithSign(value, grouped, Cardinal_ToHexString, text);
}

void Integer_ToOctalString(std::int32_t value, bool grouped, TextOut text) {
    WithSign(value, grouped, Cardinal_ToOctalString, text);
}

void Integer_ToBinaryString(std::int32_t value, bool grouped, TextOut text) {
    WithSign(value, grouped, Cardinal_ToBinaryString, text);
}

bool Integer_FromOctalString(std::string_view text, std::int32_t& value) {
    const bool negative = text.starts_with('-');
    if (negative) text.remove_prefix(1);
    std::uint32_t magnitude = 0;
    if (!Cardinal_FromOctalString(text, magnitude)) return false;
    value = static_cast<std::int32_t>(negative ? 0 - magnitude : magnitude);
    return true;
}
