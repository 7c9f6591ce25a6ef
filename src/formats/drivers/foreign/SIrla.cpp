// RLA files, as RGB.
#include "formats/drivers/Drivers.h"
#include "formats/foreign/graphics/SRLA.h"

namespace {

class File : public SImageFile {
public:
    bool Read(SImage&, const SImageSpan&, SScan& scan) override {
        for (std::size_t x = 0; x < scan.length; ++x) {
            SRLAPixel pixel;
            if (!SRLA_RLAreadPixel(*rla, pixel)) return false;
            for (std::size_t c = 0; c < 3; ++c) scan.channels[c][x] = pixel[c];
        }
        return true;
    }
    bool Skip(SImage&, const SImageSpan& span) override {
        SRLA_RLASkip(*rla, static_cast<std::size_t>(span.count));
        return true;
    }
    bool Write(SImage&, const SImageSpan&, const SScan& scan) override {
        for (std::size_t x = 0; x < scan.length; ++x) {
            if (!SRLA_RLAwritePixel(*rla, {scan.channels[0][x], scan.channels[1][x], scan.channels[2][x]}))
                return false;
        }
        return true;
    }
    bool Finish(SImage&) override { return SRLA_RLAfinishRun(rla); }

    Owned<SRLA> rla;
};

bool SIrla_Open(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    file.rla = SRLA_RLAopenFile(image.name, image.horiRes, image.vertRes);
    image.channels = 3;
    return bool(file.rla);
}

bool SIrla_Create(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    file.rla =
        SRLA_RLAcreateFile(SImage_NewFile(image, image.name), image.name, image.horiRes, image.vertRes);
    return bool(file.rla);
}

} // namespace

constinit const SImageFormat SIrla_format{.reads = {SImageScanOrder::TopBottom},
                                          .writes = {SImageScanOrder::TopBottom},
                                          .minChannels = 3,
                                          .maxChannels = 3,
                                          .maxWidth = SRLA_longestSide,
                                          .maxHeight = SRLA_longestSide,
                                          .open = SIrla_Open,
                                          .create = SIrla_Create};
