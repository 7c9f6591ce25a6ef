// The older formatted print and scan: a format text, and values that are taken by their bytes.
//
//     CIO_FPr(file, "%5d lines of %s\\n", lines, name);
//     CIO_SSc(text, "%d,%c", number, letter);
//
// A directive is "%", then each optional: "*" (take the value, but neither print nor store it), "p" (the
// value is the data's address), "e" (scan by CIO_calc), "b", "h" or "l" (1, 2 or 8 bytes), a width and,
// printing,
// "." and a precision, each a number or "#" and an index into the table of numbers; then the letter:
//     d u x X o t   numbers: signed, unsigned, hexadecimal (X: beginning with a digit), octal, binary
//     f             a real; without a precision in exponent form
//     c C B S a     a character (C: shows only printable ones), a bool, a set of 32 bits, an address
//     s D i         a text, a dynamic string (to print), a word or quoted text (to scan)
// Widths are those of IntrConv_PutNumber. The escapes have a backslash of their own, so two in a literal:
// \n \t \% \\ and \41. (a character's code); \r3. uses the next directive three times; \o8. \o+2. and \o-2.
// move to a record's field.
//
// A value that can't be converted ends the run and clears BMisc_serviceDone. Mistakes in a format or its
// values, and scanned texts without the format's literal text, end the program (BMisc_Halt).
#pragma once

#include "base/Bytes.h"
#include "base/Text.h"
#include "base/files/BFileIO.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <type_traits>

extern std::size_t CIO_nParsPrinted; // values that the last print handled
extern std::size_t CIO_nParsScanned;
extern std::size_t CIO_scanErrIndex; // where the last scan of a line stopped

// Texts are taken as they are, everything else by its bytes.
struct CIOValue : BytesIn {
    CIOValue(std::string_view text) : BytesIn(text.empty() ? "" : text.data(), text.size()), isText(true) {}
    template <class T> CIOValue(const T& value) : CIOValue(BytesIn(&value, sizeof value)) {
        static_assert(std::is_trivially_copyable_v<T>);
    }
    template <class T>
        requires std::is_convertible_v<const T&, std::string_view>
    CIOValue(const T& text) : CIOValue(std::string_view(text)) {}

    bool isText = false; // its address has been followed already

private:
    explicit CIOValue(BytesIn bytes) : BytesIn(bytes) {}
};
struct CIOVariable : BytesOut {
    template <class T> CIOVariable(T& variable) : BytesOut(&variable, sizeof variable) {
        static_assert(std::is_trivially_copyable_v<T>);
    }
};

// Behind a text, or to a file, the error stream or standard output.
void CIO_SPrN(TextOut buffer, std::string_view format, std::span<const CIOValue> values);
void CIO_FPrN(BFileIO file, std::string_view format, std::span<const CIOValue> values);
template <class... T> void CIO_SPr(TextOut buffer, std::string_view format, const T&... values) {
    CIO_SPrN(buffer, format, std::array<CIOValue, sizeof...(T)>{CIOValue(values)...});
}
template <class... T> void CIO_FPr(BFileIO file, std::string_view format, const T&... values) {
    CIO_FPrN(file, format, std::array<CIOValue, sizeof...(T)>{CIOValue(values)...});
}
template <class... T> void CIO_EPr(std::string_view format, const T&... values);
template <class... T> void CIO_Pr(std::string_view format, const T&... values);

// Moves the text past what was taken, or takes the next line of a file, the error stream or standard input.
void CIO_SScN(std::string_view& text, std::string_view format, std::span<const CIOVariable> variables);
void CIO_FScN(BFileIO file, std::string_view format, std::span<const CIOVariable> variables);
template <class... T> void CIO_SSc(std::string_view& text, std::string_view format, T&... variables) {
    CIO_SScN(text, format, std::array<CIOVariable, sizeof...(T)>{CIOVariable(variables)...});
}
template <class... T> void CIO_FSc(BFileIO file, std::string_view format, T&... variables) {
    CIO_FScN(file, format, std::array<CIOVariable, sizeof...(T)>{CIOVariable(variables)...});
}
template <class... T> void CIO_ESc(std::string_view format, T&... variables);
template <class... T> void CIO_Sc(std::string_view format, T&... variables);

// Each directive takes the next field of a record. The first two return the offset behind the last one.
std::size_t CIO_SPrRecord(TextOut buffer, std::string_view format, BytesIn record);
std::size_t CIO_SScRecord(std::string_view& text, std::string_view format, BytesOut record);
void CIO_FPrRecord(BFileIO file, std::string_view format, BytesIn record);
void CIO_EPrRecord(std::string_view format, BytesIn record);
void CIO_PrRecord(std::string_view format, BytesIn record);
void CIO_FScRecord(BFileIO file, std::string_view format, BytesOut record);
void CIO_EScRecord(std::string_view format, BytesOut record);
void CIO_ScRecord(std::string_view format, BytesOut record);

// Texts as they are: Msg ends the line, PrLn only that.
void CIO_FPutString(BFileIO file, std::string_view text);
void CIO_FReadString(BFileIO file, TextOut text);
void CIO_FMsg(BFileIO file, std::string_view text);
void CIO_EMsg(std::string_view text);
void CIO_Msg(std::string_view text);
void CIO_FPrLn(BFileIO file);
void CIO_EPrLn();
void CIO_PrLn();
void CIO_FFlush(BFileIO file);
void CIO_EFlush();
void CIO_Flush();

// The streams of the forms without a file; at first the process's own.
void CIO_SetStdin(BFileIO file);
void CIO_SetStdout(BFileIO file);
void CIO_SetStderr(BFileIO file);
BFileIO CIO_Stdin();
BFileIO CIO_Stdout();
BFileIO CIO_Stderr();

// The table for "#". It stays the caller's; at most four earlier ones are kept to return to.
void CIO_DefNValues(std::span<const std::uint32_t> table);
void CIO_UndefNValues();

// Evaluates what stands in a text for a directive with "e". The first one does nothing.
enum class CIOKind : std::uint8_t {
    Real = 0,
    Signed = 1,
    Unsigned = 2,
    Char = 3,
    Bool = 4,
    Set = 5,
    Address = 6
};
using CIOCalculator = void (*)(std::string_view& text, CIOKind kind, BytesOut result);
extern CIOCalculator CIO_calc;
void CIO_Calc(std::string_view& text, CIOKind kind, BytesOut result);

template <class... T> void CIO_EPr(std::string_view format, const T&... values) {
    CIO_FPr(CIO_Stderr(), format, values...);
}
template <class... T> void CIO_Pr(std::string_view format, const T&... values) {
    CIO_FPr(CIO_Stdout(), format, values...);
}
template <class... T> void CIO_ESc(std::string_view format, T&... variables) {
    CIO_FSc(CIO_Stderr(), format, variables...);
}
template <class... T> void CIO_Sc(std::string_view format, T&... variables) {
    CIO_FSc(CIO_Stdin(), format, variables...);
}
