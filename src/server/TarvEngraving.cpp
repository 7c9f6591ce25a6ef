#include "server/TarvEngraving.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/process/Utility.h"
#include "base/texts/StringOp.h"
#include "server/TarvBoxServer.h"
#include "server/TarvEngravingJob.h"
#include "server/protocol/FVconfiguration.h"

#include <cmath>

namespace {

// Waits until the front-end has done its work. FALSE when the job was cancelled meanwhile, or is now because
// the work failed.
bool RunTask(TarvEngraving& job, Owned<TarvTask> task) {
    FVmachineStatus status;
    while (!TarvTask_Finished(task)) {
        TarvTask_Start(task, job.machine);
        if (!TarvEngraving_WaitPass(job, status)) return false;
    }
    if (job.cancelMode != TarvCancelMode::None) return false;
    if (TarvTask_Status(task) == TarvTaskStatus::Successful) return true;
    TarvEngraving_Cancel(&job, TarvCancelMode::ByServer);
    return false;
}

void PauseMachine(TarvEngraving& job, bool external) {
    job.pauseStart = TarvEngraving::Clock::now();
    FLNTFParams params;
    FLNTF_GetParams(job.ruz, params);
    const bool returnFocus = !external && params.layer.layerCount >= 2 && params.layer.returnFocusOnInterrupt;
    if (RunTask(job, TarvTask_CreatePauseEngraving(job.ruz, returnFocus)))
        job.status = FVstatusCode::Suspended;
}

void LogInterrupting() {
    TarvEngraving_LogMessage(FVmessageCategory::Info, 7, "Interrupting engraving...");
}

// The count of the board's buffers is one question behind; a fresh reading lets its answer arrive.
bool IsAreaPlotted(TarvEngraving& job) {
    if (!job.fill.closed) return false;
    if (TarvBox_AllBuffersPlotted(job.box)) return true;
    TarvPlotState plot;
    TarvBox_GetPlotState(job.box, StatusReading::Fresh, plot);
    return TarvBox_AllBuffersPlotted(job.box);
}

// TRUE when no beam burns any more: the board has paused, or has come to the end of the area. One that waits
// for late data has its order already, and goes on when the data are there and the job runs.
bool BringBoardToRest(TarvEngraving& job) {
    constexpr int patience = 100; // passes in which a board that has taken the pause doesn't show it
    const bool ownPause = !job.fill.pausedForData;
    if (ownPause && !TarvBox_PauseEngraving(job.box)) {
        const Owned<FVmessage> refusal = TarvBox_GetLastError(job.box);
        if (IsAreaPlotted(job)) return true;
        FVlog_LogMessage(FVlog_log, refusal);
        return false;
    }
    FVmachineStatus status;
    TarvPlotState plot;
    TarvBox_GetPlotState(job.box, StatusReading::Fresh, plot);
    for (int passes = 0; passes < patience;) {
        if (!TarvBox_IsPausedPlotState(plot.state)) {
            if (IsAreaPlotted(job)) return true;
            ++passes;
        } else if (plot.stopState != TarvStopUnderWay) {
            job.boardPaused = ownPause;
            return true;
        }
        if (!TarvEngraving_WaitPass(job, status)) return false;
        TarvBox_GetPlotState(job.box, StatusReading::Last, plot);
    }
    TarvEngraving_LogMessage(FVmessageCategory::Error, FVmessage_noNumber,
                             "The TarvBox has not paused the engraving (plot state = %s)",
                             std::int32_t{plot.state});
    if (ownPause) TarvBox_ResumeEngraving(job.box); // or it might pause later, under a job that runs
    return false;
}

// ---- Running a job ----------------------------------------------------------------------------------

std::string_view SourceText(TarvJobSource source) {
    switch (source) {
    case TarvJobSource::File:
        return "Prepared (local)";
    case TarvJobSource::FTP:
        return "Prepared (FTP)";
    case TarvJobSource::Online:
        return "Online";
    }
    return "Unknown";
}

// Without one the laser would get neither its current nor its signals. FALSE when the job is cancelled.
bool WaitForFrontEnd(TarvEngraving& job) {
    FVmachineStatus status;
    while (job.cancelMode == TarvCancelMode::None && !FVmachine_IsConnected(job.machine))
        TarvEngraving_WaitPass(job, status);
    return job.cancelMode == TarvCancelMode::None;
}

// What the machine does before the first area. Gives the advance position at the start.
double Begin(TarvEngraving& job, const FLNTFParams& params) {
    FVmachine_LogEngravingStart(job.machine, job.box, params,
                                static_cast<std::uint32_t>(FLNTF_AreaCount(job.ruz)), SourceText(job.source));
    job.status = FVstatusCode::Preparing;
    job.tracksToEngrave = static_cast<std::uint32_t>(FLNTF_TracksToEngrave(job.ruz, -1)) *
                          static_cast<std::uint32_t>(TarvQGFcache_RepeatCount(params));
    job.engravingStatus.description = params.Description;

    AxialStatus axial;
    TarvBox_GetAxialStatus(job.box, StatusReading::Fresh, axial);
    FVmachine_SetLaserLampCurrent(job.machine, params.LaserLampCurrent);
    FVmachine_SendSignals(job.machine, {{FVsignal::LaserStart, true},
                                        {FVsignal::LaserStartPump, true},
                                        {FVsignal::LaserPower, false},
                                        {FVsignal::LaserStandby, true},
                                        {FVsignal::LaserStop, false},
                                        {FVsignal::LaserOpenShutter, false},
                                        {FVsignal::LaserCloseShutter, true},
                                        {FVsignal::Signal42, false},
                                        {FVsignal::TowerRed, false},
                                        {FVsignal::TowerYellow, false},
                                        {FVsignal::TowerGreen, true}});
    return axial.currentPos * FVconfiguration_AdvanceStepSize();
}

bool EngraveAreas(TarvEngraving& job, const FLNTFParams& params, TarvAreaSequence& sequence) {
    const std::int32_t areaCount = FLNTF_AreaCount(job.ruz);
    job.engravingStatus.areaCount = static_cast<std::uint32_t>(areaCount);

    // Two heads engrave the areas of two layers at once.
    std::int32_t areasPerLayer = 0;
    if (params.ShiftedTrackRepeatMode == 3 && params.layer.layerCount > 1) {
        const FLNTFRange range = FLNTF_GetLayerAreaRange(job.ruz, 1);
        areasPerLayer = range.last - range.first + 1;
    }
    for (std::int32_t i = 0; i < areaCount; ++i) {
        job.engravingStatus.areaNumber = static_cast<std::uint32_t>(i + 1);
        if (job.cancelMode != TarvCancelMode::None || !TarvEngraving_EngraveArea(job, i, sequence))
            return false;
        if (areasPerLayer > 0 && (i + 1) % areasPerLayer == 0) i += areasPerLayer;
    }
    return TarvEngraving_WaitWhileSuspended(job);
}

TarvFollowUp PlanReturn(TarvEngraving& job, const FLNTFParams& params, double startPosition, bool engraved) {
    TarvFollowUp followUp{.weekendMode = params.WeekendMode};
    if (!engraved) {
        if (!TarvBox_StopEngraving(job.box)) TarvEngraving_LogBoxError(job);
        followUp.returnFocus = job.cancelMode != TarvCancelMode::Emergency && !params.NoFocusReturn;
        return followUp;
    }
    followUp.returnFocus = !params.NoFocusReturn;
    followUp.returnAdvance = params.ReturnMode != FLReturnMode::None;
    if (params.ReturnMode == FLReturnMode::ToStart) followUp.advancePosition = params.OffsetX;
    if (params.ReturnMode == FLReturnMode::ToImagingStart) followUp.advancePosition = startPosition;
    if (followUp.returnAdvance && params.AdvanceMode == FLAdvanceMode::Block) {
        AxialStatus axial;
        TarvBox_GetAxialStatus(job.box, StatusReading::Fresh, axial);
        if (axial.axialState == axialBlockTo0 || axial.axialState == axialBlockFrom0)
            TarvBox_AxialStop(job.box, DriveStop::Normal);
    }
    return followUp;
}

// Nobody will finish a task once the operator has ended the server and his front-end has gone.
bool IsAbandoned(const TarvEngraving& job) {
    return TarvBoxServer_state->terminate && !FVmachine_IsConnected(job.machine);
}

// Both tasks have to be done, also after a cancel. But no drive sets out for its return after an emergency.
void WaitForTasks(TarvEngraving& job, TarvTask* followUp, TarvTask* clean, const TarvFollowUp& plan) {
    FVmachineStatus status;
    const bool returns = plan.returnAdvance || plan.returnFocus;
    while (!TarvTask_Finished(followUp) || !TarvTask_Finished(clean)) {
        if (returns && job.cancelMode == TarvCancelMode::Emergency &&
            TarvTask_Status(followUp) == TarvTaskStatus::Created)
            return;
        for (TarvTask* task : {followUp, clean}) TarvTask_Start(task, job.machine);
        TarvEngraving_WaitPass(job, status);
        if (IsAbandoned(job)) return;
        if (!plan.returnFocus && job.cancelMode == TarvCancelMode::None)
            TarvEngraving_ConsiderCrowning(job, status);
    }
}

void End(TarvEngraving& job, bool successful) {
    job.status = FVstatusCode::Idle;
    FVmachine_LogEngravingEnd(job.machine, successful);
    if (!successful) FVmachine_SetSignal(job.machine, FVsignal::Signal42, true);
    FVmachine_SendSignals(job.machine, {{FVsignal::TowerRed, !successful},
                                        {FVsignal::TowerYellow, successful},
                                        {FVsignal::TowerGreen, false}});
}

Owned<TarvEngraving> Create(TarvJobSource source) {
    Owned<TarvEngraving> job = MakeOwned<TarvEngraving>();
    FVbase_InitEngravingStatus(job->engravingStatus);
    job->source = source;
    return job;
}

} // namespace

