// What debug logs have in common: names, stamps and hexadecimal numbers.
#pragma once

#include "base/files/BFileIO.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

std::string DebugFileName(); // "/tmp/debuglog.program.4711"

// Where everybody may write, and so plant a link, which isn't followed. Null without a word.
FileIO DebugFileCreate(std::string_view path);
BFileIO DebugFileCreateBuffered(std::string_view path);

std::string DebugStamp(); // " [09:07:03:250] "
std::string DebugHex(std::uint32_t value, std::size_t digits);
