#include "server/ruz/FLNTFHandle.h"

#include "base/texts/SPrintf.h"

#include <string>

namespace {

constexpr std::size_t longestLine = 128;

template <std::size_t N, class Enum> std::string_view NameOf(const std::string_view (&names)[N], Enum value) {
    const auto index = static_cast<std::size_t>(value);
    return index < N ? names[index] : "???";
}

std::string_view Truth(bool value) {
    return value ? "TRUE" : "FALSE";
}

std::string_view OnOff(bool value) {
    return value ? "on " : "off";
}

class Dump {
public:
    Dump(bool brief, FLNTFWriteLine writeLine, void* context)
        : brief_(brief), writeLine_(writeLine), context_(context) {}

    void line(std::string_view text) { writeLine_(text.substr(0, longestLine), context_); }
    template <class... Values> void format(std::string_view pattern, const Values&... values) {
        line(SPrintf_Format(pattern, values...));
    }

    void text(std::string_view name, std::string_view value) { format("%-24!s = %s", name, value); }
    void integer(std::string_view name, std::int64_t value) { text(name, std::to_string(value)); }
    void real(std::string_view name, double value) { text(name, SPrintf_Format("%10.8f", value)); }
    void flag(std::string_view name, bool value) { text(name, Truth(value)); }

