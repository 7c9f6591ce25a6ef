// Operations on a span of pixels: plain bytes, runs and bits.

#include "image/ScanOpsParts.h"
#include "std/base/libbase/WideVectors.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

// Bits.

// The eight bits from a position on; what lies behind the end of the bytes is 0.
std::uint8_t EightBits(const std::uint8_t* bytes, std::size_t size, std::size_t position) {
    const std::size_t byte = position / 8;
    const unsigned shift = static_cast<unsigned>(position % 8);
    unsigned bits = static_cast<unsigned>(bytes[byte]) << 8;
    if (shift != 0 && byte + 1 < size) bits |= bytes[byte + 1];
    return static_cast<std::uint8_t>(bits << shift >> 8);
}

// Sets the bits of one byte that the mask selects.
void Blend(std::uint8_t& target, std::uint8_t bits, unsigned mask) {
    target = static_cast<std::uint8_t>((target & ~mask) | (bits & mask));
}

// Calls put(byte, mask, offset) for each byte that holds some of the bits x to x + count - 1; the offset is
// that of the byte's first bit from x, and negative in front of it.
template <class Put> void ForBytes(std::size_t x, std::size_t count, Put put) {
    const std::size_t end = x + count;
    for (std::size_t byte = x / 8; byte * 8 < end; ++byte) {
        unsigned mask = 0xFF;
        if (byte * 8 < x) mask &= 0xFFu >> (x - byte * 8);
        if (byte * 8 + 8 > end) mask &= 0xFFu << (byte * 8 + 8 - end);
        put(byte, mask, static_cast<std::int64_t>(byte * 8) - static_cast<std::int64_t>(x));
    }
}

// The source and the target may be one buffer.
void CopyBits(const std::uint8_t* source, std::size_t sourceX, std::uint8_t* target, std::size_t targetX,
              std::size_t count) {
    std::vector<std::uint8_t> copy;
    const std::size_t size = (sourceX + count + 7) / 8;
    if (source == target) {
        copy.assign(source, source + size);
        source = copy.data();
    }
    ForBytes(targetX, count, [&](std::size_t byte, unsigned mask, std::int64_t offset) {
        std::uint8_t bits;
        if (offset < 0) { // the first byte, when the span begins inside it
            const auto before = static_cast<unsigned>(-offset);
            bits = static_cast<std::uint8_t>(EightBits(source, size, sourceX) >> before);
        } else {
            bits = EightBits(source, size, sourceX + static_cast<std::size_t>(offset));
        }
        Blend(target[byte], bits, mask);
    });
}

// Runs.

struct RunPlace {
    std::size_t run = 0;    // the run that holds the pixel; the number of runs behind the last pixel
    std::size_t before = 0; // its pixels in front of that one
};

RunPlace FindRun(const SScan& scan, std::size_t x) {
    const std::uint8_t* lengths = scan.rChannel;
    RunPlace place{0, x};
    while (place.run < scan.entries && place.before >= lengths[place.run])
        place.before -= lengths[place.run++];
    return place;
}

// Makes place for new runs instead of the pixels x to x + count - 1 and gives the first of them; npos, with
// the error raised, when there is none. The new runs have the values of the pixel at x until they get their
// own.
std::size_t OpenRuns(SScan& scan, std::size_t x, std::size_t count, std::size_t runs) {
    const std::size_t old = scan.entries;
    const RunPlace first = old == 0 ? RunPlace{} : FindRun(scan, x);
    const RunPlace last = FindRun(scan, x + count); // what stays behind the gap begins here
    const std::size_t at = first.run + (first.before > 0 ? 1 : 0);
    const std::size_t kept = old - last.run;
    if ((first.run == old && first.before > 0) || at + runs + kept > scan.allocLength) {
        ScanOps_Fail(ScanOpsError::OutsideTarget);
        return npos;
    }
    std::uint8_t* lengths = scan.rChannel;
    const std::size_t tail = kept > 0 ? lengths[last.run] - last.before : 0;
    for (std::size_t c = 0; c < static_cast<std::size_t>(scan.channelCount); ++c) {
        if (ScanOps_Repeated(scan, c)) continue;
        std::uint8_t* values = scan.channels[c];
        const std::uint8_t value = first.run < old ? values[first.run] : 0;
        std::memmove(values + at + runs, values + last.run, kept);
        std::memset(values + at, value, runs);
        scan.uniChannels.remove(c);
    }
    std::memmove(lengths + at + runs, lengths + last.run, kept);
    if (first.before > 0) lengths[first.run] = static_cast<std::uint8_t>(first.before);
    if (kept > 0) lengths[at + runs] = static_cast<std::uint8_t>(tail);
    scan.entries = at + runs + kept;
    return at;
}

