// RN6 files: a header of 1024 bytes, then the pixels from the top left corner on, as runs of six bytes: red,
// green, blue, alpha and a length of 16 bits. Numbers have their lowest byte first.
//
// Open and create answer null on failure; a file of another kind leaves 1 in FileIO_ioError. The others
// answer FALSE once a run was missing or empty, or bytes were lost.
#pragma once

#include "base/Owned.h"

#include <array>
#include <cstdint>
#include <string_view>

struct S6RN;
void Free(S6RN* rn6) noexcept;

using S6RNPixel = std::array<std::uint8_t, 4>;

Owned<S6RN> S6RN_RN6createFile(std::string_view name, std::int32_t width, std::int32_t height);
bool S6RN_RN6writePixel(S6RN& rn6, S6RNPixel pixel);                     // ends the run with each line
bool S6RN_RN6writePixels(S6RN& rn6, S6RNPixel pixel, std::size_t count); // knows of no lines

Owned<S6RN> S6RN_RN6openFile(std::string_view name, std::int32_t& width, std::int32_t& height);
bool S6RN_RN6readPixel(S6RN& rn6, S6RNPixel& pixel);
bool S6RN_RN6Skip(S6RN& rn6, std::size_t count);
bool S6RN_RN6write(S6RN& source, S6RN& destination, std::size_t count); // copies the next pixels

bool S6RN_RN6finishRun(Owned<S6RN>& rn6); // closes a file of either kind
