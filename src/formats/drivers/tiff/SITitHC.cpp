// TIFF/IT high-resolution contone.
#include "base/files/DirAcces.h"
#include "formats/drivers/Drivers.h"
#include "formats/drivers/tiff/SITit.h"
#include "formats/drivers/tiff/SITitParts.h"
#include "formats/tiffit/STitHC.h"

namespace {

constinit std::int32_t lastOrientation = 1;

class File : public SImageFile {
public:
    File() { runs = true; }
    bool Read(SImage&, const SImageSpan&, SScan& scan) override { return STitHC_ReadScan(*file, scan); }
    bool Write(SImage&, const SImageSpan&, const SScan& scan) override {
        return STitHC_WriteScan(*file, scan);
    }
    bool Finish(SImage&) override { return STitHC_Close(file); }

    Owned<STitHC> file;
};

bool SITitHC_Open(SImage& image, std::string_view options) {
    TitImage found;
    Owned<STitHC>& file = SImage_Attach<File>(image).file =
        STitHC_Open(image.name, SITit_OpenOptions(image, options), found);
    if (!file) return false;
    lastOrientation = found.orientation;
    SITit_Describe(image, found);
    return true;
}

bool SITitHC_Create(SImage& image, std::string_view text) {
    const TitOptions options = SITit_CreateOptions(image, text);
    File& attached = SImage_Attach<File>(image);
    attached.file = STitHC_Create(SImage_NewFile(image, image.name), SITit_NewImage(image, options), options);
    return bool(attached.file);
}

void SITitHC_Capabilities(SImageAccess, std::string_view, SImageCaps& caps) {
    caps.indexedOrders = caps.orders; // not indexed, but in runs
}

void SITitHC_Remove(std::string_view name, std::string_view) {
    DirAcces_RemoveFile(name);
}

} // namespace

void SITitHC_SetNoFP() {
    SITit_Switches(SImageFormatCode::TitHC).noFP = true;
}

std::int32_t SITitHC_LastOrientation() {
    return lastOrientation;
}

constinit const SImageFormat SITitHC_format{.reads = {SImageScanOrder::TopBottom},
                                            .writes = {SImageScanOrder::TopBottom},
                                            .maxChannels = STitHDR_mostChannels,
                                            .maxWidth = STitHDR_largestLinework,
                                            .maxHeight = STitHDR_largestLinework,
                                            .open = SITitHC_Open,
                                            .create = SITitHC_Create,
                                            .inquire = SITitHC_Capabilities,
                                            .remove = SITitHC_Remove,
                                            .withoutPage = SITitHC_SetNoFP};
