#include "std/base/libbase/DynStrCv.h"

#include "base/numbers/RealText.h"
#include "std/base/libbase/DynStrScan.h"
#include "std/base/libbase/Msg.h"

#include <algorithm>
#include <bit>
#include <cctype>
#include <limits>
#include <string>

namespace {

constinit std::uint32_t lastError = dcvNone;

bool Fail(DcvErrorCode code) {
    lastError = code;
    MsgError("DynStrCv", code);
    return false;
}

std::string Digits(std::uint64_t value, std::uint32_t base) {
    std::string digits;
    do {
        digits += "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ"[value % base];
        value /= base;
    } while (value != 0);
    std::reverse(digits.begin(), digits.end());
    return digits;
}

void FillUp(std::string& text, std::size_t least, char c) {
    least = std::min<std::size_t>(least, 128);
    if (text.size() < least) text.insert(0, least - text.size(), c);
}

std::string Number(std::uint64_t magnitude, bool negative, const DSNumberForm& form) {
    const char prefix = negative ? '-' : form.prefix;
    std::string text = Digits(magnitude, form.base);
    if (form.zeroBeforeLetter && text[0] > '9') text.insert(0, 1, '0');
    FillUp(text, std::clamp<std::size_t>(form.leastCharacters, 1, 128) - (prefix != '\0' ? 1 : 0), '0');
    return prefix != '\0' ? prefix + text : text;
}

std::uint32_t DigitOf(char c) {
    if (c >= '0' && c <= '9') return static_cast<std::uint32_t>(c - '0');
    const char letter = static_cast<char>(std::toupper(c));
    return letter >= 'A' && letter <= 'Z' ? static_cast<std::uint32_t>(letter - 'A' + 10) : 99;
}

template <class Value> bool Read(const DynStr& string, std::size_t position, std::size_t& next, Value& value,
                                 std::uint32_t base, bool isSigned, bool digitRequired) {
    if (!DSSkipWhite(string, position, next) || next == DSLength(&string)) return Fail(dcvNothing);
    const std::string_view text = DSView(&string);
    bool negative = false;
    if (isSigned && (text[next] == '+' || text[next] == '-')) {
        negative = text[next++] == '-';
        if (next == text.size()) return Fail(dcvMalformed);
    }
    if (digitRequired && DigitOf(text[next]) > 9) {
        ++next;
        return Fail(dcvMalformed);
    }
    constexpr Value largest = std::numeric_limits<Value>::max();
    const Value limit = isSigned ? largest / 2 + (negative ? 1 : 0) : largest;
    const std::size_t start = next;
    Value number = 0;
    bool tooLarge = false;
    for (; next < text.size() && DigitOf(text[next]) < base; ++next) {
        const Value digit = DigitOf(text[next]);
        tooLarge = tooLarge || number > (limit - digit) / base;
        number = tooLarge ? limit : number * base + digit;
    }
    value = negative ? 0 - number : number;
    if (tooLarge) return Fail(dcvTooLarge);
    return next > start || Fail(dcvNothing);
}

} // namespace

std::uint32_t DcvError() {
    return lastError;
}

std::uint32_t DcvErrno() {
    return 0;
}

std::uint32_t DcvStrError() {
    return 0;
}

void NumberToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::uint32_t magnitude,
                 std::uint32_t base, bool negative, std::size_t leastDigits, std::int32_t width) {
    std::string text = Digits(magnitude, base);
    FillUp(text, leastDigits, '0');
    DSFmtStrStr(string, position, next, negative ? "-" + text : text, width);
}

void DSIntToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::int32_t value,
                std::int32_t width) {
    DSFmtStrStr(string, position, next, std::to_string(value), width);
}

void DSCardToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::uint32_t value,
                 std::int32_t width) {
    DSFmtStrStr(string, position, next, std::to_string(value), width);
}

void DSAddrToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::uintptr_t value,
                 std::size_t leastDigits, std::int32_t width) {
    NumberToStr(string, position, next, static_cast<std::uint32_t>(value), 16, false, leastDigits, width);
}

void DSNumToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::int32_t value,
                const DSNumberForm& form, std::int32_t width) {
    const bool negative = form.isSigned && value < 0;
    const auto bits = static_cast<std::uint32_t>(value);
    DSFmtStrStr(string, position, next, Number(negative ? 0 - bits : bits, negative, form), width);
}

