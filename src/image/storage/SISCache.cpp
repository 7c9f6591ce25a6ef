#include "image/storage/SISCache.h"

#include "base/files/DirAcces.h"
#include "base/numbers/BConvert.h"
#include "image/SScan.h"
#include "image/storage/MemManag.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

namespace {

constexpr std::string_view client = "SISCache";
constexpr std::int64_t shortestWindow = 64;

constinit std::int32_t forcedLength = -1;

struct Window {
    std::int32_t first = 0, count = 0;
    bool dirty = false;
    std::int32_t firstWritten = std::numeric_limits<std::int32_t>::max(),
                 lastWritten = -1; // of all their starts
};

} // namespace

struct SISCache {
    SImageAccess access = SImageAccess::Read;
    std::int32_t width = 0, height = 0;
    std::size_t channels = 0;
    std::int32_t length = 0; // of a window
    std::size_t stride = 0;  // from line to line
    SISCacheScanProc get, put;
    std::vector<Window> windows;
    Owned<SScan> pixels; // one channel holds all windows
    SScan transfer;
    std::int32_t lastX = 0;
    double direction = 0; // in which the requests have moved lately, from -1 to 1
    bool failed = false;
};

namespace {

std::size_t PlaceOf(const SISCache& cache, std::int32_t y, std::size_t channel) {
    return static_cast<std::size_t>(y) * cache.stride + channel * static_cast<std::size_t>(cache.length);
}

void Transfer(SISCache& cache, const SISCacheScanProc& procedure, std::int32_t y) {
    const Window& window = cache.windows[static_cast<std::size_t>(y)];
    SScan& scan = cache.transfer;
    for (std::size_t c = 0; c < cache.channels; ++c)
        scan.channels[c] = cache.pixels->channels[0].from(PlaceOf(cache, y, c));
    scan.allocLength = scan.length = scan.entries = static_cast<std::size_t>(window.count);
    cache.failed = cache.failed || !procedure || !procedure(window.first, y, window.count, scan);
}

void WriteBack(SISCache& cache, std::int32_t y) {
    Window& window = cache.windows[static_cast<std::size_t>(y)];
    if (!std::exchange(window.dirty, false)) return;
    window.firstWritten = std::min(window.firstWritten, window.first);
    window.lastWritten = std::max(window.lastWritten, window.first);
    Transfer(cache, cache.put, y);
}

void MoveWindow(SISCache& cache, std::int32_t x, std::int32_t y) {
    WriteBack(cache, y);
    Window& window = cache.windows[static_cast<std::size_t>(y)];
    if (cache.access == SImageAccess::Write) {
        window.first = x - x % cache.length;
        window.count = std::min(cache.length, cache.width - window.first);
        if (window.first < window.firstWritten || window.first > window.lastWritten) {
            std::memset(cache.pixels->channels[0] + PlaceOf(cache, y, 0), 0, cache.stride);
            return;
        }
    } else {
        const auto ahead = static_cast<std::int32_t>((cache.length - 1) * std::fabs(cache.direction) + 0.5);
        const std::int32_t behind = cache.direction >= 0 ? cache.length - 1 - ahead : ahead;
        window.first = std::clamp(x - behind, 0, cache.width - cache.length);
        window.count = cache.length;
    }
    Transfer(cache, cache.get, y);
}

// Lets `move` exchange each byte of the column with that of the scan.
template <class Move> bool Visit(SISCache& cache, std::int32_t x, std::int32_t y, std::int32_t count,
                                 const SScan& scan, bool writing, Move move) {
    if (cache.failed || x < 0 || x >= cache.width || y < 0 || count < 0 || count > cache.height - y ||
        std::cmp_less(scan.channelCount, cache.channels) || std::cmp_less(scan.allocLength, count)) {
        return false;
    }
    if (!cache.pixels) {
        cache.pixels = SScan_Create(1, PlaceOf(cache, cache.height, 0), false);
        if (!cache.pixels) return false;
        cache.windows.resize(static_cast<std::size_t>(cache.height));
    }
    cache.direction =
        ((cache.length - 1) * cache.direction + (x > cache.lastX) - (x < cache.lastX)) / cache.length;
    cache.lastX = x;

    std::array<std::uint8_t*, ChannelSet_size> column;
    const std::size_t channels = cache.channels, length = static_cast<std::size_t>(cache.length);
    std::copy_n(scan.channels.begin(), channels, column.begin());
    for (std::int32_t i = 0; i < count; ++i) {
        Window& window = cache.windows[static_cast<std::size_t>(y + i)];
        if (x < window.first || x >= window.first + window.count) MoveWindow(cache, x, y + i);
        window.dirty |= writing;
        std::uint8_t* held = cache.pixels->channels[0] + PlaceOf(cache, y + i, 0) + (x - window.first);
        for (std::size_t c = 0; c < channels; ++c) move(held[c * length], column[c][i]);
    }
    return !cache.failed;
}

} // namespace

