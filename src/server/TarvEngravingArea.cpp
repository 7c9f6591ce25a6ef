// One area of a job after the other: the board is prepared, fed while the drum turns, and watched until the
// last rotation is on the cylinder.
#include "server/TarvEngravingJob.h"

#include "base/files/DirAcces.h"
#include "base/process/Utility.h"
#include "server/protocol/FVconfiguration.h"

#include <algorithm>
#include <limits>

namespace {

constexpr std::int32_t longestWaitForBuffer = 600; // seconds
constexpr double dangerouslyLow = 0.02;            // of the board's buffers
constexpr double enough = 0.5;

template <class T> struct Range {
    T minimum = std::numeric_limits<T>::max();
    T maximum = 0;
    double sum = 0;

    void Take(T value) {
        minimum = std::min(minimum, value);
        maximum = std::max(maximum, value);
        sum += static_cast<double>(value);
    }
};

// How evenly the drum turned.
class EncoderStatistic {
public:
    void Update(const FVmachineStatus& status) {
        if (status.status != FVstatusCode::Running) return;
        jitter_.Take(status.box.tarv.encoderJitter);
        speed_.Take(status.rotations);
        ++count_;
    }

    void Log() const {
        if (count_ == 0) return;
        constexpr double unit = 5; // ns
        const Owned<FVmessage> jitter = Create("Encoder jitter: avg=%sns  min=%sns  max=%sns");
        FVmessage_AddTextReal(jitter, 1, jitter_.sum / count_ * unit);
        FVmessage_AddTextReal(jitter, 0, jitter_.minimum * unit);
        FVmessage_AddTextReal(jitter, 0, jitter_.maximum * unit);
        FVlog_LogMessage(FVlog_log, jitter);

        const Owned<FVmessage> speed = Create("Rotation speed: avg=%srpm  min=%srpm  max=%srpm");
        for (const double value : {speed_.sum / count_, speed_.minimum, speed_.maximum})
            FVmessage_AddTextReal(speed, 1, value);
        FVlog_LogMessage(FVlog_log, speed);
    }

private:
    static Owned<FVmessage> Create(std::string_view text) {
        return FVmessage_Create(FVmessageCategory::Debug, "TarvEngraving", FVmessage_noNumber, text);
    }

    Range<std::uint32_t> jitter_;
    Range<double> speed_;
    std::uint32_t count_ = 0;
};

// One pass over one area.
class Pass {
public:
    Pass(TarvEngraving& job, TarvEngraveArea& area, std::int32_t areaIndex, std::int32_t repeatIndex,
         std::int32_t repeatCount, TarvAreaSequence& sequence)
        : job_(job), area_(area), areaIndex_(areaIndex), repeatIndex_(repeatIndex), repeatCount_(repeatCount),
          sequence_(sequence), axialPixel_(TarvEngraveArea_AxialPixel(&area)) {
        FLNTF_GetParams(job.ruz, params_);
    }

    bool Run() {
        job_.engravingStatus.areaDonePercent = 0;
        const bool engraved = Prepare() && Fill() && Plot();
        Finish(engraved);
        job_.fill = {};
        return engraved;
    }

private:
    bool Prepare();
    bool Fill();
    bool Plot();
    void Finish(bool engraved);

    bool TryStart();
    bool Start();
    bool FeedBoard();
    bool AwaitAdvance();
    bool CountFreeBuffers(StatusReading reading);
    bool IsCancelled() const { return job_.cancelMode != TarvCancelMode::None; }
    void Watch();
    void Interrupt() { TarvEngraving_CheckInterruptAfterTrack(job_, sequence_.interruptCounter); }
    void FollowSurface();
    std::int32_t TracksOnDrum(std::int32_t handedOver) const;
    void SetTracksDone(std::int32_t tracks);
    void StartCleaning();

    TarvEngraving& job_;
    TarvEngraveArea& area_;
    const std::int32_t areaIndex_, repeatIndex_, repeatCount_;
    TarvAreaSequence& sequence_;
    const std::int32_t axialPixel_;
    FLNTFParams params_;

