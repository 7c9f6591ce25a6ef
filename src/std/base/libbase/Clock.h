// The clock and the sleep beneath Utility. In a namespace, because the C library still exports an ftime.
#pragma once

#include <cstdint>

namespace libbase {

struct ClockTime {
    std::int64_t seconds = 0; // since 1970
    std::uint16_t milliseconds = 0;
    std::int16_t minutesWest = 0;
    std::int16_t daylightSaving = 0;
};
void ftime(ClockTime& now);
int nap(std::uint32_t milliseconds); // a handled signal ends it early

} // namespace libbase
