#include "std/base/libbase/Memory.h"

#include <algorithm>
#include <cstring>

namespace {

// A constant step lets the compiler unroll the loops of the server's eight-track lines.
template <std::size_t step> void Scatter(const char* line, char* track, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) track[i * step] = line[i];
}

template <std::size_t step> void Gather(const char* track, char* line, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) line[i] = track[i * step];
}

std::uint64_t Reversed8(const char* bytes) {
    std::uint64_t eight;
    std::memcpy(&eight, bytes, 8);
    return __builtin_bswap64(eight);
}

} // namespace

void MemCopyUp(const void* source, void* target, std::size_t count) {
    if (count != 0) std::memcpy(target, source, count);
}

void MemMove(const void* source, void* target, std::size_t count) {
    if (count != 0) std::memmove(target, source, count);
}

void MemCopyUpB(const void* source, void* target, std::size_t count) {
    const char* from = static_cast<const char*>(source);
    char* to = static_cast<char*>(target);
    for (std::size_t i = 0; i < count; ++i) to[i] = from[i];
}

void MemCopyDown(const void* lastOfSource, void* lastOfTarget, std::size_t count) {
    MemCopyDownB(lastOfSource, lastOfTarget, count);
}

void MemCopyDownB(const void* lastOfSource, void* lastOfTarget, std::size_t count) {
    const char* from = static_cast<const char*>(lastOfSource);
    char* to = static_cast<char*>(lastOfTarget);
    for (; count > 0; --count) *to-- = *from--;
}

int MemCmp(const void* a, const void* b, std::size_t count) {
    return count == 0 ? 0 : std::memcmp(a, b, count);
}

void MemSetBytes(void* target, std::uint32_t value, std::size_t count) {
    if (count != 0) std::memset(target, static_cast<int>(value & 0xFFu), count);
}

void MemSetWords(void* target, std::uint32_t value, std::size_t count) {
    const auto word = static_cast<std::uint16_t>(value);
    char* to = static_cast<char*>(target);
    for (std::size_t i = 0; i < count; ++i) std::memcpy(to + i * sizeof word, &word, sizeof word);
}

void Composer(const void* line, void* track, std::size_t count, std::size_t k) {
    const char* from = static_cast<const char*>(line);
    char* to = static_cast<char*>(track);
    if (k == 8) return Scatter<8>(from, to, count);
    for (std::size_t i = 0; i < count; ++i) to[i * k] = from[i];
}

void Decompose(const void* track, void* line, std::size_t count, std::size_t k) {
    const char* from = static_cast<const char*>(track);
    char* to = static_cast<char*>(line);
    if (k == 8) return Gather<8>(from, to, count);
    for (std::size_t i = 0; i < count; ++i) to[i] = from[i * k];
}

void Mirror(const void* source, void* target, std::size_t count) {
    const char* from = static_cast<const char*>(source);
    char* to = static_cast<char*>(target);
    std::size_t i = 0;
    if (from == to) {
        for (; 2 * i + 16 <= count; i += 8) {
            const std::uint64_t first = Reversed8(to + i), last = Reversed8(to + count - i - 8);
            std::memcpy(to + i, &last, 8);
            std::memcpy(to + count - i - 8, &first, 8);
        }
        std::reverse(to + i, to + count - i);
    } else {
        for (; i + 8 <= count; i += 8) {
            const std::uint64_t eight = Reversed8(from + count - i - 8);
            std::memcpy(to + i, &eight, 8);
        }
        std::reverse_copy(from, from + count - i, to + i);
    }
}

void Invert(void* bytes, std::size_t count) {
    char* at = static_cast<char*>(bytes);
    for (std::size_t i = 0; i < count; ++i) at[i] = static_cast<char>(~at[i]);
}
