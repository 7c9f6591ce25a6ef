#include "raster/VCompose.h"

#include "base/messages/Messages.h"
#include "image/ScanOps.h"
#include "layout/LDpages.h"
#include "layout/geometry/LayTrans.h"
#include "layout/geometry/SFlatCur.h"
#include "layout/geometry/ScanConv.h"
#include "raster/VScale.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

using Plane = std::vector<std::uint8_t>;

// A part's image, with about as many cells in a pixel as that has samples.
struct Picture {
    std::int32_t width = 0, height = 0;
    STrans2DMatrix fromDevice{}; // to cells, the top row first
    std::vector<Plane> planes;   // for each channel that is rendered; empty: the image gives it nothing
};

struct Layer {
    const LDparts* part = nullptr;
    Owned<ScanConv> outline;
    Picture picture;
};

std::uint8_t Average(const Picture& picture, const Plane& plane, std::int32_t x, std::int32_t y,
                     int samples) {
    int sum = 0;
    for (int i = 0; i < samples * samples; ++i) {
        const int column = i % samples, row = i / samples;
        const SGeo2DPoint cell =
            LayTrans_Point(picture.fromDevice, {x + (column + 0.5) / samples, y + (row + 0.5) / samples});
        const bool inside = cell.x >= 0 && cell.x < picture.width && cell.y >= 0 && cell.y < picture.height;
        sum += inside ? plane[static_cast<std::size_t>(cell.y) * static_cast<std::size_t>(picture.width) +
                              static_cast<std::size_t>(cell.x)]
                      : 255;
    }
    return static_cast<std::uint8_t>((sum + samples * samples / 2) / (samples * samples));
}

SHypColPixel PixelOf(const SHypCol& colour) {
    SHypColPixel pixel{};
    SHypCol_HypColtoScan(colour, pixel);
    return pixel;
}

class Compose final : public VFilter {
public:
    Compose(const LDpages& page, bool quick, const ChannelSet& channels, VComposeInputProc create, void* data)
        : page_(LDpages_Copy(&page)), samples_(quick ? 1 : 4), create_(create), data_(data) {
        for (std::size_t channel = 0;
             channel < std::min<std::size_t>(page.backplane.channels, ChannelSet_size); ++channel)
            if (channels.has(channel)) selected_.push_back(channel);
        const LayIntRect area = LDbackpl_ImageArea(page.backplane);
        width_ = area.width;
        height_ = area.height;
        channels_ = static_cast<std::int32_t>(selected_.size());
    }
    ~Compose() override {
        if (onDispose) onDispose(data_);
    }

    VComposeImageProc onImage = nullptr;
    VComposeDataProc onFinish = nullptr, onDispose = nullptr;
    void* dryRunData = nullptr;

private:
    bool Allocate() override {
        const ErrorLevel level;
        if (width_ <= 0 || height_ <= 0 || channels_ == 0 || !FindLayers()) return false;
        const auto isImage = [](const Layer& layer) { return layer.part->kind == LDpartKind::Image; };
        for (const Layer& layer : layers_)
            if (onImage && isImage(layer)) onImage(layer.part->fileName, dryRunData);
        if (onFinish) onFinish(dryRunData);
        for (Layer& layer : layers_)
            if (isImage(layer) && !LoadPicture(*layer.part, layer.picture)) return false;
        paint_ = SScan_Create(channels_, static_cast<std::size_t>(width_), false);
        if (paint_) SScan_AddMask(paint_);
        return paint_ && paint_->hasMask;
    }

    bool GetScan(SScan& scan) override {
        Fill(scan, page_->backplane.background);
        for (const Layer& layer : layers_) {
            ScanConv_FillMaskChan(*layer.outline, *paint_);
            const LDparts& part = *layer.part;
            part.kind == LDpartKind::Image ? PaintPicture(part, layer.picture) : Fill(*paint_, part.colour);
            SHypColPixel transparency{};
            transparency.fill(static_cast<std::uint8_t>(std::lround(255 * std::max(part.transparency, 0.0))));
            ScanOps_TranspMerge(paint_, &scan, 0, 0, width_, transparency);
        }
        return true;
    }

    // Rows count from the top.
    STrans2DMatrix ToDevice() const {
        const SGeo2DBox page = LDbackpl_GetPageArea(page_->backplane, LDbackplArea::WholePage);
        STrans2DMatrix matrix = STrans2D_identityMat;
        STrans2D_Translate2D(matrix, -page.x0, -page.y1);
        LayTrans_Scale(matrix, width_ / (page.x1 - page.x0), -height_ / (page.y1 - page.y0));
        return matrix;
    }