void Free(TarvEngraving* job) noexcept {
    job->cache = nullptr; // its streams read from the connections
    FreeRecord(job);
}

Owned<TarvEngraving> TarvEngraving_CreateOnline(Owned<SocketConnection> connection, BytesIn ruz) {
    Owned<TarvEngraving> job = Create(TarvJobSource::Online);
    job->connection = std::move(connection);
    ErrorLevel level;
    job->ruz = FLNTF_OpenFromBytes(ruz);
    if (!job->ruz) {
        std::string host;
        Socket_GetConnectedHost(job->connection, host);
        job->message = FVmessage_With(
            FVmessage_Create(FVmessageCategory::Error, "TarvEngraving", 2, "cannot open file: %s"),
            "socket://" + host + ":4001");
    }
    return job;
}

Owned<TarvEngraving> TarvEngraving_CreateFTP(std::string_view ruzURI, std::string_view sourceHostIP) {
    Owned<TarvEngraving> job = Create(TarvJobSource::FTP);
    job->sourceHost = sourceHostIP;
    if (!ruzURI.starts_with("//")) {
        job->path = ruzURI;
    } else if (const std::size_t slash = ruzURI.find('/', 2); slash != npos) {
        job->host = ruzURI.substr(2, slash - 2);
        job->path = ruzURI.substr(slash);
    } else {
        job->message = FVmessage_With(
            FVmessage_Create(FVmessageCategory::Error, "TarvEngraving", 1, "illegal RUZ URI: %s"), ruzURI);
    }
    if (job->host.empty() || job->host == "localhost" || job->host == DirAcces_GetMachineName())
        job->source = TarvJobSource::File;
    return job;
}

