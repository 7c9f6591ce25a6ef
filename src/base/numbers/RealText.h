// The digits of reals, for BConvert, for the text files of OutIn and BOutIn, and for dynamic strings.
//
// Stored files and peers compare these digits, so they are not printf's: at most 14 of them come from the
// value, and halves are rounded by adding to the scaled value.
#pragma once

#include <cstdint>
#include <string>

enum class ExponentDigits : std::uint8_t { Three, AtLeastTwo }; // "E+005" in texts, "E+05" in files

// Fixed form with so many decimals; exponent form, as wide as the width asks, when digits is negative.
std::string FormatReal(std::int32_t width, std::int32_t digits, double value, ExponentDigits form);

// The form of dynamic strings: no field, with a negative precision the exponent form with so many decimals.
// Halves are rounded a little earlier than above.
std::string FormatDynamicReal(std::int32_t precision, double value);

// The form of formatted printing: no field, negative digits give the exponent form ("1.50E+003",
// "1.00E-000").
std::string FormatPlacedReal(std::int32_t digits, double value);

// printf's "%.Nf", for files that must give the same value back. The program's language doesn't change it.
std::string FormatExactReal(std::int32_t digits, double value);

// Takes the characters of a number one by one.
class RealReader {
public:
    bool Take(char c);                             // FALSE: c is behind the number
    bool Found() const { return state_ > Signed; } // a digit or a point was there
    bool ExponentMissing() const { return state_ >= ExponentMark && !exponentDigits_; }
    double Value() const;

private:
    enum State : std::uint8_t { Start, Signed, Integer, Fraction, ExponentMark, Exponent };
    void TakeDigit(int digit);

    State state_ = Start;
    bool negative_ = false;
    bool negativeExponent_ = false;
    bool exponentDigits_ = false;
    double mantissa_ = 0;
    std::int64_t scale_ = 0; // power of ten from the places of the mantissa's digits
    std::int64_t exponent_ = 0;
};