    void job(const FLNTFHandle& ruz);
    void area(std::int32_t number, const FLNTFArea* area);
    void lut(std::size_t number, const FLNTFLutEntry& entry);

private:
    bool brief_;
    FLNTFWriteLine writeLine_;
    void* context_;
};

void Dump::job(const FLNTFHandle& ruz) {
    const FLNTFParams& p = ruz.params;
    if (brief_) {
        integer("MultiChannel", p.MultiChannel);
        real("LaserIntensity", p.LaserIntensity);
        real("RotationSpeed", p.RotationSpeed);
        text("Description", p.Description);
        integer("TrackRepeat", p.TrackRepeat);
        integer("TracksToEngrave", FLNTF_CalcLayeredTracksToEngrave(&ruz));
        real("EngravingWidth", ruz.engravingWidth);
        return;
    }
    integer("RUZ version", FLNTF_Version(&ruz));
    integer("QGF file count", ruz.qgfCount);
    integer("Area count", ruz.areaCount);
    integer("Unlayered area count", ruz.unlayeredAreaCount);
    text("AdvanceMode", NameOf({"HELIX", "BLOCK"}, p.AdvanceMode));
    flag("AdvanceModeOverride", p.AdvanceModeOverride);
    flag("DoBalance", p.DoBalance);
    flag("CheckVacuum", p.CheckVacuum);
    flag("WeekendMode", p.WeekendMode);
    flag("Inverse", !p.NotInverse);
    flag("InverseOverride", p.InverseOverride);
    flag("Pulsed", p.Pulsed);
    integer("MultiChannel", p.MultiChannel);
    flag("MirrorX", p.MirrorX);
    flag("MirrorY", p.MirrorY);
    flag("MirrorRotation", p.MirrorRotation);
    integer("ReturnMode", static_cast<int>(p.ReturnMode));
    integer("Material", p.Material);
    real("LaserIntensity", p.LaserIntensity);
    real("RotationSpeed", p.RotationSpeed);
    real("CylinderRadius", p.CylinderRadius);
    real("OffsetX", p.OffsetX);
    real("OffsetY", p.OffsetY);
    real("FocusOffset", p.FocusOffset);
    real("FocusTracking", p.FocusTracking);
    real("CrowningRadiusDelta", p.CrowningRadiusDelta);
    text("Description", p.Description);
    real("LaserLampCurrent", p.LaserLampCurrent);
    real("BeamWidth", p.BeamWidth);
    flag("BeamWidthOverride", p.BeamWidthOverride);
    real("BeamDistance", p.BeamDistance);
    real("BeamIntensFacb0", p.BeamIntensFacb0);
    real("BeamIntensFaca1", p.BeamIntensFaca1);
    integer("TrackRepeat", p.TrackRepeat);
    text("TrackRepeatMode",
         NameOf({"REPEAT_UNKNOWN", "REPEAT_FILE", "REPEAT_TRACK", "REPEAT_TRACK_MULTI_CHANNEL"},
                p.TrackRepeatMode));
    flag("TrackRepeatOverride", p.TrackRepeatOverride);
    integer("TrackOverlay", p.TrackOverlay);
    flag("TrackOverlayOverride", p.TrackOverlayOverride);
    integer("ShiftedTrackRepeatMode", p.ShiftedTrackRepeatMode);
    integer("TracksToEngrave", FLNTF_CalcLayeredTracksToEngrave(&ruz));
    text("HelixCompensation", SPrintf_Format("%d (by Dravimo)", p.HelixCompensation));
    text("RandomizeHelixComp", SPrintf_Format("%s (by Dravimo)", Truth(p.RandomizeHelixComp)));
    text("HelixCompensationMode",
         SPrintf_Format("%s (by control software)",
                        NameOf({"NO_COMP", "STANDARD_COMP", "RANDOMIZED_COMP"}, p.HelixCompensationMode)));
    integer("BeamShiftCount", p.BeamShiftCount);
    flag("NoFastAdvance", p.NoFastAdvance);
    integer("InterruptAfterTrack", p.InterruptAfterTrack);
    flag("NewAdvanceMode", p.NewAdvanceMode);
    integer("EngravingMode", p.EngravingMode);
    integer("Channel2Signal", p.Channel2Signal);
    integer("BaseIntensity", p.BaseIntensity);
    std::string name;
    FLTypes_EngraveKindSetToString(ruz.engraveKindSet, name);
    text("EngraveKindSet", name);
    real("EngravingWidth", ruz.engravingWidth);
    real("ScaleX", p.ScaleX);
    flag("NoFocusReturn", p.NoFocusReturn);
    flag("QGFMultiSend", p.QGFMultiSend);
    if (!FLNTF_HasLayers(&ruz)) {
        FLNTF_BrushModeToString(p.brush.brushMode, name);
        text("BrushMode", name);
        flag("SlowBrushing", p.brush.slowBrushing);
    }
    integer("LayerCount", p.layer.layerCount);
    real("LayerFocusAdjust", p.layer.focusAdjust);
    integer("LayerInterruptAfter", p.layer.interruptAfter);
    flag("ReverseLayers", p.layer.reverseLayers);
    integer("LUT entry count", ruz.lutCount);
    if (ruz.areaDir) {
        line("");
        line("AreaDir:");
        for (std::int32_t i = 1; i <= ruz.areaCount; ++i) area(i, FLNTF_AreaAt(ruz, i));
    }
    if (ruz.lutDir) {
        line("");
        line("LUT directory:");
        for (std::size_t i = 0; i < ruz.lutDir->size(); ++i) lut(i + 1, (*ruz.lutDir)[i]);
    }
}

void Dump::area(std::int32_t number, const FLNTFArea* area) {
    if (!area) return line("???");
    const FLNTFAreaParams& p = area->params;
    std::string kinds, brushMode;
    FLTypes_EngraveKindSetToString(p.engraveKindSet, kinds);
    FLNTF_BrushModeToString(p.brushMode, brushMode);
    format("%3d: QGF-Nr = %2d", number, area->QGFNumber);
    format("     positionX =       %15.3f  positionY =       %15.3f", p.positionX, p.positionY);
    format("     width =           %15.3f  engraveKindSet =            %s", p.width, kinds);
    format("     rotationSpeedDelta = %12.3f", p.rotationSpeedDelta);
    format("     beamDistance =    %15.3f", p.beamDistance);
    format("     beamIntensFacb0 = %15.3f  beamIntensFaca1 = %15.3f", p.beamIntensFacb0, p.beamIntensFaca1);
    format("     focusOffset =     %15.3f  laserIntensFac =  %15.3f", p.focusOffset, p.laserIntensFac);
    format("     jobId =       %15d      inverse =        %14s", area->jobId, OnOff(p.inverse));
    format("     LUT entry =  %16d      cleanExhauster =  %13s", area->LutEntry, OnOff(p.cleanExhauster));
    format("     returnFocusOnInterrupt = %6s    interruptMode =             %s",
           OnOff(p.returnFocusOnInterrupt), NameOf({"off", "after area", "before area"}, p.interruptMode));
    format("     mirrorX =        %14s    imageMirrorX =   %14s", OnOff(p.mirrorX),
           OnOff(area->imageMirrorX));
    format("     layerCount = %6d%14s  tracksToEngrave = %14d", area->Layers.layerCount,
           area->IsFirstLayer ? " (first layer)" : "", area->tracksToEngrave);
    format("     layerNumber =          %6d      brushMode =                 %s", area->layerNumber,
           brushMode);
}

void Dump::lut(std::size_t number, const FLNTFLutEntry& entry) {
    format("LUT entry %d:", number);
    for (std::size_t row = 0; row < entry.Lut.size(); row += 16) {
        std::string levels;
        for (std::size_t i = row; i < row + 16; ++i) levels += SPrintf_Format("%4d", entry.Lut[i]);
        format(row == 0 ? "%-10!s = %s" : "%-10!s   %s", row == 0 ? "LUT" : "", levels);
    }
    text("Gradation", entry.params.Gradation);
    flag("Inverse", entry.params.Inverse);
    integer("BaseIntensity", entry.params.BaseIntensity);
    real("IntensityFactor", entry.params.IntensityFactor);
    const FLNTFRange& range = entry.params.IntensityRange;
    text("IntensityRange", SPrintf_Format("%d - %d", range.first, range.last));
}

} // namespace

void FLNTF_Dump(std::string_view name, bool brief, FLNTFWriteLine writeLine, void* context) {
    Owned<FLNTFHandle> ruz = FLNTF_Open(name, FLNTFAccess::Read);
    FLNTF_DumpHandle(ruz, brief, writeLine, context);
}

void FLNTF_DumpHandle(const FLNTFHandle* ruz, bool brief, FLNTFWriteLine writeLine, void* context) {
    if (ruz) Dump(brief, writeLine, context).job(*ruz);
}
