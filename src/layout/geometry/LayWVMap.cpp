#include "layout/geometry/LayWVMap.h"

#include "base/numbers/SMath.h"
#include "layout/geometry/LayTrans.h"

namespace {

SGeo2DPoint ScaleOf(const LayWVMap& map) {
    const SGeo2DRect window = SGeo2D_BoxToRect(map.window), viewport = SGeo2D_BoxToRect(map.viewport);
    return {viewport.width / window.width, viewport.height / window.height};
}

SGeo2DPoint OffsetOf(const LayWVMap& map) {
    const SGeo2DPoint scale = ScaleOf(map);
    return {map.viewport.x0 - scale.x * map.window.x0, map.viewport.y0 - scale.y * map.window.y0};
}

} // namespace

void LayWVMap_SetWindow(LayWVMap& map, const SGeo2DRect& window) {
    map.window = SGeo2D_RectToBox(window);
}

void LayWVMap_SetViewport(LayWVMap& map, const LayIntRect& viewport) {
    const double x = viewport.x, y = viewport.y;
    map.viewport = {x, y, x + viewport.width, y + viewport.height};
}

SGeo2DRect LayWVMap_GetWindow(const LayWVMap& map) {
    return SGeo2D_BoxToRect(map.window);
}

LayIntRect LayWVMap_GetViewport(const LayWVMap& map) {
    const std::int32_t x = SMath_DRou(map.viewport.x0), y = SMath_DRou(map.viewport.y0);
    return {x, y, SMath_DRou(map.viewport.x1) - x, SMath_DRou(map.viewport.y1) - y};
}

LayIntPoint LayWVMap_WindowToView(const LayWVMap& map, SGeo2DPoint point) {
    const SGeo2DPoint scale = ScaleOf(map), offset = OffsetOf(map);
    return {SMath_DRou(point.x * scale.x + offset.x), SMath_DRou(point.y * scale.y + offset.y)};
}

SGeo2DPoint LayWVMap_ViewToWindow(const LayWVMap& map, LayIntPoint point) {
    const SGeo2DPoint scale = ScaleOf(map), offset = OffsetOf(map);
    return {(point.x - offset.x) / scale.x, (point.y - offset.y) / scale.y};
}

LayIntPoint LayWVMap_WindowDeltaToView(const LayWVMap& map, SGeo2DPoint delta) {
    const SGeo2DPoint scale = ScaleOf(map);
    return {SMath_DRou(delta.x * scale.x), SMath_DRou(delta.y * scale.y)};
}

SGeo2DPoint LayWVMap_ViewDeltaToWindow(const LayWVMap& map, LayIntPoint delta) {
    const SGeo2DPoint scale = ScaleOf(map);
    return {delta.x / scale.x, delta.y / scale.y};
}

STrans2DMatrix LayWVMap_MappingToWVTrans(const LayWVMap& map) {
    const SGeo2DPoint scale = ScaleOf(map);
    STrans2DMatrix matrix = STrans2D_identityMat;
    STrans2D_Translate2D(matrix, -map.window.x0, -map.window.y0);
    LayTrans_Scale(matrix, scale.x, scale.y);
    STrans2D_Translate2D(matrix, map.viewport.x0, map.viewport.y0);
    return matrix;
}
