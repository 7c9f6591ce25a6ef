#include "server/ruz/FLEngrPrm.h"

#include "base/files/DirAcces.h"
#include "base/texts/SPrintf.h"
#include "containers/text/SDataIO.h"
#include "production/FLConfig.h"

#include <cmath>
#include <string>
#include <string_view>
#include <utility>

namespace {

constinit bool blackLasers3D = false; // the site's BLACKLASERS3D at the program's start

template <class T> struct Field {
    std::string_view keyword;
    T FLEngraveParams::*member;
    SIdPoolId id = SIdPool_NoName;
};

// In the order in which they are written.
constinit Field<double> reals[] = {{"ROTATIONSPEED", &FLEngraveParams::RotationSpeed},
                                   {"SURFACESPEED", &FLEngraveParams::SurfaceSpeed},
                                   {"LASERINTENSITY", &FLEngraveParams::LaserIntensity},
                                   {"LASERLAMPCURRENT", &FLEngraveParams::LaserLampCurrent},
                                   {"BEAMWIDTH", &FLEngraveParams::BeamWidth},
                                   {"FOCUSOFFSET", &FLEngraveParams::FocusOffset}};
constinit Field<bool> flags[] = {{"NOTINVERSE", &FLEngraveParams::NotInverse},
                                 {"CHECKVACUUM", &FLEngraveParams::CheckVacuum},
                                 {"DOBALANCE", &FLEngraveParams::DoBalance},
                                 {"WEEKENDMODE", &FLEngraveParams::WeekendMode},
                                 {"NOFASTADVANCE", &FLEngraveParams::NoFastAdvance},
                                 {"HELIXCOMPENSATION", &FLEngraveParams::HelixCompensation},
                                 {"RANDOMIZE_HELIXCOMPENSATION", &FLEngraveParams::RandomizeHelixComp}};
constinit SIdPoolId inversId = SIdPool_NoName; // the old name of NOTINVERSE, in the same sense
constinit SIdPoolId advanceModeId = SIdPool_NoName;
constinit SIdPoolId returnModeId = SIdPool_NoName;
constinit SIdPoolId multiChannelId = SIdPool_NoName;
constinit SIdPoolId trackRepeatId = SIdPool_NoName;

template <class T, std::size_t N> const Field<T>* Find(const Field<T> (&fields)[N], SIdPoolId id) {
    for (const Field<T>& field : fields)
        if (field.id == id) return &field;
    return nullptr;
}

std::uint32_t ReadNumber(std::uint32_t otherwise) {
    SDataIO_ReadCard(otherwise);
    return otherwise;
}

} // namespace

void FLEngrPrm_Body() {
    static constinit bool done = false;
    if (std::exchange(done, true)) return;
    DirAcces_Body();
    FLEngrPrm_InitIds();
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
    blackLasers = flag && !blackLasers3D ? !inverse : inverse;
}

void FLEngrPrm_BlackLasersToInverse(bool blackLasers, bool flag, bool& inverse) {
    FLEngrPrm_InverseToBlackLasers(blackLasers, flag, inverse);
}

void FLEngrPrm_InitIds() {
    for (auto& field : reals) field.id = SIdPool_EnterId(field.keyword);
    for (auto& field : flags) field.id = SIdPool_EnterId(field.keyword);
    inversId = SIdPool_EnterId("INVERS");
    advanceModeId = SIdPool_EnterId("ADVANCEMODE");
    returnModeId = SIdPool_EnterId("RETURNMODE");
    multiChannelId = SIdPool_EnterId("MULTICHANNEL");
    trackRepeatId = SIdPool_EnterId("TRACKREPEAT");
}

void FLEngrPrm_Parse(FLEngraveParams& params) {
    FLEngrPrm_Init(params);
    SDataIO_ReadSub([&](SIdPoolId field) { FLEngrPrm_ReadParams(params, field); });
}

void FLEngrPrm_Generate(SIdPoolId id, const FLEngraveParams& params) {
    SDataIO_WriteSub(id, [&] { FLEngrPrm_WriteParams(params); });
}

void FLEngrPrm_ReadParams(FLEngraveParams& params, SIdPoolId field) {
    if (const auto* real = Find(reals, field)) return SDataIO_ReadReal(params.*real->member);
    if (const auto* flag = Find(flags, field)) return SDataIO_ReadBool(params.*flag->member);
    if (field == inversId) return SDataIO_ReadBool(params.NotInverse);
    if (field == trackRepeatId) return SDataIO_ReadInt(params.TrackRepeat);
    if (field == advanceModeId) {
        params.AdvanceMode = ReadNumber(0) == 1 ? FLAdvanceMode::Block : FLAdvanceMode::Helix;
    } else if (field == returnModeId) {
        const std::uint32_t mode = ReadNumber(static_cast<std::uint32_t>(params.ReturnMode));
        params.ReturnMode = mode > 3 ? FLReturnMode::ToOrigin : static_cast<FLReturnMode>(mode);
    } else if (field == multiChannelId) {
        params.MultiChannel = static_cast<std::uint8_t>(ReadNumber(params.MultiChannel));
    } else {
        SDataIO_UnknownAttribute(field);
    }
}

void FLEngrPrm_WriteParams(const FLEngraveParams& params) {
    for (const auto& real : reals)
        if (real.member != &FLEngraveParams::SurfaceSpeed || params.SurfaceSpeed != 0)
            SDataIO_WriteReal(real.id, params.*real.member);
    for (const auto& flag : flags) SDataIO_WriteBool(flag.id, params.*flag.member);
    SDataIO_WriteCard(advanceModeId, static_cast<std::uint32_t>(params.AdvanceMode));
    SDataIO_WriteCard(returnModeId, static_cast<std::uint32_t>(params.ReturnMode));
    SDataIO_WriteCard(multiChannelId, params.MultiChannel);
    SDataIO_WriteInt(trackRepeatId, params.TrackRepeat);
}
