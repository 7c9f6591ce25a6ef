#include "server/engrave/TarvQGFcache.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "containers/streams/InputStream.h"
#include "server/protocol/FVmessage.h"

#include <algorithm>
#include <string>
#include <vector>

namespace {

struct QGFInfo {
    std::int64_t useCount = 0; // passes that read the file
    bool copied = false;
    std::string copyName; // empty: none was ever written
};

} // namespace

struct TarvQGFcache {
    const FLNTFHandle* ruz = nullptr;
    TarvQGFcacheOpen open = nullptr;
    void* context = nullptr;
    bool multiSend = false;    // the sender sends a file again for every use, and mirrors it
    std::vector<QGFInfo> info; // by QGF number - 1; empty: no file needs a copy
};

namespace {

Owned<FVmessage> Error(std::uint32_t number, std::string_view text) {
    return FVmessage_Create(FVmessageCategory::Error, "TarvQGFcache", number, text);
}

void CountUses(TarvQGFcache& cache, std::int32_t passes) {
    const auto files = static_cast<std::size_t>(FLNTF_QGFCount(cache.ruz));
    if (!FLNTF_HasAreaDirectory(cache.ruz)) {
        cache.info.assign(files, {passes, false, {}});
        return;
    }
    cache.info.resize(files);
    for (std::int32_t area = 1; area <= FLNTF_AreaCount(cache.ruz); ++area) {
        const auto number = static_cast<std::size_t>(FLNTF_GetArea(cache.ruz, area).qgfNumber);
        if (number >= 1 && number <= files)
            cache.info[number - 1].useCount += passes; // not for an empty slot
    }
}

} // namespace

void Free(TarvQGFcache* cache) noexcept {
    for (const QGFInfo& info : cache->info)
        if (!info.copyName.empty()) DirAcces_RemoveFile(info.copyName);
    FreeRecord(cache);
}

Owned<TarvQGFcache> TarvQGFcache_Create(const FLNTFHandle* ruz, TarvJobSource source, TarvQGFcacheOpen open,
                                        void* context) {
    auto cache = MakeOwned<TarvQGFcache>();
    cache->ruz = ruz;
    cache->open = open;
    cache->context = context;
    FLNTFParams job;
    FLNTF_GetParams(ruz, job);
    const bool online = source == TarvJobSource::Online;
    cache->multiSend = online && job.QGFMultiSend;
    if (!cache->multiSend && (online || TarvQGFcache_HasImageMirrorX(ruz)))
        CountUses(*cache, TarvQGFcache_RepeatCount(job));
    return cache;
}

void TarvQGFcache_Destroy(Owned<TarvQGFcache>& cache) {
    cache = nullptr;
}

Owned<TarvQGF> TarvQGFcache_OpenQGF(TarvQGFcache* cache, std::int32_t areaIndex, Owned<FVmessage>& message) {
    message = nullptr;
    if (!cache) return nullptr;
    std::int32_t number = areaIndex + 1;
    bool mirrored = false;
    if (FLNTF_HasAreaDirectory(cache->ruz)) {
        const FLNTFAreaInfo area = FLNTF_GetArea(cache->ruz, areaIndex + 1);
        number = area.qgfNumber;
        mirrored = area.imageMirrorX && !cache->multiSend;
    }
    if (number < 1 || number > FLNTF_QGFCount(cache->ruz)) {
        message = FVmessage_With(Error(FVmessage_noNumber, "Area %s has no QGF file"), areaIndex + 1);
        return nullptr;
    }
    QGFInfo* info = cache->info.empty() ? nullptr : &cache->info[static_cast<std::size_t>(number - 1)];
    if (info && info->copied) return TarvQGF_OpenFile(info->copyName, mirrored, message);

    Owned<InputStream> stream = cache->open(number, cache->context, message);
    if (!stream) return nullptr;
    if (mirrored) {
        std::string source;
        InputStream_GetSourceURI(stream, source);
        message = FVmessage_With(Error(2, "Cannot read mirrored from stream: %s"), source);
        return nullptr;
    }
    const bool copy = info && info->useCount > 1;
    if (copy && info->copyName.empty()) SFilMisc_CreateTmpName(info->copyName, ".qgf");
    Owned<TarvQGF> qgf = TarvQGF_Open(std::move(stream), copy ? info->copyName : "", message);
    if (copy) info->copied = bool(qgf);
    return qgf;
}

void TarvQGFcache_GetQGFFilename(const TarvQGFcache* cache, std::int32_t qgfNumber, TextOut name) {
    const auto index = static_cast<std::size_t>(qgfNumber) - 1;
    name.set(cache && index < cache->info.size() ? cache->info[index].copyName : "");
}

bool TarvQGFcache_HasImageMirrorX(const FLNTFHandle* ruz) {
    if (!FLNTF_HasAreaDirectory(ruz)) return false;
    for (std::int32_t area = 1; area <= FLNTF_AreaCount(ruz); ++area)
        if (FLNTF_GetArea(ruz, area).imageMirrorX) return true;
    return false;
}

std::int32_t TarvQGFcache_RepeatCount(const FLNTFParams& job) {
    const std::int32_t beams = std::max<std::int32_t>(job.MultiChannel, 1), repeat = job.TrackRepeat;
    std::int32_t passes = 1;
    if (job.TrackRepeatMode == FLTrackRepeatMode::File && repeat >= 2) passes = repeat;
    if (job.TrackRepeatMode == FLTrackRepeatMode::TrackMultiChannel && repeat > beams)
        passes = (repeat - 1) / beams + 1;
    return TarvQGFcache_TwinHeadMode(job) ? passes / 2 + passes % 2 : passes;
}

bool TarvQGFcache_TwinHeadMode(const FLNTFParams& job) {
    return job.ShiftedTrackRepeatMode != 0;
}
