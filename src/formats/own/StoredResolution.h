// Lines per cm as QLF and QHF files store them: in hundred thousandths.
#pragma once

#include <algorithm>
#include <cstdint>

inline std::uint32_t StoredResolution_Store(double linesCM) {
    return linesCM > 0 ? static_cast<std::uint32_t>(std::min(linesCM * 100000 + 0.5, 4294967295.0)) : 0;
}

inline double StoredResolution_Load(std::uint32_t stored) {
    return stored / 100000.0;
}
