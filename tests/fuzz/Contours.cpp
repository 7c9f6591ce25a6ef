// Contour files. An input is a file without its colours, which would take a megabyte: the header, then the
// directory and the lines. Its lines are read, and parts of them written back.

#include "base/messages/Messages.h"
#include "image/linework/SCNT.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <string>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    constexpr std::size_t headerSize = 1024;
    constexpr std::int32_t longestSpan = 1000, mostLines = 20;
    if (size < headerSize) return 0;
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    const std::string name = std::string(std::getenv("HOME")) + "/fuzzed.cnt";
    (std::ofstream(name, std::ios::binary) << input.substr(0, headerSize))
            .seekp(headerSize + sizeof(ShrScanLUT))
        << input.substr(headerSize);

    const ErrorLevel level;
    const auto file = SCNT_Open(name);
    const std::int32_t count = std::min(SCNT_HoriRes(file), longestSpan);
    const auto scan = ShrScan_Create(longestSpan, size % 2 == 0);
    scan->lutCount = ShrScan_mostColours;
    for (std::int32_t y = 0; y < std::min(SCNT_VertRes(file), mostLines); ++y) {
        SCNT_GetScan(file, y - 1, y, count, *scan);
        if (!ShrScan_BigSanityCheck(scan)) std::abort();
        SCNT_PutScan(file, y % 2, y / 2, count, *scan);
    }
    return 0;
}
