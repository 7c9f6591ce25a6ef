// Lines of linework as arrays of runs.
#pragma once

#include "formats/own/SQLF.h"

#include <vector>

// As many runs as the length takes; none for 0.
inline void IndexRuns_Append(std::vector<SQLFRun>& runs, std::uint8_t index, std::size_t length) {
    for (; length > 255; length -= 255) runs.push_back({index, 255});
    if (length > 0) runs.push_back({index, static_cast<std::uint8_t>(length)});
}
