// The outlines of parts in the pixels of a view, and the spans that fill them; kept until they are outdated.
//
// A changed geometry or view is noticed, a changed outline isn't. What is handed out lasts until the part is
// asked for again or discarded.
#pragma once

#include "containers/numbers/STrans2D.h"
#include "layout/geometry/LayWVMap.h"
#include "layout/geometry/ScanConv.h"

struct LDparts;

void LRparts_SetView(const STrans2DMatrix& pageToDevice, const LayIntRect& clip);
void LRparts_GetView(STrans2DMatrix& pageToDevice, LayIntRect& clip);

const SPath2DIPath& LRparts_GetDevicePath(const LDparts& part); // true to its curves inside the clip
const ScanSpanList& LRparts_GetSpanList(const LDparts& part);   // from the top; at least the clip's rows
void LRparts_Discard(const LDparts* part);