// The runs of a span of the source, instead of a span of the target.
bool CopyRuns(const SScan& source, SScan& target, std::size_t channels, std::size_t sourceX,
              std::size_t targetX, std::size_t count) {
    const RunPlace first = FindRun(source, sourceX);
    const RunPlace last = FindRun(source, sourceX + count - 1);
    if (last.run >= source.entries) {
        ScanOps_Fail(ScanOpsError::OutsideSource);
        return false;
    }
    const std::size_t runs = last.run - first.run + 1;

    // Opening the gap moves the runs of a scan that is source and target.
    Owned<SScan> copy;
    const SScan* from = &source;
    std::size_t offset = first.run;
    if (from == &target) {
        copy = SScan_Create(source.channelCount, runs, true);
        if (!copy) return false;
        for (std::size_t c = 0; c < channels; ++c) {
            std::memcpy(copy->channels[c], source.channels[c] + offset, runs);
        }
        std::memcpy(copy->rChannel, source.rChannel + offset, runs);
        from = copy;
        offset = 0;
    }
    const std::uint8_t* lengths = from->rChannel + offset;
    const std::size_t firstLength = std::min<std::size_t>(count, lengths[0] - first.before);

    const std::size_t at = OpenRuns(target, targetX, count, runs);
    if (at == npos) return false;
    for (std::size_t c = 0; c < channels; ++c) {
        std::memcpy(target.channels[c] + at, from->channels[c] + offset, runs);
    }
    std::memcpy(target.rChannel + at, lengths, runs);
    target.rChannel[at] = static_cast<std::uint8_t>(firstLength);
    if (runs > 1) target.rChannel[at + runs - 1] = static_cast<std::uint8_t>(last.before + 1);
    return true;
}

// Blending. Plain loops over bytes that the compiler turns into vector code.

// x / 255 for products of two bytes, in 16 bits.
std::uint16_t By255(std::uint16_t x) {
    return static_cast<std::uint16_t>((x + 1 + (x >> 8)) >> 8);
}

std::uint8_t Mix(std::uint8_t below, std::uint8_t above, std::uint8_t opacity) {
    return static_cast<std::uint8_t>(
        By255(static_cast<std::uint16_t>(below * (255 - opacity) + above * opacity)));
}

WIDE_VECTORS void BlendPixels(const std::uint8_t* source, std::uint8_t* target, std::size_t count,
                              std::uint8_t opacity) {
    for (std::size_t i = 0; i < count; ++i) target[i] = Mix(target[i], source[i], opacity);
}

WIDE_VECTORS void BlendMasked(const std::uint8_t* source, std::uint8_t* target, const std::uint8_t* mask,
                              std::size_t count, std::uint8_t opacity) {
    for (std::size_t i = 0; i < count; ++i) {
        const auto a = static_cast<std::uint8_t>(By255(static_cast<std::uint16_t>(mask[i] * opacity)));
        target[i] = Mix(target[i], source[i], a);
    }
}

constexpr std::size_t windowBlock = 1024;

// 255 for each pixel whose channels all lie between low and high.
void InsideWindow(const SScan& scan, std::size_t channels, std::size_t x, std::size_t count,
                  ChannelValues high, ChannelValues low, std::uint8_t* inside) {
    std::memset(inside, 255, count);
    for (std::size_t c = 0; c < channels; ++c) {
        const std::uint8_t* pixel = scan.channels[c] + x;
        const std::uint8_t from = low[c], to = high[c];
        for (std::size_t i = 0; i < count; ++i) {
            inside[i] &= static_cast<std::uint8_t>(-(pixel[i] >= from && pixel[i] <= to));
        }
    }
}

// Do the spans lie in the buffers? Raises when not.
bool Inside(const SScan& source, const SScan& target, std::int64_t sourceX, std::int64_t targetX,
            std::int64_t count) {
    const auto size = [](const SScan& scan) { return static_cast<std::int64_t>(scan.allocLength); };
    if (sourceX < 0 || targetX < 0 || count < 0) {
        ScanOps_Fail(ScanOpsError::IllegalRange);
    } else if (sourceX > size(source) || count > size(source) - sourceX) {
        ScanOps_Fail(ScanOpsError::OutsideSource);
    } else if (targetX > size(target) || count > size(target) - targetX) {
        ScanOps_Fail(ScanOpsError::OutsideTarget);
    } else {
        return true;
    }
    return false;
}

