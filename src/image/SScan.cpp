#include "image/SScan.h"

#include "base/memory/BStorage.h"
#include "base/messages/Messages.h"
#include "std/base/libbase/Memory.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

constinit SScanError SScan_error = SScanError::None;

namespace {

void Fail(SScanError code) {
    SScan_error = code;
    Messages_Error("SScan", static_cast<std::uint32_t>(code));
}

// Empty, with the storage's error raised, when there is no room.
SScanChannel Allocate(std::size_t size) {
    size = std::max<std::size_t>(size, 1);
    std::uint8_t* bytes = nullptr;
    BStorage_ALLOCATE(bytes, size);
    if (!bytes) return {};
    try {
        return SScanChannel(
            std::shared_ptr<std::uint8_t>(bytes, [size](std::uint8_t* p) { BStorage_DEALLOCATE(p, size); }));
    } catch (const std::bad_alloc&) {
        OutOfMemory();
    }
}

// Behind the last channel. The caller has made sure of the place.
void Append(SScan& scan, SScanChannel channel) {
    const auto index = static_cast<std::size_t>(scan.channelCount++);
    scan.uniChannels.remove(index);
    scan.channels[index] = std::move(channel);
}

// One channel of a join; what is a mask in the source is one in the target.
void Share(SScan& target, const SScan& source, std::int32_t channel, SScanChannel bytes) {
    if (target.channelCount >= std::int32_t{ChannelSet_size}) return;
    if (source.hasMask && channel >= source.maskChannel) {
        target.hasMask = true;
        target.maskChannel = target.channelCount;
    }
    Append(target, std::move(bytes));
}

struct Bytes {
    std::uint8_t* at[ChannelSet_size];
    std::size_t count;

    explicit Bytes(const SScan& scan) : count(static_cast<std::size_t>(scan.channelCount)) {
        for (std::size_t c = 0; c < count; ++c) at[c] = scan.channels[c];
    }
    bool same(std::size_t a, std::size_t b) const {
        bool equal = true;
        for (std::size_t c = 0; c < count; ++c) equal &= at[c][a] == at[c][b];
        return equal;
    }
};

// Pixels from x on that are equal to the one at x in every channel, at most limit.
std::size_t EqualPixels(const Bytes& source, std::size_t x, std::size_t limit) {
    for (std::size_t c = 0; c < source.count; ++c) {
        const std::uint8_t* pixel = source.at[c] + x;
        std::size_t n = 1;
        while (n < limit && pixel[n] == *pixel) ++n;
        limit = n;
    }
    return limit;
}

} // namespace

void Free(SScan* scan) noexcept {
    FreeRecord(scan);
}

void SScan_GetChannelSet(std::int32_t count, ChannelSet& set) {
    set = {};
    for (std::int32_t channel = 0; channel < std::min(count, std::int32_t{ChannelSet_size}); ++channel) {
        set.add(static_cast<std::size_t>(channel));
    }
}

Owned<SScan> SScan_Create(std::int32_t channels, std::size_t length, bool withRuns) {
    SScan_error = SScanError::None;
    if (channels > 128) {
        Fail(SScanError::TooManyChannels);
        return nullptr;
    }
    auto scan = MakeOwned<SScan>();
    scan->allocLength = length;
    while (scan->channelCount < channels) {
        SScanChannel channel = Allocate(length);
        if (!channel) return nullptr;
        Append(*scan, std::move(channel));
    }
    scan->maskChannel = scan->channelCount;
    if (withRuns) {
        scan->rChannel = Allocate(length);
        if (!scan->rChannel) return nullptr;
    } else {
        scan->length = scan->entries = length;
    }
    return scan;
}

Owned<SScan> SScan_Create1Bit(std::int32_t channels, std::size_t pixels) {
    auto scan = SScan_Create(channels, (pixels + 7) / 8, false);
    if (scan) {
        scan->eightBit = false;
        scan->bitPixels = pixels;
    }
    return scan;
}

void SScan_Destroy(Owned<SScan>& scan) {
    scan = nullptr;
}

