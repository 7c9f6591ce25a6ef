// A stepper drive with its zero switch. It runs at even speed: ramps are left out.
#pragma once

#include "machine/Record.h"
#include "machine/Result.h"

#include <cstdint>

// Nanoseconds of the machine's own time since it was switched on.
using Time = std::int64_t;

// Times in units of 10 ns, as the board gets them.
struct StepperConfig {
    std::uint32_t activeTime = 1000;
    std::uint32_t maxInactiveTime = 19000;
    std::uint32_t minInactiveTime = 4000;
    std::uint32_t inactiveTimeDelta = 10;
    std::uint32_t maxSteps = 0;
    std::uint32_t maxStepsFromZero = 0;
};

// The first seven states have one number in both drives, the others differ.
enum class DriveState : std::uint8_t {
    Idle = 0,
    Reference = 1,
    SlowMoveToZero = 2,
    SlowMoveFromZero = 3,
    MoveToZero = 4,
    MoveFromZero = 5,
    Stop = 6,
    // Advance only
    BlockToZero = 7,
    BlockFromZero = 8,
    SpiralToZero = 9,
    SpiralFromZero = 10,
};

struct DriveStatus {
    std::uint8_t state = 0;
    bool referenced = false;
    bool zeroSwitch = false;
    bool endSwitch = false;
    bool fromZero = false;             // direction of the last move
    std::uint32_t position = 0;        // steps
    std::uint32_t speed = 0xFFFFFFFF;  // 10 ns per step, all ones when standing
    std::uint32_t commandTime = 0;     // microseconds that the running command has taken
    std::uint32_t previousCommand = 0; // state that the drive was in for it
    std::uint32_t previousCommandTime = 0;
};

class Drive {
public:
    // The error states follow each other: zero switch, then end switch.
    Drive(std::int64_t number, std::uint8_t zeroSwitchError, std::uint8_t endSwitchError, Result busy);

    StepperConfig config;
    // This many reference runs from now end with the zero switch still active.
    int stuckReferences = 0;

    void advanceTo(Time now);
    Result moveTo(std::int64_t target, bool slow, Time now);
    Result reference(Time now);
    void reset(Time now);
    void stop(Time now);
    // The plot owns the drive while it runs: it jumps where it is told, and follows the beams.
    void jumpTo(std::int64_t target, Time now) { run(target, false, now, false); }
    void follow(std::int64_t position, DriveState state);

    bool moving() const {
        return state_ == static_cast<std::uint8_t>(DriveState::Reference) || (state_ >= 2 && state_ <= 5);
    }
    bool busy() const { return moving() || (state_ >= 7 && state_ <= 10 && number_ == advanceDrive); }
    Time arrival() const { return end_; }
    std::int64_t position(Time now) const;
    // 0, or the error state that a collision has left since the last call.
    std::uint8_t takeCollision();
    DriveStatus status(Time now) const;

private:
    Time stepTime(bool slow) const;
    void run(std::int64_t target, bool slow, Time now, bool guarded = true);
    void finish(Time now);

    const std::int64_t number_;
    const std::uint8_t zeroSwitchError_, endSwitchError_;
    const Result busyResult_;
    std::uint8_t state_ = 0, previousState_ = 0, collision_ = 0, nextError_ = 0;
    bool referenced_ = false, zeroSwitch_ = false, endSwitch_ = false, fromZero_ = false;
    std::int64_t from_, to_;
    Time begin_ = 0, end_ = 0, previousDuration_ = 0;
};
