// The command FIFOs: sending, results, waiting, and what a time-out leaves in the log.
#include "board/TarvDevice.h"

#include <algorithm>
#include <cstdio>

namespace {

constexpr const char* source = "TarvDev2";

constexpr TarvCmdFifoId InputFifo(bool priority) {
    return priority ? TarvCmdFifoId::PriorityInput : TarvCmdFifoId::NormalInput;
}
constexpr TarvCmdFifoId OutputFifo(bool priority) {
    return priority ? TarvCmdFifoId::PriorityOutput : TarvCmdFifoId::NormalOutput;
}

constexpr const char* Kind(bool priority) {
    return priority ? "priority" : "normal";
}
constexpr const char* CapitalKind(bool priority) {
    return priority ? "Priority" : "Normal";
}

constexpr std::uint32_t Bits(std::uint32_t word, unsigned first, unsigned count) {
    return word >> first & ((1u << count) - 1);
}

// What is left of a time-out, or nothing. The clock is read once: a rest of 0 would mean no limit.
std::optional<std::uint64_t> Rest(timer& stopwatch, std::uint64_t timeout) {
    if (timeout == 0) return 0;
    const std::uint64_t elapsed = stopwatch.duration_us();
    if (elapsed >= timeout) return std::nullopt;
    return timeout - elapsed;
}

using Cmd = ENUM_TAG_CmdCode;

// A reset, a reference run, a move or a stop.
constexpr bool IsDriveAction(Cmd code) {
    return (code >= Cmd::FocusReset && code <= Cmd::FocusStop) ||
           (code >= Cmd::AxialReset && code <= Cmd::AxialStop);
}

constexpr bool HaltsDrive(Cmd code) {
    return code == Cmd::FocusReset || code == Cmd::FocusStop || code == Cmd::AxialReset ||
           code == Cmd::AxialStop;
}

struct Flag { // set until the end of its scope
    explicit Flag(bool& flag) : flag(flag) { flag = true; }
    ~Flag() { flag = false; }
    bool& flag;
};

} // namespace

// --- Sending

void TarvDevice::send(Cmd code, const Arguments& arguments, bool priority) {
    recoverStep();
    if (resetOwed_ && code != Cmd::PlotReset) writeOwedReset(code);
    lowLevelDeferredCmdEnqueue(cmdTimeout, priority, false, code, arguments);
}

bool TarvDevice::sendSurely(Cmd code, const Arguments& arguments, bool priority) {
    const auto step = [&] { send(code, arguments, priority); };
    return keepFailures(step) || keepFailures(step);
}

// For commands on which it depends whether the beams burn: their own refusal is thrown, and at once. A board
// that is slow to answer has not refused.
void TarvDevice::confirm(Cmd code, const std::function<void()>& sending) {
    awaited_ = code;
    awaitedResult_ = TarvCmdResult::Success;
    try {
        sending();
    } catch (const std::exception&) {
        awaited_ = Cmd::None;
        throw;
    }
    keepFailures([&] { wait(code); });
    awaited_ = Cmd::None;
    if (awaitedResult_ != TarvCmdResult::Success) failCommand(code, awaitedResult_);
}

// During an engraving results must not be forgotten: there only a stop brings the board back into step.
void TarvDevice::recoverStep() {
    if (outOfStep_ && !isEngravingPrepared()) synchronise();
}

