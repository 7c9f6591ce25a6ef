#include "board/TarvCall.h"

#include <cstring>
#include <new>

namespace {

// Never destroyed: a program that ends may still call the board.
struct Module {
    std::vector<TarvDeviceEntry> devices;
    std::string lastError;
};
Module& State() {
    alignas(Module) static std::byte place[sizeof(Module)];
    static Module* made = new (place) Module;
    return *made;
}

// Callers may use any byte but 0 for true.
bool IsSet(const bool& flag) {
    unsigned char byte;
    std::memcpy(&byte, &flag, 1);
    return byte != 0;
}

void Enumerate() {
    std::vector<TarvDeviceEntry> found;
    for (auto& device : TarvDevice::enumerate()) found.push_back({std::move(device)});
    State().devices = std::move(found);
}

} // namespace

void KeepLastError(const char* text) noexcept {
    try {
        State().lastError = text;
    } catch (const std::exception&) {
        State().lastError.clear();
    }
    logging_err("TarvWrapper", text);
}

const char* tarv_lastError() {
    return State().lastError.empty() ? "No error." : State().lastError.c_str();
}

void tarv_prepareLogging(const char* path) {
    SignalsBlocked blocked; // also for the thread that compresses archives
    logging_prepare(path, 10, 10, [](int, const std::string&) {});
}

uint32_t tarv_countDevices() {
    bool ok;
    return TarvTry(&ok, [] {
        if (State().devices.empty()) Enumerate();
        return static_cast<uint32_t>(State().devices.size());
    });
}

TarvDeviceHandle tarv_open(int32_t index, bool* ok) {
    return TarvTry(ok, [=] {
        if (index != 0) throw std::runtime_error("More than one TarvBox is not yet supported!");
        Enumerate();
        if (State().devices.empty())
            throw std::runtime_error("Selected TarvBox device not found on PCI bus!");
        TarvDeviceEntry& entry = State().devices.front();
        entry.device->open(true);
        return &entry;
    });
}

void tarv_close(TarvDeviceHandle handle, uint32_t rebootOption, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.close(rebootOption); });
}

uint32_t tarv_hdlVersion(TarvDeviceHandle handle, bool* ok) {
    return TarvCall(__func__, handle, ok, &TarvDevice::hdlVersion);
}

uint32_t tarv_firmwareVersion(TarvDeviceHandle handle, bool* ok) {
    return TarvCall(__func__, handle, ok, &TarvDevice::firmwareVersion);
}

uint32_t tarv_serialNumber(TarvDeviceHandle handle, bool* ok) {
    return TarvCall(__func__, handle, ok, &TarvDevice::serialNumber);
}

void tarv_firmwareCompilationDate(TarvDeviceHandle handle, uint32_t* year, uint32_t* month, uint32_t* day,
                                  bool* ok) {
    TarvCall(__func__, handle, ok,
             [=](TarvDevice& device) { device.firmwareCompilationDate(*year, *month, *day); });
}

uint32_t tarv_features(TarvDeviceHandle handle, bool* ok) {
    return TarvCall(__func__, handle, ok, &TarvDevice::features);
}

void tarv_getStatus(TarvDeviceHandle handle, TarvStatus* status, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { *status = device.getStatus(); });
}

void tarv_setNumEncoderTicks(TarvDeviceHandle handle, uint32_t ticks, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.setNumEncoderTicks(ticks); });
}

void tarv_prepareEngraving(TarvDeviceHandle handle, const TarvEngraveParameters* parameters, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) {
        TarvEngraveParameters copy;
        std::memcpy(&copy, parameters, sizeof copy);
        copy.isBilevel = IsSet(parameters->isBilevel);
        copy.spiral = IsSet(parameters->spiral);
        device.prepareEngraving(copy);
    });
}

uint32_t tarv_getBufferSize(TarvDeviceHandle handle, bool* ok) {
    return TarvCall(__func__, handle, ok, &TarvDevice::getBufferSize);
}

uint32_t tarv_getTotalBuffers(TarvDeviceHandle handle, bool* ok) {
    return TarvCall(__func__, handle, ok, &TarvDevice::getTotalBuffers);
}

uint32_t tarv_getFreeBuffers(TarvDeviceHandle handle, bool* ok) {
    return TarvCall(__func__, handle, ok, &TarvDevice::getFreeBuffers);
}

uint32_t tarv_getPlottedBuffers(TarvDeviceHandle handle, bool* ok) {
    return TarvCall(__func__, handle, ok, &TarvDevice::getPlottedBuffers);
}

bool tarv_engravingSystemIsArmed(TarvDeviceHandle handle, bool* ok) {
    return TarvCall(__func__, handle, ok, &TarvDevice::engravingSystemIsArmed);
}

void tarv_skipToEngravingPosition(TarvDeviceHandle handle, uint32_t position, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.skipToEngravingPosition(position); });
}

void tarv_fillNextBuffer(TarvDeviceHandle handle, const uint8_t* data, bool blockDone, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.fillNextBuffer(data, blockDone); });
}

void tarv_signalEndOfDownloads(TarvDeviceHandle handle, bool* ok) {
    TarvCall(__func__, handle, ok, &TarvDevice::signalEndOfDownloads);
}

bool tarv_allBuffersPlotted(TarvDeviceHandle handle, bool* ok) {
    return TarvCall(__func__, handle, ok, &TarvDevice::allBuffersPlotted);
}

void tarv_startEngraving(TarvDeviceHandle handle, bool* ok) {
    TarvCall(__func__, handle, ok, &TarvDevice::startEngraving);
}

void tarv_stopEngraving(TarvDeviceHandle handle, bool* ok) {
    TarvCall(__func__, handle, ok, &TarvDevice::stopEngraving);
}

