// The table of black as it is measured has steps; this one has none, and finer values.
#pragma once

#include <array>
#include <cstdint>

using SKeySmooRaw = std::array<std::uint8_t, 256>;
using SKeySmooTable = std::array<std::int32_t, 256>; // 0 to 32767

void SKeySmoo_SmoothLUT(const SKeySmooRaw& raw, SKeySmooTable& smoothed);
