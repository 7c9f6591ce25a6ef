#include "simulator/Simulator.h"

#include <cmath>
#include <cstdio>
#include <cstring>
#include <functional>
#include <map>

namespace {

void ReplyDriveStatus(const DriveStatus& status, Reply& reply) {
    reply.number("currentPos", 'c', status.position)
        .number("currentSpeed", 'c', status.speed)
        .number("currentCmdTime", 'c', status.commandTime)
        .number("prevCmd", 'c', status.previousCommand)
        .number("prevCmdTime", 'c', status.previousCommandTime);
}

// The server's times are in microseconds here, the machine's in units of 10 ns.
StepperConfig ReadStepperConfig(const Message& message) {
    message.card("max_steps_to_INI0");
    return {message.card("active_time") * 100,
            message.card("max_inactive_time") * 100,
            message.card("min_inactive_time") * 100,
            message.card("inactive_time_delta") * 100,
            message.card("max_steps"),
            message.card("max_steps_from_INI0")};
}

std::uint32_t Level(double part) {
    return static_cast<std::uint32_t>(4095 * part + 0.5);
}

// Only a check: the picture can be made from the record.
void CheckImageParameters(const Message& message) {
    for (const char* name : {"pixelX", "pixelY", "beamCount", "interleave"}) message.card(name);
    for (const char* name : {"linesCMx", "linesCMy", "advancePerRotation"}) message.real(name);
    for (const char* name : {"separateFiles", "reverseBeamOrder", "twinHeadMode"}) message.flag(name);
    message.array("beamMapping", 'i', 8);
}

} // namespace

std::string Simulator::serve(const Message& message) {
    work();
    Reply reply(message.name());
    if (answer(message, reply)) return reply.frame();
    const Result result = execute(message);
    if (result != Result::Success)
        std::fprintf(stderr, "board_simulator: %s is refused with 0x%04X\n", message.name().c_str(),
                     static_cast<unsigned>(result));
    return {};
}

bool Simulator::answer(const Message& query, Reply& reply) {
    const std::string& name = query.name();
    if (name == "firmwareVersion") {
        reply.number("result", 'c', machineFirmware);
    } else if (name == "serialNumber") {
        reply.number("result", 'c', machineSerialNumber);
    } else if (name == "getBufferSize") {
        reply.number("result", 'c', machine_.pixelBytes());
    } else if (name == "getTotalBuffers") {
        reply.number("result", 'c', machine_.entries());
    } else if (name == "getFreeBuffers") {
        reply.number("result", 'c', machine_.entries() - machine_.usedEntries());
    } else if (name == "getPlottedBuffers") {
        reply.number("result", 'c', machine_.plottedEntries());
    } else if (name == "allBuffersPlotted") {
        reply.flag("result", machine_.plotState() == PlotState::Finished);
    } else if (name == "getStatus") {
        const MachineStatus status = machine_.status();
        reply.real("fpgaTemperature", status.temperature)
            .real("vccInt", status.vccInternal)
            .real("vccAux", status.vccAuxiliary)
            .number("encoderTicks", 'c', status.encoderTicks)
            .number("encoderTicksMeasured", 'c', status.encoderTicks)
            .number("encoderPosition", 'c', status.encoderPosition)
            .number("maxTickPeriod", 'c', status.tickPeriod)
            .number("minTickPeriod", 'c', status.tickPeriod)
            .number("encoderJitter", 'c', status.encoderJitter)
            .number("encoderErrors", 'c', 0)
            .number("numDrumPixelsRequested", 'c', status.drumPixels)
            .number("numDrumPixelsMeasured", 'c', status.drumPixels)
            .number("numPixelClockErrors", 'c', 0)
            .number("numPlotRotationsRequested", 'c', status.rotationsRequested)
            .number("numPlotRotationsLeft", 'c', status.rotationsLeft)
            .number("plotStatus", 'c', static_cast<std::uint64_t>(status.plotState))
            .number("fpgaUptime", 'C', status.uptime)
            .number("osUptime", 'C', status.uptime)
            .number("rearPanelInputs", 'c', 0);
    } else if (name == "getPlotState") {
        query.flag("blockingCall");
        const PlotState state = machine_.plotState();
        const int stopState = state != PlotState::Paused ? 4 : machine_.standsStill() ? 1 : 0;
        reply.number("state", 'e', static_cast<std::uint64_t>(state))
            .number("stopState", 'e', static_cast<std::uint64_t>(stopState));
    } else if (name == "getAxialStatus") {
        query.flag("blockingCall");
        const DriveStatus status = machine_.driveStatus(advanceDrive);
        reply.number("axialState", 'e', status.state)
            .flag("referenceComplete", status.referenced)
            .flag("signalVINI0", status.zeroSwitch)
            .flag("signalVINIK", status.endSwitch)
            .flag("signalVDIR", status.fromZero);
        ReplyDriveStatus(status, reply);
    } else if (name == "getFocusStatus") {
        query.flag("blockingCall");
        const DriveStatus status = machine_.driveStatus(focusDrive);
        reply.number("focusState", 'e', status.state)
            .flag("referenceComplete", status.referenced)
            .flag("signalFINI0", status.zeroSwitch)
            .flag("signalFINIK", false)
            .flag("signalFINIMAX", status.endSwitch)
            .flag("signalFDIR", status.fromZero);
        ReplyDriveStatus(status, reply);
    } else {
        return false;
    }
    return true;
}

