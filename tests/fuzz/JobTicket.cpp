// Job tickets: read, stored, and read again as the same.

#include "containers/settings/SImgInfo.h"

#include <cstdint>
#include <cstdio>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    std::FILE* const file = std::fopen("input.jtp", "wb");
    if (!file) return 0;
    std::fwrite(data, 1, size, file);
    std::fclose(file);

    const Owned<SImgInfo> info = SImgInfo_Retrieve("input.ps");
    SImgInfo_Store("output.tif", info);
    const Owned<SImgInfo> again = SImgInfo_Retrieve("output.tif");
    std::string key, value, found;
    for (bool first = true; SImgInfo_Browse(info, first, key, value); first = false) {
        if (!SImgInfo_Lookup(again, key, found) || found != value) __builtin_trap();
    }
    return 0;
}