void TarvDevice::lowLevelDeferredCmdEnqueue(std::uint64_t timeout, bool priority, bool blockDone, Cmd code,
                                            Arguments arguments) {
    timer stopwatch;
    lowLevelDeferredCmdProcess();
    const TarvCmdFifoId id = InputFifo(priority);
    // Other commands may have a wrong number until InfoGetCmdNumber has been answered.
    const bool owedFirst = !priority && code != Cmd::InfoGetCmdNumber;
    for (;;) {
        if (owedFirst) writeOwed();
        const TarvCmdFifoStats stats = readStats(id);
        lowLevelCmdFifoDebugUpdate(id, stats);
        if (stats.free != 0 && (!owedFirst || owed_.empty())) break;
        if (timeout != 0 && stopwatch.duration_us() > timeout) {
            lowLevelDumpDebugBuffer();
            fail("Timeout waiting for TarvBox to finish processing of %s host command!", Kind(priority));
        }
        lowLevelDeferredCmdProcess();
    }

    const bool registering = code == Cmd::PlotRegisterBufferEntry;
    if (registering || code == Cmd::PlotGetBufferEntryAddress) {
        if (!isEngravingPrepared() && state_ != TarvDeviceState::allPlotted)
            fail("Internal error: Attempt to write a %s command before engraving preparation!",
                 getCmdCodeString(static_cast<std::uint16_t>(code)));
        if (!registering) {
            arguments[0] = normalQueue_.sentCount[Cmd::PlotGetBufferEntryAddress] -
                           normalQueue_.sentCount[Cmd::PlotRegisterBufferEntry];
        } else if (entryAddresses_.empty()) {
            fail("Internal error: Attempt to register a buffer entry without having determined its address!");
        } else {
            arguments = {entryAddresses_.front(), 1, blockDone};
        }
    }

    handOver(priority, code, arguments);
    if (registering) {
        entryAddresses_.pop_front();
        ++pendingRegistrations_;
    }
    if (code == Cmd::SysEnterLcdModeGMU || code == Cmd::SysLeaveLcdModeGMU) lcdModeGMU_ = 0;
}

// Waits for no room.
void TarvDevice::writeOwed() {
    while (!owed_.empty() && readStats(TarvCmdFifoId::NormalInput).free != 0) {
        const auto [code, argument] = *owed_.begin();
        handOver(false, code, {argument});
        owed_.erase(code);
    }
}

// Until the board has it the beams may burn, but only the plot's own commands wait for room. If it fails
// again, the next command throws that.
void TarvDevice::writeOwedReset(Cmd next) {
    const bool isForPlot = next >= Cmd::PlotSetNumEncoderTicks && next <= Cmd::PlotGetState;
    if (!isForPlot && readStats(TarvCmdFifoId::PriorityInput).free == 0) return;
    ignoreAborted_ = true;
    resetPlot();
    ignoreAborted_ = !priorityQueue_.pending.empty() || !normalQueue_.pending.empty();
}

void TarvDevice::handOver(bool priority, Cmd code, const Arguments& arguments) {
    writeCommand(priority, code, arguments);
    // The board has the command: from here on it counts, and only its result can fail.
    countCommand(priority, code, arguments);
    keepFailures([&] { lowerStrobe(InputFifo(priority)); });
}

// Leaves the strobe raised.
void TarvDevice::writeCommand(bool priority, Cmd code, const Arguments& arguments) {
    const TarvCmdFifoId id = InputFifo(priority);
    const TarvCmdRecord record{static_cast<std::uint32_t>(code), queue(priority).nextCmdNumber, arguments};
    const TarvCmdFifoRegisters& registers = RegistersOf(id);
    device_->writeDma(registers.cmd, &record, 16, registers.cmdName);
    device_->writeDma(registers.cmd + 16, &record.arguments[2], 16, registers.cmdRestName);
    raiseStrobe(id);
}

void TarvDevice::countCommand(bool priority, Cmd code, const Arguments& arguments) {
    CmdQueue& queue = this->queue(priority);
    const std::uint32_t number = queue.nextCmdNumber++;
    ++queue.sentCount[code];
    ++queue.pendingCount[code];
    queue.pending.push_back({code, number, arguments[0]});
}

// For a program that is crashing: one command, and neither the heap nor the log is touched before the board
// has it. The orderly stop is still to follow.
void TarvDevice::cutBeams() {
    if (!isEngravingPrepared() && state_ != TarvDeviceState::directAccess && !resetOwed_) return;
    ignoreAborted_ = true;
    writeCommand(true, Cmd::PlotReset, {});
    lowerStrobe(TarvCmdFifoId::PriorityInput);
    countCommand(true, Cmd::PlotReset, {});
}

