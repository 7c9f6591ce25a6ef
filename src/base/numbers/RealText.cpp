#include "base/numbers/RealText.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <iterator>

namespace {

constexpr int significantDigits = 14;

struct Scaled { // value = mantissa * 10^exponent, the mantissa from 1 to below 10, or 0
    double mantissa;
    std::int32_t exponent;
};

Scaled Normalise(double value) {
    std::int32_t exponent = 0;
    if (std::isnan(value) || value == 0) return {0, 0};
    while (value >= 10) {
        if (exponent == 308) return {1.7976931348623157, 308};
        value /= 10;
        ++exponent;
    }
    while (value < 1) {
        if (exponent == -307) return {2.2250738585072014, -307};
        value *= 10;
        --exponent;
    }
    return {value, exponent};
}

// Adds half a unit of the digit at the place, counted from the first one, or halves down to the last place.
void Round(Scaled& number, std::int64_t place, bool allHalves = false) {
    static constexpr double halves[] = {5,    0.5,  0.05,  5e-3,  5e-4,  5e-5,  5e-6, 5e-7,
                                        5e-8, 5e-9, 5e-10, 5e-11, 5e-12, 5e-13, 5e-14};
    if (place < 0 || place > significantDigits) return;
    number.mantissa += halves[place];
    while (allHalves && ++place <= significantDigits) number.mantissa += halves[place];
    if (number.mantissa >= 10) {
        number.mantissa /= 10;
        ++number.exponent;
    }
}

class Digits {
public:
    explicit Digits(double mantissa) : mantissa_(mantissa) {}
    char Next() {
        if (count_++ >= significantDigits) return '0';
        const int digit = std::min(static_cast<int>(mantissa_), 9);
        mantissa_ = (mantissa_ - digit) * 10;
        return static_cast<char>('0' + digit);
    }

private:
    double mantissa_;
    int count_ = 0;
};

void PutFixed(std::string& text, Scaled number, bool negative, std::int64_t width, std::int32_t decimals) {
    const std::int64_t length =
        std::max(number.exponent, 0) + 1 + (decimals > 0 ? decimals + 1 : 0) + negative;
    if (width > length) text.append(static_cast<std::size_t>(width - length), ' ');
    if (negative) text += '-';
    Digits digits(number.mantissa);
    std::int32_t place = number.exponent;
    if (place < 0) {
        text += '0';
    } else {
        for (; place >= 0; --place) text += digits.Next();
    }
    if (decimals <= 0) return;
    text += '.';
    for (std::int32_t i = 0; i < decimals; ++i) {
        if (place < -1) {
            text += '0';
            ++place;
        } else {
            text += digits.Next();
        }
    }
}

void PutExponent(std::string& text, std::int32_t exponent, std::size_t leastDigits) {
    const std::string digits = std::to_string(std::abs(exponent));
    text += exponent < 0 ? "E-" : "E+";
    if (digits.size() < leastDigits) text.append(leastDigits - digits.size(), '0');
    text += digits;
}

double PowerOfTen(std::int64_t exponent) {
    double result = 1;
    for (double factor = 10; exponent != 0; exponent /= 2, factor *= factor) {
        if (exponent % 2 != 0) result *= factor;
    }
    return result;
}

} // namespace

std::string FormatReal(std::int32_t width, std::int32_t digits, double value, ExponentDigits form) {
    const bool negative = value < 0;
    Scaled number = Normalise(std::fabs(value));
    std::string text;
    if (digits >= 0) {
        Round(number, std::int64_t{digits} + number.exponent + 1);
        PutFixed(text, number, negative, width, digits);
        return text;
    }
    const std::int32_t exponentWidth = form == ExponentDigits::Three ? 5 : 4;
    width = std::max(width, exponentWidth + 4);
    const std::int32_t decimals = width - exponentWidth - 3;
    Round(number, std::int64_t{decimals} + 1);
    PutFixed(text, {number.mantissa, 0}, negative, width - exponentWidth, decimals);
    PutExponent(text, number.exponent, form == ExponentDigits::Three ? 3 : 2);
    return text;
}

std::string FormatDynamicReal(std::int32_t precision, double value) {
    if (std::isnan(value)) return "nan";
    if (std::isinf(value)) return value < 0 ? "-inf" : "inf";
    const bool negative = value < 0;
    Scaled number = Normalise(std::fabs(value));
    std::string text;
    if (precision >= 0) {
        Round(number, std::int64_t{precision} + number.exponent + 1, true);
        PutFixed(text, number, negative, 0, precision);
    } else {
        Round(number, 1 - std::int64_t{precision}, true);
        PutFixed(text, {number.mantissa, 0}, negative, 0, -precision);
        PutExponent(text, number.exponent, 3);
    }
    return text;
}

std::string FormatPlacedReal(std::int32_t digits, double value) {
    const bool negative = value < 0;
    Scaled number = Normalise(std::fabs(value));
    std::string text;
    const std::int64_t place =
        digits < 0 ? 1 - std::int64_t{digits} : std::int64_t{digits} + number.exponent + 1;
    if (place > 0) Round(number, place);
    if (digits >= 0) {
        PutFixed(text, number, negative, 0, digits);
        return text;
    }
    PutFixed(text, {number.mantissa, 0}, negative, 0, -digits);
    PutExponent(text, number.exponent, 3);
    if (number.exponent == 0) text[text.size() - 4] = '-';
    return text;
}

std::string FormatExactReal(std::int32_t digits, double value) {
    char text[400]; // the largest has 309 digits in front of the point
    return {text, std::to_chars(text, std::end(text), value, std::chars_format::fixed, digits).ptr};
}

bool RealReader::Take(char c) {
    const bool digit = c >= '0' && c <= '9';
    if (state_ == Start && (c == '+' || c == '-')) {
        negative_ = c == '-';
        state_ = Signed;
        return true;
    }
    if (state_ == ExponentMark && (c == '+' || c == '-')) {
        negativeExponent_ = c == '-';
        state_ = Exponent;
        return true;
    }
    if (digit) {
        TakeDigit(c - '0');
        return true;
    }
    if (c == '.' && state_ <= Integer) {
        state_ = Fraction;
        return true;
    }
    if ((c == 'E' || c == 'e') && (state_ == Integer || state_ == Fraction)) {
        state_ = ExponentMark;
        return true;
    }
    return false;
}

void RealReader::TakeDigit(int digit) {
    if (state_ >= ExponentMark) {
        state_ = Exponent;
        exponentDigits_ = true;
        exponent_ = std::min<std::int64_t>(exponent_ * 10 + digit, 100000000);
        return;
    }
    if (state_ < Integer) state_ = Integer;
    if (mantissa_ < 1e290) {
        mantissa_ = mantissa_ * 10 + digit;
        if (state_ == Fraction) --scale_;
    } else if (state_ == Integer) {
        ++scale_; // further digits would only make it overflow
    }
}

double RealReader::Value() const {
    if (mantissa_ == 0) return negative_ ? -0.0 : 0.0;
    const std::int64_t power = scale_ + (negativeExponent_ ? -exponent_ : exponent_);
    double value = mantissa_;
    if (power >= 0) {
        value *= PowerOfTen(power);
    } else {
        const std::int64_t first = std::min<std::int64_t>(-power, 308); // 10^309 is no number
        value = value / PowerOfTen(first) / PowerOfTen(-power - first);
    }
    return negative_ ? -value : value;
}
