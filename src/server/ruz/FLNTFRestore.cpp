#include "server/ruz/FLNTFHandle.h"

#include <algorithm>
#include <span>
#include <utility>

// The way of a job with layers: a save puts copies that engrave the layers in place of the areas. When the
// job is opened for changes, what the file doesn't tell of them is found again here, and every area counts as
// stored. A change takes that mark from the areas that it concerns; the next save takes only their copies
// back, makes them anew and leaves the others alone.
namespace {

// Under the name of its ".ruz" a batch looks like any other job, but its areas have layers of their own.
bool HasOwnLayers(const FLNTFHandle& ruz) {
    if (ruz.areaCount == ruz.unlayeredAreaCount) return false;
    bool later = false; // the first layers of other jobs all stand in front
    return FLNTF_AnyArea(ruz, [&](const FLNTFArea& area) {
        later |= !area.IsFirstLayer;
        const std::int32_t layers = area.Layers.layerCount;
        return (later && area.IsFirstLayer) || (layers > 0 && layers != ruz.params.layer.layerCount);
    });
}

// Files before version 5 have no room for the numbers of layers, which more beams or a second head need.
void NumberLayers(FLNTFHandle& ruz) {
    const FLLayerParams& layers = ruz.params.layer;
    const std::int64_t passes = FLTypes_EffectiveLayerCount(layers);
    // The areas of a batch can be in others than those of its header.
    if (ruz.areaCount != ruz.unlayeredAreaCount * passes) return;
    std::int32_t first = 1; // area of the layer
    for (std::int64_t layer = layers.firstLayer; layer <= layers.lastLayer && first <= ruz.areaCount;
         ++layer) {
        for (std::int32_t i = first; i < first + ruz.unlayeredAreaCount; ++i)
            if (FLNTFArea* area = FLNTF_AreaAt(ruz, i); area && area->Layers.layerCount > 0)
                area->layerNumber = static_cast<std::int32_t>(layer);
        const bool extraPass = layers.extraPassInterval > 0 && layer % layers.extraPassInterval == 0;
        first += (extraPass ? 2 : 1) * ruz.unlayeredAreaCount;
    }
}

// The number of a screen's layers is stored only if there are several. A single one is known by its table,
// and the extra pass behind it by having none.
void RestoreScreens(FLNTFHandle& ruz) {
    std::int32_t extraAreas = 0; // still to come
    for (std::int32_t i = 1; i <= ruz.areaCount; ++i) {
        FLNTFArea* area = FLNTF_AreaAt(ruz, i);
        if (!area || !area->params.engraveKindSet.has(FLEngraveKind::LayeredScreen)) continue;
        const bool hasTable = area->LutEntry > 0;
        if (area->Layers.layerCount > 0 || (!hasTable && extraAreas == 0)) continue;
        area->params.LayeredScreenLayers = 1;
        area->IsFirstLayer = hasTable;
        if (!hasTable) {
            --extraAreas;
        } else if (ruz.params.layer.extraPassInterval == 1) {
            ++extraAreas;
        }
    }
}

// What an area's table was made of is stored with the table only. The job's gradation is taken to be that of
// the first area that can have one. Where any area has none, the job has none: the area would get it.
// Whoever only engraves the job does without all that, but a save would make a table without its grey levels
// anew, and solid.
bool RestoreTableParams(FLNTFHandle& ruz) {
    auto& common = ruz.params.LaserGradation;
    bool graded = false;
    const auto tables = static_cast<std::int32_t>(ruz.lutDir->size());
    for (std::int32_t i = 1; i <= ruz.areaCount; ++i) {
        FLNTFArea* area = FLNTF_AreaAt(ruz, i);
        if (!area || area->LutEntry < 1 || area->LutEntry > tables) continue;
        const FLNTFLutEntry& table = (*ruz.lutDir)[static_cast<std::size_t>(area->LutEntry) - 1];
        if (area->params.engraveKindSet.has(FLEngraveKind::LayeredScreen)) {
            area->layerNumber = static_cast<std::int32_t>(std::ranges::count(table.Lut, 255));
            continue;
        }
        area->IntensityRange = table.params.IntensityRange;
        if (area->IntensityRange == FLNTFRange{0, 0} && table.Lut.front() != table.Lut.back() &&
            area->params.engraveKindSet.has(FLEngraveKind::Kind3D))
            return false;
        area->params.Gradation = table.params.Gradation;
        if (!graded || area->params.Gradation.empty()) common = area->params.Gradation;
        graded = true;
    }
    for (std::int32_t i = 1; i <= ruz.areaCount; ++i)
        if (FLNTFArea* area = FLNTF_AreaAt(ruz, i); area && area->params.Gradation == common)
            area->params.Gradation = {};
    return true;
}

// Areas that were added behind the options of their job can be stored without layers, and none of their
// copies as a later one. Those beside them tell the number of passes. Not beside layered screens, which can
// do without layers themselves.
void RestoreCopies(FLNTFHandle& ruz) {
    for (std::int32_t first = 1, last = 0; first <= ruz.areaCount; first = last + 1) {
        last = FLNTF_FindLastJobArea(&ruz, first);
        std::vector<FLNTFArea*> copies;
        std::size_t layered = 0, firstLayered = 0;
        for (std::int32_t i = first; i <= last; ++i) {
            FLNTFArea* area = FLNTF_AreaAt(ruz, i);
            const bool hasLayers = area && area->Layers.layerCount > 0;
            if (!area || (copies.empty() && !hasLayers)) continue; // those in front are engraved once
            copies.push_back(area);
            layered += hasLayers;
            firstLayered += hasLayers && area->IsFirstLayer;
        }
        if (firstLayered == 0 || copies.size() * firstLayered % layered != 0) continue;
        const std::size_t size = copies.size() * firstLayered / layered; // of a pass
        for (std::size_t i = 0; i < copies.size(); ++i) {
            if (copies[i]->Layers.layerCount > 0) continue;
            copies[i]->Layers = copies[0]->Layers;
            copies[i]->IsFirstLayer = i < size;
        }
    }
}

// Only 3D copies tell the grey levels of their pass. A 3D area that is added to others gets those of the
// layer.
FLNTFRange RangeOf(std::span<FLNTFArea* const> copies, std::int32_t layer) {
    for (const FLNTFArea* copy : copies)
        if (copy->params.engraveKindSet.has(FLEngraveKind::Kind3D)) return copy->IntensityRange;
    const std::int32_t layers = copies[0]->Layers.layerCount;
    const double step = 255.0 / layers;
    layer = std::min(layer, layers);
    return {static_cast<std::int32_t>((layer - 1) * step + 0.5),
            static_cast<std::int32_t>(layer * step + 0.5)};
}

// The file of a batch doesn't tell which layers a job has, but how each pass engraves it.
void RestorePasses(FLNTFHandle& ruz) {
    for (std::int32_t first = 1, last = 0; first <= ruz.areaCount; first = last + 1) {
        last = FLNTF_FindLastJobArea(&ruz, first);
        std::vector<FLNTFArea*> copies;
        std::size_t size = 0; // of a pass
        for (std::int32_t i = first; i <= last; ++i) {
            FLNTFArea* area = FLNTF_AreaAt(ruz, i);
            if (!area || !area->isCopy) continue;
            copies.push_back(area);
            size += area->IsFirstLayer;
        }
        if (size == 0 || copies.size() % size != 0) continue;
        auto passes = std::make_shared<std::vector<FLNTFPass>>();
        std::int32_t layer = 0;
        for (std::size_t i = 0; i < copies.size(); i += size) {
            const std::span pass(&copies[i], size);
            const FLNTFArea& copy = *pass.front();
            if (copy.layerNumber > 0) {
                layer = copy.layerNumber;
            } else if (copies[0]->layerNumber == 0) { // else it is an extra pass
                ++layer;
            }
            passes->push_back({.range = RangeOf(pass, layer),
                               .layerNumber = copy.layerNumber,
                               .mirror = copy.imageMirrorX,
                               .focusOffset = copy.params.focusOffset,
                               .brushMode = copy.params.brushMode,
                               .cleanExhauster = copy.params.cleanExhauster,
                               .interruptMode = pass.back()->params.interruptMode,
                               .returnFocusOnInterrupt = pass.back()->params.returnFocusOnInterrupt});
        }
        // Layers interrupt behind an area only. A single pass can also end in the area's own interrupt, which
        // never returns the focus.
        for (FLNTFPass& pass : *passes) {
            const bool unclear = passes->size() == 1 && !pass.returnFocusOnInterrupt;
            if (pass.interruptMode == FLInterruptMode::BeforeArea ||
                (unclear && pass.interruptMode == FLInterruptMode::AfterArea))
                pass.interruptMode.reset();
        }
        for (FLNTFArea* copy : copies) copy->passes = passes;
    }
}

} // namespace

