// Ranges whose screen is a file, and the parameters that are stored beside it.
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/StringOp.h"
#include "containers/settings/SImgInfo.h"
#include "containers/text/FollowedFile.h"
#include "image/SImage.h"
#include "image/SScan.h"
#include "screening/PixelCount.h"
#include "screening/sets/SHlfScrParts.h"

#include <algorithm>
#include <map>

namespace {

constexpr SHlfGenSize sizeOfAMissingFile{47, 47};

struct CachedParams {
    SHlfScrFileParams params;
    bool found = false;
    std::optional<std::array<FileStamp, 2>> stamps; // of the screen file and of the one beside it
};
constinit Lasting<std::map<std::string, CachedParams>> cache;

// A key counts only when its whole value converts.
struct Keys {
    const SImgInfo* info;

    std::string Value(std::string_view name) const {
        std::string text;
        SImgInfo_Lookup(info, "DevazoVo_" + std::string(name), text);
        return text;
    }

    template <class Number> bool Convert(std::string_view name, Number& value, auto convert) const {
        const std::string text = Value(name);
        std::string_view rest = text;
        Number number{};
        if (!convert(rest, number) || !rest.empty()) return false;
        value = number;
        return true;
    }

    bool Real(std::string_view name, double& value) const { return Convert(name, value, BConvert_StrToReal); }

    template <class Code> bool Below(std::uint32_t limit, std::string_view name, Code& code) const {
        std::uint32_t number = 0;
        if (!Convert(name, number, BConvert_StrToCard) || number >= limit) return false;
        code = static_cast<Code>(number);
        return true;
    }
};

void ReadVario(const Keys& keys, SHlfGenVario& v) {
    keys.Below(5, "VarioMode", v.mode);
    keys.Real("VarioMinDotSize", v.minDotSize);
    keys.Real("VarioMinDotSize2", v.minDotSize2);
    keys.Real("VarioFillStartSize", v.fillStartSize);
    if (!keys.Real("VarioMinFillDotSize", v.minFillDotSize)) keys.Real("VarioFillDotSize", v.minFillDotSize);
    keys.Real("VarioMaxFillDotSize", v.maxFillDotSize);
    keys.Real("VarioVanishDotSize", v.vanishDotSize);
    keys.Real("VarioMinDotMix", v.minDotMix);
    keys.Real("VarioStartFillRate", v.startFillRate);
    keys.Real("VarioEndFillRate", v.endFillRate);
}

std::int32_t FittedEdge(std::int32_t edge, std::int32_t wanted, double ofFile, double ofSet) {
    if (wanted >= 1) return wanted;
    if (!(ofFile > 0 && ofSet > 0)) return edge;
    const double scaled = ofSet * edge / ofFile + 0.5;
    return IsPixelCount(scaled) ? static_cast<std::int32_t>(scaled) : 0;
}

} // namespace

Owned<SImage> SHlfScr_OpenScreenFile(const SHlfScrDescriptor& descriptor) {
    return SImage_OpenStored(descriptor.screenFile, true, SImageAccess::Read, SImageScanOrder::TopBottom);
}

bool SHlfScr_ReadRows(SImage& image, FunctionRef<void(std::int32_t y, const SScan& row)> take) {
    const Owned<SScan> scan = SScan_Create(image.channels, static_cast<std::size_t>(image.horiRes), false);
    if (!scan || image.sequence >= SImageScanOrder::LeftRight) return false;
    for (std::int32_t rows = 0; rows < image.vertRes; ++rows) {
        const std::int32_t y = image.currentRow;
        image.readScan(image, scan);
        if (SImage_imgError != imgNone || y < 0 || y >= image.vertRes) return false;
        take(y, *scan);
    }
    return true;
}

bool SHlfScr_IsBilevel(std::span<const std::uint8_t> pixels) {
    return std::ranges::all_of(pixels, [](std::uint8_t level) { return level == 0 || level == 255; });
}

SHlfScrRange SHlfScr_Load(const SHlfScrDescriptor& descriptor) {
    const ErrorLevel level;
    SHlfScrRange range = SHlfScr_NewRaster(descriptor);
    const Owned<SImage> image = SHlfScr_OpenScreenFile(descriptor);
    range.notFound = !image;
    range.cell.size = range.fileSize =
        image ? SHlfGenSize{image->horiRes, image->vertRes} : sizeOfAMissingFile;
    if (!image) return range;
    range.resolution = {image->linesCMx, image->linesCMy};
    bool grey = image->channels != 1;
    const auto test = [&](std::int32_t, const SScan& row) {
        grey = grey || !SHlfScr_IsBilevel({row.channels[0] + 0, static_cast<std::size_t>(image->horiRes)});
    };
    range.bilevel = !grey && SHlfScr_ReadRows(*image, test) && !grey;
    return range;
}

