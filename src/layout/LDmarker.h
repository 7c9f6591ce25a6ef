// Crop marks: small images, found by their number along the variable ICONS. A missing one is no error.
#pragma once

#include "layout/geometry/SGeo2D.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

struct LDmarkerSlot {
    std::uint32_t number = 0;  // 0: free
    std::uint32_t padding = 0; // tables are compared as bytes when they are written
    double x = 0, y = 0;       // cm
    bool operator==(const LDmarkerSlot&) const = default;
};
using LDmarkerTable = std::array<LDmarkerSlot, 16>;

bool LDmarker_GetFreeSlot(const LDmarkerTable& table, std::size_t& slot); // 16 when there is none
bool LDmarker_Get4FreeSlots(const LDmarkerTable& table, std::array<std::size_t, 4>& slots);
void LDmarker_Insert(LDmarkerTable& table, std::size_t slot, std::uint32_t number, SGeo2DPoint at);

enum class LDmarkerFile : std::uint8_t { None = 0, Pixmap = 3, Qif = 4 };
LDmarkerFile LDmarker_GetFileName(std::uint32_t number, std::string& path); // "crop1.pxm" if none is found

// Zeros when the image can't be opened. The resolution is in pixels per cm.
bool LDmarker_GetResolution(std::uint32_t number, std::int32_t& width, std::int32_t& height);
SGeo2DBox LDmarker_GetRectOnPage(std::uint32_t number, SGeo2DPoint centre, double resolution);