void DSNumToStr64(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::uint64_t value,
                  const DSNumberForm& form, std::int32_t width) {
    const bool negative = form.isSigned && static_cast<std::int64_t>(value) < 0;
    DSFmtStrStr(string, position, next, Number(negative ? 0 - value : value, negative, form), width);
}

void DSCharToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, char value,
                 std::int32_t width) {
    DSFmtStrStr(string, position, next, {&value, 1}, width);
}

void DSBoolToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, bool value,
                 std::int32_t width) {
    DSFmtStrStr(string, position, next, value ? "TRUE" : "FALSE", width);
}

void DSBitsetToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::uint32_t set,
                   std::size_t leastLetters, std::int32_t width) {
    std::string text;
    for (int i = std::max(static_cast<int>(std::bit_width(set)), 1); i-- > 0;)
        text += (set >> i & 1) != 0 ? 'I' : 'O';
    FillUp(text, leastLetters, 'O');
    DSFmtStrStr(string, position, next, text, width);
}

void DSRealToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::int32_t precision,
                 std::int32_t width, double value) {
    DSFmtStrStr(string, position, next, FormatDynamicReal(precision, value), width);
}

bool StrToNum(const DynStr& string, std::size_t position, std::size_t& next, std::uint32_t& value,
              std::uint32_t base, bool isSigned, bool digitRequired) {
    return Read(string, position, next, value, base, isSigned, digitRequired);
}

bool StrToNum64(const DynStr& string, std::size_t position, std::size_t& next, std::uint64_t& value,
                std::uint32_t base, bool isSigned, bool digitRequired) {
    return Read(string, position, next, value, base, isSigned, digitRequired);
}

bool DSStrToInt(const DynStr& string, std::size_t position, std::size_t& next, std::int32_t& value) {
    auto number = static_cast<std::uint32_t>(value);
    const bool read = StrToNum(string, position, next, number, 10, true, true);
    value = static_cast<std::int32_t>(number);
    return read;
}

bool DSStrToCard(const DynStr& string, std::size_t position, std::size_t& next, std::uint32_t& value) {
    return StrToNum(string, position, next, value, 10, false, true);
}

bool DSStrToAddr(const DynStr& string, std::size_t position, std::size_t& next, std::uintptr_t& value) {
    auto number = static_cast<std::uint32_t>(value);
    const bool read = StrToNum(string, position, next, number, 16, false, false);
    value = number;
    return read;
}

bool DSStrToReal(const DynStr& string, std::size_t position, std::size_t& next, double& value) {
    DSSkipWhite(string, position, next);
    const std::string_view text = DSView(&string);
    RealReader reader;
    while (next < text.size() && reader.Take(text[next])) ++next;
    if (!reader.Found()) return Fail(dcvNothing);
    if (reader.ExponentMissing()) return Fail(dcvMalformed);
    value = reader.Value();
    return true;
}

bool DSStrToChar(const DynStr& string, std::size_t position, std::size_t& next, char& value) {
    next = position;
    if (position >= DSLength(&string)) return Fail(dcvNothing);
    value = DSGetChar(string, next++);
    return true;
}

bool DSStrToBool(const DynStr& string, std::size_t position, std::size_t& next, bool& value) {
    DSSkipWhite(string, position, next);
    const std::string_view text = DSView(&string);
    if (next >= text.size()) return Fail(dcvNothing);
    std::string word;
    while (next < text.size() && std::isalpha(text[next])) {
        if (word.size() < 6) word += static_cast<char>(std::toupper(text[next]));
        ++next;
    }
    if (next < text.size()) ++next; // the character that ended it
    if (word != "TRUE" && word != "FALSE") return Fail(dcvMalformed);
    value = word == "TRUE";
    return true;
}

bool DSStrToBitset(const DynStr& string, std::size_t position, std::size_t& next, std::uint32_t& set) {
    DSSkipWhite(string, position, next);
    const std::string_view text = DSView(&string);
    const std::size_t start = next;
    std::uint32_t read = 0;
    for (; next < text.size() && (text[next] == 'I' || text[next] == 'O'); ++next) {
        read = read << 1 | (text[next] == 'I' ? 1 : 0);
    }
    if (next == start) return Fail(dcvNothing);
    if (next - start > 32) return Fail(dcvTooLarge);
    set = read;
    return true;
}
