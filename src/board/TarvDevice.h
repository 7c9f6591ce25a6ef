// One controller board: what it is, its engraving, its drives, its beams and its maintenance.
//
// Everything goes through command FIFOs. Most commands are only sent; their results are read in passing by
// the calls that follow, so a refused command is reported by a later call; only start, pause, resume and the
// end of direct access wait for their own. What a drive refuses to do fails no call; it is kept for
// takeDriveRefusal(). Failures are std::runtime_error.
#pragma once

#include "board/DriverLog.h"
#include "board/TarvCommands.h"
#include "board/TarvInterface.h"
#include "board/TarvSysInfoEntry.h"
#include "board/Timing.h"
#include "board/xdma/PciEDevice.h"

#include <array>
#include <cstdint>
#include <deque>
#include <exception>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

enum class TarvDeviceState : std::uint32_t {
    closed,
    idle,                     // open, no engraving prepared
    prepared,                 // buffers may be downloaded
    startRequested,           // started before the first buffer, which then starts the plotting
    downloadsClosed,          // all buffers downloaded before the start
    engraving,                // plotting, further buffers may follow
    engravingDownloadsClosed, // plotting the last buffers
    allPlotted,
    directAccess, // beams held at set levels
};

// The seven values of the board's HCPI registers, in their order.
struct TarvHcpi {
    std::uint64_t value0;
    std::uint16_t value1, value2;
    std::uint64_t value3;
    std::uint16_t value4, value5;
    std::uint64_t value6;
};

// Six words whose meaning is the firmware's, and whether the user has confirmed the update on the panel.
using TarvProgress = std::function<void(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                                        std::uint32_t, std::uint32_t, bool)>;

using TarvSysInfoMap = std::map<std::string, TarvSysInfoEntry>;

class TarvDevice {
public:
    static std::vector<std::unique_ptr<TarvDevice>> enumerate();

    TarvDevice(std::shared_ptr<PciEDevice> device, std::uint32_t index);
    ~TarvDevice();
    TarvDevice(const TarvDevice&) = delete;
    TarvDevice& operator=(const TarvDevice&) = delete;

    void open(bool checkFirmware);
    void close(std::uint32_t rebootOption);
    TarvDeviceState state() const;

    // What the board told when it was opened. Versions are major << 20 | minor << 10 | patch.
    std::uint32_t hdlVersion() const;
    std::uint32_t bootStatus() const;
    bool isInFallbackMode() const;
    std::uint32_t firmwareVersion() const;
    std::string firmwareVersionString() const;
    std::string compatibleFirmwareVersionString() const;
    bool isFirmwareCompatible() const;
    void firmwareCompilationDate(std::uint32_t& year, std::uint32_t& month, std::uint32_t& day) const;
    std::uint32_t serialNumber() const;
    std::uint32_t features() const;

    void hcpi(TarvHcpi& record);
    TarvStatus getStatus();

    // Engraving.
    void setNumEncoderTicks(std::uint32_t ticks);
    void prepareEngraving(const TarvEngraveParameters& parameters);
    std::uint32_t getBufferSize() const;
    std::uint32_t getTotalBuffers() const;
    std::uint32_t getFreeBuffers();
    std::uint32_t getPlottedBuffers();
    bool allBuffersPlotted();
    bool engravingSystemIsArmed() const;
    void skipToEngravingPosition(std::uint32_t position);
    void fillNextBuffer(const std::uint8_t* data, bool blockDone);
    void signalEndOfDownloads();
    void startEngraving();
    void stopEngraving();
    void pauseEngraving();
    void resumeEngraving();
    void cutBeams();
    std::pair<std::uint32_t, std::uint32_t> getPlotState(bool blocking); // plot state and stop state

    // Drives.
    void setFocusSignalPolarities(std::uint32_t mask);
    void setAxialSignalPolarities(std::uint32_t mask);
    void setFocusConfig(std::uint32_t activeTime, std::uint32_t maxInactiveTime,
                        std::uint32_t minInactiveTime, std::uint32_t inactiveTimeDelta,
                        std::uint32_t maxSteps, std::uint32_t maxStepsFromINI0);
    void setAxialConfig(std::uint32_t activeTime, std::uint32_t maxInactiveTime,
                        std::uint32_t minInactiveTime, std::uint32_t inactiveTimeDelta,
                        std::uint32_t maxSteps, std::uint32_t maxStepsFromINI0);
    FocusStatus getFocusStatus(bool blocking);
    AxialStatus getAxialStatus(bool blocking);
    void focusReset();
    void axialReset();
    void focusReference();
    void axialReference();
    void focusMove(std::int32_t steps, bool slow);
    void axialMove(std::int32_t steps, bool slow);
    void focusMoveAbsolute(std::uint32_t position, bool slow);
    void axialMoveAbsolute(std::uint32_t position, bool slow);
    void focusStop(bool emergency);
    void axialStop(bool emergency);
    bool hasDriveRefusal() const { return !driveRefusals_.empty(); }
    std::optional<std::string> takeDriveRefusal(); // the oldest

