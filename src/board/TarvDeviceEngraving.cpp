// Engraving: the board plots one buffer for each turn of the drum while the host keeps its ring of buffers
// filled.
#include "board/TarvDevice.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {
constexpr const char* source = "TarvDev1";
} // namespace

std::uint32_t TarvDevice::boardLevel(double intensity) {
    return static_cast<std::uint32_t>(4095 * intensity + 0.5);
}

void TarvDevice::setNumEncoderTicks(std::uint32_t ticks) {
    logging_inf(source, "TarvDevice::setNumEncoderTicks(%u)", ticks);
    send(Cmd::PlotSetNumEncoderTicks, {ticks});
    wait(Cmd::PlotSetNumEncoderTicks);
}

void TarvDevice::prepareEngraving(const TarvEngraveParameters& p) {
    logging_inf(source, "TarvDevice::prepareEngraving()");
    require("prepareEngraving", "C.PPPPP.N");
    waitForAll(true);
    waitForAll(false);
    cleanUpOpenDevice();

    logging_dbg(source, "drumPixels=%u, mode=%s", p.numDrumPixels, p.spiral ? "spiral" : "block");
    numDrumPixels_ = p.numDrumPixels;
    bufferSize_ = p.numDrumPixels * TarvNumBeams;

    // The advance travels as an unsigned fixed-point number with its sign among the flags.
    const double advance = std::abs(p.advanceTicksPerRotation);
    const std::uint32_t wholeTicks = static_cast<std::uint32_t>(advance);
    const std::uint32_t fraction = static_cast<std::uint32_t>((advance - wholeTicks) * 4294967296.0);
    const std::uint32_t flags = p.isBilevel | p.spiral << 1 | (p.advanceTicksPerRotation < 0) << 2;
    send(Cmd::PlotPrepare, {0xFF, p.numDrumPixels, flags, wholeTicks, fraction, p.headSettleTime});

    if (features_ == 0) {
        const auto& full = p.fullPixelBeamDelays;
        const auto& sub = p.subPixelBeamDelays;
        logging_inf(source,
                    "fp_delay0=%d, fp_delay1=%d, fp_delay2=%d, fp_delay3=%d\n"
                    "fp_delay4=%d, fp_delay5=%d, fp_delay6=%d, fp_delay7=%d",
                    +full[0], +full[1], +full[2], +full[3], +full[4], +full[5], +full[6], +full[7]);
        logging_inf(source,
                    "sp_delay0=%d, sp_delay1=%d, sp_delay2=%d, sp_delay3=%d\n"
                    "sp_delay4=%d, sp_delay5=%d, sp_delay6=%d, sp_delay7=%d",
                    sub[0], sub[1], sub[2], sub[3], sub[4], sub[5], sub[6], sub[7]);
        const auto delay = [&](int beam) { return sub[beam] | std::uint32_t{full[beam]} << 26; };
        for (const std::uint32_t first : {0u, 4u})
            send(Cmd::PlotSetBeamDelays,
                 {first, delay(first), delay(first + 1), delay(first + 2), delay(first + 3)});
        for (std::uint32_t beam = 0; p.isBilevel && beam < TarvNumBeams; ++beam)
            send(Cmd::PlotSetBilevelIntensities,
                 {beam, boardLevel(p.neighborIntensityOff[beam]), boardLevel(p.neighborIntensitySingle[beam]),
                  boardLevel(p.neighborIntensityBoth[beam])});
    }

    send(Cmd::PlotGetNumUsedEntries);
    wait(Cmd::PlotGetNumUsedEntries);
    state_ = TarvDeviceState::prepared;
    send(Cmd::InfoGetStatusTable);
    lowLevelPlotForceUsableEntryAddresses(8 * cmdTimeout, numEntries_);
}

std::uint32_t TarvDevice::getBufferSize() const {
    require("getBufferSize", "CB......N");
    return bufferSize_;
}

std::uint32_t TarvDevice::getTotalBuffers() const {
    require("getTotalBuffers", "CB......N");
    return numEntries_;
}

