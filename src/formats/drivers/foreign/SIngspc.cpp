// NGS previews. They take three or four channels, and give three.
#include "formats/drivers/Drivers.h"
#include "formats/drivers/foreign/SIngsParts.h"

namespace {

class File : public SImageFile {
public:
    File() { padded = false; }

    bool Read(SImage&, const SImageSpan& span, SScan& scan) override {
        return SNGSpc_GetScan(*file, span.y, scan);
    }
    bool Skip(SImage&, const SImageSpan&) override { return true; }
    bool Write(SImage&, const SImageSpan& span, const SScan& scan) override {
        return SNGSpc_PutScan(*file, span.y, scan);
    }
    bool Finish(SImage& image) override { return SIngs_GivenUp(image) || SNGSpc_Close(file); }

    Owned<SNGSpc> file;
};

bool SIngspc_Open(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    NGSImage found;
    file.file = SNGSpc_Open(image.name, found);
    SIngs_Describe(image, found, 3);
    return bool(file.file);
}

bool SIngspc_Create(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    std::string name = SIngs_Rename(image, SNGSpc_suffix);
    file.file = SNGSpc_Create(name, {image.horiRes, image.vertRes, image.linesCMx, image.linesCMy});
    return bool(file.file);
}

void SIngspc_Capabilities(SImageAccess access, std::string_view, SImageCaps& caps) {
    if (access == SImageAccess::Read) caps.channelCounts = {3 - 1};
}

} // namespace

constinit const SImageFormat SIngspc_format{.reads = {SImageScanOrder::TopBottom},
                                            .writes = {SImageScanOrder::TopBottom},
                                            .minChannels = 3,
                                            .maxChannels = 4,
                                            .maxWidth = NGS_largestSide,
                                            .maxHeight = NGS_largestSide,
                                            .open = SIngspc_Open,
                                            .create = SIngspc_Create,
                                            .inquire = SIngspc_Capabilities};
