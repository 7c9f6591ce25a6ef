#include "Bench.h"

#include "image/ScanOps.h"
#include "image/storage/SCompress.h"

#include <cstring>
#include <random>
#include <vector>
#include <zlib.h>

namespace {

constexpr std::size_t length = 64 * 1024;

template <class Work> void AgainstACopy(Work work) {
    const Owned<SScan> source = SScan_Create(1, length, false), target = SScan_Create(1, length, false);
    std::memset(source->channels[0], 100, length);
    Compare([&] { work(source.get(), target.get()); },
            [&] { std::memcpy(target->channels[0], source->channels[0], length); });
}

const Row mirror("line: 64 KB mirrored", "memcpy", 1.5, [] { AgainstACopy(ScanOps_Mirror); });
const Row invert("line: 64 KB inverted", "memcpy", 1.5,
                 [] { AgainstACopy([](SScan* source, SScan*) { ScanOps_Invert(source); }); });
const Row merge("line: 64 KB merged", "memcpy", 1.5, [] {
    AgainstACopy([](SScan* source, SScan* target) { ScanOps_Merge(source, target, 0, 0, length); });
});
const Row expand("line: 64 KB expanded from long runs", "memcpy", 1.5, [] {
    const auto runs = SScan_Create(1, length, false);
    std::memset(runs->channels[0], 100, length);
    SScan_Compress(runs, runs);
    AgainstACopy([&](SScan*, SScan* target) { SScan_Uncompress(runs, target); });
});
const Row blend("line: 64 KB blended half and half", "memcpy", 8, [] {
    const std::uint8_t half[] = {128};
    AgainstACopy(
        [&](SScan* source, SScan* target) { ScanOps_TranspMerge(source, target, 0, 0, length, half); });
});

const Row window("line: a window on 1 MB", "one on 1 KB", 1.1, [] {
    const auto large = SScan_Create(1, 1 << 20, false), small = SScan_Create(1, 1 << 10, false);
    const auto fork = [](const SScan* scan) { Keep(SScan_SubsectionFork(scan, {0}, 0, scan->length)); };
    Compare([&] { fork(large); }, [&] { fork(small); });
});

const Row unpack("line: 4 KB unpacked", "bare inflate", 1.05, [] {
    std::vector<std::uint8_t> line(4096), packed(8192);
    std::mt19937 random(1);
    for (auto& byte : line) byte = static_cast<std::uint8_t>(random() % 4);
    uLongf size = packed.size();
    compress(packed.data(), &size, line.data(), line.size());
    packed.resize(size);

    const auto engine = SCompress_CreateZLib(SCompressDirection::Decompress);
    z_stream stream = {};
    inflateInit(&stream);
    Compare(
        [&] {
            std::size_t written = 0;
            SCompress_Decompress(engine, packed, line, written);
            Require(written == line.size(), "cannot unpack");
        },
        [&] {
            inflateReset(&stream);
            stream.next_in = packed.data();
            stream.avail_in = static_cast<uInt>(packed.size());
            stream.next_out = line.data();
            stream.avail_out = static_cast<uInt>(line.size());
            inflate(&stream, Z_SYNC_FLUSH);
        });
    inflateEnd(&stream);
});

} // namespace