    // Beams without plot data, and the panel.
    void enableDirectAccess(bool enable);
    void setBeamToLevel(std::int32_t beam, double level);
    void setBlockDone(bool done);
    bool getPrintEnable();
    void setLcdBeamConfigInfo(const std::string& text);
    void setLcdStatusLine(const std::string& text, bool statusFlag);
    void getLcdStatusLine(std::string& text, bool& statusFlag);

    // Maintenance of an idle board.
    void updateFirmware(std::span<const std::uint8_t> data, bool goldenMaster, const TarvProgress& progress,
                        const std::array<std::uint32_t, 5>* signature);
    void updateLcdEeprom(std::span<const std::uint8_t> data);
    void getSysInfoMap(TarvSysInfoMap& map);
    void setSysInfoMap(const TarvSysInfoMap& map);
    void measurePcieTransferSpeed(std::uint64_t& durationUs, bool& mismatch,
                                  std::vector<std::uint8_t>& readBuffer,
                                  std::vector<std::uint8_t>& writeBuffer, bool verify);

    // How many changes of the FIFOs are kept for the log that a time-out writes; none at first.
    void setCmdFifoDebugBufferSize(std::uint64_t size) { fifoHistoryLimit_ = size; }

    static const char* getCmdCodeString(std::uint16_t code);
    static const char* getCmdResultString(std::uint16_t result);
    static const char* getTarvCmdFifoIdString(TarvCmdFifoId id);
    static float rawToTemperature(std::uint32_t raw); // degrees Celsius
    static float rawToVoltage(std::uint32_t raw);     // V

private:
    // Times in microseconds.
    static constexpr std::uint64_t cmdTimeout = 500000;
    static constexpr std::uint64_t longCmdTimeout = 2000000;
    static constexpr std::uint64_t bufferLogInterval = 500000;
    static constexpr std::uint64_t statusRequestInterval = 500000;
    static constexpr std::uint32_t maxPendingStatusRequests = 100;

    using Cmd = ENUM_TAG_CmdCode;
    using Arguments = std::array<std::uint32_t, 6>;

    // An input FIFO with the commands whose results are outstanding.
    struct CmdQueue {
        struct Pending {
            Cmd code;
            std::uint32_t number;
            std::uint32_t argument; // the first
        };
        std::uint32_t nextCmdNumber = 1;
        std::uint32_t prevCmdNumber = 0;
        std::map<Cmd, std::uint32_t> sentCount;
        std::map<Cmd, std::uint32_t> pendingCount;
        std::deque<Pending> pending; // oldest first
    };

    struct Version {
        std::uint32_t major, minor, patch;
        std::uint32_t packed() const { return major << 20 | minor << 10 | patch; }
    };
    struct Date {
        std::uint32_t year, month, day;
    };
    struct Area {
        std::uint32_t address, size;
    };
    struct FirmwareUpdate {
        std::uint32_t buffer, progressEnd, goldenMasterBuffer;
    };

    // Failures.
    std::string generateThrowMessage(const std::string& text) const;
    template <class... Values> [[noreturn]] void fail(const char* text, const Values&... values) const {
        throw std::runtime_error(generateThrowMessage(Formatted(text, values...)));
    }
    void require(const char* operation, const char (&reasonByState)[10]) const;

    // Runs a step that the failures of earlier commands must not prevent. They and its own are kept, and the
    // first is thrown by the next operation that reads results. Tells whether the step ran to its end.
    template <class Step> bool keepFailures(Step&& step) {
        ++keeping_;
        bool done = false;
        try {
            step();
            done = true;
        } catch (const std::exception&) {
            if (!keptFailure_) keptFailure_ = std::current_exception();
        }
        --keeping_;
        return done;
    }
    void throwKeptFailure();

    // Commands.
    void synchronise();
    void recoverStep();
    void send(Cmd code, const Arguments& arguments = {}, bool priority = false);
    bool sendSurely(Cmd code, const Arguments& arguments = {}, bool priority = false); // keeps failures
    void confirm(Cmd code, const std::function<void()>& sending);
    void writeCommand(bool priority, Cmd code, const Arguments& arguments);
    void countCommand(bool priority, Cmd code, const Arguments& arguments);
    void handOver(bool priority, Cmd code, const Arguments& arguments);
    void writeOwed();
    void writeOwedReset(Cmd next);
    void wait(Cmd code, bool priority = false);
    void waitForAll(bool priority);
    void lowLevelDeferredCmdEnqueue(std::uint64_t timeout, bool priority, bool blockDone, Cmd code,
                                    Arguments arguments);
    void lowLevelDeferredCmdProcess();
    void lowLevelDeferredCmdPoll(std::uint64_t timeout, bool priority, Cmd code, std::uint32_t maxPending,
                                 const TarvProgress& progress = {});
    void lowLevelPlotForceStatusUpdate(std::uint64_t timeout);
    void lowLevelPlotForceNumControlledEntries(std::uint64_t timeout, std::uint32_t count);
    void lowLevelPlotForceUsableEntryAddresses(std::uint64_t timeout, std::uint32_t count);
    void lowLevelCmdFifoDebugUpdate(TarvCmdFifoId id, const TarvCmdFifoStats& stats);
    void lowLevelDumpDebugBuffer() noexcept;
    void lowLevelFirmwareUpdateTransmitProgress(const TarvProgress& progress);
    void lowLevelUpdateStatus(std::uint32_t address, std::uint32_t size);

