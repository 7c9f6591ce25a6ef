#include "base/process/SCipcSig.h"

#include "base/process/Processe.h"

#include <csignal>

namespace {

constinit bool done = false;
constinit volatile std::sig_atomic_t nesting = 0;
constinit volatile std::sig_atomic_t noted = 0;

} // namespace

void SCipcSig_Body() {
    if (done) return;
    done = true;
    Processe_Body();
}

void SCipcSig_EnterCriticalRegion() {
    if (nesting == 0) noted = 0;
    nesting = nesting + 1;
}

void SCipcSig_LeaveCriticalRegion() {
    if (nesting > 0) nesting = nesting - 1;
    if (nesting > 0 || noted == 0) return;
    const auto signal = static_cast<QLsignal>(noted);
    noted = 0;
    Processe_Kill(Processe_GetPID(), signal);
}

void SCipcSig_SignalReceived(QLsignal signal) {
    noted = static_cast<int>(signal);
}

bool SCipcSig_AreWeInACriticalRegion() {
    return nesting > 0;
}
