#include "server/ruz/FLNTFHandle.h"

#include "base/texts/SPrintf.h"

#include <cmath>

namespace {

bool Near(double a, double b) {
    return std::abs(a - b) < 1e-7;
}

bool NearLength(double a, double b) {
    return std::abs(a - b) < 1e-4;
}

bool Differ(TextOut message, std::string_view reason) {
    message.set(reason);
    return false;
}

bool EqualHeaders(const FLNTFHandle& a, const FLNTFHandle& b, bool ignoreKindAndWidth) {
    return FLNTF_Version(&a) == FLNTF_Version(&b) && a.qgfCount == b.qgfCount && a.areaCount == b.areaCount &&
           a.unlayeredAreaCount == b.unlayeredAreaCount && a.tracksToEngrave == b.tracksToEngrave &&
           a.lutCount == b.lutCount &&
           (ignoreKindAndWidth ||
            (a.engraveKindSet == b.engraveKindSet && Near(a.engravingWidth, b.engravingWidth)));
}

bool EqualAreaDirs(const FLNTFHandle& a, const FLNTFHandle& b, TextOut message) {
    if (!a.areaDir && !b.areaDir) return true;
    if (!a.areaDir || !b.areaDir) return Differ(message, "area directory missing");
    if (a.areaCount != b.areaCount) return Differ(message, "different number of area directory entries");
    for (std::int32_t i = 1; i <= a.areaCount; ++i)
        if (!FLNTF_EqualAreas(FLNTF_AreaAt(a, i), FLNTF_AreaAt(b, i)))
            return Differ(message, SPrintf_Format("different area directories (entry %d)", i));
    return true;
}

bool EqualLutDirs(const FLNTFHandle& a, const FLNTFHandle& b, TextOut message) {
    if (!a.lutDir && !b.lutDir) return true;
    if (!a.lutDir || !b.lutDir) return Differ(message, "LUT directory missing");
    if (a.lutDir->size() != b.lutDir->size())
        return Differ(message, "different number of LUT directory entries");
    for (std::size_t i = 0; i < a.lutDir->size(); ++i) {
        const FLNTFLutEntry &first = (*a.lutDir)[i], &second = (*b.lutDir)[i];
        if (!FLNTF_EqualLutParams(first.params, second.params) || !FLNTF_EqualLuts(first.Lut, second.Lut))
            return Differ(message, SPrintf_Format("different LUT directories (entry %d)", i + 1));
    }
    return true;
}

} // namespace

bool FLNTF_Equal(const FLNTFHandle* a, const FLNTFHandle* b, bool ignoreKindAndWidth, TextOut message) {
    message.set("");
    if (a == b) return true;
    if (!a || !b) return Differ(message, "invalid handle");
    if (a->batch != b->batch) return false;
    if (!EqualHeaders(*a, *b, ignoreKindAndWidth)) return Differ(message, "different headers");
    if (!FLNTF_EqualParams(a->params, b->params)) return Differ(message, "different parameters");
    return EqualAreaDirs(*a, *b, message) && EqualLutDirs(*a, *b, message);
}

