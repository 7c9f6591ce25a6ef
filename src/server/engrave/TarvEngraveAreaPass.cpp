// The rotations of a pass, and the jumps over what needs none.
#include "server/engrave/TarvEngraveAreaParts.h"

#include "server/protocol/FVlog.h"

#include <algorithm>
#include <cmath>

namespace {

bool ReadLine(TarvEngraveArea& area, TarvBuffer* ring, std::int32_t beam, Owned<FVmessage>& message) {
    const auto track = static_cast<std::size_t>(beam);
    const auto read = beam < area.advanceTracksPerRotation ? TarvQGF_ReadScan : TarvQGF_ReadRepeatedScan;
    if (!read(area.qgf, track, area.scanWindow, message)) return false;
    const std::uint8_t* pixels = area.scan->channels[0];
    TarvBuffer_Fill(ring, track, {pixels, static_cast<std::size_t>(area.circumferencePixel)});
    return true;
}

bool FillBuffer(TarvEngraveArea& area, TarvBuffer* ring, std::int32_t& tracks, Owned<FVmessage>& message) {
    for (std::int32_t beam = 0; beam < area.beamCount; ++beam) {
        const bool reading = beam < area.advanceTracksPerRotation;
        if (reading && tracks++ < area.startOffset) {
            TarvBuffer_FillZero(ring, static_cast<std::size_t>(beam));
        } else if (!ReadLine(area, ring, beam, message)) {
            return false;
        }
    }
    TarvBuffer_CompensateBeamIntensities(ring);
    return true;
}

// Tracks that are still to come before the first line.
std::int32_t TracksBefore(const TarvEngraveArea& area, std::int32_t tracks) {
    return std::max(area.startOffset - tracks, 0);
}

// Tracks that a jump may pass over now; 0: none.
std::int32_t PendingJump(TarvEngraveArea& area, std::int32_t tracks) {
    if (area.params.job.NoFastAdvance) return 0;
    const std::int32_t step = area.advanceTracksPerRotation;
    std::int32_t blank = 0;
    if (!TarvQGF_SkipPending(area.qgf, blank) || blank < step) {
        area.firstSkipTrack = -1;
        return 0;
    }
    if (area.firstSkipTrack < 0) area.firstSkipTrack = tracks;
    // What the ring of buffers still holds has to be engraved before.
    if ((tracks - area.firstSkipTrack) / step < area.ringRotations - 1) return 0;

    std::int32_t jump = blank + TracksBefore(area, tracks);
    jump -= jump % step;
    if (area.engraveParameters.spiral) jump -= step; // the head gets up to speed again
    return jump >= area.skipMinimum ? jump : 0;
}

void NoteJump(TarvEngraveArea& area, std::int32_t tracks, double to) {
    if (!area.jumps.empty() && std::abs(area.jumps.back().to - area.currentPosition) < 1e-8) {
        area.jumps.back().to = to;
        area.jumps.back().tracks += tracks;
    } else {
        area.jumps.push_back({tracks, area.currentPosition, to});
    }
}

bool Jump(TarvBox* box, TarvEngraveArea& area, std::int32_t jump, std::int32_t& tracks,
          Owned<FVmessage>& message) {
    const double target =
        area.currentPosition + jump / area.advanceTracksPerRotation * TarvEngraveArea_RotationAdvance(area);
    if (!TarvBox_SkipToEngravingPosition(box, target)) {
        message = TarvBox_GetLastError(box);
        return false;
    }
    NoteJump(area, jump, target);
    area.currentPosition = target;
    if (!TarvQGF_SkipScans(area.qgf, jump - TracksBefore(area, tracks), message)) return false;
    tracks += jump;
    return true;
}

} // namespace

Owned<TarvBuffer> TarvEngraveArea_CreateBuffer(TarvEngraveArea* area, const FLNTFParams& job, TarvBox* box,
                                               Owned<FVmessage>& message) {
    message = nullptr;
    if (!area) return nullptr;
    TarvBufferParameters parameters;
    parameters.size = TarvBox_GetBufferSize(box);
    const std::size_t needed = static_cast<std::size_t>(area->circumferencePixel) * TarvNumBeams;
    if (parameters.size != needed) {
        message =
            FVmessage_With(TarvEngraveArea_Message(FVmessageCategory::Error, FVmessage_noNumber,
                                                   "The buffers of the TarvBox have %s bytes in place of %s"),
                           static_cast<std::uint32_t>(parameters.size), static_cast<std::uint32_t>(needed));
        return nullptr;
    }
    parameters.beamCount = static_cast<std::uint32_t>(area->beamCount);
    parameters.interleave = static_cast<std::uint32_t>(area->interleave);
    parameters.circumferenceOffset = area->circumferenceOffset;
    parameters.circumferenceResolution = area->circumferenceResolution;
    parameters.bilevel = TarvQGF_IsBilevel(area->qgf);
    parameters.helix = job.AdvanceMode == FLAdvanceMode::Helix;
    parameters.twinHeadMode = area->twinHeadMode;
    parameters.beamMapping = TarvEngraveArea_BeamMapping(*area, false);
    Owned<TarvBuffer> ring = TarvBuffer_Create(parameters, message);
    if (!ring) return nullptr;

    std::int32_t before = 0, after = 0;
    TarvBuffer_GetAdditionalRevolutions(ring, before, after);
    area->ringRotations = before + after + 1;
    area->axialPixel += (before + after) * area->advanceTracksPerRotation;

    // The first lines are engraved only after so many rotations.
    const double lead = (before + area->interleave - 1) * TarvEngraveArea_RotationAdvance(*area);
    FVengravingParams& params = area->params;
    params.advancePosition -= lead;
    params.advanceForerun += lead;
    if (params.advancePosition < 0) {
        const auto text = TarvEngraveArea_Message(FVmessageCategory::Debug, 7,
                                                  "Illegal axial start position %s mm. Using %s mm instead");
        FVmessage_AddTextReal(text, 3, params.advancePosition / 1000);
        FVmessage_AddTextReal(text, 3, 0);
        FVlog_LogMessage(FVlog_log, text);
        params.advanceForerun += params.advancePosition;
        params.advancePosition = 0;
    }
    area->currentPosition = params.advancePosition;
    return ring;
}

