// Renaming schemes, which then rename their example and are saved and read again.

#include "containers/text/SRename.h"

#include <cstdint>
#include <cstdlib>
#include <fstream>
#include <string_view>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    // A macro outlives its file, and would make another text of every one that has its name in it.
    if (std::string_view(reinterpret_cast<const char*>(data), size).find("MACRO") != npos) return 0;
    std::ofstream("scheme.qrs", std::ios::binary)
        .write(reinterpret_cast<const char*>(data), static_cast<std::streamsize>(size));
    const Owned<RenameScheme> scheme = SRename_Load("scheme");
    if (!scheme) return 0;
    std::string example, result, copied;
    SRename_GetExampleAssignment(scheme, example, result);
    if (!SRename_Save("copy", scheme)) return 0;
    const Owned<RenameScheme> copy = SRename_Load("copy");
    if (!copy) std::abort();
    SRename_GetExampleAssignment(copy, example, copied);
    if (result != copied) std::abort();
    return 0;
}
