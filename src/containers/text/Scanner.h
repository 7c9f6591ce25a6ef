// The lexer of the system's text languages: records, attributes, renaming schemes and layouts.
//
// There is one for the whole process, with one table of keywords that the languages share. It handles the
// words MACRO and INCLUDE itself. Errors are reported and counted by SEchoBuf; reading goes on behind them.
#pragma once

#include "base/Text.h"
#include "base/files/FileIO.h"
#include "containers/tables/SIdPool.h"

#include <cstdint>
#include <string_view>

enum class ScannerSymbol : std::uint8_t {
    String = 0,
    Number = 1, // without a sign
    Ident = 2,
    KeyWord = 3,
    Other = 4, // a character without a meaning
    End = 5,   // of the input, as often as it is asked for
    Exclamation = 6,
    Hash = 8, // and <>
    Dollar = 9,
    Percent = 10,
    Ampersand = 11,
    LeftParen = 13,
    RightParen = 14,
    Star = 15,
    Plus = 16,
    Comma = 17,
    Minus = 18,
    Period = 19,
    Slash = 20,
    Colon = 21,
    Semicolon = 22,
    Less = 23,
    Equal = 24,
    Greater = 25,
    Question = 26,
    At = 27,
    LeftBracket = 28,
    Backslash = 29,
    RightBracket = 30,
    Caret = 31,
    Underscore = 32,
    LeftBrace = 33,
    Bar = 34,
    RightBrace = 35,
    Tilde = 36,
    Becomes = 37,      // :=
    LeftArrow = 38,    // <-
    RightArrow = 39,   // ->
    LessEqual = 40,    // <=
    GreaterEqual = 41, // >=
    Range = 42,        // ..
    LessLess = 43,
    GreaterGreater = 44,
    GreaterLess = 45,
    PlusPlus = 46,
    MinusMinus = 47,
    StarStar = 48,
    LessBar = 49,
    BarGreater = 50,
    BarLess = 51,
    GreaterBar = 52,
    EqualGreater = 53,
    Begin = 54,
    EndWord = 55 // the word END
};

// The current symbol and its value; the values of older ones stay until the next of their kind.
extern ScannerSymbol Scanner_currSym;
extern SIdPoolId Scanner_currIdent; // also of a keyword
extern std::uint32_t Scanner_currKeyWord;
extern double Scanner_currNumber;
extern std::int64_t Scanner_currNumber64; // the digits before any point
extern bool Scanner_currNumber64Valid;    // there was neither point nor exponent
extern Text<128> Scanner_currString;
extern Text<5120> Scanner_currLSTR; // the whole text

void Scanner_SetInput(FileIO file); // stays the caller's
void Scanner_GetSym();

std::uint32_t Scanner_KeyWord(std::string_view name); // its number in the process-wide table
bool Scanner_LongStrings(bool on);     // texts of up to 5120 characters, else 128; as it was until now
void Scanner_BuildInFeatures(bool on); // MACRO, INCLUDE and calls of macros
void Scanner_EchoMode(std::uint32_t mode);
double Scanner_GetPos();
