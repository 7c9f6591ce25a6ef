// TIFF/IT linework. Only random access heeds the file's orientation, and it never exchanges the axes.
#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "formats/common/LineworkFile.h"
#include "formats/drivers/Drivers.h"
#include "formats/drivers/tiff/SITit.h"
#include "formats/drivers/tiff/SITitParts.h"
#include "formats/tiffit/STitLW.h"
#include "image/ScaleImg.h"

namespace {

using enum SImageScanOrder;

constinit std::int32_t lastOrientation = 1;

class File : public LineworkFile {
public:
    bool Start(SImage& image, Owned<STitLW> opened, const TitImage& layout) {
        file_ = std::move(opened);
        if (!file_) return false;
        orientation_ = layout.orientation;
        Begin(image, static_cast<std::size_t>(layout.channels), lut.size());
        if (!SImage_IsNew(image)) STitLW_GetLUT(*file_, lut, colours);
        image.setLUT = SetLUT;
        indices_ = SScan_Create(1, static_cast<std::size_t>(layout.width), true);
        return bool(indices_);
    }

    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        bool mirrored = false;
        if (image.sequence == Random) {
            mirrored = orientation_ == 2 || orientation_ == 3 || orientation_ == 7 || orientation_ == 8;
            const bool flipped = (orientation_ >= 3 && orientation_ <= 5) || orientation_ == 8;
            if (!directory_) directory_ = STitLW_CreateLineDir(*file_);
            if (!STitLW_GetIndexScan(*directory_, mirrored ? image.horiRes - span.x - span.count : span.x,
                                     flipped ? image.vertRes - 1 - span.y : span.y, span.count, *indices_)) {
                return false;
            }
        } else if (!STitLW_ReadIndexScan(*file_, *indices_)) {
            return false;
        }
        RunSink sink(scan, image.selectedChannels);
        for (std::size_t i = 0; i < indices_->entries; ++i) {
            const std::size_t run = mirrored ? indices_->entries - 1 - i : i;
            sink.Put(indices_->rChannel[run], Colour(image, indices_->channels[0][run]));
        }
        return true;
    }

    bool Skip(SImage&, const SImageSpan&) override { return STitLW_ReadIndexScan(*file_, *indices_); }

    bool Write(SImage& image, const SImageSpan& span, const SScan& scan) override {
        RunSink sink(*indices_, {0}, static_cast<std::size_t>(span.count));
        ForEachIndexRun(image, scan, 255,
                        [&](std::uint8_t index, std::size_t length) { sink.Put(length, &index); });
        return STitLW_WriteIndexScan(*file_, *indices_) && (!overview_ || WriteOverview());
    }

    bool Finish(SImage& image) override {
        directory_ = nullptr;
        if (SImage_IsNew(image) || lutWasSet) STitLW_PutLUT(*file_, lut, colours);
        if (overview_) STitLW_PutLUT(*overview_, lut, colours);
        return STitLW_Close(file_) && STitLW_Close(overview_);
    }

    // An image whose overview can't be made goes without.
    void BeginOverview(SImage& image, const TitOverview& plan, const TitCoding& coding) {
        const ErrorLevel quiet;
        const TitImage& coarse = plan.image;
        linesLeft_ = coarse.height;
        scaler_ = ScaleImg_Create(image.horiRes, image.vertRes, coarse.width, coarse.height, 1,
                                  ScalQImgMethod::Nearest);
        line_ = SScan_Create(1, static_cast<std::size_t>(coarse.width), true);
        if (!scaler_ || !line_) return;
        const std::string path = SImage_NewFile(image, plan.name);
        overview_ = STitLW_Create(path, coarse, coding);
        if (!overview_) DirAcces_RemoveFile(path);
    }

private:
    bool WriteOverview() {
        ScaleImg_PutScan(*scaler_, *indices_);
        while (ScaleImg_DataReady(*scaler_)) {
            ScaleImg_GetScan(*scaler_, *line_);
            if (linesLeft_-- > 0 && !STitLW_WriteIndexScan(*overview_, *line_)) return false;
        }
        return true;
    }

    Owned<STitLW> file_, overview_;
    Owned<STitLWLineDir> directory_;
    std::int32_t orientation_ = 1;
    Owned<SScan> indices_, line_; // in runs
    Owned<ScaleImg> scaler_;
    std::int32_t linesLeft_ = 0;
};

bool SITitLW_Open(SImage& image, std::string_view options) {
    TitImage found;
    TitOpenOptions plan = SITit_OpenOptions(image, options);
    plan.byLines = image.sequence == Random;
    Owned<STitLW> file = STitLW_Open(image.name, plan, found);
    if (!file) return false;
    lastOrientation = found.orientation;
    SITit_Describe(image, found);
    return SImage_Attach<File>(image).Start(image, std::move(file), found);
}

bool SITitLW_Create(SImage& image, std::string_view text) {
    const TitOptions options = SITit_CreateOptions(image, text);
    const TitImage layout = SITit_NewImage(image, options);
    File& file = SImage_Attach<File>(image);
    if (!file.Start(image, STitLW_Create(SImage_NewFile(image, image.name), layout, options), layout))
        return false;
    if (const auto overview = SITit_Overview(image, options)) file.BeginOverview(image, *overview, options);
    return true;
}

void SITitLW_Remove(std::string_view name, std::string_view) {
    DirAcces_RemoveFile(name);
    DirAcces_RemoveFile(SITit_WithSuffix(name, ".vlw"));
}

} // namespace

void SITitLW_SetNoFP() {
    SITit_Switches(SImageFormatCode::TitLW).noFP = true;
}

std::int32_t SITitLW_LastOrientation() {
    return lastOrientation;
}

constinit const SImageFormat SITitLW_format{.reads = {TopBottom, Random},
                                            .writes = {TopBottom},
                                            .maxChannels = STitHDR_mostChannels,
                                            .maxWidth = STitHDR_largestLinework,
                                            .maxHeight = STitHDR_largestLinework,
                                            .indexed = true,
                                            .open = SITitLW_Open,
                                            .create = SITitLW_Create,
                                            .remove = SITitLW_Remove,
                                            .withoutPage = SITitLW_SetNoFP};
