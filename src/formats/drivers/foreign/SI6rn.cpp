// RN6 files, as RGB. What is written is opaque.
#include "formats/drivers/Drivers.h"
#include "formats/foreign/graphics/S6RN.h"

namespace {

class File : public SImageFile {
public:
    bool Read(SImage&, const SImageSpan&, SScan& scan) override {
        for (std::size_t x = 0; x < scan.length; ++x) {
            S6RNPixel pixel;
            if (!S6RN_RN6readPixel(*rn6, pixel)) return false;
            for (std::size_t c = 0; c < 3; ++c) scan.channels[c][x] = pixel[c];
        }
        return true;
    }
    bool Skip(SImage&, const SImageSpan& span) override {
        return S6RN_RN6Skip(*rn6, static_cast<std::size_t>(span.count));
    }
    bool Write(SImage&, const SImageSpan&, const SScan& scan) override {
        for (std::size_t x = 0; x < scan.length; ++x) {
            if (!S6RN_RN6writePixel(*rn6,
                                    {scan.channels[0][x], scan.channels[1][x], scan.channels[2][x], 255}))
                return false;
        }
        return true;
    }
    bool Finish(SImage&) override { return S6RN_RN6finishRun(rn6); }

    Owned<S6RN> rn6;
};

bool SI6rn_Open(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    file.rn6 = S6RN_RN6openFile(image.name, image.horiRes, image.vertRes);
    image.channels = 3;
    return bool(file.rn6);
}

bool SI6rn_Create(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    file.rn6 = S6RN_RN6createFile(SImage_NewFile(image, image.name), image.horiRes, image.vertRes);
    return bool(file.rn6);
}

} // namespace

constinit const SImageFormat SI6rn_format{.reads = {SImageScanOrder::TopBottom},
                                          .writes = {SImageScanOrder::TopBottom},
                                          .minChannels = 3,
                                          .maxChannels = 3,
                                          .maxWidth = 65535,
                                          .maxHeight = 65535,
                                          .open = SI6rn_Open,
                                          .create = SI6rn_Create};