void TarvEngraving_Destroy(Owned<TarvEngraving>& job) {
    job = nullptr;
}

bool TarvEngraving_Engrave(TarvEngraving* job, TarvBox* box, FVmachine* machine, FVyield yield) {
    if (!job) return false;
    job->box = box;
    job->machine = machine;
    job->yield = yield;

    job->status = FVstatusCode::Preparing; // opening may take long
    if (!job->message && WaitForFrontEnd(*job) && !job->ruz) TarvEngraving_OpenRuz(*job);
    Owned<FVmessage> refusal;
    if (job->message || job->cancelMode != TarvCancelMode::None ||
        !TarvEngraving_CheckParameter(*job, refusal)) {
        FVlog_LogMessage(FVlog_log, job->message ? job->message.get() : refusal.get());
        job->status = FVstatusCode::Idle;
        return false;
    }
    job->cache = TarvQGFcache_Create(job->ruz, job->source, TarvEngraving_OpenQgfCB, job);

    FLNTFParams params;
    FLNTF_GetParams(job->ruz, params);
    TarvAreaSequence sequence{.interruptCounter = params.InterruptAfterTrack};
    // Anybody can send to the data port: nothing is switched on or moved for data that turn out to be none.
    const bool online = job->source == TarvJobSource::Online;
    if (online) sequence.opened = TarvEngraving_OpenArea(*job, 0, 0);
    if ((online && !sequence.opened) || !WaitForFrontEnd(*job)) {
        job->status = FVstatusCode::Idle;
        return false;
    }
    const double startPosition = Begin(*job, params);
    TarvStatus atStart, atEnd;
    TarvBox_GetStatus(box, atStart);

    const bool engraved = EngraveAreas(*job, params, sequence);
    if (job->status != FVstatusCode::Cancelling) job->status = FVstatusCode::Preparing;

    const TarvFollowUp plan = PlanReturn(*job, params, startPosition, engraved);
    const Owned<TarvTask> followUp = TarvTask_CreateFollowUpEngraving(job->ruz, plan);
    WaitForTasks(*job, followUp, sequence.cleanTask, plan);

    const bool successful =
        engraved && TarvTask_Status(followUp) == TarvTaskStatus::Successful &&
        (!sequence.cleanTask || TarvTask_Status(sequence.cleanTask) == TarvTaskStatus::Successful);
    if (successful) {
        TarvBox_GetStatus(box, atEnd);
        if (atEnd.encoderErrors > atStart.encoderErrors)
            TarvEngraving_LogMessage(FVmessageCategory::Warning, 27,
                                     "There have been %s encoder errors during the engraving",
                                     atEnd.encoderErrors - atStart.encoderErrors);
    }
    End(*job, successful);
    return successful;
}

