// What the code writes when debug output is on.
#pragma once

#include "base/messages/Debug.h"
#include "base/messages/DebugFile.h"
#include "support/Files.h"

#include <filesystem>

// Without the log's opening line. Once in a test: the log is removed, as it lies outside the test's place.
template <class Work> std::string DebugLogOf(Work work) {
    Debug_debug = true;
    work();
    Debug_debug = false;
    const std::string log = ReadFile(DebugFileName());
    std::filesystem::remove(DebugFileName());
    return log.substr(log.find('\n') + 1);
}
