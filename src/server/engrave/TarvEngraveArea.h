// One pass over one area of a job: where it lies, what the board has to know, and its buffers, rotation by
// rotation. Blank stretches become jumps of the advance drive.
//
// In this order: Create; IsSkippable, and SkipAll instead of the rest; InterruptMode; GetTarvEngraveParameter
// for the board; CreateBuffer, which may still move the start; the other getters; the board's first skip to
// AxialPosition; FillTarvBoxBuffer and LogSkips until IsFinished. Lengths are micrometres, tracks are lines
// along the axis. A null area is accepted and has neutral values.
#pragma once

#include "base/Owned.h"
#include "server/board/TarvBox.h"
#include "server/engrave/TarvBuffer.h"
#include "server/engrave/TarvQGFcache.h"
#include "server/protocol/FVbase.h"

#include <cstdint>
#include <functional>

struct TarvEngraveArea;
void Free(TarvEngraveArea* area) noexcept;

// The index counts from 0.
Owned<TarvEngraveArea> TarvEngraveArea_Create(const FLNTFHandle* ruz, TarvQGFcache* cache,
                                              std::int32_t areaIndex, std::int32_t repeatIndex,
                                              std::int32_t repeatCount, Owned<FVmessage>& message);
void TarvEngraveArea_Destroy(Owned<TarvEngraveArea>& area);

// Nothing is engraved in the whole area. Its data have to be run through all the same, in every repeat that
// the sender sends: the next area's data stand behind them, and a copy of them must be whole.
bool TarvEngraveArea_IsSkippable(TarvEngraveArea* area);
bool TarvEngraveArea_SkipAll(TarvEngraveArea* area, Owned<FVmessage>& message);

std::int32_t TarvEngraveArea_AxialPixel(const TarvEngraveArea* area); // tracks of the pass
double TarvEngraveArea_AxialPosition(const TarvEngraveArea* area);    // its start
std::int32_t TarvEngraveArea_CircumferencePixel(const TarvEngraveArea* area);
std::int32_t TarvEngraveArea_BeamCount(const TarvEngraveArea* area);
std::int32_t TarvEngraveArea_Interleave(const TarvEngraveArea* area);
std::int32_t TarvEngraveArea_AdvanceTracksPerRotation(const TarvEngraveArea* area);
bool TarvEngraveArea_TwinHeadMode(const TarvEngraveArea* area);
bool TarvEngraveArea_CleanExhauster(const TarvEngraveArea* area);
FLInterruptMode TarvEngraveArea_InterruptMode(const TarvEngraveArea* area);
void TarvEngraveArea_GetParameter(const TarvEngraveArea* area, FVengravingParams& params);
void TarvEngraveArea_GetTarvEngraveParameter(const TarvEngraveArea* area, TarvEngraveParameters& parameters);
void TarvEngraveArea_GetImageParameter(const TarvEngraveArea* area, ImageParameters& parameters);

// Refuses a board whose buffers don't hold exactly this area's pixels.
Owned<TarvBuffer> TarvEngraveArea_CreateBuffer(TarvEngraveArea* area, const FLNTFParams& job, TarvBox* box,
                                               Owned<FVmessage>& message);

// One step: a jump, or one buffer for the board. Both counters start at 0 and belong to the pass; repeats
// counts the rotations that engrave the same tracks again. Looking ahead in the data may wait, and the job
// may end meanwhile: then the board gets nothing more, and the answer is FALSE without a message.
bool TarvEngraveArea_FillTarvBoxBuffer(TarvBox* box, TarvEngraveArea* area, TarvBuffer* ring,
                                       std::int32_t& tracks, std::int32_t& repeats, Owned<FVmessage>& message,
                                       const std::function<bool()>& cancelled = {});
bool TarvEngraveArea_IsFinished(const TarvEngraveArea* area, std::int32_t tracks, std::int32_t repeats);

// Jumps that the board has behind it are logged and counted; the others are still buffered.
void TarvEngraveArea_LogSkips(TarvEngraveArea* area, std::uint32_t advanceSteps, bool all,
                              std::uint32_t& tracksSkipped);
std::int32_t TarvEngraveArea_BufferedSkips(const TarvEngraveArea* area);
