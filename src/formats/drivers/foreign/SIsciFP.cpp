// Scitex pages, in plain files (SIsciFP) and on disks (SIufsFP), which are only read. With the option L a
// page is the numbers of its linework, whether or not colours were asked for.
#include "formats/common/PageCombiner.h"
#include "formats/drivers/Drivers.h"
#include "formats/drivers/foreign/SIsciParts.h"
#include "formats/foreign/scitex/SSciFP.h"
#include "formats/foreign/scitex/SciFile.h"

namespace {

class File : public SImageFile {
public:
    bool Read(SImage&, const SImageSpan&, SScan& scan) override { return SSciFP_ReadScan(*page, scan); }
    bool Skip(SImage&, const SImageSpan&) override { return SSciFP_SkipScan(*page); }

    Owned<SSciFP> page;
};

SSciFP& Enter(SImage& image) {
    SImage_imgError = imgNone;
    return *SImage_FileOf<File>(image).page;
}

bool SIsciFP_Open(SImage& image, std::string_view options) {
    File& file = SImage_Attach<File>(image);
    SciImage found;
    file.page = SSciFP_Open(image.name, options, found);
    if (!file.page) return false;
    SIsci_Describe(image, found);
    image.readHRScan = [](SImage& self) { return SSciFP_ReadHRScan(Enter(self)); };
    if (!SSciFP_HasLUT(*file.page)) return true;

    image.indexed = file.runs = true;
    image.expandLUT = false;
    file.white = 0;
    image.getLUT = [](SImage& self, std::size_t& colours, std::size_t& channels, SImageLUT& lut) {
        SSciFP_GetLUT(Enter(self), colours, channels, lut);
    };
    image.setLUT = [](SImage& self, std::size_t colours, std::size_t channels, const SImageLUT& lut) {
        SSciFP_SetLUT(Enter(self), colours, channels, lut);
    };
    return true;
}

} // namespace

constinit const SImageFormat SIsciFP_format{.reads = {SImageScanOrder::TopBottom},
                                            .maxChannels = SciFile_mostChannels,
                                            .open = SIsciFP_Open,
                                            .create = SIsci_RefuseCreate,
                                            .inquire = Page_Capabilities};

constinit const SImageFormat SIufsFP_format{.reads = {SImageScanOrder::TopBottom},
                                            .maxChannels = SciFile_mostChannels,
                                            .open = SIsciFP_Open,
                                            .create = SIsci_RefuseUfsCreate,
                                            .inquire = Page_Capabilities};