SHlfGenSize SHlfScr_CalcFileRasterSize(SHlfGenSize fileSize, SHlfGenSize wanted, SHlfGenResolution ofFile,
                                       SHlfGenResolution ofSet) {
    return {FittedEdge(fileSize.x, wanted.x, ofFile.x, ofSet.x),
            FittedEdge(fileSize.y, wanted.y, ofFile.y, ofSet.y)};
}

void SHlfScr_UpdateFileRasterSize(const SHlfScr& set, SHlfScrRange& range) {
    if (!range.descriptor.isFileRaster || range.notFound) return;
    const SHlfScrRange* inherited = SHlfScr_InheritedRange(set, range.descriptor);
    range.cell.size =
        SHlfScr_CalcFileRasterSize(range.fileSize, inherited ? inherited->cell.size : SHlfGenSize{},
                                   range.resolution, set.descriptor.resolution);
}

void SHlfScr_UpdateAllFileRasterSizes(SHlfScr& set) {
    SHlfScr_ForEachRange(set, [&](SHlfScrRange& range) { SHlfScr_UpdateFileRasterSize(set, range); });
}

bool SHlfScr_LookupParams(std::string_view fileName, SHlfScrFileParams& params) {
    params = {.descriptor = {.isFileRaster = true,
                             .hybridLevel = 255,
                             .frequency = 0,
                             .angle = 0,
                             .anglePrecision = 0,
                             .minDotSize = 0,
                             .screenFile = std::string(fileName)}};
    SHlfScrDescriptor& d = params.descriptor;
    const ErrorLevel level;
    const Owned<SImgInfo> info = SImgInfo_Retrieve(d.screenFile);
    if (std::string key, value; !SImgInfo_Browse(info, true, key, value)) return false;

    const Keys keys{info};
    keys.Real("RealFreq", params.realFrequency);
    keys.Real("RealAngle", params.realAngle);
    keys.Real("Freq", d.frequency);
    keys.Real("Angle", d.angle);
    keys.Real("Precision", d.anglePrecision);
    d.hasWallWidth = keys.Real("WallWidth", d.wallWidth) && std::fabs(d.wallWidth) > 1e-6;
    keys.Real("MinDotSize", d.minDotSize);
    keys.Below(4, "Form", d.rasterForm);
    keys.Below(15, "Shape", d.pointShape);
    d.isHybrid = keys.Below(256, "HybridLevel", d.hybridLevel) && d.hybridLevel != 255;
    if (SHlfGenVectors v; keys.Real("dX1", v.dX1) && keys.Real("dY1", v.dY1) && keys.Real("dX2", v.dX2) &&
                          keys.Real("dY2", v.dY2))
        params.vectors = v;
    params.doubleDots =
        StringOp_CompareStrIgnoreCase(StringOp_Stripped(keys.Value("DoubleDots")), "true") == 0;
    ReadVario(keys, d.vario);
    return true;
}

bool SHlfScr_LookupFileRasterParams(std::string_view fileName, SHlfScrFileParams& params) {
    CachedParams& entry = (*cache)[std::string(fileName)];
    std::string infoName(fileName);
    SImgInfo_InfoFilename(infoName);
    if (const std::array stamps{FileStamp::Of(fileName), FileStamp::Of(infoName)}; entry.stamps != stamps) {
        entry.found = SHlfScr_LookupParams(fileName, entry.params);
        entry.stamps = stamps;
    }
    params = entry.params;
    return entry.found;
}

bool SHlfScr_GetFileRasterParams(std::string_view fileName, SHlfScrDescriptor& descriptor,
                                 double& realFrequency, double& realAngle, bool& doubleDots) {
    SHlfScrFileParams params;
    const bool found = SHlfScr_LookupFileRasterParams(fileName, params);
    descriptor = params.descriptor;
    if (!found) descriptor.vario = {SHlfGenVarioMode::None, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    realFrequency = params.realFrequency;
    realAngle = params.realAngle;
    doubleDots = params.doubleDots;
    return found;
}

bool SHlfScr_GetFileRasterCellDesc(std::string_view fileName, SHlfGenVectors& vectors) {
    SHlfScrFileParams params;
    const bool found = SHlfScr_LookupFileRasterParams(fileName, params);
    vectors = params.vectors;
    return found;
}

bool SHlfScr_UpdateFileRasterParams(SHlfScrDescriptor& descriptor) {
    if (!descriptor.isFileRaster || descriptor.dontRaster) return true;
    const SHlfScrDescriptor own = descriptor;
    SHlfScrFileParams rest;
    const bool found = SHlfScr_GetFileRasterParams(own.screenFile, descriptor, rest.realFrequency,
                                                   rest.realAngle, rest.doubleDots);
    const auto keep = [&](auto... members) { ((descriptor.*members = own.*members), ...); };
    using D = SHlfScrDescriptor;
    keep(&D::isMaster, &D::isRemaining, &D::threshold, &D::greyValue, &D::inheritSizeFrom, &D::name,
         &D::gradation, &D::dotgainGradation, &D::keptDotgain);
    return found;
}
