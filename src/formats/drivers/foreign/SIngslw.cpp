// NGS linework. A new file gets two previews, and one resolution for both directions.
#include "formats/common/LineworkFile.h"
#include "formats/drivers/Drivers.h"
#include "formats/drivers/foreign/SIngsParts.h"
#include "formats/foreign/prepress/SNGSlw.h"

namespace {

constexpr std::size_t inks = 4;

class File : public LineworkFile {
public:
    File() { padded = false; }

    bool Read(SImage& image, const SImageSpan&, SScan& scan) override {
        if (!SNGSlw_GetScan(*file, line_)) return false;
        RunSink sink(scan, image.selectedChannels);
        for (const SQLFRun& run : line_) sink.Put(run.length, Colour(image, run.index));
        return true;
    }

    bool Skip(SImage&, const SImageSpan&) override { return SNGSlw_SkipScan(*file); }

    bool Write(SImage& image, const SImageSpan& span, const SScan& scan) override {
        line_.clear();
        RunSink sink(*indices, {0}, static_cast<std::size_t>(span.count));
        ForEachIndexRun(image, scan, 255, [&](std::uint8_t index, std::size_t length) {
            line_.push_back({index, static_cast<std::uint8_t>(length)});
            sink.Put(length, &index);
        });
        return SNGSlw_PutScan(*file, line_) && previews.Put(*indices);
    }

    bool Finish(SImage& image) override {
        for (std::size_t i = 0; i < colours; ++i) SNGSlw_DefineColor(*file, i, lut[i]);
        return SIngs_GivenUp(image) || (previews.Close() && SNGSlw_Close(file));
    }

    Owned<SNGSlw> file;
    NGSPreviews previews;
    Owned<SScan> indices; // the line for those, in runs

private:
    std::vector<SQLFRun> line_;
};

// The inks that a table of fewer channels lacks are left out.
void SetLUT(SImage& image, std::size_t colours, std::size_t channels, const SImageLUT& lut) {
    LineworkFile::SetLUT(image, colours, channels, lut);
    for (SHypColPixel& colour : SImage_FileOf<File>(image).lut) {
        for (std::size_t ink = channels; ink < inks; ++ink) colour[ink] = 255;
    }
}

bool SIngslw_Open(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    NGSImage found;
    file.file = SNGSlw_Open(image.name, found, file.colours);
    if (!file.file) return false;
    SIngs_Describe(image, found, inks);
    file.Begin(image, inks, file.lut.size());
    for (std::size_t i = 0; i < file.lut.size(); ++i) {
        file.lut[i].fill(255); // for numbers without a colour
        SNGSlw_MatchColor(*file.file, i, file.lut[i]);
    }
    return true;
}

bool SIngslw_Create(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    file.Begin(image, inks, file.lut.size());
    image.setLUT = SetLUT;
    const std::string given = SIngs_Rename(image, SNGSlw_suffix);
    std::string name = given;
    file.file = SNGSlw_Create(name, image.horiRes, image.vertRes, image.linesCMx);
    file.indices = SScan_Create(1, static_cast<std::size_t>(image.horiRes), true);
    return file.file && file.indices && file.previews.Begin(image, given, &file.lut);
}

} // namespace

constinit const SImageFormat SIngslw_format{.reads = {SImageScanOrder::TopBottom},
                                            .writes = {SImageScanOrder::TopBottom},
                                            .minChannels = inks,
                                            .maxChannels = inks,
                                            .maxWidth = NGS_largestSide,
                                            .maxHeight = NGS_largestSide,
                                            .indexed = true,
                                            .open = SIngslw_Open,
                                            .create = SIngslw_Create,
                                            .remove = SIngs_Remove};