Result Simulator::execute(const Message& command) {
    using Command = std::function<Result(Simulator&, const Message&)>;
    const auto done = [](auto&& action) {
        return [action](Simulator& self, const Message& message) {
            action(self.machine_, message);
            return Result::Success;
        };
    };
    static const std::map<std::string, Command> commands{
        {"prepareEngraving", &Simulator::prepare},
        {"prepareImageStoring", done([](Machine&, const Message& m) { CheckImageParameters(m); })},
        {"fillNextBuffer", &Simulator::fill},
        {"skipToEngravingPosition",
         [](Simulator& self, const Message& m) {
             return self.machine_.skipTo(static_cast<std::uint32_t>(m.integer("position")));
         }},
        {"startEngraving",
         [](Simulator& self, const Message&) {
             const Result result = self.machine_.start();
             self.startWanted_ = result == Result::InsufficientData;
             return self.startWanted_ ? Result::Success : result;
         }},
        {"stopEngraving", done([](Machine& machine, const Message&) { machine.stop(); })},
        {"pauseEngraving", [](Simulator& self, const Message&) { return self.machine_.pause(); }},
        {"resumeEngraving", [](Simulator& self, const Message&) { return self.machine_.resume(); }},
        {"signalEndOfDownloads",
         [](Simulator& self, const Message&) { return self.machine_.closeDownloads(); }},
        {"setNumEncoderTicks",
         [](Simulator& self, const Message& m) {
             return self.machine_.setEncoderTicks(m.card("encoderTicks"));
         }},
        {"enableDirectAccess",
         [](Simulator& self, const Message& m) {
             self.levels_ = {};
             return m.flag("enable") ? self.machine_.enterDirectAccess() : self.machine_.leaveDirectAccess();
         }},
        {"setBeamToLevel", &Simulator::setLevel},
    };
    if (const auto found = commands.find(command.name()); found != commands.end())
        return found->second(*this, command);

    // The rest is the same for both drives.
    struct DriveCommand {
        const char* advanceName;
        const char* focusName;
        Result (*action)(Machine&, std::int64_t drive, const Message&);
    };
    static constexpr DriveCommand driveCommands[] = {
        {"axialMove", "focusMove",
         [](Machine& machine, std::int64_t drive, const Message& m) {
             return machine.move(drive, m.integer("steps"), m.flag("slow"));
         }},
        {"axialMoveAbsolute", "focusMoveAbsolute",
         [](Machine& machine, std::int64_t drive, const Message& m) {
             return machine.moveTo(drive, m.card("position"), m.flag("slow"));
         }},
        {"axialReset", "focusReset",
         [](Machine& machine, std::int64_t drive, const Message&) {
             machine.reset(drive);
             return Result::Success;
         }},
        {"axialReference", "focusReference",
         [](Machine& machine, std::int64_t drive, const Message&) { return machine.reference(drive); }},
        {"axialStop", "focusStop",
         [](Machine& machine, std::int64_t drive, const Message& m) {
             machine.halt(drive, m.flag("emergency"));
             return Result::Success;
         }},
        {"setAxialConfig", "setFocusConfig",
         [](Machine& machine, std::int64_t drive, const Message& m) {
             machine.configureDrive(drive, ReadStepperConfig(m));
             return Result::Success;
         }},
        {"setAxialSignalPolarities", "setFocusSignalPolarities",
         [](Machine&, std::int64_t, const Message& m) {
             m.card("polarities");
             return Result::Success;
         }},
    };
    for (const DriveCommand& entry : driveCommands) {
        if (command.name() == entry.advanceName) return entry.action(machine_, advanceDrive, command);
        if (command.name() == entry.focusName) return entry.action(machine_, focusDrive, command);
    }
    throw MessageError("there is no such request");
}