void MergeBits(const SScan& source, SScan& target, std::int64_t sourceX, std::int64_t targetX,
               std::int64_t count) {
    const auto left = [](const SScan& scan, std::int64_t x) {
        return 8 * static_cast<std::int64_t>(scan.allocLength) - x;
    };
    count = std::min({count, left(source, sourceX), left(target, targetX)});
    if (count < 1) return ScanOps_Fail(ScanOpsError::IllegalRange);
    const auto from = static_cast<std::size_t>(sourceX), to = static_cast<std::size_t>(targetX);
    const auto pixels = static_cast<std::size_t>(count);
    const std::size_t channels = ScanOps_CommonChannels(source, target);
    for (std::size_t c = 0; c < channels; ++c) {
        CopyBits(source.channels[c], from, target.channels[c], to, pixels);
        target.uniChannels.remove(c);
    }
    if (to + pixels > target.bitPixels) {
        target.bitPixels = to + pixels;
        target.length = target.entries = (to + pixels + 7) / 8;
    }
}

} // namespace

void ScanOps_Merge(const SScan* source, SScan* target, std::int64_t sourceX, std::int64_t targetX,
                   std::int64_t count) {
    ScanOps_error = ScanOpsError::None;
    if (!source || !target) return ScanOps_Fail(ScanOpsError::NullScan);
    if (sourceX < 0 || targetX < 0 || count < 0) return ScanOps_Fail(ScanOpsError::IllegalRange);
    if (!source->eightBit && !target->eightBit) return MergeBits(*source, *target, sourceX, targetX, count);

    const auto sourceSize = static_cast<std::int64_t>(source->allocLength);
    const auto targetSize = static_cast<std::int64_t>(target->allocLength);
    if (sourceX >= sourceSize) return ScanOps_Fail(ScanOpsError::OutsideSource);
    if (targetX >= targetSize) return ScanOps_Fail(ScanOpsError::OutsideTarget);
    count = std::min({count, sourceSize - sourceX, targetSize - targetX});
    if (count < 1) return ScanOps_Fail(ScanOpsError::IllegalRange);

    const auto from = static_cast<std::size_t>(sourceX), to = static_cast<std::size_t>(targetX);
    const auto pixels = static_cast<std::size_t>(count);
    const std::size_t channels = ScanOps_CommonChannels(*source, *target);
    if (source->rChannel && target->rChannel) {
        if (!CopyRuns(*source, *target, channels, from, to, pixels)) return;
    } else if (!source->rChannel && !target->rChannel) {
        for (std::size_t c = 0; c < channels; ++c) {
            std::memmove(target->channels[c] + to, source->channels[c] + from, pixels);
            target->uniChannels.remove(c);
        }
        target->entries = std::max(target->entries, to + pixels);
    }
    target->length = std::max(target->length, to + pixels);
}

void ScanOps_TranspMerge(const SScan* source, SScan* target, std::int64_t sourceX, std::int64_t targetX,
                         std::int64_t count, ChannelValues transparency) {
    ScanOps_error = ScanOpsError::None;
    if (!source || !target) return ScanOps_Fail(ScanOpsError::NullScan);
    const auto visited =
        transparency.first(std::min(transparency.size(), static_cast<std::size_t>(source->channelCount)));
    const bool transparent =
        std::any_of(visited.begin(), visited.end(), [](std::uint8_t t) { return t != 0; });
    if (!transparent && !source->hasMask) {
        return ScanOps_Merge(source, target, sourceX, targetX, count);
    }
    if (!Inside(*source, *target, sourceX, targetX, count)) return;

    const auto pixels = static_cast<std::size_t>(count);
    const auto maskChannel = static_cast<std::size_t>(source->maskChannel);
    const std::size_t channels = std::min(maskChannel, ScanOps_CommonChannels(*source, *target));
    for (std::size_t c = 0; c < channels; ++c) {
        const std::uint8_t* from = source->channels[c] + sourceX;
        std::uint8_t* to = target->channels[c] + targetX;
        const auto opacity = static_cast<std::uint8_t>(255 - (c < visited.size() ? visited[c] : 0));
        if (opacity == 0) continue;
        target->uniChannels.remove(c);
        if (source->hasMask) {
            BlendMasked(from, to, source->channels[maskChannel] + sourceX, pixels, opacity);
        } else {
            BlendPixels(from, to, pixels, opacity);
        }
    }
}

