#include "server/ruz/FLNTFHandle.h"

#include "production/FLDirs.h"

#include <algorithm>
#include <optional>
#include <string>

namespace {

constexpr double areaUnits = 10000.0; // in one unit of a width that callers pass or get

// Can this job get another area, and has it the room for it?
bool ReadyForArea(const FLNTFHandle* ruz) {
    FLNTF_error = ntfNone;
    if (ruz && !ruz->writable) return false;
    if (!ruz || !ruz->areaDir) {
        FLNTF_Error(ntfNoHandle);
        return false;
    }
    if (ruz->areaCount < FLNTF_maxAreas) return true;
    FLNTF_Error(ntfTooManyAreas);
    return false;
}

// Takes the copies for layers back before an area is added or changed. In a batch other jobs keep theirs, as
// its file doesn't tell what they were made of.
void TakeLayersBack(FLNTFHandle& ruz, std::optional<std::int32_t> jobId) {
    if (!ruz.expanded) return;
    bool copies = FLNTF_IsPlain(ruz);
    for (std::int32_t i = 1; i <= ruz.areaCount; ++i) {
        FLNTFArea* area = FLNTF_AreaAt(ruz, i);
        if (!area) continue;
        if (!jobId || area->jobId == jobId) area->asStored = false;
        copies |= !area->asStored && area->isCopy;
    }
    if (copies) FLNTF_ResetLayerRepeats(&ruz); // not for each new area beside jobs that keep theirs
}

void AppendArea(FLNTFHandle& ruz, Owned<FLNTFArea> area) {
    TakeLayersBack(ruz, ruz.currentJobId); // behind the copies it would be taken for one
    const FLNTFAreaParams& params = area->params;
    area->jobId = ruz.currentJobId;
    if (const FLNTFArea* last = FLNTF_AreaAt(ruz, ruz.areaCount);
        ruz.batch && last && FLNTF_OneGroup(*last, *area)) {
        area->Layers = last->Layers;
        area->passes = last->passes;
    }
    ruz.tracksToEngrave = FLNTF_Limited(std::int64_t{ruz.tracksToEngrave} + area->tracksToEngrave);
    if (params.engraveKindSet.has(FLEngraveKind::LayeredScreen) && params.LayeredScreenLayers > 1) {
        area->Layers.firstLayer = 1;
        area->Layers.layerCount = area->Layers.lastLayer = params.LayeredScreenLayers;
        ruz.params.layer.layerCount = std::max(ruz.params.layer.layerCount, params.LayeredScreenLayers);
    }
    ruz.engraveKindSet |= params.engraveKindSet;
    ruz.modified = true;
    (*ruz.areaDir)[static_cast<std::size_t>(ruz.areaCount)] = std::move(area);
    ++ruz.areaCount;
    ++ruz.unlayeredAreaCount;
}

void Widen(FLNTFHandle& ruz, const FLNTFAreaParams& params) {
    ruz.engravingWidth = std::max(ruz.engravingWidth, params.positionX + params.width);
}

// The numbers of the first and last area that match; all of them without a directory.
template <class Test> FLNTFRange AreaRange(const FLNTFHandle* ruz, Test test) {
    if (!ruz) return {1, 0};
    if (!ruz->areaDir) return {1, ruz->areaCount};
    FLNTFRange range{ruz->areaCount, 0};
    for (std::int32_t i = 1; i <= ruz->areaCount; ++i) {
        const FLNTFArea* area = FLNTF_AreaAt(*ruz, i);
        if (!area || !test(*area)) continue;
        range.first = std::min(range.first, i);
        range.last = i;
    }
    return range;
}

} // namespace

// ---- Queries -------------------------------------------------------------------------------------

std::int32_t FLNTF_QGFCount(const FLNTFHandle* ruz) {
    FLNTF_error = ntfNone;
    if (ruz) return ruz->qgfCount;
    FLNTF_Error(ntfNoHandle);
    return 0;
}

std::int32_t FLNTF_AreaCount(const FLNTFHandle* ruz) {
    FLNTF_error = ntfNone;
    if (ruz) return ruz->areaCount;
    FLNTF_Error(ntfNoHandle);
    return 0;
}

