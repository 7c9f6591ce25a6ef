#include "raster/VCompose.h"

#include "base/messages/Messages.h"
#include "base/numbers/SMath.h"
#include "image/ScanOps.h"
#include "image/Smuxchan.h"
#include "layout/LDpages.h"
#include "layout/geometry/LayTrans.h"
#include "layout/geometry/SFlatCur.h"
#include "layout/geometry/ScanConv.h"
#include "raster/VScale.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <numeric>
#include <span>
#include <string>

namespace {

// Along each side the page is drawn with at least so many samples, which are then averaged.
constexpr std::int32_t leastSamples = 1024;

// Where a sample lies in its pixel: so near to the middle, and not on it, that the common edge of two parts,
// which each of them computes in its own way, never runs through it.
constexpr SGeo2DPoint besideMiddle{0.50031, 0.50017}, middle{0.5, 0.5};

using Plane = std::vector<std::uint8_t>;

struct Channel {
    Plane cells;
    int white = 255, black = 0; // what these become
};

// A part's image, with about as many cells as the part has samples.
struct Picture {
    std::int32_t width = 0, height = 0;
    STrans2DMatrix fromDevice{};   // to cells, the top row first
    std::vector<Channel> channels; // those that are rendered
    Plane cover;                   // with transparent white: how much of a cell isn't white
};

struct Edge { // upwards in y
    SGeo2DPoint from, to;
};

struct Layer {
    const LDparts* part = nullptr;
    std::int64_t x0 = 0, y0 = 0, x1 = 0, y1 = 0; // the samples that it may touch, without x1 and y1
    std::vector<Edge> outline{};
    Owned<ScanConv> quickOutline{};
    Picture picture{};
};

std::vector<Edge> EdgesOf(const SPath2D& flatPath) {
    std::vector<Edge> edges;
    SGeo2DPoint start = flatPath.front(), current = start;
    const auto lineTo = [&](SGeo2DPoint to) {
        if (current.y != to.y) edges.push_back(current.y < to.y ? Edge{current, to} : Edge{to, current});
        current = to;
    };
    for (const SPath2DPoint& point : flatPath) {
        if (SPath2D_Continues(point.flags)) {
            lineTo(point);
        } else {
            lineTo(start);
            start = current = point;
        }
    }
    lineTo(start);
    return edges;
}

SHypColPixel PixelOf(const SHypCol& colour) {
    SHypColPixel pixel{};
    SHypCol_HypColtoScan(colour, pixel);
    return pixel;
}

// These channels of an image, white for those that it lacks, and one that is black where any of them has ink.
class InkFilter final : public VFilter {
public:
    InkFilter(Owned<VFilter> image, std::vector<std::uint32_t> sources) : sources_(std::move(sources)) {
        inputs_.push_back(std::move(image));
    }

private:
    bool Allocate() override {
        width_ = inputs_[0]->width();
        height_ = inputs_[0]->height();
        channels_ = static_cast<std::int32_t>(sources_.size()) + 1;
        return true;
    }

    bool GetScan(SScan& scan) override {
        if (!VBasis_GetScan(*inputs_[0], source_)) return false;
        std::uint8_t* ink = scan.channels[sources_.size()];
        std::memset(ink, 255, scan.length);
        for (std::size_t i = 0; i < sources_.size(); ++i) {
            std::uint8_t* pixels = scan.channels[i];
            if (sources_[i] >= static_cast<std::uint32_t>(source_->channelCount)) {
                std::memset(pixels, 255, scan.length);
                continue;
            }
            std::memcpy(pixels, source_->channels[sources_[i]], scan.length);
            for (std::size_t x = 0; x < scan.length; ++x) ink[x] = pixels[x] < 255 ? 0 : ink[x];
        }
        return true;
    }

