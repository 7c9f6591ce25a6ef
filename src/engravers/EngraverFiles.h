// What the writers and readers of the engravers' text files share. Nothing here raises.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

extern std::uint8_t EngraverFiles_ioError; // why the last save or read failed; an IOErrorCode

// Whole or not at all, and open to everybody: the engravers' front-ends come as other users.
bool EngraverFiles_Save(std::string_view path, std::string_view text);

// Without their ends, of DOS or Unix; a TAB is a blank. The last line needs no end.
bool EngraverFiles_ReadLines(std::string_view path, std::vector<std::string>& lines);

std::string EngraverFiles_WithSuffix(std::string_view path, std::string_view suffix); // in place of its own
std::string EngraverFiles_NameOf(std::string_view path);                              // without the directory

// The integer part. Of what doesn't fit, the nearest value that does; 0 of what is no number.
std::int32_t EngraverFiles_Whole(double value);
