// Engraving data from a connection, with a copy, and as a file.

#include "server/qgf/SQGF.h"
#include "base/messages/Messages.h"
#include "image/SScan.h"
#include "support/Input.h"

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <string>

namespace {

void ReadAll(Owned<SQGF>& qgf) {
    if (!qgf || SQGF_HoriRes(qgf) > 5'000) return;
    const auto width = static_cast<std::size_t>(SQGF_VertRes(qgf));
    const std::int32_t lines = std::min(SQGF_HoriRes(qgf), 300);
    if (width <= 2'000) {
        auto scan = SScan_Create(1, width, false);
        std::int32_t count = 0;
        for (std::int32_t line = 0; line < lines; ++line) {
            if (SQGF_SkipPending(qgf, line % 2 == 0, count) && !SQGF_SkipScans(qgf, std::abs(count) / 2 + 1))
                break;
            if (!SQGF_ReadScan(qgf, scan)) break;
            SQGF_GetVertScan(qgf, line, line * 7, 30, scan);
        }
    }
    if (std::FILE* report = std::fopen("/dev/null", "w")) {
        SQGF_SanityCheck(qgf, {report});
        std::fclose(report);
    }
    std::string name, value;
    SQGF_GetFirstTag(qgf, name, value);
    SQGF_SkipScans(qgf, lines);
    SQGF_Close(qgf);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ErrorLevel level;
    Input input{data, size};
    auto stream = input.Open();
    auto qgf = SQGF_OpenFromStream(stream, "copy.qgf");
    ReadAll(qgf);

    if (std::FILE* file = std::fopen("input.qgf", "wb")) {
        if (size > 0) std::fwrite(data, 1, size, file);
        std::fclose(file);
    }
    for (const char* name : {"input.qgf", "copy.qgf"}) {
        for (const auto order : {SQGFOrder::FirstToLast, SQGFOrder::LastToFirst}) {
            qgf = SQGF_Open(name, SQGFAccess::Read, order);
            ReadAll(qgf);
        }
        std::remove(name);
    }
    return 0;
}