    Owned<TarvBuffer> ring_;
    Owned<TarvTask> prepareTask_;
    std::string debugImage_;
    FVmachineStatus status_;
    EncoderStatistic statistic_;
    std::uint32_t encoderErrors_ = 0;
    std::int32_t tracks_ = 0;  // handed over to the board
    std::int32_t repeats_ = 0; // of the same tracks
    std::uint32_t freeBuffers_ = 0;
    std::int64_t withoutBuffer_ = 0; // ms
};

bool Pass::Prepare() {
    if (!TarvEngraving_WaitWhileSuspended(job_)) return false;
    TarvPlotState plot;
    TarvBox_GetPlotState(job_.box, StatusReading::Fresh, plot);
    if (plot.state == TarvPlotUnderrun && !TarvBox_StopEngraving(job_.box)) TarvEngraving_LogBoxError(job_);

    TarvEngraveParameters parameters;
    TarvEngraveArea_GetTarvEngraveParameter(&area_, parameters);
    if (!TarvBox_PrepareEngraving(job_.box, parameters)) {
        TarvEngraving_LogBoxError(job_);
        return false;
    }
    Owned<FVmessage> message;
    ring_ = TarvEngraveArea_CreateBuffer(&area_, params_, job_.box, message);
    if (!ring_) {
        if (message)
            FVlog_LogMessage(FVlog_log, message);
        else
            TarvEngraving_LogMessage(FVmessageCategory::Error, FVmessage_noNumber,
                                     "Cannot create engraving buffer");
        return false;
    }
    if (!TarvEngraving_Yield(job_, status_) || !TarvEngraving_WaitWhileSuspended(job_)) return false;
    encoderErrors_ = status_.box.tarv.encoderErrors;

    ImageParameters image;
    TarvEngraveArea_GetImageParameter(&area_, image);
    TarvBox_PrepareImageStoring(job_.box, image);
    TarvBox_GetDebugImageFilename(job_.box, debugImage_);
    job_.fill = {.totalBuffers = TarvBox_GetTotalBuffers(job_.box)};

    FVengravingParams areaParams;
    TarvEngraveArea_GetParameter(&area_, areaParams);
    TarvEngraving_UpdateCrowning(job_, areaParams);
    if (job_.crowning) areaParams.focusPosition -= job_.crowning->currentOffset;
    FVmachine_LogAreaParameter(job_.machine, axialPixel_, TarvEngraveArea_Interleave(&area_),
                               TarvEngraveArea_BeamCount(&area_), TarvEngraveArea_TwinHeadMode(&area_),
                               areaParams, parameters);

    job_.rotations = areaParams.rotations;
    prepareTask_ = TarvTask_CreatePrepareEngraving(job_.ruz, areaParams, job_.areasStarted == 0);
    TarvTask_Start(prepareTask_, job_.machine);
    ++job_.areasStarted;
    job_.status = FVstatusCode::Preparing;

    if (TarvBox_SkipToEngravingPosition(job_.box, TarvEngraveArea_AxialPosition(&area_))) return true;
    TarvEngraving_LogBoxError(job_);
    return false;
}

bool Pass::Fill() {
    while (!TarvEngraveArea_IsFinished(&area_, tracks_, repeats_)) {
        if (!TarvEngraving_Yield(job_, status_)) return false;
        Watch();
        if (!job_.fill.started && CountFreeBuffers(StatusReading::Last) &&
            freeBuffers_ < job_.fill.totalBuffers / 2 && !TryStart())
            return false;
        if (!FeedBoard()) return false;
        SetTracksDone(TracksOnDrum(tracks_));
        Interrupt();
        FollowSurface();
    }
    return true;
}

bool Pass::Plot() {
    TarvBox_SignalEndOfDownloads(job_.box);
    job_.fill.closed = true;
    for (;;) {
        // A paused board is not asked: once it has told that all is plotted, it can't be resumed any more.
        if (!TarvEngraving_WaitWhileSuspended(job_)) return false;
        if (!job_.fill.started) {
            if (!TryStart()) return false;
        } else if (job_.fill.pausedForData && TarvBox_ResumeEngraving(job_.box)) {
            job_.fill.pausedForData = false;
            TarvEngraving_LogMessage(FVmessageCategory::Info, 16, "Resuming paused engraving");
        }
        bool failed = false;
        if (TarvBox_AllBuffersPlotted(job_.box, &failed)) break;
        if (failed) return false;
        CountFreeBuffers(StatusReading::Fresh);
        SetTracksDone(TracksOnDrum(axialPixel_));
        Interrupt();
        const bool goOn = TarvEngraving_WaitPass(job_, status_);
        Watch();
        if (!goOn) return false;
        FollowSurface();
    }
    SetTracksDone(axialPixel_);
    Interrupt();
    return TarvEngraving_WaitWhileSuspended(job_) && AwaitAdvance();
}

// When the advance was moved in a pause the board first brings it back, and takes no other area meanwhile.
bool Pass::AwaitAdvance() {
    for (AxialStatus advance;;) {
        TarvBox_GetAxialStatus(job_.box, StatusReading::Fresh, advance);
        if (!TarvBox_IsDriveMoving(advance.axialState)) return true;
        if (!TarvEngraving_WaitPass(job_, status_)) return false;
    }
}

// FALSE when the board didn't say; the count before stays then.
bool Pass::CountFreeBuffers(StatusReading reading) {
    const auto count = TarvBox_CountFreeBuffers(job_.box, reading);
    freeBuffers_ = count.value_or(freeBuffers_);
    return count.has_value();
}

void Pass::Watch() {
    if (!job_.fill.started) return;
    TarvEngraveArea_LogSkips(&area_, status_.box.advance.currentPos, false, job_.tracksSkipped);
    statistic_.Update(status_);
}

// While the machine is prepared or interrupted the focus is the front-end's, and after a cancel it stays.
void Pass::FollowSurface() {
    if (job_.status == FVstatusCode::Running) TarvEngraving_ConsiderCrowning(job_, status_);
}

// Starts the board once the machine is ready. FALSE when it never will be.
bool Pass::TryStart() {
    if (job_.status == FVstatusCode::Suspended) return true;
    if (sequence_.cleanTask) {
        TarvTask_Start(sequence_.cleanTask, job_.machine);
        const TarvTaskStatus cleaning = TarvTask_Status(sequence_.cleanTask);
        if (cleaning == TarvTaskStatus::Successful) TarvTask_Destroy(sequence_.cleanTask);
        return cleaning != TarvTaskStatus::Failed;
    }
    TarvTask_Start(prepareTask_, job_.machine);
    switch (TarvTask_Status(prepareTask_)) {
    case TarvTaskStatus::Created:
    case TarvTaskStatus::Running:
        return true;
    case TarvTaskStatus::Successful:
        return Start();
    case TarvTaskStatus::Failed:
        break;
    }
    TarvBox_AxialStop(job_.box, DriveStop::Normal);
    TarvBox_FocusStop(job_.box, DriveStop::Normal);
    return false;
}

bool Pass::Start() {
    const std::int32_t areaCount = FLNTF_AreaCount(job_.ruz);
    if (repeatCount_ > 1)
        TarvEngraving_LogMessage(FVmessageCategory::Info, 13, "Starting engraving part %s/%s (repeat %s/%s)",
                                 areaIndex_ + 1, areaCount, repeatIndex_ + 1, repeatCount_);
    else
        TarvEngraving_LogMessage(FVmessageCategory::Info, 9, "Starting engraving part %s/%s", areaIndex_ + 1,
                                 areaCount);
    if (!TarvBox_StartEngraving(job_.box)) {
        TarvEngraving_LogBoxError(job_);
        return false;
    }
    job_.fill.started = true;
    job_.status = FVstatusCode::Running;
    if (!job_.startTime) job_.startTime = TarvEngraving::Clock::now();
    if (!debugImage_.empty())
        TarvEngraving_LogMessage(FVmessageCategory::Info, 17, "Writing engraving data to file %s",
                                 DirAcces_GetMachineName() + ":" + debugImage_);
    return true;
}

// One buffer, if the board has room for it. None in the pass that pauses or resumes the board.
bool Pass::FeedBoard() {
    const bool counted = CountFreeBuffers(StatusReading::Last);
    if (counted && job_.fill.started) {
        const bool waited = job_.fill.pausedForData;
        if (!TarvEngraving_KeepFilled(job_, freeBuffers_)) return false;
        if (waited != job_.fill.pausedForData) return true;
    }
    if (!counted || freeBuffers_ == 0) {
        Utility_Delay(10);
        if (!job_.fill.started || job_.status != FVstatusCode::Running) return true;
        withoutBuffer_ += 10;
        bool failed = false; // a start that was refused late shows in no count
        if (counted && withoutBuffer_ % 1000 == 0) TarvBox_AllBuffersPlotted(job_.box, &failed);
        if (failed) return false;
        if (withoutBuffer_ <= longestWaitForBuffer * 1000) return true;
        TarvEngraving_LogMessage(FVmessageCategory::Error, 6, "No free TarvBox buffer within %s seconds",
                                 longestWaitForBuffer);
        return false;
    }
    withoutBuffer_ = 0;
    Owned<FVmessage> message;
    if (TarvEngraveArea_FillTarvBoxBuffer(job_.box, &area_, ring_, tracks_, repeats_, message,
                                          [this] { return IsCancelled(); }))
        return true;
    if (!IsCancelled()) FVlog_LogMessage(FVlog_log, message);
    return false;
}

// Of the tracks handed over, those that the drum has turned past.
std::int32_t Pass::TracksOnDrum(std::int32_t handedOver) const {
    if (!job_.fill.started) return 0;
    std::int32_t inBoard = static_cast<std::int32_t>(job_.fill.totalBuffers - freeBuffers_) *
                           TarvEngraveArea_AdvanceTracksPerRotation(&area_);
    if (params_.TrackRepeat > 1 && params_.TrackRepeatMode == FLTrackRepeatMode::Track)
        inBoard /= params_.TrackRepeat;
    return std::clamp(handedOver - inBoard - TarvEngraveArea_BufferedSkips(&area_), 0, axialPixel_);
}

void Pass::SetTracksDone(std::int32_t tracks) {
    job_.areaTracksDone = static_cast<std::uint32_t>(tracks);
    job_.engravingStatus.areaDonePercent = axialPixel_ > 0 ? tracks * 100.0 / axialPixel_ : 100.0;
}

void Pass::Finish(bool engraved) {
    if (!TarvTask_Finished(prepareTask_)) TarvTask_Cancel(prepareTask_, job_.machine);
    TarvTask_Destroy(prepareTask_);
    if (!engraved) {
        if (job_.fill.started)
            TarvEngraving_LogMessage(FVmessageCategory::Error, 11, "Engraving part failed");
        return;
    }
    TarvEngraveArea_LogSkips(&area_, 0, true, job_.tracksSkipped);
    TarvEngraving_LogMessage(FVmessageCategory::Info, 10, "Engraving part finished");
    const TarvStatus& board = status_.box.tarv;
    TarvEngraving_LogDebugMessage("Pixel clock errors: %s",
                                  static_cast<std::int32_t>(board.numPixelClockErrors));
    TarvEngraving_LogDebugMessage("Encoder errors: %s",
                                  static_cast<std::int32_t>(board.encoderErrors - encoderErrors_));
    statistic_.Log();
    StartCleaning();
    job_.tracksDone += static_cast<std::uint32_t>(axialPixel_);
    job_.areaTracksDone = 0;
}

void Pass::StartCleaning() {
    if (!TarvEngraveArea_CleanExhauster(&area_) && !FVconfiguration_AlwaysCleanExhauster()) return;
    if (FVconfiguration_CleanExhausterTimeout() <= 0) return;
    const auto now = TarvEngraving::Clock::now();
    const std::chrono::milliseconds lag(FVconfiguration_MinCleanExhausterTimeLag());
    if (lag.count() != 0 && sequence_.cleanTime && now - *sequence_.cleanTime <= lag) return;
    sequence_.cleanTask = TarvTask_CreateCleanExhauster(job_.ruz);
    TarvTask_Start(sequence_.cleanTask, job_.machine);
    sequence_.cleanTime = now;
}

// Takes what the sender still has of an area's data.
bool SkipData(TarvEngraving& job, TarvEngraveArea* area) {
    Owned<FVmessage> message;
    if (TarvEngraveArea_SkipAll(area, message)) return true;
    if (job.cancelMode == TarvCancelMode::None) FVlog_LogMessage(FVlog_log, message);
    return false;
}

// An area in which nothing is engraved still has data, which the next one's stand behind.
bool SkipArea(TarvEngraving& job, Owned<TarvEngraveArea> area, std::int32_t areaIndex,
              std::int32_t repeatIndex, std::int32_t repeatCount) {
    const auto tracks = static_cast<std::uint32_t>(TarvEngraveArea_AxialPixel(area)) *
                        static_cast<std::uint32_t>(repeatCount - repeatIndex);
    FLNTFParams params;
    FLNTF_GetParams(job.ruz, params);
    const bool sentAgain = job.source == TarvJobSource::Online && params.QGFMultiSend;
    for (;;) {
        if (!area || !SkipData(job, area)) return false;
        if (!sentAgain || ++repeatIndex >= repeatCount) break;
        TarvEngraveArea_Destroy(area);
        area = TarvEngraving_OpenArea(job, areaIndex, repeatIndex);
    }
    job.tracksDone += tracks;
    job.tracksSkipped += tracks;
    job.areaTracksDone = 0;
    TarvEngraving_LogMessage(FVmessageCategory::Info, 26,
                             "Skipping engraving part %s/%s because it is only a skip", areaIndex + 1,
                             FLNTF_AreaCount(job.ruz));
    return true;
}

} // namespace

