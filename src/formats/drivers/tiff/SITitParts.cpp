#include "formats/drivers/tiff/SITitParts.h"

#include "base/files/SFilMisc.h"
#include "base/messages/Debug.h"
#include "base/texts/StringOp.h"
#include "formats/drivers/tiff/SITit.h"
#include "image/SIqifOptions.h"

#include <algorithm>

TitSwitches& SITit_Switches(SImageFormatCode format) {
    static constinit TitSwitches contone, linework, highResolution;
    return format == SImageFormatCode::TitCT   ? contone
           : format == SImageFormatCode::TitLW ? linework
                                               : highResolution;
}

void SITit_ForgetSwitches(SImageFormatCode format) {
    SITit_Switches(format) = {};
}

TitOpenOptions SITit_OpenOptions(const SImage& image, std::string_view text) {
    TitOpenOptions options{.dump = Debug_debug, .noFP = SITit_Switches(image.format).noFP};
    SITit_ForgetSwitches(image.format);
    char letter;
    for (std::string_view value; SIqif_GetClause(text, letter, value);) {
        if (letter == 'f') options.fpName = value;
    }
    return options;
}

void SITit_Describe(SImage& image, const TitImage& found) {
    image.horiRes = found.width;
    image.vertRes = found.height;
    image.channels = found.channels;
    image.linesCMx = found.xRes;
    image.linesCMy = found.yRes;
}

TitOptions SITit_CreateOptions(const SImage& image, std::string_view text) {
    TitOptions options = STitHDR_ParseSpecialOption(text);
    std::string letters(Tiff_channelLetters.substr(0, static_cast<std::size_t>(image.channels)));
    for (std::size_t i = 0; i < std::min(letters.size(), options.colours.size()); ++i) {
        letters[i] = StringOp_Upper(options.colours[i]);
    }
    options.colours = letters;
    return options;
}

TitImage SITit_NewImage(const SImage& image, const TitOptions& options) {
    return {image.horiRes,  image.vertRes,  image.channels,
            image.linesCMx, image.linesCMy, options.orientation};
}

std::optional<TitOverview> SITit_Overview(const SImage& image, const TitOptions& options) {
    const double scale = 28.35 / image.linesCMx;
    if (!options.overview || image.sequence == SImageScanOrder::Random || image.suffix.empty() ||
        image.suffix.size() >= 4 || !(scale > 0 && scale < 0.5)) {
        return {};
    }
    TitImage coarse = SITit_NewImage(image, options);
    coarse.width = static_cast<std::int32_t>(scale * image.horiRes);
    coarse.height = static_cast<std::int32_t>(scale * image.vertRes);
    if (coarse.width == 0 || coarse.height == 0) return {};
    coarse.xRes *= static_cast<double>(coarse.width) / image.horiRes;
    coarse.yRes *= static_cast<double>(coarse.height) / image.vertRes;
    std::string suffix = ".v" + image.suffix.substr(1);
    std::ranges::transform(suffix, suffix.begin(), StringOp_Lower);
    return TitOverview{SITit_WithSuffix(image.name, suffix), coarse};
}

std::string SITit_WithSuffix(std::string_view name, std::string_view suffix) {
    return std::string(name.substr(0, name.size() - SFilMisc_SuffixOf(name).size())).append(suffix);
}
