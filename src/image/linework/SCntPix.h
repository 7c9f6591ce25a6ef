// Contour pixels: the n x n colour indices of linework within one contone pixel, as 8 x 8 sub-pixels.
//
// For each one: Reset, SetIndexPixel for every sub-pixel, GetC2Pixel, and GetCNPixel when that says no.
#pragma once

#include "base/Owned.h"
#include "image/linework/ShrScan.h"

#include <cstddef>
#include <cstdint>
#include <span>

void SCntPix_Body();

inline constexpr std::size_t SCntPix_mostSubPixels = 32; // along each side

struct SCntPix;
void Free(SCntPix* builder) noexcept;

// Null for a size outside 1 to 32. Seeds the program's random numbers from the clock.
Owned<SCntPix> SCntPix_Create(std::size_t size, std::size_t channels, std::size_t colourCount);
void SCntPix_Destroy(Owned<SCntPix>& builder);
std::size_t SCntPix_SizeOf(const SCntPix& builder);

void SCntPix_Reset(SCntPix* builder, std::span<const std::uint8_t> background);
void SCntPix_SetIndexPixel(SCntPix* builder, std::size_t x, std::size_t y, std::size_t index); // if in range
bool SCntPix_GetC2Pixel(SCntPix* builder, ShrScanBitmapPixel& pixel); // FALSE: more than two colours
void SCntPix_GetCNPixel(SCntPix* builder, ShrScanComplexPixel& pixel);

void SCntPix_SetBit(std::uint64_t& mask, std::size_t x, std::size_t y);
// At most 127 channels; white becomes opaque.
void SCntPix_ColorAssign(std::size_t channels, std::span<const std::uint8_t> source, SHypColPixel& target);

// Bitmap or complex pixel k of a scan at a position of the fine grid: over the pixel's own colour ...
void SCntPix_GetC2color(const ShrScan& scan, std::size_t k, std::size_t x, std::size_t y,
                        SHypColPixel& colour);
void SCntPix_GetCNcolor(const ShrScan& scan, std::size_t k, std::size_t x, std::size_t y,
                        SHypColPixel& colour);
// ... or with 255 where it is transparent.
void SCntPix_SpecialGetC2color(const ShrScan& scan, std::size_t k, std::size_t x, std::size_t y,
                               SHypColPixel& colour);
void SCntPix_SpecialGetCNcolor(const ShrScan& scan, std::size_t k, std::size_t x, std::size_t y,
                               SHypColPixel& colour);
