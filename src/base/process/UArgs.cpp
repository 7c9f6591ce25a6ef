#include "base/process/UArgs.h"

#include "std/base/libbase/Env.h"

std::size_t UArgs_argc = 0;
char** UArgs_argv = nullptr;
char** UArgs_envp = nullptr;

namespace {

constinit bool done = false;
constinit int startArgc = 0;
constinit char** startArgv = nullptr;
constinit char** startEnvp = nullptr;

} // namespace

void UArgs_Body() {
    if (done) return;
    done = true;
    UArgs_InitArgs();
}

void UArgs_Store(int argc, char** argv, char** envp) {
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
