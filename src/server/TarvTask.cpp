#include "server/TarvTask.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/process/Utility.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "server/protocol/FVlog.h"
#include "server/protocol/FVmachine.h"
#include "server/protocol/FVmessage.h"
#include "server/protocol/FVrequest.h"

#include <functional>
#include <map>
#include <set>
#include <string>
#include <variant>

namespace {

struct Prepare {
    FVengravingParams area;
    bool firstArea = false;
    bool leftToRight = true;
};
struct Pause {
    bool returnFocus = false;
};
struct Resume {
    FLNTFParams job;
};

} // namespace

struct TarvTask {
    TarvTaskKind kind;
    std::string id;
    TarvTaskStatus status = TarvTaskStatus::Created;
    std::uint32_t frontEnd = 0; // that has got it
    std::variant<std::monostate, Prepare, TarvFollowUp, Pause, Resume> payload;
};

namespace {

// The tasks whose requests were sent, by id, and the ids of those that were cancelled.
constinit Lasting<std::map<std::string, TarvTask*, std::less<>>> runningTasks;
constinit Lasting<std::set<std::string, std::less<>>> canceledTasks;

std::string NameOf(TarvTaskKind kind) {
    std::string name;
    TarvTask_GetRequestName(kind, name);
    return name;
}

template <class Payload>
Owned<TarvTask> Create(TarvTaskKind kind, const FLNTFHandle* ruz, Payload&& payload) {
    FLNTFParams job;
    FLNTF_GetParams(ruz, job);
    std::string directory, jobName;
    DirAcces_ExcludePath(job.Description, directory, jobName);
    SFilMisc_StripAnySuffix(jobName);
    return MakeOwned<TarvTask>(
        kind, SPrintf_Format("%s-%s-%1.0f", NameOf(kind), jobName, Utility_GetCurrentTimeMillis()),
        TarvTaskStatus::Created, 0U, std::forward<Payload>(payload));
}

void Add(FVrequest* request, std::string_view name, double value) {
    FVrequest_AddParameter(request, name, FVparameter_CreateReal(value));
}
void Add(FVrequest* request, std::string_view name, bool value) {
    FVrequest_AddParameter(request, name, FVparameter_CreateBool(value));
}
void Add(FVrequest* request, std::string_view name, std::string_view value) {
    FVrequest_AddParameter(request, name, FVparameter_CreateString(value));
}

// The payload as the front-end gets it.
struct AddPayload {
    FVrequest* request;

    void operator()(std::monostate) const {}
    void operator()(const Prepare& prepare) const {
        const FVengravingParams& area = prepare.area;
        Add(request, "advancePosition", area.advancePosition);
        Add(request, "advanceForerun", area.advanceForerun);
        Add(request, "focusPosition", area.focusPosition);
        Add(request, "rotations", area.rotations);
        Add(request, "beamWidth", area.job.BeamWidth);
        Add(request, "doBalance", area.job.DoBalance);
        Add(request, "vacuum", area.job.CheckVacuum);
        Add(request, "firstArea", prepare.firstArea);
        FVrequest_AddParameter(request, "brushMode",
                               FVparameter_CreateCard(static_cast<std::uint32_t>(area.brushMode)));
        Add(request, "slowBrushRotations", area.job.brush.slowBrushing);
        Add(request, "engraveLeftRight", prepare.leftToRight);
    }
    void operator()(const TarvFollowUp& followUp) const {
        Add(request, "advancePosition", followUp.advancePosition);
        Add(request, "returnAdvance", followUp.returnAdvance);
        Add(request, "returnFocus", followUp.returnFocus);
        Add(request, "weekendMode", followUp.weekendMode);
    }
    void operator()(const Pause& pause) const { Add(request, "returnFocus", pause.returnFocus); }
    void operator()(const Resume& resume) const {
        Add(request, "rotations", resume.job.RotationSpeed);
        Add(request, "doBalance", resume.job.DoBalance);
        Add(request, "vacuum", resume.job.CheckVacuum);
    }
};

} // namespace

void Free(TarvTask* task) noexcept {
    const auto running = runningTasks->find(task->id);
    if (running != runningTasks->end() && running->second == task) runningTasks->erase(running);
    FreeRecord(task);
}

Owned<TarvTask> TarvTask_CreatePrepareEngraving(const FLNTFHandle* ruz, const FVengravingParams& area,
                                                bool firstArea) {
    FLNTFParams job;
    FLNTF_GetParams(ruz, job);
    // On the way back the image is mirrored, too. That of a mirrored job leads to the right.
    const bool leftToRight = !area.job.MirrorX && (job.MirrorX || !area.mirrorImage);
    return Create(TarvTaskKind::PrepareEngraving, ruz, Prepare{area, firstArea, leftToRight});
}