void SScan_AddChannels(SScan* scan, std::int32_t count) {
    SScan_error = SScanError::None;
    if (!scan) return;
    if (scan->hasMask) return Fail(SScanError::ScanHasMask);
    for (; count > 0; --count) {
        if (scan->channelCount >= std::int32_t{ChannelSet_size}) {
            Fail(SScanError::TooManyChannels);
            continue;
        }
        SScanChannel channel = Allocate(scan->allocLength);
        if (!channel) break;
        Append(*scan, std::move(channel));
    }
    scan->maskChannel = scan->channelCount;
}

void SScan_AddMask(SScan* scan) {
    SScan_error = SScanError::None;
    if (!scan) return;
    if (scan->hasMask || scan->channelCount >= std::int32_t{ChannelSet_size})
        return Fail(SScanError::CannotAddMask);
    const std::int32_t before = scan->channelCount;
    SScan_AddChannels(scan, 1);
    if (scan->channelCount == before) return;
    scan->maskChannel = before;
    scan->hasMask = true;
}

void SScan_RemoveChannels(SScan* scan, std::int32_t count) {
    if (!scan) return;
    for (; count > 0; --count) {
        scan->hasMask = false;
        if (scan->channelCount <= 0) break;
        scan->channels[static_cast<std::size_t>(--scan->channelCount)] = {};
        scan->maskChannel = scan->channelCount;
    }
}

void SScan_AddRChannel(SScan* scan) {
    if (scan && !scan->rChannel) scan->rChannel = Allocate(scan->allocLength);
}

void SScan_RemoveRChannel(SScan* scan) {
    if (scan) scan->rChannel = {};
}

Owned<SScan> SScan_Fork(const SScan* source, const ChannelSet& set) {
    if (!source) return nullptr;
    auto fork = SScan_Create(0, source->allocLength, false);
    fork->rChannel = source->rChannel;
    fork->entries = source->entries;
    SScan_Join(fork, source, set);
    return fork;
}

Owned<SScan> SScan_SubsectionFork(const SScan* source, const ChannelSet& set, std::size_t start,
                                  std::size_t count) {
    SScan_error = SScanError::None;
    if (!source) return nullptr;
    if (start > source->allocLength || count > source->allocLength - start) {
        Fail(SScanError::OutsideScan);
        return nullptr;
    }
    auto window = SScan_Create(0, count, false);
    for (std::int32_t c = 0; c < source->channelCount; ++c) {
        const auto index = static_cast<std::size_t>(c);
        if (set.has(index)) Share(*window, *source, c, source->channels[index].from(start));
    }
    if (!window->hasMask) window->maskChannel = window->channelCount;
    return window;
}

void SScan_UnforkSubsection(Owned<SScan>& window) {
    SScan_Destroy(window);
}

void SScan_Join(SScan* target, const SScan* source, const ChannelSet& set) {
    SScan_error = SScanError::None;
    if (!target || !source) return;
    if (target->hasMask) return Fail(SScanError::TargetHasMask);
    const std::int32_t count = source->channelCount; // the target may be the source
    for (std::int32_t c = 0; c < count; ++c) {
        const auto index = static_cast<std::size_t>(c);
        if (set.has(index)) Share(*target, *source, c, source->channels[index]);
    }
    if (!target->hasMask) target->maskChannel = target->channelCount;
}

void SScan_JoinRChannel(SScan* target, const SScan* source) {
    if (target && source && !target->rChannel) target->rChannel = source->rChannel;
}

void SScan_Compress(const SScan* source, SScan* target) {
    SScan_error = SScanError::None;
    if (!source || !target || source->channelCount != target->channelCount ||
        source->length > target->allocLength || source->rChannel) {
        return Fail(SScanError::CannotCompress);
    }
    SScan_AddRChannel(target);
    if (!target->rChannel) return;
    const Bytes from(*source), to(*target);
    std::uint8_t* lengths = target->rChannel;
    const std::size_t length = source->length;

    std::size_t run = 0; // never above x, so that both scans may be one
    for (std::size_t x = 0; x < length; ++run) {
        const std::size_t pixels = EqualPixels(from, x, std::min<std::size_t>(length - x, 255));
        for (std::size_t c = 0; c < from.count; ++c) to.at[c][run] = from.at[c][x];
        lengths[run] = static_cast<std::uint8_t>(pixels);
        x += pixels;
    }
    target->entries = run;
    target->length = length;
    target->uniChannels = {};
}

