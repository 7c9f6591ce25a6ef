// Conversions of one byte.
#pragma once

#include "base/Text.h"

#include <bitset>
#include <string_view>

char Char_Min(char a, char b);
char Char_Max(char a, char b);
std::bitset<8> Char_ToBitset(char c);
char Char_FromBitset(std::bitset<8> set);
void Char_ToHexString(char c, TextOut text);    // two upper-case digits
void Char_ToOctalString(char c, TextOut text);  // two digits, for values to 63
void Char_ToBinaryString(char c, TextOut text); // eight digits
bool Char_FromOctalString(std::string_view text, char& c);
