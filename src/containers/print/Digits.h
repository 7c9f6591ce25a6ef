// Integers of either width and their texts, for BConv and BLongs.
#pragma once

#include "containers/print/BConv.h"
#include "containers/print/BMisc.h"
#include "containers/print/IntrConv.h"

#include <algorithm>
#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>

std::string DigitsOf(std::uint64_t magnitude, std::uint32_t base);
bool TakeDigits(std::string_view& text, std::uint32_t base, bool digitFirst, bool isSigned, bool& negative,
                std::uint64_t& magnitude);

bool PutInteger(TextOut text, std::uint64_t magnitude, bool negative, const BConvNumber& form);

template <std::integral Number> bool PutInteger(TextOut text, Number value, const BConvNumber& form) {
    const bool negative = value < 0;
    const auto wide = static_cast<std::uint64_t>(value);
    return PutInteger(text, negative ? 0 - wide : wide, negative, form);
}

// The limits are those of 32 bits for the long numbers, too: stored texts were written for these.
template <std::integral Number>
bool TakeInteger(std::string_view& text, std::uint32_t base, bool digitFirst, Number& value) {
    bool negative = false;
    std::uint64_t magnitude = 0;
    const bool found = TakeDigits(text, base, digitFirst, std::signed_integral<Number>, negative, magnitude);
    value = static_cast<Number>(negative ? 0 - magnitude : magnitude);
    return found;
}
