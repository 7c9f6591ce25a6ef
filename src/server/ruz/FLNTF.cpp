#include "server/ruz/FLNTFHandle.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "containers/streams/InputStream.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <utility>

std::uint8_t FLNTF_error = ntfNone;
bool FLNTF_binaryLayers = false;

namespace {

constexpr std::string_view ruzSuffix = ".ruz";

template <class Passes> std::int32_t SumOfTracks(const FLNTFHandle& ruz, Passes passes) {
    std::int64_t tracks = 0;
    for (std::int32_t i = 1; i <= ruz.areaCount; ++i)
        if (const FLNTFArea* area = FLNTF_AreaAt(ruz, i))
            tracks = FLNTF_Limited(tracks + std::int64_t{area->tracksToEngrave} * passes(*area));
    return FLNTF_Limited(tracks);
}

// Where a job's bytes lie in memory.
struct Bytes {
    const std::byte* next;
    std::size_t left;
};

bool ReadBytes(void* context, BytesOut buffer) {
    Bytes& bytes = *static_cast<Bytes*>(context);
    if (buffer.size() > bytes.left) return false;
    std::memcpy(buffer.data(), bytes.next, buffer.size());
    bytes.next += buffer.size();
    bytes.left -= buffer.size();
    return true;
}

} // namespace

void FLNTF_Body() {
    static constinit bool done = false;
    if (std::exchange(done, true)) return;
    DirAcces_Body();
    FLEngrPrm_Body();
    FLNTF_binaryLayers = DirAcces_CheckFlag("REZIZ_BINARY_LAYERS");
}

void FLNTF_Error(FLNTFError code) {
    FLNTF_error = code;
    Messages_Error("FLNTF", 200u + code);
}

// ---- Records -------------------------------------------------------------------------------------

void Free(FLNTFArea* area) noexcept {
    FreeRecord(area);
}

void FLNTF_SetDefaultAreaParams(FLNTFAreaParams& params) {
    params = {};
}

void FLNTF_InitAreaOptions(FLNTFAreaOptions& options) {
    options = FLNTFAreaOptions();
}

void FLNTF_InitRange(FLNTFRange& range) {
    range = {};
}

void FLNTF_InitLutParams(FLNTFLutParams& params) {
    params = {};
}

void FLNTF_InitLutEntry(FLNTFLutEntry& entry) {
    entry.params = {};
    for (std::size_t i = 0; i < entry.Lut.size(); ++i) entry.Lut[i] = static_cast<std::int32_t>(i);
}

Owned<FLNTFArea> FLNTF_CreateArea() {
    return MakeOwned<FLNTFArea>();
}

Owned<FLNTFArea> FLNTF_CopyArea(const FLNTFArea* area) {
    return area ? MakeOwned<FLNTFArea>(*area) : nullptr;
}

void FLNTF_DestroyArea(Owned<FLNTFArea>& area) {
    area = nullptr;
}

std::unique_ptr<FLNTFAreaDir> FLNTF_CreateAreaDir() {
    return std::make_unique<FLNTFAreaDir>(FLNTF_maxAreas);
}

// ---- Opening and ending --------------------------------------------------------------------------

void Free(FLNTFHandle* ruz) noexcept {
    if (ruz->file) BFileIO_Close(ruz->file);
    FreeRecord(ruz);
}

Owned<FLNTFHandle> FLNTF_CreateHandle(BFileIO file, FLNTFAccess access, std::string_view name,
                                      std::string_view givenName) {
    auto ruz = MakeOwned<FLNTFHandle>();
    ruz->file = file;
    ruz->name = UpToNul(name);
    ruz->writable = access == FLNTFAccess::Change;
    const std::string_view suffix = SFilMisc_SuffixOf(givenName);
    ruz->batch = suffix == FLTypes_batchSuffix || suffix == ".abj";
    return ruz;
}

std::int32_t FLNTF_Limited(std::int64_t count) {
    using Limits = std::numeric_limits<std::int32_t>;
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(count, Limits::min(), Limits::max()));
}

std::string FLNTF_FileName(std::string_view givenName) {
    std::string name(UpToNul(givenName));
    SFilMisc_StripAnySuffix(name);
    SFilMisc_RequireExtension(name, ruzSuffix);
    return name;
}

