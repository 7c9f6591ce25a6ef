// The board driver's own log: nothing is written, nor any text put together, before logging_prepare().
//
// Logging never fails: a file that cannot be written must not stop a machine that engraves.
#pragma once

#include <boost/format.hpp>

#include <functional>
#include <string>

#include <Poco/Channel.h>

// Receives each line of the log with its priority.
using TarvLogCallback = std::function<void(int priority, const std::string& line)>;

class UserChannel : public Poco::Channel {
public:
    explicit UserChannel(TarvLogCallback callback) : callback_(std::move(callback)) {}
    void log(const Poco::Message& message) override;

private:
    TarvLogCallback callback_;
};

// Rotates the file at so many megabytes and keeps so many compressed archives of it.
void logging_prepare(const std::string& path, int rotationMB, int purgeCount, TarvLogCallback callback);
bool logging_isPrepared();

// Without values the text stands as it is.
template <class... Values> std::string Formatted(const char* format, const Values&... values) {
    if constexpr (sizeof...(values) == 0)
        return format;
    else
        return (boost::format(format) % ... % values).str();
}

constexpr const char* TrueOrFalse(bool value) {
    return value ? "true" : "false";
}

namespace driver_log {
enum Priority { error = 3, warning = 4, information = 6, debug = 7 };

void Write(Priority priority, const char* source, const std::string& text) noexcept;

template <class... Values>
void Log(Priority priority, const char* source, const char* text, const Values&... values) noexcept {
    if (!logging_isPrepared()) return;
    try {
        Write(priority, source, Formatted(text, values...));
    } catch (const std::exception&) {
    }
}
} // namespace driver_log

template <class... Values> void logging_dbg(const char* source, const char* text, const Values&... values) {
    driver_log::Log(driver_log::debug, source, text, values...);
}
template <class... Values> void logging_inf(const char* source, const char* text, const Values&... values) {
    driver_log::Log(driver_log::information, source, text, values...);
}
template <class... Values> void logging_wrn(const char* source, const char* text, const Values&... values) {
    driver_log::Log(driver_log::warning, source, text, values...);
}
template <class... Values> void logging_err(const char* source, const char* text, const Values&... values) {
    driver_log::Log(driver_log::error, source, text, values...);
}
