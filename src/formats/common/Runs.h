// Runs of one colour into scans and out of them, whether these hold pixels or runs.
#pragma once

#include "base/FunctionRef.h"
#include "image/SScan.h"

#include <array>
#include <cstddef>
#include <cstdint>

// Fills one line, and never more than that or than the scan's room. The scan's counts are kept up to date.
class RunSink {
public:
    RunSink(SScan& scan, const ChannelSet& selected) : RunSink(scan, selected, scan.length) {}
    RunSink(SScan& scan, const ChannelSet& selected, std::size_t pixels);

    // The colour has all channels of the image; the selected ones are taken. Answers what didn't fit.
    std::size_t Put(std::size_t length, const std::uint8_t* colour);
    std::size_t left() const { return left_; } // pixels

private:
    SScan& scan_;
    std::array<std::uint8_t, ChannelSet_size> sources_; // for each channel of the scan, its place in a colour
    std::size_t channels_ = 0;
    std::size_t next_ = 0; // entry
    std::size_t left_;
};

// The runs of exactly `count` pixels, each as long as the first `channels` channels stay the same, but at
// most `longest`; the colour is at `entry` in the channels. Runs of the scan that are too many are cut, and
// with too few the last is made longer.
void Runs_ForEach(const SScan& scan, std::size_t channels, std::size_t count, std::size_t longest,
                  FunctionRef<void(std::size_t entry, std::size_t length)> take);