void TarvDevice::raiseStrobe(TarvCmdFifoId id) {
    bool& raised = strobeRaised_[static_cast<int>(id)];
    if (raised) lowerStrobe(id);
    const std::uint32_t block[4] = {1, 0, 0, 0};
    device_->writeDma(RegistersOf(id).ctrl, block, sizeof block, RegistersOf(id).ctrlName);
    raised = true;
}

void TarvDevice::lowerStrobe(TarvCmdFifoId id) {
    const std::uint32_t block[4] = {0, 0, 0, 0};
    device_->writeDma(RegistersOf(id).ctrl, block, sizeof block, RegistersOf(id).ctrlName);
    strobeRaised_[static_cast<int>(id)] = false;
}

TarvCmdFifoStats TarvDevice::readStats(TarvCmdFifoId id) {
    TarvCmdFifoStats stats;
    device_->readDma(RegistersOf(id).stats, &stats, sizeof stats, RegistersOf(id).statsName);
    return stats;
}

// Lets the board finish, forgets all results, and continues the board's own numbering of commands.
void TarvDevice::synchronise() {
    timer stopwatch;
    {
        Flag discarding(discardResults_);
        do {
            if (stopwatch.duration_us() > 5000000)
                fail("TarvBox did not reach idle state within 5 seconds during initialization!");
            lowLevelDeferredCmdProcess();
        } while (readStats(TarvCmdFifoId::PriorityInput).used != 0 ||
                 readStats(TarvCmdFifoId::NormalInput).used != 0);
        lowLevelDeferredCmdProcess();
    }
    outOfStep_ = false;
    for (CmdQueue* queue : {&priorityQueue_, &normalQueue_}) {
        for (const CmdQueue::Pending& command : queue->pending) { // without success
            if (HaltsDrive(command.code))
                owed_[command.code] |= command.argument;
            else if (IsDriveAction(command.code))
                driveRefusals_.push_back(describeRefusal(command.code, TarvCmdResult::Aborted));
            else if (command.code == Cmd::PlotReset && queue == &priorityQueue_)
                resetOwed_ = true;
        }
        queue->pending.clear();
        queue->pendingCount.clear();
    }
    for (const bool priority : {true, false}) {
        queue(priority).nextCmdNumber = 1;
        lowLevelDeferredCmdEnqueue(cmdTimeout, priority, false, Cmd::InfoGetCmdNumber, {});
        wait(Cmd::InfoGetCmdNumber, priority);
    }
}

// --- Results

void TarvDevice::throwKeptFailure() {
    if (keptFailure_) std::rethrow_exception(std::exchange(keptFailure_, nullptr));
}

void TarvDevice::lowLevelDeferredCmdProcess() {
    if (keeping_ == 0) throwKeptFailure();
    bool more = true;
    const auto step = [&] {
        more = false;
        bool priority;
        TarvCmdResultRecord record;
        if (!takeResult(priority, record)) return;
        more = true;
        handleResult(priority, record);
    };
    while (more) {
        if (keeping_ == 0)
            step();
        else if (!keepFailures(step) && outOfStep_)
            return; // a board gone mad may never run out of results
    }
}

// The next result, priority ones first. One whose reading was interrupted still lies in the registers.
bool TarvDevice::takeResult(bool& priority, TarvCmdResultRecord& record) {
    for (const bool kind : {true, false}) {
        const TarvCmdFifoId id = OutputFifo(kind);
        const TarvCmdFifoRegisters& registers = RegistersOf(id);
        if (!resultFetched_[kind]) {
            const TarvCmdFifoStats stats = readStats(id);
            lowLevelCmdFifoDebugUpdate(id, stats);
            if (stats.used == 0) continue;
            raiseStrobe(id);
            resultFetched_[kind] = true;
        }
        if (strobeRaised_[static_cast<int>(id)]) lowerStrobe(id);
        device_->readDma(registers.cmd, &record, 16, registers.cmdName);
        device_->readDma(registers.cmd + 16, &record.data[2], 16, registers.cmdRestName);
        resultFetched_[kind] = false;
        priority = kind;
        return true;
    }
    return false;
}

