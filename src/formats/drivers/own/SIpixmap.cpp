// The driver of icons.
#include "formats/drivers/Drivers.h"
#include "formats/own/SPIXMAP.h"

namespace {

class File : public SImageFile {
public:
    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        Owned<SScan> all; // an icon delivers every channel
        if (scan.channelCount < image.channels) {
            all = SScan_Create(image.channels, scan.length, false);
            if (!all) return false;
            for (std::size_t c = 0, place = 0; c < ChannelSet_size; ++c) {
                if (image.selectedChannels.has(c)) all->channels[c] = scan.channels[place++];
            }
        }
        (span.column ? SPIXMAP_GetColumns : SPIXMAP_GetScans)(*icon, span.x, span.y, span.count,
                                                              all ? *all : scan);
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
    image.channelSelectable = image.access != SImageAccess::Read; // a thumbnail follows its image's selection
    file.icon = SPIXMAP_Open(image.name, image.access == SImageAccess::Read, image.horiRes, image.vertRes,
                             image.channels);
    return bool(file.icon);
}

bool SIpixmap_Create(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    image.channelSelectable = true;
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
