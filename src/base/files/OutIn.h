// Numbers, texts and lines on files by descriptor; BOutIn does the same on buffered files.
//
// Each operation returns what it also leaves in OutIn_done; a failed read leaves the value alone.
#pragma once

#include "base/Text.h"
#include "base/files/FileIO.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

extern bool OutIn_done;
extern char OutIn_ch; // the last character read by a number or line reader

// White space and control characters in front are skipped; the character that ends a number is read next.
bool OutIn_ReadCard(FileIO file, std::uint32_t& value);
bool OutIn_ReadCard64(FileIO file, std::uint64_t& value);
bool OutIn_ReadInt(FileIO file, std::int32_t& value);
bool OutIn_ReadInt64(FileIO file, std::int64_t& value);
bool OutIn_ReadReal(FileIO file, double& value); // FALSE at the end of the file, although the value is set

// To the line's end, which is taken too, or until the text is full. FALSE for a last line without end.
bool OutIn_ReadString(FileIO file, TextOut text);
bool OutIn_ReadLn(FileIO file); // the rest of the line

bool OutIn_WriteCard(FileIO file, std::uint32_t value, std::size_t width);
bool OutIn_WriteCard64(FileIO file, std::uint64_t value, std::size_t width);
bool OutIn_WriteInt(FileIO file, std::int32_t value, std::size_t width);
bool OutIn_WriteInt64(FileIO file, std::int64_t value, std::size_t width);
bool OutIn_WriteReal(FileIO file, std::int32_t width, std::int32_t digits,
                     double value); // "1.23E+05" for digits < 0
bool OutIn_WriteString(FileIO file, std::string_view text);
bool OutIn_WriteLn(FileIO file);

bool OutIn_WriteCardLn(FileIO file, std::uint32_t value, std::size_t width);
bool OutIn_WriteCard64Ln(FileIO file, std::uint64_t value, std::size_t width);
bool OutIn_WriteIntLn(FileIO file, std::int32_t value, std::size_t width);
bool OutIn_WriteInt64Ln(FileIO file, std::int64_t value, std::size_t width);
bool OutIn_WriteRealLn(FileIO file, std::int32_t width, std::int32_t digits, double value);
bool OutIn_WriteStringLn(FileIO file, std::string_view text);
