// A clock that nobody sets, and what the board driver measures with it.
#pragma once

#include <cstdint>
#include <deque>

std::uint64_t getNowInMicroSec();

class timer {
public:
    timer() : start_(getNowInMicroSec()) {}

    std::uint64_t duration_us() const { return getNowInMicroSec() - start_; }
    std::uint64_t duration_ms() const { return duration_us() / 1000; }

private:
    std::uint64_t start_;
};

// The rate of a transfer over the last so many milliseconds.
class RateCalc {
public:
    explicit RateCalc(std::uint64_t windowMs) : window_(windowMs) {}

    void add(unsigned long bytes);
    double ratePerMSec() const; // 0 until two samples lie at least a millisecond apart
    double ratePerSec() const { return 1000 * ratePerMSec(); }

private:
    struct Sample {
        std::uint64_t time, bytes;
    };
    std::uint64_t window_;
    std::deque<Sample> samples_; // oldest first
};
