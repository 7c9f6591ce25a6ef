#include "containers/print/BConv.h"

#include "base/numbers/RealText.h"
#include "base/texts/StringOp.h"
#include "containers/print/BMisc.h"
#include "containers/print/BStrings.h"
#include "containers/print/Digits.h"
#include "containers/print/IntrConv.h"

#include <algorithm>
#include <cmath>

constinit BConvError BConv_convError = BConvError::NothingToRead;

namespace {

bool Fail(BConvError error) {
    BConv_convError = error;
    return BMisc_serviceDone = false;
}

bool Succeed() {
    return BMisc_serviceDone = true;
}

// At the end of the text there is nothing to read.
bool Begin(std::string_view& text) {
    return IntrConv_SSkipWhite(text) || Fail(BConvError::NothingToRead);
}

std::uint32_t DigitValue(char c) {
    if (StringOp_IsDecimalNum(c)) return static_cast<std::uint32_t>(c - '0');
    if (c >= 'A' && c <= 'Z') return static_cast<std::uint32_t>(c - 'A') + 10;
    return c >= 'a' && c <= 'z' ? static_cast<std::uint32_t>(c - 'a') + 10 : UINT32_MAX;
}

std::string Filled(std::string text, std::int32_t length, char fill) {
    if (length > 0 && text.size() < static_cast<std::size_t>(length))
        text.insert(0, static_cast<std::size_t>(length) - text.size(), fill);
    return text;
}

bool IsWordCharacter(char c) {
    return DigitValue(c) < 36;
}

} // namespace

std::string DigitsOf(std::uint64_t magnitude, std::uint32_t base) {
    base = std::clamp(base, 2u, 36u);
    std::string digits;
    do {
        digits += "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ"[magnitude % base];
        magnitude /= base;
    } while (magnitude != 0);
    std::ranges::reverse(digits);
    return digits;
}

bool PutInteger(TextOut text, std::uint64_t magnitude, bool negative, const BConvNumber& form) {
    std::string digits = DigitsOf(magnitude, form.base);
    if (form.digitFirst && !StringOp_IsDecimalNum(digits[0])) digits.insert(0, 1, '0');
    const char sign = negative ? '-' : form.plus;
    digits = Filled(digits, form.precision - (sign != '\0'), IntrConv_modifiers.digitFill);
    if (sign != '\0') digits.insert(0, 1, sign);
    return IntrConv_PutNumber(text, digits, form.width);
}

bool TakeDigits(std::string_view& text, std::uint32_t base, bool digitFirst, bool isSigned, bool& negative,
                std::uint64_t& magnitude) {
    if (!Begin(text)) return false;
    if (isSigned && (text[0] == '+' || text[0] == '-')) {
        negative = text[0] == '-';
        text.remove_prefix(1);
        if (text.empty()) return Fail(BConvError::Malformed);
    }
    if (digitFirst && !StringOp_IsDecimalNum(text[0])) return Fail(BConvError::Malformed);
    const std::uint64_t limit = isSigned ? BMisc_LIToLC(BMisc_maxLInt) + negative : BMisc_maxLCard;
    std::size_t count = 0;
    bool overflow = false;
    for (; count < text.size() && DigitValue(text[count]) < base; ++count) {
        magnitude = magnitude * base + DigitValue(text[count]); // both factors have 32 bits
        overflow = overflow || magnitude > limit;
        if (overflow) magnitude = limit;
    }
    text.remove_prefix(count);
    if (count == 0) return Fail(BConvError::NothingToRead);
    return overflow ? Fail(BConvError::Overflow) : Succeed();
}

// ---- Writing -------------------------------------------------------------------------------------

bool BConv_NumToStr(TextOut text, std::int32_t value, const BConvNumber& form) {
    return PutInteger(text, value, form);
}

bool BConv_NumToStr(TextOut text, std::uint32_t value, const BConvNumber& form) {
    return PutInteger(text, value, form);
}

bool BConv_NumberToStr(TextOut text, std::uint32_t magnitude, std::uint32_t base, bool negative,
                       std::int32_t digits, std::int32_t width) {
    const std::string number = Filled(DigitsOf(magnitude, base), digits, IntrConv_modifiers.digitFill);
    return IntrConv_PutNumber(text, negative ? "-" + number : number, width);
}

bool BConv_IntToStr(TextOut text, std::int32_t value, std::int32_t width) {
    return PutInteger(text, value, {.width = width});
}

bool BConv_CardToStr(TextOut text, std::uint32_t value, std::int32_t width) {
    return PutInteger(text, value, {.width = width});
}

bool BConv_WordToStr(TextOut text, std::uint32_t value, std::uint32_t base, std::int32_t width) {
    return PutInteger(text, value, {.base = base, .width = width});
}

bool BConv_CharToStr(TextOut text, char value, std::int32_t width) {
    return IntrConv_PutNumber(text, {&value, 1}, width);
}

bool BConv_BoolToStr(TextOut text, bool value, std::int32_t width) {
    return IntrConv_PutNumber(text, value ? IntrConv_modifiers.truePattern : IntrConv_modifiers.falsePattern,
                              width);
}

bool BConv_BitsetToStr(TextOut text, std::uint32_t set, std::int32_t precision, std::int32_t width) {
    std::string letters = DigitsOf(set, 2);
    for (char& letter : letters)
        letter = letter == '1' ? IntrConv_modifiers.inSet : IntrConv_modifiers.notInSet;
    return IntrConv_PutNumber(text, Filled(letters, precision, IntrConv_modifiers.notInSet), width);
}

bool BConv_AddrToStr(TextOut text, const void* address, std::int32_t precision, std::int32_t width) {
    const auto low = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(address));
    return BConv_NumberToStr(text, low, 16, false, precision, width);
}

