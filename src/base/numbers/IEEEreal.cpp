#include "base/numbers/IEEEreal.h"

#include <bit>
#include <cmath>
#include <cstring>

namespace {

constinit IEEEByteSex byteSex = IEEEByteSex::BigEndian;

double WithoutNegativeZero(double value) {
    return value == 0 ? 0 : value;
}

std::uint32_t Bits32(double value) {
    int exponent = 0;
    const double scaled = std::ldexp(std::frexp(std::fabs(value), &exponent), 24); // 2^23 to below 2^24
    const std::uint32_t sign = std::signbit(value) ? 1u << 31 : 0;
    if (std::isfinite(value) && exponent > 128) return sign | 0xFFu << 23; // too large: infinite
    if (!std::isfinite(value) || exponent < -125)
        return std::bit_cast<std::uint32_t>(static_cast<float>(value));
    std::uint32_t mantissa = static_cast<std::uint32_t>(scaled);
    if (scaled - mantissa >= 0.25) ++mantissa;
    // The leading one adds to the exponent, and so does a carry out of the mantissa.
    return sign | ((static_cast<std::uint32_t>(exponent + 125) << 23) + mantissa);
}

} // namespace

void IEEEreal_SetByteSex(IEEEByteSex sex) {
    byteSex = sex;
}

IEEEByteSex IEEEreal_GetByteSex() {
    return byteSex;
}

double IEEEreal_GetIEEE32(const void* bytes, std::size_t index) {
    std::uint32_t bits;
    std::memcpy(&bits, static_cast<const char*>(bytes) + index, sizeof bits);
    if (byteSex == IEEEByteSex::BigEndian) bits = __builtin_bswap32(bits);
    return WithoutNegativeZero(std::bit_cast<float>(bits));
}

double IEEEreal_GetIEEE64(const void* bytes, std::size_t index) {
    std::uint64_t bits;
    std::memcpy(&bits, static_cast<const char*>(bytes) + index, sizeof bits);
    if (byteSex == IEEEByteSex::BigEndian) bits = __builtin_bswap64(bits);
    return WithoutNegativeZero(std::bit_cast<double>(bits));
}

void IEEEreal_PutIEEE32(void* bytes, std::size_t index, double value) {
    std::uint32_t bits = value == 0 ? 0 : Bits32(value);
    if (byteSex == IEEEByteSex::BigEndian) bits = __builtin_bswap32(bits);
    std::memcpy(static_cast<char*>(bytes) + index, &bits, sizeof bits);
}

void IEEEreal_PutIEEE64(void* bytes, std::size_t index, double value) {
    std::uint64_t bits = std::bit_cast<std::uint64_t>(WithoutNegativeZero(value));
    if (byteSex == IEEEByteSex::BigEndian) bits = __builtin_bswap64(bits);
    std::memcpy(static_cast<char*>(bytes) + index, &bits, sizeof bits);
}