bool TarvEngraving_CheckParameter(const TarvEngraving& job, Owned<FVmessage>& message) {
    FLNTFParams params;
    FLNTF_GetParams(job.ruz, params);
    const auto refuse = [&message](std::uint32_t number, std::string_view text, const auto&... arguments) {
        message = FVmessage_With(FVmessage_Create(FVmessageCategory::Error, "TarvEngraving", number, text),
                                 arguments...);
        return false;
    };
    constexpr std::string_view tooManyBeams = "%s beams are not supported (max beams = %s)";
    constexpr std::int32_t maxBeams = TarvNumBeams;
    message = nullptr;

    const std::pair<bool, std::string_view> unsupported[] = {{params.TrackOverlay >= 2, "Track overlay"},
                                                             {params.Channel2Signal != 0, "Channel 2 signal"},
                                                             {params.BaseIntensity != 0, "Base intensity"},
                                                             {params.MirrorY, "MirrorY"},
                                                             {params.MirrorRotation, "Mirror rotation"}};
    for (const auto& [wanted, name] : unsupported)
        if (wanted) return refuse(5, "%s not supported yet", name);

    const std::int32_t beams = params.MultiChannel == 0 ? 1 : params.MultiChannel;
    if (beams > maxBeams) return refuse(28, tooManyBeams, beams, maxBeams);

    if (params.TrackRepeat > 1) {
        if (params.TrackRepeatMode == FLTrackRepeatMode::Track && params.AdvanceMode != FLAdvanceMode::Block)
            return refuse(20, "Immediate track repeat requires block mode advance");
        if (params.TrackRepeatMode == FLTrackRepeatMode::TrackMultiChannel &&
            params.MultiChannel > params.TrackRepeat)
            return refuse(21, "Conflicting settings: track repeat by multi beam = %s; beams = %s",
                          params.TrackRepeat, beams);
    }
    if (!TarvQGFcache_TwinHeadMode(params)) return true;

    if (std::fabs(FVconfiguration_ShiftedTrackRepeatOffset()) < 1e-8)
        return refuse(24, "No offset configured for shifted track repeat (fotravo.cfg: "
                          "SHIFTED_TRACK_REPEAT_OFFSET)");
    if (params.ShiftedTrackRepeatMode != 2 && params.ShiftedTrackRepeatMode != 3)
        return refuse(25, "Shifted track repeat mode %s not supported",
                      std::int32_t{params.ShiftedTrackRepeatMode});
    if (params.ShiftedTrackRepeatMode == 3 && params.layer.layerCount < 2)
        return refuse(23, "Shifted track repeat mode 3 requires layered engraving");
    if (beams > maxBeams / 2) return refuse(28, tooManyBeams, "2*" + std::to_string(beams), maxBeams);
    return true;
}

// ---- Pausing and stopping -----------------------------------------------------------------------------

void TarvEngraving_Pause(TarvEngraving* job, bool external) {
    if (!job || job->status != FVstatusCode::Running) return;
    job->status = FVstatusCode::Interrupting;
    LogInterrupting();

    if (!job->fill.started || BringBoardToRest(*job)) // between two areas it stands already
        PauseMachine(*job, external);
    else if (job->cancelMode == TarvCancelMode::None)
        job->status = FVstatusCode::Running;
}

bool TarvEngraving_InterruptBetweenAreas(TarvEngraving& job) {
    TarvEngraving_Pause(&job, false);
    return TarvEngraving_WaitWhileSuspended(job);
}

