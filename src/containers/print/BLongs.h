// Arithmetic on long numbers, signed (LI) and unsigned (LC), and their texts. Results wrap.
#pragma once

#include "containers/print/BConv.h"
#include "containers/print/BMisc.h"

#include <cstdint>
#include <string_view>

constexpr std::uint64_t BLongs_LCAdd(std::uint64_t a, std::uint64_t b) {
    return a + b;
}
constexpr std::uint64_t BLongs_LCSub(std::uint64_t a, std::uint64_t b) {
    return a - b;
}
constexpr std::uint64_t BLongs_LCMul(std::uint64_t a, std::uint64_t b) {
    return a * b;
}
constexpr std::int64_t BLongs_LIAdd(std::int64_t a, std::int64_t b) {
    return BMisc_LCToLI(BMisc_LIToLC(a) + BMisc_LIToLC(b));
}
constexpr std::int64_t BLongs_LISub(std::int64_t a, std::int64_t b) {
    return BMisc_LCToLI(BMisc_LIToLC(a) - BMisc_LIToLC(b));
}
constexpr std::int64_t BLongs_LIMul(std::int64_t a, std::int64_t b) {
    return BMisc_LCToLI(BMisc_LIToLC(a) * BMisc_LIToLC(b));
}
constexpr std::int64_t BLongs_LINeg(std::int64_t value) {
    return BLongs_LISub(0, value);
}
constexpr std::int64_t BLongs_LIAbs(std::int64_t value) {
    return value < 0 ? BLongs_LINeg(value) : value;
}

// The divisor is never 0. Quotients are cut towards zero, remainders have the dividend's sign.
constexpr std::uint64_t BLongs_LCDiv(std::uint64_t a, std::uint64_t b) {
    return a / b;
}
constexpr std::uint64_t BLongs_LCMod(std::uint64_t a, std::uint64_t b) {
    return a % b;
}
constexpr std::int64_t BLongs_LIDiv(std::int64_t a, std::int64_t b) {
    return b == -1 ? BLongs_LINeg(a) : a / b; // the smallest number by -1 would end the program
}
constexpr std::int64_t BLongs_LIMod(std::int64_t a, std::int64_t b) {
    return b == -1 ? 0 : a % b;
}
constexpr void BLongs_LCDivMod(std::uint64_t a, std::uint64_t b, std::uint64_t& quotient,
                               std::uint64_t& remainder) {
    quotient = a / b;
    remainder = a - quotient * b;
}
constexpr void BLongs_LIDivMod(std::int64_t a, std::int64_t b, std::int64_t& quotient,
                               std::int64_t& remainder) {
    quotient = BLongs_LIDiv(a, b);
    remainder = BLongs_LISub(a, BLongs_LIMul(quotient, b));
}

enum class LongRelation : std::uint8_t {
    Less = 0,
    LessOrEqual = 1,
    Equal = 2,
    GreaterOrEqual = 3,
    Greater = 4
};
bool BLongs_LICmp(std::int64_t a, std::int64_t b, LongRelation relation);
bool BLongs_LCCmp(std::uint64_t a, std::uint64_t b, LongRelation relation);

// As BConv_NumToStr and BConv_StrToNum. Texts above the 32-bit limits are an overflow here, too.
bool BLongs_LongToStr(TextOut text, std::int64_t value, const BConvNumber& form);
bool BLongs_LongToStr(TextOut text, std::uint64_t value, const BConvNumber& form);
bool BLongs_StrToLong(std::string_view& text, std::uint32_t base, bool digitFirst, std::int64_t& value);
bool BLongs_StrToLong(std::string_view& text, std::uint32_t base, bool digitFirst, std::uint64_t& value);
