#include "std/base/libbase/Memory.h"

#include "std/base/libbase/WideVectors.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

namespace {

// Whole pixels are written, with their other tracks as they were: unlike single bytes, that makes vector
// code.
template <class Pixel> WIDE_VECTORS void Scatter(const char* line, char* track, std::size_t count) {
    static_assert(std::endian::native == std::endian::little);
    if (count == 0) return;
    const std::size_t last = count - 1; // may end behind the buffer
    for (std::size_t i = 0; i < last; ++i) {
        Pixel pixel;
        std::memcpy(&pixel, track + i * sizeof pixel, sizeof pixel);
        pixel = (pixel & ~Pixel{255}) | static_cast<std::uint8_t>(line[i]);
        std::memcpy(track + i * sizeof pixel, &pixel, sizeof pixel);
    }
    track[last * sizeof(Pixel)] = line[last];
}

template <std::size_t step> WIDE_VECTORS void Gather(const char* track, char* line, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) line[i] = track[i * step];
}

WIDE_VECTORS void InterleaveEight(const char* lines, std::size_t distance, char* __restrict buffer,
                                  std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) {
#pragma GCC unroll 4 // makes it vector code
        for (std::size_t track = 0; track < 8; track += 2)
            StorePair(&buffer[i * 8 + track], lines[track * distance + i], lines[(track + 1) * distance + i]);
    }
}

WIDE_VECTORS void MirrorApart(const char* __restrict source, char* __restrict target, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) target[i] = source[count - 1 - i];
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
    if (k == 8) return Scatter<std::uint64_t>(from, to, count);
    if (k == 4) return Scatter<std::uint32_t>(from, to, count);
    for (std::size_t i = 0; i < count; ++i) to[i * k] = from[i];
}

void Decompose(const void* track, void* line, std::size_t count, std::size_t k) {
    const char* from = static_cast<const char*>(track);
    char* to = static_cast<char*>(line);
    if (k == 8) return Gather<8>(from, to, count);
    if (k == 4) return Gather<4>(from, to, count);
    for (std::size_t i = 0; i < count; ++i) to[i] = from[i * k];
}

void ComposeEight(const void* lines, std::size_t distance, void* buffer, std::size_t count) {
    InterleaveEight(static_cast<const char*>(lines), distance, static_cast<char*>(buffer), count);
}

void Mirror(const void* source, void* target, std::size_t count) {
    const char* from = static_cast<const char*>(source);
    char* to = static_cast<char*>(target);
    if (from != to) return MirrorApart(from, to, count);

    // The two ends change places, a piece of each at a time.
    std::array<char, 1024> piece;
    for (std::size_t begin = 0, end = count; end - begin > 1;) {
        const std::size_t size = std::min(piece.size(), (end - begin) / 2);
        end -= size;
        std::memcpy(piece.data(), to + begin, size);
        MirrorApart(to + end, to + begin, size);
        MirrorApart(piece.data(), to + end, size);
        begin += size;
    }
}

WIDE_VECTORS void Invert(void* bytes, std::size_t count) {
    char* at = static_cast<char*>(bytes);
    for (std::size_t i = 0; i < count; ++i) at[i] = static_cast<char>(~at[i]);
}
