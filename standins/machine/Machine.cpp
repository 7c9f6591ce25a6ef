#include "machine/Machine.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <new>
#include <sys/mman.h>

namespace {

constexpr std::uint32_t standing = 0x1FFFFF;

std::int64_t WholeSteps(std::int64_t position) {
    return (position + (std::int64_t{1} << 31)) >> 32;
}

std::uint64_t MicrosecondsNow() {
    using namespace std::chrono;
    return static_cast<std::uint64_t>(
        duration_cast<microseconds>(system_clock::now().time_since_epoch()).count());
}

bool ReadNumber(const std::string& text, double& number) {
    const char* end = text.data() + text.size();
    const auto result = std::from_chars(text.data(), end, number);
    return result.ec == std::errc{} && result.ptr == end && std::isfinite(number);
}

} // namespace

std::string MachineSettings::set(const std::string& name, const std::string& value) {
    double number = 0;
    const bool isNumber = ReadNumber(value, number);
    if (name == "record") {
        record = value;
    } else if (name == "speed") {
        if (!isNumber || number <= 0 || number > 1e6)
            return "the speed is a number above 0, at most 1000000, not \"" + value + "\"";
        speed = number;
    } else if (name == "rpm") {
        if (!isNumber || number < 0 || number > 1e5)
            return "the drum speed is a number from 0 to 100000, not \"" + value + "\"";
        drumSpeed = number;
    } else if (name == "buffers") {
        if (!isNumber || number < 2 || number > 65536 || number != std::floor(number))
            return "the number of buffers is a whole number from 2 to 65536, not \"" + value + "\"";
        buffers = static_cast<std::uint32_t>(number);
    } else if (name == "patient") {
        if (value != "0" && value != "1") return "\"patient\" is 0 or 1, not \"" + value + "\"";
        patient = value == "1";
    } else {
        return "there is no setting \"" + name + "\"";
    }
    return {};
}

