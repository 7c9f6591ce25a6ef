#include "formats/drivers/own/RefinedFile.h"

#include "base/files/SFilMisc.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "image/linework/SCntPix.h"

#include <algorithm>
#include <tuple>

namespace {

constexpr std::int32_t grid = ShrScan_grid;

std::int32_t StartOf(const SImageSpan& span) {
    return span.column ? span.y : span.x;
}

// take(k, from, to): base pixel k of the span's lies under its pixels from "from" to before "to".
template <class Take> void ForEachBasePixel(const SImageSpan& span, Take take) {
    const auto count = static_cast<std::size_t>(span.count);
    auto end = static_cast<std::size_t>(grid - StartOf(span) % grid);
    for (std::size_t k = 0, from = 0; from < count; ++k, from = end, end += grid)
        take(k, from, std::min(end, count));
}

} // namespace

bool RefinedFile::OpenBase(SImage& image, std::string_view name) {
    ErrorLevel level;
    const bool columns = image.sequence >= SImageScanOrder::LeftRight;
    base_ = SImage_OpenStored(name, true, SImageAccess::Read,
                              columns ? SImageScanOrder::RandomVert : SImageScanOrder::Random);
    level.Catch();
    SImage_imgError = imgNone;
    return base_ &&
           SetBase(image, base_->horiRes, base_->vertRes, base_->channels, base_->linesCMx, base_->linesCMy);
}

bool RefinedFile::SetBase(SImage& image, std::int32_t width, std::int32_t height, std::int32_t channels,
                          double linesCMx, double linesCMy) {
    if (std::max(width, height) > std::numeric_limits<std::int32_t>::max() / grid) return false;
    image.horiRes = grid * width;
    image.vertRes = grid * height;
    image.channels = channels;
    image.linesCMx = grid * linesCMx;
    image.linesCMy = grid * linesCMy;
    anywhere = true;
    if (base_) baseLine_ = SScan_Create(channels, static_cast<std::size_t>(std::max(width, height)), false);
    return !base_ || baseLine_;
}

bool RefinedFile::Read(SImage&, const SImageSpan& span, SScan& scan) {
    const SImageSpan coarse = {span.column, span.x / grid, span.y / grid,
                               (StartOf(span) + span.count - 1) / grid - StartOf(span) / grid + 1};
    const auto key = [](const SImageSpan& s) { return std::tuple(s.x, s.y, s.count); };
    if (!fetched_ || key(*fetched_) != key(coarse)) {
        fetched_.reset();
        if (base_) {
            base_->getScan(*base_, coarse.x, coarse.y, coarse.count, baseLine_);
            if (std::exchange(SImage_imgError, imgNone) != imgNone) return false;
        }
        if (!Fetch(coarse)) return false;
        fetched_ = coarse;
    }
    for (std::size_t c = 0; c < static_cast<std::size_t>(scan.channelCount); ++c) {
        std::uint8_t* pixels = scan.channels[c];
        const std::uint8_t* below = base_ ? baseLine_->channels[c] + 0 : nullptr;
        ForEachBasePixel(span, [&](std::size_t k, std::size_t from, std::size_t to) {
            std::fill(pixels + from, pixels + to, below ? below[k] : std::uint8_t{255});
        });
    }
    return Refine(span, scan);
}

void ContouredFile::MakeLine(const SImage& image) {
    line = ShrScan_Create(std::max(image.horiRes, image.vertRes) / grid, false);
}

void ContouredFile::LogColours(const SImage& image, std::string_view driver) const {
    if (!Debug_debug) return;
    Debug_WriteStringLn(driver);
    for (const SHypColPixel& colour : std::span(line->lut).first(line->lutCount)) {
        for (const std::uint8_t value : std::span(colour).first(static_cast<std::size_t>(image.channels)))
            Debug_WriteCard(value, 4);
        Debug_WriteLn();
    }
}

bool ContouredFile::Refine(const SImageSpan& span, SScan& scan) {
    const auto channels = static_cast<std::size_t>(scan.channelCount);
    // The sub-pixels of a column's line have x and y exchanged.
    const auto along = static_cast<std::size_t>(StartOf(span)),
               across = static_cast<std::size_t>(span.column ? span.x : span.y);
    SHypColPixel colour;
    ForEachBasePixel(span, [&](std::size_t k, std::size_t from, std::size_t to) {
        const std::int32_t entry = line->entries[k];
        if (entry == 0) return;
        if (ShrScan_IsSimple(entry)) {
            for (std::size_t c = 0; c < channels; ++c) {
                const std::uint8_t value = line->lut[static_cast<std::size_t>(entry)][c];
                if (value != 255) std::fill(scan.channels[c] + from, scan.channels[c] + to, value);
            }
            return;
        }
        const auto number = static_cast<std::size_t>(entry < 0 ? ~entry : entry - ShrScan_firstBitmap);
        for (std::size_t i = from; i < to; ++i) {
            (entry < 0 ? SCntPix_GetCNcolor : SCntPix_GetC2color)(*line, number, along + i, across, colour);
            for (std::size_t c = 0; c < channels; ++c) scan.channels[c][i] = colour[c];
        }
    });
    return true;
}

std::string RefinedFile_Stem(const SImage& image) {
    std::string stem = image.name;
    SFilMisc_StripAnySuffix(stem);
    return stem;
}
