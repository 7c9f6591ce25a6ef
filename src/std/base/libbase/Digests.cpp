#include "std/base/libbase/Digests.h"

#include <Poco/MD5Engine.h>
#include <algorithm>
#include <array>
#include <cstdio>

struct MD5 {
    Poco::MD5Engine engine;
};

struct CRC32 {
    std::uint32_t value = 0;
    std::uint32_t count = 0;
};

struct Sum {
    bool bsd;
    std::uint32_t value = 0;
};

namespace {

// tables[n][b]: what byte b leaves when n more bytes come behind it.
constexpr auto tables = [] {
    std::array<std::array<std::uint32_t, 256>, 8> result{};
    for (std::uint32_t byte = 0; byte < 256; ++byte) {
        std::uint32_t value = byte << 24;
        for (int bit = 0; bit < 8; ++bit) value = value << 1 ^ (value >> 31 != 0 ? 0x04C11DB7u : 0);
        result[0][byte] = value;
    }
    for (std::size_t n = 1; n < 8; ++n) {
        for (std::size_t byte = 0; byte < 256; ++byte) {
            const std::uint32_t before = result[n - 1][byte];
            result[n][byte] = before << 8 ^ result[0][before >> 24];
        }
    }
    return result;
}();

std::uint32_t Step(std::uint32_t value, unsigned char byte) {
    return value << 8 ^ tables[0][value >> 24 ^ byte];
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
    const unsigned char* at = static_cast<const unsigned char*>(bytes);
    digest.count += static_cast<std::uint32_t>(count);
    std::uint32_t value = digest.value;
    for (; count >= 8; count -= 8, at += 8) {
        value = tables[7][at[0] ^ value >> 24] ^ tables[6][at[1] ^ (value >> 16 & 255)] ^
                tables[5][at[2] ^ (value >> 8 & 255)] ^ tables[4][at[3] ^ (value & 255)] ^ tables[3][at[4]] ^
                tables[2][at[5]] ^ tables[1][at[6]] ^ tables[0][at[7]];
    }
    for (; count > 0; --count) value = Step(value, *at++);
    digest.value = value;
}

void CRC32Final(Owned<CRC32>& digest, TextOut text) {
    std::uint32_t value = digest->value;
    for (std::uint32_t count = digest->count; count != 0; count >>= 8) {
        value = Step(value, static_cast<unsigned char>(count));
    }
    Print(text, "%u", ~value);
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
