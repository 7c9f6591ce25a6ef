// RGB raster files, line by line.
//
// Height and width (16 bits, highest byte first), then runs of four bytes from the top left corner on: red,
// green, blue and the number of pixels less one. A run may go on in the next line.
#pragma once

#include "base/Owned.h"
#include "image/SScan.h"

#include <cstdint>
#include <string_view>

struct SRGBIO;
void Free(SRGBIO* rgb) noexcept;

inline constexpr std::int64_t SRGBIO_headerSize = 4, SRGBIO_runSize = 4;

enum class SRGBIODirection : bool { Forward = false, Reverse = true }; // Reverse: the last line first

// Null, with FileIO_ioError set, on failure. Files are written forwards only.
Owned<SRGBIO> SRGBIO_Open(std::string_view name, SRGBIODirection direction, std::int32_t& width,
                          std::int32_t& height);
Owned<SRGBIO> SRGBIO_Create(std::string_view name, SRGBIODirection direction, std::int32_t width,
                            std::int32_t height);

// FALSE when the file ends too soon, or bytes were lost. Scans may have runs.
bool SRGBIO_Read(SRGBIO& rgb, const ChannelSet& selected, SScan& scan);
bool SRGBIO_Skip(SRGBIO& rgb);
bool SRGBIO_Write(SRGBIO& rgb, const SScan& scan);
bool SRGBIO_Close(Owned<SRGBIO>& rgb);
