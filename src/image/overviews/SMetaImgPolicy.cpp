// Which overview an image gets, and which one to show.
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "formats/common/FormatInput.h"
#include "image/overviews/SFImage.h"
#include "image/overviews/SIsuffix.h"
#include "image/overviews/SMetaImgParts.h"

#include <algorithm>
#include <cmath>

using enum SMetaImgPolicy;

namespace {

constexpr std::int32_t largest = std::numeric_limits<std::int32_t>::max();
constexpr std::int32_t leastSide = 2; // that the scaler makes
constexpr std::int32_t thumbnailSide = 100, retouchSide = 512, markedWidth = 112;

constinit SMetaImgPolicy policy = Retouch;

std::int32_t Rounded(double pixels) {
    return static_cast<std::int32_t>(std::min<double>(std::floor(pixels + 0.5), largest));
}

std::string_view TiffSuffix(std::string_view fineSuffix) {
    return SMetaImg_Tiff(fineSuffix) ? ".TIF" : ".tif";
}

// Finer than any overview of that many points, whose size may be off by a rounding.
bool IsFiner(std::int32_t columns, std::int32_t rows, std::int32_t width, std::int32_t height) {
    return columns - 1 > std::max(width, leastSide) && rows - 1 > std::max(height, leastSide);
}

// Takes off the text up to the number's end. 0 when there is none.
std::int32_t NumberBehind(std::string_view words, std::string_view& text) {
    const std::size_t at = text.find(words);
    text = at == npos ? "" : text.substr(at + words.size());
    std::int32_t number = 0;
    BConvert_StrToInt(text, number);
    return number;
}

bool NeverHasOne(const SImage& image) {
    static constexpr std::string_view suffixes[] = {".dev", ".al", ".xct", ".xlw", ".Xlw", ".hct", ".hlw"};
    return std::ranges::count(suffixes, image.suffix) > 0 || SFilMisc_IsOldTmpName(image.baseName) ||
           image.indexed || (image.suffix == ".qlf" && std::int64_t{image.horiRes} * image.vertRes > 1 << 24);
}

SMetaImgOverview ThumbnailOf(const SImage& image) {
    const double longer = std::max(image.horiRes, image.vertRes);
    const auto side = [&](double pixels) {
        return std::max(Rounded(pixels * thumbnailSide / longer), leastSide);
    };
    SMetaImgOverview thumbnail{.width = side(image.horiRes), .height = side(image.vertRes), .nearest = false};
    SMetaImg_ThumbnailSuffix(image.suffix, thumbnail.suffix);
    return thumbnail;
}

// A thumbnail where more is wanted, and whatever would have to be enlarged by half, is the last choice.
std::int64_t Distance(const SImage& image, std::int32_t wanted) {
    constexpr std::int32_t thumbnailDiagonal = 142;
    const double width = image.horiRes, height = image.vertRes;
    const auto diagonal = static_cast<std::int64_t>(std::sqrt(width * width + height * height));
    const bool tooSmall = (diagonal <= thumbnailDiagonal && wanted > thumbnailDiagonal) ||
                          2 * std::int64_t{wanted} >= 3 * diagonal;
    return tooSmall ? largest - 1 : std::abs(wanted - diagonal);
}

Owned<SImage> OpenToShow(std::string_view name) {
    return SFImage_Open(name, true, SImageAccess::Read, SImageScanOrder::TopBottom);
}

} // namespace

std::string_view SMetaImg_FileSuffix(std::string_view fineSuffix) {
    const bool tiff = policy == Tiff || policy == WrappedTiff || policy == MarkedTiff;
    return tiff ? TiffSuffix(fineSuffix) : policy == Eps ? ".eps" : "";
}

bool SMetaImg_IsPicture(const std::string& name) {
    std::int32_t width = 0, height = 0;
    if (const auto image = SFImage_Open(name, true, SImageAccess::Read, SImageScanOrder::TopBottom)) {
        SMetaImg_ComputeDTPscaleRes(*image, true, width, height);
        return IsFiner(image->horiRes, image->vertRes, width, height);
    }
    if (!DirAcces_Access(name, AccessMode::Exists)) return false;
    FormatInput file;
    if (!file.Open(name)) return true;
    std::string head(static_cast<std::size_t>(std::min<std::int64_t>(file.size(), 4096)), '\0');
    file.Read(head);
    if (UpToNul(head).empty()) return false; // what a power cut left of an overview

    // EPS files can't be opened. Those of this program tell their size in pixels, and then in points.
    std::string_view rest = head;
    const std::int32_t columns = NumberBehind("\nYoltImage begin\n/columns ", rest);
    const std::int32_t rows = NumberBehind("/rows ", rest);
    width = NumberBehind("/width ", rest);
    height = NumberBehind("/height ", rest);
    return columns == 0 || IsFiner(columns, rows, width, height);
}

void SMetaImg_SelectPolicy(SMetaImgPolicy chosen) {
    SMetaImg_imgError = imgNone;
    policy = chosen;
}

SMetaImgPolicy SMetaImg_QueryPolicy() {
    return policy;
}

