#include "formats/common/Runs.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

// How many bytes equal the first, at most `most`.
std::size_t EqualBytes(const std::uint8_t* bytes, std::size_t most) {
    const std::uint64_t pattern = bytes[0] * std::uint64_t{0x0101010101010101};
    std::size_t count = 0;
    for (; count + 8 <= most; count += 8) {
        const std::uint64_t other =
            LoadNumber<std::uint64_t>(bytes + count, ByteOrder::LittleEndian) ^ pattern;
        if (other != 0) return count + static_cast<std::size_t>(std::countr_zero(other)) / 8;
    }
    while (count < most && bytes[count] == bytes[0]) ++count;
    return count;
}

} // namespace

RunSink::RunSink(SScan& scan, const ChannelSet& selected, std::size_t pixels)
    : scan_(scan), left_(scan.rChannel ? pixels : std::min(pixels, scan.allocLength)) {
    for (std::size_t c = 0; c < ChannelSet_size && channels_ < static_cast<std::size_t>(scan.channelCount);
         ++c) {
        if (!selected.has(c)) continue;
        scan.uniChannels.remove(channels_);
        sources_[channels_++] = static_cast<std::uint8_t>(c);
    }
    scan.length = left_;
    scan.entries = scan.rChannel ? 0 : left_;
}

std::size_t RunSink::Put(std::size_t length, const std::uint8_t* colour) {
    std::size_t taken = std::min(length, left_);
    std::size_t entries = taken;
    if (std::uint8_t* lengths = scan_.rChannel) {
        taken = std::min(taken, 255 * (scan_.allocLength - next_));
        entries = (taken + 254) / 255;
        if (entries > 1) std::memset(lengths + next_, 255, entries - 1);
        if (entries > 0)
            lengths[next_ + entries - 1] = static_cast<std::uint8_t>(taken - 255 * (entries - 1));
        scan_.entries = next_ + entries;
        if (scan_.entries == scan_.allocLength) left_ = taken; // nothing more fits
    }
    for (std::size_t c = 0; c < channels_; ++c) {
        std::uint8_t* to = scan_.channels[c] + next_;
        if (entries == 1) {
            *to = colour[sources_[c]];
        } else {
            std::memset(to, colour[sources_[c]], entries);
        }
    }
    next_ += entries;
    left_ -= taken;
    return length - taken;
}

void Runs_ForEach(const SScan& scan, std::size_t channels, std::size_t count, std::size_t longest,
                  FunctionRef<void(std::size_t entry, std::size_t length)> take) {
    channels = std::min(channels, static_cast<std::size_t>(scan.channelCount));
    const std::uint8_t* lengths = scan.rChannel;
    const std::size_t entries = std::min(lengths ? scan.entries : count, scan.allocLength);
    if (entries == 0 && scan.allocLength == 0) return;

    // Where each channel changes next, so that no byte is looked at twice.
    std::array<std::size_t, ChannelSet_size> changes;
    std::fill_n(changes.begin(), channels, 0);
    for (std::size_t entry = 0; count > 0;) {
        std::size_t end = entries;
        for (std::size_t c = 0; c < channels && entry < entries; ++c) {
            if (changes[c] <= entry)
                changes[c] = entry + EqualBytes(scan.channels[c] + entry, entries - entry);
            end = std::min(end, changes[c]);
        }
        std::size_t length = lengths ? 0 : end - entry;
        for (std::size_t run = entry; lengths && run < end; ++run) length += lengths[run];
        length = end == entries ? count : std::min(length, count);
        count -= length;
        for (; length > longest; length -= longest) take(entry, longest);
        if (length > 0) take(entry, length);
        entry = end;
    }
}
