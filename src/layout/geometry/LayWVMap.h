// The map from a window of the page onto a viewport of pixels. The window must not be empty.
#pragma once

#include "containers/numbers/STrans2D.h"
#include "layout/geometry/SGeo2D.h"

#include <cstdint>

struct LayIntPoint {
    std::int32_t x = 0, y = 0;
    bool operator==(const LayIntPoint&) const = default;
};

struct LayIntRect { // the pixels x to x + width - 1
    std::int32_t x = 0, y = 0, width = 0, height = 0;
    bool operator==(const LayIntRect&) const = default;
};

struct LayWVMap {
    SGeo2DBox window{0, 0, 999999.9, 999999.9};
    SGeo2DBox viewport{0, 0, 500, 400};
};

void LayWVMap_SetWindow(LayWVMap& map, const SGeo2DRect& window);
void LayWVMap_SetViewport(LayWVMap& map, const LayIntRect& viewport);
SGeo2DRect LayWVMap_GetWindow(const LayWVMap& map);
LayIntRect LayWVMap_GetViewport(const LayWVMap& map);

LayIntPoint LayWVMap_WindowToView(const LayWVMap& map, SGeo2DPoint point);
SGeo2DPoint LayWVMap_ViewToWindow(const LayWVMap& map, LayIntPoint point);
LayIntPoint LayWVMap_WindowDeltaToView(const LayWVMap& map, SGeo2DPoint delta);
SGeo2DPoint LayWVMap_ViewDeltaToWindow(const LayWVMap& map, LayIntPoint delta);
STrans2DMatrix LayWVMap_MappingToWVTrans(const LayWVMap& map);
