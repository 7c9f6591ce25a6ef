// Small aids for those who look into Hell disks: reports, and byte orders.
#pragma once

#include "base/Bytes.h"

#include <cstdint>
#include <span>
#include <string_view>

namespace hell {

// Lines for "/tmp/report".
void DebugOut(std::string_view text);
void DebugInt(std::int32_t value, std::string_view name);
void mydump(BytesIn bytes); // on the standard output

constexpr std::uint16_t WSWAP(std::uint16_t value) {
    return __builtin_bswap16(value);
}
constexpr std::uint32_t DWSWAP(std::uint32_t value) {
    return __builtin_bswap32(value);
}
constexpr std::uint32_t mydwswap(std::uint32_t value) { // its halves
    return std::rotl(value, 16);
}

// In place, as many whole values as there are.
void wordswap(std::span<std::byte> words);
void dwordswap(std::span<std::byte> doubleWords);
void swapQLFHeader(std::span<std::byte, 24> header);
void swapQLFLineDir(std::span<std::byte> entries);
void swapQLFColorTable(std::span<std::byte, 4096> table);
void swapQLFTextLine(std::span<std::byte> line);

} // namespace hell
