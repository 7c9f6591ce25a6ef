// What the sources of ScanOps share.
#pragma once

#include "image/ScanOps.h"

#include <algorithm>

void ScanOps_Fail(ScanOpsError code);

inline std::size_t ScanOps_CommonChannels(const SScan& source, const SScan& target) {
    return static_cast<std::size_t>(std::max(0, std::min(source.channelCount, target.channelCount)));
}

// One buffer may stand in several channels; it is changed only once.
inline bool ScanOps_Repeated(const SScan& scan, std::size_t channel) {
    const std::uint8_t* bytes = scan.channels[channel];
    for (std::size_t c = 0; c < channel; ++c) {
        if (scan.channels[c] == bytes) return true;
    }
    return false;
}
