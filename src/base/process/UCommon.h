// The system library's error number and environment, and conversions between the widths of numbers
// that old file formats are described in.
#pragma once

#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <string_view>

inline constexpr void* UCommon_null = nullptr;
inline constexpr std::uintptr_t UCommon_illegalPointer = ~std::uintptr_t{0}; // never a valid address
inline constexpr std::int32_t UCommon_IPCPRIVATE = 0;
inline constexpr std::uintptr_t UCommon_SIGDFL = 0;
inline constexpr std::uintptr_t UCommon_SIGIGN = 1;

inline std::uint32_t UCommon_Errno() {
    return static_cast<std::uint32_t>(errno);
}
inline void UCommon_ResetErrno() {
    errno = 0;
}
std::string_view UCommon_StrError(std::uint32_t number);
const char* UCommon_Environ(std::size_t index); // "NAME=value"; null behind the last

constexpr std::int32_t UCommon_ShortToInt(std::uint32_t x) {
    return static_cast<std::int16_t>(x);
}
constexpr std::uint16_t UCommon_IntToShort(std::int32_t x) {
    return static_cast<std::uint16_t>(x);
}
constexpr std::uint16_t UCommon_CardToUShort(std::uint32_t x) {
    return static_cast<std::uint16_t>(x);
}
constexpr std::uint16_t UCommon_BitsetToUShort(std::uint32_t x) {
    return static_cast<std::uint16_t>(x);
}
constexpr std::uint32_t UCommon_UShortToCard(std::uint32_t x) {
    return x & 0xFFFFu;
}
constexpr std::uint32_t UCommon_UShortToBitset(std::uint32_t x) {
    return x & 0xFFFFu;
}
constexpr void UCommon_LongToLongLong(std::int64_t x, std::int64_t& y) {
    y = x;
}
constexpr void UCommon_IntToLongLong(std::int32_t x, std::int64_t& y) {
    y = x;
}
constexpr void UCommon_IntToOff_t(std::int32_t x, std::int64_t& y) {
    y = x;
}
constexpr std::int64_t UCommon_CardToOff_t(std::uint32_t x, std::int64_t& y) {
    return y = x;
}

// Towards zero; a value that no 64-bit number holds becomes the nearest one.
std::int64_t UCommon_RealToLongLong(std::int64_t& y, double value);
inline std::int64_t UCommon_RealToOff_t(std::int64_t& y, double value) {
    return UCommon_RealToLongLong(y, value);
}
inline std::int64_t UCommon_RealToLong(std::int64_t& y, double value) {
    return UCommon_RealToLongLong(y, value);
}
constexpr double UCommon_LongLongToReal(std::int64_t x) {
    return static_cast<double>(x);
}
constexpr double UCommon_LongToReal(std::int64_t x) {
    return static_cast<double>(x);
}
constexpr double UCommon_Off_tToReal(std::int64_t x) {
    return static_cast<double>(x);
}
constexpr double UCommon_ULongLongToReal(std::uint64_t x) {
    return static_cast<double>(x);
}

constexpr void UCommon_BuildAddr(std::uint32_t value, std::uint32_t, std::uintptr_t& address) {
    address = value;
}
constexpr void UCommon_AlignAddress(std::uintptr_t& address, std::size_t alignment) {
    address = (address + alignment - 1) / alignment * alignment;
}
constexpr void UCommon_IncAddress(std::uintptr_t& address, std::size_t count) {
    address += count;
}
constexpr std::uint32_t UCommon_XOR(std::uint32_t a, std::uint32_t b) {
    return a ^ b;
}
