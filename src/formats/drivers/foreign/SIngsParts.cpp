#include "formats/drivers/foreign/SIngsParts.h"

#include "base/files/DirAcces.h"
#include "formats/common/Runs.h"

#include <algorithm>

namespace {

constexpr std::int32_t previewSides[] = {96, 960};
constexpr std::int32_t leastSide = 2; // that the scaler makes

// The name itself when there is no such file.
std::string Existing(std::string_view name) {
    for (const std::string& spelling : NGS_Spellings(name)) {
        if (DirAcces_Access(spelling, AccessMode::Exists)) return spelling;
    }
    return std::string(name);
}

NGSImage PreviewOf(const SImage& image, std::int32_t side) {
    const double scale = static_cast<double>(side) / std::max(image.horiRes, image.vertRes);
    const auto scaled = [&](std::int32_t size) {
        return std::max(static_cast<std::int32_t>(size * scale + 0.5), leastSide);
    };
    return {scaled(image.horiRes), scaled(image.vertRes), image.linesCMx * scale, image.linesCMy * scale};
}

} // namespace

void SIngs_Describe(SImage& image, const NGSImage& found, std::int32_t channels) {
    image.horiRes = found.width;
    image.vertRes = found.height;
    image.channels = channels;
    image.linesCMx = found.resX;
    image.linesCMy = found.resY;
}

std::string SIngs_Rename(SImage& image, std::string_view suffix) {
    const NGSName names = SNGSct_CreateName(image.name, suffix, image.horiRes, image.vertRes);
    SImage_NewFileInPlace(image, names.fullName);
    image.baseName = names.shortName;
    image.suffix = '.' + names.fullName.substr(names.fullName.rfind('-') + 1);
    return std::exchange(image.name, names.fullName);
}

bool SIngs_GivenUp(const SImage& image) {
    if (!SImage_IsNew(image) || image.currentRow < 0) return false;
    SImage_imgError = imgWriteFailed;
    return true;
}

void SIngs_Remove(std::string_view name, std::string_view) {
    const std::string_view stem = name.substr(0, name.find_last_of(".-"));
    for (const std::int32_t side : previewSides)
        DirAcces_RemoveFile(
            Existing(std::string(stem) + SNGSct_CreateName("", SNGSpc_suffix, side, side).fullName));
    DirAcces_Remove(Existing(name));
}

bool NGSPreviews::Begin(SImage& image, const std::string& name, const SImageLUT* lut) {
    lut_ = lut;
    for (const std::int32_t side : previewSides) {
        const NGSImage small = PreviewOf(image, side);
        const auto width = static_cast<std::size_t>(small.width);
        SImage_NewFileInPlace(image, SNGSct_CreateName(name, SNGSpc_suffix, side, side).fullName);
        std::string own = name;
        Preview preview{.file = SNGSpc_Create(own, small),
                        .scaler = ScaleImg_Create(image.horiRes, image.vertRes, small.width, small.height,
                                                  lut ? 1 : 4,
                                                  lut ? ScalQImgMethod::Nearest : ScalQImgMethod::Smooth),
                        .indices = SScan_Create(1, width, true),
                        .colours = SScan_Create(4, width, false),
                        .rowsLeft = small.height};
        if (!preview.file || !preview.scaler || !preview.indices || !preview.colours) return false;
        previews_.push_back(std::move(preview));
    }
    return true;
}

void NGSPreviews::NextLine(Preview& preview) const {
    ScaleImg_GetScan(*preview.scaler, lut_ ? *preview.indices : *preview.colours);
    if (!lut_) return;
    const SScan& indices = *preview.indices;
    RunSink sink(*preview.colours, SScan_maxChannelSet, preview.colours->allocLength);
    Runs_ForEach(indices, 1, sink.left(), sink.left(), [&](std::size_t entry, std::size_t length) {
        sink.Put(length, (*lut_)[indices.channels[0][entry]].data());
    });
}

bool NGSPreviews::Put(const SScan& line) {
    for (Preview& preview : previews_) {
        ScaleImg_PutScan(*preview.scaler, line);
        while (ScaleImg_DataReady(*preview.scaler)) {
            NextLine(preview);
            if (preview.rowsLeft > 0 && !SNGSpc_PutScan(*preview.file, --preview.rowsLeft, *preview.colours))
                return false;
        }
    }
    return true;
}

bool NGSPreviews::Close() {
    return std::ranges::all_of(previews_, SNGSpc_Close, &Preview::file);
}
