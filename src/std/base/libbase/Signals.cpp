#include "std/base/libbase/Signals.h"

#include <csignal>

HostSignalHandler ql_signal(int signal, HostSignalHandler handler) {
    struct sigaction action = {}, old = {};
    action.sa_handler = handler;
    sigemptyset(&action.sa_mask);
    return sigaction(signal, &action, &old) == 0 ? old.sa_handler : SIG_ERR;
}

int ql_signalHandlerInstalled(int signal) {
    struct sigaction action = {};
    if (sigaction(signal, nullptr, &action) != 0) return -1;
    return action.sa_handler != SIG_DFL ? 1 : 0;
}
