// Faults that the emulated board shows on request.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

struct Fault {
    enum class Action { Refuse, Answer, Delay, Full, Clock, Crash, Short, Interrupt, Signal, Stuck };
    enum class Transfer { Read, Write, Data };

    Action action;
    std::uint32_t where; // a command's code (any when 0), a Transfer, or a drive
    std::uint32_t count; // until it happens
    std::uint32_t every; // 0: once
    std::int64_t value;

    static std::optional<Fault> parse(std::string_view text);
};

class Faults {
public:
    void add(const Fault& fault) { faults_.push_back(fault); }
    bool empty() const { return faults_.empty(); }
    // Counts one occasion for all faults of this action, and returns the value of the one that is due.
    std::optional<std::int64_t> due(Fault::Action action, std::uint32_t where);

private:
    std::vector<Fault> faults_;
};
