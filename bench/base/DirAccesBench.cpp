// The copy of a file in memory against a bare loop of the same block size.

#include "base/DirAcces.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <fcntl.h>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

constexpr std::size_t blockSize = 65536, blocks = 4096; // 256 MiB

class Files {
public:
    Files() {
        const std::vector<char> block(blockSize, 'x');
        const int file = open(source.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
        for (std::size_t i = 0; i < blocks; ++i)
            if (write(file, block.data(), blockSize) < 0) std::abort();
        close(file);
    }
    ~Files() {
        unlink(source.c_str());
        unlink(target.c_str());
    }
    const std::string source = "/dev/shm/bench-" + std::to_string(getpid()), target = source + "-copy";
};

void BareLoop(benchmark::State& state) {
    const Files files;
    for (auto _ : state) {
        std::vector<char> block(blockSize);
        const int input = open(files.source.c_str(), O_RDONLY);
        const int output = open(files.target.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
        for (ssize_t count; (count = read(input, block.data(), blockSize)) > 0;)
            if (write(output, block.data(), static_cast<std::size_t>(count)) != count) std::abort();
        close(input);
        close(output);
    }
}

void CopyOfTheModule(benchmark::State& state) {
    const Files files;
    for (auto _ : state) DirAcces_Copy(files.source, files.target);
}

BENCHMARK(BareLoop)->Unit(benchmark::kMillisecond);
BENCHMARK(CopyOfTheModule)->Unit(benchmark::kMillisecond);

} // namespace
