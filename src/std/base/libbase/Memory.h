// Blocks of memory and interleaved byte tracks, for scan lines and board buffers.
//
// The source comes first everywhere.
#pragma once

#include "base/Bytes.h"

#include <cstddef>
#include <cstdint>

void MemCopyUp(const void* source, void* target, std::size_t count);  // the areas don't overlap
void MemMove(const void* source, void* target, std::size_t count);    // they may
void MemCopyUpB(const void* source, void* target, std::size_t count); // byte by byte upwards

// Downwards, from the address of each area's last byte.
void MemCopyDown(const void* lastOfSource, void* lastOfTarget, std::size_t count);
void MemCopyDownB(const void* lastOfSource, void* lastOfTarget, std::size_t count);

int MemCmp(const void* a, const void* b, std::size_t count);
void MemSetBytes(void* target, std::uint32_t value, std::size_t count);
void MemSetWords(void* target, std::uint32_t value, std::size_t count); // 16-bit words

// A buffer of k interleaved tracks: byte j of track t lies at j * k + t.
void Composer(const void* line, void* track, std::size_t count, std::size_t k);  // line into track
void Decompose(const void* track, void* line, std::size_t count, std::size_t k); // track into line
void ComposeEight(const void* lines, std::size_t distance, void* buffer, std::size_t count); // all 8 tracks

// For loops that interleave: two bytes stored as one word make better vector code than single ones.
inline void StorePair(void* target, std::uint8_t first, std::uint8_t second) {
    StoreNumber(target, static_cast<std::uint16_t>(first | second << 8), ByteOrder::LittleEndian);
}

void Mirror(const void* source, void* target, std::size_t count); // the same area, or apart
void Invert(void* bytes, std::size_t count);

// The last bit of the byte comes first.
inline std::uint8_t MirroredBits(std::uint8_t byte) {
    unsigned b = byte;
    b = (b & 0x0F) << 4 | b >> 4;
    b = (b & 0x33) << 2 | (b >> 2 & 0x33);
    b = (b & 0x55) << 1 | (b >> 1 & 0x55);
    return static_cast<std::uint8_t>(b);
}
