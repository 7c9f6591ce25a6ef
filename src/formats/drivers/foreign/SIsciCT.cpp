// Scitex continuous tone, in plain files (SIsciCT) and on disks (SIufsCT).
//
// Opening: a number in front is the header's offset in a plain file; the clause f names the page.
// Creating: the flag f, or the clause S with "yes", gives a file for each separation, "page_C.Sct" and so on.
#include "formats/drivers/foreign/SIsciCT.h"

#include "base/texts/StringOp.h"
#include "formats/drivers/Drivers.h"
#include "formats/drivers/foreign/SIsciParts.h"
#include "formats/foreign/scitex/SSciCT.h"
#include "formats/foreign/scitex/SciFile.h"
#include "image/SIqifOptions.h"

namespace {

constinit bool sciNoFLYT = false, ufsNoFLYT = false;

class Reader : public SImageFile {
public:
    bool Read(SImage&, const SImageSpan&, SScan& scan) override { return SSciCT_Read(file, scan); }
    bool Skip(SImage&, const SImageSpan&) override { return SSciCT_Skip(file); }

    Owned<SSciCT> file;
};

class Writer : public SImageFile {
public:
    bool Add(SImage& image, const std::string& name, const SciImage& layout) {
        return bool(files_.emplace_back(SSciCT_Create(SImage_NewFile(image, name), name, layout)));
    }

    bool Write(SImage&, const SImageSpan&, const SScan& scan) override {
        for (std::size_t i = 0; i < files_.size(); ++i) {
            if (!SSciCT_Write(files_[i], scan, i)) return false;
        }
        return true;
    }

    bool Finish(SImage&) override { return std::ranges::all_of(files_, SSciCT_Close); }

private:
    std::vector<Owned<SSciCT>> files_; // one, or one for each channel
};

bool Open(SImage& image, std::string_view text, SSciCTOptions options) {
    char letter;
    for (std::string_view value; SIqif_GetClause(text, letter, value);) {
        if (letter == 'f') options.pageName = value;
    }
    SciImage found;
    Reader& reader = SImage_Attach<Reader>(image);
    reader.file = SSciCT_Open(image.name, options, found);
    SIsci_Describe(image, found);
    return bool(reader.file);
}

bool SIsciCT_Open(SImage& image, std::string_view options) {
    return Open(
        image, options,
        {.headerOffset = SIsci_HeaderOffset(options), .noPlacement = std::exchange(sciNoFLYT, false)});
}

bool SIufsCT_Open(SImage& image, std::string_view options) {
    return Open(image, options, {.noPlacement = std::exchange(ufsNoFLYT, false)});
}

bool Separately(std::string_view options) {
    bool wanted = SIqif_SearchOpt(options, 'f');
    char letter;
    for (std::string_view value; SIqif_GetClause(options, letter, value);)
        wanted |= StringOp_Upper(letter) == 'S' && value.find_first_of("yYjJ1") == 0;
    return wanted;
}

bool SIsciCT_Create(SImage& image, std::string_view options) {
    const SciImage whole = SIsci_NewImage(image, options);
    Writer& writer = SImage_Attach<Writer>(image);
    if (!Separately(options)) return writer.Add(image, image.name, whole);
    const std::string stem = image.name.substr(0, image.name.size() - image.suffix.size());
    return std::ranges::all_of(whole.colourNames, [&](char ink) {
        return writer.Add(image, stem + '_' + ink + image.suffix,
                          {whole.width, whole.height, 1, whole.resX, whole.resY, {ink}});
    });
}

void SIsciCT_Capabilities(SImageAccess access, std::string_view options, SImageCaps& caps) {
    if (access == SImageAccess::Write) return;
    caps.channelCounts = {};
    SciImage found;
    if (access == SImageAccess::Read &&
        SSciCT_Open(caps.name, {.headerOffset = SIsci_HeaderOffset(options), .noPlacement = true}, found)) {
        caps.channelCounts.add(static_cast<std::size_t>(found.channels - 1));
    }
}

void SIufsCT_Capabilities(SImageAccess access, std::string_view, SImageCaps& caps) {
    SciImage found;
    if (access != SImageAccess::Read || !SSciCT_Open(caps.name, {.noPlacement = true}, found))
        caps.channelCounts = {};
}

} // namespace

void SIsciCT_SetNoFLYT() {
    sciNoFLYT = true;
}

void SIufsCT_SetNoFLYT() {
    ufsNoFLYT = true;
}

constinit const SImageFormat SIsciCT_format{.reads = {SImageScanOrder::TopBottom},
                                            .writes = {SImageScanOrder::TopBottom},
                                            .maxChannels = SciFile_mostChannels,
                                            .open = SIsciCT_Open,
                                            .create = SIsciCT_Create,
                                            .inquire = SIsciCT_Capabilities,
                                            .withoutPage = SIsciCT_SetNoFLYT};

constinit const SImageFormat SIufsCT_format{.reads = {SImageScanOrder::TopBottom},
                                            .minChannels = 4, // what inquiries are told, whatever a file has
                                            .maxChannels = 4,
                                            .open = SIufsCT_Open,
                                            .create = SIsci_RefuseUfsCreate,
                                            .inquire = SIufsCT_Capabilities};
