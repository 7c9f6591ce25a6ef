#include "Bench.h"

#include "base/files/DirAcces.h"
#include "base/messages/SLog.h"

#include <fcntl.h>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

constexpr std::size_t blockSize = 65536, blocks = 512; // 32 MiB

void Write(int file, const char* bytes, std::size_t count) {
    Require(write(file, bytes, count) == static_cast<ssize_t>(count), "cannot write");
}

const Row copy("file: 32 MiB copied in memory", "read and write of 64 KiB", 1.1, [] {
    const std::string source = "/dev/shm/bench-" + std::to_string(getpid()), target = source + "-copy";
    std::vector<char> block(blockSize, 'x');
    const int file = open(source.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
    for (std::size_t i = 0; i < blocks; ++i) Write(file, block.data(), blockSize);
    close(file);
    Compare([&] { DirAcces_Copy(source, target); },
            [&] {
                const int input = open(source.c_str(), O_RDONLY);
                const int output = open(target.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
                for (ssize_t count; (count = read(input, block.data(), blockSize)) > 0;)
                    Write(output, block.data(), static_cast<std::size_t>(count));
                close(input);
                close(output);
            });
    unlink(source.c_str());
    unlink(target.c_str());
});

const Row log("file: a line added to a log", "open, seek, write, close", 2, [] {
    const std::string line = "26.12.26 08:00 Something happened that somebody may want to read about.";
    const Owned<SLog> log = SLog_UseFullpath("bench.log");
    SLog_SetLockMode(log, SLogLock::None);
    Compare([&] { SLog_WriteDT(log, line.substr(15)); },
            [&] {
                const int file = open("bare.log", O_WRONLY | O_CREAT, 0600);
                lseek(file, 0, SEEK_END);
                Write(file, line.data(), line.size());
                close(file);
            });
});

} // namespace