std::int32_t FLNTF_QGFRepeat(const FLNTFHandle* ruz, std::int32_t qgfNumber, bool allLayers) {
    FLNTF_error = ruz ? ntfNone : ntfNoHandle;
    if (!ruz) return 0;
    if (!ruz->areaDir) return 1;
    std::int32_t count = 0;
    for (std::int32_t i = 1; i <= ruz->areaCount; ++i) {
        const FLNTFArea* area = FLNTF_AreaAt(*ruz, i);
        count += area && area->QGFNumber == qgfNumber && (allLayers || area->IsFirstLayer);
    }
    return count;
}

void FLNTF_GetQGFFilename(const FLNTFHandle* ruz, std::int32_t qgfNumber, TextOut name) {
    FLNTF_error = ruz ? ntfNone : ntfNoHandle;
    if (!ruz) return void(name.set(""));
    std::string_view base = ruz->name;
    if (base.empty()) {
        base = ruz->params.Description;
        base.remove_prefix(base.find(':') + 1); // all of it without a host
    }
    name.set(FLDirs_GravDataFileName(base, ".qgf", qgfNumber));
}

void FLNTF_GetTmpQGFFilename(const FLNTFHandle* ruz, std::int32_t qgfNumber, TextOut name) {
    FLNTF_error = ruz ? ntfNone : ntfNoHandle;
    name.set(ruz ? FLDirs_GravDataFileName(ruz->name, "_tmp.qgf", qgfNumber) : "");
}

FLNTFAreaInfo FLNTF_GetArea(const FLNTFHandle* ruz, std::int32_t areaNumber) {
    if (!ruz) FLNTF_error = ntfNoHandle;
    const FLNTFArea* area = ruz ? FLNTF_AreaAt(*ruz, areaNumber) : nullptr;
    if (!area) return {};
    return {.qgfNumber = area->QGFNumber,
            .lutEntry = area->LutEntry,
            .layerNumber = area->layerNumber,
            .positionX = area->params.positionX,
            .positionY = area->params.positionY,
            .imageMirrorX = area->imageMirrorX};
}

void FLNTF_GetAreaParams(const FLNTFHandle* ruz, std::int32_t areaNumber, FLNTFAreaParams& params) {
    if (!ruz) FLNTF_error = ntfNoHandle;
    const FLNTFArea* area = ruz ? FLNTF_AreaAt(*ruz, areaNumber) : nullptr;
    params = area ? area->params : FLNTFAreaParams{};
}

FLNTFRange FLNTF_GetJobIdAreaRange(const FLNTFHandle* ruz, std::int32_t jobId) {
    return AreaRange(ruz, [=](const FLNTFArea& area) { return area.jobId == jobId; });
}

FLNTFRange FLNTF_GetLayerAreaRange(const FLNTFHandle* ruz, std::int32_t layer) {
    return AreaRange(ruz, [=](const FLNTFArea& area) { return area.layerNumber == layer; });
}

bool FLNTF_OneGroup(const FLNTFArea& first, const FLNTFArea& area) {
    return first.jobId == area.jobId && (!first.params.engraveKindSet.has(FLEngraveKind::LayeredScreen) ||
                                         first.params.LayeredScreenLayers == area.params.LayeredScreenLayers);
}

std::int32_t FLNTF_FindLastJobArea(const FLNTFHandle* ruz, std::int32_t areaNumber) {
    const FLNTFArea* start = ruz ? FLNTF_AreaAt(*ruz, areaNumber) : nullptr;
    if (!start) return areaNumber;
    for (std::int32_t i = areaNumber + 1; i <= ruz->areaCount; ++i) {
        const FLNTFArea* area = FLNTF_AreaAt(*ruz, i);
        if (area && !FLNTF_OneGroup(*start, *area)) return i - 1;
    }
    return ruz->areaCount;
}

double FLNTF_EngravingWidth(const FLNTFHandle* ruz) {
    return ruz ? ruz->engravingWidth / areaUnits : 0.0;
}

FLEngravingDirection FLNTF_EngravingDirection(const FLNTFHandle* ruz) {
    if (!ruz) return FLEngravingDirection::Mixed;
    const bool mirrored = ruz->params.MirrorX;
    if (FLNTF_AnyArea(*ruz, [=](const FLNTFArea& area) { return area.params.mirrorX != mirrored; }))
        return FLEngravingDirection::Mixed;
    return mirrored ? FLEngravingDirection::Mirrored : FLEngravingDirection::Straight;
}