void TarvEngraving_Resume(TarvEngraving* job) {
    if (!job || job->status != FVstatusCode::Suspended || job->resuming) return;
    TarvEngraving_LogMessage(FVmessageCategory::Info, 8, "Resuming engraving...");
    Owned<TarvTask> task = TarvTask_CreateResumeEngraving(job->ruz, job->rotations);
    TarvTask_Start(task, job->machine);
    // Who asked has gone, or reads no more. The next front-end must not get the task.
    if (TarvTask_Status(task) == TarvTaskStatus::Created) return;
    job->resuming = true;
    const bool ready = RunTask(*job, std::move(task));
    job->resuming = false;
    if (!ready) return;
    if (job->boardPaused && !TarvBox_ResumeEngraving(job->box)) {
        TarvEngraving_LogBoxError(*job);
        return;
    }
    job->pausedTime += TarvEngraving::Clock::now() - job->pauseStart;
    job->boardPaused = false;
    job->status = FVstatusCode::Running;
}

void TarvEngraving_Cancel(TarvEngraving* job, TarvCancelMode mode) {
    if (!job) return;
    job->status = FVstatusCode::Cancelling;
    if (job->cancelMode != TarvCancelMode::Emergency) job->cancelMode = mode;
    const bool stopped = TarvBox_StopEngraving(job->box); // before anything that could take time
    TarvEngraving_LogMessage(FVmessageCategory::Error, 4, "Canceling engraving...");
    if (!stopped) TarvEngraving_LogBoxError(*job);
    TarvTask_CancelAllRunningTasks(job->machine);
}

void TarvEngraving_CheckInterruptAfterTrack(TarvEngraving& job, std::int32_t& counter) {
    if (counter <= 0 || job.status != FVstatusCode::Running) return;
    if (job.areaTracksDone + job.tracksDone < static_cast<std::uint32_t>(counter)) return;
    TarvEngraving_Pause(&job, false);
    counter = 0;
}

bool TarvEngraving_Yield(TarvEngraving& job, FVmachineStatus& status) {
    job.yield(status);
    job.lastYield = TarvEngraving::Clock::now();
    return job.cancelMode == TarvCancelMode::None;
}

bool TarvEngraving_WaitPass(TarvEngraving& job, FVmachineStatus& status) {
    TarvEngraving_Yield(job, status);
    Utility_Delay(10);
    return job.cancelMode == TarvCancelMode::None;
}

bool TarvEngraving_WaitWhileSuspended(TarvEngraving& job) {
    FVmachineStatus status;
    while (job.cancelMode == TarvCancelMode::None && job.status == FVstatusCode::Suspended)
        TarvEngraving_WaitPass(job, status);
    return job.cancelMode == TarvCancelMode::None;
}

// ---- Status ---------------------------------------------------------------------------------------------

FVstatusCode TarvEngraving_JobStatus(const TarvEngraving* job) {
    return job ? job->status : FVstatusCode::Idle;
}

TarvCancelMode TarvEngraving_CancelMode(const TarvEngraving* job) {
    return job ? job->cancelMode : TarvCancelMode::None;
}

void TarvEngraving_GetStatus(TarvEngraving* job, FVengravingStatus& status) {
    if (!job) {
        FVbase_InitEngravingStatus(status);
        return;
    }
    double elapsed = 0; // seconds
    if (job->startTime && (job->status == FVstatusCode::Suspended || job->status == FVstatusCode::Running)) {
        const bool running = job->status == FVstatusCode::Running;
        const auto until = running ? TarvEngraving::Clock::now() : job->pauseStart;
        elapsed = std::chrono::duration<double>(until - *job->startTime - job->pausedTime).count();
    }
    const std::int64_t total = std::int64_t{job->tracksToEngrave} - job->tracksSkipped;
    const std::int64_t engraved = std::int64_t{job->areaTracksDone} + job->tracksDone - job->tracksSkipped;
    if (engraved > 0 && std::fabs(elapsed) > 1e-8) {
        const double remaining = static_cast<double>(std::max<std::int64_t>(total - engraved, 0));
        job->engravingStatus.timeLeft = remaining / (static_cast<double>(engraved) / elapsed);
    }
    status = job->engravingStatus;
}

void TarvEngraving_LogBoxError(const TarvEngraving& job) {
    FVlog_LogMessage(FVlog_log, TarvBox_GetLastError(job.box));
}

void TarvEngraving_LogDebugMessage(std::string_view text, std::int32_t value) {
    TarvEngraving_LogMessage(FVmessageCategory::Debug, FVmessage_noNumber, text, value);
}
