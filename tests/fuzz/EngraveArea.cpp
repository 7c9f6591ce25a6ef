// Jobs as a sender sends them, up to the rotations of each area; no board takes them.

#include "server/engrave/TarvEngraveArea.h"

#include "base/messages/Messages.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVmessage.h"
#include "support/Input.h"

#include <algorithm>
#include <cstdint>

namespace {

Owned<InputStream> OpenQgf(std::int32_t, void* input, Owned<FVmessage>&) {
    return static_cast<Input*>(input)->Open();
}

void Engrave(TarvEngraveArea* area, const FLNTFParams& job) {
    Owned<FVmessage> message;
    if (TarvEngraveArea_IsSkippable(area)) {
        TarvEngraveArea_SkipAll(area, message);
        return;
    }
    TarvBufferParameters parameters;
    parameters.size = static_cast<std::size_t>(TarvEngraveArea_CircumferencePixel(area)) * TarvNumBeams;
    if (parameters.size > 1'000'000) return;
    ImageParameters image;
    TarvEngraveArea_GetImageParameter(area, image);
    parameters.beamCount = image.beamCount;
    parameters.interleave = image.interleave;
    parameters.helix = job.AdvanceMode == FLAdvanceMode::Helix;
    parameters.twinHeadMode = image.twinHeadMode;
    std::ranges::copy(image.beamMapping, parameters.beamMapping.begin());
    const auto ring = TarvBuffer_Create(parameters, message);
    std::int32_t tracks = 0, repeats = 0;
    for (int i = 0; i < 100 && !TarvEngraveArea_IsFinished(area, tracks, repeats); ++i)
        TarvEngraveArea_FillTarvBoxBuffer(nullptr, area, ring, tracks, repeats, message);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ErrorLevel level;
    FVconfiguration_Body();
    FVconfiguration_config.beamDistance = 20;
    FVconfiguration_config.shiftedTrackRepeatOffset = 600;
    FVconfiguration_config.beamShift[1] = -300;
    Input input{data, size};
    Owned<FVmessage> message;
    const auto ruz = FLNTF_OpenFromStream(input.Open());
    if (!ruz) return 0;
    FLNTFParams job;
    FLNTF_GetParams(ruz, job);
    const auto cache = TarvQGFcache_Create(ruz, TarvJobSource::Online, OpenQgf, &input);
    const std::int32_t passes = std::min(TarvQGFcache_RepeatCount(job), 3);
    for (std::int32_t index = 0; index < std::min(FLNTF_AreaCount(ruz), 5); ++index)
        for (std::int32_t pass = 0; pass < passes; ++pass)
            if (const auto area = TarvEngraveArea_Create(ruz, cache, index, pass, passes, message))
                Engrave(area, job);
    return 0;
}
