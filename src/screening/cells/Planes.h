// A threshold raster while it is worked on: plain bytes, where an image buffer may be a file.
#pragma once

#include "image/SImagBuf.h"
#include "screening/cells/SHlfGen.h"

#include <cstdint>
#include <span>
#include <vector>

class Planes {
public:
    Planes() = default; // none; also what a size gives that is empty, or too large for the memory
    Planes(SHlfGenSize size, std::int32_t channels, std::uint8_t fill = 0);
    explicit Planes(SImagBuf* buffer);
    Owned<SImagBuf> ToBuffer() const; // null for none, and when the disk is full

    explicit operator bool() const { return channels_ > 0; }
    SHlfGenSize size() const { return size_; }
    std::int32_t width() const { return size_.x; }
    std::int32_t height() const { return size_.y; }
    std::int32_t channels() const { return channels_; }
    void KeepChannels(std::int32_t count) { channels_ = count; } // the first ones

    std::uint8_t* row(std::int32_t y, std::int32_t channel = 0) { return &bytes_[Offset(y, channel)]; }
    const std::uint8_t* row(std::int32_t y, std::int32_t channel = 0) const {
        return &bytes_[Offset(y, channel)];
    }
    std::span<const std::uint8_t> plane(std::int32_t channel) const {
        return {row(0, channel), Offset(0, 1)};
    }

    void GetRow(std::int32_t y, SScan& scan) const;
    void PutRow(std::int32_t y, const SScan& scan);
    Owned<SScan> MakeScan() const;

private:
    std::size_t Offset(std::int32_t y, std::int32_t channel) const {
        return static_cast<std::size_t>((std::int64_t{channel} * size_.y + y) * size_.x);
    }

    SHlfGenSize size_;
    std::int32_t channels_ = 0;
    std::vector<std::uint8_t> bytes_;
};

// Rounded down, and the remainder that goes with it: cells repeat in all directions.
constexpr std::int64_t FloorDiv(std::int64_t a, std::int64_t b) {
    return a / b - (a % b != 0 && (a < 0) != (b < 0));
}
constexpr std::int32_t Wrapped(std::int64_t position, std::int32_t period) {
    const std::int64_t rest = position % period;
    return static_cast<std::int32_t>(rest < 0 ? rest + period : rest);
}

// Like std::floor, without its call, for what is known to fit.
constexpr std::int32_t FloorToInt(double value) {
    const auto whole = static_cast<std::int32_t>(value);
    return whole - (value < whole);
}
