// A board's life and identity, and which operation is allowed when.
#include "board/TarvDevice.h"

namespace {

constexpr const char* source = "TarvDev1";

struct Refusal {
    char letter;
    const char* reason;
};
constexpr Refusal refusals[] = {
    {'C', "on closed device!"},
    {'c', "for closed device!"},
    {'O', "on an open device!"},
    {'U', "on busy device!"},
    {'P', "on prepared device!"},
    {'B', "before engraving preparation!"},
    {'N', "during non-engraving operation!"},
    {'D', "after download completion!"},
    {'S', "after start of engraving!"},
    {'W', "while not engraving!"},
    {'Y', "for busy device!"},
    {'A', "for device with direct access disabled!"},
};

} // namespace

std::string TarvDevice::generateThrowMessage(const std::string& text) const {
    return Formatted("TarvBox %u: %s", index_, text);
}

// One character for each state from closed to directAccess: '.' allows the operation, a letter is the reason
// against it.
void TarvDevice::require(const char* operation, const char (&reasonByState)[10]) const {
    const char letter = reasonByState[static_cast<int>(state_)];
    for (const Refusal& refusal : refusals)
        if (refusal.letter == letter) fail("Attempt to call TarvDevice::%s() %s", operation, refusal.reason);
}

bool TarvDevice::isEngravingPrepared() const {
    return state_ >= TarvDeviceState::prepared && state_ <= TarvDeviceState::engravingDownloadsClosed;
}

std::vector<std::unique_ptr<TarvDevice>> TarvDevice::enumerate() {
    logging_inf(source, "TarvDevice::enumerate()");
    std::vector<std::unique_ptr<TarvDevice>> devices;
    for (auto& channel : PciEInterface::search())
        devices.push_back(std::make_unique<TarvDevice>(std::move(channel), devices.size()));
    return devices;
}

TarvDevice::TarvDevice(std::shared_ptr<PciEDevice> device, std::uint32_t index)
    : device_(std::move(device)), index_(index) {
    logging_inf(source, "TarvDevice::TarvDevice()");
    if (!device_) fail("Attempt to construct TarvDevice instance based on a device null pointer!");
}

TarvDevice::~TarvDevice() {
    logging_inf(source, "TarvDevice::~TarvDevice()");
}

void TarvDevice::open(bool checkFirmware) {
    logging_inf(source, "TarvDevice::open()");
    require("open", ".OOOOOOOO");
    device_->open();
    synchronise();

    constexpr Cmd questions[] = {
        Cmd::InfoGetFpgaDesignVersion,
        Cmd::InfoGetFirmwareVersionAndDate,
        Cmd::InfoGetTarvBoxSerialNumber,
        Cmd::InfoGetTarvBoxSysInfoTable,
        Cmd::InfoGetSetTarvBoxSysInfoTableBufferAddress,
        Cmd::InfoGetFirmwareUpdateBufferAddress,
        Cmd::InfoGetLcdUpdateBufferAddress,
        Cmd::InfoGetPlotDataBufferAddress,
        Cmd::InfoGetDebugBufferAddress,
        Cmd::InfoGetTarvBoxFeatures,
        Cmd::InfoGetValidRangeNumDrumPixels,
        Cmd::PlotReset,
    };
    for (const Cmd question : questions) send(question);
    for (const Cmd question : questions) wait(question);
    cleanUpOpenDevice();

    if (checkFirmware) {
        if (isInFallbackMode()) fail("TarvBox FPGA is in fallback status!");
        if (!isFirmwareCompatible())
            fail("TarvBox firmware version %s does not match required version %s!", firmwareVersionString(),
                 compatibleFirmwareVersionString());
    }
    state_ = TarvDeviceState::idle;
}

void TarvDevice::close(std::uint32_t rebootOption) {
    logging_inf(source, "TarvDevice::close()");
    require("close", "C........");
    owed_.erase(Cmd::PlotCloseDownload); // an engraving comes to its end without it
    // Nobody will stop the drives or put out the beams after this.
    const auto isOwed = [this] { return resetOwed_ || !owed_.empty(); };
    timer stopwatch;
    if (isOwed()) keepFailures([this] { stopEngraving(); });
    while (isOwed() && stopwatch.duration_us() < 20 * cmdTimeout)
        keepFailures([this] {
            if (resetOwed_) writeOwedReset(Cmd::None);
            writeOwed();
        });
    if (rebootOption == TarvReboot || rebootOption == TarvRebootToFallback) {
        logging_inf(source, "Device reboots ...");
        send(rebootOption == TarvReboot ? Cmd::SysReboot : Cmd::SysRebootToFallbackMode, {}, true);
    }
    device_->close();
    state_ = TarvDeviceState::closed;
}