    TarvCmdFifoStats readStats(TarvCmdFifoId id);
    void raiseStrobe(TarvCmdFifoId id);
    void lowerStrobe(TarvCmdFifoId id);
    bool takeResult(bool& priority, TarvCmdResultRecord& record);
    void handleResult(bool priority, const TarvCmdResultRecord& record);
    std::uint32_t matchResult(bool priority, const TarvCmdResultRecord& record);
    void storeResult(bool priority, const TarvCmdResultRecord& record);
    void storeStatusLine(const Arguments& data);
    std::string describeRefusal(Cmd code, TarvCmdResult result) const;
    [[noreturn]] void failCommand(Cmd code, TarvCmdResult result);
    bool isEngravingPrepared() const;

    void cleanUpOpenDevice();
    void throwLostRotation() const;
    void startPlotting();
    void resetPlot();
    void closeDownloads();
    std::uint32_t countUsedBuffers(bool logged);
    static std::uint32_t boardLevel(double intensity); // 0.0 to 1.0 as 0 to 4095
    void sendDirectAccessValues();
    void stopDrive(Cmd code, bool emergency = false);
    bool isMoveWaiting(Cmd stop);
    void requireBoardSize(Cmd command, std::uint64_t size);
    void awaitConfirmation(const std::array<std::uint32_t, 5>& signature);
    void leaveConfirmation();
    void writePadded(std::uint32_t address, std::span<const std::uint8_t> data, const char* label,
                     const char* restLabel);

    std::shared_ptr<PciEDevice> device_;
    std::uint32_t index_;
    TarvDeviceState state_ = TarvDeviceState::closed;

    // What the board has yet to be told, with the first argument: the normal FIFO was full, or the command
    // was not carried out. It goes ahead of the next normal command.
    std::map<Cmd, std::uint32_t> owed_;
    bool resetOwed_ = false; // the same for the plot's reset, which goes through the priority FIFO

    CmdQueue normalQueue_, priorityQueue_;
    CmdQueue& queue(bool priority) { return priority ? priorityQueue_ : normalQueue_; }
    bool strobeRaised_[4] = {};  // by TarvCmdFifoId; stays after an interrupted strobe
    bool resultFetched_[2] = {}; // by priority: the next result lies in the registers, not read yet
    bool discardResults_ = false;
    bool ignoreAborted_ = false;
    bool outOfStep_ = false; // the board's commands and ours no longer match
    int keeping_ = 0;
    std::exception_ptr keptFailure_;
    std::string lostRotation_; // why the board refused a rotation, a skip or the start of this engraving
    bool startRefused_ = false;
    bool ranDry_ = false; // behind the last rotation
    std::deque<std::string> driveRefusals_;
    Cmd awaited_ = Cmd::None; // by confirm()
    TarvCmdResult awaitedResult_ = TarvCmdResult::Success;

    std::uint64_t fifoHistoryLimit_ = 0;
    std::deque<TarvCmdFifoState> fifoHistory_;

    // What the board answered.
    Version fpgaVersion_{}, firmwareVersion_{};
    std::uint32_t bootStatus_ = 0;
    Date firmwareDate_{};
    std::uint32_t serialNumber_ = 0;
    std::uint32_t features_ = 0;
    Area sysInfoTable_{}, newSysInfoTable_{}, plotDataBuffer_{};
    std::optional<Area> debugBuffer_, lcdUpdateBuffer_; // not every firmware has them
    FirmwareUpdate firmwareUpdate_{};
    std::uint32_t lcdModeGMU_ = 0;
    std::array<std::uint32_t, 64> statusTable_{};
    TarvStatus status_{};
    bool statusKnown_ = false;
    std::optional<std::pair<std::uint32_t, std::uint32_t>> plotState_;
    std::optional<FocusStatus> focusStatus_;
    std::optional<AxialStatus> axialStatus_;
    std::string statusLine_;
    bool statusLineFlag_ = false;

    // The engraving.
    std::uint32_t numDrumPixels_ = 0;
    std::uint32_t bufferSize_ = 0;
    bool numEntriesKnown_ = false;
    std::uint32_t numEntries_ = 0;
    std::uint32_t downloads_ = 0;
    std::deque<std::uint32_t> entryAddresses_; // free entries, in the order the board gave them
    std::uint32_t usedEntries_ = 0;
    std::uint32_t plottedEntries_ = 0;
    std::uint32_t pendingRegistrations_ = 0; // sent, but not counted by the board yet
    std::uint32_t lastLoggedUsedEntries_ = 0xFFFFFFFF;
    timer bufferLogTimer_, statusRequestTimer_;

    // Direct access.
    bool printEnable_ = false;
    std::array<std::uint32_t, TarvNumBeams> beamLevels_{};
    std::uint32_t directFlags_ = 0;
};
