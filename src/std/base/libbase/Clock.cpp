#include "std/base/libbase/Clock.h"

#include <algorithm>
#include <climits>
#include <ctime>
#include <poll.h>

void libbase::ftime(ClockTime& now) {
    timespec clock{};
    clock_gettime(CLOCK_REALTIME, &clock);
    tzset();
    now.seconds = clock.tv_sec;
    now.milliseconds = static_cast<std::uint16_t>(clock.tv_nsec / 1'000'000);
    now.minutesWest = static_cast<std::int16_t>(timezone / 60);
    now.daylightSaving = static_cast<std::int16_t>(daylight);
}

int libbase::nap(std::uint32_t milliseconds) {
    poll(nullptr, 0, static_cast<int>(std::min<std::uint32_t>(milliseconds, INT_MAX)));
    return 0;
}
