// A tile file: read in every way, then changed and read again.

#include "image/storage/STileFil.h"

#include "base/messages/Messages.h"
#include "image/SScan.h"

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <string>

namespace {

bool IsSmall(const STileFil* file) {
    STileFilParams params;
    STileFil_GetParams(file, params);
    return params.width <= 4000 && params.height <= 4000 && params.channels <= 8;
}

void ReadAll(STileFil& file, SScan* scan) {
    for (std::int32_t at = 0; at < 4000; at += 61) {
        STileFil_GetHScan(file, at / 2, at, 300, scan);
        STileFil_GetVScan(file, at, at / 3, 300, scan);
    }
    std::string name, data;
    for (bool more = STileFil_GetFirstTag(file, name, data); more;
         more = STileFil_GetNextTag(file, name, data)) {
    }
    STileFil_IsChannelEmpty(&file, 1);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ErrorLevel level;
    if (std::FILE* file = std::fopen("input.qtf", "wb")) {
        if (size > 0) std::fwrite(data, 1, size, file);
        std::fclose(file);
    }
    auto pixels = SScan_Create(4, 300, false), runs = SScan_Create(1, 300, true);
    for (const bool update : {false, true}) {
        for (const bool overview : {false, true}) {
            auto file =
                STileFil_Open("input.qtf", {.update = update, .indices = update, .overview = overview});
            if (!file || !IsSmall(file)) continue;
            ReadAll(*file, pixels);
            ReadAll(*file, runs);
            if (!update) continue;
            STileFil_PutTag(*file, "name", std::string("value"));
            STileFil_PutHScan(*file, 3, 5, 300, pixels);
            STileFil_PutVScan(*file, 3, 5, 300, runs);
            STileFil_AddChannels(file, 1);
            STileFil_PutHScan(*file, 0, 9, 300, pixels);
        }
    }
    std::remove("input.qtf");
    return 0;
}
