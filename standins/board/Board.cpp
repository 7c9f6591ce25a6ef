#include "board/Board.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <new>
#include <sys/mman.h>
#include <utility>

namespace {

using Steady = std::chrono::steady_clock;

// Registers, each a block of 16 bytes. The two command FIFOs have the same layout.
constexpr std::uint64_t registerBase = 0x44A90000;
constexpr std::uint64_t inputBase[] = {0x000, 0x0E0}; // normal, priority
constexpr std::uint64_t outputBase[] = {0x070, 0x150};
constexpr std::uint64_t inputCommand = 0x10, inputControl = 0x30;
constexpr std::uint64_t outputCommand = 0x40, outputControl = 0x60;
constexpr std::uint64_t hcpiControl = 0x210, hcpiStatus = 0x220;

constexpr std::uint32_t fifoSize = 64;

// Tables and buffers in the board's memory
constexpr std::uint32_t tableBase = 0x80000000, tableSize = 0x03000000;
constexpr std::uint32_t statusTable = 0x80000000, statusSize = 256;
constexpr std::uint32_t systemInfo = 0x80001000, newSystemInfo = 0x80002000, systemInfoSize = 0x1000;
constexpr std::uint32_t progressRecord = 0x80003000, progressSize = 32;
constexpr std::uint32_t debugBuffer = 0x80010000, debugSize = 0x10000;
constexpr std::uint32_t lcdBuffer = 0x80100000, lcdSize = 0x100000;
constexpr std::uint32_t firmwareBuffer = 0x81000000, firmwareSize = 0x1000000;
constexpr std::uint32_t goldenMaster = 0x82000000;
constexpr std::uint32_t plotBase = 0xA0000000;

constexpr std::uint32_t firmwareDate = 2024 << 16 | 3 << 8 | 15;

constexpr std::size_t rememberedCommands = 100000;

StepperConfig ReadStepperConfig(const std::uint32_t* words) {
    return {words[0], words[1], words[2], words[3], words[4], words[5]};
}

} // namespace