void ScanOps_CutMerge(const SScan* source, SScan* target, std::int64_t sourceX, std::int64_t targetX,
                      std::int64_t count, ChannelValues weight, ChannelValues high, ChannelValues low) {
    ScanOps_error = ScanOpsError::None;
    if (!source || !target) return ScanOps_Fail(ScanOpsError::NullScan);
    if (!Inside(*source, *target, sourceX, targetX, count)) return;
    const auto channels = static_cast<std::size_t>(source->channelCount);
    if (std::min({weight.size(), high.size(), low.size()}) < channels) {
        return ScanOps_Fail(ScanOpsError::NoSuchChannel);
    }
    const std::size_t common = ScanOps_CommonChannels(*source, *target);
    std::uint8_t inside[windowBlock];
    for (std::size_t start = 0; start < static_cast<std::size_t>(count); start += windowBlock) {
        const std::size_t pixels = std::min(windowBlock, static_cast<std::size_t>(count) - start);
        const std::size_t x = static_cast<std::size_t>(sourceX) + start;
        InsideWindow(*source, channels, x, pixels, high, low, inside);
        for (std::size_t c = 0; c < common; ++c) {
            const std::uint8_t* from = source->channels[c] + x;
            std::uint8_t* to = target->channels[c] + targetX + start;
            const unsigned w = weight[c];
            for (std::size_t i = 0; i < pixels; ++i) {
                const unsigned mixed = (w * to[i] + from[i] * (256 - w)) / 256;
                to[i] = static_cast<std::uint8_t>(inside[i] != 0 ? mixed : to[i]);
            }
            target->uniChannels.remove(c);
        }
    }
}

void ScanOps_SeparationIntoMask(const SScan* scan, SScan* maskScan, ChannelValues high, ChannelValues low) {
    ScanOps_error = ScanOpsError::None;
    if (!scan || !maskScan) return ScanOps_Fail(ScanOpsError::NullScan);
    if (!maskScan->hasMask) return ScanOps_Fail(ScanOpsError::NoMask);
    if (scan->length != maskScan->length) return ScanOps_Fail(ScanOpsError::DifferentLengths);
    const auto channels = static_cast<std::size_t>(scan->maskChannel);
    if (std::min(high.size(), low.size()) < channels) return ScanOps_Fail(ScanOpsError::NoSuchChannel);

    const auto maskChannel = static_cast<std::size_t>(maskScan->channelCount - 1);
    std::uint8_t* mask = maskScan->channels[maskChannel];
    std::uint8_t inside[windowBlock];
    for (std::size_t start = 0; start < scan->length; start += windowBlock) {
        const std::size_t pixels = std::min(windowBlock, scan->length - start);
        InsideWindow(*scan, channels, start, pixels, high, low, inside);
        for (std::size_t i = 0; i < pixels; ++i) mask[start + i] &= static_cast<std::uint8_t>(~inside[i]);
    }
    maskScan->uniChannels.remove(maskChannel);
}

void ScanOps_MergeMask(const std::uint8_t* a, const std::uint8_t* b, std::size_t count,
                       std::uint8_t* result) {
    ScanOps_error = ScanOpsError::None;
    if (!a || !b || !result) return ScanOps_Fail(ScanOpsError::NullScan);
    for (std::size_t i = 0; i < count; ++i)
        result[i] = static_cast<std::uint8_t>(By255(static_cast<std::uint16_t>(a[i] * b[i])));
}

