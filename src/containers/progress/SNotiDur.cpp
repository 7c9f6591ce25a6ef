#include "containers/progress/SNotiDur.h"

#include "containers/progress/SProgres.h"

namespace {

constinit std::uint32_t count = 0; // 0: none is running
constinit bool printTime = true;

} // namespace

void SNotiDur_StartIteration(std::uint32_t steps) {
    if (count != 0 || steps == 0) return;
    count = steps;
    printTime = true;
    SProgres_StartIteration(steps, false);
}

void SNotiDur_NotifyIteration(std::uint32_t index) {
    if (count == 0) return;
    if (index < count - 1) {
        SProgres_NotifyIteration(index);
        return;
    }
    count = 0;
    SProgres_EndIteration(true, printTime);
}

bool SNotiDur_InIteration() {
    return count != 0;
}

void SNotiDur_PrintUsedTime(bool on) {
    printTime = on;
}

void SNotiDur_SetWhat(std::string_view text) {
    SProgres_SetWhat(text);
}