void TarvDevice::handleResult(bool priority, const TarvCmdResultRecord& record) {
    if (discardResults_) {
        if (TarvCmdResult{record.result} == TarvCmdResult::Success)
            std::erase_if(queue(priority).pending,
                          [&](const auto& sent) { return sent.number == record.number; });
        return;
    }
    const std::uint32_t argument = matchResult(priority, record);
    const Cmd code{record.code};
    const TarvCmdResult result{record.result};
    if (result == TarvCmdResult::Success) return storeResult(priority, record);
    const bool ignored = result == TarvCmdResult::Aborted && ignoreAborted_;
    const bool misnumbered = result == TarvCmdResult::InconsistentCmdNumber;
    if (HaltsDrive(code) && (ignored || misnumbered)) owed_[code] |= argument;
    if (code == Cmd::PlotReset && priority && misnumbered) resetOwed_ = true;
    // A move that was asked for behind the stop must not get lost unseen.
    const bool wanted = state_ == TarvDeviceState::idle && IsDriveAction(code) && !HaltsDrive(code);
    if (ignored && !wanted) return;
    if (code == awaited_) {
        awaitedResult_ = result;
        return;
    }
    // Older firmware does not know these two.
    if (result == TarvCmdResult::CodeUnknown &&
        (code == Cmd::InfoGetCmdNumber || code == Cmd::InfoGetLcdUpdateBufferAddress))
        return;
    // It has run dry behind the last rotation. Had it lacked one, it would have refused that one, too.
    if (code == Cmd::PlotCloseDownload && result == TarvCmdResult::PlotBufferUnderrun) {
        ranDry_ = true;
        return;
    }
    if (IsDriveAction(code) && result != TarvCmdResult::InconsistentCmdNumber)
        driveRefusals_.push_back(describeRefusal(code, result));
    else
        failCommand(code, result);
}

// Gives the first argument of the command that is answered.
std::uint32_t TarvDevice::matchResult(bool priority, const TarvCmdResultRecord& record) {
    CmdQueue& queue = this->queue(priority);
    if (queue.pending.empty()) {
        outOfStep_ = true;
        fail("Internal error: read unexpected %s command result!", Kind(priority));
    }
    const CmdQueue::Pending expected = queue.pending.front();
    // The answer to InfoGetCmdNumber may carry any number: it is asked when ours are unsure.
    if (Cmd{record.code} != expected.code ||
        (expected.code != Cmd::InfoGetCmdNumber && record.number != expected.number)) {
        outOfStep_ = true;
        logging_err(source, "expected%sCmdCode=0x%04X", CapitalKind(priority),
                    static_cast<int>(expected.code));
        logging_err(source, "expected%sCmdNumber=0x%08X", CapitalKind(priority), expected.number);
        logging_err(source, "readCmdCode=0x%04X", record.code);
        logging_err(source, "readCmdResult=0x%04X", record.result);
        logging_err(source, "readCmdNumber=0x%08X", record.number);
        logging_err(source, "prevCmdNumber=0x%08X", queue.prevCmdNumber);
        fail("Internal error: TarvBox host command processing is inconsistent!");
    }
    // A count may have been cleared since the command was sent.
    if (std::uint32_t& count = queue.pendingCount[expected.code]; count != 0) --count;
    queue.pending.pop_front();
    queue.prevCmdNumber = expected.number;
    return expected.argument;
}

std::string TarvDevice::describeRefusal(Cmd code, TarvCmdResult result) const {
    return generateThrowMessage(Formatted("TarvBox command %|1$s| failed (%|2$s|)!",
                                          getCmdCodeString(static_cast<std::uint16_t>(code)),
                                          getCmdResultString(static_cast<std::uint16_t>(result))));
}

