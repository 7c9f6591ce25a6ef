// The way of a fine image's lines into its overview, for one selection of channels.
#pragma once

#include "image/SImagBuf.h"
#include "image/SImageFormat.h"
#include "image/ScaleImg.h"
#include "image/overviews/BStealth.h"

// Failures are left in SImage_imgError.
class OverviewFeed {
public:
    // From this line on. Lines in a sequence are scaled, and marked with the path unless that is empty.
    OverviewFeed(const SImage& fine, const SImageSpan& line, SImage& overview, bool nearest,
                 std::string_view markedPath);
    explicit operator bool() const { return bool(shown_); } // FALSE, with an error raised, when it can't work
    bool Continues(const SImage& fine, const SImageSpan& line) const; // with the same channels

    void Write(const SImageSpan& line, const SScan& scan); // in the sequence; lines may have been left out
    void Pass(const SImageSpan& line);                     // that wasn't written
    void Put(const SImageSpan& span, const SScan& scan);   // anywhere: the nearest pixels are picked

    // For an overview that takes only whole lines, while the fine image gets its channels one after the
    // other: they are collected as rows in the order of the sequence. A feed for all channels writes them.
    void Collect(SImagBuf* parts);
    void WriteCollected(SImagBuf& parts);

    bool gapsAreWhite = false; // nothing was there before

private:
    // Which fine pixel each of the overview's shows, in one direction.
    struct Axis {
        std::int64_t Source(std::int64_t target) const;
        std::int32_t FirstFrom(std::int64_t source) const; // the first that shows this or a later one
        std::int32_t fine, coarse;
    };

    std::int32_t Number(const SImageSpan& line) const; // of lines that come before it in the sequence
    bool MakeScans(std::size_t length);
    void Feed(const SScan& scan, std::int32_t length, bool shown);
    const SScan* Pixels(const SScan& scan, std::size_t count);
    void Show(std::size_t count);
    void WriteScaled();

    const ChannelSet selected_;
    SImage& overview_;
    const Axis x_, y_;
    const std::int32_t channels_;
    Owned<ScaleImg> scaler_;
    Owned<BStealth> marker_;
    Owned<SScan> expanded_; // a line that didn't come as plain pixels
    Owned<SScan> scaled_;
    SImagBuf* parts_ = nullptr;
    Owned<SScan> shown_; // that with the overview's channels
    bool printed_ = false;
    std::int32_t first_ = 0, fed_ = 0, made_ = 0; // the first line; those into the scaler, and out of it
};