    std::vector<std::uint32_t> sources_;
    Owned<SScan> source_;
};

// Of the inked share of a cell whose rest is white.
std::uint8_t InkedValue(int value, int cover) {
    return static_cast<std::uint8_t>(cover == 0 ? 255 : 255 - std::min((255 - value) * 255 / cover, 255));
}

class Compose final : public VFilter {
public:
    Compose(const LDpages& page, bool quick, const ChannelSet& channels, VComposeInputProc create, void* data)
        : page_(LDpages_Copy(&page)), quick_(quick), create_(create), data_(data) {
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
        if (width_ <= 0 || height_ <= 0 || channels_ == 0) return false;
        if (!quick_) {
            xSamples_ = 1 + (leastSamples - 1) / width_;
            ySamples_ = 1 + (leastSamples - 1) / height_;
        }
        LearnResolutions();
        if (!FindLayers()) return false;
        const auto isImage = [](const Layer& layer) { return layer.part->kind == LDpartKind::Image; };
        for (const Layer& layer : layers_)
            if (onImage && isImage(layer)) onImage(layer.part->fileName, dryRunData);
        if (onFinish) onFinish(dryRunData);
        for (Layer& layer : layers_)
            if (isImage(layer) && !LoadPicture(*layer.part, layer.picture)) return false;
        const auto columns = static_cast<std::size_t>(width_) * static_cast<std::size_t>(xSamples_);
        row_ = SScan_Create(channels_, columns, false);
        paint_ = SScan_Create(channels_, columns, false);
        if (paint_) SScan_AddMask(paint_);
        sums_.resize(selected_.size() * static_cast<std::size_t>(width_));
        return row_ && paint_ && paint_->hasMask;
    }

    bool GetScan(SScan& scan) override {
        std::ranges::fill(sums_, 0u);
        for (std::int32_t i = 0; i < ySamples_; ++i) {
            DrawRow(std::int64_t{delivered()} * ySamples_ + i);
            auto sum = sums_.begin();
            for (std::size_t channel = 0; channel < selected_.size(); ++channel) {
                const std::uint8_t* sample = row_->channels[channel];
                for (std::int32_t x = 0; x < width_; ++x, sample += xSamples_)
                    *sum++ += std::accumulate(sample, sample + xSamples_, 0u);
            }
        }
        const auto samples = static_cast<std::uint32_t>(xSamples_ * ySamples_);
        auto sum = sums_.begin();
        for (std::size_t channel = 0; channel < selected_.size(); ++channel)
            for (std::int32_t x = 0; x < width_; ++x)
                scan.channels[channel][x] = static_cast<std::uint8_t>((*sum++ + samples / 2) / samples);
        return true;
    }

    void DrawRow(std::int64_t y) {
        Fill(*row_, page_->backplane.background, std::int64_t{width_} * xSamples_);
        for (const Layer& layer : layers_) {
            if (y < layer.y0 || y >= layer.y1) continue;
            const LDparts& part = *layer.part;
            layer.quickOutline ? ScanConv_FillMaskChan(*layer.quickOutline, *paint_) : FillMask(layer, y);
            part.kind == LDpartKind::Image ? PaintPicture(layer, y)
                                           : Fill(*paint_, part.colour, layer.x1 - layer.x0);
            SHypColPixel transparency{};
            transparency.fill(static_cast<std::uint8_t>(std::lround(255 * std::max(part.transparency, 0.0))));
            ScanOps_TranspMerge(paint_, row_, 0, layer.x0, layer.x1 - layer.x0, transparency);
        }
    }

    // To samples, whose rows count from the top.
    STrans2DMatrix ToDevice() const {
        const SGeo2DBox page = LDbackpl_GetPageArea(page_->backplane, LDbackplArea::WholePage);
        STrans2DMatrix matrix = STrans2D_identityMat;
        STrans2D_Translate2D(matrix, -page.x0, -page.y1);
        LayTrans_Scale(matrix, static_cast<double>(width_) * xSamples_ / (page.x1 - page.x0),
                       -static_cast<double>(height_) * ySamples_ / (page.y1 - page.y0));
        return matrix;
    }

    void LearnResolutions() {
        std::map<std::string, LDpartsImageSize> sizes;
        for (const LDpagesNode& node : page_->parts) {
            LDparts& part = *node.part;
            if (part.kind != LDpartKind::Image || LDparts_KnowsResolutions(part)) continue;
            const auto [found, isNew] = sizes.try_emplace(part.fileName.str());
            LDpartsImageSize& size = found->second;
            if (isNew) LDparts_GetResolution(part.fileName, size);
            if (size.width > 0) LDparts_SetImageSize(part, size); // else it can't be opened
        }
    }

