// The way of a fine image's lines into its overview, for one selection of channels.
#pragma once

#include "image/SImageFormat.h"
#include "image/ScaleImg.h"
#include "image/overviews/BStealth.h"

// Failures are left in SImage_imgError.
class OverviewFeed {
public:
    // Lines in a sequence are scaled, and marked with the path unless that is empty.
    OverviewFeed(const SImage& fine, SImage& overview, bool nearest, std::string_view markedPath);
    explicit operator bool() const { return bool(shown_); } // FALSE, with an error raised, when it can't work

    void Write(const SImageSpan& line, const SScan& scan); // in the sequence; lines may have been left out
    void Put(const SImageSpan& span, const SScan& scan);   // anywhere: the nearest pixels are picked

    const ChannelSet selected;

private:
    // Which fine pixel each of the overview's shows, in one direction.
    struct Axis {
        std::int64_t Source(std::int64_t target) const;
        std::int32_t FirstFrom(std::int64_t source) const; // the first that shows this or a later one
        std::int32_t fine, coarse;
    };

    bool MakeScans(std::size_t length);
    const SScan* Pixels(const SScan& scan, std::size_t count);
    void Show(std::size_t count);
    void WriteScaled();

    SImage& overview_;
    const Axis x_, y_;
    const std::int32_t channels_;
    Owned<ScaleImg> scaler_;
    Owned<BStealth> marker_;
    Owned<SScan> expanded_; // a line that didn't come as plain pixels
    Owned<SScan> scaled_;
    Owned<SScan> shown_; // that with the overview's channels
    bool printed_ = false;
    std::int32_t fed_ = 0, made_ = 0; // lines into the scaler, and out of it
};
