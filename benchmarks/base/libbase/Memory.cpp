#include "Bench.h"

#include "std/base/libbase/Digests.h"
#include "std/base/libbase/Memory.h"

#include <cstring>
#include <string>

namespace {

constexpr std::size_t pixels = 16384;

// One track of a buffer against a copy of the buffer.
template <std::size_t tracks, auto operation> void OneTrack() {
    std::string line(pixels, 'a'), buffer(pixels * tracks, 'b'), copy = buffer;
    Compare([&] { operation(line.data(), buffer.data()); },
            [&] { std::memcpy(copy.data(), buffer.data(), buffer.size()); });
}
template <std::size_t tracks> void Write(char* line, char* buffer) {
    Composer(line, buffer, pixels, tracks);
}
template <std::size_t tracks> void Read(char* line, char* buffer) {
    Decompose(buffer, line, pixels, tracks);
}

const Row write4("memory: one of 4 tracks written", "memcpy of all", 2, OneTrack<4, Write<4>>);
const Row write8("memory: one of 8 tracks written", "memcpy of all", 2, OneTrack<8, Write<8>>);
const Row read4("memory: one of 4 tracks read", "memcpy of all", 2, OneTrack<4, Read<4>>);
const Row read8("memory: one of 8 tracks read", "memcpy of all", 2, OneTrack<8, Read<8>>);

const Row invert("memory: 128 KB inverted", "memcpy", 1.5, [] {
    std::string buffer(8 * pixels, 'b'), copy = buffer;
    Compare([&] { Invert(buffer.data(), buffer.size()); },
            [&] { std::memcpy(copy.data(), buffer.data(), buffer.size()); });
});

const Row crc("memory: CRC-32 of 256 MiB", "sum, byte by byte", 1, [] {
    const std::string bytes(256 << 20, 'x');
    const Owned<CRC32> digest = CRC32Create();
    Compare([&] { CRC32Update(*digest, bytes.data(), bytes.size()); },
            [&] {
                unsigned sum = 0;
                for (const char byte : bytes) {
                    sum += static_cast<unsigned char>(byte);
                    asm volatile("" : "+r"(sum)); // no vector code
                }
            });
});

} // namespace
