// TIFF/IT continuous tone. A new image may be a file for each channel: ".cct", ".mct" and so on.
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"
#include "formats/drivers/Drivers.h"
#include "formats/drivers/tiff/SITit.h"
#include "formats/drivers/tiff/SITitParts.h"
#include "formats/tiffit/STitCT.h"
#include "image/SIqifOptions.h"
#include "image/ScaleImg.h"
#include "image/storage/SISCache.h"

#include <algorithm>

namespace {

using enum SImageScanOrder;

constinit std::int32_t lastOrientation = 1;

bool Put(STitCT& file, const SImageSpan& span, const SScan& scan) {
    return (span.column ? STitCT_PutColumn : STitCT_PutScan)(file, span.x, span.y, span.count, scan);
}

bool ByColumns(const SImage& image) {
    return image.sequence == LeftRight || image.sequence == RightLeft;
}

class File : public SImageFile {
public:
    bool Read(SImage&, const SImageSpan& span, SScan& scan) override {
        return (span.column ? STitCT_GetColumn : STitCT_GetScan)(*files[0], span.x, span.y, span.count, scan);
    }
    bool Skip(SImage&, const SImageSpan&) override { return true; }

    bool Write(SImage&, const SImageSpan& span, const SScan& scan) override {
        for (std::size_t c = 0; c < files.size(); ++c) {
            channel_.channels[0] = scan.channels[c];
            channel_.allocLength = scan.allocLength;
            if (!Put(*files[c], span, files.size() > 1 ? channel_ : scan)) return false;
        }
        return !overview_ || WriteOverview(scan);
    }

    bool Finish(SImage&) override {
        return std::ranges::all_of(files, STitCT_Close) && STitCT_Close(overview_);
    }

    // An image whose overview can't be made goes without.
    void BeginOverview(SImage& image, const TitOverview& plan, const TitCoding& coding) {
        const ErrorLevel quiet;
        const TitImage& coarse = plan.image;
        const bool columns = ByColumns(image);
        next_ = {columns, image.sequence == RightLeft ? coarse.width - 1 : 0,
                 image.sequence == TopBottom ? coarse.height - 1 : 0, columns ? coarse.height : coarse.width};
        step_ = image.sequence == TopBottom || image.sequence == RightLeft ? -1 : 1;
        linesLeft_ = columns ? coarse.width : coarse.height;
        scaler_ =
            ScaleImg_Create(columns ? image.vertRes : image.horiRes, columns ? image.horiRes : image.vertRes,
                            next_.count, linesLeft_, image.channels, ScalQImgMethod::Nearest);
        line_ = SScan_Create(image.channels, static_cast<std::size_t>(next_.count), false);
        if (!scaler_ || !line_) return;
        const std::string path = SImage_NewFile(image, plan.name);
        overview_ = STitCT_Create(path, coarse, coding);
        if (!overview_) DirAcces_RemoveFile(path);
    }

    std::vector<Owned<STitCT>> files; // one, or one for each channel

private:
    bool WriteOverview(const SScan& scan) {
        ScaleImg_PutScan(*scaler_, scan);
        while (ScaleImg_DataReady(*scaler_)) {
            ScaleImg_GetScan(*scaler_, *line_);
            if (linesLeft_-- > 0 && !Put(*overview_, next_, *line_)) return false;
            (next_.column ? next_.x : next_.y) += step_;
        }
        return true;
    }

    SScan channel_{.channelCount = 1};
    Owned<STitCT> overview_;
    Owned<ScaleImg> scaler_;
    Owned<SScan> line_;
    SImageSpan next_;
    std::int32_t step_ = 0, linesLeft_ = 0;
};

std::string SeparationSuffix(char letter) {
    return std::string{'.', StringOp_Lower(letter), 'c', 't'};
}

bool Refuse(std::uint8_t error) {
    SImage_imgError = error;
    return false;
}

// Random access always opens for writing, too.
bool SITitCT_Open(SImage& image, std::string_view options) {
    if (SITit_Switches(image.format).overrideOrientation) STitCT_OverrideOrientation();
    TitImage found;
    Owned<STitCT> file =
        STitCT_Open(image.name, SITit_OpenOptions(image, options), image.sequence == Random, found);
    if (!file) return false;
    lastOrientation = found.orientation;
    SITit_Describe(image, found);
    SImage_Attach<File>(image).files.push_back(std::move(file));
    return true;
}

bool SITitCT_Create(SImage& image, std::string_view text) {
    const auto names = [&](char letter) { return image.suffix == SeparationSuffix(letter); };
    if ((image.channels > 1 && std::ranges::any_of(Tiff_channelLetters, names)) ||
        (image.channels != 4 && image.suffix == ".vct")) {
        return Refuse(imgUnknownFormat);
    }
    const TitOptions options = SITit_CreateOptions(image, text);
    if (image.access != SImageAccess::Write ||
        (ByColumns(image) && options.orientation <= 4 && image.vertRes > SISCache_mostLines)) {
        return Refuse(imgDriverFailed);
    }
    File& file = SImage_Attach<File>(image);
    TitImage layout = SITit_NewImage(image, options);
    if (options.separate || SIqif_SearchOpt(text, 'f')) {
        layout.channels = 1;
        TitCoding coding = options;
        for (const char letter : options.colours) {
            if (letter == '/' || std::ranges::count(options.colours, letter) > 1)
                return false; // no name of its own
            coding.colours = letter;
            const std::string name = SITit_WithSuffix(image.name, SeparationSuffix(letter));
            if (!file.files.emplace_back(STitCT_Create(SImage_NewFile(image, name), layout, coding)))
                return false;
        }
    } else if (!file.files.emplace_back(STitCT_Create(SImage_NewFile(image, image.name), layout, options))) {
        return false;
    }
    if (const auto overview = SITit_Overview(image, options)) file.BeginOverview(image, *overview, options);
    return true;
}

void SITitCT_Capabilities(SImageAccess access, std::string_view, SImageCaps& caps) {
    bool& random = caps.orders[static_cast<std::size_t>(Random)];
    if (access == SImageAccess::Read) random = DirAcces_Access(caps.name, AccessMode::Write);
    if (access == SImageAccess::Write) random = false; // served, but not offered: it gets no overview
}

void SITitCT_Remove(std::string_view name, std::string_view) {
    DirAcces_RemoveFile(name);
    DirAcces_RemoveFile(SITit_WithSuffix(name, ".vct"));
}

} // namespace

void SITitCT_SetNoFP() {
    SITit_Switches(SImageFormatCode::TitCT).noFP = true;
}

void SITitCT_OverrideOrientation() {
    SITit_Switches(SImageFormatCode::TitCT).overrideOrientation = true;
}

std::int32_t SITitCT_LastOrientation() {
    return lastOrientation;
}

constinit const SImageFormat SITitCT_format{.reads = {TopBottom, BottomTop, Random, LeftRight, RightLeft},
                                            .writes = {TopBottom, BottomTop, Random, LeftRight, RightLeft},
                                            .updates = {Random},
                                            .maxChannels = STitHDR_mostChannels,
                                            .maxWidth = STitHDR_largestContone,
                                            .maxHeight = STitHDR_largestContone,
                                            .open = SITitCT_Open,
                                            .create = SITitCT_Create,
                                            .inquire = SITitCT_Capabilities,
                                            .remove = SITitCT_Remove,
                                            .withoutPage = SITitCT_SetNoFP};
