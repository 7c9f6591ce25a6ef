#include "formats/drivers/foreign/SIsciParts.h"

#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"
#include "image/SIqifOptions.h"

std::int64_t SIsci_HeaderOffset(std::string_view options) {
    std::int64_t offset = 0;
    return BConvert_StrToInt64(options, offset) ? offset : 0;
}

void SIsci_Describe(SImage& image, const SciImage& found) {
    image.horiRes = found.width;
    image.vertRes = found.height;
    image.channels = found.channels;
    image.linesCMx = found.resX;
    image.linesCMy = found.resY;
}

SciImage SIsci_NewImage(const SImage& image, std::string_view options) {
    std::string names(SciSUPP_colourLetters.substr(0, static_cast<std::size_t>(image.channels)));
    for (const char ink : SciSUPP_colourLetters.substr(0, image.channels == 1 ? 4 : 0)) {
        if (SIqif_SearchOpt(options, ink) || SIqif_SearchOpt(options, StringOp_Lower(ink))) names = ink;
    }
    return {image.horiRes, image.vertRes, image.channels, image.linesCMx, image.linesCMy, names};
}

bool SIsci_RefuseCreate(SImage&, std::string_view) {
    SImage_imgError = imgDriverFailed;
    return false;
}

bool SIsci_RefuseUfsCreate(SImage&, std::string_view) {
    SImage_imgError = imgCreateFailed;
    return false;
}