    bool FindLayers() {
        layers_.clear();
        for (const LDpagesNode& node : page_->parts) {
            const LDparts& part = *node.part;
            if (part.kind == LDpartKind::Frame || part.transparency >= 1) continue;
            if (part.kind == LDpartKind::ColourTable || part.spiral) return false;
            const SPath2D path =
                SPath2D_TransformPath(STrans2D_MatMult(part.geometry, ToDevice()), part.outline);
            Owned<ScanConv> outline = ScanConv_Create(ScanConvMode::Mask, ScanConvOrder::BottomUp,
                                                      SPath2D_PathToIPath(SFlatCur_FlattenPath(path, 0.25)));
            ScanConv_Clip(outline, 0, 0, width_ - 1, height_ - 1);
            if (outline) layers_.push_back({&part, std::move(outline), {}});
        }
        return true;
    }

    bool LoadPicture(const LDparts& part, Picture& picture) const {
        Owned<VFilter> input = create_(part.fileName, data_);
        if (!VBasis_Allocate(input)) return false;
        const auto [origin, top, far, right] =
            LDparts_TransformQuad(ToDevice(), LDparts_GeoToQuad(&part, LDpartsShape::Filling));
        const auto cells = [&, origin = origin](SGeo2DPoint to, std::int32_t pixels) {
            const double wanted = std::ceil(samples_ * std::hypot(to.x - origin.x, to.y - origin.y));
            return std::max(wanted < pixels ? static_cast<std::int32_t>(wanted) : pixels, 2);
        };
        picture.width = cells(right, input->width());
        picture.height = cells(top, input->height());
        STrans2DMatrix toDevice = STrans2D_identityMat;
        toDevice[0] = {(far.x - top.x) / picture.width, (far.y - top.y) / picture.width, 0};
        toDevice[1] = {(origin.x - top.x) / picture.height, (origin.y - top.y) / picture.height, 0};
        toDevice[2] = {top.x, top.y, 1};
        picture.fromDevice = STrans2D_MatInvert2D(toDevice);

        input = VScale_Create(std::move(input), samples_ == 1, picture.width, picture.height);
        if (!VBasis_Allocate(input)) return false;
        picture.planes.resize(selected_.size());
        Owned<SScan> row;
        for (std::int32_t y = 0; y < picture.height; ++y) {
            if (!VBasis_GetScan(*input, row)) return false;
            for (std::size_t i = 0; i < selected_.size(); ++i) {
                const std::uint32_t source = part.channelMap[selected_[i]];
                if (source >= static_cast<std::uint32_t>(input->channels())) continue;
                const std::uint8_t* pixels = row->channels[source];
                picture.planes[i].insert(picture.planes[i].end(), pixels, pixels + picture.width);
            }
        }
        return true;
    }

    void Fill(SScan& scan, const SHypCol& colour) const {
        const SHypColPixel pixel = PixelOf(colour);
        for (std::size_t i = 0; i < selected_.size(); ++i)
            std::memset(scan.channels[i], pixel[selected_[i]], static_cast<std::size_t>(width_));
    }

    // With transparent white the part's two colours only bound what counts as white, and spread nothing.
    void PaintPicture(const LDparts& part, const Picture& picture) {
        const SHypColPixel white = PixelOf(part.white), black = PixelOf(part.black);
        std::uint8_t* mask = paint_->channels[selected_.size()];
        for (std::int32_t x = 0; x < width_; ++x) {
            if (mask[x] == 0) continue;
            bool inked = false;
            for (std::size_t i = 0; i < selected_.size(); ++i) {
                int value = 255;
                if (const Plane& plane = picture.planes[i]; !plane.empty()) {
                    const std::uint32_t source = part.channelMap[selected_[i]];
                    value = Average(picture, plane, x, delivered(), samples_);
                    if (!part.whiteTransparent)
                        value = (value * white[source] + (255 - value) * black[source] + 127) / 255;
                }
                paint_->channels[i][x] = static_cast<std::uint8_t>(value);
                inked = inked || value < 255;
            }
            if (part.whiteTransparent && !inked) mask[x] = 0;
        }
    }

    Owned<LDpages> page_;
    int samples_; // along each side of a pixel
    VComposeInputProc create_;
    void* data_;
    std::vector<std::size_t> selected_;
    std::vector<Layer> layers_;
    Owned<SScan> paint_; // of one part, with its outline as the mask
};

} // namespace

Owned<VFilter> VCompose_Create(const LDpages& page, bool quick, const ChannelSet& channels,
                               VComposeInputProc createInput, void* data) {
    return VBasis_Make<Compose>(page, quick, channels, createInput, data);
}

void VCompose_SetDryRunCB(VFilter& filter, VComposeImageProc onImage, VComposeDataProc onFinish, void* data) {
    auto* compose = dynamic_cast<Compose*>(&filter);
    if (!compose) return;
    compose->onImage = onImage;
    compose->onFinish = onFinish;
    compose->dryRunData = data;
}

void VCompose_SetInputDisposeCB(VFilter& filter, VComposeDataProc onDispose) {
    if (auto* compose = dynamic_cast<Compose*>(&filter)) compose->onDispose = onDispose;
}