void TarvDevice::failCommand(Cmd code, TarvCmdResult result) {
    if (result == TarvCmdResult::InconsistentCmdNumber) outOfStep_ = true;
    const std::string text = describeRefusal(code, result);
    const bool rotation =
        code == Cmd::PlotRegisterBufferEntry || code == Cmd::PlotSkipToPosition || code == Cmd::PlotStart;
    if (code == Cmd::PlotStart) startRefused_ = true;
    if (rotation && lostRotation_.empty()) lostRotation_ = text;
    throw std::runtime_error(text);
}

void TarvDevice::storeResult(bool priority, const TarvCmdResultRecord& record) {
    const Arguments& d = record.data;
    const Area area{d[0], d[1]};
    switch (Cmd{record.code}) {
    case Cmd::InfoGetFpgaDesignVersion:
        fpgaVersion_ = {d[0], d[1], d[2]};
        bootStatus_ = d[3];
        break;
    case Cmd::InfoGetFirmwareVersionAndDate:
        firmwareVersion_ = {Bits(d[0], 20, 12), Bits(d[0], 10, 10), Bits(d[0], 0, 10)};
        firmwareDate_ = {Bits(d[1], 16, 16), Bits(d[1], 8, 8), Bits(d[1], 0, 8)};
        break;
    case Cmd::InfoGetTarvBoxSerialNumber:
        serialNumber_ = d[0];
        break;
    case Cmd::InfoGetTarvBoxSysInfoTable:
        sysInfoTable_ = area;
        break;
    case Cmd::InfoGetSetTarvBoxSysInfoTableBufferAddress:
        newSysInfoTable_ = area;
        break;
    case Cmd::InfoGetFirmwareUpdateBufferAddress:
        firmwareUpdate_ = {.buffer = d[0], .progressEnd = d[2] + d[3], .goldenMasterBuffer = d[4]};
        break;
    case Cmd::InfoGetPlotDataBufferAddress:
        plotDataBuffer_ = area;
        break;
    case Cmd::InfoGetStatusTable:
        lowLevelUpdateStatus(d[0], d[1]);
        break;
    case Cmd::InfoGetDebugBufferAddress:
        debugBuffer_ = area;
        break;
    case Cmd::InfoGetTarvBoxFeatures:
        features_ = d[0];
        break;
    case Cmd::InfoGetCmdNumber:
        queue(priority).nextCmdNumber = d[0] + 1;
        break;
    case Cmd::InfoGetLcdUpdateBufferAddress:
        lcdUpdateBuffer_ = area;
        break;
    case Cmd::PlotGetNumUsedEntries:
        if (!numEntriesKnown_) {
            if (d[4] == 0) failCommand(Cmd::PlotGetNumUsedEntries, TarvCmdResult::InternalError);
            numEntries_ = std::min(d[3] / d[4], d[1]);
            numEntriesKnown_ = true;
        }
        usedEntries_ = d[0];
        plottedEntries_ = d[5];
        pendingRegistrations_ = normalQueue_.pendingCount[Cmd::PlotRegisterBufferEntry];
        break;
    case Cmd::PlotGetBufferEntryAddress:
        if (numDrumPixels_ != 0) entryAddresses_.push_back(d[0]);
        break;
    case Cmd::PlotGetDirectAccessValues:
        printEnable_ = Bits(d[0], 0, 1);
        break;
    case Cmd::PlotGetState: {
        if (normalQueue_.pendingCount[Cmd::PlotStopAndInspect] != 0) break; // asked for before the pause
        const std::uint32_t state = std::min<std::uint32_t>(d[0], TarvPlotHighest);
        const bool paused = state == TarvPlotPaused || state == TarvPlotPausedToo;
        constexpr std::uint32_t none = TarvStopNone;
        plotState_ = {state, paused ? std::min(d[1], none) : none};
        break;
    }
    case Cmd::LcdAccessStatusLine:
        storeStatusLine(d);
        break;
    case Cmd::FocusGetState:
        focusStatus_ = {.focusState = static_cast<std::uint8_t>(Bits(d[0], 0, 6)),
                        .referenceComplete = Bits(d[0], 27, 1) != 0,
                        .signalFINI0 = Bits(d[0], 28, 1) != 0,
                        .signalFINIK = Bits(d[0], 29, 1) != 0,
                        .signalFINIMAX = Bits(d[0], 30, 1) != 0,
                        .signalFDIR = Bits(d[0], 31, 1) != 0,
                        .currentPos = d[1],
                        .currentSpeed = d[2],
                        .currentCmdTime = d[3],
                        .prevCmd = d[4],
                        .prevCmdTime = d[5]};
        break;
    case Cmd::AxialGetState:
        axialStatus_ = {.axialState = static_cast<std::uint8_t>(Bits(d[0], 0, 6)),
                        .referenceComplete = Bits(d[0], 28, 1) != 0,
                        .signalVINI0 = Bits(d[0], 29, 1) != 0,
                        .signalVINIK = Bits(d[0], 30, 1) != 0,
                        .signalVDIR = Bits(d[0], 31, 1) != 0,
                        .currentPos = d[1],
                        .currentSpeed = d[2],
                        .currentCmdTime = d[3],
                        .prevCmd = d[4],
                        .prevCmdTime = d[5]};
        break;
    case Cmd::SysQueryLcdModeGMU:
        lcdModeGMU_ = d[0];
        break;
    default:
        break;
    }
}

