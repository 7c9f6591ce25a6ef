#include "std/base/libbase/Digests.h"

#include "std/base/libbase/Memory.h"
#include "std/base/libbase/WideVectors.h"

#include <Poco/MD5Engine.h>
#include <algorithm>
#include <array>
#include <cstdio>
#include <libdeflate.h>

struct MD5 {
    Poco::MD5Engine engine;
};

struct CRC32 {
    std::uint32_t value = 0xFFFFFFFF; // mirrored, as the library has it
    std::uint32_t count = 0;
};

struct Sum {
    bool bsd;
    std::uint32_t value = 0;
};

namespace {

WIDE_VECTORS void MirrorBits(const unsigned char* __restrict source, unsigned char* __restrict target,
                             std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) target[i] = MirroredBits(source[i]);
}

// The library's checksum takes the last bit of each byte first, and this one the first.
void Add(CRC32& digest, const unsigned char* bytes, std::size_t count) {
    std::array<unsigned char, 4096> mirrored;
    for (std::size_t at = 0; at < count; at += mirrored.size()) {
        const std::size_t size = std::min(mirrored.size(), count - at);
        MirrorBits(bytes + at, mirrored.data(), size);
        digest.value = libdeflate_crc32(digest.value, mirrored.data(), size);
    }
}

void Print(TextOut text, const char* format, std::uint32_t value) {
    char digits[16];
    std::snprintf(digits, sizeof digits, format, value);
    text.set(digits);
}

} // namespace

void Free(MD5* digest) noexcept {
    FreeRecord(digest);
}

Owned<MD5> MD5Create() {
    return MakeOwned<MD5>();
}

void MD5Update(MD5& digest, const void* bytes, std::size_t count) {
    digest.engine.update(bytes, count);
}

void MD5Final(Owned<MD5>& digest, TextOut text) {
    text.set(Poco::DigestEngine::digestToHex(digest->engine.digest()));
    digest = nullptr;
}

void MD5Destroy(Owned<MD5>& digest) {
    digest = nullptr;
}

void Free(CRC32* digest) noexcept {
    FreeRecord(digest);
}

Owned<CRC32> CRC32Create() {
    return MakeOwned<CRC32>();
}

void CRC32Update(CRC32& digest, const void* bytes, std::size_t count) {
    digest.count += static_cast<std::uint32_t>(count);
    Add(digest, static_cast<const unsigned char*>(bytes), count);
}

void CRC32Final(Owned<CRC32>& digest, TextOut text) {
    for (std::uint32_t count = digest->count; count != 0; count >>= 8) {
        const auto byte = static_cast<unsigned char>(count);
        Add(*digest, &byte, 1);
    }
    std::uint32_t value = 0;
    for (int shift = 0; shift < 32; shift += 8)
        value = value << 8 | MirroredBits(static_cast<std::uint8_t>(digest->value >> shift));
    Print(text, "%u", value);
    digest = nullptr;
}

void CRC32Destroy(Owned<CRC32>& digest) {
    digest = nullptr;
}

void Free(Sum* digest) noexcept {
    FreeRecord(digest);
}

Owned<Sum> SumCreate(bool bsd) {
    return MakeOwned<Sum>(bsd);
}

void SumUpdate(Sum& digest, const void* bytes, std::size_t count) {
    const unsigned char* at = static_cast<const unsigned char*>(bytes);
    std::uint32_t value = digest.value;
    if (digest.bsd) {
        for (std::size_t i = 0; i < count; ++i) value = ((value >> 1 | value << 15) + at[i]) & 0xFFFF;
    } else {
        for (std::size_t i = 0; i < count; ++i) value += at[i];
    }
    digest.value = value;
}

void SumFinal(Owned<Sum>& digest, TextOut text) {
    std::uint32_t value = digest->value;
    if (!digest->bsd) {
        for (int i = 0; i < 2; ++i) value = (value & 0xFFFF) + (value >> 16);
    }
    Print(text, digest->bsd ? "%05u" : "%u", value);
    digest = nullptr;
}

void SumDestroy(Owned<Sum>& digest) {
    digest = nullptr;
}
