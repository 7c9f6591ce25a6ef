// The raster areas of a cylinder: rectangles of its page, each rastered in one pass, with one resolution and
// one number of layers. Inside an area every sub-area has its own screen.
#pragma once

#include "layout/geometry/SGeo2D.h"
#include "production/defaults/FLScreen.h"
#include "production/layouts/FLAddInfValues.h"
#include "production/layouts/FLCursor.h"
#include "production/layouts/FLGraSep.h"
#include "production/layouts/SOutline2.h"

#include <list>
#include <optional>
#include <vector>

struct FLCylInf;
struct LDpages;

// Of the part of the page from which an area or a sub-area was made.
struct FLAreaOrigin {
    FLTurn rotation = 0;
    SOutline2Parameter outline;
    std::uint32_t partIndex = 0; // a whole separation counts as one part
};

struct FLSubArea : FLAreaOrigin {
    SGeo2DRect rect;
    FLScreen screen;
    std::optional<FLGraSep> separation; // none: a plain part
};
using FLSubAreaList = std::list<FLSubArea>; // the newest first

struct FLRasterArea {
    SGeo2DRect rect;
    FLScreenResolution imageResolution{1000, 1000};
    FLScreenResolution outputResolution{1000, 1000};
    std::int32_t layerCount = 0;
    double scaleX = -1, scaleY = -1; // -1: those of its separations differ
    bool screening = false;          // one of its screens rasters
    FLSubAreaList subAreas;
    void* addon = nullptr; // belongs to whoever has set it
};
bool FLAddInf_WhiteStaysWhite(const FLRasterArea& area);
FLEngraveKindSet FLAddInf_AreaEngraveKindSet(const FLRasterArea& area);

struct FLRAreaEntry : FLRasterArea {
    FLAreaOrigin origin;
    bool plain = false;     // made from a part outside the separations
    bool adaptable = false; // may still take the resolutions of another area
};

struct FLRArea {
    std::vector<FLRAreaEntry> areas; // by x, then by y
    SGeo2DRect page;
    bool optimized = false;
    bool intersecting = false;  // two areas overlapped, as they were made
    FLCursor<std::size_t> next; // behind the current area
};

// One area for each separation and each other part that lies on the page, and has a resolution there.
FLRArea FLRArea_Create(const LDpages& page, const FLCylInf& info);
double FLRArea_MaxAreaExpand(const FLScreen& screen, const FLCylInf& info);

// Plain parts join the nearest separation; separations above one another share a pass. Only once, for 2 to
// 1024 areas, and unless the settings switch it off.
void FLRArea_Optimize(FLRArea& set);

// These optimise first.
bool FLRArea_GetFirstArea(FLRArea& set, FLRasterArea& area);
bool FLRArea_GetNextArea(FLRArea& set, FLRasterArea& area);
void FLRArea_SetCurrAreaAddon(FLRArea& set, void* addon);
FLSubAreaList FLRArea_GetSubAreaList(FLRArea& set, const FLGraSep& separation);

// These take the areas as they are; FALSE when they don't agree.
bool FLRArea_GetSingleArea(const FLRArea& set, FLRasterArea& area);         // the whole page
bool FLRArea_GetResolution(const FLRArea& set, FLScreenResolution& output); // also FALSE without any