bool SMetaImg_DefaultPolicyProc(const SImage* fine, SMetaImgOverview& overview) {
    overview = {};
    if (policy == None || policy > Dtp || !fine || NeverHasOne(*fine)) return false;
    if (std::int32_t factor = 0; policy == Retouch || policy == BySuffix) {
        SMetaImg_ComputeRETOUCHscaleRes(*fine, overview.width, overview.height, factor);
    } else {
        SMetaImg_ComputeDTPscaleRes(*fine, policy == WrappedTiff || policy == MarkedTiff, overview.width,
                                    overview.height);
    }
    const bool ownFormats = policy == Retouch || policy == BySuffix || policy == Dtp;
    if (ownFormats) {
        SMetaImg_OvwSuffix(fine->suffix, overview.suffix);
    } else {
        overview.suffix = policy == Eps ? ".eps" : TiffSuffix(fine->suffix);
    }

    if (policy == BySuffix) {
        const char letter = fine->suffix.size() > 1 ? fine->suffix[1] : ' ';
        if (letter < 'a' || letter > 'z') overview = ThumbnailOf(*fine);
        return letter != 'P';
    }
    const bool wider = fine->horiRes > overview.width, higher = fine->vertRes > overview.height;
    if (wider || higher) return wider && higher;
    overview = ThumbnailOf(*fine);
    return ownFormats && std::max(fine->horiRes, fine->vertRes) > thumbnailSide;
}

void SMetaImg_ComputeDTPscaleRes(const SImage& image, bool atLeast112, std::int32_t& width,
                                 std::int32_t& height) {
    if (image.linesCMx <= 0.00001 || image.linesCMy <= 0.00001) {
        width = height = 32000;
        return;
    }
    constexpr double pointsPerCM = 28.3464566929134;
    const double widthCM = image.horiRes / image.linesCMx, heightCM = image.vertRes / image.linesCMy;
    width = Rounded(pointsPerCM * widthCM);
    height = Rounded(pointsPerCM * heightCM);
    if (atLeast112 && width < markedWidth) {
        width = markedWidth;
        height = static_cast<std::int32_t>(std::min<std::int64_t>(
            (image.horiRes / 2 + std::int64_t{image.vertRes} * markedWidth) / image.horiRes, largest));
    } else if (width < leastSide && height < leastSide) {
        width = height = leastSide;
    } else if (width < leastSide) {
        width = leastSide;
        height = Rounded(leastSide / widthCM * heightCM);
    } else if (height < leastSide) {
        height = leastSide;
        width = Rounded(leastSide / heightCM * widthCM);
    }
}

void SMetaImg_ComputeRETOUCHscaleRes(const SImage& image, std::int32_t& width, std::int32_t& height,
                                     std::int32_t& factor) {
    const std::int32_t finer = image.suffix == ".cnt" ? 8 : 1; // than the picture that it belongs to
    const std::int32_t across = image.horiRes / finer, down = image.vertRes / finer;
    const bool isOverview = image.suffix.starts_with(".QI");
    factor = std::max(across, down) / (isOverview ? thumbnailSide : retouchSide + 1) + 1;
    const auto side = [&](std::int32_t pixels) {
        return std::max(pixels / factor + (isOverview || pixels % factor != 0 ? 1 : 0), leastSide);
    };
    width = side(across);
    height = side(down);
    factor *= finer;
}

void SMetaImg_OvwSuffix(std::string_view suffix, TextOut result) {
    SIsuffix_OvwSuffix(suffix, false, result);
}

void SMetaImg_OvwSuffixFromFineSuffix(std::string_view suffix, TextOut result) {
    SMetaImg_OvwSuffix(suffix, result);
}

void SMetaImg_ThumbnailSuffix(std::string_view suffix, TextOut result) {
    SIsuffix_OvwSuffix(suffix, true, result);
}

Owned<SImage> SMetaImg_Lookup(std::string_view name, std::string_view alternative, bool noFine,
                              std::int32_t diagonal) {
    const SMetaImgPassing passing;
    ErrorLevel level;
    auto best = OpenToShow(name);
    level.End();
    if (!best) return nullptr;
    const double widthCM = best->horiRes / best->linesCMx, heightCM = best->vertRes / best->linesCMy;

    std::string dotted(name); // "scan-rc1" stands for "scan.rc1"
    if (const std::size_t dash = dotted.rfind('-'); !SFilMisc_HasSuffix(dotted) && dash != npos)
        dotted[dash] = '.';
    const std::string_view suffix = SFilMisc_SuffixOf(dotted);

    std::int64_t least = noFine || !alternative.empty() ? largest : Distance(*best, diagonal);
    const auto consider = [&](std::string_view other) {
        const ErrorLevel quiet;
        auto image = OpenToShow(other);
        if (!image || Distance(*image, diagonal) >= least) return;
        least = Distance(*image, diagonal);
        best = std::move(image);
    };
    if (!noFine && !alternative.empty()) {
        consider(alternative);
        consider(dotted);
    }
    std::string thumbnail, overview;
    SMetaImg_ThumbnailSuffix(suffix, thumbnail);
    SMetaImg_OvwSuffix(suffix, overview);
    for (const auto other :
         std::array<std::string_view, 5>{thumbnail, overview, TiffSuffix(suffix), ".rpw", ".rpx"})
        consider(SMetaImg_WithSuffix(dotted, other));

    SFImage_imgError = SImage_imgError = imgNone;
    best->linesCMx = best->horiRes / widthCM;
    best->linesCMy = best->vertRes / heightCM;
    return best;
}