bool BConv_RealToStr(TextOut text, double value, std::int32_t digits, std::int32_t width) {
    return IntrConv_PutNumber(text, FormatPlacedReal(digits, value), width);
}

bool BConv_ItemToStr(TextOut text, std::string_view item, std::int32_t width) {
    return IntrConv_PutNumber(text, item, width);
}

bool BConv_PutStrToStr(TextOut text, std::string_view item, std::size_t maximum, std::int32_t width) {
    return IntrConv_PutNumber(text, item.substr(0, maximum), width);
}

// ---- Reading -------------------------------------------------------------------------------------

bool BConv_StrToNum(std::string_view& text, std::uint32_t base, bool digitFirst, std::int32_t& value) {
    return TakeInteger(text, base, digitFirst, value);
}

bool BConv_StrToNum(std::string_view& text, std::uint32_t base, bool digitFirst, std::uint32_t& value) {
    return TakeInteger(text, base, digitFirst, value);
}

bool BConv_StrToInt(std::string_view& text, std::int32_t& value) {
    return TakeInteger(text, 10, false, value);
}

bool BConv_StrToCard(std::string_view& text, std::uint32_t& value) {
    return TakeInteger(text, 10, false, value);
}

bool BConv_StrToWord(std::string_view& text, std::uint32_t base, std::uint32_t& value) {
    return TakeInteger(text, base, false, value);
}

bool BConv_StrToChar(std::string_view& text, char& value) {
    text = UpToNul(text);
    if (text.empty()) return Fail(BConvError::NothingToRead);
    value = text[0];
    text.remove_prefix(1);
    return Succeed();
}

bool BConv_StrToBool(std::string_view& text, bool& value) {
    if (!Begin(text)) return false;
    const auto end = std::ranges::find_if_not(text, IsWordCharacter);
    std::string word(text.begin(), end);
    text.remove_prefix(word.size());
    if (word.empty()) return Fail(BConvError::NothingToRead);
    BStrings_ToUpper(word);
    const bool isTrue = BStrings_CmpString(word, IntrConv_modifiers.truePattern) == BStringsOrder::Equal;
    if (!isTrue && BStrings_CmpString(word, IntrConv_modifiers.falsePattern) != BStringsOrder::Equal)
        return Fail(BConvError::Malformed);
    value = isTrue;
    return Succeed();
}

bool BConv_StrToBitset(std::string_view& text, std::uint32_t& set) {
    if (!Begin(text)) return false;
    std::uint32_t members = 0;
    int count = 0;
    for (; !text.empty(); text.remove_prefix(1), ++count) {
        const bool member = text[0] == IntrConv_modifiers.inSet;
        if (!member && text[0] != IntrConv_modifiers.notInSet) break;
        if (count == 32) return Fail(BConvError::Overflow);
        members = members << 1 | member;
    }
    if (count == 0) return Fail(BConvError::NothingToRead);
    set = members;
    return Succeed();
}

bool BConv_StrToReal(std::string_view& text, double& value) {
    if (!Begin(text)) return false;
    const bool sign = text[0] == '+' || text[0] == '-';
    if (sign && text.size() == 1) {
        text.remove_prefix(1);
        return Fail(BConvError::Malformed);
    }
    RealReader reader;
    while (!text.empty() && reader.Take(text[0])) text.remove_prefix(1);
    if (!reader.Found()) return Fail(BConvError::NothingToRead);
    if (reader.ExponentMissing()) return Fail(BConvError::Malformed);
    value = reader.Value();
    return std::isfinite(value) ? Succeed() : Fail(BConvError::Overflow);
}

bool BConv_StrToAddr(std::string_view&, const void*&) {
    return Succeed();
}

bool BConv_StrNToItem(std::string_view& text, std::size_t maximum, bool takeSeparator, TextOut item) {
    const std::string_view separators = IntrConv_modifiers.separators;
    std::string_view rest = text;
    if (!Begin(rest)) {
        text = rest;
        item.set("");
        return false;
    }
    std::string_view found;
    if (rest[0] == IntrConv_modifiers.quote || rest[0] == '\'') {
        const std::size_t end = rest.find(rest[0], 1);
        found = rest.substr(1, end == npos ? npos : end - 1);
        rest.remove_prefix(end == npos ? rest.size() : end + 1);
        if (end == npos) {
            item.set(found.substr(0, maximum));
            text = rest;
            return Fail(BConvError::Malformed);
        }
    } else {
        const std::string stops = IntrConv_modifiers.white.str().append(separators);
        found = rest.substr(0, rest.find_first_of(stops));
        rest.remove_prefix(found.size());
    }
    const bool whole = found.size() <= std::min(maximum, item.capacity());
    const std::string copy(found.substr(0, maximum)); // the item may be the text's own storage
    if (takeSeparator && IntrConv_SSkipWhite(rest) && separators.find(rest[0]) != npos) rest.remove_prefix(1);
    text = rest;
    item.set(copy);
    if (!whole) BConv_convError = BConvError::Cut;
    return Succeed();
}

bool BConv_StrToItem(std::string_view& text, TextOut item) {
    return BConv_StrNToItem(text, item.capacity(), true, item);
}

bool BConv_SSkipWhite(std::string_view& text) {
    BMisc_serviceDone = true;
    return IntrConv_SSkipWhite(text);
}

bool BConv_SSkipItem(std::string_view& text, const LongSet* characters) {
    text = UpToNul(text);
    while (!text.empty() && !LongSets_CSIn(characters, text[0])) text.remove_prefix(1);
    BMisc_serviceDone = true;
    return !text.empty();
}