bool FLNTF_GetLutEntry(const FLNTFHandle* ruz, std::int32_t lutNumber, FLNTFLut& lut) {
    const bool found =
        ruz && ruz->lutDir && lutNumber >= 1 && static_cast<std::size_t>(lutNumber) <= ruz->lutDir->size();
    if (found) {
        lut = (*ruz->lutDir)[static_cast<std::size_t>(lutNumber) - 1].Lut;
    } else {
        FLNTFLutEntry identity;
        FLNTF_InitLutEntry(identity);
        lut = identity.Lut;
    }
    return found;
}

// ---- Building ------------------------------------------------------------------------------------

Owned<FLNTFHandle> FLNTF_Create(std::string_view givenName, double cylinderRadius) {
    FLNTF_error = ntfNone;
    const std::string name = FLNTF_FileName(givenName);
    const BFileIO file = BFileIO_Create(name, FileAccessMode::ReadWrite);
    if (!file) return nullptr;
    auto ruz = FLNTF_CreateHandle(file, FLNTFAccess::Change, name, givenName);
    ruz->magic = FLNTF_magic;
    ruz->version = FLNTF_maxVersion;
    ruz->areaDirOffset = FLNTF_headerSize;
    ruz->areaDir = FLNTF_CreateAreaDir();
    FLNTF_SetDefaultParams(ruz->params, cylinderRadius);
    FLNTF_BuildDescription(name, ruz->params.Description);
    ruz->modified = true;
    return ruz;
}

void FLNTF_AddQGFAndTracks(FLNTFHandle* ruz, std::int32_t tracks, TextOut fileName,
                           const FLNTFAreaParams& params) {
    fileName.set("");
    if (!ReadyForArea(ruz)) return;
    auto area = FLNTF_CreateArea();
    area->QGFNumber = ++ruz->qgfCount;
    area->params = params;
    area->tracksToEngrave = tracks;
    Widen(*ruz, params);
    AppendArea(*ruz, std::move(area));
    FLNTF_GetQGFFilename(ruz, ruz->qgfCount, fileName);
}

void FLNTF_AddQGF(FLNTFHandle* ruz, TextOut fileName, const FLNTFAreaParams& params) {
    FLNTF_AddQGFAndTracks(ruz, 0, fileName, params);
}

void FLNTF_AddArea(FLNTFHandle* ruz, std::int32_t qgfNumber, const FLNTFAreaParams& params) {
    if (!ReadyForArea(ruz)) return;
    const FLNTFArea* first = nullptr;
    for (std::int32_t i = 1; i <= ruz->areaCount && !first; ++i)
        if (const FLNTFArea* area = FLNTF_AreaAt(*ruz, i); area && area->QGFNumber == qgfNumber) first = area;
    if (!first) return FLNTF_Error(ntfNoSuchQgf);
    auto area = FLNTF_CreateArea();
    area->QGFNumber = qgfNumber;
    area->params = params;
    area->params.width = first->params.width;
    area->tracksToEngrave = first->tracksToEngrave;
    Widen(*ruz, params);
    AppendArea(*ruz, std::move(area));
}

void FLNTF_ResetQGFsAndAreas(FLNTFHandle* ruz) {
    if (!ruz) return FLNTF_Error(ntfNoHandle);
    if (!ruz->writable) return;
    ruz->qgfCount = ruz->areaCount = ruz->unlayeredAreaCount = ruz->tracksToEngrave = 0;
    if (ruz->engraveKindSet.has(FLEngraveKind::LayeredScreen)) ruz->params.layer.layerCount = 0;
    ruz->areaDir = FLNTF_CreateAreaDir();
    ruz->areaDirOffset = FLNTF_headerSize;
    ruz->engraveKindSet = {};
    ruz->engravingWidth = 0;
    ruz->expanded = false;
    ruz->modified = true;
}

void FLNTF_SetCurrentJobId(FLNTFHandle* ruz, std::int32_t jobId) {
    if (!ruz) return FLNTF_Error(ntfNoHandle);
    if (ruz->writable) ruz->currentJobId = jobId;
}

