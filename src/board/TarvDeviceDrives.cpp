// The focus and the axial drive, the beams at set levels, and the lines of the panel.
#include "board/TarvDevice.h"

#include <algorithm>
#include <utility>

namespace {

constexpr const char* source = "TarvDev1";

// At most 23 characters behind a byte with their number.
std::array<std::uint32_t, 6> PanelLine(const std::string& line) {
    const std::uint32_t length = std::min<std::size_t>(line.size(), 23);
    std::array<std::uint32_t, 6> words{length};
    for (std::uint32_t i = 1; i <= length; ++i)
        words[i / 4] |= std::uint32_t{static_cast<std::uint8_t>(line[i - 1])} << i % 4 * 8;
    return words;
}

} // namespace

// --- Drives. The board moves them on its own; their status tells how far they are.

void TarvDevice::setFocusSignalPolarities(std::uint32_t mask) {
    logging_inf(source, "TarvDevice::setFocusSignalPolarities(%u)", mask);
    send(Cmd::FocusSetPolarity, {mask});
}
void TarvDevice::setAxialSignalPolarities(std::uint32_t mask) {
    logging_inf(source, "TarvDevice::setAxialSignalPolarities(%u)", mask);
    send(Cmd::AxialSetPolarity, {mask});
}

void TarvDevice::setFocusConfig(std::uint32_t activeTime, std::uint32_t maxInactiveTime,
                                std::uint32_t minInactiveTime, std::uint32_t inactiveTimeDelta,
                                std::uint32_t maxSteps, std::uint32_t maxStepsFromINI0) {
    logging_inf(source, "TarvDevice::setFocusConfig()");
    send(Cmd::FocusSetConfig,
         {activeTime, maxInactiveTime, minInactiveTime, inactiveTimeDelta, maxSteps, maxStepsFromINI0});
}
void TarvDevice::setAxialConfig(std::uint32_t activeTime, std::uint32_t maxInactiveTime,
                                std::uint32_t minInactiveTime, std::uint32_t inactiveTimeDelta,
                                std::uint32_t maxSteps, std::uint32_t maxStepsFromINI0) {
    logging_inf(source, "TarvDevice::setAxialConfig()");
    send(Cmd::AxialSetConfig,
         {activeTime, maxInactiveTime, minInactiveTime, inactiveTimeDelta, maxSteps, maxStepsFromINI0});
}

FocusStatus TarvDevice::getFocusStatus(bool blocking) {
    logging_inf(source, "TarvDevice::getFocusStatus(%s)", TrueOrFalse(blocking));
    send(Cmd::FocusGetState);
    if (blocking || !focusStatus_) wait(Cmd::FocusGetState);
    return focusStatus_.value();
}
AxialStatus TarvDevice::getAxialStatus(bool blocking) {
    logging_inf(source, "TarvDevice::getAxialStatus(%s)", TrueOrFalse(blocking));
    send(Cmd::AxialGetState);
    if (blocking || !axialStatus_) wait(Cmd::AxialGetState);
    return axialStatus_.value();
}

void TarvDevice::focusReset() {
    logging_inf(source, "TarvDevice::focusReset()");
    stopDrive(Cmd::FocusReset);
}
void TarvDevice::axialReset() {
    logging_inf(source, "TarvDevice::axialReset()");
    stopDrive(Cmd::AxialReset);
}

void TarvDevice::focusReference() {
    logging_inf(source, "TarvDevice::focusReference()");
    send(Cmd::FocusReference);
}
void TarvDevice::axialReference() {
    logging_inf(source, "TarvDevice::axialReference()");
    send(Cmd::AxialReference);
}

void TarvDevice::focusMove(std::int32_t steps, bool slow) {
    logging_inf(source, "TarvDevice::focusMove(%d, %s)", steps, TrueOrFalse(slow));
    send(Cmd::FocusMove, {static_cast<std::uint32_t>(steps), slow});
}
void TarvDevice::axialMove(std::int32_t steps, bool slow) {
    logging_inf(source, "TarvDevice::axialMove(%d, %s)", steps, TrueOrFalse(slow));
    send(Cmd::AxialMove, {static_cast<std::uint32_t>(steps), slow});
}

void TarvDevice::focusMoveAbsolute(std::uint32_t position, bool slow) {
    logging_inf(source, "TarvDevice::focusMoveAbsolute(%u, %s)", position, TrueOrFalse(slow));
    send(Cmd::FocusMoveAbs, {position, slow});
}
void TarvDevice::axialMoveAbsolute(std::uint32_t position, bool slow) {
    logging_inf(source, "TarvDevice::axialMoveAbsolute(%u, %s)", position, TrueOrFalse(slow));
    send(Cmd::AxialMoveAbs, {position, slow});
}

void TarvDevice::focusStop(bool emergency) {
    logging_inf(source, "TarvDevice::focusStop(%s)", TrueOrFalse(emergency));
    stopDrive(Cmd::FocusStop, emergency);
}
void TarvDevice::axialStop(bool emergency) {
    logging_inf(source, "TarvDevice::axialStop(%s)", TrueOrFalse(emergency));
    stopDrive(Cmd::AxialStop, emergency);
}

