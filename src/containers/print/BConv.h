// The older conversions between values and texts, for formatted printing and scanning.
//
// Writing appends, placed by the width (containers/print/IntrConv.h). Reading moves the caller's view past
// what it took, also when it fails. Each operation returns what it also leaves in BMisc_serviceDone.
#pragma once

#include "base/Text.h"
#include "containers/tables/LongSets.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

enum class BConvError : std::uint8_t { NothingToRead = 0, Malformed = 1, Overflow = 2, Cut = 3 };
extern BConvError BConv_convError; // of the last failure

struct BConvNumber {
    std::uint32_t base = 10;
    std::int32_t width = 0;
    std::int32_t precision = 0; // at least so many characters, the sign included
    char plus = '\0';           // the sign of what isn't negative
    bool digitFirst = false;    // "0FF" for "FF"
};
bool BConv_NumToStr(TextOut text, std::int32_t value, const BConvNumber& form);
bool BConv_NumToStr(TextOut text, std::uint32_t value, const BConvNumber& form);
bool BConv_NumberToStr(TextOut text, std::uint32_t magnitude, std::uint32_t base, bool negative,
                       std::int32_t digits, std::int32_t width);
bool BConv_IntToStr(TextOut text, std::int32_t value, std::int32_t width);
bool BConv_CardToStr(TextOut text, std::uint32_t value, std::int32_t width);
bool BConv_WordToStr(TextOut text, std::uint32_t value, std::uint32_t base, std::int32_t width);
bool BConv_CharToStr(TextOut text, char value, std::int32_t width);
bool BConv_BoolToStr(TextOut text, bool value, std::int32_t width);
bool BConv_BitsetToStr(TextOut text, std::uint32_t set, std::int32_t precision, std::int32_t width); // "IOI"
bool BConv_AddrToStr(TextOut text, const void* address, std::int32_t precision, std::int32_t width);
bool BConv_RealToStr(TextOut text, double value, std::int32_t digits, std::int32_t width); // < 0: "1.5E+003"
bool BConv_ItemToStr(TextOut text, std::string_view item, std::int32_t width);
bool BConv_PutStrToStr(TextOut text, std::string_view item, std::size_t maximum, std::int32_t width);

// A number beyond its limit stores the limit and is an overflow. Blanks and tabs in front are skipped, but
// not by StrToChar.
bool BConv_StrToNum(std::string_view& text, std::uint32_t base, bool digitFirst, std::int32_t& value);
bool BConv_StrToNum(std::string_view& text, std::uint32_t base, bool digitFirst, std::uint32_t& value);
bool BConv_StrToInt(std::string_view& text, std::int32_t& value);
bool BConv_StrToCard(std::string_view& text, std::uint32_t& value);
bool BConv_StrToWord(std::string_view& text, std::uint32_t base, std::uint32_t& value);
bool BConv_StrToChar(std::string_view& text, char& value);
bool BConv_StrToBool(std::string_view& text, bool& value); // in any letter case
bool BConv_StrToBitset(std::string_view& text, std::uint32_t& set);
bool BConv_StrToReal(std::string_view& text, double& value);
bool BConv_StrToAddr(std::string_view& text, const void*& address); // takes and sets nothing

// A word, or what stands in quotes. What is longer than the maximum is passed over; that is no failure, but
// leaves BConvError::Cut.
bool BConv_StrNToItem(std::string_view& text, std::size_t maximum, bool takeSeparator, TextOut item);
bool BConv_StrToItem(std::string_view& text, TextOut item);

// Is something left?
bool BConv_SSkipWhite(std::string_view& text);
bool BConv_SSkipItem(std::string_view& text, const LongSet* characters); // to one of these
