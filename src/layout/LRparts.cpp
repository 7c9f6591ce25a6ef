#include "layout/LRparts.h"

#include "layout/LDparts.h"
#include "layout/geometry/LayRects.h"
#include "layout/geometry/LayTrans.h"
#include "layout/geometry/SFlatCur.h"

#include <optional>
#include <unordered_map>

namespace {

struct Entry {
    STrans2DMatrix matrix; // from the part's geometry to the device
    LayIntRect pathClip;   // curves outside it are straight
    SPath2DIPath path;
    LayIntRect spanClip; // its rows have spans
    std::optional<ScanSpanList> spans;
};

constinit STrans2DMatrix viewMatrix{};
constinit LayIntRect viewClip{0, 0, 10000, 10000};
constinit Lasting<std::unordered_map<const LDparts*, Entry>> pool;

bool CoversView(const LayIntRect& clip) {
    LayIntRect common = viewClip;
    LayRects_ClipRect(common, clip);
    return common == viewClip;
}

Entry& EntryOf(const LDparts& part) {
    const STrans2DMatrix matrix = STrans2D_MatMult(part.geometry, viewMatrix);
    const auto [place, isNew] = pool->try_emplace(&part);
    Entry& entry = place->second;
    if (!isNew && LayTrans_CompareMats(entry.matrix, matrix) == LayTransDifference::None &&
        CoversView(entry.pathClip))
        return entry;
    const double x = viewClip.x, y = viewClip.y;
    SFlatCur_SetClipRegion({x, y, x + viewClip.width, y + viewClip.height});
    const SPath2D flat = SFlatCur_FlattenPath(SPath2D_TransformPath(matrix, part.outline), 1);
    return entry = {matrix, viewClip, SPath2D_PathToIPath(flat), {}, {}};
}

} // namespace

void LRparts_SetView(const STrans2DMatrix& pageToDevice, const LayIntRect& clip) {
    viewMatrix = pageToDevice;
    viewClip = clip;
}

void LRparts_GetView(STrans2DMatrix& pageToDevice, LayIntRect& clip) {
    pageToDevice = viewMatrix;
    clip = viewClip;
}

const SPath2DIPath& LRparts_GetDevicePath(const LDparts& part) {
    return EntryOf(part).path;
}

const ScanSpanList& LRparts_GetSpanList(const LDparts& part) {
    Entry& entry = EntryOf(part);
    if (entry.spans && CoversView(entry.spanClip)) return *entry.spans;
    entry.spanClip = {entry.pathClip.x, viewClip.y, entry.pathClip.width, viewClip.height};
    ScanSpanList& spans = entry.spans.emplace();
    if (const auto converter = ScanConv_Create(ScanConvMode::Plain, ScanConvOrder::TopDown, entry.path)) {
        ScanConv_Clip(converter, viewClip.x, viewClip.y, viewClip.x + viewClip.width,
                      viewClip.y + viewClip.height);
        ScanConv_CreateSpanList(converter, spans);
    }
    return spans;
}

void LRparts_Discard(const LDparts* part) {
    pool->erase(part);
}
