// Numbers and other values as texts in dynamic strings.
//
// Writers place a field of a width at a position (see DSFmtStrStr) and hand back the position behind it.
// Readers take a value at a position and hand back where they stopped. What can't be read is raised in
// section "DynStrCv"; without an error level that ends the program.
#pragma once

#include "std/base/libbase/DynStr.h"

#include <cstdint>

enum DcvErrorCode : std::uint32_t { dcvNone = 0, dcvNothing = 1, dcvMalformed = 2, dcvTooLarge = 3 };
std::uint32_t DcvError(); // of the last conversion that failed
std::uint32_t DcvErrno();
std::uint32_t DcvStrError();

// ---- Writers -------------------------------------------------------------------------------------

void NumberToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::uint32_t magnitude,
                 std::uint32_t base, bool negative, std::size_t leastDigits, std::int32_t width);
void DSIntToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::int32_t value,
                std::int32_t width);
void DSCardToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::uint32_t value,
                 std::int32_t width);
void DSAddrToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::uintptr_t value,
                 std::size_t leastDigits, std::int32_t width); // its low 32 bits

struct DSNumberForm {
    std::uint32_t base = 10;
    bool isSigned = false;
    char prefix = '\0';            // in front of numbers that aren't negative
    bool zeroBeforeLetter = false; // "0FF"
    std::size_t leastCharacters = 0;
};
void DSNumToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::int32_t value,
                const DSNumberForm& form, std::int32_t width);
void DSNumToStr64(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::uint64_t value,
                  const DSNumberForm& form, std::int32_t width);

void DSCharToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, char value,
                 std::int32_t width);
void DSBoolToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, bool value,
                 std::int32_t width);
void DSBitsetToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::uint32_t set,
                   std::size_t leastLetters, std::int32_t width); // "IOI" for 5

// So many decimals; the exponent form when the precision is negative.
void DSRealToStr(Owned<DynStr>& string, std::size_t position, std::size_t& next, std::int32_t precision,
                 std::int32_t width, double value);

// ---- Readers: TRUE when it succeeded -------------------------------------------------------------

// A value that is too large becomes the largest one.
bool StrToNum(const DynStr& string, std::size_t position, std::size_t& next, std::uint32_t& value,
              std::uint32_t base, bool isSigned, bool digitRequired);
bool StrToNum64(const DynStr& string, std::size_t position, std::size_t& next, std::uint64_t& value,
                std::uint32_t base, bool isSigned, bool digitRequired);
bool DSStrToInt(const DynStr& string, std::size_t position, std::size_t& next, std::int32_t& value);
bool DSStrToCard(const DynStr& string, std::size_t position, std::size_t& next, std::uint32_t& value);
bool DSStrToAddr(const DynStr& string, std::size_t position, std::size_t& next, std::uintptr_t& value);
bool DSStrToReal(const DynStr& string, std::size_t position, std::size_t& next, double& value);
bool DSStrToChar(const DynStr& string, std::size_t position, std::size_t& next, char& value);
bool DSStrToBool(const DynStr& string, std::size_t position, std::size_t& next, bool& value);
bool DSStrToBitset(const DynStr& string, std::size_t position, std::size_t& next, std::uint32_t& set);