Machine::Machine(const MachineSettings& settings)
    : settings_(settings), poweredOn_(MicrosecondsNow()),
      revolution_(settings.drumSpeed > 0 ? static_cast<Time>(60e9 / settings.drumSpeed) : 0),
      record_(settings.record), advance_(advanceDrive, 13, 14, Result::AxialBusy),
      focus_(focusDrive, 9, 11, Result::FocusBusy) {
    void* memory = mmap(nullptr, plotMemorySize, PROT_READ | PROT_WRITE,
                        MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (memory == MAP_FAILED) throw std::bad_alloc();
    plotMemory_ = static_cast<std::uint8_t*>(memory);
    write(Event::Power, 0,
          {1, std::llround(settings_.speed * 1000), std::llround(settings_.drumSpeed * 1000),
           settings_.buffers});
}

Machine::~Machine() {
    munmap(plotMemory_, plotMemorySize);
}

void Machine::write(Event kind, Time at, const std::array<std::int64_t, 6>& values,
                    std::span<const std::uint8_t> data) {
    record_.write(kind,
                  poweredOn_ + static_cast<std::uint64_t>(static_cast<double>(at) / settings_.speed / 1000),
                  values, data);
}

void Machine::advanceTo(Time now) {
    if (now <= time_) return;
    plotTo(now);
    advance_.advanceTo(now);
    focus_.advanceTo(now);
    noteCollisions(now);
    time_ = now;
}

void Machine::noteCollisions(Time at) {
    for (const std::int64_t drive : {advanceDrive, focusDrive})
        if (const std::uint8_t error = this->at(drive).takeCollision())
            write(Event::Collision, at, {drive, this->at(drive).position(at), error});
}

Time Machine::nextZero(Time from) const {
    return (from + revolution_ - 1) / revolution_ * revolution_;
}

void Machine::plotTo(Time now) {
    while (state_ == PlotState::Plotting || (state_ == PlotState::Paused && burning_)) {
        if (burning_) {
            const Time end = burningSince_ + revolution_;
            if (end > now) return;
            endRevolution(end);
            continue;
        }
        if (advance_.moving()) {
            if (advance_.arrival() > now) return;
            ready_ = std::max(ready_, advance_.arrival());
            advance_.advanceTo(ready_);
        }
        if (!skips_.empty() && skips_.front().before == plotted_) {
            const std::int64_t target = skips_.front().target;
            write(Event::Jump, ready_, {WholeSteps(position_), target});
            position_ = target << 32;
            skips_.pop_front();
        }
        if (advance_.position(ready_) != WholeSteps(position_)) {
            advance_.jumpTo(WholeSteps(position_), ready_);
            continue;
        }
        const bool empty = usedEntries() == 0;
        if (empty && closed_) {
            state_ = PlotState::Finished;
            const bool back = parameters_.advance < 0;
            advance_.follow(WholeSteps(position_), parameters_.spiral ? DriveState::Idle
                                                   : back             ? DriveState::BlockToZero
                                                                      : DriveState::BlockFromZero);
            write(Event::Finished, ready_, {static_cast<std::int64_t>(plotted_)});
            return;
        }
        if (revolution_ == 0 || (settings_.patient && !closed_ && usedEntries() <= entryCount_ / 2)) {
            ready_ = now;
            return;
        }
        const Time zero = nextZero(ready_);
        if (zero > now) return;
        if (empty) {
            state_ = PlotState::Underrun;
            advance_.follow(WholeSteps(position_), DriveState::Idle);
            write(Event::Underrun, zero, {static_cast<std::int64_t>(plotted_)});
            return;
        }
        burning_ = true;
        burningSince_ = zero;
        const int direction = parameters_.advance < 0 ? 0 : 1;
        const int mode =
            static_cast<int>(parameters_.spiral ? DriveState::SpiralToZero : DriveState::BlockToZero);
        advance_.follow(WholeSteps(position_), static_cast<DriveState>(mode + direction));
    }
}

void Machine::burn(Time at, std::uint32_t pixels, bool cutOff) {
    const std::size_t entry = plotted_ % entryCount_;
    write(Event::Rotation, at,
          {WholeSteps(position_), (blockDone_[entry] ? 1 : 0) | (cutOff ? 2 : 0), position_,
           static_cast<std::int64_t>(plotted_)},
          {plotMemory_ + entry * entrySize_, std::size_t{pixels} * 8});
}

void Machine::endRevolution(Time at) {
    burn(at, parameters_.drumPixels, false);
    if (parameters_.spiral || blockDone_[plotted_ % entryCount_]) position_ += parameters_.advance;
    ++plotted_;
    burning_ = false;
    ready_ = at;
    advance_.follow(WholeSteps(position_), DriveState::Idle);
}

Result Machine::setEncoderTicks(std::uint32_t ticks) {
    if (ticks == 0) return Result::IllegalArgument;
    encoderTicks_ = ticks;
    write(Event::Ticks, time_, {ticks});
    return Result::Success;
}

Result Machine::prepare(const PlotParameters& wanted) {
    if (state_ != PlotState::Idle && state_ != PlotState::Prepared && state_ != PlotState::Finished)
        return Result::IllegalPlotState;
    if (direct_) return Result::IllegalPlotState;
    const std::size_t size = (std::size_t{wanted.drumPixels} * 8 + 15) / 16 * 16;
    if (wanted.drumPixels == 0 || size > plotMemorySize / 2) return Result::IllegalArgument;
    if (!advance_.moving()) advance_.stop(time_); // it leaves the block mode of the engraving before
    parameters_ = wanted;
    entrySize_ = static_cast<std::uint32_t>(size);
    entryCount_ = static_cast<std::uint32_t>(std::min<std::size_t>(plotMemorySize / size, settings_.buffers));
    blockDone_.assign(entryCount_, false);
    registered_ = plotted_ = 0;
    skips_.clear();
    closed_ = false;
    state_ = PlotState::Prepared;
    write(Event::Prepare, time_,
          {wanted.drumPixels, (wanted.bilevel ? 1 : 0) | (wanted.spiral ? 2 : 0), wanted.advance,
           wanted.settleTime});
    return Result::Success;
}

void Machine::setBeamDelay(std::uint32_t beam, std::uint32_t pixels, std::uint32_t partsOfPixel) {
    write(Event::Delay, time_, {beam, pixels, partsOfPixel});
}

void Machine::setBilevelIntensities(std::uint32_t beam, std::uint32_t none, std::uint32_t one,
                                    std::uint32_t both) {
    write(Event::Intensity, time_, {beam, none, one, both});
}

std::uint32_t Machine::entryOffset(std::uint32_t n) const {
    return entryCount_ == 0 ? 0 : static_cast<std::uint32_t>((registered_ + n) % entryCount_) * entrySize_;
}

Result Machine::registerEntry(bool done) {
    if (state_ == PlotState::Underrun) return Result::Underrun;
    if (state_ == PlotState::Idle || state_ == PlotState::Finished || closed_)
        return Result::IllegalPlotState;
    if (usedEntries() == entryCount_) return Result::BufferFull;
    blockDone_[registered_ % entryCount_] = done;
    ++registered_;
    return Result::Success;
}

Result Machine::skipTo(std::uint32_t target) {
    if (state_ == PlotState::Underrun) return Result::Underrun;
    if (state_ == PlotState::Idle || state_ == PlotState::Finished || closed_)
        return Result::IllegalPlotState;
    if (advance_.config.maxSteps > 0 && target > advance_.config.maxSteps) return Result::AxialMoveError;
    if (!skips_.empty() && skips_.back().before == registered_)
        skips_.back().target = target;
    else
        skips_.push_back({registered_, target});
    return Result::Success;
}

Result Machine::start() {
    if (state_ == PlotState::Plotting || state_ == PlotState::Paused) return Result::MultipleStarts;
    if (state_ != PlotState::Prepared) return Result::IllegalPlotState;
    if (registered_ == 0) return Result::InsufficientData;
    state_ = PlotState::Plotting;
    ready_ = time_;
    position_ = (advance_.moving() ? advance_.position(advance_.arrival()) : advance_.position(time_)) << 32;
    write(Event::Start, time_);
    return Result::Success;
}

Result Machine::closeDownloads() {
    if (state_ == PlotState::Underrun) return Result::Underrun;
    if (state_ == PlotState::Idle || state_ == PlotState::Finished) return Result::IllegalPlotState;
    closed_ = true;
    write(Event::Close, time_);
    return Result::Success;
}

Result Machine::pause() {
    if (state_ == PlotState::Plotting) {
        state_ = PlotState::Paused;
        write(Event::Pause, time_);
    }
    return Result::Success;
}

Result Machine::resume() {
    if (state_ == PlotState::Paused) {
        state_ = PlotState::Plotting;
        ready_ = std::max(ready_, time_);
        write(Event::Resume, time_);
    }
    return Result::Success;
}

void Machine::stop() {
    if (direct_) leaveDirectAccess();
    if (burning_) {
        const double part = static_cast<double>(time_ - burningSince_) / static_cast<double>(revolution_);
        burn(time_, static_cast<std::uint32_t>(parameters_.drumPixels * std::clamp(part, 0.0, 1.0)), true);
        burning_ = false;
    }
    const bool running = state_ == PlotState::Plotting || state_ == PlotState::Paused;
    // After an engraving in block mode the advance still shows it, but a later move is none of its own.
    if (running || !advance_.moving()) advance_.stop(time_);
    write(Event::Stop, time_, {running ? 1 : 0, static_cast<std::int64_t>(plotted_)});
    state_ = PlotState::Idle;
    registered_ = plotted_ = 0;
    skips_.clear();
    closed_ = false;
}

Result Machine::enterDirectAccess() {
    if (direct_ || state_ == PlotState::Plotting || state_ == PlotState::Paused ||
        state_ == PlotState::Underrun)
        return Result::IllegalPlotState;
    direct_ = true;
    write(Event::Direct, time_, {1});
    return Result::Success;
}

Result Machine::leaveDirectAccess() {
    if (!direct_) return Result::IllegalPlotState;
    direct_ = false;
    write(Event::Direct, time_, {0});
    return Result::Success;
}

Result Machine::setLevels(const std::array<std::uint16_t, 8>& levels, bool done) {
    if (!direct_) return Result::IllegalPlotState;
    if (std::any_of(levels.begin(), levels.end(), [](std::uint16_t level) { return level > 4095; }))
        return Result::IllegalArgument;
    write(Event::Levels, time_, {done ? 1 : 0},
          {reinterpret_cast<const std::uint8_t*>(levels.data()), sizeof levels});
    return Result::Success;
}

Result Machine::runDrive(std::int64_t drive, std::int64_t target, bool slow) {
    // While an engraving runs the advance follows the beams.
    if (drive == advanceDrive && (state_ == PlotState::Plotting || burning_)) return Result::AxialBusy;
    const std::int64_t from = at(drive).position(time_);
    const Result result = at(drive).moveTo(target, slow, time_);
    if (result == Result::Success) {
        write(Event::Move, time_, {drive, from, target, slow ? 1 : 0});
        noteCollisions(time_);
    }
    return result;
}

Result Machine::move(std::int64_t drive, std::int32_t steps, bool slow) {
    return runDrive(drive, at(drive).position(time_) + steps, slow);
}

Result Machine::moveTo(std::int64_t drive, std::uint32_t target, bool slow) {
    return runDrive(drive, target, slow);
}

Result Machine::reference(std::int64_t drive) {
    if (drive == advanceDrive && (state_ == PlotState::Plotting || burning_)) return Result::AxialBusy;
    const std::int64_t from = at(drive).position(time_);
    const Result result = at(drive).reference(time_);
    if (result == Result::Success) write(Event::Reference, time_, {drive, from});
    return result;
}

void Machine::reset(std::int64_t drive) {
    at(drive).reset(time_);
    write(Event::Reset, time_, {drive, at(drive).position(time_)});
}

void Machine::halt(std::int64_t drive, bool emergency) {
    at(drive).stop(time_);
    write(Event::Halt, time_, {drive, at(drive).position(time_), emergency ? 1 : 0});
}

DriveStatus Machine::driveStatus(std::int64_t drive) const {
    DriveStatus status = (drive == focusDrive ? focus_ : advance_).status(time_);
    if (drive == advanceDrive && burning_ && parameters_.spiral) {
        const double part = static_cast<double>(time_ - burningSince_) / static_cast<double>(revolution_);
        status.position = static_cast<std::uint32_t>(WholeSteps(
            position_ + static_cast<std::int64_t>(static_cast<double>(parameters_.advance) * part)));
    }
    return status;
}

MachineStatus Machine::status() const {
    MachineStatus status{};
    status.temperature = 45.0;
    status.vccInternal = 1.0;
    status.vccAuxiliary = 1.8;
    status.encoderTicks = encoderTicks_;
    status.tickPeriod = standing;
    if (revolution_ > 0) {
        status.encoderJitter = 2;
        status.encoderPosition =
            static_cast<std::uint32_t>(time_ % revolution_ * encoderTicks_ / revolution_);
        status.tickPeriod =
            static_cast<std::uint32_t>(std::min<Time>(revolution_ / encoderTicks_ / 5, standing));
    }
    status.drumPixels = parameters_.drumPixels;
    status.rotationsRequested = static_cast<std::uint32_t>(registered_);
    status.rotationsLeft = usedEntries();
    status.plotState = state_;
    status.uptime = static_cast<std::uint64_t>(time_ / 1'000'000'000);
    return status;
}
