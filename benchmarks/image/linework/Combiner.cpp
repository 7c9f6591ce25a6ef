#include "Bench.h"

#include "image/SScan.h"
#include "image/linework/SCombine.h"

#include <cstring>
#include <vector>

namespace {

const Row combine("linework: uniform, combined at factor 8", "memcmp of the linework", 3, [] {
    constexpr std::size_t factor = 8, width = 8000, length = factor * width;
    SScan* work = nullptr;
    const auto combiner =
        SCombine_Create({length, 8000, 120, width, 1000, 4, 2, 4}, {{{}, {1, 2, 3, 4}}}, work);
    const auto line = SScan_Create(4, width, false);
    std::memset(work->channels[0], 1, length);
    const std::vector<std::uint8_t> lines(factor * length, 1);
    Compare(
        [&] {
            while (!SCombine_DataReady(*combiner)) SCombine_PutScan(combiner, *work);
            SCombine_GetScan(combiner, *line);
        },
        [&] {
            for (std::size_t i = 0; i < factor; ++i)
                Keep(std::memcmp(work->channels[0], &lines[i * length], length));
        });
    Require(line->channels[3][width - 1] == 4, "the linework wasn't painted");
});

} // namespace