    bool CanDraw(const LDparts& part) const {
        return part.kind != LDpartKind::ColourTable && !part.spiral && !LDparts_HasStandIn(&part) &&
               (part.kind != LDpartKind::Image || std::ranges::none_of(selected_, [&](std::size_t channel) {
                    return part.channelMap[channel] == Smuxchan_key;
                }));
    }

    bool FindLayers() {
        layers_.clear();
        const std::int64_t columns = std::int64_t{width_} * xSamples_,
                           rows = std::int64_t{height_} * ySamples_;
        for (const LDpagesNode& node : page_->parts) {
            const LDparts& part = *node.part;
            if (part.kind == LDpartKind::Frame || part.transparency >= 1) continue;
            if (!CanDraw(part)) return false;
            const SPath2D path = SFlatCur_FlattenPath(
                SPath2D_TransformPath(STrans2D_MatMult(part.geometry, ToDevice()), part.outline), 0.25);
            if (path.empty()) continue;
            const SGeo2DBox box = SPath2D_BBox(path);
            const auto clamped = [](double x, int margin, std::int64_t end) {
                return std::clamp<std::int64_t>(std::int64_t{SMath_DRou(x)} + margin, 0, end);
            };
            Layer layer{&part, clamped(box.x0, -1, columns), clamped(box.y0, -1, rows),
                        clamped(box.x1, 1, columns), clamped(box.y1, 1, rows)};
            if (quick_) {
                layer.quickOutline =
                    ScanConv_Create(ScanConvMode::Mask, ScanConvOrder::BottomUp, SPath2D_PathToIPath(path));
                ScanConv_Clip(layer.quickOutline, static_cast<std::int32_t>(layer.x0),
                              static_cast<std::int32_t>(layer.y0), static_cast<std::int32_t>(layer.x1 - 1),
                              static_cast<std::int32_t>(layer.y1 - 1));
            } else {
                layer.outline = EdgesOf(path);
            }
            layers_.push_back(std::move(layer));
        }
        return true;
    }

    bool LoadPicture(const LDparts& part, Picture& picture) const {
        Owned<VFilter> input = create_(part.fileName, data_);
        if (!VBasis_Allocate(input)) return false;
        const auto [origin, top, far, right] =
            LDparts_TransformQuad(ToDevice(), LDparts_GeoToQuad(&part, LDpartsShape::Filling));
        const auto cells = [&, origin = origin](SGeo2DPoint to, std::int32_t pixels) {
            const double wanted = std::ceil(std::hypot(to.x - origin.x, to.y - origin.y));
            return std::max(wanted < pixels ? static_cast<std::int32_t>(wanted) : pixels, 2);
        };
        picture.width = cells(right, input->width());
        picture.height = cells(top, input->height());
        STrans2DMatrix toDevice = STrans2D_identityMat;
        toDevice[0] = {(far.x - top.x) / picture.width, (far.y - top.y) / picture.width, 0};
        toDevice[1] = {(origin.x - top.x) / picture.height, (origin.y - top.y) / picture.height, 0};
        toDevice[2] = {top.x, top.y, 1};
        picture.fromDevice = STrans2D_MatInvert2D(toDevice);

        // With transparent white the part's two colours only bound what counts as white, and spread nothing.
        const SHypColPixel white = PixelOf(part.white), black = PixelOf(part.black);
        std::vector<std::uint32_t> sources;
        for (const std::size_t channel : selected_) {
            const std::uint32_t source = sources.emplace_back(part.channelMap[channel]);
            Channel& target = picture.channels.emplace_back();
            if (part.whiteTransparent || source >= static_cast<std::uint32_t>(input->channels())) continue;
            target.white = white[source];
            target.black = black[source];
        }

        input = VScale_Create(VBasis_Make<InkFilter>(std::move(input), std::move(sources)), quick_,
                              picture.width, picture.height);
        if (!VBasis_Allocate(input)) return false;
        Owned<SScan> row;
        for (std::int32_t y = 0; y < picture.height; ++y) {
            if (!VBasis_GetScan(*input, row)) return false;
            const std::span ink(static_cast<std::uint8_t*>(row->channels[selected_.size()]), row->length);
            for (std::size_t i = 0; i < selected_.size(); ++i) {
                std::uint8_t* pixels = row->channels[i];
                if (part.whiteTransparent)
                    for (std::size_t x = 0; x < ink.size(); ++x)
                        pixels[x] = InkedValue(pixels[x], 255 - ink[x]);
                Plane& plane = picture.channels[i].cells;
                plane.insert(plane.end(), pixels, pixels + row->length);
            }
            if (part.whiteTransparent)
                for (const std::uint8_t value : ink)
                    picture.cover.push_back(static_cast<std::uint8_t>(255 - value));
        }
        return true;
    }

