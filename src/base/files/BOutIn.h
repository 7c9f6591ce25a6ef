// Numbers, texts and lines on buffered files.
//
// Each operation returns what it also leaves in BOutIn_done; a failed read leaves the value alone.
#pragma once

#include "base/Text.h"
#include "base/files/BFileIO.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

extern bool BOutIn_done;
extern char BOutIn_ch; // the last character read by a number or line reader

// White space and control characters in front are skipped; the character that ends a number is read next.
bool BOutIn_ReadCard(BFileIO file, std::uint32_t& value);
bool BOutIn_ReadCard64(BFileIO file, std::uint64_t& value);
bool BOutIn_ReadInt(BFileIO file, std::int32_t& value);
bool BOutIn_ReadInt64(BFileIO file, std::int64_t& value);
bool BOutIn_ReadReal(BFileIO file, double& value); // FALSE at the end of the file, although the value is set

// To the line's end, which is taken too, or until the text is full. FALSE for a last line without end.
bool BOutIn_ReadString(BFileIO file, TextOut text);
bool BOutIn_NextLine(BFileIO file, std::string& line); // also a last one without end, unless a read failed
bool BOutIn_ReadLn(BFileIO file);                      // the rest of the line

bool BOutIn_WriteCard(BFileIO file, std::uint32_t value, std::size_t width);
bool BOutIn_WriteCard64(BFileIO file, std::uint64_t value, std::size_t width);
bool BOutIn_WriteInt(BFileIO file, std::int32_t value, std::size_t width);
bool BOutIn_WriteInt64(BFileIO file, std::int64_t value, std::size_t width);
bool BOutIn_WriteReal(BFileIO file, std::int32_t width, std::int32_t digits,
                      double value); // "1.23E+05" for digits < 0
bool BOutIn_WriteString(BFileIO file, std::string_view text);
bool BOutIn_WriteLn(BFileIO file);

bool BOutIn_WriteCardLn(BFileIO file, std::uint32_t value, std::size_t width);
bool BOutIn_WriteCard64Ln(BFileIO file, std::uint64_t value, std::size_t width);
bool BOutIn_WriteIntLn(BFileIO file, std::int32_t value, std::size_t width);
bool BOutIn_WriteInt64Ln(BFileIO file, std::int64_t value, std::size_t width);
bool BOutIn_WriteRealLn(BFileIO file, std::int32_t width, std::int32_t digits, double value);
bool BOutIn_WriteStringLn(BFileIO file, std::string_view text);
bool BOutIn_WriteStringCBR(BFileIO file, std::string_view text);
