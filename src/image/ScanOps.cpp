#include "image/ScanOps.h"

#include "base/memory/BStorage.h"
#include "base/messages/Messages.h"
#include "image/ScanOpsParts.h"
#include "std/base/libbase/Memory.h"

#include <algorithm>
#include <bit>
#include <cstring>

constinit ScanOpsError ScanOps_error = ScanOpsError::None;
constinit std::uint8_t* ScanOps_tmpBuffer = nullptr;
constinit std::size_t ScanOps_tmpBufferSize = 0;
constinit const std::uint8_t* ScanOps_whiteBuffer = nullptr;
constinit const std::uint8_t* ScanOps_blackBuffer = nullptr;

namespace {

constinit bool done = false;
constinit SScan* whiteScan = nullptr; // these live as long as the process
constinit SScan* blackScan = nullptr;

void ReplaceTmpBuffer(std::size_t size) {
    BStorage_DEALLOCATE(ScanOps_tmpBuffer, ScanOps_tmpBufferSize);
    BStorage_ALLOCATE(ScanOps_tmpBuffer, size);
    ScanOps_tmpBufferSize = ScanOps_tmpBuffer ? size : 0;
}

SScan* PlainScan(std::uint8_t value, const std::uint8_t*& buffer) {
    Owned<SScan> scan = SScan_Create(1, ScanOps_plainSize, false);
    if (!scan) return nullptr;
    std::memset(scan->channels[0], value, ScanOps_plainSize);
    buffer = scan->channels[0];
    return scan.release();
}

// The last pixel comes first. The unused bits of the last byte go out of the way before.
void MirrorBits(const std::uint8_t* source, std::uint8_t* target, std::size_t bytes, std::size_t pixels) {
    const unsigned unused = static_cast<unsigned>((8 - pixels % 8) % 8);
    if (unused != 0) {
        for (std::size_t i = bytes; i-- > 0;) {
            const unsigned before = i > 0 ? source[i - 1] : 0u;
            target[i] = static_cast<std::uint8_t>((before << 8 | source[i]) >> unused);
        }
    } else if (source != target) {
        std::memcpy(target, source, bytes);
    }
    std::reverse(target, target + bytes);
    for (std::size_t i = 0; i < bytes; ++i) target[i] = MirroredBits(target[i]);
}

// Runs of a scan, factor times as long.
void EnlargeRuns(const SScan& source, SScan& target, std::size_t factor) {
    const std::uint8_t* lengths = source.rChannel;
    std::size_t runs = 0;
    for (std::size_t run = 0; run < source.entries; ++run) runs += (lengths[run] * factor + 254) / 255;
    if (runs > target.allocLength) return ScanOps_Fail(ScanOpsError::OutsideTarget);

    // From the end, so that both scans may be one: the new runs never overtake the old ones.
    const std::size_t channels = ScanOps_CommonChannels(source, target);
    std::size_t place = runs;
    for (std::size_t run = source.entries; run-- > 0;) {
        const std::size_t length = lengths[run] * factor;
        const std::size_t pieces = (length + 254) / 255;
        place -= pieces;
        for (std::size_t c = 0; c < channels; ++c) {
            std::memset(target.channels[c] + place, source.channels[c][run], pieces);
        }
        if (pieces == 0) continue;
        std::memset(target.rChannel + place, 255, pieces - 1);
        target.rChannel[place + pieces - 1] = static_cast<std::uint8_t>(length - 255 * (pieces - 1));
    }
    target.length = factor * source.length;
    target.entries = runs;
}

} // namespace

void ScanOps_Body() {
    if (done) return;
    done = true;
    BStorage_Body();
    Messages_Body();
    if (ScanOps_tmpBufferSize < ScanOps_plainSize) ReplaceTmpBuffer(ScanOps_plainSize);
    whiteScan = PlainScan(255, ScanOps_whiteBuffer);
    blackScan = PlainScan(0, ScanOps_blackBuffer);
}

void ScanOps_Fail(ScanOpsError code) {
    ScanOps_error = code;
    Messages_Error("ScanOps", static_cast<std::uint32_t>(code));
}

void ScanOps_SetNeededTmpBufferSize(std::size_t size) {
    if (size > ScanOps_tmpBufferSize) ReplaceTmpBuffer(std::max(size / 100 * 110 + 1, ScanOps_plainSize));
}

