// The driver of icons.
#include "formats/drivers/Drivers.h"
#include "formats/own/SPIXMAP.h"

namespace {

class File : public SImageFile {
public:
    bool Read(SImage&, const SImageSpan& span, SScan& scan) override {
        (span.column ? SPIXMAP_GetColumns : SPIXMAP_GetScans)(*icon, span.x, span.y, span.count, scan);
        return SPIXMAP_pxmError == pxmNone;
    }

    bool Write(SImage& image, const SImageSpan& span, const SScan& scan) override {
        (span.column ? SPIXMAP_PutColumns : SPIXMAP_PutScans)(*icon, span.x, span.y, span.count,
                                                              image.selectedChannels, scan);
        return SPIXMAP_pxmError == pxmNone;
    }

    bool Finish(SImage&) override {
        SPIXMAP_Close(icon);
        return SPIXMAP_pxmError == pxmNone;
    }

    Owned<SPIXMAP> icon;
};

bool SIpixmap_Open(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    file.anywhere = true;
    file.icon = SPIXMAP_Open(image.name, image.access == SImageAccess::Read, image.horiRes, image.vertRes,
                             image.channels);
    return bool(file.icon);
}

bool SIpixmap_Create(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    file.padded = false; // it begins white
    file.icon =
        SPIXMAP_Create(SImage_NewFile(image, image.name), image.horiRes, image.vertRes, image.channels);
    return bool(file.icon);
}

} // namespace

constinit const SImageFormat SIpixmap_format{.reads = SImage_allOrders,
                                             .writes = SImage_allOrders,
                                             .updates = SImage_allOrders,
                                             .open = SIpixmap_Open,
                                             .create = SIpixmap_Create};