    void Fill(SScan& scan, const SHypCol& colour, std::int64_t count) const {
        const SHypColPixel pixel = PixelOf(colour);
        for (std::size_t i = 0; i < selected_.size(); ++i)
            std::memset(scan.channels[i], pixel[selected_[i]], static_cast<std::size_t>(count));
    }

    void FillMask(const Layer& layer, std::int64_t y) {
        const double line = static_cast<double>(y) + besideMiddle.y;
        crossings_.clear();
        for (const auto& [from, to] : layer.outline) {
            if (!(from.y <= line && line < to.y)) continue;
            const double x = from.x + (line - from.y) * (to.x - from.x) / (to.y - from.y);
            const double first = std::ceil(x - besideMiddle.x) - static_cast<double>(layer.x0);
            crossings_.push_back(static_cast<std::int64_t>(
                std::min(std::max(0.0, first), static_cast<double>(layer.x1 - layer.x0))));
        }
        std::ranges::sort(crossings_);
        std::uint8_t* mask = paint_->channels[selected_.size()];
        std::memset(mask, 0, static_cast<std::size_t>(layer.x1 - layer.x0));
        for (std::size_t i = 0; i + 1 < crossings_.size(); i += 2)
            std::memset(mask + crossings_[i], 255,
                        static_cast<std::size_t>(crossings_[i + 1] - crossings_[i]));
    }

    void PaintPicture(const Layer& layer, std::int64_t y) {
        const Picture& picture = layer.picture;
        const SGeo2DPoint place = quick_ ? middle : besideMiddle;
        std::uint8_t* mask = paint_->channels[selected_.size()];
        for (std::int64_t x = 0; x < layer.x1 - layer.x0; ++x) {
            if (mask[x] == 0) continue;
            const SGeo2DPoint cell =
                LayTrans_Point(picture.fromDevice, {static_cast<double>(layer.x0 + x) + place.x,
                                                    static_cast<double>(y) + place.y});
            const bool inside =
                cell.x >= 0 && cell.x < picture.width && cell.y >= 0 && cell.y < picture.height;
            const std::size_t at =
                inside ? static_cast<std::size_t>(cell.y) * static_cast<std::size_t>(picture.width) +
                             static_cast<std::size_t>(cell.x)
                       : 0;
            for (std::size_t i = 0; i < selected_.size(); ++i) {
                const auto& [cells, white, black] = picture.channels[i];
                const int value = inside ? cells[at] : 255;
                paint_->channels[i][x] =
                    static_cast<std::uint8_t>((value * white + (255 - value) * black + 127) / 255);
            }
            if (layer.part->whiteTransparent)
                mask[x] = static_cast<std::uint8_t>(inside ? mask[x] * picture.cover[at] / 255 : 0);
        }
    }

    Owned<LDpages> page_;
    bool quick_;
    std::int32_t xSamples_ = 1, ySamples_ = 1; // in a pixel
    VComposeInputProc create_;
    void* data_;
    std::vector<std::size_t> selected_;
    std::vector<Layer> layers_;
    Owned<SScan> row_;   // of samples
    Owned<SScan> paint_; // of one part, from its x0 on, with its outline as the mask
    std::vector<std::int64_t> crossings_;
    std::vector<std::uint32_t> sums_;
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