std::uint32_t TarvDevice::getFreeBuffers() {
    require("getFreeBuffers", "CB......N");
    return numEntries_ - countUsedBuffers(false);
}

std::uint32_t TarvDevice::getPlottedBuffers() {
    require("getPlottedBuffers", "CB......N");
    countUsedBuffers(true);
    return plottedEntries_;
}

bool TarvDevice::allBuffersPlotted() {
    getFreeBuffers();
    if (state_ != TarvDeviceState::allPlotted && !startRefused_) return false;
    throwLostRotation(); // the last answers have only come now
    return true;
}

// Asks for fresh counts and answers from those that have arrived.
std::uint32_t TarvDevice::countUsedBuffers(bool logged) {
    timer now;
    send(Cmd::PlotGetNumUsedEntries);
    lowLevelPlotForceStatusUpdate(cmdTimeout);
    const std::uint32_t used = std::min(usedEntries_ + pendingRegistrations_, numEntries_);
    if (used != lastLoggedUsedEntries_ || bufferLogTimer_.duration_us() > bufferLogInterval) {
        lastLoggedUsedEntries_ = used;
        bufferLogTimer_ = now;
        if (logged) logging_dbg(source, "%u of %u TarvBox buffers used.", used, numEntries_);
    }
    if (state_ == TarvDeviceState::engravingDownloadsClosed && used == 0) {
        logging_dbg(source, "All buffers have been plotted.");
        state_ = TarvDeviceState::allPlotted;
    }
    return used;
}

bool TarvDevice::engravingSystemIsArmed() const {
    return state_ == TarvDeviceState::engraving || state_ == TarvDeviceState::engravingDownloadsClosed;
}

void TarvDevice::skipToEngravingPosition(std::uint32_t position) {
    require("skipToEngravingPosition", "CB..D.DBN");
    throwLostRotation();
    send(Cmd::PlotSkipToPosition, {position});
}

// A rotation that the board refused is missing on the drum, so every attempt to go on must fail.
void TarvDevice::throwLostRotation() const {
    if (!lostRotation_.empty()) throw std::runtime_error(lostRotation_);
}

void TarvDevice::fillNextBuffer(const std::uint8_t* data, bool blockDone) {
    require("fillNextBuffer", "CB..D.DBN");
    throwLostRotation();
    if (usedEntries_ + pendingRegistrations_ >= numEntries_) {
        logging_dbg(source,
                    "latestReportedNumUsedEntries=%u, latestReportedNumPendingEntries=%u, maxNumEntries=%u",
                    usedEntries_, pendingRegistrations_, numEntries_);
        fail("Attempt to call TarvDevice::fillNextBuffer() when all buffers are used!");
    }
    lowLevelPlotForceUsableEntryAddresses(cmdTimeout, 1);

    const std::uint32_t address = entryAddresses_.front();
    const std::uint32_t whole = bufferSize_ & ~15u;
    device_->writeDma(address, data, whole, "MEMXfer (PlotData)");
    if (whole != bufferSize_) {
        std::uint8_t block[16] = {};
        std::memcpy(block, data + whole, bufferSize_ - whole);
        device_->writeDma(address + whole, block, sizeof block, "MEMXfer (PlotData, remain)");
    }
    lowLevelDeferredCmdEnqueue(cmdTimeout, false, blockDone, Cmd::PlotRegisterBufferEntry, {});

    // The rotation is the board's now. Were a failure reported here, the caller would hand it over again.
    if (state_ == TarvDeviceState::startRequested) keepFailures([this] { startPlotting(); });
    keepFailures([this] {
        send(Cmd::PlotGetNumUsedEntries);
        lowLevelPlotForceNumControlledEntries(cmdTimeout, numEntries_);
        lowLevelPlotForceStatusUpdate(cmdTimeout);
    });
    if (downloads_ % 100 == 0) logging_dbg(source, "Downloaded %u blocks to TarvBox.", downloads_ + 1);
    ++downloads_;
}

