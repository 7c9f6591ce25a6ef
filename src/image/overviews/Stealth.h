// Hides a path in the lowest bits of pixels, and finds it there again.
//
// The path is cut into packets: "QF", 0, the packet's number, the count of its characters, up to 7 of them,
// and a CRC, low byte first. One with fewer than 7 is the last. Lines carry two bits in each byte, lowest
// first.
#pragma once

#include "base/Owned.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

inline constexpr std::size_t ste_longestPath = 1008;

// ---- Marking lines: the path again and again, without a gap ---------------------------------------------

struct ste_Encoder;
void Free(ste_Encoder* encoder) noexcept;

// Null when the path doesn't fit, or a line has no room for a packet. Sets the depth to 2.
Owned<ste_Encoder> ste_Create(std::string_view path, std::size_t width, std::size_t height);
void ste_EncodeScanline(ste_Encoder& encoder, std::uint8_t* line);
void ste_Destroy(Owned<ste_Encoder>& encoder);

// ---- Finding it, one search at a time -------------------------------------------------------------------

// The pixels may be inverted, and three or four channels interleaved. A call takes at most one packet, and
// leaves the bytes that it hasn't looked at; append more, and call again. After 10000 bytes without any
// packet the search is given up, and all bytes are dropped.
void ste_InitDecodePath();
std::optional<std::string> ste_DecodePath(std::vector<std::uint8_t>& pixels);

// ---- Any bytes, at a depth of choice. Each takes 8 / depth pixels, which lie `stride` apart -------------

void ste_SetBitDepth(int depth); // 1, 2 (as at first), 4 or 8; another ends the program

// Both answer the place behind the last pixel.
std::uint8_t* ste_EncodeData(std::span<const std::uint8_t> data, std::uint8_t* pixels, std::size_t stride);
std::uint8_t* ste_EncodePath(std::string_view path, std::uint8_t* pixels); // once, with a stride of 4
void ste_DecodeData(std::span<std::uint8_t> data, const std::uint8_t* pixels, std::size_t stride,
                    bool complemented);
std::vector<std::uint8_t> ste_GetComplement(std::span<const std::uint8_t> data);

std::uint16_t ste_GenerateCRC(std::span<const std::uint8_t> data); // CRC-16/ARC
bool ste_CheckCRC(std::span<const std::uint8_t> data, std::uint16_t crc);
