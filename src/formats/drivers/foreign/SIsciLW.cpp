// Scitex linework, in plain files (SIsciLW) and on disks (SIufsLW).
//
// The extended forms, whose suffixes have a capital, flag their transparent inks; a new file with the flag t
// doesn't.
#include "formats/common/LineworkFile.h"
#include "formats/drivers/Drivers.h"
#include "formats/drivers/foreign/SIsciParts.h"
#include "formats/foreign/scitex/SSciLW.h"
#include "formats/foreign/scitex/SciFile.h"
#include "image/SIqifOptions.h"

namespace {

SSciLWFlags FlagsOf(const SImage& image) {
    return SSciLWFlags{image.format == SImageFormatCode::SciExtendedLW ||
                       image.format == SImageFormatCode::UfsExtendedLW};
}

class File : public LineworkFile {
public:
    bool Read(SImage& image, const SImageSpan&, SScan& scan) override {
        if (!SSciLW_Read(*file, line_)) return false;
        RunSink sink(scan, image.selectedChannels);
        for (const SQLFRun& run : line_) sink.Put(run.length, Colour(image, run.index));
        return true;
    }

    bool Skip(SImage&, const SImageSpan&) override { return SSciLW_Skip(*file); }

    bool Write(SImage& image, const SImageSpan&, const SScan& scan) override {
        line_.clear();
        ForEachIndexRun(image, scan, 255, [&](std::uint8_t index, std::size_t length) {
            image.lutOverflow |= index >= SSciLW_mostColours;
            line_.push_back({index, static_cast<std::uint8_t>(length)});
        });
        return SSciLW_Write(*file, line_);
    }

    bool Finish(SImage& image) override {
        for (std::size_t i = 0; i < colours; ++i) SSciLW_DefineColor(*file, i, lut[i], FlagsOf(image));
        return SSciLW_Close(file);
    }

    Owned<SSciLW> file;

private:
    std::vector<SQLFRun> line_;
};

bool SIsciLW_Open(SImage& image, std::string_view options) {
    File& file = SImage_Attach<File>(image);
    SciImage found;
    file.file = SSciLW_Open(image.name, SIsci_HeaderOffset(options), FlagsOf(image), found, file.colours);
    if (!file.file) return false;
    SIsci_Describe(image, found);
    file.Begin(image, static_cast<std::size_t>(found.channels), file.lut.size());
    for (std::size_t i = 0; i < file.colours; ++i)
        SSciLW_MatchColor(*file.file, static_cast<std::uint8_t>(i), file.lut[i]);
    return true;
}

bool SIufsLW_Open(SImage& image, std::string_view) {
    return SIsciLW_Open(image, "");
}

bool SIsciLW_Create(SImage& image, std::string_view options) {
    File& file = SImage_Attach<File>(image);
    file.Begin(image, static_cast<std::size_t>(image.channels), SSciLW_mostColours);
    file.file = SSciLW_Create(SImage_NewFile(image, image.name), image.name, SIsci_NewImage(image, options),
                              SIqif_SearchOpt(options, 't') ? SSciLWFlags::Unused : FlagsOf(image));
    return bool(file.file);
}

void SIufsLW_Capabilities(SImageAccess access, std::string_view, SImageCaps& caps) {
    caps.channelCounts = {};
    SciImage found;
    std::size_t colours = 0;
    if (access == SImageAccess::Read && SSciLW_Open(caps.name, 0, SSciLWFlags::Unused, found, colours))
        caps.channelCounts = {0, static_cast<std::size_t>(found.channels - 1)};
}

void SIsciLW_Capabilities(SImageAccess access, std::string_view options, SImageCaps& caps) {
    if (access != SImageAccess::Write) SIufsLW_Capabilities(access, options, caps);
}

} // namespace

constinit const SImageFormat SIsciLW_format{.reads = {SImageScanOrder::TopBottom},
                                            .writes = {SImageScanOrder::TopBottom},
                                            .maxChannels = SciFile_mostChannels,
                                            .indexed = true,
                                            .open = SIsciLW_Open,
                                            .create = SIsciLW_Create,
                                            .inquire = SIsciLW_Capabilities};

constinit const SImageFormat SIufsLW_format{.reads = {SImageScanOrder::TopBottom},
                                            .indexed = true,
                                            .open = SIufsLW_Open,
                                            .create = SIsci_RefuseUfsCreate,
                                            .inquire = SIufsLW_Capabilities};
