#include "base/process/UCommon.h"

#include <cmath>
#include <cstring>
#include <limits>
#include <unistd.h>

std::string_view UCommon_StrError(std::uint32_t number) {
    return std::strerror(static_cast<int>(number));
}

const char* UCommon_Environ(std::size_t index) {
    for (std::size_t i = 0; environ && environ[i]; ++i) {
        if (i == index) return environ[i];
    }
    return nullptr;
}

std::int64_t UCommon_RealToLongLong(std::int64_t& y, double value) {
    constexpr double limit = 0x1p63;
    if (std::isnan(value)) {
        y = 0;
    } else if (value >= limit) {
        y = std::numeric_limits<std::int64_t>::max();
    } else if (value < -limit) {
        y = std::numeric_limits<std::int64_t>::min();
    } else {
        y = static_cast<std::int64_t>(value);
    }
    return y;
}
