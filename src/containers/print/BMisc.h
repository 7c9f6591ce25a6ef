// What the older conversions share: their success flag, their limits, and numbers of other widths.
#pragma once

#include <cstdint>

extern bool BMisc_serviceDone; // of the last conversion or operation on texts

// For mistakes of the program itself: says so on standard output and ends by SIGQUIT, with a crash report.
[[noreturn]] void BMisc_Halt();

inline constexpr std::int32_t BMisc_minInt = INT32_MIN, BMisc_maxInt = INT32_MAX;
inline constexpr std::uint32_t BMisc_maxCard = UINT32_MAX;
inline constexpr std::int32_t BMisc_minSInt = INT16_MIN, BMisc_maxSInt = INT16_MAX;
inline constexpr std::uint32_t BMisc_maxSCard = UINT16_MAX;
inline constexpr std::int64_t BMisc_minLInt = INT32_MIN,
                              BMisc_maxLInt = INT32_MAX; // of texts, not the type's
inline constexpr std::uint64_t BMisc_maxLCard = UINT32_MAX;
inline constexpr char BMisc_nullString[] = "";
inline constexpr std::int64_t BMisc_liNull = 0, BMisc_liMinus1 = -1;
inline constexpr std::uint64_t BMisc_lcNull = 0;

constexpr std::uint64_t BMisc_LIToLC(std::int64_t value) {
    return static_cast<std::uint64_t>(value);
}
constexpr std::int64_t BMisc_LCToLI(std::uint64_t value) {
    return static_cast<std::int64_t>(value);
}
constexpr std::int32_t BMisc_LIToInt(std::int64_t value) { // the low half, as in the next two
    return static_cast<std::int32_t>(value);
}
constexpr std::uint32_t BMisc_LIToCard(std::int64_t value) {
    return static_cast<std::uint32_t>(value);
}
constexpr std::uint32_t BMisc_LCToCard(std::uint64_t value) {
    return static_cast<std::uint32_t>(value);
}
constexpr std::int64_t BMisc_IntToLI(std::int32_t value) {
    return value;
}
constexpr std::int64_t BMisc_CardToLI(std::uint32_t value) {
    return value;
}
constexpr std::uint64_t BMisc_CardToLC(std::uint32_t value) {
    return value;
}
constexpr double BMisc_LIFloat(std::int64_t value) {
    return static_cast<double>(value);
}
constexpr double BMisc_LCFloat(std::uint64_t value) {
    return static_cast<double>(value);
}

// Towards zero; what is out of range becomes the nearest number, and what is none 0.
std::int64_t BMisc_LITrunc(double value);
std::uint64_t BMisc_LCTrunc(double value);

// The two 16-bit halves of the low 32 bits.
constexpr void BMisc_LCHiLo(std::uint64_t value, std::uint32_t& high, std::uint32_t& low) {
    high = static_cast<std::uint32_t>(value >> 16 & 0xFFFF);
    low = static_cast<std::uint32_t>(value & 0xFFFF);
}
constexpr void BMisc_LIHiLo(std::int64_t value, std::uint32_t& high, std::uint32_t& low) {
    BMisc_LCHiLo(BMisc_LIToLC(value), high, low);
}
constexpr std::uint64_t BMisc_LCBuild(std::uint32_t high, std::uint32_t low) {
    return std::uint64_t{high & 0xFFFF} << 16 | (low & 0xFFFF);
}
constexpr std::int64_t BMisc_LIBuild(std::uint32_t high, std::uint32_t low) {
    return BMisc_LCToLI(BMisc_LCBuild(high, low));
}