void TarvDevice::storeStatusLine(const Arguments& data) {
    statusLineFlag_ = Bits(data[0], 6, 1);
    statusLine_.clear();
    const std::uint32_t length = std::min(Bits(data[0], 0, 5), 23u);
    for (std::uint32_t i = 1; i <= length; ++i) // byte 0 holds the length and the flag
        statusLine_ += static_cast<char>(Bits(data[i / 4], i % 4 * 8, 8));
}

void TarvDevice::lowLevelUpdateStatus(std::uint32_t address, std::uint32_t size) {
    device_->readDma(address, statusTable_.data(), std::min<std::uint32_t>(size, sizeof statusTable_),
                     "StatusTable");
    const auto& t = statusTable_;
    const auto wide = [&t](int low) { return std::uint64_t{t[low + 1]} << 32 | t[low]; };
    status_ = {.fpgaTemperature = rawToTemperature(t[0]),
               .vccInt = rawToVoltage(t[1]),
               .vccAux = rawToVoltage(t[2]),
               .encoderTicks = t[3],
               .encoderTicksMeasured = t[4],
               .encoderPosition = t[5],
               .maxTickPeriod = t[6],
               .minTickPeriod = t[7],
               .encoderJitter = t[8],
               .encoderErrors = t[9],
               .numDrumPixelsRequested = t[10],
               .numDrumPixelsMeasured = t[11],
               .numPixelClockErrors = t[12],
               .numPlotRotationsRequested = t[13],
               .numPlotRotationsLeft = t[14],
               .plotStatus = t[15],
               .fpgaUptime = wide(16),
               .osUptime = wide(18),
               .rearPanelInputs = t[20]};
    statusKnown_ = true;
}

float TarvDevice::rawToTemperature(std::uint32_t raw) {
    return static_cast<float>(raw) / 65536.0f / 0.0019842165f - 273.15f;
}

float TarvDevice::rawToVoltage(std::uint32_t raw) {
    return static_cast<float>(raw) * 3.0f / 65536.0f;
}

// --- Waiting

void TarvDevice::wait(Cmd code, bool priority) {
    lowLevelDeferredCmdPoll(cmdTimeout, priority, code, 0);
}

void TarvDevice::waitForAll(bool priority) {
    recoverStep();
    wait(Cmd::None, priority);
}

