// Turns the curves of a path into straight edges.
#pragma once

#include "layout/geometry/SGeo2D.h"
#include "layout/geometry/SPath2D.h"

#include <cstdint>

// For the next flattening only: pieces of curves outside it become their chords. An empty one is ignored.
void SFlatCur_SetClipRegion(const SGeo2DBox& region);

// Curves that lack points are dropped. Whatever the tolerance, a segment gives at most 65536 edges.
SPath2D SFlatCur_FlattenPath(const SPath2D& path, double tolerance);

// Appends all but the first point of a segment: start, two control points and end.
void SFlatCur_SubdivideBezier(bool clip, SPath2D& target, const SGeo2DQuad& segment, double tolerance);
void SFlatCur_AppendToFlatPth(SPath2DPoint point, SPath2D& path);

SGeo2DPoint SFlatCur_V2Mid(SGeo2DPoint a, SGeo2DPoint b);
SGeo2DBox SFlatCur_FindBBox(const SGeo2DQuad& segment);

enum class SFlatCurOverlap : std::uint8_t { Inside = 0, Disjoint = 1, Partial = 2 }; // touching is partial
SFlatCurOverlap SFlatCur_BoxOverlap(const SGeo2DBox& region, const SGeo2DBox& box);