Owned<FLNTFHandle> FLNTF_Open(std::string_view givenName, FLNTFAccess access) {
    FLNTF_error = ntfNone;
    const std::string name = FLNTF_FileName(givenName);
    const BFileIO file =
        BFileIO_Open(name, access == FLNTFAccess::Change ? FileAccessMode::ReadWrite : FileAccessMode::Read);
    if (!file) return nullptr;
    auto ruz = FLNTF_CreateHandle(file, access, name, givenName);
    auto stream = InputStream_CreateFromFile(file, StreamFile::StaysOpen);
    if (!FLNTF_ReadHeader(ruz, stream)) return nullptr;
    return ruz;
}

Owned<FLNTFHandle> FLNTF_OpenFromStream(InputStream* stream) {
    FLNTF_error = ntfNone;
    auto ruz = FLNTF_CreateHandle({}, FLNTFAccess::Read, "", "");
    if (!FLNTF_ReadHeader(ruz, stream)) return nullptr;
    return ruz;
}

Owned<FLNTFHandle> FLNTF_OpenFromBytes(BytesIn ruz) {
    Bytes bytes{ruz.data(), ruz.size()};
    auto stream = InputStream_CreateGeneric(ReadBytes, InputStream_NoopSkip, InputStream_AlwaysAvailable,
                                            InputStream_NoopClose, &bytes);
    return FLNTF_OpenFromStream(stream);
}

void FLNTF_Destroy(Owned<FLNTFHandle>& ruz, bool removeFile) {
    FLNTF_error = ntfNone;
    const std::string name = ruz && removeFile ? ruz->name : "";
    ruz = nullptr;
    if (!name.empty()) DirAcces_RemoveFile(name);
}

// ---- Kinds of jobs -------------------------------------------------------------------------------

bool FLNTF_IsPlain(const FLNTFHandle& ruz) {
    return !ruz.batch && !ruz.engraveKindSet.has(FLEngraveKind::LayeredScreen);
}

FLNTFArea* FLNTF_AreaAt(const FLNTFHandle& ruz, std::int32_t areaNumber) {
    if (!ruz.areaDir || areaNumber < 1 || areaNumber > ruz.areaCount) return nullptr;
    return (*ruz.areaDir)[static_cast<std::size_t>(areaNumber) - 1];
}

bool FLNTF_HasLayers(const FLNTFHandle* ruz) {
    if (!ruz) return false;
    if (FLNTF_IsPlain(*ruz)) return ruz->params.layer.layerCount > 0;
    return FLNTF_AnyArea(*ruz, [](const FLNTFArea& area) { return area.Layers.layerCount > 0; });
}

bool FLNTF_HasRotationSpeedDelta(const FLNTFHandle* ruz) {
    return ruz && FLNTF_AnyArea(*ruz, [](const FLNTFArea& area) {
               return std::abs(area.params.rotationSpeedDelta) > 1e-7;
           });
}

bool FLNTF_UseLutDir(const FLNTFHandle* ruz) {
    return ruz && (ruz->engraveKindSet.has(FLEngraveKind::Kind3D) ||
                   ruz->engraveKindSet.has(FLEngraveKind::LayeredScreen));
}

bool FLNTF_UseAreaDir(const FLNTFHandle* ruz) {
    return ruz && (ruz->batch || ruz->params.layer.layerCount > 1 || FLNTF_UseLutDir(ruz) ||
                   FLNTF_HasRotationSpeedDelta(ruz) || ruz->areaCount != ruz->qgfCount ||
                   FLNTF_AnyArea(*ruz, [](const FLNTFArea& area) { return area.asStored; }));
}

bool FLNTF_HasAreaDirectory(const FLNTFHandle* ruz) {
    return ruz && (ruz->writable ? FLNTF_UseAreaDir(ruz) : ruz->areaDir != nullptr);
}

bool FLNTF_HasLutDirectory(const FLNTFHandle* ruz) {
    return ruz && (ruz->writable ? FLNTF_UseLutDir(ruz) : ruz->lutDir != nullptr);
}