void SISCache_Body() {
    static constinit bool done = false;
    if (std::exchange(done, true)) return;
    const std::string setting = DirAcces_EnvVar("SCANLEN");
    std::string_view text = setting;
    if (!BConvert_StrToInt(text, forcedLength) || forcedLength < 16) forcedLength = -1;
    MemManag_AnnounceMemDesire(client, MemManagWeight::Low);
}

SISCacheScanProc SISCache_SImageGetScan(SImage& image) {
    return [&image](std::int32_t x, std::int32_t y, std::int32_t count, SScan& scan) {
        image.getScan(image, x, y, count, &scan);
        return SImage_imgError == imgNone;
    };
}

SISCacheScanProc SISCache_SImagePutScan(SImage& image) {
    return [&image](std::int32_t x, std::int32_t y, std::int32_t count, SScan& scan) {
        image.putScan(image, x, y, count, &scan);
        return SImage_imgError == imgNone;
    };
}

void Free(SISCache* cache) noexcept {
    FreeRecord(cache);
}

Owned<SISCache> SISCache_Create(SImageAccess access, std::int32_t width, std::int32_t height,
                                std::int32_t channels) {
    SISCache_Body();
    if (std::min({width, height, channels}) < 1 || height > SISCache_mostLines ||
        std::cmp_greater(channels, ChannelSet_size)) {
        return nullptr;
    }
    const std::int64_t wanted = forcedLength > 0
                                    ? forcedLength
                                    : std::int64_t{MemManag_GetMemSize(client)} * 1024 / height / channels;
    auto cache = MakeOwned<SISCache>();
    cache->access = access;
    cache->width = width;
    cache->height = height;
    cache->channels = static_cast<std::size_t>(channels);
    cache->length =
        static_cast<std::int32_t>(std::min<std::int64_t>(std::max(wanted, shortestWindow), width));
    // An odd number of the processor's cache lines, lest a column's pixels all compete for the same few.
    cache->stride = ((cache->channels * static_cast<std::size_t>(cache->length) + 63) / 64 | 1) * 64;
    cache->transfer.channelCount = cache->transfer.maskChannel = channels;
    cache->lastX = width / 2;
    return cache;
}

void SISCache_DefineGetScanProc(SISCache* cache, SISCacheScanProc procedure) {
    if (cache) cache->get = std::move(procedure);
}

void SISCache_DefinePutScanProc(SISCache* cache, SISCacheScanProc procedure) {
    if (cache) cache->put = std::move(procedure);
}

bool SISCache_GetColumn(SISCache* cache, std::int32_t x, std::int32_t y, std::int32_t count, SScan& scan) {
    const bool done =
        cache && cache->access != SImageAccess::Write &&
        Visit(*cache, x, y, count, scan, false, [](std::uint8_t held, std::uint8_t& given) { given = held; });
    scan.length = scan.entries = done ? static_cast<std::size_t>(count) : 0;
    scan.uniChannels = {};
    return done;
}

bool SISCache_PutColumn(SISCache* cache, std::int32_t x, std::int32_t y, std::int32_t count,
                        const SScan& scan) {
    return cache && cache->access != SImageAccess::Read &&
           Visit(*cache, x, y, count, scan, true,
                 [](std::uint8_t& held, std::uint8_t given) { held = given; });
}

bool SISCache_Flush(SISCache* cache) {
    for (std::int32_t y = 0; cache && y < std::ssize(cache->windows); ++y) WriteBack(*cache, y);
    return !cache || !cache->failed;
}

bool SISCache_Destroy(Owned<SISCache>& cache) {
    const bool flushed = SISCache_Flush(cache);
    cache = nullptr;
    return flushed;
}
