#include "image/overviews/OverviewFeed.h"

#include "colour/SPSim.h"
#include "image/SImageParts.h"

#include <algorithm>
#include <cstring>

using enum SImageScanOrder;

namespace {

std::int32_t Selected(const SImage& image) {
    return static_cast<std::int32_t>(ChannelSet_NumberOfSetBits(image.selectedChannels));
}

// How many lines come before this one in the order.
std::int32_t NumberOf(const SImageSpan& line, SImageScanOrder order, std::int32_t width,
                      std::int32_t height) {
    return order == TopBottom   ? height - 1 - line.y
           : order == BottomTop ? line.y
           : order == LeftRight ? line.x
                                : width - 1 - line.x;
}

// To the line that has so many before it.
void GoTo(SImage& image, std::int32_t number) {
    SImage_Rewind(image);
    const bool columns = image.sequence == LeftRight || image.sequence == RightLeft;
    const bool down = image.sequence == TopBottom || image.sequence == RightLeft;
    (columns ? image.currentColumn : image.currentRow) += down ? -number : number;
    if (image.inner) GoTo(*image.inner, number);
}

SPSim* KeySimulation() {
    static constinit Lasting<Owned<SPSim>> simulation;
    if (!*simulation) *simulation = SPSim_Create("<key>", "<key>");
    return simulation->get();
}

} // namespace

std::int64_t OverviewFeed::Axis::Source(std::int64_t target) const {
    return (target * fine + (coarse <= fine ? coarse - 1 : 0)) / coarse;
}

std::int32_t OverviewFeed::Axis::FirstFrom(std::int64_t source) const {
    if (source == 0) return 0;
    return static_cast<std::int32_t>(coarse <= fine ? (source - 1) * coarse / fine + 1
                                                    : (source * coarse + fine - 1) / fine);
}

OverviewFeed::OverviewFeed(const SImage& fine, const SImageSpan& line, SImage& overview, bool nearest,
                           std::string_view markedPath)
    : selected_(fine.selectedChannels), overview_(overview), x_{fine.horiRes, overview.horiRes},
      y_{fine.vertRes, overview.vertRes}, channels_(std::max(Selected(fine), 1)), first_(Number(line)) {
    const bool columns = fine.sequence == LeftRight || fine.sequence == RightLeft;
    const Axis &along = columns ? y_ : x_, &across = columns ? x_ : y_;
    if (columns || fine.sequence == TopBottom || fine.sequence == BottomTop) {
        scaler_ = ScaleImg_Create(along.fine, across.fine, along.coarse, across.coarse, channels_,
                                  nearest ? ScalQImgMethod::Nearest : ScalQImgMethod::Smooth);
        if (!scaler_) return;
        if (!markedPath.empty()) {
            marker_ =
                BStealth_Create(markedPath, static_cast<std::size_t>(along.coarse),
                                static_cast<std::size_t>(across.coarse), static_cast<std::size_t>(channels_));
        }
    }
    if (!MakeScans(static_cast<std::size_t>(scaler_ ? along.coarse : std::max(x_.coarse, y_.coarse))))
        shown_ = nullptr;
}

bool OverviewFeed::Continues(const SImage& fine, const SImageSpan& line) const {
    return fine.selectedChannels == selected_ && (!scaler_ || Number(line) >= fed_);
}

std::int32_t OverviewFeed::Number(const SImageSpan& line) const {
    return NumberOf(line, overview_.sequence, x_.fine, y_.fine);
}

// Inks become RGB, grey goes into every channel, and otherwise those that are missing are white.
bool OverviewFeed::MakeScans(std::size_t length) {
    const std::int32_t wanted = Selected(overview_);
    printed_ = channels_ >= 4 && wanted == 3;
    scaled_ = SScan_Create(channels_, length, false);
    shown_ = SScan_Create(wanted, length, false);
    if (!scaled_ || !shown_) return false;
    for (std::size_t c = 0; std::cmp_less(c, wanted) && !printed_; ++c) {
        if (channels_ == 1 || std::cmp_less(c, channels_)) {
            shown_->channels[c] = scaled_->channels[channels_ == 1 ? 0 : c];
        } else {
            std::memset(shown_->channels[c], 255, length);
        }
    }
    return true;
}

// As the fine image takes it: runs and bits expanded, missing channels white.
const SScan* OverviewFeed::Pixels(const SScan& scan, std::size_t count) {
    const std::size_t bytes = !scan.eightBit ? (count + 7) / 8 : scan.rChannel ? scan.entries : count;
    if (bytes == 0 || bytes > scan.allocLength) {
        SImage_Error(imgScanTooShort);
        return nullptr;
    }
    if (scan.eightBit && !scan.rChannel && scan.channelCount >= channels_) return &scan;
    if (!expanded_ || expanded_->allocLength < count) expanded_ = SScan_Create(channels_, count, false);
    if (!expanded_) {
        SImage_imgError = imgNoDriver;
        return nullptr;
    }
    expanded_->length = expanded_->entries = count;
    const auto given = static_cast<std::size_t>(std::clamp(scan.channelCount, 0, channels_));
    SImage_MakePixels(scan, given, *expanded_);
    for (std::size_t c = given; std::cmp_less(c, channels_); ++c)
        std::memset(expanded_->channels[c], 255, count);
    return expanded_;
}