Owned<TarvEngraveArea> TarvEngraving_OpenArea(TarvEngraving& job, std::int32_t areaIndex,
                                              std::int32_t repeatIndex) {
    FLNTFParams params;
    FLNTF_GetParams(job.ruz, params);
    Owned<FVmessage> message;
    Owned<TarvEngraveArea> area = TarvEngraveArea_Create(job.ruz, job.cache, areaIndex, repeatIndex,
                                                         TarvQGFcache_RepeatCount(params), message);
    if (!area && job.cancelMode == TarvCancelMode::None) FVlog_LogMessage(FVlog_log, message);
    return area;
}

bool TarvEngraving_EngraveArea(TarvEngraving& job, std::int32_t areaIndex, TarvAreaSequence& sequence) {
    FLNTFParams params;
    FLNTF_GetParams(job.ruz, params);
    const std::int32_t repeatCount = TarvQGFcache_RepeatCount(params);
    FLInterruptMode interrupt = FLInterruptMode::Off;
    for (std::int32_t repeat = 0; repeat < repeatCount; ++repeat) {
        job.engravingStatus.areaDonePercent = 0;
        Owned<TarvEngraveArea> area =
            sequence.opened ? std::move(sequence.opened) : TarvEngraving_OpenArea(job, areaIndex, repeat);
        if (!area) return false;
        if (TarvEngraveArea_IsSkippable(area))
            return SkipArea(job, std::move(area), areaIndex, repeat, repeatCount);

        interrupt = TarvEngraveArea_InterruptMode(area);
        if (repeat == 0 && interrupt == FLInterruptMode::BeforeArea &&
            !TarvEngraving_InterruptBetweenAreas(job))
            return false;
        if (job.cancelMode != TarvCancelMode::None ||
            !TarvEngraving_EngraveAreaRepeat(job, *area, areaIndex, repeat, repeatCount, sequence))
            return false;
        // A pass may have fewer tracks than lines. The next one needs the copy whole, or the data behind.
        if (job.source == TarvJobSource::Online && repeat + 1 < repeatCount && !SkipData(job, area))
            return false;
    }
    return interrupt != FLInterruptMode::AfterArea || TarvEngraving_InterruptBetweenAreas(job);
}

