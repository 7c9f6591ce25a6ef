#include "layout/geometry/LayIPMap.h"

#include "layout/geometry/LayTrans.h"

namespace {

const LayIPMap& Valid(LayIPMap& map) {
    if (!map.valid) LayIPMap_Initialize(map);
    return map;
}

SGeo2DRect Transform(const STrans2DMatrix& matrix, const SGeo2DRect& rect) {
    const SGeo2DPoint origin = LayTrans_Point(matrix, {rect.x, rect.y});
    const SGeo2DPoint size = LayTrans_Vector(matrix, {rect.width, rect.height});
    return {origin.x, origin.y, size.x, size.y};
}

} // namespace

void LayIPMap_SetIRect(LayIPMap& map, const SGeo2DRect& image) {
    map.image = image;
    map.valid = false;
}

void LayIPMap_SetPRect(LayIPMap& map, const SGeo2DRect& page) {
    map.page = page;
    map.valid = false;
}

void LayIPMap_Initialize(LayIPMap& map) {
    map.imageToPage = STrans2D_identityMat;
    STrans2D_Translate2D(map.imageToPage, -map.image.x, -map.image.y);
    LayTrans_Scale(map.imageToPage, map.page.width / map.image.width, map.page.height / map.image.height);
    STrans2D_Translate2D(map.imageToPage, map.page.x, map.page.y);
    map.pageToImage = STrans2D_MatInvert2D(map.imageToPage);
    map.valid = true;
}

SGeo2DPoint LayIPMap_ItoP(LayIPMap& map, SGeo2DPoint point) {
    return LayTrans_Point(Valid(map).imageToPage, point);
}

SGeo2DPoint LayIPMap_PtoI(LayIPMap& map, SGeo2DPoint point) {
    return LayTrans_Point(Valid(map).pageToImage, point);
}

SGeo2DRect LayIPMap_IRtoPR(LayIPMap& map, const SGeo2DRect& rect) {
    return Transform(Valid(map).imageToPage, rect);
}

SGeo2DRect LayIPMap_PRtoIR(LayIPMap& map, const SGeo2DRect& rect) {
    return Transform(Valid(map).pageToImage, rect);
}
