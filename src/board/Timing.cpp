#include "board/Timing.h"

#include <chrono>

std::uint64_t getNowInMicroSec() {
    using namespace std::chrono;
    return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
}

void RateCalc::add(unsigned long bytes) {
    const std::uint64_t now = getNowInMicroSec() / 1000;
    samples_.push_back({now, bytes});
    while (samples_.front().time + window_ < now) samples_.pop_front();
}

double RateCalc::ratePerMSec() const {
    if (samples_.size() < 2 || samples_.back().time <= samples_.front().time) return 0;
    double bytes = 0;
    for (const Sample& sample : samples_) bytes += static_cast<double>(sample.bytes);
    return bytes / static_cast<double>(samples_.back().time - samples_.front().time);
}