void TarvDevice::lowLevelDeferredCmdPoll(std::uint64_t timeout, bool priority, Cmd code,
                                         std::uint32_t maxPending, const TarvProgress& progress) {
    timer stopwatch;
    CmdQueue& queue = this->queue(priority);
    while ((code == Cmd::None ? queue.pending.size() : queue.pendingCount[code]) > maxPending) {
        if (timeout != 0 && stopwatch.duration_us() > timeout) {
            lowLevelDumpDebugBuffer();
            if (code == Cmd::None)
                fail("Timeout waiting for TarvBox to finish all %s host commands!", Kind(priority));
            fail("Timeout waiting for TarvBox to finish %s host command %s!", Kind(priority),
                 getCmdCodeString(static_cast<std::uint16_t>(code)));
        }
        lowLevelDeferredCmdProcess();
        if (progress) lowLevelFirmwareUpdateTransmitProgress(progress);
    }
}

void TarvDevice::lowLevelFirmwareUpdateTransmitProgress(const TarvProgress& progress) {
    std::array<std::uint32_t, 8> record;
    device_->readDma(firmwareUpdate_.progressEnd - sizeof record, record.data(), sizeof record,
                     "FirmwareUpdateProgress");
    progress(record[0], record[1], record[2], record[3], record[4], record[5], lcdModeGMU_ == 2);
}

void TarvDevice::lowLevelPlotForceStatusUpdate(std::uint64_t timeout) {
    timer now;
    if (statusRequestTimer_.duration_us() <= statusRequestInterval ||
        normalQueue_.pendingCount[Cmd::InfoGetStatusTable] >= maxPendingStatusRequests)
        return;
    lowLevelDeferredCmdEnqueue(timeout, false, false, Cmd::InfoGetStatusTable, {});
    statusRequestTimer_ = now;
}

// --- Entries of the board's buffer ring

void TarvDevice::lowLevelPlotForceNumControlledEntries(std::uint64_t timeout, std::uint32_t count) {
    timer stopwatch;
    if (!isEngravingPrepared())
        fail("Internal error: Attempt to call TarvDevice::lowLevelPlotForceNumControlledEntries() before "
             "engraving "
             "preparation!");
    if (count > numEntries_)
        fail("Illegal arguments in TarvDevice::lowLevelPlotForceNumControlledBuffers()!");
    while (usedEntries_ + normalQueue_.pendingCount[Cmd::PlotGetBufferEntryAddress] + pendingRegistrations_ +
               entryAddresses_.size() <
           count) {
        const auto left = Rest(stopwatch, timeout);
        if (!left) {
            lowLevelDumpDebugBuffer();
            fail("Timeout after %u us waiting for TarvBox to accept GetBufferEntryAddress commands preparing "
                 "access "
                 "to %u buffers",
                 timeout, count);
        }
        lowLevelDeferredCmdEnqueue(*left, false, false, Cmd::PlotGetBufferEntryAddress, {});
    }
}

