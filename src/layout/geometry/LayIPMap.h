// The map between a rectangle of an image, in its normalised coordinates, and its place on the page.
// Neither may be empty.
#pragma once

#include "containers/numbers/STrans2D.h"
#include "layout/geometry/SGeo2D.h"

constexpr SGeo2DRect LayIPMap_UnitRect() {
    return {0, 0, 1, 1};
}

struct LayIPMap {
    SGeo2DRect image = LayIPMap_UnitRect();
    SGeo2DRect page = LayIPMap_UnitRect();
    bool valid = false; // the matrices are those of the rectangles
    STrans2DMatrix imageToPage = STrans2D_identityMat;
    STrans2DMatrix pageToImage = STrans2D_identityMat;
};

void LayIPMap_SetIRect(LayIPMap& map, const SGeo2DRect& image);
void LayIPMap_SetPRect(LayIPMap& map, const SGeo2DRect& page);
void LayIPMap_Initialize(LayIPMap& map); // the mappings do that when they need it

SGeo2DPoint LayIPMap_ItoP(LayIPMap& map, SGeo2DPoint point);
SGeo2DPoint LayIPMap_PtoI(LayIPMap& map, SGeo2DPoint point);
SGeo2DRect LayIPMap_IRtoPR(LayIPMap& map, const SGeo2DRect& rect);
SGeo2DRect LayIPMap_PRtoIR(LayIPMap& map, const SGeo2DRect& rect);
