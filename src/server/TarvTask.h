// Work on the machine that the front-end does for a job: positioning the drives before an area, the way back,
// brushes, vacuum, the exhauster. Each task is a request with an id; "setTaskStatus" answers it.
//
// A job polls its tasks in waits that yield, as the answer arrives there. A null task counts as finished and
// as failed.
#pragma once

#include "base/Owned.h"
#include "base/Text.h"
#include "server/protocol/FVbase.h"

#include <cstdint>
#include <string_view>

struct FVmachine;
struct FVrequest;

enum class TarvTaskStatus : std::uint8_t { Created = 0, Running = 1, Successful = 2, Failed = 3 };
enum class TarvTaskKind : std::uint8_t {
    PrepareEngraving = 0,
    FollowUpEngraving = 1,
    PauseEngraving = 2,
    ResumeEngraving = 3,
    CleanExhauster = 4
};

struct TarvTask;
void Free(TarvTask* task) noexcept; // an answer that comes later is dropped if the task was cancelled

Owned<TarvTask> TarvTask_CreatePrepareEngraving(const FLNTFHandle* ruz, const FVengravingParams& area,
                                                bool firstArea);
struct TarvFollowUp {
    bool returnAdvance = false;
    bool returnFocus = false;
    bool weekendMode = false;
    double advancePosition = 0; // micrometres
};
Owned<TarvTask> TarvTask_CreateFollowUpEngraving(const FLNTFHandle* ruz, const TarvFollowUp& followUp);
Owned<TarvTask> TarvTask_CreatePauseEngraving(const FLNTFHandle* ruz, bool returnFocus);
Owned<TarvTask> TarvTask_CreateResumeEngraving(const FLNTFHandle* ruz, double rotations);
Owned<TarvTask> TarvTask_CreateCleanExhauster(const FLNTFHandle* ruz);
void TarvTask_Destroy(Owned<TarvTask>& task);

// Sends the request, unless the front-end has it already. Whoever waits for a task starts it again in every
// pass: there may be no front-end yet, or another one that knows nothing of it. That one gets only follow-up
// and exhauster tasks again; the others lead to burning beams, which its operator has not asked for.
void TarvTask_Start(TarvTask* task, FVmachine* machine);
void TarvTask_Cancel(TarvTask* task, FVmachine* machine);
void TarvTask_CancelAllRunningTasks(FVmachine* machine);

bool TarvTask_Finished(const TarvTask* task);
TarvTaskStatus TarvTask_Status(const TarvTask* task);
void TarvTask_SetStatus(std::string_view id, TarvTaskStatus status); // from "setTaskStatus"
bool TarvTask_StringToStatus(std::string_view text, TarvTaskStatus& status);

void TarvTask_GetRequestName(TarvTaskKind kind, TextOut name);
Owned<FVrequest> TarvTask_CreateRequest(const TarvTask* task);