Owned<SScan> ScanOps_WhiteScan() {
    ScanOps_Body();
    return SScan_Fork(whiteScan, {0});
}
Owned<SScan> ScanOps_BlackScan() {
    ScanOps_Body();
    return SScan_Fork(blackScan, {0});
}

void ScanOps_Assign(const SScan* source, SScan* target) {
    ScanOps_MirrorOrCopy(source, {}, target);
}
void ScanOps_Mirror(const SScan* source, SScan* target) {
    ScanOps_MirrorOrCopy(source, SScan_maxChannelSet, target);
}

void ScanOps_MirrorOrCopy(const SScan* source, const ChannelSet& mirrored, SScan* target) {
    ScanOps_error = ScanOpsError::None;
    if (!source || !target) return ScanOps_Fail(ScanOpsError::NullScan);
    const bool bits = !source->eightBit && !target->eightBit;
    const std::size_t count = bits ? source->length : source->entries;
    if (count > target->allocLength) return ScanOps_Fail(ScanOpsError::OutsideTarget);
    target->entries = source->entries;
    target->length = source->length;
    if (count == 0) return;

    const std::size_t channels = ScanOps_CommonChannels(*source, *target);
    for (std::size_t c = 0; c < channels; ++c) {
        if (ScanOps_Repeated(*target, c)) continue;
        const std::uint8_t* from = source->channels[c];
        std::uint8_t* to = target->channels[c];
        target->uniChannels.remove(c);
        if (!mirrored.has(c)) {
            if (from != to) std::memcpy(to, from, count);
        } else if (bits) {
            MirrorBits(from, to, count, source->bitPixels);
        } else {
            Mirror(from, to, count);
        }
    }
    if (bits || !source->rChannel || !target->rChannel) return;
    if (mirrored.has(0)) {
        Mirror(source->rChannel, target->rChannel, count);
    } else {
        MemMove(source->rChannel, target->rChannel, count);
    }
}

void ScanOps_Invert(SScan* scan) {
    if (!scan || scan->entries == 0) return;
    for (std::size_t c = 0; c < static_cast<std::size_t>(scan->channelCount); ++c) {
        scan->uniChannels.remove(c);
        Invert(scan->channels[c], scan->eightBit ? scan->entries : scan->length);
    }
}

void ScanOps_InvertAndMirror(SScan* scan) {
    ScanOps_error = ScanOpsError::None;
    if (!scan) return ScanOps_Fail(ScanOpsError::NullScan);
    for (std::size_t c = 0; c < static_cast<std::size_t>(scan->channelCount); ++c) {
        if (ScanOps_Repeated(*scan, c)) continue;
        scan->uniChannels.remove(c);
        Mirror(scan->channels[c], scan->channels[c], scan->entries);
        Invert(scan->channels[c], scan->entries);
    }
    if (scan->rChannel) Mirror(scan->rChannel, scan->rChannel, scan->entries);
}

void ScanOps_FastShrink(const SScan* source, SScan* target, std::size_t factor) {
    ScanOps_error = ScanOpsError::None;
    if (!source || !target) return ScanOps_Fail(ScanOpsError::NullScan);
    factor = std::max<std::size_t>(factor, 1);
    const std::size_t count = (source->entries + factor - 1) / factor;
    if (count > target->allocLength) return ScanOps_Fail(ScanOpsError::OutsideTarget);
    const std::size_t channels = ScanOps_CommonChannels(*source, *target);
    for (std::size_t c = 0; c < channels; ++c) {
        if (ScanOps_Repeated(*target, c)) continue;
        target->uniChannels.remove(c);
        Decompose(source->channels[c], target->channels[c], count, factor); // upwards: both may be one
    }
    target->length = target->entries = count;
}

void ScanOps_FastEnlarge(const SScan* source, SScan* target, std::size_t factor) {
    ScanOps_error = ScanOpsError::None;
    if (!source || !target) return ScanOps_Fail(ScanOpsError::NullScan);
    const std::size_t channels = ScanOps_CommonChannels(*source, *target);
    for (std::size_t c = 0; c < channels; ++c) target->uniChannels.remove(c);
    if (source->rChannel && target->rChannel) return EnlargeRuns(*source, *target, factor);

    const std::size_t count = source->entries;
    if (factor != 0 && count > target->allocLength / factor) return ScanOps_Fail(ScanOpsError::OutsideTarget);
    for (std::size_t c = 0; c < channels; ++c) {
        if (ScanOps_Repeated(*target, c)) continue;
        const std::uint8_t* from = source->channels[c];
        std::uint8_t* to = target->channels[c];
        for (std::size_t i = count; i-- > 0;) { // from the end, so that both may be one
            const std::uint8_t pixel = from[i];
            for (std::size_t j = 0; j < factor; ++j) to[i * factor + j] = pixel;
        }
    }
    target->length = target->entries = count * factor;
}

