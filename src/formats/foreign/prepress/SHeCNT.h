// Contour data of Hell scanners: for each pixel of a picture that lies on an edge of linework, the linework's
// colour and how much of the pixel it covers.
//
// A text in NOCONTOUR switches all of it off. Nothing is raised; records outside the image are dropped.
#pragma once

#include "base/Owned.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

struct SScan;

// Where the channels lie among the four bytes of a colour.
inline constexpr std::array<std::size_t, 4> SHeCNT_byteOfChannel = {2, 1, 0, 3};

bool SHeCNT_NoContour();

struct SHeCNT;
void Free(SHeCNT* contours) noexcept;

// Of so many records; with a negative count, up to the first that isn't used. Null without a file or a count.
Owned<SHeCNT> SHeCNT_Create(std::int32_t lines, std::int32_t count, std::string_view fileName);
void SHeCNT_Destroy(Owned<SHeCNT>& contours);

// The scan shows so many pixels of the line, from x0 on.
void SHeCNT_PatchScan(const SHeCNT* contours, std::int32_t x0, std::int32_t line, std::int32_t count,
                      SScan& scan);

// Changes an image in place. With `exchange` and without `perPixel`, the records' lines are its columns.
// FALSE when not all was done.
bool SHeCNT_ProcessContourData(std::string_view imageName, std::string_view contourName, std::int32_t count,
                               bool exchange, bool perPixel);