void FLNTF_SetCurrentAreaWidth(FLNTFHandle* ruz, double width) {
    if (!ruz) return FLNTF_Error(ntfNoHandle);
    if (!ruz->writable) return;
    FLNTFArea* area = FLNTF_AreaAt(*ruz, ruz->areaCount);
    if (!area) return;
    // The width is that of the area in all layers. A single pass of a batch can stay, if it isn't mirrored.
    if (FLNTF_IsPlain(*ruz) || !area->IsFirstLayer || area->imageMirrorX) {
        TakeLayersBack(*ruz, area->jobId);
        area = FLNTF_AreaAt(*ruz, ruz->areaCount);
        if (!area) return;
    }
    area->params.width = width * areaUnits;
    ruz->modified = true;
}

void FLNTF_CorrectCurrentAreaWidth(FLNTFHandle* ruz, std::int32_t tracks, double width) {
    FLNTF_SetCurrentAreaWidth(ruz, width);
    FLNTFArea* area = ruz && ruz->writable ? FLNTF_AreaAt(*ruz, ruz->areaCount) : nullptr;
    if (!area) return;
    ruz->tracksToEngrave = FLNTF_Limited(std::int64_t{ruz->tracksToEngrave} + tracks - area->tracksToEngrave);
    area->tracksToEngrave = tracks;
}

// ---- Options -------------------------------------------------------------------------------------

void FLNTF_SetAreaOpts(const FLNTFHandle* ruz, FLNTFArea* area, const FLNTFAreaOptions& options) {
    if (!ruz || !area) return;
    FLNTFAreaParams& params = area->params;
    params.interruptMode = options.interruptMode;
    params.cleanExhauster = options.cleanExhauster;
    params.inverse = options.inverse;
    params.mirrorX = options.mirrorX;
    params.focusOffset = options.focusOffset;
    params.laserIntensFac = options.laserIntensFac;
    params.returnFocusOnInterrupt = false;
    area->Layers = options.Layers;
    area->passes = nullptr;
    area->asStored = false;
    if (params.engraveKindSet.has(FLEngraveKind::LayeredScreen)) {
        area->Layers.firstLayer = 1;
        area->Layers.layerCount = area->Layers.lastLayer = params.LayeredScreenLayers;
    }
}

void FLNTF_SetAllAreaOptions(FLNTFHandle* ruz, const FLNTFAreaOptions& options) {
    if (!ruz) return FLNTF_Error(ntfNoHandle);
    if (!ruz->writable) return;
    if (!ruz->areaDir) return FLNTF_Error(ntfNoHandle);
    TakeLayersBack(*ruz, std::nullopt); // of all jobs
    for (std::int32_t i = 1; i <= ruz->areaCount; ++i) FLNTF_SetAreaOpts(ruz, FLNTF_AreaAt(*ruz, i), options);
    ruz->modified = true;
}

void FLNTF_SetAreaOptions(FLNTFHandle* ruz, std::int32_t jobId, const FLNTFAreaOptions& options) {
    if (!ruz) return FLNTF_Error(ntfNoHandle);
    if (jobId < 0 || !ruz->writable) return;
    if (!ruz->areaDir) return FLNTF_Error(ntfNoHandle);
    if (FLNTF_GetJobIdAreaRange(ruz, jobId).last == 0) return;
    TakeLayersBack(*ruz, jobId);      // the last area isn't the last copy
    FLNTFAreaOptions inner = options; // what happens once for the whole job is set below
    inner.interruptMode = FLInterruptMode::Off;
    inner.cleanExhauster = false;
    FLNTFArea* first = nullptr;
    FLNTFArea* last = nullptr;
    for (std::int32_t i = 1; i <= ruz->areaCount; ++i) {
        FLNTFArea* area = FLNTF_AreaAt(*ruz, i);
        if (!area || area->jobId != jobId) continue;
        FLNTF_SetAreaOpts(ruz, area, inner);
        if (!first) first = area;
        last = area;
    }
    if (!first) return;
    if (options.interruptMode == FLInterruptMode::BeforeArea)
        first->params.interruptMode = FLInterruptMode::BeforeArea;
    if (options.interruptMode == FLInterruptMode::AfterArea)
        last->params.interruptMode = FLInterruptMode::AfterArea;
    last->params.cleanExhauster = options.cleanExhauster;
    ruz->modified = true;
}
