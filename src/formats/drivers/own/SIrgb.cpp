// RGB raster files. They keep no resolution.
#include "base/files/BOutIn.h"
#include "formats/drivers/Drivers.h"
#include "formats/own/SRAccRGB.h"
#include "formats/own/SRGBIO.h"

#include <vector>

namespace {

using enum SImageScanOrder;

class SequentialFile : public SImageFile {
public:
    SequentialFile() { runs = true; }
    bool Read(SImage& image, const SImageSpan&, SScan& scan) override {
        return SRGBIO_Read(*rgb, image.selectedChannels, scan);
    }
    bool Skip(SImage&, const SImageSpan&) override { return SRGBIO_Skip(*rgb); }
    bool Write(SImage&, const SImageSpan&, const SScan& scan) override { return SRGBIO_Write(*rgb, scan); }
    bool Finish(SImage&) override { return SRGBIO_Close(rgb); }

    Owned<SRGBIO> rgb;
};

class RandomFile : public SImageFile {
public:
    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        line_.resize(3 * scan.length);
        if (!SRAccRGB_RGBgetScan(*rgb, span.x, span.y, span.count, line_)) return false;
        SScan_DecomposeInterleaved(line_, 3, scan.length, image.selectedChannels, false, &scan);
        return true;
    }

    Owned<SRAccRGB> rgb;

private:
    std::vector<std::uint8_t> line_;
};

bool SIrgb_ResolutionTooLarge(const SImage& image) {
    const bool tooLarge = image.sequence == Random
                              ? image.horiRes > 16383 || image.vertRes > SRAccRGB_longestSide
                              : image.horiRes > 40000 || image.vertRes > 65535;
    if (tooLarge) SImage_Error(imgTooLarge);
    return tooLarge;
}

bool SIrgb_Open(SImage& image, std::string_view) {
    image.channels = 3;
    image.channelSelectable = true;
    if (image.sequence == Random) {
        RandomFile& file = SImage_Attach<RandomFile>(image);
        file.rgb = SRAccRGB_RGBopenFile(image.name, image.horiRes, image.vertRes);
        if (file.rgb) BOutIn_WriteLn(BFileIO_StdErr()); // behind its dots
        return !SIrgb_ResolutionTooLarge(image) && file.rgb;
    }
    SequentialFile& file = SImage_Attach<SequentialFile>(image);
    file.rgb = SRGBIO_Open(image.name,
                           image.sequence == BottomTop ? SRGBIODirection::Reverse : SRGBIODirection::Forward,
                           image.horiRes, image.vertRes);
    return file.rgb && !SIrgb_ResolutionTooLarge(image);
}

bool SIrgb_Create(SImage& image, std::string_view) {
    if (SIrgb_ResolutionTooLarge(image)) return false;
    SequentialFile& file = SImage_Attach<SequentialFile>(image);
    file.rgb = SRGBIO_Create(SImage_NewFile(image, image.name), SRGBIODirection::Forward, image.horiRes,
                             image.vertRes);
    return bool(file.rgb);
}

void SIrgb_Capabilities(SImageAccess access, std::string_view, SImageCaps& caps) {
    caps.channelSelectable = access == SImageAccess::Read;
    if (access == SImageAccess::Update) caps.channelCounts = {};
}

} // namespace

constinit const SImageFormat SIrgb_format{.reads = SImage_rowOrders,
                                          .writes = {TopBottom},
                                          .minChannels = 3,
                                          .maxChannels = 3,
                                          .open = SIrgb_Open,
                                          .create = SIrgb_Create,
                                          .inquire = SIrgb_Capabilities};
