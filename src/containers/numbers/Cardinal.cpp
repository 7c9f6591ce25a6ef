#include "containers/numbers/Cardinal.h"

#include "base/texts/Char.h"

#include <algorithm>
#include <numeric>
#include <string>

namespace {

// The value in groups of bits, the highest first; without grouping from the highest group that isn't 0.
void Groups(std::uint32_t value, bool grouped, std::uint32_t bits, void (*write)(char, TextOut),
            TextOut text) {
    std::string result;
    for (std::uint32_t shift = 31 / bits * bits;; shift -= bits) {
        if (grouped || value >> shift != 0 || shift == 0) {
            std::string digits;
            write(static_cast<char>(value >> shift & ((1u << bits) - 1)), digits);
            result += digits;
            if (grouped && shift != 0) result += '.';
        }
        if (shift == 0) break;
    }
    text.set(result);
}

} // namespace

std::uint32_t Cardinal_Min(std::uint32_t a, std::uint32_t b) {
    return std::min(a, b);
}

std::uint32_t Cardinal_Max(std::uint32_t a, std::uint32_t b) {
    return std::max(a, b);
}

std::uint32_t Cardinal_GCD(std::uint32_t a, std::uint32_t b) {
    return a == 0 || b == 0 ? 0 : std::gcd(a, b);
}

std::uint32_t Cardinal_LCM(std::uint32_t a, std::uint32_t b) {
    return a == 0 || b == 0 ? 0 : a / std::gcd(a, b) * b;
}

std::uint32_t Cardinal_ToBitset(std::uint32_t value) {
    return value;
}

std::uint32_t Cardinal_FromBitset(std::uint32_t set) {
    return set;
}

void Cardinal_ToHexString(std::uint32_t value, bool grouped, TextOut text) {
    Groups(value, grouped, 8, Char_ToHexString, text);
}

void Cardinal_ToOctalString(std::uint32_t value, bool grouped, TextOut text) {
    Groups(value, grouped, 6, Char_ToOctalString, text);
}

void Cardinal_ToBinaryString(std::uint32_t value, bool grouped, TextOut text) {
    Groups(value, grouped, 8, Char_ToBinaryString, text);
}

bool Cardinal_FromOctalString(std::string_view text, std::uint32_t& value) {
    text = UpToNul(text);
    if (text.empty()) return false;
    std::uint64_t result = 0;
    for (std::uint32_t shift = 0; !text.empty(); shift += 6) {
        char group = 0;
        const std::string digits =
            text.size() == 1 ? "0" + std::string(text) : std::string(text.substr(text.size() - 2));
        if (!Char_FromOctalString(digits, group)) return false;
        if (group != 0 && shift > 30) return false;
        if (shift <= 30) result |= std::uint64_t{group} << shift;
        text.remove_suffix(std::min<std::size_t>(2, text.size()));
        if (text.ends_with('.')) text.remove_suffix(1);
    }
    if (result > 0xFFFFFFFFu) return false;
    value = static_cast<std::uint32_t>(result);
    return true;
}
