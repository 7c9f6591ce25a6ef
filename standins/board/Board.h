// The board behind its address space: command FIFOs in registers, tables and buffers in memory.
#pragma once

#include "board/EmulatedBoard.h"
#include "board/Faults.h"
#include "machine/Machine.h"

#include <array>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <random>

class Board {
public:
    // Throws std::runtime_error when the record cannot be opened.
    explicit Board(const MachineSettings& settings);
    ~Board();
    Board(const Board&) = delete;
    Board& operator=(const Board&) = delete;

    // One transfer: the bytes moved, or -1 with errno set.
    long read(std::uint64_t address, void* data, std::size_t size);
    long write(std::uint64_t address, const void* data, std::size_t size);

    void add(const Fault& fault);
    void release(bool priority) { fifos_[priority].heldUntil = fifos_[priority].fullUntil = {}; }
    // From now on each command is carried out late, by a time of its own.
    void takeTime(std::uint32_t seed) { lateness_.emplace(seed); }
    std::size_t takeCommands(EmulatedBoardCommand* commands, std::size_t capacity);
    std::uint64_t countTransfers(std::size_t size) const;

    // By how much the wall clock was stepped.
    std::int64_t clockOffset() const { return clockOffsetSeconds_; }

private:
    using Words = std::array<std::uint32_t, 8>;

    struct Waiting {
        Words command;
        std::chrono::steady_clock::time_point due; // by our own time, too
    };

    struct Fifo {
        std::deque<Waiting> input;
        std::deque<Words> output;
        std::uint32_t lastNumber;
        // By our own time
        std::chrono::steady_clock::time_point heldUntil{}, fullUntil{};
        bool delayCounted = false; // the first command that waits has had its chance to be delayed
        std::uint32_t inputStrobe = 0, outputStrobe = 0;
    };

    std::uint8_t* memoryAt(std::uint64_t address, std::size_t size);
    long faultyTransfer(Fault::Transfer transfer, std::size_t size);
    void refreshStats();
    void writeRegister(std::uint64_t address, const std::uint32_t* words);
    void work();
    void workOff(bool priority);
    Result execute(bool priority, const Words& command, Words& answer);
    Result executePlot(bool priority, const Words& command, Words& answer);
    Result executeDrive(std::int64_t drive, const Words& command, Words& answer);
    void noteDebug(const Words& command, Result result);
    void fillStatusTable();

    const MachineClock clock_;
    Machine machine_;
    Faults faults_;
    std::optional<std::mt19937> lateness_;
    std::int64_t clockOffsetSeconds_ = 0;
    std::array<Fifo, 2> fifos_; // normal, priority
    std::array<std::uint32_t, 0x240 / 4> registers_{};
    std::uint8_t* tables_;
    std::uint32_t lcdMode_ = 0, lcdQueries_ = 0;
    std::array<std::uint32_t, 6> statusLine_{};
    std::uint32_t debugEntries_ = 0, bootStatus_ = 0;
    std::deque<EmulatedBoardCommand> commands_;
    std::map<std::size_t, std::uint64_t> transfers_; // by their size
};