Board::Board(const MachineSettings& settings) : clock_(settings.speed), machine_(settings) {
    void* memory =
        mmap(nullptr, tableSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (memory == MAP_FAILED) throw std::bad_alloc();
    tables_ = static_cast<std::uint8_t*>(memory);
    std::uint8_t* info = memoryAt(systemInfo, systemInfoSize);
    std::memset(info, 0xFF, systemInfoSize);
    std::snprintf(reinterpret_cast<char*>(info), 64, "%-3s,%-8s,%-3s,%-46s", "TYP", "20240315", "EMU",
                  "Emulated board");
    // A board that has been running for a while, so that nobody can count on a first number.
    fifos_[0].lastNumber = 41;
    fifos_[1].lastNumber = 17;
}

Board::~Board() {
    munmap(tables_, tableSize);
}

std::uint8_t* Board::memoryAt(std::uint64_t address, std::size_t size) {
    const auto inside = [&](std::uint64_t base, std::size_t length) {
        return address >= base && address - base <= length && size <= length - (address - base);
    };
    if (inside(tableBase, tableSize)) return tables_ + (address - tableBase);
    if (inside(plotBase, machine_.memory().size())) return machine_.memory().data() + (address - plotBase);
    return nullptr;
}

long Board::faultyTransfer(Fault::Transfer transfer, std::size_t size) {
    const auto where = static_cast<std::uint32_t>(transfer);
    if (const auto number = faults_.due(Fault::Action::Signal, where)) {
        sigset_t blocked;
        sigemptyset(&blocked);
        pthread_sigmask(SIG_SETMASK, nullptr, &blocked);
        raise(static_cast<int>(*number));
        if (sigismember(&blocked, static_cast<int>(*number)) == 0) {
            errno = EINTR;
            return -1;
        }
    }
    if (faults_.due(Fault::Action::Interrupt, where)) {
        errno = EINTR;
        return -1;
    }
    if (const auto bytes = faults_.due(Fault::Action::Short, where))
        return std::clamp<long>(*bytes, 0, static_cast<long>(size));
    return static_cast<long>(size);
}

long Board::read(std::uint64_t address, void* data, std::size_t size) {
    ++transfers_[size];
    if (size == 0) return 0;
    const long moved =
        faults_.empty() ? static_cast<long>(size) : faultyTransfer(Fault::Transfer::Read, size);
    if (moved <= 0) return moved;
    const std::uint64_t offset = address - registerBase;
    const bool aligned = address % 16 == 0 && size % 16 == 0;
    if (aligned && address >= registerBase && offset + size <= sizeof registers_) {
        work();
        refreshStats();
        std::memcpy(data, reinterpret_cast<const std::uint8_t*>(registers_.data()) + offset,
                    static_cast<std::size_t>(moved));
        return moved;
    }
    const std::uint8_t* memory = memoryAt(address, size);
    if (!aligned || memory == nullptr) {
        errno = EINVAL;
        return -1;
    }
    std::memcpy(data, memory, static_cast<std::size_t>(moved));
    return moved;
}

long Board::write(std::uint64_t address, const void* data, std::size_t size) {
    ++transfers_[size];
    if (size == 0) return 0;
    long moved = static_cast<long>(size);
    if (!faults_.empty()) {
        moved = faultyTransfer(Fault::Transfer::Write, size);
        if (moved == static_cast<long>(size) && address >= plotBase)
            moved = faultyTransfer(Fault::Transfer::Data, size);
        if (moved <= 0) return moved;
    }
    const std::uint64_t offset = address - registerBase;
    const bool aligned = address % 16 == 0 && size % 16 == 0;
    if (aligned && address >= registerBase && offset + size <= sizeof registers_) {
        // Half a register block changes nothing.
        for (std::size_t i = 0; i + 16 <= static_cast<std::size_t>(moved); i += 16) {
            std::uint32_t words[4];
            std::memcpy(words, static_cast<const std::uint8_t*>(data) + i, sizeof words);
            writeRegister(offset + i, words);
        }
        return moved;
    }
    std::uint8_t* memory = memoryAt(address, size);
    if (!aligned || memory == nullptr) {
        errno = EINVAL;
        return -1;
    }
    std::memcpy(memory, data, static_cast<std::size_t>(moved));
    return moved;
}

void Board::refreshStats() {
    for (std::size_t i = 0; i < fifos_.size(); ++i) {
        const auto used = static_cast<std::uint32_t>(fifos_[i].input.size());
        const bool full = Steady::now() < fifos_[i].fullUntil;
        const std::uint32_t input[] = {fifoSize, full ? fifoSize : used, full ? 0 : fifoSize - used, 0};
        std::memcpy(&registers_[inputBase[i] / 4], input, sizeof input);
        const auto results = static_cast<std::uint32_t>(fifos_[i].output.size());
        const std::uint32_t output[] = {fifoSize, results, fifoSize - results, 0};
        std::memcpy(&registers_[outputBase[i] / 4], output, sizeof output);
    }
}

void Board::writeRegister(std::uint64_t offset, const std::uint32_t* words) {
    std::memcpy(&registers_[offset / 4], words, 16);
    if (offset == hcpiControl && words[0] == 1) {
        const MachineStatus status = machine_.status();
        const std::uint32_t latched[8] = {status.encoderPosition | status.encoderTicks << 16,
                                          status.rotationsRequested,
                                          0,
                                          status.rotationsLeft,
                                          status.tickPeriod,
                                          0,
                                          static_cast<std::uint32_t>(status.uptime),
                                          0};
        std::memcpy(&registers_[hcpiStatus / 4], latched, sizeof latched);
    }
    for (std::size_t i = 0; i < fifos_.size(); ++i) {
        Fifo& fifo = fifos_[i];
        if (offset == inputBase[i] + inputControl) {
            if (fifo.inputStrobe == 0 && words[0] == 1 && fifo.input.size() < fifoSize) {
                Words command;
                std::memcpy(command.data(), &registers_[(inputBase[i] + inputCommand) / 4], sizeof command);
                Steady::time_point due{};
                if (lateness_) due = Steady::now() + std::chrono::microseconds(100 + (*lateness_)() % 19900);
                fifo.input.push_back({command, due});
                work();
            }
            fifo.inputStrobe = words[0];
        }
        if (offset == outputBase[i] + outputControl) {
            if (fifo.outputStrobe == 0 && words[0] == 1 && !fifo.output.empty()) {
                std::memcpy(&registers_[(outputBase[i] + outputCommand) / 4], fifo.output.front().data(),
                            sizeof(Words));
                fifo.output.pop_front();
            }
            fifo.outputStrobe = words[0];
        }
    }
}

void Board::work() {
    machine_.advanceTo(clock_.now());
    workOff(true);
    workOff(false);
}

void Board::workOff(bool priority) {
    Fifo& fifo = fifos_[priority];
    while (!fifo.input.empty() && fifo.output.size() < fifoSize) {
        const auto [command, due] = fifo.input.front();
        const std::uint32_t code = command[0] & 0xFFFF;
        if (!faults_.empty() && !fifo.delayCounted) {
            if (const auto delay = faults_.due(Fault::Action::Delay, code))
                fifo.heldUntil = Steady::now() + std::chrono::milliseconds(*delay);
            fifo.delayCounted = true;
        }
        if (std::max(fifo.heldUntil, due) > Steady::now()) return;
        fifo.delayCounted = false;
        fifo.input.pop_front();

        if (const auto seconds = faults_.due(Fault::Action::Clock, code)) clockOffsetSeconds_ += *seconds;
        if (const auto number = faults_.due(Fault::Action::Crash, code)) raise(static_cast<int>(*number));
        Words answer{};
        Result result;
        const auto refusal = faults_.due(Fault::Action::Refuse, code);
        if (refusal) {
            result = static_cast<Result>(*refusal);
            fifo.lastNumber = command[1];
        } else {
            result = execute(priority, command, answer);
        }
        if (const auto value = faults_.due(Fault::Action::Answer, code))
            answer[2 + static_cast<std::size_t>(*value >> 32) % 6] = static_cast<std::uint32_t>(*value);
        answer[0] = code | static_cast<std::uint32_t>(result) << 16;
        answer[1] = command[1];
        fifo.output.push_back(answer);
        if (const auto duration = faults_.due(Fault::Action::Full, code))
            fifo.fullUntil = Steady::now() + std::chrono::milliseconds(*duration);

        noteDebug(command, result);
        if (commands_.size() == rememberedCommands) commands_.pop_front();
        EmulatedBoardCommand note{priority, code, command[1], {}, static_cast<std::uint32_t>(result)};
        std::copy(command.begin() + 2, command.end(), note.arguments);
        commands_.push_back(note);
    }
}

Result Board::execute(bool priority, const Words& command, Words& answer) {
    const std::uint32_t code = command[0] & 0xFFFF;
    const std::uint32_t* const arguments = &command[2];
    std::uint32_t* const data = &answer[2];
    const auto reply = [&](std::initializer_list<std::uint32_t> words) {
        std::copy(words.begin(), words.end(), data);
        return Result::Success;
    };
    Fifo& fifo = fifos_[priority];
    if (code == 0x10A) return reply({++fifo.lastNumber});
    const bool inOrder = command[1] == fifo.lastNumber + 1;
    fifo.lastNumber = command[1];
    if (!inOrder) return Result::InconsistentNumber;

    switch (code) {
    case 0x001:
        return Result::Success;
    case 0x100:
        return reply({1, 4, 2, bootStatus_});
    case 0x101:
        return reply({machineFirmware, firmwareDate});
    case 0x102:
        return reply({machineSerialNumber});
    case 0x103:
        return reply({systemInfo, systemInfoSize});
    case 0x104:
        return reply({newSystemInfo, systemInfoSize});
    case 0x105:
        return reply(
            {firmwareBuffer, firmwareSize, progressRecord, progressSize, goldenMaster, firmwareSize});
    case 0x106:
        return reply({plotBase, static_cast<std::uint32_t>(machine_.memory().size())});
    case 0x107:
        fillStatusTable();
        return reply({statusTable, statusSize});
    case 0x108:
        return reply({debugBuffer, debugSize});
    case 0x109:
        return reply({0});
    case 0x10B:
        return reply({lcdBuffer, lcdSize});
    case 0x200:
        return reply({100, 100000});
    case 0x201:
        return reply({1, static_cast<std::uint32_t>(machine_.memory().size() / 16)});
    case 0x400:
        if (arguments[0] & 0x80) {
            std::copy(arguments, arguments + 6, statusLine_.begin());
            statusLine_[0] &= ~0x80U;
        }
        std::copy(statusLine_.begin(), statusLine_.end(), data);
        return Result::Success;
    case 0xE000:
    case 0xE007:
        machine_.stop();
        machine_.reset(advanceDrive);
        machine_.reset(focusDrive);
        bootStatus_ = code == 0xE007 ? 2 : 0;
        return Result::Success;
    case 0xE001:
    case 0xF001: {
        const std::uint32_t progress[] = {arguments[1], arguments[1], 100, 0, 0, 0, 0, 0};
        std::memcpy(memoryAt(progressRecord, progressSize), progress, sizeof progress);
        return Result::Success;
    }
    case 0xE002:
    case 0xE003:
        return Result::Success;
    case 0xE004:
        lcdMode_ = 1;
        lcdQueries_ = 0;
        return Result::Success;
    // Whoever stands at the panel confirms at the third look.
    case 0xE005:
        return reply({lcdMode_ == 1 && ++lcdQueries_ >= 3 ? 2U : 0U});
    case 0xE006:
        lcdMode_ = 0;
        return Result::Success;
    case 0xF000:
        std::memcpy(memoryAt(systemInfo, systemInfoSize), memoryAt(newSystemInfo, systemInfoSize),
                    systemInfoSize);
        return Result::Success;
    case 0xF002:
        return Result::Success;
    default:
        break;
    }
    if (code >= 0x300 && code <= 0x311) return executePlot(priority, command, answer);
    if (code >= 0x500 && code <= 0x508) return executeDrive(focusDrive, command, answer);
    if (code >= 0x600 && code <= 0x608) return executeDrive(advanceDrive, command, answer);
    return Result::UnknownCommand;
}

Result Board::executePlot(bool priority, const Words& command, Words& answer) {
    const std::uint32_t* const arguments = &command[2];
    std::uint32_t* const data = &answer[2];
    switch (command[0] & 0xFFFF) {
    case 0x300:
        return machine_.setEncoderTicks(arguments[0]);
    case 0x301:
        if (arguments[0] > 4) return Result::IllegalArgument;
        for (std::uint32_t i = 0; i < 4; ++i)
            machine_.setBeamDelay(arguments[0] + i, arguments[1 + i] >> 26, arguments[1 + i] & 0xFFFF);
        return Result::Success;
    case 0x302: {
        PlotParameters parameters;
        parameters.drumPixels = arguments[1];
        parameters.bilevel = arguments[2] & 1;
        parameters.spiral = arguments[2] & 2;
        parameters.advance = static_cast<std::int64_t>(std::uint64_t{arguments[3]} << 32 | arguments[4]);
        if (arguments[2] & 4) parameters.advance = -parameters.advance;
        parameters.settleTime = arguments[5];
        return machine_.prepare(parameters);
    }
    case 0x303:
        data[0] = machine_.usedEntries();
        data[1] = machine_.entries();
        data[3] = static_cast<std::uint32_t>(machine_.memory().size());
        data[4] = machine_.entryBytes();
        data[5] = machine_.plottedEntries();
        return Result::Success;
    case 0x304:
        data[0] = plotBase + machine_.entryOffset(arguments[0]);
        return Result::Success;
    case 0x305:
        if (machine_.entries() > 0 && arguments[0] != plotBase + machine_.entryOffset(0))
            return Result::InconsistentData;
        return machine_.registerEntry(arguments[2] != 0);
    case 0x306:
        return machine_.start();
    case 0x307:
        return machine_.closeDownloads();
    case 0x308: {
        machine_.stop();
        if (!priority) return Result::Success;
        // It overtook the commands that still wait: they are not carried out any more.
        Fifo& normal = fifos_[0];
        normal.heldUntil = {};
        normal.delayCounted = false;
        for (const auto& [waiting, due] : std::exchange(normal.input, {})) {
            normal.output.push_back(
                {(waiting[0] & 0xFFFF) | static_cast<std::uint32_t>(Result::Aborted) << 16, waiting[1]});
            normal.lastNumber = waiting[1];
        }
        return Result::Success;
    }
    case 0x309:
        return machine_.enterDirectAccess();
    case 0x30A:
        return machine_.leaveDirectAccess();
    case 0x30B:
        data[0] = 1;
        return Result::Success;
    case 0x30C: {
        std::array<std::uint16_t, 8> levels;
        for (std::size_t i = 0; i < levels.size(); ++i)
            levels[i] = static_cast<std::uint16_t>(arguments[i / 2] >> (i % 2 * 16));
        return machine_.setLevels(levels, arguments[4] & 1);
    }
    case 0x30D:
        machine_.setBilevelIntensities(arguments[0], arguments[1], arguments[2], arguments[3]);
        return Result::Success;
    case 0x30E:
        return machine_.skipTo(arguments[0]);
    case 0x30F:
        return machine_.pause();
    case 0x310:
        return machine_.resume();
    case 0x311:
        data[0] = static_cast<std::uint32_t>(machine_.plotState());
        data[1] = machine_.standsStill() ? 1 : 0;
        return Result::Success;
    default:
        return Result::UnknownCommand;
    }
}

Result Board::executeDrive(std::int64_t drive, const Words& command, Words& answer) {
    const std::uint32_t* const arguments = &command[2];
    std::uint32_t* const data = &answer[2];
    switch (command[0] & 0xFF) {
    case 0x01:
        machine_.configureDrive(drive, ReadStepperConfig(arguments));
        return Result::Success;
    case 0x02: {
        const DriveStatus status = machine_.driveStatus(drive);
        // The advance has one switch less, so its flags lie one bit higher.
        const std::uint32_t flags =
            drive == focusDrive ? status.referenced << 0 | status.zeroSwitch << 1 | status.endSwitch << 3
                                : status.referenced << 1 | status.zeroSwitch << 2 | status.endSwitch << 3;
        data[0] = status.state | flags << 27 | std::uint32_t{status.fromZero} << 31;
        data[1] = status.position;
        data[2] = status.speed;
        data[3] = status.commandTime;
        data[4] = status.previousCommand;
        data[5] = status.previousCommandTime;
        return Result::Success;
    }
    case 0x03:
        machine_.reset(drive);
        return Result::Success;
    case 0x04:
        return machine_.reference(drive);
    case 0x05:
        return machine_.move(drive, static_cast<std::int32_t>(arguments[0]), arguments[1] != 0);
    case 0x06:
        return machine_.moveTo(drive, arguments[0], arguments[1] != 0);
    case 0x07:
        machine_.halt(drive, arguments[0] != 0);
        return Result::Success;
    default:
        return Result::Success; // polarities and tick length
    }
}

void Board::noteDebug(const Words& command, Result result) {
    constexpr std::uint32_t capacity = (debugSize / 4 - 4) / 4;
    auto* const words = reinterpret_cast<std::uint32_t*>(memoryAt(debugBuffer, debugSize));
    const std::uint32_t index = 4 + debugEntries_++ % capacity * 4;
    const auto ticks = static_cast<std::uint64_t>(clock_.now() / 10);
    words[index] = static_cast<std::uint32_t>(ticks);
    words[index + 1] = static_cast<std::uint32_t>(ticks >> 32);
    words[index + 2] = (command[0] & 0xFFFF) | static_cast<std::uint32_t>(result) << 16;
    words[index + 3] = command[1];
    words[0] = debugBuffer + index * 4;
    words[1] = debugEntries_;
    words[3] = 1;
}

void Board::fillStatusTable() {
    const MachineStatus status = machine_.status();
    const auto temperature = static_cast<std::uint32_t>((status.temperature + 273.15) * 0.0019842165 * 65536);
    const auto volts = [](double value) { return static_cast<std::uint32_t>(value * 65536 / 3); };
    const std::uint32_t words[64] = {
        temperature,
        volts(status.vccInternal),
        volts(status.vccAuxiliary),
        status.encoderTicks,
        status.encoderTicks,
        status.encoderPosition,
        status.tickPeriod,
        status.tickPeriod,
        status.encoderJitter,
        0,
        status.drumPixels,
        status.drumPixels,
        0,
        status.rotationsRequested,
        status.rotationsLeft,
        static_cast<std::uint32_t>(status.plotState),
        static_cast<std::uint32_t>(status.uptime),
        static_cast<std::uint32_t>(status.uptime >> 32),
        static_cast<std::uint32_t>(status.uptime),
        static_cast<std::uint32_t>(status.uptime >> 32),
        0,
    };
    std::memcpy(memoryAt(statusTable, statusSize), words, sizeof words);
}

void Board::add(const Fault& fault) {
    if (fault.action == Fault::Action::Stuck)
        machine_.keepZeroSwitch(fault.where == 1 ? focusDrive : advanceDrive, static_cast<int>(fault.count));
    else
        faults_.add(fault);
}

std::size_t Board::takeCommands(EmulatedBoardCommand* taken, std::size_t capacity) {
    const std::size_t count = std::min(capacity, commands_.size());
    const auto end = commands_.begin() + static_cast<std::ptrdiff_t>(count);
    std::copy(commands_.begin(), end, taken);
    commands_.erase(commands_.begin(), end);
    return count;
}

std::uint64_t Board::countTransfers(std::size_t size) const {
    std::uint64_t count = 0;
    for (const auto& [length, times] : transfers_)
        if (size == 0 || length == size) count += times;
    return count;
}