bool FLNTF_EqualParams(const FLNTFParams& a, const FLNTFParams& b) {
    return a.AdvanceMode == b.AdvanceMode && a.AdvanceModeOverride == b.AdvanceModeOverride &&
           a.DoBalance == b.DoBalance && a.CheckVacuum == b.CheckVacuum && a.WeekendMode == b.WeekendMode &&
           a.NotInverse == b.NotInverse && a.InverseOverride == b.InverseOverride &&
           a.MultiChannel == b.MultiChannel && a.MirrorX == b.MirrorX && a.MirrorY == b.MirrorY &&
           a.MirrorRotation == b.MirrorRotation && a.ReturnMode == b.ReturnMode && a.Material == b.Material &&
           Near(a.LaserIntensity, b.LaserIntensity) && Near(a.RotationSpeed, b.RotationSpeed) &&
           Near(a.CylinderRadius, b.CylinderRadius) && NearLength(a.OffsetX, b.OffsetX) &&
           NearLength(a.OffsetY, b.OffsetY) && NearLength(a.FocusOffset, b.FocusOffset) &&
           NearLength(a.FocusTracking, b.FocusTracking) &&
           NearLength(a.CrowningRadiusDelta, b.CrowningRadiusDelta) &&
           Near(a.LaserLampCurrent, b.LaserLampCurrent) && a.TrackRepeat == b.TrackRepeat &&
           a.TrackRepeatOverride == b.TrackRepeatOverride && a.TrackRepeatMode == b.TrackRepeatMode &&
           a.TrackOverlay == b.TrackOverlay && a.TrackOverlayOverride == b.TrackOverlayOverride &&
           a.ShiftedTrackRepeatMode == b.ShiftedTrackRepeatMode && Near(a.BeamWidth, b.BeamWidth) &&
           a.BeamWidthOverride == b.BeamWidthOverride && Near(a.BeamDistance, b.BeamDistance) &&
           Near(a.BeamIntensFacb0, b.BeamIntensFacb0) && Near(a.BeamIntensFaca1, b.BeamIntensFaca1) &&
           a.HelixCompensation == b.HelixCompensation && a.RandomizeHelixComp == b.RandomizeHelixComp &&
           a.HelixCompensationMode == b.HelixCompensationMode && a.BeamShiftCount == b.BeamShiftCount &&
           a.NoFastAdvance == b.NoFastAdvance && a.InterruptAfterTrack == b.InterruptAfterTrack &&
           a.NewAdvanceMode == b.NewAdvanceMode && a.EngravingMode == b.EngravingMode &&
           a.Channel2Signal == b.Channel2Signal && a.Pulsed == b.Pulsed &&
           a.BaseIntensity == b.BaseIntensity && a.AreaInterruptMode == b.AreaInterruptMode &&
           Near(a.ScaleX, b.ScaleX) && a.NoFocusReturn == b.NoFocusReturn &&
           a.QGFMultiSend == b.QGFMultiSend && FLTypes_EqualBrushParams(a.brush, b.brush) &&
           FLTypes_EqualLayerParams(a.layer, b.layer) && a.Description == b.Description &&
           a.LaserGradation == b.LaserGradation;
}

bool FLNTF_EqualAreas(const FLNTFArea* a, const FLNTFArea* b) {
    if (a == b) return true;
    return a && b && a->QGFNumber == b->QGFNumber && a->jobId == b->jobId &&
           a->tracksToEngrave == b->tracksToEngrave && a->LutEntry == b->LutEntry &&
           a->IntensityRange == b->IntensityRange && a->IsFirstLayer == b->IsFirstLayer &&
           a->layerNumber == b->layerNumber && a->imageMirrorX == b->imageMirrorX &&
           FLTypes_EqualLayerParams(a->Layers, b->Layers) && FLNTF_EqualAreaParams(a->params, b->params);
}

bool FLNTF_EqualAreaParams(const FLNTFAreaParams& a, const FLNTFAreaParams& b) {
    return Near(a.positionX, b.positionX) && Near(a.positionY, b.positionY) && Near(a.width, b.width) &&
           Near(a.beamDistance, b.beamDistance) && Near(a.beamIntensFacb0, b.beamIntensFacb0) &&
           Near(a.beamIntensFaca1, b.beamIntensFaca1) && Near(a.focusOffset, b.focusOffset) &&
           Near(a.laserIntensFac, b.laserIntensFac) && Near(a.rotationSpeedDelta, b.rotationSpeedDelta) &&
           a.interruptMode == b.interruptMode && a.returnFocusOnInterrupt == b.returnFocusOnInterrupt &&
           a.brushMode == b.brushMode && a.cleanExhauster == b.cleanExhauster && a.inverse == b.inverse &&
           a.mirrorX == b.mirrorX && a.engraveKindSet == b.engraveKindSet &&
           a.LayeredScreenLayers == b.LayeredScreenLayers && a.Gradation == b.Gradation;
}
