// TIFF/IT final pages, which are only read. With the option L a page is indexed linework.
#include "base/messages/Debug.h"
#include "formats/common/LineworkFile.h"
#include "formats/common/PageCombiner.h"
#include "formats/drivers/Drivers.h"
#include "formats/drivers/tiff/SITitParts.h"
#include "formats/tiffit/STitFP.h"

namespace {

class File : public LineworkFile {
public:
    bool Read(SImage& image, const SImageSpan&, SScan& scan) override {
        if (!indices) return STitFP_ReadScan(*page, scan);
        if (!STitFP_ReadScan(*page, *indices)) return false;
        RunSink sink(scan, image.selectedChannels);
        for (std::size_t run = 0; run < indices->entries; ++run) {
            sink.Put(indices->rChannel[run], Colour(image, indices->channels[0][run]));
        }
        return true;
    }
    bool Skip(SImage&, const SImageSpan&) override { return STitFP_SkipScan(*page); }

    bool Finish(SImage&) override {
        if (lutWasSet) STitFP_SetLUT(*page, colours, lutChannels, lut);
        STitFP_Close(page);
        return true; // its images have raised what had to be
    }

    Owned<STitFP> page;
    Owned<SScan> indices; // in runs
};

bool SITitFP_Open(SImage& image, std::string_view options) {
    File& file = SImage_Attach<File>(image);
    TitImage found;
    file.page = STitFP_Open(image.name, options, Debug_debug, found);
    if (!file.page) return false;
    SITit_Describe(image, found);
    image.readHRScan = [](SImage& self) {
        SImage_imgError = imgNone;
        return STitFP_ReadHRScan(*SImage_FileOf<File>(self).page);
    };
    if (!STitFP_HasLUT(*file.page)) return true;

    file.Begin(image, static_cast<std::size_t>(found.channels), file.lut.size());
    STitFP_GetLUT(*file.page, file.colours, file.lutChannels, file.lut);
    image.setLUT = LineworkFile::SetLUT;
    file.indices = SScan_Create(1, static_cast<std::size_t>(found.width), true);
    return bool(file.indices);
}

bool SITitFP_Create(SImage&, std::string_view) {
    return false;
}

} // namespace

constinit const SImageFormat SITitFP_format{.reads = {SImageScanOrder::TopBottom},
                                            .maxChannels = STitHDR_mostChannels,
                                            .open = SITitFP_Open,
                                            .create = SITitFP_Create,
                                            .inquire = Page_Capabilities};
