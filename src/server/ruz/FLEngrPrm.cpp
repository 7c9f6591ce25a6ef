#include "server/ruz/FLEngrPrm.h"

#include "base/files/DirAcces.h"
#include "base/texts/SPrintf.h"
#include "containers/text/SDataIOFields.h"
#include "production/FLConfig.h"

#include <cmath>
#include <string>
#include <string_view>

namespace {

constinit bool blackLasers3D = false; // the site's BLACKLASERS3D when it was first asked for

void Fields(SDataIOFields& io, FLEngraveParams& p) {
    io("ROTATIONSPEED", p.RotationSpeed);
    if (io.when(p.SurfaceSpeed != 0)) io("SURFACESPEED", p.SurfaceSpeed);
    io("LASERINTENSITY", p.LaserIntensity);
    io("LASERLAMPCURRENT", p.LaserLampCurrent);
    io("BEAMWIDTH", p.BeamWidth);
    io("FOCUSOFFSET", p.FocusOffset);
    io("NOTINVERSE", p.NotInverse);
    io.old("INVERS", p.NotInverse); // in the same sense
    io("CHECKVACUUM", p.CheckVacuum);
    io("DOBALANCE", p.DoBalance);
    io("WEEKENDMODE", p.WeekendMode);
    io("NOFASTADVANCE", p.NoFastAdvance);
    io("HELIXCOMPENSATION", p.HelixCompensation);
    io("RANDOMIZE_HELIXCOMPENSATION", p.RandomizeHelixComp);
    if (auto mode = static_cast<std::uint32_t>(p.AdvanceMode); io("ADVANCEMODE", mode))
        p.AdvanceMode = mode == 1 ? FLAdvanceMode::Block : FLAdvanceMode::Helix;
    if (auto mode = static_cast<std::uint32_t>(p.ReturnMode); io("RETURNMODE", mode))
        p.ReturnMode = mode > 3 ? FLReturnMode::ToOrigin : static_cast<FLReturnMode>(mode);
    io("MULTICHANNEL", p.MultiChannel);
    io("TRACKREPEAT", p.TrackRepeat);
}

} // namespace

void FLEngrPrm_Body() {
    static constinit bool done = false;
    if (done) return;
    done = !SDataIO_IsParsing(); // inside a parse reziz.cfg can't be loaded
    DirAcces_Body();
    FLConfigSettings settings;
    FLConfig_LoadSettings(settings);
    blackLasers3D = settings.blackLasers3D;
}

void FLEngrPrm_Init(FLEngraveParams& params) {
    params = {};
}

void FLEngrPrm_ReturnModeToString(FLReturnMode mode, TextOut text) {
    constexpr std::string_view names[] = {"no return", "return to start position", "return to origin",
                                          "return to imaging start position"};
    const auto value = static_cast<std::size_t>(mode);
    text.set(value < std::size(names) ? std::string(names[value])
                                      : SPrintf_Format("unknown return mode (%d)", value));
}

double FLEngrPrm_TimeEstimation(const FLEngraveParams& params, std::int32_t tracks, bool repeatByMultiBeam) {
    if (std::abs(params.RotationSpeed) < 0.1) return -1.0;
    const bool repeats = params.TrackRepeat > 1;
    double factor =
        params.MultiChannel < 2 || (repeats && repeatByMultiBeam) ? 1.0 : 1.0 / params.MultiChannel;
    if (params.AdvanceMode == FLAdvanceMode::Block) factor *= 2;
    if (repeats && (params.AdvanceMode == FLAdvanceMode::Block || !repeatByMultiBeam))
        factor *= params.TrackRepeat;
    return tracks * factor * 60 / params.RotationSpeed;
}

void FLEngrPrm_InverseToBlackLasers(bool inverse, bool flag, bool& blackLasers) {
    FLEngrPrm_Body();
    blackLasers = flag && !blackLasers3D ? !inverse : inverse;
}

void FLEngrPrm_BlackLasersToInverse(bool blackLasers, bool flag, bool& inverse) {
    FLEngrPrm_InverseToBlackLasers(blackLasers, flag, inverse);
}

void FLEngrPrm_Parse(FLEngraveParams& params) {
    SDataIO_Parse(params = {}, Fields);
}

void FLEngrPrm_Generate(SIdPoolId key, const FLEngraveParams& params) {
    SDataIO_Generate(key, params, Fields);
}
