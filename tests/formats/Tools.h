// The stand-ins of the outside tools.
#pragma once

#include <cstdlib>
#include <string>

inline void UseStandIns() {
    setenv("PATH", (std::string(STAND_INS ":") + std::getenv("PATH")).c_str(), 1);
}
