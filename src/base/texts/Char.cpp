#include "base/texts/Char.h"

#include <algorithm>

namespace {

void Digits(std::uint32_t value, std::uint32_t bits, std::uint32_t count, TextOut text) {
    char digits[8];
    for (std::uint32_t i = 0; i < count; ++i) {
        digits[count - 1 - i] = "0123456789ABCDEF"[value >> (i * bits) & ((1u << bits) - 1)];
    }
    text.set({digits, count});
}

bool IsOctal(char c) {
    return c >= '0' && c <= '7';
}

} // namespace

char Char_Min(char a, char b) {
    return std::min(a, b);
}

char Char_Max(char a, char b) {
    return std::max(a, b);
}

std::bitset<8> Char_ToBitset(char c) {
    return {static_cast<unsigned char>(c)};
}

char Char_FromBitset(std::bitset<8> set) {
    return static_cast<char>(set.to_ulong());
}

void Char_ToHexString(char c, TextOut text) {
    Digits(c, 4, 2, text);
}

void Char_ToOctalString(char c, TextOut text) {
    Digits(c, 3, 2, text);
}

void Char_ToBinaryString(char c, TextOut text) {
    Digits(c, 1, 8, text);
}

bool Char_FromOctalString(std::string_view text, char& c) {
    if (text.size() < 2 || !IsOctal(text[0]) || !IsOctal(text[1])) return false;
    c = static_cast<char>((text[0] - '0') * 8 + (text[1] - '0'));
    return true;
}
