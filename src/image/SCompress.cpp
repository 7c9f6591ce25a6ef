#include "image/SCompress.h"

#include "std/base/libbase/WideVectors.h"

#include <algorithm>
#include <limits>
#include <string>
#include <zlib.h>

namespace {

constexpr int targetTooSmall = -9999;

// zlib counts in 32 bits.
bool TooLong(BytesIn source, BytesOut target) {
    return std::max(source.size(), target.size()) > std::numeric_limits<uInt>::max();
}

// What zlib writes behind the packed bytes. Its own loop takes as long as unpacking does; this one becomes
// vector code.
WIDE_VECTORS std::uint32_t Checksum(const std::uint8_t* bytes, std::size_t count) {
    constexpr std::uint32_t prime = 65521, longest = 5552; // bytes whose sums fit into 32 bits
    std::uint32_t sum = 1, sumOfSums = 0;
    while (count > 0) {
        const auto part = static_cast<std::uint32_t>(std::min<std::size_t>(count, longest));
        std::uint32_t partSum = 0, weighted = 0;
        for (std::uint32_t i = 0; i < part; ++i) {
            partSum += bytes[i];
            weighted += (part - i) * bytes[i];
        }
        sumOfSums = (sumOfSums + part * sum + weighted % prime) % prime;
        sum = (sum + partSum) % prime;
        bytes += part;
        count -= part;
    }
    return sumOfSums << 16 | sum;
}

} // namespace

struct SCompressEngine {
    SCompressDirection direction = SCompressDirection::Compress;
    z_stream stream = {};
    bool ready = false;
    int level = Z_DEFAULT_COMPRESSION;
    int result = Z_OK;

    bool can(SCompressDirection wanted) const { return ready && direction == wanted; }
    void connect(BytesIn source, BytesOut target) {
        stream.next_in = const_cast<Bytef*>(reinterpret_cast<const Bytef*>(source.data()));
        stream.avail_in = static_cast<uInt>(source.size());
        stream.next_out = reinterpret_cast<Bytef*>(target.data());
        stream.avail_out = static_cast<uInt>(target.size());
    }
};

void Free(SCompressEngine* engine) noexcept {
    if (engine->ready) {
        engine->direction == SCompressDirection::Compress ? deflateEnd(&engine->stream)
                                                          : inflateEnd(&engine->stream);
    }
    FreeRecord(engine);
}

Owned<SCompressEngine> SCompress_CreateZLib(SCompressDirection direction) {
    auto engine = MakeOwned<SCompressEngine>();
    engine->direction = direction;
    engine->result = direction == SCompressDirection::Compress ? deflateInit(&engine->stream, engine->level)
                                                               : inflateInit(&engine->stream);
    engine->ready = engine->result == Z_OK;
    if (engine->ready && direction == SCompressDirection::Decompress) inflateValidate(&engine->stream, 0);
    return engine;
}

void SCompress_Destroy(Owned<SCompressEngine>& engine) {
    engine = nullptr;
}

void SCompress_SetCompLevel(SCompressEngine* engine, std::int32_t level) {
    if (!engine || engine->direction != SCompressDirection::Compress) return;
    level = std::clamp<std::int32_t>(level, Z_DEFAULT_COMPRESSION, Z_BEST_COMPRESSION);
    if (level == engine->level || !engine->ready) return;
    // Behind a finished stream zlib would refuse to change between levels of different methods.
    engine->result = deflateReset(&engine->stream);
    if (engine->result == Z_OK) engine->result = deflateParams(&engine->stream, level, Z_DEFAULT_STRATEGY);
    if (engine->result == Z_OK) engine->level = level;
}

std::size_t SCompress_MinCompBufferSize(const SCompressEngine* engine, std::size_t size) {
    if (!engine || engine->direction != SCompressDirection::Compress) return 0;
    return size + size / 1000 + 13;
}

bool SCompress_Compress(SCompressEngine* engine, BytesIn source, BytesOut target, std::size_t& written) {
    if (!engine || !engine->can(SCompressDirection::Compress)) return false;
    if (TooLong(source, target)) {
        engine->result = Z_BUF_ERROR;
        return false;
    }
    engine->result = deflateReset(&engine->stream);
    if (engine->result != Z_OK) return false;
    engine->connect(source, target);
    engine->result = deflate(&engine->stream, Z_FINISH);
    if (engine->result == Z_OK) engine->result = targetTooSmall;
    if (engine->result != Z_STREAM_END) return false;
    written = target.size() - engine->stream.avail_out;
    return true;
}

bool SCompress_Decompress(SCompressEngine* engine, BytesIn source, BytesOut target, std::size_t& written) {
    if (!engine || !engine->can(SCompressDirection::Decompress)) return false;
    if (TooLong(source, target)) {
        engine->result = Z_BUF_ERROR;
        return false;
    }
    engine->result = inflateReset(&engine->stream);
    if (engine->result != Z_OK) return false;
    engine->connect(source, target);
    engine->result = inflate(&engine->stream, Z_SYNC_FLUSH);
    if (engine->result < 0) return false;
    const std::size_t size = target.size() - engine->stream.avail_out;
    if (engine->result == Z_STREAM_END &&
        LoadNumber<std::uint32_t>(engine->stream.next_in - 4, ByteOrder::BigEndian) !=
            Checksum(reinterpret_cast<const std::uint8_t*>(target.data()), size)) {
        engine->result = Z_DATA_ERROR;
        return false;
    }
    written = size;
    return true;
}

void SCompress_GetError(const SCompressEngine* engine, TextOut text) {
    text.set("");
    if (!engine) return;
    text.set("libz: ");
    text.append(engine->result == targetTooSmall ? "destination buffer too small" : zError(engine->result));
}
