#include "server/ruz/FLNTFHandle.h"

#include "base/files/DirAcces.h"
#include "base/texts/SPrintf.h"
#include "production/defaults/FLDefault.h"

#include <algorithm>
#include <cmath>
#include <string>

namespace {

constexpr double twoPi = 6.28318530717959;
constexpr double standardSpeed = 600.0; // revolutions per minute

bool IsZero(double value) {
    return std::abs(value) <= 1e-7;
}

double RotationSpeed(const FLEngraveParams& engrave, double cylinderRadius) {
    if (!IsZero(engrave.SurfaceSpeed) && cylinderRadius > 1e-7)
        return engrave.SurfaceSpeed * 60 / (cylinderRadius * twoPi);
    return IsZero(engrave.RotationSpeed) ? standardSpeed : engrave.RotationSpeed;
}

} // namespace

void FLNTF_GetParams(const FLNTFHandle* ruz, FLNTFParams& params) {
    if (ruz) {
        params = ruz->params;
    } else {
        FLNTF_SetDefaultParams(params, 0.0);
    }
}

void FLNTF_SetParams(FLNTFHandle* ruz, const FLNTFParams& params) {
    if (!ruz) return FLNTF_Error(ntfNoHandle);
    if (!ruz->writable) return;
    const FLNTFParams& old = ruz->params;
    // Copies for layers don't depend on inversion and brush.
    const bool sameForAreas =
        FLTypes_EqualLayerParams(params.layer, old.layer) && params.MirrorX == old.MirrorX &&
        (ruz->expanded ||
         (params.NotInverse == old.NotInverse && params.brush.brushMode == old.brush.brushMode));
    if (!sameForAreas && !ruz->batch) // those of a batch have their own
        for (std::int32_t i = 1; i <= ruz->areaCount; ++i)
            if (FLNTFArea* area = FLNTF_AreaAt(*ruz, i)) area->asStored = false;
    ruz->params = params;
    ruz->modified = true;
    if (!ruz->engraveKindSet.has(FLEngraveKind::LayeredScreen)) return;
    FLLayerParams& layer = ruz->params.layer;
    layer.firstLayer = 1;
    layer.layerCount = 0;
    for (std::int32_t i = 1; i <= ruz->areaCount; ++i)
        if (const FLNTFArea* area = FLNTF_AreaAt(*ruz, i);
            area && area->params.engraveKindSet.has(FLEngraveKind::LayeredScreen))
            layer.layerCount = std::max(layer.layerCount, area->Layers.layerCount);
    layer.lastLayer = layer.layerCount;
}

void FLNTF_SetDefaultParams(FLNTFParams& params, double cylinderRadius) {
    FLEngraveParams engrave;
    FLDefault_LoadEngraveParams(engrave);
    FLNTF_EngraveToRUZParams(params, engrave, cylinderRadius);
    Text<255> gradation; // peers end it with a NUL
    FLDefault_LoadLaserGradation(gradation);
    params.LaserGradation.set(gradation);
}

void FLNTF_EngraveToRUZParams(FLNTFParams& params, const FLEngraveParams& engrave, double cylinderRadius) {
    params = FLNTFParams();
    params.RotationSpeed = RotationSpeed(engrave, cylinderRadius);
    params.LaserIntensity = engrave.LaserIntensity;
    params.LaserLampCurrent = engrave.LaserLampCurrent;
    params.BeamWidth = engrave.BeamWidth;
    params.FocusOffset = engrave.FocusOffset;
    params.NotInverse = engrave.NotInverse;
    params.CheckVacuum = engrave.CheckVacuum;
    params.DoBalance = engrave.DoBalance;
    params.WeekendMode = engrave.WeekendMode;
    params.NoFastAdvance = engrave.NoFastAdvance;
    params.AdvanceMode = engrave.AdvanceMode;
    params.ReturnMode = engrave.ReturnMode;
    params.MultiChannel = engrave.MultiChannel;
    params.TrackRepeat = engrave.TrackRepeat;
    if (engrave.HelixCompensation) {
        params.HelixCompensation = std::max<std::int32_t>(engrave.MultiChannel, 1);
        params.RandomizeHelixComp = engrave.RandomizeHelixComp;
    }
    params.AdvanceModeOverride = params.InverseOverride = params.TrackRepeatOverride = true;
    params.BeamWidthOverride = params.TrackOverlayOverride = params.QGFMultiSend = true;
    params.ScaleX = params.BeamIntensFacb0 = params.BeamIntensFaca1 = 1.0;
}

void FLNTF_RUZToEngraveParams(FLEngraveParams& engrave, const FLNTFParams& params) {
    engrave.RotationSpeed = params.RotationSpeed;
    engrave.LaserIntensity = params.LaserIntensity;
    engrave.LaserLampCurrent = params.LaserLampCurrent;
    engrave.BeamWidth = params.BeamWidth;
    engrave.FocusOffset = params.FocusOffset;
    engrave.NotInverse = params.NotInverse;
    engrave.CheckVacuum = params.CheckVacuum;
    engrave.DoBalance = params.DoBalance;
    engrave.WeekendMode = params.WeekendMode;
    engrave.NoFastAdvance = params.NoFastAdvance;
    engrave.AdvanceMode = params.AdvanceMode;
    engrave.ReturnMode = params.ReturnMode;
    engrave.MultiChannel = params.MultiChannel;
    engrave.TrackRepeat = params.TrackRepeat;
    engrave.HelixCompensation = params.HelixCompensation != 0;
    engrave.RandomizeHelixComp = params.RandomizeHelixComp;
}

void FLNTF_BuildDescription(std::string_view name, TextOut description) {
    description.set(SPrintf_Format("%s:%s", DirAcces_GetMachineName(), FLNTF_FileName(name)));
}

void FLNTF_TrackRepeatModeToString(FLTrackRepeatMode mode, TextOut text) {
    constexpr std::string_view names[] = {"unknown mode", "repeat file", "repeat track",
                                          "repeat track by multi beam"};
    const auto value = static_cast<std::size_t>(mode);
    text.set(value < std::size(names) ? std::string(names[value])
                                      : SPrintf_Format("unknown mode (%d)", value));
}

void FLNTF_BrushModeToString(FLBrushMode mode, TextOut text) {
    constexpr std::string_view names[] = {"off", "advance", "return", "both"};
    const auto value = static_cast<std::size_t>(mode);
    text.set(value < std::size(names) ? names[value] : "???");
}