// The drive must stop even when this is the call that has to report the failure of an earlier command. An
// emergency stop has overtaken the moves that the board hasn't begun, so another one follows them.
void TarvDevice::stopDrive(Cmd code, bool emergency) {
    if (!sendSurely(code, {emergency}, emergency) || (emergency && isMoveWaiting(code))) {
        owed_[code] |= emergency;
        keepFailures([this] { writeOwed(); });
    }
    throwKeptFailure();
}

bool TarvDevice::isMoveWaiting(Cmd stop) {
    using Moves = std::array<Cmd, 3>;
    const Moves moves = stop == Cmd::FocusStop
                            ? Moves{Cmd::FocusReference, Cmd::FocusMove, Cmd::FocusMoveAbs}
                            : Moves{Cmd::AxialReference, Cmd::AxialMove, Cmd::AxialMoveAbs};
    return std::ranges::any_of(moves, [this](Cmd move) { return normalQueue_.pendingCount[move] != 0; });
}

std::optional<std::string> TarvDevice::takeDriveRefusal() {
    if (driveRefusals_.empty()) return std::nullopt;
    std::string refusal = std::move(driveRefusals_.front());
    driveRefusals_.pop_front();
    return refusal;
}

// --- Direct access

void TarvDevice::enableDirectAccess(bool enable) {
    logging_inf(source, "TarvDevice::enableDirectAccess(%s)", TrueOrFalse(enable));
    const bool enabled = state_ == TarvDeviceState::directAccess;
    const bool ready = state_ == TarvDeviceState::idle || state_ == TarvDeviceState::allPlotted;
    if (enable ? enabled : ready)
        fail("Attempt to call TarvDevice::enableDirectAccess(%s) for device with direct access %s!",
             TrueOrFalse(enable), enabled ? "enabled" : "disabled");
    require("enableDirectAccess", "c.YYYYY..");
    if (enable) {
        waitForAll(true); // a reset of the plot that is still to be carried out would end it
        if (std::exchange(ranDry_, false)) send(Cmd::PlotReset); // it takes no other order before
        send(Cmd::PlotEnterDirectAccessMode);
        printEnable_ = false;
        beamLevels_ = {};
        directFlags_ = 0;
        sendDirectAccessValues();
        state_ = TarvDeviceState::directAccess;
    } else {
        if (sendSurely(Cmd::PlotLeaveDirectAccessMode))
            keepFailures([this] { wait(Cmd::PlotLeaveDirectAccessMode); }); // until then the beams may burn
        throwKeptFailure();
        state_ = TarvDeviceState::idle;
    }
}

void TarvDevice::sendDirectAccessValues() {
    const auto pair = [this](int beam) { return beamLevels_[beam] | beamLevels_[beam + 1] << 16; };
    if (!sendSurely(Cmd::PlotSetDirectAccessValues, {pair(0), pair(2), pair(4), pair(6), directFlags_}))
        throwKeptFailure();
}

void TarvDevice::setBeamToLevel(std::int32_t beam, double level) {
    require("setBeamToLevel", "cAAAAAAA.");
    if (beam < 0 || beam >= TarvNumBeams || !(level >= 0.0 && level <= 1.0))
        fail("Attempt to call TarvDevice::setBeamToLevel() with invalid parameters!");
    beamLevels_[beam] = boardLevel(level);
    sendDirectAccessValues();
}

void TarvDevice::setBlockDone(bool done) {
    require("setBlockDone", "cAAAAAAA.");
    directFlags_ = (directFlags_ & ~1u) | done;
    sendDirectAccessValues();
}

bool TarvDevice::getPrintEnable() {
    require("getPrintEnable", "cAAAAAAA.");
    send(Cmd::PlotGetDirectAccessValues);
    wait(Cmd::PlotGetDirectAccessValues);
    return printEnable_;
}

// --- Panel

void TarvDevice::setLcdBeamConfigInfo(const std::string& line) {
    logging_dbg(source, "TarvDevice::setLcdBeamConfigInfo(\"%s\")", line);
    require("setLcdBeamConfigInfo", "c........");
    send(Cmd::SysSetBeamConfigInfo, PanelLine(line));
}

void TarvDevice::setLcdStatusLine(const std::string& line, bool statusFlag) {
    logging_dbg(source, "TarvDevice::setLcdStatusLine(\"%s\", %s)", line, TrueOrFalse(statusFlag));
    require("setLcdStatusLine", "c........");
    Arguments words = PanelLine(line);
    words[0] |= statusFlag ? 0xC0 : 0x80; // bit 7 writes the line
    send(Cmd::LcdAccessStatusLine, words);
}

void TarvDevice::getLcdStatusLine(std::string& line, bool& statusFlag) {
    logging_inf(source, "TarvDevice::getLcdStatusLine()");
    require("getLcdStatusLine", "c........");
    send(Cmd::LcdAccessStatusLine);
    wait(Cmd::LcdAccessStatusLine);
    line = statusLine_;
    statusFlag = statusLineFlag_;
}