bool TarvEngraving_EngraveAreaRepeat(TarvEngraving& job, TarvEngraveArea& area, std::int32_t areaIndex,
                                     std::int32_t repeatIndex, std::int32_t repeatCount,
                                     TarvAreaSequence& sequence) {
    return Pass(job, area, areaIndex, repeatIndex, repeatCount, sequence).Run();
}

bool TarvEngraving_KeepFilled(TarvEngraving& job, std::uint32_t freeBuffers) {
    TarvBoardFill& fill = job.fill;
    if (fill.totalBuffers == 0 || job.status != FVstatusCode::Running) return true;
    const double level = (double(fill.totalBuffers) - freeBuffers) / fill.totalBuffers;
    if (!fill.pausedForData && level < dangerouslyLow) {
        if (!TarvBox_PauseEngraving(job.box)) {
            TarvEngraving_LogMessage(
                FVmessageCategory::Error, 14,
                "The TarvBox cannot be provided with data fast enough. The fill level of "
                "the buffer is dangerously low.");
            TarvEngraving_Cancel(&job, TarvCancelMode::ByServer);
            return false;
        }
        fill.pausedForData = true;
        TarvEngraving_LogMessage(FVmessageCategory::Warning, 15,
                                 "Engraving will be paused shortly because not enough data is available");
    } else if (fill.pausedForData && level > enough && TarvBox_ResumeEngraving(job.box)) {
        fill.pausedForData = false;
        TarvEngraving_LogMessage(FVmessageCategory::Info, 16, "Resuming paused engraving");
    }
    return true;
}
