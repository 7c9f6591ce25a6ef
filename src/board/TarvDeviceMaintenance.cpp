// Maintenance of an idle board: its flash memories, its system-information table, the speed of its link.
#include "board/TarvDevice.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <thread>

namespace {

constexpr const char* source = "TarvDev3";

// A record of the system-information table: texts padded with blanks, separated by commas, ending in a NUL.
// The first record that begins with four bytes 0xFF ends the table.
struct SysInfoRecord {
    char key[3];
    char comma1;
    char date[8];
    char comma2;
    char author[3];
    char comma3;
    char value[46];
    char end;
};
static_assert(sizeof(SysInfoRecord) == 64);

template <std::size_t N> void Put(char (&field)[N], const std::string& text) {
    std::memcpy(field, text.data(), std::min(text.size(), N));
}

template <std::size_t N> std::string Get(const char (&field)[N]) {
    std::string text(field, N);
    text.erase(text.find_last_not_of(' ') + 1);
    return text;
}

constexpr std::uint64_t Padded(std::uint64_t size) {
    return (size + 15) & ~std::uint64_t{15};
}

} // namespace

// The board's memory takes whole blocks of 16 bytes.
void TarvDevice::writePadded(std::uint32_t address, std::span<const std::uint8_t> data, const char* label,
                             const char* restLabel) {
    const std::size_t whole = data.size() & ~std::size_t{15};
    device_->writeDma(address, data.data(), whole, label);
    if (whole == data.size()) return;
    std::uint8_t block[16] = {};
    std::memcpy(block, data.data() + whole, data.size() - whole);
    device_->writeDma(address + whole, block, sizeof block, restLabel);
}

void TarvDevice::updateFirmware(std::span<const std::uint8_t> data, bool goldenMaster,
                                const TarvProgress& progress, const std::array<std::uint32_t, 5>* signature) {
    logging_inf(source, "TarvDevice::updateFirmware()");
    require("updateFirmware", "C.UUUUU.U");
    const Cmd command = goldenMaster ? Cmd::ProductionFlashGoldenMaster : Cmd::SysUpdateFirmware;
    requireBoardSize(command, data.size());
    waitForAll(true);
    waitForAll(false);
    send(Cmd::InfoGetStatusTable, {1});
    wait(Cmd::InfoGetStatusTable);

    const bool confirmed = goldenMaster && signature;
    if (confirmed) awaitConfirmation(*signature);

    const std::uint32_t address = goldenMaster ? firmwareUpdate_.goldenMasterBuffer : firmwareUpdate_.buffer;
    writePadded(address, data, "MEMXfer-Aligned", "MEMXfer-Rest");
    send(command, {address, static_cast<std::uint32_t>(data.size()), confirmed});
    lowLevelDeferredCmdPoll(0, false, command, 0, progress); // flashing takes as long as it takes

    std::vector<std::uint8_t> flashed(Padded(data.size()));
    device_->readDma(address, flashed, "SPIXfer");
    if (!std::equal(data.begin(), data.end(), flashed.begin()))
        fail("Verification of %s in SPI flash failed!",
             goldenMaster ? "golden master bitstream" : "firmware");
    if (confirmed) leaveConfirmation();
}

