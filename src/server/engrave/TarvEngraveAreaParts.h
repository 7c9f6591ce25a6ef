// The pass over an area in memory, for the sources of TarvEngraveArea only.
#pragma once

#include "image/SScan.h"
#include "server/engrave/TarvEngraveArea.h"
#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVmessage.h"

#include <deque>

struct TarvEngraveArea {
    struct Jump {
        std::int32_t tracks = 0;
        double from = 0, to = 0; // micrometres along the axis
    };

    Owned<TarvQGF> qgf;
    FVengravingParams params; // its job: the job's parameters as this area changes them
    TarvEngraveParameters engraveParameters;
    bool twinHeadMode = false;

    std::int32_t axialPixel = 0;  // tracks of the pass, a whole number of rotations
    std::int32_t startOffset = 0; // tracks before the first line
    std::int32_t circumferencePixel = 0;
    std::int32_t circumferenceOffset = 0;
    std::int32_t beamCount = 1;
    std::int32_t interleave = 1;
    std::int32_t advanceTracksPerRotation = 1; // also the beams that read new lines
    double axialResolution = 0;                // lines per cm
    double circumferenceResolution = 0;

    Owned<SScan> scan;       // all around the drum, blank outside the window
    Owned<SScan> scanWindow; // where the lines are

    // The pass.
    double currentPosition = 0; // of the next rotation
    std::int32_t buffersFilled = 0;
    std::int32_t ringRotations = 1;   // over which the lines of one rotation are spread
    std::int32_t skipMinimum = 0;     // shorter runs are not worth a jump
    std::int32_t firstSkipTrack = -1; // from where on nothing is engraved
    std::int32_t nextJump = -1;       // tracks, as decided with the last buffer; -1: undecided
    std::deque<Jump> jumps;           // that are not logged yet
};

inline Owned<FVmessage> TarvEngraveArea_Message(FVmessageCategory category, std::uint32_t number,
                                                std::string_view text) {
    return FVmessage_Create(category, "TarvEngraveArea", number, text);
}

// What the head moves in one rotation, with its direction.
inline double TarvEngraveArea_RotationAdvance(const TarvEngraveArea& area) {
    return area.engraveParameters.advanceTicksPerRotation * FVconfiguration_AdvanceStepSize();
}

// Only in block mode.
inline bool TarvEngraveArea_RepeatsTracks(const TarvEngraveArea& area) {
    return area.params.job.TrackRepeatMode == FLTrackRepeatMode::Track;
}

// The slot of each beam, in the order in which the lines are read.
TarvBeamMapping TarvEngraveArea_BeamMapping(const TarvEngraveArea& area, bool forImage);
bool TarvEngraveArea_ReverseBeamOrder(const FLNTFParams& job, bool forImage);
