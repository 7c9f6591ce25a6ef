// Native Scitex pictures, which are only read. "volume/7.nct" is the one at block 7 of a device or file.
#include "formats/drivers/Drivers.h"
#include "formats/drivers/foreign/SIsciParts.h"
#include "formats/foreign/scitex/SSnatiCT.h"

#include <sys/stat.h>

namespace {

class File : public SImageFile {
public:
    bool Read(SImage&, const SImageSpan&, SScan& scan) override { return SSnatiCT_Read(file, scan); }
    bool Skip(SImage&, const SImageSpan&) override { return SSnatiCT_Skip(file); }

    Owned<SSnatiCT> file;
};

bool SInatiCT_Open(SImage& image, std::string_view options) {
    const std::size_t slash = image.name.rfind('/');
    const std::string volume = image.name.substr(0, slash);
    struct stat status;
    const bool inVolume = slash != npos && stat(volume.c_str(), &status) == 0 && !S_ISDIR(status.st_mode);

    File& file = SImage_Attach<File>(image);
    SciImage found;
    file.file = inVolume ? SSnatiCT_Open(volume, SIsci_HeaderOffset(options), found)
                         : SSnatiCT_Open(image.name, 0, found);
    SIsci_Describe(image, found);
    return bool(file.file);
}

void SInatiCT_Capabilities(SImageAccess access, std::string_view, SImageCaps& caps) {
    if (access != SImageAccess::Read) caps.channelCounts = {};
}

} // namespace

constinit const SImageFormat SInatiCT_format{.reads = {SImageScanOrder::TopBottom},
                                             .minChannels = 4,
                                             .maxChannels = 4,
                                             .open = SInatiCT_Open,
                                             .create = SIsci_RefuseCreate,
                                             .inquire = SInatiCT_Capabilities};