Owned<TarvTask> TarvTask_CreateFollowUpEngraving(const FLNTFHandle* ruz, const TarvFollowUp& followUp) {
    return Create(TarvTaskKind::FollowUpEngraving, ruz, followUp);
}

Owned<TarvTask> TarvTask_CreatePauseEngraving(const FLNTFHandle* ruz, bool returnFocus) {
    return Create(TarvTaskKind::PauseEngraving, ruz, Pause{returnFocus});
}

Owned<TarvTask> TarvTask_CreateResumeEngraving(const FLNTFHandle* ruz, double rotations) {
    Resume resume;
    FLNTF_GetParams(ruz, resume.job);
    resume.job.RotationSpeed = rotations; // an area may have its own
    return Create(TarvTaskKind::ResumeEngraving, ruz, resume);
}

Owned<TarvTask> TarvTask_CreateCleanExhauster(const FLNTFHandle* ruz) {
    return Create(TarvTaskKind::CleanExhauster, ruz, std::monostate());
}

void TarvTask_Destroy(Owned<TarvTask>& task) {
    task = nullptr;
}

void TarvTask_Start(TarvTask* task, FVmachine* machine) {
    if (!task || TarvTask_Finished(task)) return;
    const std::uint32_t frontEnd = FVmachine_FrontEndNumber(machine);
    if (frontEnd == 0 || frontEnd == task->frontEnd) return;
    const bool repeatable =
        task->kind == TarvTaskKind::FollowUpEngraving || task->kind == TarvTaskKind::CleanExhauster;
    if (task->frontEnd != 0 && !repeatable) return;
    if (canceledTasks->erase(task->id) > 0) { // nobody is left who could report its end
        task->status = TarvTaskStatus::Failed;
        return;
    }
    if (!FVmachine_SendRequest(machine, TarvTask_CreateRequest(task), false)) return;
    task->frontEnd = frontEnd;
    task->status = TarvTaskStatus::Running;
    (*runningTasks)[task->id] = task;
}

void TarvTask_Cancel(TarvTask* task, FVmachine* machine) {
    if (!task) return;
    const Owned<FVrequest> request = FVrequest_Create("cancelTask", FVmachine_peerName);
    Add(request, "taskId", task->id);
    FVmachine_SendRequest(machine, request, false);
    canceledTasks->insert(task->id); // also without a front-end: the next one must not get the task
}

void TarvTask_CancelAllRunningTasks(FVmachine* machine) {
    for (const auto& [id, task] : *runningTasks)
        if (task->status == TarvTaskStatus::Running) TarvTask_Cancel(task, machine);
}

bool TarvTask_Finished(const TarvTask* task) {
    return !task || task->status == TarvTaskStatus::Successful || task->status == TarvTaskStatus::Failed;
}

TarvTaskStatus TarvTask_Status(const TarvTask* task) {
    return task ? task->status : TarvTaskStatus::Failed;
}

void TarvTask_SetStatus(std::string_view id, TarvTaskStatus status) {
    if (const auto running = runningTasks->find(id); running != runningTasks->end()) {
        running->second->status = status;
    } else if (const auto canceled = canceledTasks->find(id); canceled != canceledTasks->end()) {
        canceledTasks->erase(canceled);
    } else {
        FVlog_LogMessage(FVlog_log,
                         FVmessage_With(FVmessage_Create(FVmessageCategory::Error, "TarvTask", 1,
                                                         "Cannot set task status: unknown task %s"),
                                        id));
    }
}

bool TarvTask_StringToStatus(std::string_view text, TarvTaskStatus& status) {
    std::string lower(text);
    StringOp_LowShift(lower);
    status = lower == "successful" ? TarvTaskStatus::Successful
             : lower == "failed"   ? TarvTaskStatus::Failed
                                   : TarvTaskStatus::Running;
    return status != TarvTaskStatus::Running || lower == "running";
}

void TarvTask_GetRequestName(TarvTaskKind kind, TextOut name) {
    switch (kind) {
    case TarvTaskKind::PrepareEngraving:
        name.set("prepareEngraving");
        return;
    case TarvTaskKind::FollowUpEngraving:
        name.set("followUpEngraving");
        return;
    case TarvTaskKind::PauseEngraving:
        name.set("pauseEngraving");
        return;
    case TarvTaskKind::ResumeEngraving:
        name.set("resumeEngraving");
        return;
    case TarvTaskKind::CleanExhauster:
        name.set("cleanExhauster");
        return;
    }
    name.set("unknown");
}

Owned<FVrequest> TarvTask_CreateRequest(const TarvTask* task) {
    if (!task) return nullptr;
    Owned<FVrequest> request = FVrequest_Create(NameOf(task->kind), FVmachine_peerName);
    Add(request, "taskId", task->id);
    std::visit(AddPayload{request}, task->payload);
    return request;
}