std::int32_t FLNTF_AreaDirVersion(const FLNTFHandle* ruz) {
    if (!ruz || !ruz->areaDir) return 1;
    const FLNTFParams& job = ruz->params;
    std::int32_t version = 1;
    if (job.ShiftedTrackRepeatMode != 0 || (job.layer.layerCount > 1 && job.MultiChannel > 1)) {
        version = 5;
    } else if (ruz->batch || job.layer.layerCount > 1 || FLNTF_UseLutDir(ruz)) {
        version = 4;
    }
    const auto changes = [](double factor) { return std::abs(factor - 1.0) > 1e-7; };
    for (std::int32_t i = 1; i <= ruz->areaCount; ++i) {
        const FLNTFArea* area = FLNTF_AreaAt(*ruz, i);
        if (!area) continue;
        const FLNTFAreaParams& params = area->params;
        std::int32_t least = 1;
        if (params.brushMode != FLBrushMode::Off || area->imageMirrorX || params.returnFocusOnInterrupt ||
            std::abs(params.rotationSpeedDelta) > 1e-7) {
            least = 5;
        } else if (params.inverse == job.NotInverse || params.mirrorX != job.MirrorX || area->LutEntry >= 1) {
            least = 4;
        } else if (params.interruptMode != FLInterruptMode::Off || params.focusOffset != 0 ||
                   changes(params.laserIntensFac) || params.cleanExhauster) {
            least = 3;
        } else if (params.beamDistance != 0 || changes(params.beamIntensFacb0) ||
                   changes(params.beamIntensFaca1)) {
            least = 2;
        }
        version = std::max(version, least);
    }
    return version;
}

std::int32_t FLNTF_Version(const FLNTFHandle* ruz) {
    if (!ruz) return 0;
    if (!ruz->writable) return ruz->version;
    if (ruz->params.OffsetY < 0) return 6;
    const std::int32_t version = FLNTF_UseAreaDir(ruz) ? FLNTF_AreaDirVersion(ruz) : 1;
    return std::abs(ruz->params.ScaleX - 1.0) > 1e-7 ? std::max(version, 4) : version;
}

// ---- Tracks --------------------------------------------------------------------------------------

std::int32_t FLNTF_CalcLayeredTracksToEngrave(const FLNTFHandle* ruz) {
    if (!ruz) return 0;
    if (!FLNTF_HasLayers(ruz)) return ruz->tracksToEngrave;
    if (FLNTF_IsPlain(*ruz))
        return FLNTF_Limited(std::int64_t{FLTypes_EffectiveLayerCount(ruz->params.layer)} *
                             ruz->tracksToEngrave);
    return SumOfTracks(*ruz, [=](const FLNTFArea& area) {
        if (area.asStored) return 1; // each copy for itself
        if (!area.IsFirstLayer) return 0;
        if (area.passes) return static_cast<std::int32_t>(area.passes->size());
        return area.Layers.layerCount > 0 ? FLTypes_EffectiveLayerCount(area.Layers) : 1;
    });
}

std::int32_t FLNTF_CalcUnlayeredTracksToEngrave(const FLNTFHandle* ruz) {
    if (!ruz) return 0;
    if (!FLNTF_HasLayers(ruz)) return ruz->tracksToEngrave;
    if (FLNTF_IsPlain(*ruz))
        return ruz->tracksToEngrave / std::max(FLTypes_EffectiveLayerCount(ruz->params.layer), 1);
    return SumOfTracks(*ruz, [](const FLNTFArea& area) { return area.IsFirstLayer; });
}

std::int32_t FLNTF_TracksToEngrave(const FLNTFHandle* ruz, std::int32_t layers) {
    if (!ruz) return 0;
    if (layers < 0) return FLNTF_CalcLayeredTracksToEngrave(ruz);
    return FLNTF_Limited(std::int64_t{std::max(layers, 1)} * ruz->tracksToEngrave);
}

void FLNTF_SetTracksToEngrave(FLNTFHandle* ruz, std::int32_t tracks) {
    if (!ruz || !ruz->writable) return;
    ruz->tracksToEngrave = tracks;
    ruz->modified = true;
}
