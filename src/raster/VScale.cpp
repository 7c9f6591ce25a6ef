#include "raster/VScale.h"

#include "base/messages/Messages.h"
#include "image/ScaleImg.h"
#include "raster/VPutFilt.h"

#include <cstring>

namespace {

class ScaleFilter : public VFilter {
public:
    ScaleFilter(Owned<VFilter> input, bool quick, std::int32_t width, std::int32_t height)
        : VFilter(width, height), method_(quick ? ScalQImgMethod::Nearest : ScalQImgMethod::Smooth) {
        inputs_.push_back(std::move(input));
    }

private:
    bool Allocate() override {
        const ErrorLevel level;
        const VFilter& input = *inputs_[0];
        channels_ = input.channels();
        ready_ = VPutFilt_Create(width_, height_, channels_);
        if (!VBasis_Allocate(ready_)) return false;
        scaler_ = ScaleImg_Create(input.width(), input.height(), width_, height_, channels_, method_);
        scaled_ = SScan_Create(channels_, static_cast<std::size_t>(width_), false);
        return scaler_ && scaled_;
    }

    bool ScansAvailable(std::int32_t count) override {
        while (!VBasis_ScansAvailable(*ready_, count)) {
            if (ScaleImg_DataReady(*scaler_)) {
                ScaleImg_GetScan(*scaler_, *scaled_);
                if (ScaleImg_scimError != ScaleImgError::None || !VPutFilt_PutScan(*ready_, *scaled_))
                    return false;
            } else {
                if (!VBasis_GetScan(*inputs_[0], source_)) return false;
                ScaleImg_PutScan(*scaler_, *source_);
            }
        }
        return true;
    }

    bool GetScan(SScan& scan) override {
        if (!VBasis_GetScan(*ready_, scaled_)) return false;
        for (std::int32_t channel = 0; channel < channels_; ++channel)
            std::memcpy(scan.channels[channel], scaled_->channels[channel], scan.length);
        return true;
    }

    ScalQImgMethod method_;
    Owned<ScaleImg> scaler_;
    Owned<VFilter> ready_; // scaled rows that weren't fetched yet
    Owned<SScan> source_, scaled_;
};

} // namespace

Owned<VFilter> VScale_Create(Owned<VFilter> input, bool quick, std::int32_t width, std::int32_t height) {
    return VBasis_Make<ScaleFilter>(std::move(input), quick, width, height);
}
