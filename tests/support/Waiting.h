// How long a thread has waited for something, whatever else the computer has to do.
#pragma once

#include <chrono>
#include <cstdint>
#include <fstream>

// Counts neither the thread's own work nor the time in which it stood in line for a processor.
class WaitingTime {
public:
    std::chrono::nanoseconds elapsed() const { return Now() - start_; }

private:
    static std::chrono::nanoseconds Now() {
        std::int64_t working = 0, inLine = 0;
        std::ifstream("/proc/thread-self/schedstat") >> working >> inLine;
        return std::chrono::steady_clock::now().time_since_epoch() -
               std::chrono::nanoseconds(working + inLine);
    }

    std::chrono::nanoseconds start_ = Now();
};
