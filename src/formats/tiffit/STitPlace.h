// A component of a final page that is opened by itself shows the page's whole area: its own pixels at their
// place, and blank ones around them.
#pragma once

#include "formats/common/Runs.h"
#include "formats/tiffit/STitHDR.h"

#include <algorithm>

// In the component's pixels; offsets from the page's left and top edges.
struct TitPlacement {
    std::int32_t width = 0, height = 0; // of the page
    std::int32_t ownWidth = 0, ownHeight = 0;
    std::int64_t x = 0, y = 0;

    // The component's line, counted from its top, in a row of the page, counted from the bottom; or -1.
    std::int32_t LineOf(std::int32_t row) const {
        const std::int64_t line = height - 1 - y - row;
        return line >= 0 && line < ownHeight ? static_cast<std::int32_t>(line) : -1;
    }

    // What a span of the page's columns shows: blank pixels, then so many of the component from `first` on.
    struct Part {
        std::size_t blank, first, count;
    };
    Part PartOf(std::int32_t column, std::int32_t count) const {
        const std::int64_t blank = std::clamp<std::int64_t>(x - column, 0, count);
        const std::int64_t first = std::clamp<std::int64_t>(column - x, 0, ownWidth);
        return {static_cast<std::size_t>(blank), static_cast<std::size_t>(first),
                static_cast<std::size_t>(std::min(count - blank, ownWidth - first))};
    }
};

// Looks for the page beside the file, and gives the image its size. Without one that names a component of
// this kind, the image is its own page. FALSE when it is incomplete, or it or its page is too large.
bool STitPlace_Into(TitPlacement& placement, std::string_view name, const TitOpenOptions& options,
                    TitVariant variant, std::int32_t largestSide, TitImage& image);

std::int32_t STitPlace_Round(double pixels); // at most the largest number
void STitPlace_Offsets(const TitTagList& component, std::int32_t& x,
                       std::int32_t& y); // from its directory in the page

// Takes the runs of a component's whole line and fills a scan with a span of the page.
class TitPlacedRuns {
public:
    TitPlacedRuns(SScan& scan, std::int32_t channels, const TitPlacement& placement, std::int32_t column,
                  std::int32_t count, const std::uint8_t* blank);
    void Put(std::size_t length, const std::uint8_t* colour) {
        const std::size_t skipped = std::min(length, part_.first),
                          shown = std::min(length - skipped, part_.count);
        part_.first -= skipped;
        part_.count -= shown;
        if (shown != 0) sink_.Put(shown, colour);
    }
    void Finish() { sink_.Put(sink_.left(), blank_); }

private:
    RunSink sink_;
    TitPlacement::Part part_;
    const std::uint8_t* blank_;
};
