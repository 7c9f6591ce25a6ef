#include "machine/Machine.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <new>
#include <sys/mman.h>

namespace {

constexpr std::uint32_t standing = 0x1FFFFF;

std::int64_t wholeSteps(std::int64_t position) {
    return (position + (std::int64_t{1} << 31)) >> 32;
}

std::uint64_t microsecondsNow() {
    using namespace std::chrono;
    return static_cast<std::uint64_t>(
        duration_cast<microseconds>(system_clock::now().time_since_epoch()).count());
}

bool readNumber(const std::string& text, double& number) {
    const char* end = text.data() + text.size();
    const auto result = std::from_chars(text.data(), end, number);
    return result.ec == std::errc{} && result.ptr == end && std::isfinite(number);
}

} // namespace

std::string MachineSettings::set(const std::string& name, const std::string& value) {
    double number = 0;
    const bool isNumber = readNumber(value, number);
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
    : settings(settings), poweredOn(microsecondsNow()),
      revolution(settings.drumSpeed > 0 ? static_cast<Time>(60e9 / settings.drumSpeed) : 0),
      record(settings.record), advance(advanceDrive, 13, 14, Result::AxialBusy),
      focus(focusDrive, 9, 11, Result::FocusBusy) {
    void* memory = mmap(nullptr, plotMemorySize, PROT_READ | PROT_WRITE,
                        MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (memory == MAP_FAILED) throw std::bad_alloc();
    plotMemory = static_cast<std::uint8_t*>(memory);
    write(
        Event::Power, 0,
        {1, std::llround(settings.speed * 1000), std::llround(settings.drumSpeed * 1000), settings.buffers});
}

Machine::~Machine() {
    munmap(plotMemory, plotMemorySize);
}

void Machine::write(Event kind, Time at, const std::array<std::int64_t, 6>& values,
                    std::span<const std::uint8_t> data) {
    record.write(kind,
                 poweredOn + static_cast<std::uint64_t>(static_cast<double>(at) / settings.speed / 1000),
                 values, data);
}

void Machine::advanceTo(Time now) {
    if (now <= time) return;
    plotTo(now);
    advance.advanceTo(now);
    focus.advanceTo(now);
    noteCollisions(now);
    time = now;
}

void Machine::noteCollisions(Time at) {
    for (const std::int64_t drive : {advanceDrive, focusDrive})
        if (const std::uint8_t error = this->at(drive).takeCollision())
            write(Event::Collision, at, {drive, this->at(drive).position(at), error});
}

Time Machine::nextZero(Time from) const {
    return (from + revolution - 1) / revolution * revolution;
}

void Machine::plotTo(Time now) {
    while (state == PlotState::Plotting || (state == PlotState::Paused && burning)) {
        if (burning) {
            const Time end = burningSince + revolution;
            if (end > now) return;
            endRevolution(end);
            continue;
        }
        if (advance.moving()) {
            if (advance.arrival() > now) return;
            ready = std::max(ready, advance.arrival());
            advance.advanceTo(ready);
        }
        if (!skips.empty() && skips.front().before == plotted) {
            const std::int64_t target = skips.front().target;
            write(Event::Jump, ready, {wholeSteps(position), target});
            position = target << 32;
            skips.pop_front();
        }
        if (advance.position(ready) != wholeSteps(position)) {
            advance.jumpTo(wholeSteps(position), ready);
            continue;
        }
        const bool empty = usedEntries() == 0;
        if (empty && closed) {
            state = PlotState::Finished;
            const bool back = parameters.advance < 0;
            advance.follow(wholeSteps(position), parameters.spiral ? DriveState::Idle
                                                 : back            ? DriveState::BlockToZero
                                                                   : DriveState::BlockFromZero);
            write(Event::Finished, ready, {static_cast<std::int64_t>(plotted)});
            return;
        }
        if (revolution == 0 || (settings.patient && !closed && usedEntries() <= entryCount / 2)) {
            ready = now;
            return;
        }
        const Time zero = nextZero(ready);
        if (zero > now) return;
        if (empty) {
            state = PlotState::Underrun;
            advance.follow(wholeSteps(position), DriveState::Idle);
            write(Event::Underrun, zero, {static_cast<std::int64_t>(plotted)});
            return;
        }
        burning = true;
        burningSince = zero;
        const int direction = parameters.advance < 0 ? 0 : 1;
        const int mode =
            static_cast<int>(parameters.spiral ? DriveState::SpiralToZero : DriveState::BlockToZero);
        advance.follow(wholeSteps(position), static_cast<DriveState>(mode + direction));
    }
}

void Machine::burn(Time at, std::uint32_t pixels, bool cutOff) {
    const std::size_t entry = plotted % entryCount;
    write(Event::Rotation, at,
          {wholeSteps(position), (blockDone[entry] ? 1 : 0) | (cutOff ? 2 : 0), position,
           static_cast<std::int64_t>(plotted)},
          {plotMemory + entry * entrySize, std::size_t{pixels} * 8});
}

void Machine::endRevolution(Time at) {
    burn(at, parameters.drumPixels, false);
    if (parameters.spiral || blockDone[plotted % entryCount]) position += parameters.advance;
    ++plotted;
    burning = false;
    ready = at;
    advance.follow(wholeSteps(position), DriveState::Idle);
}

Result Machine::setEncoderTicks(std::uint32_t ticks) {
    if (ticks == 0) return Result::IllegalArgument;
    encoderTicks = ticks;
    write(Event::Ticks, time, {ticks});
    return Result::Success;
}

Result Machine::prepare(const PlotParameters& wanted) {
    if (state != PlotState::Idle && state != PlotState::Prepared && state != PlotState::Finished)
        return Result::IllegalPlotState;
    if (direct) return Result::IllegalPlotState;
    const std::size_t size = (std::size_t{wanted.drumPixels} * 8 + 15) / 16 * 16;
    if (wanted.drumPixels == 0 || size > plotMemorySize / 2) return Result::IllegalArgument;
    parameters = wanted;
    entrySize = static_cast<std::uint32_t>(size);
    entryCount = static_cast<std::uint32_t>(std::min<std::size_t>(plotMemorySize / size, settings.buffers));
    blockDone.assign(entryCount, false);
    registered = plotted = 0;
    skips.clear();
    closed = false;
    state = PlotState::Prepared;
    write(Event::Prepare, time,
          {wanted.drumPixels, (wanted.bilevel ? 1 : 0) | (wanted.spiral ? 2 : 0), wanted.advance,
           wanted.settleTime});
    return Result::Success;
}

void Machine::setBeamDelay(std::uint32_t beam, std::uint32_t pixels, std::uint32_t partsOfPixel) {
    write(Event::Delay, time, {beam, pixels, partsOfPixel});
}

void Machine::setBilevelIntensities(std::uint32_t beam, std::uint32_t none, std::uint32_t one,
                                    std::uint32_t both) {
    write(Event::Intensity, time, {beam, none, one, both});
}

std::uint32_t Machine::entryOffset(std::uint32_t n) const {
    return entryCount == 0 ? 0 : static_cast<std::uint32_t>((registered + n) % entryCount) * entrySize;
}

Result Machine::registerEntry(bool done) {
    if (state == PlotState::Underrun) return Result::Underrun;
    if (state == PlotState::Idle || state == PlotState::Finished || closed) return Result::IllegalPlotState;
    if (usedEntries() == entryCount) return Result::BufferFull;
    blockDone[registered % entryCount] = done;
    ++registered;
    return Result::Success;
}

Result Machine::skipTo(std::uint32_t target) {
    if (state == PlotState::Underrun) return Result::Underrun;
    if (state == PlotState::Idle || state == PlotState::Finished || closed) return Result::IllegalPlotState;
    if (advance.config.maxSteps > 0 && target > advance.config.maxSteps) return Result::AxialMoveError;
    if (!skips.empty() && skips.back().before == registered)
        skips.back().target = target;
    else
        skips.push_back({registered, target});
    return Result::Success;
}

Result Machine::start() {
    if (state == PlotState::Plotting || state == PlotState::Paused) return Result::MultipleStarts;
    if (state != PlotState::Prepared) return Result::IllegalPlotState;
    if (registered == 0) return Result::InsufficientData;
    state = PlotState::Plotting;
    ready = time;
    position = (advance.moving() ? advance.position(advance.arrival()) : advance.position(time)) << 32;
    write(Event::Start, time);
    return Result::Success;
}

Result Machine::closeDownloads() {
    if (state == PlotState::Underrun) return Result::Underrun;
    if (state == PlotState::Idle || state == PlotState::Finished) return Result::IllegalPlotState;
    closed = true;
    write(Event::Close, time);
    return Result::Success;
}

Result Machine::pause() {
    if (state == PlotState::Plotting) {
        state = PlotState::Paused;
        write(Event::Pause, time);
    }
    return Result::Success;
}

Result Machine::resume() {
    if (state == PlotState::Paused) {
        state = PlotState::Plotting;
        ready = std::max(ready, time);
        write(Event::Resume, time);
    }
    return Result::Success;
}

void Machine::stop() {
    if (direct) leaveDirectAccess();
    if (burning) {
        const double part = static_cast<double>(time - burningSince) / static_cast<double>(revolution);
        burn(time, static_cast<std::uint32_t>(parameters.drumPixels * std::clamp(part, 0.0, 1.0)), true);
        burning = false;
    }
    const bool running = state == PlotState::Plotting || state == PlotState::Paused;
    if (running || state == PlotState::Finished) advance.stop(time);
    write(Event::Stop, time, {running ? 1 : 0, static_cast<std::int64_t>(plotted)});
    state = PlotState::Idle;
    registered = plotted = 0;
    skips.clear();
    closed = false;
}

Result Machine::enterDirectAccess() {
    if (direct || (state != PlotState::Idle && state != PlotState::Finished)) return Result::IllegalPlotState;
    direct = true;
    write(Event::Direct, time, {1});
    return Result::Success;
}

Result Machine::leaveDirectAccess() {
    if (!direct) return Result::IllegalPlotState;
    direct = false;
    write(Event::Direct, time, {0});
    return Result::Success;
}

Result Machine::setLevels(const std::array<std::uint16_t, 8>& levels, bool done) {
    if (!direct) return Result::IllegalPlotState;
    if (std::any_of(levels.begin(), levels.end(), [](std::uint16_t level) { return level > 4095; }))
        return Result::IllegalArgument;
    write(Event::Levels, time, {done ? 1 : 0},
          {reinterpret_cast<const std::uint8_t*>(levels.data()), sizeof levels});
    return Result::Success;
}

Result Machine::runDrive(std::int64_t drive, std::int64_t target, bool slow) {
    // While an engraving runs the advance follows the beams.
    if (drive == advanceDrive && (state == PlotState::Plotting || burning)) return Result::AxialBusy;
    const std::int64_t from = at(drive).position(time);
    const Result result = at(drive).moveTo(target, slow, time);
    if (result == Result::Success) {
        write(Event::Move, time, {drive, from, target, slow ? 1 : 0});
        noteCollisions(time);
    }
    return result;
}

Result Machine::move(std::int64_t drive, std::int32_t steps, bool slow) {
    return runDrive(drive, at(drive).position(time) + steps, slow);
}

Result Machine::moveTo(std::int64_t drive, std::uint32_t target, bool slow) {
    return runDrive(drive, target, slow);
}

Result Machine::reference(std::int64_t drive) {
    if (drive == advanceDrive && (state == PlotState::Plotting || burning)) return Result::AxialBusy;
    const std::int64_t from = at(drive).position(time);
    const Result result = at(drive).reference(time);
    if (result == Result::Success) write(Event::Reference, time, {drive, from});
    return result;
}

void Machine::reset(std::int64_t drive) {
    at(drive).reset(time);
    write(Event::Reset, time, {drive, at(drive).position(time)});
}

void Machine::halt(std::int64_t drive, bool emergency) {
    at(drive).stop(time);
    write(Event::Halt, time, {drive, at(drive).position(time), emergency ? 1 : 0});
}

DriveStatus Machine::driveStatus(std::int64_t drive) const {
    DriveStatus status = (drive == focusDrive ? focus : advance).status(time);
    if (drive == advanceDrive && burning && parameters.spiral) {
        const double part = static_cast<double>(time - burningSince) / static_cast<double>(revolution);
        status.position = static_cast<std::uint32_t>(
            wholeSteps(position + static_cast<std::int64_t>(static_cast<double>(parameters.advance) * part)));
    }
    return status;
}

MachineStatus Machine::status() const {
    MachineStatus status{};
    status.temperature = 45.0;
    status.vccInternal = 1.0;
    status.vccAuxiliary = 1.8;
    status.encoderTicks = encoderTicks;
    status.tickPeriod = standing;
    if (revolution > 0) {
        status.encoderPosition = static_cast<std::uint32_t>(time % revolution * encoderTicks / revolution);
        status.tickPeriod =
            static_cast<std::uint32_t>(std::min<Time>(revolution / encoderTicks / 5, standing));
    }
    status.drumPixels = parameters.drumPixels;
    status.rotationsRequested = static_cast<std::uint32_t>(registered);
    status.rotationsLeft = usedEntries();
    status.plotState = state;
    status.uptime = static_cast<std::uint64_t>(time / 1'000'000'000);
    return status;
}
