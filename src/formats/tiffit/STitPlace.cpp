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
    const Placement whole{image.width, image.height, image.width, image.height};
    TitReader file;
    TitTagList tags;
    if (options.noFP || !OpenPage(options.fpName.empty() ? std::string(name) : options.fpName, file, tags))
        return whole;
    const TitImage page = STitHDR_ImageOf(tags);
    if (page.xRes == 0 || page.yRes == 0) return whole;

    while (STitHDR_NextIFD(file) && STitHDR_ReadTags(file, false, tags)) {
        if (!STitHDR_IsOfKind(tags, variant)) continue;
        const Placement placed = STitPlace_Of(tags, page, image);
        const bool larger = placed.width > image.width || placed.height > image.height;
        // An image as large as its page couldn't hold all of itself at another place.
        return larger && std::min(placed.width, placed.height) > 0 ? placed : whole;
    }
    return whole;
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

TitImage STitPlace_AtResolution(TitImage image, double xRes, double yRes) {
    image.width = STitPlace_Round(image.width / image.xRes * xRes);
    image.height = STitPlace_Round(image.height / image.yRes * yRes);
    image.xRes = xRes;
    image.yRes = yRes;
    return image;
}

Placement STitPlace_Of(const TitTagList& component, const TitImage& page, const TitImage& image) {
    // Resolutions may only be written otherwise.
    const auto same = [](double a, double b) { return std::abs(a / b - 1) <= 1e-5; };
    TitImage stated = STitHDR_ImageOf(component);
    // A number without a unit counts lines per inch, or per cm where the file has so many of those.
    if (!STitHDR_SearchTag(component, TIFFTAG_RESOLUTIONUNIT) &&
        (same(stated.xRes * Tiff_cmPerInch, image.xRes) || same(stated.yRes * Tiff_cmPerInch, image.yRes))) {
        stated.xRes *= Tiff_cmPerInch;
        stated.yRes *= Tiff_cmPerInch;
    }
    const TitImage scaled = STitPlace_AtResolution(stated, image.xRes, image.yRes);
    const auto offset = [&](std::uint16_t position, std::uint16_t resolution, double then, double now) {
        const double pixels = STitHDR_Value(component, position) * STitHDR_Value(component, resolution);
        return STitPlace_Round(then > 0 && !same(now, then) ? pixels * now / then : pixels);
    };
    const double across = page.width / page.xRes * image.xRes, down = page.height / page.yRes * image.yRes;
    Placement placement{STitPlace_Round(across),
                        STitPlace_Round(down),
                        image.width,
                        image.height,
                        offset(TIFFTAG_XPOSITION, TIFFTAG_XRESOLUTION, stated.xRes, image.xRes),
                        offset(TIFFTAG_YPOSITION, TIFFTAG_YRESOLUTION, stated.yRes, image.yRes)};
    const bool replaced = image.width != scaled.width || image.height != scaled.height;
    if (replaced && placement.HoldsPage(across, down)) placement.x = placement.y = 0;
    return placement;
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
