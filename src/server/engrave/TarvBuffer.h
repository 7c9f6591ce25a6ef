// The board's buffers, put together from the lines of one rotation.
//
// A buffer is one rotation: for each pixel around the drum eight bytes, one for each beam slot. Beams that
// are shifted or interleaved write into buffers of later rotations, so there is a ring of them; its front is
// handed over next. For each rotation: Fill or FillZero once for each track, CompensateBeamIntensities, and
// FillTarvBoxBuffer. Nothing is allocated after the creation.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "board/TarvInterface.h"

#include <array>
#include <cstddef>
#include <cstdint>

struct FVmessage;
struct TarvBox;

struct TarvBuffer;
void Free(TarvBuffer* ring) noexcept;

using TarvBeamMapping = std::array<std::int32_t, TarvNumBeams>; // the slot of each beam; negative: none

struct TarvBufferParameters {
    std::size_t size = 0; // bytes of a buffer, as the board wants them
    std::uint32_t beamCount = 1;
    std::uint32_t interleave = 1;
    std::int32_t circumferenceOffset = 0; // pixels
    double circumferenceResolution = 0;   // lines per cm
    bool bilevel = false;
    bool helix = false; // a shifted line goes on in the next rotation
    bool twinHeadMode = false;
    TarvBeamMapping beamMapping = {};
};
Owned<TarvBuffer> TarvBuffer_Create(const TarvBufferParameters& parameters, Owned<FVmessage>& message);
void TarvBuffer_Destroy(Owned<TarvBuffer>& ring);

// Rotations that the pass needs in front of and behind the data; together with one they are the ring.
void TarvBuffer_GetAdditionalRevolutions(const TarvBuffer* ring, std::int32_t& before, std::int32_t& after);

// Tracks count from 0 in the order of reading. A line has all pixels of the drum.
void TarvBuffer_Fill(TarvBuffer* ring, std::size_t track, BytesIn line);
void TarvBuffer_FillZero(TarvBuffer* ring, std::size_t track);
void TarvBuffer_CompensateBeamIntensities(TarvBuffer* ring);

// The front buffer stays until the next track is filled: a rotation can be handed over again. The reason of a
// failure is the box's.
bool TarvBuffer_FillTarvBoxBuffer(TarvBox* box, TarvBuffer* ring, bool blockDone);