Result Simulator::prepare(const Message& command) {
    PlotParameters parameters;
    parameters.drumPixels = command.card("numDrumPixels");
    parameters.bilevel = command.flag("isBilevel");
    parameters.spiral = command.flag("spiral");
    // The board takes the magnitude, cut to 1/2^32 steps, and the sign.
    const double advance = command.real("advanceTicksPerRotation");
    if (!(std::fabs(advance) < 2147483648.0)) return Result::IllegalArgument;
    parameters.advance = static_cast<std::int64_t>(advance * 4294967296.0);
    parameters.settleTime = command.card("headSettleTime");
    const auto& pixels = command.array("fullPixelBeamDelays", 'e', 8);
    const auto& parts = command.array("subPixelBeamDelays", 'W', 8);
    const auto& none = command.array("neighborIntensityOff", 'R', 8);
    const auto& one = command.array("neighborIntensitySingle", 'R', 8);
    const auto& both = command.array("neighborIntensityBoth", 'R', 8);

    startWanted_ = false;
    const Result result = machine_.prepare(parameters);
    if (result != Result::Success) return result;
    for (std::uint32_t i = 0; i < 8; ++i)
        machine_.setBeamDelay(i, pixels[i].number & 0x3F, static_cast<std::uint32_t>(parts[i].number));
    for (std::uint32_t i = 0; i < 8 && parameters.bilevel; ++i)
        machine_.setBilevelIntensities(i, Level(none[i].real), Level(one[i].real), Level(both[i].real));
    return Result::Success;
}

Result Simulator::fill(const Message& command) {
    const bool blockDone = command.flag("blockDone");
    const std::string_view data = command.get("buffer", 'b').bytes;
    if (data.size() != machine_.pixelBytes())
        throw MessageError("the buffer has " + std::to_string(data.size()) + " bytes instead of " +
                           std::to_string(machine_.pixelBytes()));
    // A full ring must not be written to: its next entry is the one that is being burnt.
    if (machine_.entries() > 0 && machine_.usedEntries() < machine_.entries())
        std::memcpy(machine_.memory().data() + machine_.entryOffset(0), data.data(), data.size());
    const Result result = machine_.registerEntry(blockDone);
    if (result == Result::Success && startWanted_) {
        startWanted_ = false;
        return machine_.start();
    }
    return result;
}

Result Simulator::setLevel(const Message& command) {
    const std::int32_t beam = command.integer("id");
    const double level = command.real("value");
    if (beam < 0 || beam > 7 || !(level >= 0 && level <= 1)) return Result::IllegalArgument;
    levels_[static_cast<std::size_t>(beam)] = static_cast<std::uint16_t>(Level(level));
    return machine_.setLevels(levels_, false);
}
