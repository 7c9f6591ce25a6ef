#include "base/process/UArgs.h"

#include "std/base/libbase/Env.h"

#include <fcntl.h>

std::size_t UArgs_argc = 0;
char** UArgs_argv = nullptr;
char** UArgs_envp = nullptr;

namespace {

constinit bool done = false;
constinit int startArgc = 0;
constinit char** startArgv = nullptr;
constinit char** startEnvp = nullptr;

// The first data files would take the places of those that are closed, and get the program's messages.
void OpenStandardFiles() {
    for (int descriptor = 0; descriptor <= 2; ++descriptor)
        if (fcntl(descriptor, F_GETFD) < 0) open("/dev/null", O_RDWR);
}

} // namespace

void UArgs_Body() {
    if (done) return;
    done = true;
    UArgs_InitArgs();
}

void UArgs_Store(int argc, char** argv, char** envp) {
    OpenStandardFiles();
    startArgc = argc;
    startArgv = argv;
    startEnvp = envp;
    UArgs_InitArgs(); // bodies that run before this module's own already ask
    if (UArgs_argc > 0) EnvSetExecName(UArgs_argv[0]);
}

void UArgs_InitArgs() {
    UArgs_argc = startArgc > 0 ? static_cast<std::size_t>(startArgc) : 0;
    UArgs_argv = startArgv;
    UArgs_envp = startEnvp;
}

std::size_t UArgs_ArgC() {
    return UArgs_argc;
}

void UArgs_GetParam(std::size_t index, TextOut text) {
    const std::string_view argument = index < UArgs_argc ? UArgs_argv[index] : "";
    text.set(argument.substr(0, text.capacity() - 1)); // leaves room for a NUL
}
