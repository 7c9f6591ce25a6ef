#include "image/storage/SCompress.h"

#include <algorithm>
#include <libdeflate.h>
#include <limits>
#include <memory>
#include <string>
#include <zlib.h>

namespace {

constexpr int targetTooSmall = -9999;

// zlib counts in 32 bits.
bool TooLong(BytesIn source, BytesOut target) {
    return std::max(source.size(), target.size()) > std::numeric_limits<uInt>::max();
}

struct FreeDecompressor {
    void operator()(libdeflate_decompressor* decompressor) const {
        libdeflate_free_decompressor(decompressor);
    }
};

} // namespace

struct SCompressEngine {
    SCompressDirection direction = SCompressDirection::Compress;
    z_stream stream = {};
    std::unique_ptr<libdeflate_decompressor, FreeDecompressor> wholeStreams; // may be missing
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
    if (direction == SCompressDirection::Decompress)
        engine->wholeStreams.reset(libdeflate_alloc_decompressor());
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
    // This library is much faster, but takes only streams that are whole, sound and fit. zlib has the rest.
    std::size_t size = 0;
    if (engine->wholeStreams &&
        libdeflate_zlib_decompress(engine->wholeStreams.get(), source.data(), source.size(), target.data(),
                                   target.size(), &size) == LIBDEFLATE_SUCCESS) {
        engine->result = Z_STREAM_END;
        written = size;
        return true;
    }
    engine->result = inflateReset(&engine->stream);
    if (engine->result != Z_OK) return false;
    engine->connect(source, target);
    engine->result = inflate(&engine->stream, Z_SYNC_FLUSH);
    if (engine->result < 0) return false;
    written = target.size() - engine->stream.avail_out;
    return true;
}

bool SCompress_ReachedEnd(const SCompressEngine* engine) {
    return engine && engine->result == Z_STREAM_END;
}

void SCompress_GetError(const SCompressEngine* engine, TextOut text) {
    text.set("");
    if (!engine) return;
    text.set("libz: ");
    text.append(engine->result == targetTooSmall ? "destination buffer too small" : zError(engine->result));
}
