#include "screening/cells/Planes.h"

#include "base/messages/Messages.h"
#include "image/SScan.h"

#include <algorithm>
#include <new>

namespace {

constexpr double mostBytes = 1 << 30;

} // namespace

Planes::Planes(SHlfGenSize size, std::int32_t channels, std::uint8_t fill) {
    const double count = static_cast<double>(size.x) * size.y * channels;
    if (size.x < 1 || size.y < 1 || channels < 1 || count > mostBytes) return;
    try {
        bytes_.assign(static_cast<std::size_t>(count), fill);
    } catch (const std::bad_alloc&) {
        return;
    }
    size_ = size;
    channels_ = channels;
}

Planes::Planes(SImagBuf* buffer) {
    if (!buffer) return;
    SHlfGenSize size;
    std::int32_t channels = 0;
    SImagBuf_Query(buffer, size.x, size.y, channels);
    Planes planes(size, channels);
    if (!planes) return;
    const Owned<SScan> scan = planes.MakeScan();
    if (!scan) return;
    for (std::int32_t y = 0; y < size.y; ++y) {
        SImagBuf_GetRow(buffer, 0, y, size.x, scan);
        if (SImagBuf_error != SImagBufError::None) return;
        planes.PutRow(y, *scan);
    }
    *this = std::move(planes);
}

Owned<SImagBuf> Planes::ToBuffer() const {
    if (!*this) return nullptr;
    const ErrorLevel level;
    Owned<SImagBuf> buffer = SImagBuf_Create(size_.x, size_.y, channels_);
    const Owned<SScan> scan = MakeScan();
    if (!buffer || !scan) return nullptr;
    for (std::int32_t y = 0; y < size_.y; ++y) {
        GetRow(y, *scan);
        SImagBuf_PutRow(buffer, 0, y, size_.x, scan);
        if (SImagBuf_error != SImagBufError::None) return nullptr;
    }
    return buffer;
}

void Planes::GetRow(std::int32_t y, SScan& scan) const {
    for (std::int32_t channel = 0; channel < channels_; ++channel)
        std::copy_n(row(y, channel), size_.x, static_cast<std::uint8_t*>(scan.channels[channel]));
    scan.length = scan.entries = static_cast<std::size_t>(size_.x);
    scan.uniChannels = {};
}

void Planes::PutRow(std::int32_t y, const SScan& scan) {
    for (std::int32_t channel = 0; channel < channels_; ++channel)
        std::copy_n(static_cast<const std::uint8_t*>(scan.channels[channel]), size_.x, row(y, channel));
}

Owned<SScan> Planes::MakeScan() const {
    return SScan_Create(channels_, static_cast<std::size_t>(size_.x), false);
}
