#include "board/Faults.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <string>
#include <utility>

namespace {

constexpr std::array<std::pair<std::string_view, Fault::Action>, 10> actions{{
    {"refuse", Fault::Action::Refuse},
    {"answer", Fault::Action::Answer},
    {"delay", Fault::Action::Delay},
    {"full", Fault::Action::Full},
    {"clock", Fault::Action::Clock},
    {"crash", Fault::Action::Crash},
    {"short", Fault::Action::Short},
    {"interrupt", Fault::Action::Interrupt},
    {"signal", Fault::Action::Signal},
    {"stuck", Fault::Action::Stuck},
}};

bool ReadNumber(std::string_view text, std::int64_t& number) {
    const bool negative = text.starts_with('-');
    text.remove_prefix(negative ? 1 : 0);
    const bool hexadecimal = text.starts_with("0x");
    text.remove_prefix(hexadecimal ? 2 : 0);
    const char* end = text.data() + text.size();
    const auto result = std::from_chars(text.data(), end, number, hexadecimal ? 16 : 10);
    if (negative) number = -number;
    return result.ec == std::errc{} && result.ptr == end;
}

bool ReadPlace(Fault::Action action, std::string_view text, std::uint32_t& place) {
    constexpr std::array<std::string_view, 3> transfers{"read", "write", "data"};
    constexpr std::array<std::string_view, 2> drives{"advance", "focus"};
    const auto find = [&](const auto& names) {
        for (std::uint32_t i = 0; i < names.size(); ++i)
            if (names[i] == text) {
                place = i;
                return true;
            }
        return false;
    };
    if (action == Fault::Action::Stuck) return find(drives);
    if (action >= Fault::Action::Short) return find(transfers);
    std::int64_t code = 0;
    if (text != "any" && (!ReadNumber(text, code) || code <= 0 || code > 0xFFFF)) return false;
    place = static_cast<std::uint32_t>(code);
    return true;
}

} // namespace

std::optional<Fault> Fault::parse(std::string_view text) {
    std::array<std::string_view, 4> parts;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const std::size_t end = i + 1 < parts.size() ? text.find(':') : text.size();
        if (end == std::string_view::npos) return std::nullopt;
        parts[i] = text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    Fault fault{};
    bool known = false;
    for (const auto& [name, action] : actions)
        if (name == parts[0]) {
            fault.action = action;
            known = true;
        }
    const bool repeats = parts[2].starts_with('*');
    std::int64_t count = 0;
    if (!known || !ReadPlace(fault.action, parts[1], fault.where) ||
        !ReadNumber(parts[2].substr(repeats ? 1 : 0), count) || count <= 0 || count > 0xFFFFFFFF ||
        !ReadNumber(parts[3], fault.value))
        return std::nullopt;
    fault.count = static_cast<std::uint32_t>(count);
    fault.every = repeats ? fault.count : 0;
    return fault;
}

std::optional<std::int64_t> Faults::due(Fault::Action action, std::uint32_t where) {
    std::optional<std::int64_t> value;
    for (std::size_t i = 0; i < faults_.size(); ++i) {
        Fault& fault = faults_[i];
        const bool anyCommand = action < Fault::Action::Short && fault.where == 0;
        if (fault.action != action || (fault.where != where && !anyCommand) || --fault.count > 0) continue;
        value = fault.value;
        if (fault.every > 0)
            fault.count = fault.every;
        else
            faults_.erase(faults_.begin() + static_cast<std::ptrdiff_t>(i--));
    }
    return value;
}
