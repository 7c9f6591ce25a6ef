#include "server/ruz/FLNTFHandle.h"

#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

namespace {

bool Fail(TextOut message, std::uint32_t code, std::int32_t number = 0) {
    std::string text;
    Messages_GetMsg("FLNTF", code, text);
    message.set(SPrintf_Format(text, number));
    return false;
}

std::vector<FLNTFPass> PassesOf(const FLLayerParams& layers, bool slices) {
    std::vector<FLNTFPass> passes;
    const double step = 255.0 / layers.layerCount;
    double low = slices && layers.reverseLayers ? 255.0 - step : 0.0;
    double high = slices && !layers.reverseLayers ? step : 255.0;
    bool mirror = false;
    for (std::int32_t layer = 1; layer <= layers.layerCount; ++layer) {
        if (layer >= layers.firstLayer && layer <= layers.lastLayer) {
            FLNTFPass pass;
            pass.range = {static_cast<std::int32_t>(low + 0.5), static_cast<std::int32_t>(high + 0.5)};
            pass.layerNumber = layer;
            pass.mirror = mirror;
            pass.focusOffset -= (layer - 1) * layers.focusAdjust;
            if (layer <= FLTypes_maxLayers) pass.brushMode = layers.layers[layer - 1].brushMode;
            pass.cleanExhauster = layers.cleanExhauster;
            if (layers.interruptAfter < 1) {
                pass.interruptMode = FLInterruptMode::Off;
            } else if (layer % layers.interruptAfter == 0) {
                pass.interruptMode = FLInterruptMode::AfterArea;
                pass.returnFocusOnInterrupt = layers.returnFocusOnInterrupt;
            }
            passes.push_back(pass);
            if (layers.extraPassInterval > 0 && layer % layers.extraPassInterval == 0) {
                pass.layerNumber = 0;
                pass.mirror = mirror ^= layers.alternateDirection;
                pass.focusOffset += layers.extraPassFocusOffset;
                pass.brushMode = layers.extraPassBrushMode;
                pass.interruptMode.reset();
                passes.push_back(pass);
            }
        }
        mirror ^= layers.alternateDirection;
        if (slices) {
            low += layers.reverseLayers ? -step : step;
            high += layers.reverseLayers ? -step : step;
        }
    }
    return passes;
}

// The areas of a job in layers: the copies that engrave them layer by layer.
class Expansion {
public:
    explicit Expansion(FLNTFHandle& ruz) : ruz_(ruz), areas_(FLNTF_CreateAreaDir()) {}

    // Null when there is no room for it.
    FLNTFArea* copy(const FLNTFArea& area) {
        if (count_ == FLNTF_maxAreas) {
            full_ = true;
            return nullptr;
        }
        tracks_ += area.tracksToEngrave;
        return ((*areas_)[static_cast<std::size_t>(count_++)] = FLNTF_CopyArea(&area));
    }

    void copyPasses(std::int32_t firstArea, std::int32_t lastArea, const std::vector<FLNTFPass>& passes) {
        for (const FLNTFPass& pass : passes) {
            FLNTFArea* last = nullptr;
            for (std::int32_t i = firstArea; i <= lastArea; ++i) {
                const FLNTFArea* area = FLNTF_AreaAt(ruz_, pass.mirror ? firstArea + lastArea - i : i);
                if (!area) continue;
                last = copy(*area);
                if (!last) return;
                last->IntensityRange = pass.range;
                last->imageMirrorX = pass.mirror;
                last->isCopy = true;
                last->asStored = false;
                last->params.mirrorX = pass.mirror != ruz_.params.MirrorX;
                last->IsFirstLayer = &pass == &passes.front();
                last->params.returnFocusOnInterrupt = false;
                last->params.cleanExhauster = pass.cleanExhauster;
                last->layerNumber = pass.layerNumber;
                last->params.focusOffset = pass.focusOffset;
                last->params.brushMode = pass.brushMode;
            }
            if (!last || !pass.interruptMode) continue;
            last->params.interruptMode = *pass.interruptMode;
            last->params.returnFocusOnInterrupt = pass.returnFocusOnInterrupt;
        }
    }