bool FLNTF_Restore(FLNTFHandle& ruz) {
    if (!ruz.areaDir && ruz.areaCount == 0) ruz.areaDir = FLNTF_CreateAreaDir(); // it can still be filled
    FLNTFParams& params = ruz.params;
    if (ruz.version < 4) // only the header tells of layers
        for (std::int32_t i = 1; i <= ruz.areaCount; ++i)
            if (FLNTFArea* area = FLNTF_AreaAt(ruz, i)) area->Layers.layerCount = params.layer.layerCount;

    const bool screens = ruz.engraveKindSet.has(FLEngraveKind::LayeredScreen);
    const bool ownLayers = !screens && HasOwnLayers(ruz);
    ruz.batch = ruz.batch || ownLayers;
    if (ruz.batch && !screens) RestoreCopies(ruz);

    // With layers the header's brush mode is that of the extra passes. Only now have the areas told of
    // theirs; and the server takes a batch for a job with the layers of its header.
    const bool layers = FLNTF_HasLayers(&ruz);
    if ((layers || (!screens && params.layer.layerCount > 0)) && params.brush.brushMode != FLBrushMode::Off)
        params.layer.extraPassBrushMode = std::exchange(params.brush.brushMode, FLBrushMode::Off);

    if (ruz.version < 5 && !screens && !ownLayers) NumberLayers(ruz);
    if (screens && !ruz.batch) RestoreScreens(ruz);
    if (ruz.lutDir && !RestoreTableParams(ruz)) return false;

    // Where tables are missing, nobody has put the job in order yet: its layers may be missing, too.
    const bool inOrder = ruz.lutDir || !FLNTF_UseLutDir(&ruz);
    for (std::int32_t i = 1; i <= ruz.areaCount; ++i) {
        FLNTFArea* area = FLNTF_AreaAt(ruz, i);
        if (!area) continue;
        if (ruz.version < 5) area->params.brushMode = params.brush.brushMode; // the file has only that one
        area->isCopy = layers && (area->Layers.layerCount > 0 || area->params.LayeredScreenLayers > 0);
        area->asStored = inOrder;
        ruz.expanded |= area->isCopy;
    }
    if (ruz.batch) RestorePasses(ruz);
    return true;
}
