// DRAS files. They keep no resolution, only the shape of their pixels. A fourth channel isn't written.
//
// Flag of the create: c run-length coded.
#include "formats/common/LineworkFile.h"
#include "formats/drivers/Drivers.h"
#include "formats/foreign/prepress/SDRAS.h"
#include "image/SIqifOptions.h"

#include <algorithm>

namespace {

class RGBFile : public SImageFile {
public:
    bool Read(SImage&, const SImageSpan&, SScan& scan) override { return SDRAS_ReadScan(*dras, scan); }
    bool Skip(SImage&, const SImageSpan&) override { return SDRAS_SkipScan(*dras); }
    bool Write(SImage&, const SImageSpan&, const SScan& scan) override {
        return SDRAS_WriteScan(*dras, scan);
    }
    bool Finish(SImage&) override { return SDRAS_Close(dras); }

    Owned<SDRAS> dras;
};

class IndexedFile : public LineworkFile {
public:
    bool Take(SImage& image, Owned<SDRAS> dras) {
        dras_ = std::move(dras);
        SDRASColours table;
        SDRAS_GetLUT(*dras_, table);
        Begin(image, 3, table.size());
        for (const auto& colour : table) std::ranges::copy(colour, lut[colours++].begin());
        indices_ = SScan_Create(1, static_cast<std::size_t>(image.horiRes), false);
        return bool(indices_);
    }

    bool Read(SImage& image, const SImageSpan&, SScan& scan) override {
        if (!SDRAS_ReadScan(*dras_, *indices_)) return false;
        RunSink sink(scan, image.selectedChannels);
        Runs_ForEach(*indices_, 1, scan.length, scan.length, [&](std::size_t entry, std::size_t length) {
            sink.Put(length, Colour(image, indices_->channels[0][entry]));
        });
        return true;
    }
    bool Skip(SImage&, const SImageSpan&) override { return SDRAS_SkipScan(*dras_); }

private:
    Owned<SDRAS> dras_;
    Owned<SScan> indices_;
};

bool SIdras_Open(SImage& image, std::string_view) {
    SDRASPicture picture;
    Owned<SDRAS> dras = SDRAS_Open(image.name, picture);
    if (!dras) return false;
    image.horiRes = picture.width;
    image.vertRes = picture.height;
    image.linesCMx *= double(picture.width) / picture.scaledWidth;
    image.linesCMy *= double(picture.height) / picture.scaledHeight;
    image.compressionClass = picture.runLength;
    if (picture.indexed) return SImage_Attach<IndexedFile>(image).Take(image, std::move(dras));
    image.channels = 3;
    SImage_Attach<RGBFile>(image).dras = std::move(dras);
    return true;
}

bool SIdras_Create(SImage& image, std::string_view options) {
    RGBFile& file = SImage_Attach<RGBFile>(image);
    file.dras = SDRAS_Create(SImage_NewFile(image, image.name),
                             {image.horiRes, image.vertRes, SIqif_SearchOpt(options, 'c')});
    return bool(file.dras);
}

void SIdras_Capabilities(SImageAccess access, std::string_view, SImageCaps& caps) {
    caps.indexed = access == SImageAccess::Read;
    if (caps.indexed) caps.indexedOrders = caps.orders;
}

} // namespace

constinit const SImageFormat SIdras_format{.reads = {SImageScanOrder::TopBottom},
                                           .writes = {SImageScanOrder::TopBottom},
                                           .minChannels = 3,
                                           .maxChannels = 4,
                                           .maxWidth = 65535,
                                           .maxHeight = 65535,
                                           .open = SIdras_Open,
                                           .create = SIdras_Create,
                                           .inquire = SIdras_Capabilities};