bool TarvEngraveArea_FillTarvBoxBuffer(TarvBox* box, TarvEngraveArea* area, TarvBuffer* ring,
                                       std::int32_t& tracks, std::int32_t& repeats, Owned<FVmessage>& message,
                                       const std::function<bool()>& cancelled) {
    message = nullptr;
    if (!area) return false;
    const auto isCancelled = [&] { return cancelled && cancelled(); };
    if (repeats == 0) {
        std::int32_t jump = area->nextJump >= 0 ? area->nextJump : PendingJump(*area, tracks);
        area->nextJump = -1;
        // The board needs at least one buffer.
        if (jump > 0 && area->buffersFilled == 0 && TarvEngraveArea_IsFinished(area, tracks + jump, 0))
            jump -= area->advanceTracksPerRotation;
        if (jump > 0) return !isCancelled() && Jump(box, *area, jump, tracks, message);
        if (!FillBuffer(*area, ring, tracks, message)) return false;
    }

    // A helix is interrupted only for a jump, and the board has to know it with the last buffer before.
    const bool repeatsTracks = TarvEngraveArea_RepeatsTracks(*area);
    const std::int32_t next = repeatsTracks ? (repeats + 1) % area->params.job.TrackRepeat : 0;
    bool blockDone = next == 0;
    if (area->engraveParameters.spiral && blockDone && !TarvEngraveArea_IsFinished(area, tracks, 0)) {
        area->nextJump = PendingJump(*area, tracks);
        blockDone = area->nextJump > 0;
    }
    if (isCancelled()) return false;
    if (!TarvBuffer_FillTarvBoxBuffer(box, ring, blockDone)) {
        message = TarvBox_GetLastError(box);
        return false;
    }
    if (blockDone || area->engraveParameters.spiral)
        area->currentPosition += TarvEngraveArea_RotationAdvance(*area);
    ++area->buffersFilled;
    repeats = next;
    return true;
}

bool TarvEngraveArea_IsFinished(const TarvEngraveArea* area, std::int32_t tracks, std::int32_t repeats) {
    return !area || (tracks >= area->axialPixel && repeats == 0);
}

bool TarvEngraveArea_IsSkippable(TarvEngraveArea* area) {
    std::int32_t blank = 0;
    return area && !area->params.job.NoFastAdvance && TarvQGF_SkipPending(area->qgf, blank) &&
           TarvQGF_AxialPixel(area->qgf) <= blank;
}

bool TarvEngraveArea_SkipAll(TarvEngraveArea* area, Owned<FVmessage>& message) {
    message = nullptr;
    return !area || TarvQGF_SkipScans(area->qgf, TarvQGF_AxialPixel(area->qgf), message);
}

void TarvEngraveArea_LogSkips(TarvEngraveArea* area, std::uint32_t advanceSteps, bool all,
                              std::uint32_t& tracksSkipped) {
    if (!area) return;
    const double position = advanceSteps * FVconfiguration_AdvanceStepSize();
    std::erase_if(area->jumps, [&](const TarvEngraveArea::Jump& jump) {
        const bool passed = area->params.job.MirrorX ? jump.from >= position : position >= jump.from;
        if (!all && !passed) return false;
        const auto text = TarvEngraveArea_Message(FVmessageCategory::Debug, 1, "Skip %s mm ==> %s mm");
        FVmessage_AddTextReal(text, 3, jump.from / 1000);
        FVmessage_AddTextReal(text, 3, jump.to / 1000);
        FVlog_LogMessage(FVlog_log, text);
        tracksSkipped += static_cast<std::uint32_t>(jump.tracks);
        return true;
    });
}

std::int32_t TarvEngraveArea_BufferedSkips(const TarvEngraveArea* area) {
    std::int32_t tracks = 0;
    if (area)
        for (const TarvEngraveArea::Jump& jump : area->jumps) tracks += jump.tracks;
    return tracks;
}
