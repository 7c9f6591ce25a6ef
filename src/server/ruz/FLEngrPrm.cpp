#include "server/ruz/FLEngrPrm.h"

#include "base/SPrintf.h"

#include <cmath>
#include <string>
#include <string_view>

namespace {

constinit bool blackLasers3D = false; // the site's BLACKLASERS3D

} // namespace

void FLEngrPrm_Body() {}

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
