// One row or column of an image: a buffer of pixels for each channel.
//
// Buffers are shared. A fork shows some channels of another scan and a subsection fork a range of its pixels,
// without copying; the buffers live as long as the last scan that shows them. Bytes are 255 for white; 1-bit
// pixels are packed from the highest bit on.
//
// Failures are raised in section "SScan" and left in SScan_error.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "image/ChannelSet.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

enum class SScanError : std::uint8_t {
    None = 0,
    TargetHasMask = 1,
    ScanHasMask = 2,
    CannotUncompress = 3,
    CannotCompress = 4,
    TooManyChannels = 5,
    CannotAddMask = 6,
    OutsideScan = 7
};
extern SScanError SScan_error;

// The bytes of one channel; used like a pointer to the first of them.
class SScanChannel {
public:
    SScanChannel() = default;
    explicit SScanChannel(std::shared_ptr<std::uint8_t> bytes) : bytes_(std::move(bytes)) {}
    operator std::uint8_t*() const { return bytes_.get(); }
    SScanChannel from(std::size_t offset) const { // the same storage, further on
        return SScanChannel(std::shared_ptr<std::uint8_t>(bytes_, bytes_.get() + offset));
    }

private:
    std::shared_ptr<std::uint8_t> bytes_;
};

struct SScan {
    std::array<SScanChannel, ChannelSet_size> channels;
    std::int32_t channelCount = 0;
    bool hasMask = false;         // the last channel is one
    std::int32_t maskChannel = 0; // the number of channels without it
    std::size_t allocLength = 0;  // bytes behind each channel
    std::size_t length = 0;       // pixels; bytes of a 1-bit scan
    std::size_t entries = 0;      // valid bytes of each channel: the number of runs, when there are runs
    SScanChannel rChannel;        // lengths of the runs (1 to 255), or one more byte for each pixel
    bool eightBit = true;
    std::size_t bitPixels = 0; // of a 1-bit scan

    // Channels that hold their first byte throughout. Readers set it, and others then fill instead of
    // copying, so whoever writes other pixels into a channel takes it out.
    ChannelSet uniChannels;
};
void Free(SScan* scan) noexcept;

inline constexpr ChannelSet SScan_maxChannelSet = [] {
    ChannelSet all;
    for (std::size_t channel = 0; channel < ChannelSet_size; ++channel) all.add(channel);
    return all;
}();
void SScan_GetChannelSet(std::int32_t count, ChannelSet& set); // the first ones

// The pixels of a new scan are undefined. Null, with an error raised, when it can't be made.
Owned<SScan> SScan_Create(std::int32_t channels, std::size_t length, bool withRuns);
Owned<SScan> SScan_Create1Bit(std::int32_t channels, std::size_t pixels);
void SScan_Destroy(Owned<SScan>& scan);

void SScan_AddChannels(SScan* scan, std::int32_t count);
void SScan_AddMask(SScan* scan);
void SScan_RemoveChannels(SScan* scan, std::int32_t count); // the last ones
void SScan_AddRChannel(SScan* scan);
void SScan_RemoveRChannel(SScan* scan);

// Sharing. A fork has the length of the source's buffers and bytes as pixels, whatever the source says;
// callers set the length and the depth that they need.
Owned<SScan> SScan_Fork(const SScan* source, const ChannelSet& set);
Owned<SScan> SScan_SubsectionFork(const SScan* source, const ChannelSet& set, std::size_t start,
                                  std::size_t count); // null outside the source's buffers
void SScan_UnforkSubsection(Owned<SScan>& window);
void SScan_Join(SScan* target, const SScan* source, const ChannelSet& set);
void SScan_JoinRChannel(SScan* target, const SScan* source);

// Runs of equal pixels. Source and target may be one scan.
void SScan_Compress(const SScan* source, SScan* target);
void SScan_Uncompress(const SScan* source, SScan* target);

// Pixel by pixel in one buffer. With R, its byte is the last of each group.
void SScan_ComposeInterleaved(const SScan* scan, const ChannelSet& set, bool withR, BytesOut buffer);
void SScan_DecomposeInterleaved(BytesIn buffer, std::size_t bytesPerPixel, std::size_t count,
                                const ChannelSet& set, bool withR, SScan* scan);