    void copyLayers(std::int32_t firstArea, std::int32_t lastArea, const FLLayerParams& layers) {
        if (layers.layerCount > FLNTF_maxAreas) {
            full_ = true;
        } else {
            copyPasses(firstArea, lastArea, PassesOf(layers, ruz_.engraveKindSet.has(FLEngraveKind::Kind3D)));
        }
    }

    bool finish(TextOut message) {
        if (full_) {
            FLNTF_Error(ntfTooManyAreas);
            return Fail(message, 200 + ntfTooManyAreas);
        }
        std::int32_t defined = ruz_.unlayeredAreaCount;
        for (std::int32_t i = 1; i <= ruz_.areaCount; ++i) defined -= FLNTF_AreaAt(ruz_, i) == nullptr;
        if (count_ == 0 && defined > 0) return Fail(message, 104);
        ruz_.areaDir = std::move(areas_);
        ruz_.areaCount = count_;
        ruz_.expanded = true;
        ruz_.unlayeredAreaCount = defined; // empty slots are gone
        return true;
    }
    std::int64_t tracks() const { return tracks_; }

private:
    FLNTFHandle& ruz_;
    std::unique_ptr<FLNTFAreaDir> areas_;
    std::int32_t count_ = 0;
    std::int64_t tracks_ = 0;
    bool full_ = false;
};

// A range that isn't given means all layers, as for whoever reads the job.
void CompleteRange(FLLayerParams& layers) {
    if (layers.firstLayer < 1) layers.firstLayer = 1;
    if (layers.lastLayer < 1) layers.lastLayer = layers.layerCount;
}

bool RebuildAreas(FLNTFHandle& ruz, TextOut message) {
    auto areas = FLNTF_CreateAreaDir();
    for (std::int32_t i = 1; i <= ruz.areaCount; ++i) {
        Owned<FLNTFArea>& area = (*areas)[static_cast<std::size_t>(i) - 1];
        area = FLNTF_RebuildArea(&ruz, i);
        if (!area) return Fail(message, 103, i);
    }
    ruz.areaDir = std::move(areas);
    return true;
}

// The last copy of a pass gets the layer's interrupt in place of the area's own. That one is still found in
// the later passes, up to the area `last`, of a group whose first pass has so many areas from `first` on.
// Where a stored batch has none that could tell, the area has none of its own.
void RestoreInterrupt(FLNTFHandle& ruz, std::int32_t first, std::int32_t size, std::int32_t last) {
    FLNTFArea* area = FLNTF_AreaAt(ruz, first + size - 1);
    if (size < 1 || !area) return;
    if (area->isCopy && area->passes && area->passes->front().interruptMode)
        area->params.interruptMode = FLInterruptMode::Off;
    for (std::int32_t pass = first + size; pass + size - 1 <= last; pass += size) {
        const FLNTFArea* end = FLNTF_AreaAt(ruz, pass + size - 1);
        const bool turned = end && size > 1 && end->imageMirrorX != area->imageMirrorX;
        const FLNTFArea* copy = turned ? FLNTF_AreaAt(ruz, pass) : end;
        if (!copy) return;
        const bool extra = copy->layerNumber == 0 && area->layerNumber > 0; // older files have no numbers
        const bool untouched = turned || extra;
        if (untouched || copy->params.interruptMode != FLInterruptMode::AfterArea)
            area->params.interruptMode = copy->params.interruptMode;
        if (untouched) return;
    }
}

void RestoreInterrupts(FLNTFHandle& ruz) {
    if (FLNTF_IsPlain(ruz)) return RestoreInterrupt(ruz, 1, ruz.unlayeredAreaCount, ruz.areaCount);
    for (std::int32_t first = 1, last = 0; first <= ruz.areaCount; first = last + 1) {
        last = FLNTF_FindLastJobArea(&ruz, first);
        std::int32_t size = 0;
        for (std::int32_t i = first; i <= last; ++i)
            if (const FLNTFArea* area = FLNTF_AreaAt(ruz, i)) size += area->IsFirstLayer && !area->asStored;
        RestoreInterrupt(ruz, first, size, last);
    }
}

} // namespace

