// A job in memory and its parts, for the sources of TarvEngraving only.
#pragma once

#include "ipc/Socket.h"
#include "server/FTP.h"
#include "server/TarvEngraving.h"
#include "server/TarvTask.h"
#include "server/engrave/TarvEngraveArea.h"
#include "server/engrave/TarvQGFcache.h"
#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

// The focus that follows a barrel-shaped cylinder. Micrometres.
struct TarvCrowning {
    double radius = 0;
    double centre = 0; // along the axis
    double radiusMinusDelta = 0;
    bool hollow = false; // thinner in the middle
    double advanceStepSize = 0;
    double focusStepSize = 0;
    double currentOffset = 0;
    double baseFocusPosition = 0;
};

// How the board stands in the running pass over an area. The fill loop and the wait for late data both keep
// it from running dry.
struct TarvBoardFill {
    std::uint32_t totalBuffers = 0; // 0: no pass is running
    bool started = false;
    bool closed = false; // the board has all of its buffers
    bool pausedForData = false;
};

struct TarvEngraving {
    using Clock = std::chrono::steady_clock; // for all durations: the wall clock may be set meanwhile

    Owned<FLNTFHandle> ruz;
    Owned<FVmessage> message; // why the job could not be opened
    FVengravingStatus engravingStatus;
    FVstatusCode status = FVstatusCode::Idle;
    TarvCancelMode cancelMode = TarvCancelMode::None;

    std::uint32_t tracksToEngrave = 1; // of the whole job, with repeats
    std::uint32_t tracksDone = 0;      // of the areas behind it
    std::uint32_t tracksSkipped = 0;
    std::uint32_t areaTracksDone = 0;
    std::uint32_t areasStarted = 0;
    double rotations = 0;                       // of the drum, for the area that was prepared last
    std::optional<Clock::time_point> startTime; // of the board
    Clock::time_point pauseStart;
    Clock::duration pausedTime{};

    TarvBox* box = nullptr; // from Engrave on
    FVmachine* machine = nullptr;
    FVyield yield = nullptr;
    Clock::time_point lastYield;
    TarvBoardFill fill;
    bool boardPaused = false; // Pause has paused the board, too, and Resume has to resume it
    bool resuming = false;    // a Resume is waiting for the machine

    Owned<TarvQGFcache> cache;
    std::unique_ptr<TarvCrowning> crowning;

    TarvJobSource source = TarvJobSource::File;
    Owned<SocketConnection> connection;
    Owned<FTPConnection> ftp;
    std::string host;
    std::string path;
    std::string sourceHost;
    std::optional<bool> dataBeside; // the job file on the FTP server; unknown before the first data file
};

// All three answer FALSE once the job is cancelled. A pass of a wait yields with the caller's status record,
// then sleeps 10 ms.
bool TarvEngraving_Yield(TarvEngraving& job, FVmachineStatus& status);
bool TarvEngraving_WaitPass(TarvEngraving& job, FVmachineStatus& status);
bool TarvEngraving_WaitWhileSuspended(TarvEngraving& job);

// Opens the job file that "startEngraving" named. FALSE with the job's message.
bool TarvEngraving_OpenRuz(TarvEngraving& job);

// Pauses the board below 2 % of filled buffers and resumes it above 50 %, in status Running only. Called by
// the fill loop and in each pass that waits for late data. FALSE when the board could not be paused: the job
// is cancelled then.
bool TarvEngraving_KeepFilled(TarvEngraving& job, std::uint32_t freeBuffers);

// A stream over QGF file number n, at its first byte (TarvQGFcacheOpen; the context is the job). The one over
// the data connection waits for late bytes in passes as above, and fails when the job is cancelled or the
// sender has gone. Its end leaves the connection open.
Owned<InputStream> TarvEngraving_OpenQgfCB(std::int32_t qgfNumber, void* job, Owned<FVmessage>& message);

// The interrupt before or after an area. The board stands then and refuses to pause or resume, so only the
// machine is paused, by its tasks. Returns when the operator goes on; FALSE when the job was cancelled.
bool TarvEngraving_InterruptBetweenAreas(TarvEngraving& job);

bool TarvEngraving_CheckParameter(const TarvEngraving& job, Owned<FVmessage>& message);
void TarvEngraving_CheckInterruptAfterTrack(TarvEngraving& job, std::int32_t& counter); // pauses once

template <class... Arguments> void TarvEngraving_LogMessage(FVmessageCategory category, std::uint32_t number,
                                                            std::string_view text, Arguments&&... arguments) {
    FVlog_LogMessage(FVlog_log, FVmessage_With(FVmessage_Create(category, "TarvEngraving", number, text),
                                               std::forward<Arguments>(arguments)...));
}
void TarvEngraving_LogBoxError(const TarvEngraving& job); // the last one of the board
void TarvEngraving_LogDebugMessage(std::string_view text, std::int32_t value);

// What goes on from one area to the next.
struct TarvAreaSequence {
    Owned<TarvEngraveArea> opened = {}; // the first one of an online job, until it is engraved
    Owned<TarvTask> cleanTask = {};     // the exhauster; the board waits for it before it starts again
    std::optional<TarvEngraving::Clock::time_point> cleanTime = {};
    std::int32_t interruptCounter = 0;
};
// Null, with the reason in the log, when its data can't be engraved.
Owned<TarvEngraveArea> TarvEngraving_OpenArea(TarvEngraving& job, std::int32_t areaIndex,
                                              std::int32_t repeatIndex);
bool TarvEngraving_EngraveArea(TarvEngraving& job, std::int32_t areaIndex, TarvAreaSequence& sequence);
bool TarvEngraving_EngraveAreaRepeat(TarvEngraving& job, TarvEngraveArea& area, std::int32_t areaIndex,
                                     std::int32_t repeatIndex, std::int32_t repeatCount,
                                     TarvAreaSequence& sequence);

void TarvEngraving_UpdateCrowning(TarvEngraving& job, const FVengravingParams& area);
void TarvEngraving_ConsiderCrowning(TarvEngraving& job, const FVmachineStatus& status);
double TarvEngraving_CalcCrowningOffset(const TarvCrowning* crowning, double advancePosition);
