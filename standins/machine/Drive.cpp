#include "machine/Drive.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

constexpr std::int64_t startPosition = 2000; // where the drive stands when the machine is switched on

constexpr std::uint8_t numberOf(DriveState state) {
    return static_cast<std::uint8_t>(state);
}

} // namespace

Drive::Drive(std::int64_t number, std::uint8_t zeroSwitchError, std::uint8_t endSwitchError, Result busy)
    : number(number), zeroSwitchError(zeroSwitchError), endSwitchError(endSwitchError), busyResult(busy),
      from(startPosition), to(startPosition) {}

Time Drive::stepTime(bool slow) const {
    return (Time{config.activeTime} + (slow ? config.maxInactiveTime : config.minInactiveTime)) * 10;
}

void Drive::run(std::int64_t target, bool slow, Time now, bool guarded) {
    from = position(now);
    fromZero = target > from;
    nextError = 0;
    // Both ends have a switch, and running into one is a collision.
    if (guarded && target < 0) {
        target = 0;
        nextError = zeroSwitchError;
    } else if (guarded && config.maxSteps > 0 && target > config.maxSteps && target > from) {
        target = std::max<std::int64_t>(config.maxSteps, from);
        nextError = endSwitchError;
    }
    to = target;
    zeroSwitch = endSwitch = false;
    begin = now;
    end = now + std::abs(to - from) * stepTime(slow);
    state = numberOf(fromZero ? (slow ? DriveState::SlowMoveFromZero : DriveState::MoveFromZero)
                              : (slow ? DriveState::SlowMoveToZero : DriveState::MoveToZero));
}

void Drive::finish(Time now) {
    previousState = state;
    previousDuration = now - begin;
    if (state == numberOf(DriveState::Reference)) {
        referenced = true;
        zeroSwitch = stuckReferences > 0;
        stuckReferences = std::max(0, stuckReferences - 1);
    }
    state = nextError;
    if (nextError != 0) {
        collision = nextError;
        referenced = false;
        (nextError == zeroSwitchError ? zeroSwitch : endSwitch) = true;
        nextError = 0;
    }
    from = to;
}

void Drive::advanceTo(Time now) {
    if (moving() && now >= end) finish(end);
}

Result Drive::moveTo(std::int64_t target, bool slow, Time now) {
    if (busy()) return busyResult;
    run(target, slow, now);
    advanceTo(now);
    return Result::Success;
}

Result Drive::reference(Time now) {
    if (busy()) return busyResult;
    // Fast to the switch, then slowly off it.
    const Time offSwitch = std::clamp<Time>(config.maxStepsFromZero, 1, 100) * stepTime(true);
    run(0, false, now);
    end += offSwitch;
    state = numberOf(DriveState::Reference);
    referenced = false;
    return Result::Success;
}

void Drive::reset(Time now) {
    stop(now);
    state = 0;
    referenced = false;
}

void Drive::stop(Time now) {
    if (!busy()) return;
    from = to = position(now);
    nextError = 0;
    previousState = state;
    previousDuration = now - begin;
    state = 0;
}

void Drive::follow(std::int64_t position, DriveState newState) {
    from = to = position;
    state = numberOf(newState);
}

std::int64_t Drive::position(Time now) const {
    if (!moving() || now >= end || end == begin) return to;
    return from +
           static_cast<std::int64_t>(static_cast<double>(to - from) * static_cast<double>(now - begin) /
                                     static_cast<double>(end - begin));
}

std::uint8_t Drive::takeCollision() {
    return std::exchange(collision, std::uint8_t{0});
}

DriveStatus Drive::status(Time now) const {
    DriveStatus status;
    status.state = state;
    status.referenced = referenced;
    status.zeroSwitch = zeroSwitch;
    status.endSwitch = endSwitch;
    status.fromZero = fromZero;
    status.position = static_cast<std::uint32_t>(position(now));
    if (moving()) {
        status.speed = static_cast<std::uint32_t>(stepTime(state == 2 || state == 3) / 10);
        status.commandTime = static_cast<std::uint32_t>((now - begin) / 1000);
    }
    status.previousCommand = previousState;
    status.previousCommandTime = static_cast<std::uint32_t>(previousDuration / 1000);
    return status;
}
