// Colours into indices, and indices into pairs of (index, length) bytes. SRunRLD is the way back.
#pragma once

#include "base/Owned.h"
#include "image/SImage.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

struct SScan;

struct SRunRLC;
void Free(SRunRLC* collector) noexcept;

// Index 0 is 254 in every channel; the others are given as the colours are met. Those that come too late for
// index 255 get 0.
Owned<SRunRLC> SRunRLC_CreateLUT(std::size_t channels);
void SRunRLC_Destroy(Owned<SRunRLC>& collector);
void SRunRLC_GetIndex(const SScan& scan, SRunRLC* collector, std::span<std::uint8_t> indices); // per entry
bool SRunRLC_Overflow(const SRunRLC* collector);
void SRunRLC_GetLUT(const SRunRLC* collector, SImageLUT& lut, std::size_t& colours, std::size_t& channels,
                    bool& overflow);

// Codes one line and answers the number of its bytes. Without run lengths the indices are pixels. A frame is
// two zeros at each end.
std::size_t SRunRLC_Compress(std::span<const std::uint8_t> indices, const std::uint8_t* runLengths,
                             bool framed, std::vector<std::uint8_t>& code);
