#include "base/process/Argument.h"

#include "base/files/DirAcces.h"
#include "base/process/UArgs.h"

std::size_t Argument_argIndex = 0;

namespace {

constinit bool done = false;

} // namespace

void Argument_Body() {
    if (done) return;
    done = true;
    UArgs_Body();
    DirAcces_Body();
    Argument_Rewind();
}

std::size_t Argument_Number() {
    return Argument_argIndex + 1 < UArgs_argc ? UArgs_argc - Argument_argIndex - 1 : 0;
}

const char* Argument_Get() {
    return Argument_Number() > 0 ? Argument_Seek(++Argument_argIndex) : nullptr;
}

const char* Argument_Shift() {
    return Argument_Get();
}

bool Argument_GetArg(TextOut argument) {
    const char* next = Argument_Get();
    if (next) argument.set(next);
    return next != nullptr;
}

void Argument_Unget() {
    if (Argument_argIndex > 0) --Argument_argIndex;
}

void Argument_Rewind() {
    Argument_argIndex = 0;
}

const char* Argument_Seek(std::size_t index) {
    return UArgs_argv && index < UArgs_argc ? UArgs_argv[index] : nullptr;
}

std::string Argument_GetBinaryName() {
    const char* program = Argument_Seek(0);
    if (!program) return "???";
    std::string directory, name;
    DirAcces_ExcludePath(program, directory, name);
    return name;
}