void OverviewFeed::Show(std::size_t count) {
    scaled_->length = scaled_->entries = shown_->length = shown_->entries = count;
    if (printed_) SPSim_Print(KeySimulation(), SPSimGamma::Linear, scaled_, shown_);
}

// The scaler must see every line. Unless gaps are white, this one stands in for those that were left out,
// whose part of the overview stays as it is.
void OverviewFeed::Write(const SImageSpan& line, const SScan& scan) {
    while (fed_ < Number(line) && SImage_imgError == imgNone) {
        if (gapsAreWhite && fed_ >= first_) {
            Feed({.allocLength = static_cast<std::size_t>(line.count)}, line.count, true); // without channels
        } else {
            Feed(scan, line.count, false);
        }
    }
    if (SImage_imgError == imgNone) Feed(scan, line.count, true);
}

void OverviewFeed::Pass(const SImageSpan& line) {
    if (gapsAreWhite) Write(line, {.allocLength = static_cast<std::size_t>(line.count)});
}

void OverviewFeed::Feed(const SScan& scan, std::int32_t length, bool shown) {
    const SScan* pixels = scaled_;
    if (!ScaleImg_DontCare(*scaler_)) pixels = Pixels(scan, static_cast<std::size_t>(length));
    if (!pixels) return;
    ScaleImg_PutScan(*scaler_, *pixels);
    for (++fed_; ScaleImg_DataReady(*scaler_); ++made_) {
        ScaleImg_GetScan(*scaler_, *scaled_);
        if (shown && SImage_imgError == imgNone) WriteScaled();
    }
}

void OverviewFeed::WriteScaled() {
    if (shown_->channelCount == 0) return; // the overview lacks these channels
    if (parts_) {
        SImagBuf_PutRow(parts_, 0, made_, x_.coarse, scaled_);
        if (SImagBuf_error != SImagBufError::None) SImage_imgError = imgWriteFailed;
        return;
    }
    SImageSpan next;
    if (overview_.channelSelectable) {
        GoTo(overview_, made_);
    } else if (!SImage_NextSpan(overview_, next)) {
        return; // it got these lines before
    }
    Show(scaled_->length);
    BStealth_EncodeScan(marker_, *shown_);
    overview_.writeScan(overview_, shown_);
}

void OverviewFeed::Collect(SImagBuf* parts) {
    parts_ = parts;
    SImagBuf_SelectChannels(parts, selected_);
}

void OverviewFeed::WriteCollected(SImagBuf& parts) {
    SImagBuf_SelectChannels(&parts, selected_);
    for (SImageSpan next; SImage_NextSpan(overview_, next) && SImage_imgError == imgNone;) {
        const std::int32_t number = NumberOf(next, overview_.sequence, x_.coarse, y_.coarse);
        SImagBuf_GetRow(&parts, 0, number, x_.coarse, scaled_);
        if (SImagBuf_error != SImagBufError::None) {
            SImage_imgError = imgWriteFailed;
            return;
        }
        WriteScaled();
    }
}

void OverviewFeed::Put(const SImageSpan& span, const SScan& scan) {
    const Axis &along = span.column ? y_ : x_, &across = span.column ? x_ : y_;
    const std::int32_t start = span.column ? span.y : span.x, line = span.column ? span.x : span.y;
    const std::int32_t first = along.FirstFrom(start), count = along.FirstFrom(start + span.count) - first;
    const std::int32_t firstLine = across.FirstFrom(line), endLine = across.FirstFrom(line + 1);
    if (count == 0 || firstLine == endLine || shown_->channelCount == 0) return;
    const SScan* pixels = Pixels(scan, static_cast<std::size_t>(span.count));
    if (!pixels) return;
    for (std::int32_t i = 0; i < count; ++i) {
        const std::int64_t source = along.Source(first + i) - start;
        for (std::size_t c = 0; std::cmp_less(c, channels_); ++c)
            scaled_->channels[c][i] = pixels->channels[c][source];
    }
    Show(static_cast<std::size_t>(count));
    const auto put =
        span.column && overview_.sequence == SuperRandom ? overview_.putColumn : overview_.putScan;
    for (std::int32_t at = firstLine; at < endLine && SImage_imgError == imgNone; ++at)
        put(overview_, span.column ? at : first, span.column ? first : at, count, shown_);
}
