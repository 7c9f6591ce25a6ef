// Characters, words, lines and placeholders of texts. Characters are Latin-1 bytes.
//
// Operations that take a part off a text move the caller's view past it and return a view of the part.
#pragma once

#include "base/Text.h"

#include <cstddef>
#include <string>
#include <string_view>

inline constexpr std::string_view StringOp_nullStr = "";

void StringOp_Null(TextOut text);
std::size_t StringOp_Length(std::string_view text);
void StringOp_Assign(std::string_view source, TextOut target);
int StringOp_CompareStr(std::string_view a, std::string_view b); // -1, 0 or 1
int StringOp_CompareStrIgnoreCase(std::string_view a, std::string_view b);
bool StringOp_Equal(std::string_view a, std::string_view b);

bool StringOp_IsAlpha(char c); // Latin-1 letters, but not the last one, 255
bool StringOp_IsDecimalNum(char c);
bool StringOp_IsWhite(char c);     // blank, backspace, form feed; not TAB
bool StringOp_IsWhiteOrLn(char c); // and line feed, carriage return
bool StringOp_IsShellMetaChar(char c);
char StringOp_Upper(char c);
char StringOp_Lower(char c);
void StringOp_UpShift(TextOut text);
void StringOp_LowShift(TextOut text);

// Strip what StringOp_IsWhiteOrLn says.
void StringOp_LStrip(TextOut text);
void StringOp_RStrip(TextOut text);
void StringOp_LRStrip(TextOut text);
std::string_view StringOp_Stripped(std::string_view text); // the same at both ends, as a view
void StringOp_CenterStr(TextOut text, std::size_t width);

// A word ends at white space, if a blank is to come; one in double quotes ends at the closing quote.
std::string_view StringOp_NextWord(std::string_view& text);
std::string_view StringOp_LastWord(std::string_view& text); // with the separator in front of it, if any
std::string_view StringOp_NextToken(std::string_view& text, char separator); // up to an unescaped one
std::size_t StringOp_NumTokens(std::string_view text, char separator);
std::string_view StringOp_NextLine(std::string_view& text);

void StringOp_ReplaceFirst(TextOut text, std::string_view pattern, std::string_view replacement);
void StringOp_ReplaceAll(TextOut text, std::string_view pattern, std::string_view replacement);

// Replaces one placeholder that begins with the key and ends with the key's first character (">" for "<").
// ":N" in it cuts the value to N bytes, "=N" fills it with zeros, "!text" keeps it only behind that text.
void StringOp_ReplaceStr(TextOut text, std::string_view key, std::string_view value);

void StringOp_ConcatChar(std::string_view text, char c, TextOut result);
void StringOp_InsertChar(char c, TextOut text, std::size_t index);
bool StringOp_ContainsChar(std::string_view text, char c);
void StringOp_ReplaceChar(TextOut text, char from, char to);
void StringOp_DeleteChars(TextOut text, std::string_view set);

std::size_t StringOp_CharPos(std::string_view text, bool skipEscaped, char c, std::size_t start = 0);
std::size_t StringOp_StringPos(std::string_view text, std::string_view pattern, std::size_t start = 0);
bool StringOp_BeginsWith(std::string_view text, std::string_view prefix); // these three are FALSE
bool StringOp_EndsWith(std::string_view text, std::string_view suffix);   // for an empty second text
bool StringOp_ContainsString(std::string_view text, std::string_view pattern);

void StringOp_PrefixChar(TextOut text, std::string_view set, char c);
void StringOp_Escape(TextOut text, std::string_view set);
void StringOp_Unescape(TextOut text);

// Names of directories are stored in this form. It does not make an argument of a command safe:
// commands are built with ShellQuote.
void StringOp_EscapeShellMetaChars(TextOut text);

// One argument of a shell command, whatever bytes it holds. Every command is built with it.
std::string ShellQuote(std::string_view argument);
