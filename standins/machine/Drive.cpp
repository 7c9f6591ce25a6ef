#include "machine/Drive.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

constexpr std::int64_t startPosition = 2000; // where the drive stands when the machine is switched on

constexpr std::uint8_t NumberOf(DriveState state) {
    return static_cast<std::uint8_t>(state);
}

} // namespace

Drive::Drive(std::int64_t number, std::uint8_t zeroSwitchError, std::uint8_t endSwitchError, Result busy)
    : number_(number), zeroSwitchError_(zeroSwitchError), endSwitchError_(endSwitchError), busyResult_(busy),
      from_(startPosition), to_(startPosition) {}

Time Drive::stepTime(bool slow) const {
    return (Time{config.activeTime} + (slow ? config.maxInactiveTime : config.minInactiveTime)) * 10;
}

void Drive::run(std::int64_t target, bool slow, Time now, bool guarded) {
    from_ = position(now);
    fromZero_ = target > from_;
    nextError_ = 0;
    // Both ends have a switch, and running into one is a collision.
    if (guarded && target < 0) {
        target = 0;
        nextError_ = zeroSwitchError_;
    } else if (guarded && config.maxSteps > 0 && target > config.maxSteps && target > from_) {
        target = std::max<std::int64_t>(config.maxSteps, from_);
        nextError_ = endSwitchError_;
    }
    to_ = target;
    zeroSwitch_ = endSwitch_ = false;
    begin_ = now;
    end_ = now + std::abs(to_ - from_) * stepTime(slow);
    state_ = NumberOf(fromZero_ ? (slow ? DriveState::SlowMoveFromZero : DriveState::MoveFromZero)
                                : (slow ? DriveState::SlowMoveToZero : DriveState::MoveToZero));
}

void Drive::finish(Time now) {
    previousState_ = state_;
    previousDuration_ = now - begin_;
    if (state_ == NumberOf(DriveState::Reference)) {
        referenced_ = true;
        zeroSwitch_ = stuckReferences > 0;
        stuckReferences = std::max(0, stuckReferences - 1);
    }
    state_ = nextError_;
    if (nextError_ != 0) {
        collision_ = nextError_;
        referenced_ = false;
        (nextError_ == zeroSwitchError_ ? zeroSwitch_ : endSwitch_) = true;
        nextError_ = 0;
    }
    from_ = to_;
}

void Drive::advanceTo(Time now) {
    if (moving() && now >= end_) finish(end_);
}

Result Drive::moveTo(std::int64_t target, bool slow, Time now) {
    if (moving()) return busyResult_;
    run(target, slow, now);
    advanceTo(now);
    return Result::Success;
}

Result Drive::reference(Time now) {
    if (moving()) return busyResult_;
    // Fast to the switch, then slowly off it.
    const Time offSwitch = std::clamp<Time>(config.maxStepsFromZero, 1, 100) * stepTime(true);
    run(0, false, now);
    end_ += offSwitch;
    state_ = NumberOf(DriveState::Reference);
    referenced_ = false;
    return Result::Success;
}

void Drive::reset(Time now) {
    stop(now);
    state_ = 0;
    referenced_ = false;
}

void Drive::stop(Time now) {
    if (!busy()) return;
    from_ = to_ = position(now);
    nextError_ = 0;
    previousState_ = state_;
    previousDuration_ = now - begin_;
    state_ = 0;
}

void Drive::follow(std::int64_t position, DriveState newState) {
    from_ = to_ = position;
    state_ = NumberOf(newState);
}

std::int64_t Drive::position(Time now) const {
    if (!moving() || now >= end_) return to_;
    if (now <= begin_) return from_;
    return from_ +
           static_cast<std::int64_t>(static_cast<double>(to_ - from_) * static_cast<double>(now - begin_) /
                                     static_cast<double>(end_ - begin_));
}

std::uint8_t Drive::takeCollision() {
    return std::exchange(collision_, std::uint8_t{0});
}

DriveStatus Drive::status(Time now) const {
    DriveStatus status;
    status.state = state_;
    status.referenced = referenced_;
    status.zeroSwitch = zeroSwitch_;
    status.endSwitch = endSwitch_;
    status.fromZero = fromZero_;
    status.position = static_cast<std::uint32_t>(position(now));
    if (moving()) {
        status.speed = static_cast<std::uint32_t>(stepTime(state_ == 2 || state_ == 3) / 10);
        status.commandTime = static_cast<std::uint32_t>((now - begin_) / 1000);
    }
    status.previousCommand = previousState_;
    status.previousCommandTime = static_cast<std::uint32_t>(previousDuration_ / 1000);
    return status;
}
