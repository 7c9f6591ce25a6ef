// NGS continuous tone. A new picture gets two previews, and one resolution for both directions.
#include "formats/drivers/Drivers.h"
#include "formats/drivers/foreign/SIngsParts.h"
#include "formats/foreign/prepress/SNGSct.h"

namespace {

class File : public SImageFile {
public:
    File() { padded = false; }

    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        if (span.count == image.horiRes) return SNGSct_GetScan(*file, span.y, scan);
        if (!row_) row_ = SScan_Create(image.channels, static_cast<std::size_t>(image.horiRes), false);
        if (!row_ || !SNGSct_GetScan(*file, span.y, *row_)) return false;
        for (std::size_t c = 0; c < static_cast<std::size_t>(image.channels); ++c)
            std::memcpy(scan.channels[c], row_->channels[c] + span.x, scan.length);
        return true;
    }

    bool Write(SImage&, const SImageSpan& span, const SScan& scan) override {
        return SNGSct_PutScan(*file, span.y, scan) && previews.Put(scan);
    }

    bool Finish(SImage& image) override {
        return SIngs_GivenUp(image) || (previews.Close() && SNGSct_Close(file));
    }

    Owned<SNGSct> file;
    NGSPreviews previews;

private:
    Owned<SScan> row_; // for parts of it
};

bool SIngsct_Open(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    NGSImage found;
    file.file = SNGSct_Open(image.name, found);
    file.anywhere = true;
    SIngs_Describe(image, found, 4);
    return bool(file.file);
}

bool SIngsct_Create(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    const std::string given = SIngs_Rename(image, SNGSct_suffix);
    std::string name = given;
    file.file = SNGSct_Create(name, image.horiRes, image.vertRes, image.linesCMx);
    return file.file && file.previews.Begin(image, given);
}

} // namespace

constinit const SImageFormat SIngsct_format{.reads = SImage_rowOrders,
                                            .writes = {SImageScanOrder::TopBottom},
                                            .minChannels = 4,
                                            .maxChannels = 4,
                                            .maxWidth = NGS_largestSide,
                                            .maxHeight = NGS_largestSide,
                                            .open = SIngsct_Open,
                                            .create = SIngsct_Create,
                                            .remove = SIngs_Remove};