// Asks the user at the board's touch panel.
void TarvDevice::awaitConfirmation(const std::array<std::uint32_t, 5>& signature) {
    constexpr std::uint32_t aborted = 1, confirmed = 2, failed = 3;
    send(Cmd::SysSetGMSignature, {signature[0], signature[1], signature[2], signature[3], signature[4]});
    timer stopwatch;
    send(Cmd::SysEnterLcdModeGMU);
    std::uint32_t answer = 0;
    while (answer != aborted && answer != failed) {
        if (stopwatch.duration_ms() > 300000) {
            leaveConfirmation();
            fail("User did not confirm golden master field update on TarvBox touch panel within 5 minutes!");
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        send(Cmd::SysQueryLcdModeGMU);
        answer = lcdModeGMU_;
        if (answer == confirmed) return;
    }
    std::this_thread::sleep_for(std::chrono::seconds(10)); // the panel shows the outcome
    leaveConfirmation();
    fail(answer == aborted ? "User aborted golden master field update on TarvBox touch panel!"
                           : "Error confirming golden master field update on TarvBox touch panel!");
}

void TarvDevice::leaveConfirmation() {
    send(Cmd::SysLeaveLcdModeGMU);
    wait(Cmd::SysLeaveLcdModeGMU);
}

// Sizes travel in 32 bits.
void TarvDevice::requireBoardSize(Cmd command, std::uint64_t size) {
    if (Padded(size) > 0xFFFFFFFF) failCommand(command, TarvCmdResult::IllegalArgument);
}

void TarvDevice::updateLcdEeprom(std::span<const std::uint8_t> data) {
    logging_inf(source, "TarvDevice::updateLcdEeprom()");
    require("updateLcdEeprom", "C.UUUUU.U");
    if (!lcdUpdateBuffer_) failCommand(Cmd::ProductionUpdateLcdEeprom, TarvCmdResult::UnsupportedFeature);
    requireBoardSize(Cmd::ProductionUpdateLcdEeprom, data.size());
    waitForAll(true);
    waitForAll(false);
    const std::uint32_t address = lcdUpdateBuffer_->address;
    writePadded(address, data, "LCD-EEPROM-Aligned", "LCD-EEPROM-Rest");
    send(Cmd::ProductionUpdateLcdEeprom, {address, static_cast<std::uint32_t>(data.size())});
    lowLevelDeferredCmdPoll(0, false, Cmd::ProductionUpdateLcdEeprom, 0);
}

void TarvDevice::getSysInfoMap(TarvSysInfoMap& map) {
    logging_inf(source, "TarvDevice::getSysInfoMap()");
    require("getSysInfoMap", "C.UUUUU.U");
    map.clear();
    std::vector<std::uint8_t> table(sysInfoTable_.size);
    device_->readDma(sysInfoTable_.address, table, "SysInfoTable");
    for (std::size_t at = 0; at + sizeof(SysInfoRecord) <= table.size(); at += sizeof(SysInfoRecord)) {
        SysInfoRecord record;
        std::memcpy(&record, &table[at], sizeof record);
        if (std::all_of(&table[at], &table[at] + 4, [](std::uint8_t byte) { return byte == 0xFF; })) break;
        const bool whole = std::memchr(&record, 0, sizeof record) == &record.end;
        if (!whole || record.comma1 != ',' || record.comma2 != ',' || record.comma3 != ',') continue;
        map.insert_or_assign(Get(record.key),
                             TarvSysInfoEntry(Get(record.author), Get(record.value), Get(record.date)));
    }
}

void TarvDevice::setSysInfoMap(const TarvSysInfoMap& map) {
    logging_inf(source, "TarvDevice::setSysInfoMap()");
    require("setSysInfoMap", "C.UUUUU.U");
    std::vector<std::uint8_t> table(newSysInfoTable_.size, 0xFF);
    if (map.size() > table.size() / sizeof(SysInfoRecord))
        fail("Too many entries for system information table!");
    std::size_t at = 0;
    for (const auto& [key, entry] : map) {
        SysInfoRecord record;
        std::memset(&record, ' ', sizeof record);
        Put(record.key, key);
        Put(record.date, entry.date());
        Put(record.author, entry.author());
        Put(record.value, entry.value());
        record.comma1 = record.comma2 = record.comma3 = ',';
        record.end = '\0';
        std::memcpy(&table[at], &record, sizeof record);
        at += sizeof record;
    }
    waitForAll(true);
    waitForAll(false);
    device_->writeDma(newSysInfoTable_.address, table, "SysInfoTable");
    send(Cmd::ProductionSetSysInfoTable, {newSysInfoTable_.address, newSysInfoTable_.size});
    lowLevelDeferredCmdPoll(longCmdTimeout, false, Cmd::ProductionSetSysInfoTable, 0);
}

void TarvDevice::measurePcieTransferSpeed(std::uint64_t& durationUs, bool& mismatch,
                                          std::vector<std::uint8_t>& readBuffer,
                                          std::vector<std::uint8_t>& writeBuffer, bool verify) {
    logging_inf(source, "TarvDevice::measurePcieTransferSpeed()");
    require("measurePcieTransferSpeed", "C.UUUUU.U");
    const std::uint64_t size = writeBuffer.size();
    if (readBuffer.size() != size || size > plotDataBuffer_.size)
        fail("Buffer sizes of PCIe speed test are inconsistent or too large!");
    // Anywhere in the plot data, so that repeated measurements reach all of the memory.
    const std::uint64_t offset = std::rand() * (plotDataBuffer_.size - size) / RAND_MAX;
    const std::uint32_t address = static_cast<std::uint32_t>(plotDataBuffer_.address + offset) & ~15u;
    timer stopwatch;
    device_->writeDma(address, writeBuffer, "MEMAddr(PCISPEED)");
    device_->readDma(address, readBuffer, "MEMAddr(PCISPEED)");
    durationUs = stopwatch.duration_us();
    mismatch = verify && readBuffer != writeBuffer;
}
