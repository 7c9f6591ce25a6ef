// The engraving machine as its controller board sees it: a turning drum, two stepper drives, eight
// beams, and the ring of buffers that the host keeps filled.
//
// The machine has its own time and no thread. Whoever holds it tells it how late it is before every
// other call; it then does whatever became due, and writes it into the record.
#pragma once

#include "machine/Drive.h"
#include "machine/Record.h"
#include "machine/Result.h"

#include <array>
#include <chrono>
#include <cstdint>
#include <deque>
#include <span>
#include <string>
#include <vector>

// What the board says of itself: firmware 2.1.0, as major << 20 | minor << 10 | patch.
constexpr std::uint32_t machineFirmware = 2 << 20 | 1 << 10 | 0;
constexpr std::uint32_t machineSerialNumber = 4711;

struct MachineSettings {
    std::string record;          // file to append to, empty for none
    double speed = 1.0;          // seconds of the machine in one of ours
    double drumSpeed = 600.0;    // revolutions per minute; 0: the drum stands still
    std::uint32_t buffers = 128; // most entries of the ring
    // The drum waits for data: until the host closes its downloads, the ring is kept half full, so that
    // a high speed never runs out of data.
    bool patient = false;

    // Takes one setting by its name, "record", "speed", "rpm", "buffers" or "patient". Returns what is
    // wrong with it, or nothing.
    std::string set(const std::string& name, const std::string& value);
};

// Our time as the machine's.
class MachineClock {
public:
    explicit MachineClock(double speed) : speed_(speed), start_(std::chrono::steady_clock::now()) {}
    Time now() const {
        const std::chrono::duration<double, std::nano> passed = std::chrono::steady_clock::now() - start_;
        return static_cast<Time>(passed.count() * speed_);
    }

private:
    double speed_;
    std::chrono::steady_clock::time_point start_;
};

enum class PlotState : std::uint8_t {
    Idle = 0,
    Prepared = 1,
    Plotting = 2,
    Finished = 3,
    Paused = 5,
    Underrun = 9
};

struct PlotParameters {
    std::uint32_t drumPixels = 0;
    bool bilevel = false;
    bool spiral = false;
    std::int64_t advance = 0; // of one revolution, in 1/2^32 steps
    std::uint32_t settleTime = 0;
};

struct MachineStatus {
    double temperature, vccInternal, vccAuxiliary; // °C and volts
    std::uint32_t encoderTicks, encoderPosition;
    std::uint32_t tickPeriod;    // units of 5 ns, 0x1FFFFF when the drum stands
    std::uint32_t encoderJitter; // units of 5 ns
    std::uint32_t drumPixels;
    std::uint32_t rotationsRequested, rotationsLeft;
    PlotState plotState;
    std::uint64_t uptime; // seconds
};

class Machine {
public:
    // Throws std::runtime_error when the record cannot be opened.
    explicit Machine(const MachineSettings& settings);
    ~Machine();
    Machine(const Machine&) = delete;
    Machine& operator=(const Machine&) = delete;

    void advanceTo(Time now);

    // Engraving. The host writes the data of the next free entry, then registers it.
    Result setEncoderTicks(std::uint32_t ticks);
    Result prepare(const PlotParameters& parameters);
    void setBeamDelay(std::uint32_t beam, std::uint32_t pixels, std::uint32_t partsOfPixel);
    void setBilevelIntensities(std::uint32_t beam, std::uint32_t none, std::uint32_t one, std::uint32_t both);
    Result registerEntry(bool blockDone);
    Result skipTo(std::uint32_t position);
    Result start();
    Result closeDownloads();
    Result pause();
    Result resume();
    // Also ends direct access.
    void stop();

    std::span<std::uint8_t> memory() const { return {plotMemory_, plotMemorySize}; }
    std::uint32_t pixelBytes() const { return parameters_.drumPixels * 8; }
    std::uint32_t entryBytes() const { return entrySize_; }
    std::uint32_t entries() const { return entryCount_; }
    std::uint32_t usedEntries() const { return static_cast<std::uint32_t>(registered_ - plotted_); }
    std::uint32_t plottedEntries() const { return static_cast<std::uint32_t>(plotted_); }
    // Offset in the memory of the entry that is registered after the next n.
    std::uint32_t entryOffset(std::uint32_t n) const;
    PlotState plotState() const { return state_; }
    // Paused, and the last revolution or jump has ended.
    bool standsStill() const { return state_ == PlotState::Paused && !burning_ && !advance_.moving(); }

    // Direct access to the beams; levels are 0 to 4095.
    Result enterDirectAccess();
    Result leaveDirectAccess();
    Result setLevels(const std::array<std::uint16_t, 8>& levels, bool blockDone);

    // The drives, by their numbers in the record.
    void configureDrive(std::int64_t drive, const StepperConfig& config) { at(drive).config = config; }
    Result move(std::int64_t drive, std::int32_t steps, bool slow);
    Result moveTo(std::int64_t drive, std::uint32_t position, bool slow);
    Result reference(std::int64_t drive);
    void reset(std::int64_t drive);
    void halt(std::int64_t drive, bool emergency);
    void keepZeroSwitch(std::int64_t drive, int references) { at(drive).stuckReferences = references; }
    DriveStatus driveStatus(std::int64_t drive) const;

    MachineStatus status() const;

private:
    struct Skip {
        std::uint64_t before; // number of the entry that follows
        std::uint32_t target;
    };

    Drive& at(std::int64_t drive) { return drive == focusDrive ? focus_ : advance_; }
    void write(Event kind, Time at, const std::array<std::int64_t, 6>& values = {},
               std::span<const std::uint8_t> data = {});
    Time nextZero(Time from) const;
    void plotTo(Time now);
    void endRevolution(Time at);
    void burn(Time at, std::uint32_t pixels, bool cutOff);
    void noteCollisions(Time at);
    Result runDrive(std::int64_t drive, std::int64_t target, bool slow);

    const MachineSettings settings_;
    const std::uint64_t poweredOn_; // microseconds since 1970
    const Time revolution_;         // 0 when the drum stands
    Record record_;
    Time time_ = 0;
    std::uint8_t* plotMemory_;
    static constexpr std::size_t plotMemorySize = std::size_t{512} << 20;

    std::uint32_t encoderTicks_ = 9000;
    PlotParameters parameters_;
    std::uint32_t entrySize_ = 16, entryCount_ = 0;
    std::vector<bool> blockDone_;
    std::uint64_t registered_ = 0, plotted_ = 0;
    std::deque<Skip> skips_;
    PlotState state_ = PlotState::Idle;
    bool closed_ = false;
    std::int64_t position_ = 0; // of the advance, in 1/2^32 steps
    bool burning_ = false;
    Time burningSince_ = 0;
    Time ready_ = 0; // from when on the next revolution can begin

    bool direct_ = false;
    Drive advance_, focus_;
};
