// Questions about the matrices of a layout, all within 1e-6. The third column is never looked at.
#pragma once

#include "containers/numbers/STrans2D.h"
#include "layout/geometry/SGeo2D.h"

#include <cstdint>

enum class LayTransDifference : std::uint8_t { None = 0, Translation = 1, Linear = 2 };

bool LayTrans_IsIdentityMat(const STrans2DMatrix& matrix);
LayTransDifference LayTrans_CompareMats(const STrans2DMatrix& a, const STrans2DMatrix& b);
double LayTrans_Xangle(const STrans2DMatrix& matrix); // where the x axis points, 0 to below 360 degrees
bool LayTrans_AxisPar(const STrans2DMatrix& matrix);  // axes stay axes
bool LayTrans_ContainsScaling(const STrans2DMatrix& matrix);

// STrans2D on the points of this folder.
SGeo2DPoint LayTrans_Point(const STrans2DMatrix& matrix, SGeo2DPoint point);
SGeo2DPoint LayTrans_Vector(const STrans2DMatrix& matrix, SGeo2DPoint vector);
double LayTrans_Length(const STrans2DMatrix& matrix, SGeo2DPoint vector); // of its image
void LayTrans_Scale(STrans2DMatrix& matrix, double x, double y);