void tarv_pauseEngraving(TarvDeviceHandle handle, bool* ok) {
    TarvCall(__func__, handle, ok, &TarvDevice::pauseEngraving);
}

void tarv_cutBeams(TarvDeviceHandle handle, bool* ok) {
    SignalsBlocked::crashing = true;
    TarvCall(__func__, handle, ok, &TarvDevice::cutBeams);
}

void tarv_resumeEngraving(TarvDeviceHandle handle, bool* ok) {
    TarvCall(__func__, handle, ok, &TarvDevice::resumeEngraving);
}

void tarv_getPlotState(TarvDeviceHandle handle, bool blocking, TarvPlotState* state, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) {
        const auto [plotState, stopState] = device.getPlotState(blocking);
        *state = {static_cast<uint8_t>(plotState), static_cast<uint8_t>(stopState)};
    });
}

void tarv_setFocusSignalPolarities(TarvDeviceHandle handle, uint32_t mask, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.setFocusSignalPolarities(mask); });
}

void tarv_setAxialSignalPolarities(TarvDeviceHandle handle, uint32_t mask, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.setAxialSignalPolarities(mask); });
}

void tarv_setFocusConfig(TarvDeviceHandle handle, uint32_t activeTime, uint32_t maxInactiveTime,
                         uint32_t minInactiveTime, uint32_t inactiveTimeDelta, uint32_t maxSteps,
                         uint32_t maxStepsFromINI0, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) {
        device.setFocusConfig(activeTime, maxInactiveTime, minInactiveTime, inactiveTimeDelta, maxSteps,
                              maxStepsFromINI0);
    });
}

void tarv_setAxialConfig(TarvDeviceHandle handle, uint32_t activeTime, uint32_t maxInactiveTime,
                         uint32_t minInactiveTime, uint32_t inactiveTimeDelta, uint32_t maxSteps,
                         uint32_t maxStepsFromINI0, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) {
        device.setAxialConfig(activeTime, maxInactiveTime, minInactiveTime, inactiveTimeDelta, maxSteps,
                              maxStepsFromINI0);
    });
}

void tarv_getFocusStatus(TarvDeviceHandle handle, bool blocking, FocusStatus* status, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { *status = device.getFocusStatus(blocking); });
}

void tarv_getAxialStatus(TarvDeviceHandle handle, bool blocking, AxialStatus* status, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { *status = device.getAxialStatus(blocking); });
}

void tarv_focusReset(TarvDeviceHandle handle, bool* ok) {
    TarvCall(__func__, handle, ok, &TarvDevice::focusReset);
}

void tarv_axialReset(TarvDeviceHandle handle, bool* ok) {
    TarvCall(__func__, handle, ok, &TarvDevice::axialReset);
}

void tarv_focusReference(TarvDeviceHandle handle, bool* ok) {
    TarvCall(__func__, handle, ok, &TarvDevice::focusReference);
}

void tarv_axialReference(TarvDeviceHandle handle, bool* ok) {
    TarvCall(__func__, handle, ok, &TarvDevice::axialReference);
}

void tarv_focusMove(TarvDeviceHandle handle, int32_t steps, bool slow, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.focusMove(steps, slow); });
}

void tarv_axialMove(TarvDeviceHandle handle, int32_t steps, bool slow, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.axialMove(steps, slow); });
}

void tarv_focusMoveAbsolute(TarvDeviceHandle handle, uint32_t position, bool slow, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.focusMoveAbsolute(position, slow); });
}

void tarv_axialMoveAbsolute(TarvDeviceHandle handle, uint32_t position, bool slow, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.axialMoveAbsolute(position, slow); });
}

void tarv_focusStop(TarvDeviceHandle handle, bool emergency, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.focusStop(emergency); });
}

void tarv_axialStop(TarvDeviceHandle handle, bool emergency, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.axialStop(emergency); });
}

bool tarv_takeDriveRefusal(TarvDeviceHandle handle, bool* ok) {
    // Asked in every pass; no signal needs to wait for this.
    if (handle && !handle->device->hasDriveRefusal()) {
        *ok = true;
        return false;
    }
    return TarvCall(__func__, handle, ok, [](TarvDevice& device) {
        const auto refusal = device.takeDriveRefusal();
        if (refusal) KeepLastError(refusal->c_str());
        return refusal.has_value();
    });
}

void tarv_enableDirectAccess(TarvDeviceHandle handle, bool enable, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.enableDirectAccess(enable); });
}

void tarv_setBeamToLevel(TarvDeviceHandle handle, int32_t beam, double level, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.setBeamToLevel(beam, level); });
}

bool tarv_getPrintEnable(TarvDeviceHandle handle, bool* ok) {
    return TarvCall(__func__, handle, ok, &TarvDevice::getPrintEnable);
}

void tarv_setBlockDone(TarvDeviceHandle handle, bool done, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.setBlockDone(done); });
}

void tarv_setLcdBeamConfigInfo(TarvDeviceHandle handle, const char* text, uint32_t, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.setLcdBeamConfigInfo(text); });
}

void tarv_setLcdStatusLine(TarvDeviceHandle handle, const char* text, uint32_t, bool statusFlag, bool* ok) {
    TarvCall(__func__, handle, ok, [=](TarvDevice& device) { device.setLcdStatusLine(text, statusFlag); });
}

bool tarv_getLcdStatusLine(TarvDeviceHandle handle, char* buffer, uint32_t capacity, bool* ok) {
    return TarvCall(__func__, handle, ok, [=](TarvDevice& device) {
        std::string line;
        bool statusFlag;
        device.getLcdStatusLine(line, statusFlag);
        if (capacity != 0) buffer[line.copy(buffer, capacity - 1)] = '\0';
        return statusFlag;
    });
}
