#include "Processors.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <sched.h>

namespace {

using Clock = std::chrono::steady_clock;

// How long sums take that keep the whole processor busy.
Clock::duration Slowness() {
    auto least = Clock::duration::max();
    for (int attempt = 0; attempt < 3; ++attempt) {
        std::array<unsigned, 6> sums = {};
        const auto start = Clock::now();
        for (unsigned i = 0; i < 20'000; ++i) {
            for (unsigned& sum : sums) {
                sum += i;
                asm volatile("" : "+r"(sum));
            }
        }
        least = std::min(least, Clock::now() - start);
    }
    return least;
}

} // namespace

void RunOn(int processor) {
    cpu_set_t set;
    CPU_ZERO(&set);
    CPU_SET(static_cast<std::size_t>(processor), &set);
    sched_setaffinity(0, sizeof set, &set);
}

void MoveToAQuietProcessor() {
    cpu_set_t allowed;
    sched_getaffinity(0, sizeof allowed, &allowed);
    auto least = Clock::duration::max();
    int quietest = 0;
    for (int processor = 0; processor < CPU_SETSIZE; ++processor) {
        if (!CPU_ISSET(static_cast<std::size_t>(processor), &allowed) || processor == processorOfPeers)
            continue;
        RunOn(processor);
        if (const auto slowness = Slowness(); slowness < least) {
            least = slowness;
            quietest = processor;
        }
    }
    RunOn(quietest);
}
