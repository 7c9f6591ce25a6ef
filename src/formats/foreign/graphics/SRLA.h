// Wavefront RLA files of 8-bit RGB, pixel by pixel from the top left corner on.
//
// A header of 740 bytes, the offsets of the lines from the bottom, and for each line and channel a record:
// its size, then codes. A code below 128 repeats the next byte, once more than it says; any other is followed
// by 256 less so many single bytes. Numbers have their highest byte first.
//
// Open and create answer null on failure; a refused header leaves 1 in FileIO_ioError. The others answer
// FALSE for a damaged line, behind the last pixel, and once bytes were lost.
#pragma once

#include "base/Owned.h"

#include <array>
#include <cstdint>
#include <string_view>

struct SRLA;
void Free(SRLA* rla) noexcept;

inline constexpr std::int32_t SRLA_longestSide = 32767;

using SRLAPixel = std::array<std::uint8_t, 3>;

// The name is that for the header: the one that the file at the path will have.
Owned<SRLA> SRLA_RLAcreateFile(std::string_view path, std::string_view name, std::int32_t width,
                               std::int32_t height);
bool SRLA_RLAwritePixel(SRLA& rla, SRLAPixel pixel);
bool SRLA_RLAwritePixels(SRLA& rla, SRLAPixel pixel, std::size_t count);

// The active window, which must have two pixels each way. Further channels are passed over.
Owned<SRLA> SRLA_RLAopenFile(std::string_view name, std::int32_t& width, std::int32_t& height);
bool SRLA_RLAreadPixel(SRLA& rla, SRLAPixel& pixel);
void SRLA_RLASkip(SRLA& rla, std::size_t pixels);

bool SRLA_RLAfinishRun(Owned<SRLA>& rla); // closes a file of either kind; FALSE also for missing lines
