// A component of a final page that is opened by itself shows the page's whole area: its own pixels at their
// place, and blank ones around them.
#pragma once

#include "formats/common/Placement.h"
#include "formats/common/Runs.h"
#include "formats/tiffit/STitHDR.h"

#include <algorithm>

// Looks for the page beside the file, and gives the image its size. Without one that names a component of
// this kind, the image is its own page. FALSE when it is incomplete, or it or its page is too large.
bool STitPlace_Into(Placement& placement, std::string_view name, const TitOpenOptions& options,
                    TitVariant variant, std::int32_t largestSide, TitImage& image);

std::int32_t STitPlace_Round(double pixels); // at most the largest number
TitImage STitPlace_AtResolution(TitImage image, double xRes, double yRes);

// Where the page puts an image. The component's directory in the page may be that of an older file.
Placement STitPlace_Of(const TitTagList& component, const TitImage& page, const TitImage& image);

// Takes the runs of a component's whole line and fills a scan with a span of the page.
class TitPlacedRuns {
public:
    TitPlacedRuns(SScan& scan, std::int32_t channels, const Placement& placement, std::int32_t column,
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
    Placement::Part part_;
    const std::uint8_t* blank_;
};
