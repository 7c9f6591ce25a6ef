// Stored reals in either byte order. Note the sense: here 0 is the most significant byte first.
#pragma once

#include <cstddef>
#include <cstdint>

enum class IEEEByteSex : std::uint8_t { BigEndian = 0, LittleEndian = 1 };

void IEEEreal_SetByteSex(IEEEByteSex sex);
IEEEByteSex IEEEreal_GetByteSex();

double IEEEreal_GetIEEE32(const void* bytes, std::size_t index);
double IEEEreal_GetIEEE64(const void* bytes, std::size_t index);

// The 32-bit form rounds up from a quarter of the last bit on: stored files hold those bytes.
void IEEEreal_PutIEEE32(void* bytes, std::size_t index, double value);
void IEEEreal_PutIEEE64(void* bytes, std::size_t index, double value);