void TarvDevice::startPlotting() {
    send(Cmd::PlotStart);
    state_ = TarvDeviceState::engraving;
}

void TarvDevice::signalEndOfDownloads() {
    logging_inf(source, "TarvDevice::signalEndOfDownloads()");
    require("signalEndOfDownloads", "CB..D.DBN");
    if (downloads_ == 0)
        fail("Attempt to call TarvDevice::signalEndOfDownloads() without any buffer downloads!");
    if (state_ == TarvDeviceState::prepared) {
        state_ = TarvDeviceState::downloadsClosed;
        return;
    }
    if (state_ == TarvDeviceState::startRequested) startPlotting(); // the first buffer could not start it
    closeDownloads();
    throwKeptFailure();
}

// Without this command the board would take the end of the data for an underrun. One that has no room for it
// yet gets it later.
void TarvDevice::closeDownloads() {
    timer stopwatch;
    owed_[Cmd::PlotCloseDownload] = 0;
    state_ = TarvDeviceState::engravingDownloadsClosed;
    do
        keepFailures([this] {
            lowLevelDeferredCmdProcess();
            writeOwed();
        });
    while (owed_.contains(Cmd::PlotCloseDownload) && stopwatch.duration_us() < 2 * cmdTimeout);
}

void TarvDevice::startEngraving() {
    logging_inf(source, "TarvDevice::startEngraving()");
    require("startEngraving", "CB.S.SSBN");
    if (state_ == TarvDeviceState::downloadsClosed) {
        confirm(Cmd::PlotStart, [this] {
            startPlotting();
            closeDownloads();
        });
    } else if (downloads_ != 0) {
        confirm(Cmd::PlotStart, [this] { startPlotting(); });
    } else {
        state_ = TarvDeviceState::startRequested;
    }
}

// Runs to its end whatever the board answers: what is left undone would burn on, or refuse the next
// engraving.
void TarvDevice::stopEngraving() {
    logging_inf(source, "TarvDevice::stopEngraving()");
    require("stopEngraving", "C........");
    ignoreAborted_ = true;
    // Coming back into step would wait for what holds the board up, while direct beams burn.
    if (outOfStep_ && state_ == TarvDeviceState::directAccess) keepFailures([this] { cutBeams(); });
    resetPlot();
    if (outOfStep_) { // the board may have refused the command for its number
        keepFailures([this] { synchronise(); });
        resetPlot();
    }
    cleanUpOpenDevice();
    ignoreAborted_ = !priorityQueue_.pending.empty() || !normalQueue_.pending.empty();
    state_ = TarvDeviceState::idle;
    keepFailures([this] { writeOwed(); }); // drives that the reset has kept from stopping
    throwKeptFailure();
}

// Awaits the answers: until then the board may give up what it is sent on the normal FIFO.
void TarvDevice::resetPlot() {
    resetOwed_ = !sendSurely(Cmd::PlotReset, {}, true);
    keepFailures([this] { waitForAll(true); });
    keepFailures([this] { waitForAll(false); });
}

void TarvDevice::pauseEngraving() {
    require("pauseEngraving", "CWWWW..WN");
    confirm(Cmd::PlotStopAndInspect, [this] {
        if (!sendSurely(Cmd::PlotStopAndInspect)) throwKeptFailure();
        plotState_ = {TarvPlotIdle, TarvStopNone}; // that of an earlier pause says nothing about this one
    });
}

void TarvDevice::resumeEngraving() {
    require("resumeEngraving", "CWWWW..WN");
    confirm(Cmd::PlotContinue, [this] { send(Cmd::PlotContinue); });
}

std::pair<std::uint32_t, std::uint32_t> TarvDevice::getPlotState(bool blocking) {
    logging_inf(source, "TarvDevice::getPlotState(%s)", TrueOrFalse(blocking));
    send(Cmd::PlotGetState);
    if (blocking || !plotState_) wait(Cmd::PlotGetState);
    return plotState_.value();
}
