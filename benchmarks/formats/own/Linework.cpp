#include "Bench.h"

#include "formats/own/SQLF.h"

#include <cstdio>
#include <fcntl.h>
#include <unistd.h>
#include <vector>

namespace {

const Row runs("QLF: runs from the top down", "read() of the same bytes", 2, [] {
    constexpr std::int32_t lines = 8000, count = 1000;
    auto file = SQLF_Create("runs.qlf", 50 * count, lines, 4);
    const std::vector<SQLFRun> line(count, {1, 50});
    for (std::int32_t y = 0; y < lines; ++y) SQLF_PutRuns(*file, line);
    SQLF_Close(file);
    std::vector<char> buffer(64 * 1024);
    Compare(
        [&] {
            SQLFInfo info;
            file = SQLF_Open("runs.qlf", info);
            for (std::int32_t y = lines - 1; y >= 0; --y)
                Require(SQLF_GetRuns(*file, y).size() == count, "a line is missing");
        },
        [&] {
            const int descriptor = open("runs.qlf", O_RDONLY);
            while (read(descriptor, buffer.data(), buffer.size()) > 0) {
            }
            close(descriptor);
        });
    std::remove("runs.qlf");
});

} // namespace
