// Jobs as a sender sends them, up to the first rotations of each area on the emulated board.

#include "server/engrave/TarvEngraveArea.h"

#include "base/messages/Messages.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVmessage.h"
#include "support/Input.h"

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>

namespace {

Owned<InputStream> OpenQgf(std::int32_t, void* input, Owned<FVmessage>&) {
    return static_cast<Input*>(input)->Open();
}

void Require(bool holds, const char* what) {
    if (holds) return;
    std::fprintf(stderr, "%s\n", what);
    std::abort();
}

TarvBox* Box() {
    Owned<FVmessage> message;
    static TarvBox* const box = TarvBox_Open(false, "", "", message).release();
    Require(box, "no board");
    return box;
}

// The board is never started, so that it takes as many rotations as it has buffers.
void Engrave(TarvEngraveArea* area, const FLNTFParams& job) {
    Owned<FVmessage> message;
    if (TarvEngraveArea_IsSkippable(area)) {
        TarvEngraveArea_SkipAll(area, message);
        return;
    }
    if (TarvEngraveArea_CircumferencePixel(area) > 100'000) return;
    TarvEngraveParameters parameters;
    TarvEngraveArea_GetTarvEngraveParameter(area, parameters);
    Require(TarvBox_PrepareEngraving(Box(), parameters), "the board refuses the area");
    const auto ring = TarvEngraveArea_CreateBuffer(area, job, Box(), message);
    ImageParameters image;
    TarvEngraveArea_GetImageParameter(area, image);
    std::int32_t tracks = 0, repeats = 0;
    for (int i = 0; ring && i < 120 && !TarvEngraveArea_IsFinished(area, tracks, repeats); ++i) {
        const std::pair before(tracks, repeats);
        if (!TarvEngraveArea_FillTarvBoxBuffer(Box(), area, ring, tracks, repeats, message)) {
            Require(bool(message), "a failure without a message");
            break;
        }
        Require(before != std::pair(tracks, repeats), "a step that leads nowhere");
    }
    TarvBox_StopEngraving(Box());
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ErrorLevel level;
    TarvBox_Body();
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