// Forgets everything of the last engraving.
void TarvDevice::cleanUpOpenDevice() {
    logging_inf(source, "TarvDevice::cleanUpOpenDevice()");
    // The state of the plot is asked for outside engravings as well, so its requests go on counting.
    const auto ofEngraving = [](const auto& count) {
        return count.first >= Cmd::PlotSetNumEncoderTicks && count.first <= Cmd::PlotContinue;
    };
    for (CmdQueue* queue : {&priorityQueue_, &normalQueue_}) {
        std::erase_if(queue->sentCount, ofEngraving);
        std::erase_if(queue->pendingCount, ofEngraving);
    }
    numEntriesKnown_ = false;
    numEntries_ = 0;
    numDrumPixels_ = 0;
    bufferSize_ = 0;
    statusKnown_ = false;
    ignoreAborted_ = false;
    owed_.erase(Cmd::PlotCloseDownload);
    lostRotation_.clear();
    startRefused_ = false;
    ranDry_ = false;
    downloads_ = 0;
    entryAddresses_.clear();
    usedEntries_ = 0;
    plottedEntries_ = 0;
    pendingRegistrations_ = 0;
    lastLoggedUsedEntries_ = 0xFFFFFFFF;
    bufferLogTimer_ = statusRequestTimer_ = timer();
}

TarvDeviceState TarvDevice::state() const {
    logging_inf(source, "TarvDevice::state()");
    return state_;
}

std::uint32_t TarvDevice::hdlVersion() const {
    logging_inf(source, "TarvDevice::hdlVersion()");
    require("hdlVersion", "C........");
    return fpgaVersion_.packed();
}

std::uint32_t TarvDevice::bootStatus() const {
    logging_inf(source, "TarvDevice::bootStatus()");
    require("bootStatus", "C........");
    return bootStatus_;
}

bool TarvDevice::isInFallbackMode() const {
    return bootStatus_ & 2;
}

std::uint32_t TarvDevice::firmwareVersion() const {
    logging_inf(source, "TarvDevice::firmwareVersion()");
    require("firmwareVersion", "C........");
    return firmwareVersion_.packed();
}

std::string TarvDevice::firmwareVersionString() const {
    return Formatted("%d.%d.%d", firmwareVersion_.major, firmwareVersion_.minor, firmwareVersion_.patch);
}

std::string TarvDevice::compatibleFirmwareVersionString() const {
    return "2.1.0";
}

bool TarvDevice::isFirmwareCompatible() const {
    return firmwareVersion_.major == 2 && firmwareVersion_.minor != 0;
}

void TarvDevice::firmwareCompilationDate(std::uint32_t& year, std::uint32_t& month,
                                         std::uint32_t& day) const {
    logging_inf(source, "TarvDevice::firmwareCompilationDate()");
    require("firmwareCompilationDate", "C........");
    year = firmwareDate_.year;
    month = firmwareDate_.month;
    day = firmwareDate_.day;
}

std::uint32_t TarvDevice::serialNumber() const {
    logging_inf(source, "TarvDevice::serialNumber()");
    require("serialNumber", "C........");
    return serialNumber_;
}

std::uint32_t TarvDevice::features() const {
    logging_inf(source, "TarvDevice::features()");
    require("features", "C........");
    return features_;
}

void TarvDevice::hcpi(TarvHcpi& record) {
    logging_inf(source, "TarvDevice::hcpi()");
    require("hcpi", "C........");
    const std::uint32_t control[4] = {1, 0, 0, 0};
    std::uint32_t status[8];
    device_->writeDma(0x44A90210, control, sizeof control, "HCPI_OUTPUT_B_CTRL_BASE_ADDRESS");
    device_->readDma(0x44A90220, status, sizeof status, "HCPI_OUTPUT_B_STATUS_BASE_ADDRESS");
    const auto low = [&](int word) { return static_cast<std::uint16_t>(status[word]); };
    const auto high = [&](int word) { return static_cast<std::uint16_t>(status[word] >> 16); };
    const auto wide = [&](int word) { return std::uint64_t{status[word + 1]} << 32 | status[word]; };
    record = {wide(6), low(0), high(0), wide(1), low(3), high(3), wide(4)};
}

TarvStatus TarvDevice::getStatus() {
    require("getStatus", "C........");
    if (isEngravingPrepared()) send(Cmd::PlotGetNumUsedEntries);
    lowLevelPlotForceStatusUpdate(cmdTimeout);
    if (statusKnown_)
        lowLevelDeferredCmdProcess();
    else
        wait(Cmd::InfoGetStatusTable);
    return status_;
}