void TarvDevice::lowLevelPlotForceUsableEntryAddresses(std::uint64_t timeout, std::uint32_t count) {
    timer stopwatch;
    if (!isEngravingPrepared())
        fail("Internal error: Attempt to call TarvDevice::lowLevelPlotForceFreeEntryAddresses() before "
             "engraving "
             "preparation!");
    if (count > numEntries_) fail("Illegal arguments in TarvDevice::lowLevelPlotForceFreeEntryAddresses()!");

    std::uint32_t& requested = normalQueue_.pendingCount[Cmd::PlotGetBufferEntryAddress];
    const auto giveUp = [&](const char* text) {
        lowLevelDumpDebugBuffer();
        logging_wrn(source, "timeout with %u buffers requested, %u buffers present, %u commands in queue",
                    count, entryAddresses_.size(), requested);
        fail(text, timeout, count);
    };
    while (entryAddresses_.size() < count) {
        if (!Rest(stopwatch, timeout)) giveUp("Timeout after %u us waiting for TarvBox to supply %u buffers");
        while (entryAddresses_.size() + requested < count) {
            const auto left = Rest(stopwatch, timeout);
            if (!left)
                giveUp("Timeout after %u us waiting for TarvBox to accept GetBufferEntryAddress commands "
                       "reserving "
                       "%u buffers");
            lowLevelDeferredCmdEnqueue(*left, false, false, Cmd::PlotGetBufferEntryAddress, {});
        }
        lowLevelDeferredCmdProcess();
    }
    while (usedEntries_ + pendingRegistrations_ + count > numEntries_) {
        const auto left = Rest(stopwatch, timeout);
        if (!left) {
            lowLevelDumpDebugBuffer();
            fail("Timeout waiting for TarvBox to supply free DMA FIFO entries!");
        }
        if (normalQueue_.pendingCount[Cmd::PlotGetNumUsedEntries] == 0)
            lowLevelDeferredCmdEnqueue(*left, false, false, Cmd::PlotGetNumUsedEntries, {});
        lowLevelDeferredCmdProcess();
    }
}

// --- What a time-out leaves behind

void TarvDevice::lowLevelCmdFifoDebugUpdate(TarvCmdFifoId id, const TarvCmdFifoStats& stats) {
    if (fifoHistoryLimit_ == 0) return;
    const TarvCmdFifoState state{id, stats.used, stats.free};
    if (!fifoHistory_.empty() && fifoHistory_.back() == state) return;
    fifoHistory_.push_back(state);
    if (fifoHistory_.size() > fifoHistoryLimit_) fifoHistory_.pop_front();
}

// The time-out is what the caller must hear of, so nothing that goes wrong here leaves.
void TarvDevice::lowLevelDumpDebugBuffer() noexcept try {
    const std::pair<TarvCmdFifoId, const char*> fifos[] = {
        {TarvCmdFifoId::PriorityInput, "priority input"},
        {TarvCmdFifoId::PriorityOutput, "priority output"},
        {TarvCmdFifoId::NormalInput, "normal input"},
        {TarvCmdFifoId::NormalOutput, "normal output"},
    };
    for (const auto& [id, name] : fifos) {
        const TarvCmdFifoStats stats = readStats(id);
        logging_wrn(source, "%s command FIFO: size=%u, used=%u, free=%u", name, stats.size, stats.used,
                    stats.free);
    }
    for (const TarvCmdFifoState& state : fifoHistory_)
        logging_wrn(source, "%s: used=%u, free=%u", getTarvCmdFifoIdString(state.id), state.used, state.free);

    // Four words of head, then a ring of entries of four words each.
    if (!debugBuffer_ || debugBuffer_->size < 16) return;
    std::vector<std::uint32_t> words(debugBuffer_->size / 4);
    device_->readDma(debugBuffer_->address, words.data(), words.size() * 4, "DebugBuffer");
    if (words[3] != 1) return;
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen("debug-dump.txt", "w"),
                                                               std::fclose);
    if (!file) return;
    const std::uint32_t capacity = (words.size() - 4) / 4;
    std::uint32_t index = (words[0] - debugBuffer_->address) / 4;
    const std::uint32_t newest = words[1];
    const std::uint32_t count = std::min(newest, capacity);
    for (std::uint32_t i = 0; i < count; ++i) {
        if (index < 4 || index + 4 > words.size()) return;
        const std::uint64_t time = std::uint64_t{words[index + 1]} << 32 | words[index]; // units of 10 ns
        std::fprintf(file.get(), "%010u. time=%04u.%08u s, data0=0x%08X, data1=0x%08X\n", newest - i,
                     static_cast<unsigned>(time / 100000000), static_cast<unsigned>(time % 100000000),
                     words[index + 2], words[index + 3]);
        index = index <= 4 ? capacity * 4 : index - 4;
    }
} catch (const std::exception&) {
}
