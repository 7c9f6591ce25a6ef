// Jobs from a connection and as files, which are then edited and saved.

#include "server/ruz/FLNTF.h"
#include "base/messages/Messages.h"

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <string>

namespace {

void ask(const FLNTFHandle* ruz) {
    FLNTFLut lut;
    std::string text;
    FLNTF_TracksToEngrave(ruz, -1);
    FLNTF_GetQGFFilename(ruz, 1, text);
    FLNTF_GetLayerAreaRange(ruz, 1);
    for (std::int32_t i = 1; i <= std::min(FLNTF_AreaCount(ruz), 100); ++i) {
        FLNTF_GetLutEntry(ruz, FLNTF_GetArea(ruz, i).lutEntry, lut);
        FLNTF_FindLastJobArea(ruz, i);
    }
    FLNTF_DumpHandle(
        ruz, false, [](std::string_view, void*) {}, nullptr);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ErrorLevel level;
    FLNTF_AnnouncedSize({data, size});
    Owned<FLNTFHandle> ruz = FLNTF_OpenFromBytes({data, size});
    if (!ruz) return 0;
    ask(ruz);

    if (std::FILE* file = std::fopen("input.ruz", "wb")) {
        std::fwrite(data, 1, size, file);
        std::fclose(file);
    }
    ruz = FLNTF_Open("input.qbj", size % 2 == 0 ? FLNTFAccess::Change : FLNTFAccess::Read);
    if (!ruz) return 0;
    FLNTFParams params;
    FLNTF_GetParams(ruz, params);
    FLNTF_SetParams(ruz, params);
    std::string message;
    if (FLNTF_Save(ruz, message)) ask(ruz);
    return 0;
}