void SScan_Uncompress(const SScan* source, SScan* target) {
    SScan_error = SScanError::None;
    if (!source || !target || source->channelCount != target->channelCount ||
        source->length > target->allocLength || !source->rChannel || source->entries > source->allocLength) {
        return Fail(SScanError::CannotUncompress);
    }
    // The runs may come from a file. An empty one would let the target overtake the source.
    const std::uint8_t* lengths = source->rChannel;
    std::size_t sum = 0;
    bool empty = false;
    for (std::size_t run = 0; run < source->entries; ++run) {
        sum += lengths[run];
        empty |= lengths[run] == 0;
    }
    if (empty || sum != source->length) return Fail(SScanError::CannotUncompress);

    const Bytes from(*source), to(*target);
    const std::size_t length = source->length;
    std::size_t x = length; // from the end, so that both scans may be one
    for (std::size_t run = source->entries; run-- > 0;) {
        std::size_t pixels = lengths[run];
        for (; run > 0 && from.same(run - 1, run); --run) pixels += lengths[run - 1];
        x -= pixels;
        for (std::size_t c = 0; c < from.count; ++c) std::memset(to.at[c] + x, from.at[c][run], pixels);
    }
    SScan_RemoveRChannel(target);
    target->length = target->entries = length;
    target->uniChannels = {};
}

void SScan_ComposeInterleaved(const SScan* scan, const ChannelSet& set, bool withR, BytesOut buffer) {
    SScan_error = SScanError::None;
    if (!scan) return;
    const std::size_t count = scan->entries;
    std::size_t step = withR ? 1 : 0;
    for (std::size_t c = 0; c < 128; ++c) step += set.has(c);
    if (!withR && scan->channelCount == 1 && set.has(0)) step = 1;
    if (step != 0 && count > buffer.size() / step) return Fail(SScanError::OutsideScan);

    if (withR && scan->rChannel) Composer(scan->rChannel, buffer.data() + step - 1, count, step);
    std::size_t place = 0;
    for (std::size_t c = 0; c < static_cast<std::size_t>(scan->channelCount) && place < step; ++c) {
        if (!set.has(c)) continue;
        if (step == 1) {
            MemCopyUp(scan->channels[c], buffer.data(), count);
        } else {
            Composer(scan->channels[c], buffer.data() + place, count, step);
        }
        ++place;
    }
}

void SScan_DecomposeInterleaved(BytesIn buffer, std::size_t bytesPerPixel, std::size_t count,
                                const ChannelSet& set, bool withR, SScan* scan) {
    SScan_error = SScanError::None;
    if (!scan) return;
    const std::size_t step = bytesPerPixel + (withR ? 1 : 0);
    std::size_t wanted = 0;
    for (std::size_t c = 0; c < std::min(bytesPerPixel, ChannelSet_size); ++c) wanted += set.has(c);
    if (wanted > static_cast<std::size_t>(scan->channelCount) || count > scan->allocLength ||
        (step != 0 && count > buffer.size() / step) || (withR && !scan->rChannel)) {
        return Fail(SScanError::OutsideScan);
    }
    scan->entries = count;
    if (withR) Decompose(buffer.data() + bytesPerPixel, scan->rChannel, count, step);
    std::size_t channel = 0;
    for (std::size_t c = 0; c < std::min(bytesPerPixel, ChannelSet_size); ++c) {
        if (!set.has(c)) continue;
        scan->uniChannels.remove(channel);
        if (step == 1) {
            MemCopyUp(buffer.data(), scan->channels[channel++], count);
        } else {
            Decompose(buffer.data() + c, scan->channels[channel++], count, step);
        }
    }
}
