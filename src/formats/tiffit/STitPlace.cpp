#include "formats/tiffit/STitPlace.h"

#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"

#include <cmath>
#include <limits>

namespace {

bool OpenPage(std::string name, TitReader& page, TitTagList& tags) {
    SFilMisc_StripAnySuffix(name);
    for (const char* suffix : {".fp", ".FP", ".p", ".P", ".ifp", ".IFP"}) {
        const ErrorLevel quiet;
        page = {};
        if (page.input.Open(name + suffix) && STitHDR_ReadHeader(page) && STitHDR_ReadTags(page, false, tags))
            return true;
    }
    return false;
}

Placement Find(std::string_view name, const TitOpenOptions& options, TitVariant variant,
               const TitImage& image) {
    Placement placement{image.width, image.height, image.width, image.height};
    TitReader file;
    TitTagList tags;
    if (options.noFP || !OpenPage(options.fpName.empty() ? std::string(name) : options.fpName, file, tags))
        return placement;
    const TitImage page = STitHDR_ImageOf(tags);
    if (page.xRes == 0 || page.yRes == 0) return placement;
    const std::int32_t width = STitPlace_Round(page.width / page.xRes * image.xRes);
    const std::int32_t height = STitPlace_Round(page.height / page.yRes * image.yRes);

    while (width > 0 && height > 0 && STitHDR_NextIFD(file) && STitHDR_ReadTags(file, false, tags)) {
        if (!STitHDR_IsOfKind(tags, variant)) continue;
        std::int32_t x = 0, y = 0;
        STitPlace_Offsets(tags, x, y);
        placement.x = x;
        placement.y = y;
        if (image.width < width || image.height < height) {
            placement.width = width;
            placement.height = height;
        }
        break;
    }
    return placement;
}

ChannelSet FirstChannels(std::int32_t count) {
    ChannelSet set;
    SScan_GetChannelSet(count, set);
    return set;
}

} // namespace

std::int32_t STitPlace_Round(double pixels) {
    return static_cast<std::int32_t>(std::fmin(pixels + 0.5, std::numeric_limits<std::int32_t>::max()));
}

void STitPlace_Offsets(const TitTagList& component, std::int32_t& x, std::int32_t& y) {
    x = STitPlace_Round(STitHDR_Value(component, TIFFTAG_XPOSITION) *
                        STitHDR_Value(component, TIFFTAG_XRESOLUTION));
    y = STitPlace_Round(STitHDR_Value(component, TIFFTAG_YPOSITION) *
                        STitHDR_Value(component, TIFFTAG_YRESOLUTION));
}

bool STitPlace_Into(Placement& placement, std::string_view name, const TitOpenOptions& options,
                    TitVariant variant, std::int32_t largestSide, TitImage& image) {
    if (!STitHDR_Fits(image, largestSide)) return false;
    placement = Find(name, options, variant, image);
    image.width = placement.width;
    image.height = placement.height;
    return STitHDR_Fits(image, STitHDR_largestLinework);
}

TitPlacedRuns::TitPlacedRuns(SScan& scan, std::int32_t channels, const Placement& placement,
                             std::int32_t column, std::int32_t count, const std::uint8_t* blank)
    : sink_(scan, FirstChannels(channels), static_cast<std::size_t>(count)),
      part_(placement.PartOf(column, count)), blank_(blank) {
    sink_.Put(part_.blank, blank);
}
