// Rectangles of pixels, and the pixels of an image that a crop or a view leaves.
#pragma once

#include "layout/geometry/LayWVMap.h"
#include "layout/geometry/SGeo2D.h"

#include <cstdint>

bool LayRects_IntersectRanges(std::int32_t a, std::int32_t aLength, std::int32_t b, std::int32_t bLength,
                              std::int32_t& start, std::int32_t& length);
bool LayRects_IntersectRects(const LayIntRect& a, const LayIntRect& b, LayIntRect& c);
void LayRects_ClipRect(LayIntRect& rect, const LayIntRect& clip); // one outside ends with a size of 0 or less
bool LayRects_PointInRect(LayIntPoint point, const LayIntRect& rect);

// Each corner is rounded on its own, so that neighbours neither part nor overlap.
LayIntRect LayRects_RectWorldToView(const LayWVMap& map, const SGeo2DRect& world);
SGeo2DRect LayRects_RectViewToWorld(const LayWVMap& map, const LayIntRect& view);

// An image's normalised coordinates give its longer side the length 1. A square for sizes that aren't known.
SGeo2DPoint LayRects_NormalisedSize(double width, double height);

// The crop is in normalised coordinates; one of negative size crops nothing. FALSE when nothing is left.
bool LayRects_ImageCropping(std::int32_t width, std::int32_t height, LayIntRect& pixels,
                            const SGeo2DRect& crop);

// The cropped image fills the placement on the page; the view shows the page's window. Which of its pixels
// are seen inside the clip, and where in the view?
bool LayRects_ImageClipping(std::int32_t width, std::int32_t height, const LayIntRect& view,
                            LayIntRect& imageRect, LayIntRect& viewRect, const SGeo2DRect& placement,
                            const SGeo2DRect& crop, const SGeo2DRect& window, const SGeo2DRect& clip);
