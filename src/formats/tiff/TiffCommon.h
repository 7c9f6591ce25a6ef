// What the own codec, the layer over libtiff and TIFF/IT know alike. The standard's numbers come from
// <tiff.h>.
#pragma once

#include "base/Bytes.h"

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <tiff.h>

inline constexpr std::uint16_t Tiff_tagLDFAngle = 4096; // of MDC engravers

// Hell's HQH files keep their true length and strips under these numbers.
inline constexpr std::uint16_t Tiff_tagHQHLength = 54321, Tiff_tagHQHOffsets = 54320,
                               Tiff_tagHQHByteCounts = 54318;

inline constexpr std::size_t Tiff_headerSize = 8, Tiff_entrySize = 12;
inline constexpr std::uint64_t Tiff_largestFile = 0xFFFFFFFF; // offsets have 32 bits
inline constexpr double Tiff_cmPerInch = 2.54;
inline constexpr std::string_view Tiff_channelLetters = "CMYK0123456789AB";

// The first directory follows it at once.
inline void Tiff_StoreHeader(std::uint8_t* bytes, ByteOrder order) {
    bytes[0] = bytes[1] = order == ByteOrder::BigEndian ? 'M' : 'I';
    StoreNumber<std::uint16_t>(bytes + 2, TIFF_VERSION_CLASSIC, order);
    StoreNumber<std::uint32_t>(bytes + 4, Tiff_headerSize, order);
}

// Lines per centimetre from the resolution tags. Without a unit only their ratio is known.
inline void Tiff_ToLinesPerCm(std::uint32_t unit, double& x, double& y) {
    if (unit == RESUNIT_NONE) {
        y = x > 0 ? 120 * y / x : 120;
        x = 120;
    } else if (unit == RESUNIT_INCH) {
        x /= Tiff_cmPerInch;
        y /= Tiff_cmPerInch;
    }
}

// One bit for each of count pixels, the first in the highest; the rest of the last byte is 0.
template <class IsSet> void Tiff_PackBits(std::size_t count, std::uint8_t* bits, IsSet isSet) {
    const auto pack = [&](std::size_t first, std::size_t pixels) {
        unsigned byte = 0;
        for (std::size_t i = 0; i < pixels; ++i) byte |= unsigned{isSet(first + i)} << (7 - i);
        bits[first / 8] = static_cast<std::uint8_t>(byte);
    };
    for (std::size_t x = 0; x + 8 <= count; x += 8) pack(x, 8);
    if (count % 8 != 0) pack(count / 8 * 8, count % 8);
}
