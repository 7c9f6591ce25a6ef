// Bit operations on cardinals, 16-bit words and 32-bit double words, for the codecs of linework files.
#pragma once

#include <array>
#include <cstdint>

using SMiscTypDW = std::uint32_t;

inline constexpr std::array<std::uint32_t, 32> SMiscTyp_twoPower = [] {
    std::array<std::uint32_t, 32> powers{};
    for (std::uint32_t i = 0; i < powers.size(); ++i) powers[i] = 1u << i;
    return powers;
}();

constexpr std::uint32_t SMiscTyp_Ord(char c) {
    return static_cast<unsigned char>(c);
}
constexpr char SMiscTyp_Chr(std::uint32_t code) { // of its low byte
    return static_cast<char>(code & 0xFF);
}

// By more than 15 bits these four give 0.
constexpr std::uint32_t SMiscTyp_SL(std::uint32_t value, std::uint32_t bits) {
    return bits > 15 ? 0 : value << bits;
}
constexpr std::uint32_t SMiscTyp_SR(std::uint32_t value, std::uint32_t bits) {
    return bits > 15 ? 0 : value >> bits;
}
constexpr std::uint16_t SMiscTyp_SWL(std::uint16_t word, std::uint32_t bits) {
    return static_cast<std::uint16_t>(SMiscTyp_SL(word, bits));
}
constexpr std::uint16_t SMiscTyp_SWR(std::uint16_t word, std::uint32_t bits) {
    return static_cast<std::uint16_t>(SMiscTyp_SR(word, bits));
}

constexpr void SMiscTyp_SDWL(SMiscTypDW& word, std::uint32_t bits) {
    word = bits > 31 ? 0 : word << bits;
}
constexpr void SMiscTyp_SDWR(SMiscTypDW& word, std::uint32_t bits) {
    word = bits > 31 ? 0 : word >> bits;
}

constexpr SMiscTypDW SMiscTyp_Card2DW(std::uint32_t value) {
    return value;
}
constexpr SMiscTypDW SMiscTyp_Int2DW(std::int32_t value) {
    return static_cast<SMiscTypDW>(value);
}
constexpr std::uint32_t SMiscTyp_DW2Card(SMiscTypDW word) {
    return word;
}
constexpr std::int32_t SMiscTyp_DW2Int(SMiscTypDW word) {
    return static_cast<std::int32_t>(word);
}
constexpr SMiscTypDW SMiscTyp_IDWL() {
    return 0;
}
constexpr SMiscTypDW SMiscTyp_IDWH() {
    return UINT32_MAX;
}
constexpr SMiscTypDW SMiscTyp_ADWB(std::uint8_t highest, std::uint8_t high, std::uint8_t low,
                                   std::uint8_t lowest) {
    return SMiscTypDW{highest} << 24 | SMiscTypDW{high} << 16 | SMiscTypDW{low} << 8 | lowest;
}
constexpr SMiscTypDW SMiscTyp_ADWF(SMiscTypDW word) {
    return word;
}
constexpr SMiscTypDW SMiscTyp_BADW(SMiscTypDW a, SMiscTypDW b) {
    return a & b;
}
constexpr SMiscTypDW SMiscTyp_BODW(SMiscTypDW a, SMiscTypDW b) {
    return a | b;
}
constexpr bool SMiscTyp_EQDW(SMiscTypDW a, SMiscTypDW b) {
    return a == b;
}
