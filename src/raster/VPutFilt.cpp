#include "raster/VPutFilt.h"

#include <algorithm>

namespace {

class PutFilter : public VFilter {
public:
    PutFilter(std::int32_t width, std::int32_t height, std::int32_t channels)
        : VFilter(width, height, channels) {}

    bool Put(const SScan& scan) {
        if (put_ >= height_ || scan.channelCount < channels_ ||
            scan.length < static_cast<std::size_t>(width_))
            return false;
        if (taken_ > bytes_.size() / 2) {
            bytes_.erase(bytes_.begin(),
                         bytes_.begin() + static_cast<std::ptrdiff_t>(std::exchange(taken_, 0)));
        }
        for (std::int32_t channel = 0; channel < channels_; ++channel) {
            const std::uint8_t* pixels = scan.channels[channel];
            bytes_.insert(bytes_.end(), pixels, pixels + width_);
        }
        ++put_;
        return true;
    }

private:
    bool ScansAvailable(std::int32_t count) override { return count <= put_ - delivered(); }

    bool GetScan(SScan& scan) override {
        for (std::int32_t channel = 0; channel < channels_; ++channel, taken_ += scan.length)
            std::copy_n(&bytes_[taken_], width_, static_cast<std::uint8_t*>(scan.channels[channel]));
        return true;
    }

    std::vector<std::uint8_t> bytes_; // row after row, channel after channel
    std::size_t taken_ = 0;
    std::int32_t put_ = 0;
};

} // namespace

Owned<VFilter> VPutFilt_Create(std::int32_t width, std::int32_t height, std::int32_t channels) {
    return VBasis_Make<PutFilter>(width, height, channels);
}

bool VPutFilt_PutScan(VFilter& filter, const SScan& scan) {
    auto* queue = dynamic_cast<PutFilter*>(&filter);
    return queue && queue->Put(scan);
}
