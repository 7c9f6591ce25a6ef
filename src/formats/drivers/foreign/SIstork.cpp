// Stork pictures. They keep no resolution, and both files are written under their own names.
//
// Flag of the create: c run-length coded.
#include "formats/drivers/Drivers.h"
#include "formats/foreign/prepress/SSTORK.h"
#include "image/SIqifOptions.h"

namespace {

class File : public SImageFile {
public:
    bool Read(SImage&, const SImageSpan&, SScan& scan) override { return SSTORK_ReadScan(*stork, scan); }
    bool Skip(SImage&, const SImageSpan&) override { return SSTORK_SkipScan(*stork); }
    bool Write(SImage&, const SImageSpan&, const SScan& scan) override {
        return SSTORK_WriteScan(*stork, scan);
    }
    bool Finish(SImage&) override { return SSTORK_Close(stork); }

    Owned<SSTORK> stork;
};

bool SIstork_Open(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    SSTORKPicture picture;
    file.stork = SSTORK_Open(image.name, picture);
    image.horiRes = picture.width;
    image.vertRes = picture.height;
    image.channels = 4;
    image.compressionClass = file.runs = picture.runLength;
    return bool(file.stork);
}

bool SIstork_Create(SImage& image, std::string_view options) {
    SImage_NewFileInPlace(image, image.name);
    SImage_NewFileInPlace(image, SSTORK_IndexName(image.name));
    File& file = SImage_Attach<File>(image);
    file.runs = SIqif_SearchOpt(options, 'c');
    file.stork = SSTORK_Create(image.name, {image.horiRes, image.vertRes, file.runs});
    return bool(file.stork);
}

void SIstork_Remove(std::string_view name, std::string_view) {
    SSTORK_Remove(name);
}

} // namespace

constinit const SImageFormat SIstork_format{.reads = {SImageScanOrder::TopBottom},
                                            .writes = {SImageScanOrder::TopBottom},
                                            .minChannels = 4,
                                            .maxChannels = 4,
                                            .maxWidth = 65535,
                                            .maxHeight = 65535,
                                            .open = SIstork_Open,
                                            .create = SIstork_Create,
                                            .remove = SIstork_Remove};