void ScanOps_CopyScanPart(const SScan* source, SScan* target, std::int32_t channels, std::int64_t sourceX,
                          std::int64_t targetX, std::int64_t count) {
    ScanOps_error = ScanOpsError::None;
    if (!source || !target) return ScanOps_Fail(ScanOpsError::NullScan);
    if (sourceX < 0 || targetX < 0 || count < 0) return ScanOps_Fail(ScanOpsError::IllegalRange);
    const bool runs = source->rChannel != nullptr;
    if (runs != (target->rChannel != nullptr)) return ScanOps_Fail(ScanOpsError::OnlyOneHasRuns);
    if (source->eightBit != target->eightBit) return ScanOps_Fail(ScanOpsError::DifferentDepths);
    const bool bits = !source->eightBit;
    const auto sourceSize = static_cast<std::int64_t>(bits ? source->bitPixels : source->length);
    const auto targetSize = static_cast<std::int64_t>(target->allocLength) * (bits ? 8 : 1);
    if (sourceX > sourceSize || count > sourceSize - sourceX)
        return ScanOps_Fail(ScanOpsError::OutsideSource);
    if (targetX > targetSize || count > targetSize - targetX)
        return ScanOps_Fail(ScanOpsError::OutsideTarget);
    if (count == 0 || channels <= 0) return;

    const auto from = static_cast<std::size_t>(sourceX), to = static_cast<std::size_t>(targetX);
    const auto pixels = static_cast<std::size_t>(count);
    const std::size_t common =
        std::min(static_cast<std::size_t>(channels), ScanOps_CommonChannels(*source, *target));
    if (runs) {
        CopyRuns(*source, *target, common, from, to, pixels);
        return;
    }
    for (std::size_t c = 0; c < common; ++c) {
        if (bits) {
            CopyBits(source->channels[c], from, target->channels[c], to, pixels);
        } else {
            std::memmove(target->channels[c] + to, source->channels[c] + from, pixels);
        }
        target->uniChannels.remove(c);
    }
}

void ScanOps_FillScanPart(SScan* scan, std::int32_t channels, std::int64_t x, std::int64_t count,
                          ChannelValues values) {
    ScanOps_error = ScanOpsError::None;
    if (!scan) return ScanOps_Fail(ScanOpsError::NullScan);
    if (channels <= 0 || x < 0 || count < 0) return ScanOps_Fail(ScanOpsError::IllegalRange);
    if (channels >= std::int32_t{ChannelSet_size} || values.size() < static_cast<std::size_t>(channels)) {
        return ScanOps_Fail(ScanOpsError::NoSuchChannel);
    }
    const std::int64_t size = static_cast<std::int64_t>(scan->allocLength) * (scan->eightBit ? 1 : 8);
    if (x > size || count > size - x) return ScanOps_Fail(ScanOpsError::OutsideTarget);
    if (count == 0) return;

    const auto from = static_cast<std::size_t>(x), pixels = static_cast<std::size_t>(count);
    const auto common = static_cast<std::size_t>(std::min(channels, scan->channelCount));
    std::size_t at = 0, length = 0;
    if (scan->eightBit && scan->rChannel) {
        length = (pixels + 254) / 255;
        at = OpenRuns(*scan, from, pixels, length);
        if (at == npos) return;
        std::memset(scan->rChannel + at, 255, length - 1);
        scan->rChannel[at + length - 1] = static_cast<std::uint8_t>(pixels - 255 * (length - 1));
    } else {
        at = from;
        length = pixels;
    }
    for (std::size_t c = 0; c < common; ++c) {
        std::uint8_t* bytes = scan->channels[c];
        scan->uniChannels.remove(c);
        if (scan->eightBit) {
            std::memset(bytes + at, values[c], length);
        } else {
            const std::uint8_t bits = values[c] >= 128 ? 255 : 0;
            ForBytes(from, pixels,
                     [&](std::size_t byte, unsigned mask, std::int64_t) { Blend(bytes[byte], bits, mask); });
        }
    }
}

void ScanOps_AppendRun(SScan* scan, std::size_t length, ChannelValues values) {
    ScanOps_error = ScanOpsError::None;
    if (!scan || !scan->rChannel) return ScanOps_Fail(ScanOpsError::NullScan);
    const auto channels = static_cast<std::size_t>(scan->channelCount);
    if (values.size() < channels) return ScanOps_Fail(ScanOpsError::NoSuchChannel);
    const std::size_t runs = (length + 254) / 255;
    if (runs > scan->allocLength - std::min(scan->entries, scan->allocLength)) {
        return ScanOps_Fail(ScanOpsError::OutsideTarget);
    }
    for (; length > 0; ++scan->entries) {
        const std::size_t part = std::min<std::size_t>(length, 255);
        for (std::size_t c = 0; c < channels; ++c) scan->channels[c][scan->entries] = values[c];
        scan->rChannel[scan->entries] = static_cast<std::uint8_t>(part);
        length -= part;
    }
    scan->uniChannels = {};
}
