#include "layout/geometry/LayRects.h"

#include "layout/geometry/LayIPMap.h"

#include <algorithm>
#include <limits>

namespace {

std::int64_t End(std::int32_t start, std::int32_t length) {
    return std::int64_t{start} + length;
}

std::int32_t Narrow(std::int64_t value) {
    using Limits = std::numeric_limits<std::int32_t>;
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(value, Limits::min(), Limits::max()));
}

void ClipRange(std::int32_t& start, std::int32_t& length, std::int32_t clipStart, std::int32_t clipLength) {
    const std::int64_t end = std::min(End(start, length), End(clipStart, clipLength));
    start = std::max(start, clipStart);
    length = Narrow(end - start);
}

bool Crops(const SGeo2DRect& crop) {
    return crop.width >= 0 && crop.height >= 0;
}

SGeo2DRect FrameOf(std::int32_t width, std::int32_t height) {
    const SGeo2DPoint size = LayRects_NormalisedSize(width, height);
    return {0, 0, size.x, size.y};
}

LayIntRect InView(const SGeo2DRect& rect, const SGeo2DRect& window, const LayIntRect& viewport) {
    LayWVMap map;
    LayWVMap_SetWindow(map, window);
    LayWVMap_SetViewport(map, viewport);
    return LayRects_RectWorldToView(map, rect);
}

} // namespace

bool LayRects_IntersectRanges(std::int32_t a, std::int32_t aLength, std::int32_t b, std::int32_t bLength,
                              std::int32_t& start, std::int32_t& length) {
    ClipRange(a, aLength, b, bLength);
    start = a;
    length = std::max(aLength, 0);
    return length > 0;
}

bool LayRects_IntersectRects(const LayIntRect& a, const LayIntRect& b, LayIntRect& c) {
    return LayRects_IntersectRanges(a.x, a.width, b.x, b.width, c.x, c.width) &&
           LayRects_IntersectRanges(a.y, a.height, b.y, b.height, c.y, c.height);
}

void LayRects_ClipRect(LayIntRect& rect, const LayIntRect& clip) {
    ClipRange(rect.x, rect.width, clip.x, clip.width);
    ClipRange(rect.y, rect.height, clip.y, clip.height);
}

bool LayRects_PointInRect(LayIntPoint point, const LayIntRect& rect) {
    return rect.x <= point.x && point.x < End(rect.x, rect.width) && rect.y <= point.y &&
           point.y < End(rect.y, rect.height);
}

LayIntRect LayRects_RectWorldToView(const LayWVMap& map, const SGeo2DRect& world) {
    const LayIntPoint from = LayWVMap_WindowToView(map, {world.x, world.y});
    const LayIntPoint to = LayWVMap_WindowToView(map, {world.x + world.width, world.y + world.height});
    return {from.x, from.y, Narrow(std::int64_t{to.x} - from.x), Narrow(std::int64_t{to.y} - from.y)};
}

SGeo2DRect LayRects_RectViewToWorld(const LayWVMap& map, const LayIntRect& view) {
    const SGeo2DPoint from = LayWVMap_ViewToWindow(map, {view.x, view.y});
    const SGeo2DPoint to =
        LayWVMap_ViewToWindow(map, {Narrow(End(view.x, view.width)), Narrow(End(view.y, view.height))});
    return SGeo2D_BoxToRect({from.x, from.y, to.x, to.y});
}

SGeo2DPoint LayRects_NormalisedSize(double width, double height) {
    if (!(width > 0 && height > 0)) return {1, 1};
    return width > height ? SGeo2DPoint{1, height / width} : SGeo2DPoint{width / height, 1};
}

bool LayRects_ImageCropping(std::int32_t width, std::int32_t height, LayIntRect& pixels,
                            const SGeo2DRect& crop) {
    if (width == 0 || height == 0) return false;
    const LayIntRect whole{0, 0, width, height};
    const SGeo2DRect frame = FrameOf(width, height);
    SGeo2DRect left;
    if (Crops(crop) && !SGeo2D_Intersect(frame, crop, left)) return false;
    pixels = Crops(crop) ? InView(left, frame, whole) : whole;
    return true;
}

bool LayRects_ImageClipping(std::int32_t width, std::int32_t height, const LayIntRect& view,
                            LayIntRect& imageRect, LayIntRect& viewRect, const SGeo2DRect& placement,
                            const SGeo2DRect& crop, const SGeo2DRect& window, const SGeo2DRect& clip) {
    SGeo2DRect visible;
    if (width == 0 || height == 0 || !SGeo2D_Intersect(window, clip, visible) ||
        !SGeo2D_Intersect(placement, visible, visible))
        return false;
    const SGeo2DRect frame = FrameOf(width, height);
    SGeo2DRect source = frame;
    if (Crops(crop) && !SGeo2D_Intersect(frame, crop, source)) return false;
    LayIPMap map{Crops(crop) ? crop : frame, placement};
    if (!SGeo2D_Intersect(LayIPMap_IRtoPR(map, source), visible, visible)) return false;
    imageRect = InView(LayIPMap_PRtoIR(map, visible), frame, {0, 0, width, height});
    viewRect = InView(visible, window, view);
    return true;
}