void ScanOps_Expand1to8(BytesIn bits, BytesOut pixels) {
    const auto* from = reinterpret_cast<const std::uint8_t*>(bits.data());
    auto* to = reinterpret_cast<std::uint8_t*>(pixels.data());
    const std::size_t count = std::min(pixels.size(), bits.size() * 8);
    const std::size_t whole = count / 8;
    for (std::size_t i = 0; i < whole; ++i) {
        // Each bit into a byte of its own, the highest into the first in memory; then 1 into 255.
        static_assert(std::endian::native == std::endian::little);
        const std::uint64_t spread = (from[i] * 0x8040201008040201ull) >> 7 & 0x0101010101010101ull;
        const std::uint64_t eight = spread * 255;
        std::memcpy(to + 8 * i, &eight, 8);
    }
    for (std::size_t i = 8 * whole; i < count; ++i) to[i] = (from[i / 8] << i % 8 & 0x80) != 0 ? 255 : 0;
}

void ScanOps_BlackAndWhiteExport(SScan* scan) {
    if (!scan) return;
    for (std::size_t c = 0; c < static_cast<std::size_t>(scan->maskChannel); ++c) {
        std::uint8_t* pixel = scan->channels[c];
        scan->uniChannels.remove(c);
        for (std::size_t i = 0; i < scan->entries; ++i) {
            pixel[i] = static_cast<std::uint8_t>(pixel[i] + (pixel[i] == 254) - (pixel[i] == 1));
        }
    }
}

bool ScanOps_IsWhite(const SScan* scan, std::int32_t channel, std::uint8_t threshold) {
    ScanOps_error = ScanOpsError::None;
    if (!scan || channel < 0 || channel >= scan->channelCount) {
        ScanOps_Fail(scan ? ScanOpsError::NoSuchChannel : ScanOpsError::NullScan);
        return false;
    }
    const std::uint8_t* pixel = scan->channels[static_cast<std::size_t>(channel)];
    std::size_t count = scan->entries;
    if (count == 0) return true;
    if (!scan->eightBit) { // the last byte may be used in part
        const std::size_t whole = scan->bitPixels / 8;
        const unsigned rest = static_cast<unsigned>(scan->bitPixels % 8);
        if (rest != 0 && pixel[whole] >> (8 - rest) != 0xFF >> (8 - rest)) return false;
        count = whole;
        threshold = 255;
    }
    constexpr std::size_t block = 1024; // whole blocks, as a loop that may end anywhere is a slow one
    for (std::size_t start = 0; start < count; start += block) {
        const std::size_t end = std::min(count, start + block);
        std::uint8_t lowest = 255;
        for (std::size_t i = start; i < end; ++i) lowest = std::min(lowest, pixel[i]);
        if (lowest < threshold) return false;
    }
    return true;
}

std::int64_t ScanOps_First0Bit(const SScan* scan, std::int32_t channel, bool fromStart) {
    ScanOps_error = ScanOpsError::None;
    if (!scan || channel < 0 || channel >= scan->channelCount) {
        ScanOps_Fail(scan ? ScanOpsError::NoSuchChannel : ScanOpsError::NullScan);
        return -1;
    }
    const std::uint8_t* bytes = scan->channels[static_cast<std::size_t>(channel)];
    if (scan->entries == 0) return -1;
    const auto distance = [&](std::size_t count, auto coloured) -> std::int64_t {
        for (std::size_t i = 0; i < count; ++i) {
            if (coloured(fromStart ? i : count - 1 - i)) return static_cast<std::int64_t>(i);
        }
        return -1;
    };
    if (scan->eightBit) return distance(scan->entries, [&](std::size_t i) { return bytes[i] < 128; });
    return distance(scan->bitPixels, [&](std::size_t i) { return (bytes[i / 8] << i % 8 & 0x80) == 0; });
}
