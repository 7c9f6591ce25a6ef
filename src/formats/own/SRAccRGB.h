// Any pixels of an RGB raster file (SRGBIO.h). One row is kept whole, and a small window of each that was
// before. Row 0 is the bottom row.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"

#include <array>
#include <cstdint>
#include <string_view>

struct SRAccRGB;
void Free(SRAccRGB* rgb) noexcept;

inline constexpr std::int32_t SRAccRGB_longestSide = 16384;

// By its name, or along RGB. Reads the whole file, with a dot on the error stream for every 16 rows. Null,
// with FileIO_ioError set, on failure; the sizes are set as soon as they are known.
Owned<SRAccRGB> SRAccRGB_RGBopenFile(std::string_view name, std::int32_t& width, std::int32_t& height);
void SRAccRGB_RGBcloseFile(Owned<SRAccRGB>& rgb);

// Red, green and blue of each pixel. FALSE outside the image, and when the row can't be read.
bool SRAccRGB_RGBgetScan(SRAccRGB& rgb, std::int32_t x, std::int32_t row, std::int32_t count, BytesOut bytes);
bool SRAccRGB_RGBreadPixel(SRAccRGB& rgb, std::int32_t x, std::int32_t row,
                           std::array<std::uint8_t, 3>& pixel);
