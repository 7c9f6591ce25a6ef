// Signal actions by the system's own numbers. Interrupted calls return; they are not restarted.
#pragma once

using HostSignalHandler = void (*)(int);

HostSignalHandler ql_signal(int signal, HostSignalHandler handler); // the old one
int ql_signalHandlerInstalled(int signal); // 1 also when it is ignored, 0 for the default, -1 on failure
