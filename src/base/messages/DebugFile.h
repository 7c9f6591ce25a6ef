// What the two debug logs have in common: names, stamps and hexadecimal numbers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

std::string DebugFileName(); // "/tmp/debuglog.program.4711"
std::string DebugStamp();    // " [09:07:03:250] "
std::string DebugHex(std::uint32_t value, std::size_t digits);
