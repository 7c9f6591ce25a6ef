// "null.dev" swallows every image, and is read as one white pixel.
#include "formats/drivers/Drivers.h"

#include <cstring>

namespace {

class File : public SImageFile {
public:
    File() { anywhere = true; }

    bool Read(SImage&, const SImageSpan&, SScan& scan) override {
        for (std::size_t c = 0; c < static_cast<std::size_t>(scan.channelCount); ++c)
            std::memset(scan.channels[c], 255, scan.length);
        return true;
    }
    bool Write(SImage&, const SImageSpan&, const SScan&) override { return true; }
};

bool SInull_Open(SImage& image, std::string_view) {
    SImage_Attach<File>(image);
    image.horiRes = image.vertRes = image.channels = 1;
    image.linesCMx = image.linesCMy = 120;
    return true;
}

bool SInull_Create(SImage& image, std::string_view) {
    SImage_Attach<File>(image);
    image.setLUT = [](SImage&, std::size_t, std::size_t, const SImageLUT&) { SImage_imgError = imgNone; };
    return true;
}

} // namespace

constinit const SImageFormat SInull_format{.reads = SImage_allOrders,
                                           .writes = SImage_allOrders,
                                           .updates = SImage_allOrders,
                                           .open = SInull_Open,
                                           .create = SInull_Create};