bool FLNTF_SetLayerRepeats(FLNTFHandle* ruz, TextOut message) {
    message.set("");
    if (!ruz) return Fail(message, 101);
    if (!ruz->writable) return true;
    CompleteRange(ruz->params.layer);
    Expansion expansion(*ruz);
    if (FLNTF_IsPlain(*ruz)) {
        if (!ruz->areaDir && !RebuildAreas(*ruz, message)) return false;
        for (std::int32_t i = 1; i <= ruz->areaCount; ++i)
            if (FLNTFArea* area = FLNTF_AreaAt(*ruz, i)) area->Layers = ruz->params.layer;
        expansion.copyLayers(1, ruz->areaCount, ruz->params.layer);
        return expansion.finish(message);
    }
    for (std::int32_t i = 1; i <= ruz->areaCount; ++i) {
        const FLNTFArea* area = FLNTF_AreaAt(*ruz, i);
        if (!area) continue;
        FLLayerParams layers = area->Layers;
        if (!ruz->batch) {
            layers = ruz->params.layer;
            layers.firstLayer = 1;
            layers.layerCount = layers.lastLayer = area->params.LayeredScreenLayers;
        }
        if (layers.layerCount < 1 || area->asStored) {
            expansion.copy(*area);
            continue;
        }
        CompleteRange(layers);
        const std::int32_t last = FLNTF_FindLastJobArea(ruz, i);
        if (area->passes) {
            expansion.copyPasses(i, last, *area->passes);
        } else {
            expansion.copyLayers(i, last, layers);
        }
        i = last;
    }
    if (!expansion.finish(message)) return false;
    ruz->tracksToEngrave = FLNTF_Limited(expansion.tracks());
    return true;
}

void FLNTF_ResetLayerRepeats(FLNTFHandle* ruz) {
    if (!ruz || !ruz->writable) return;
    ruz->expanded = false;
    if (!ruz->areaDir) {
        ruz->areaCount = ruz->unlayeredAreaCount;
        return;
    }
    RestoreInterrupts(*ruz);
    // The areas of a plain job stand in front; in files of old versions all copies count as first ones.
    const bool plain = FLNTF_IsPlain(*ruz);
    const auto stays = [=](const FLNTFArea& area) { return area.asStored && !plain; };
    const std::int32_t last = plain ? ruz->unlayeredAreaCount : ruz->areaCount;
    auto areas = FLNTF_CreateAreaDir();
    std::size_t count = 0, group = 0;
    const auto restoreOrder = [&] { // a mirrored pass goes from the last area to the first
        const auto begin = areas->begin() + static_cast<std::ptrdiff_t>(group);
        if (group < count && (*begin)->imageMirrorX && !stays(**begin))
            std::reverse(begin, areas->begin() + static_cast<std::ptrdiff_t>(count));
        group = count;
    };
    for (std::int32_t i = 0; i < last; ++i) {
        Owned<FLNTFArea>& area = (*ruz->areaDir)[static_cast<std::size_t>(i)];
        if (!area || !(plain || area->IsFirstLayer || area->asStored)) continue;
        if (!plain && group < count && !FLNTF_OneGroup(*(*areas)[group], *area)) restoreOrder();
        (*areas)[count++] = std::move(area);
    }
    restoreOrder();
    ruz->unlayeredAreaCount = 0;
    for (std::size_t i = 0; i < count; ++i) {
        FLNTFArea& area = *(*areas)[i];
        ruz->unlayeredAreaCount += plain || area.IsFirstLayer;
        if (stays(area)) {
            ruz->expanded |= area.isCopy;
            continue;
        }
        area.asStored = false;
        if (!std::exchange(area.isCopy, false)) continue;
        FLNTF_InitRange(area.IntensityRange);
        area.layerNumber = 0;
        area.params.mirrorX = ruz->params.MirrorX;
        area.imageMirrorX = false;
    }
    ruz->areaDir = std::move(areas);
    ruz->areaCount = static_cast<std::int32_t>(count);
}
