// QIF files: their tags, and pixels here and there.

#include "image/storage/SQIF.h"

#include "base/messages/Messages.h"
#include "image/SScan.h"

#include <cstdint>
#include <cstdio>
#include <string>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ErrorLevel level;
    std::FILE* const file = std::fopen("input.qif", "wb");
    if (!file) return 0;
    if (size > 0) std::fwrite(data, 1, size, file);
    std::fclose(file);

    for (const SQIFAccess access : {SQIFAccess::Read, SQIFAccess::Update}) {
        std::int32_t width = 0, height = 0, channels = 0;
        auto image = SQIF_Open("input.qif", width, height, channels, access);
        if (!image) continue;
        std::string name, value;
        while (SQIF_NextTag(*image, name, value)) {
        }
        auto scan = SScan_Create(4, 500, false);
        const std::int32_t across = std::min(width, 500), up = std::min(height, 500);
        for (const std::int32_t y : {0, height / 2, height - 1}) {
            SQIF_GetScans(*image, width - across, y, across, SScan_maxChannelSet, scan);
            if (access == SQIFAccess::Update) SQIF_PutScans(*image, 0, y, across, {0}, scan);
        }
        SQIF_GetColumn(*image, width - 1, height - up, up, {0, 1}, scan);
        SQIF_GetPixel(*image, width / 2, 0, channels - 1);
        if (access == SQIFAccess::Update)
            SQIF_TagInsertOrReplace(*image, "GRDFILENAME", std::string("a.grd"));
    }
    return 0;
}
