// The board as the server sees it when it is started with "-s": messages in, answers out.
#pragma once

#include "machine/Machine.h"
#include "simulator/Message.h"

#include <string>

class Simulator {
public:
    explicit Simulator(const MachineSettings& settings) : clock_(settings.speed), machine_(settings) {}

    // Lets the machine do what has become due.
    void work() { machine_.advanceTo(clock_.now()); }
    // Carries out a message. Returns the framed answer, empty for a command: the server takes anything
    // that arrives for the answer to its last query. Throws MessageError when it makes no sense.
    std::string serve(const Message& message);

private:
    bool answer(const Message& query, Reply& reply);
    Result execute(const Message& command);
    Result prepare(const Message& command);
    Result fill(const Message& command);
    Result setLevel(const Message& command);

    const MachineClock clock_;
    Machine machine_;
    bool startWanted_ = false; // before there was anything to engrave
    std::array<std::uint16_t, 8> levels_{};
};
