// Linework of Ohio engravers. The files hold separations like those of contone; a table of colours is made by
// a pass over all of them when somebody asks for it.
#include "base/process/Processe.h"
#include "formats/common/Runs.h"
#include "formats/drivers/Drivers.h"
#include "formats/drivers/engravers/OeeFile.h"

#include <map>

namespace {

constexpr std::string_view suffix = ".olw";

class File : public OeeFile {
public:
    File() : OeeFile(suffix) {}

    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        if (image.expandLUT) return OeeFile::Read(image, span, scan);
        bool known = true;
        std::uint8_t* indices = scan.channels[0];
        const auto put = [&](const Colour& colour, std::size_t length) {
            const auto found = indices_.find(colour);
            known = known && found != indices_.end();
            indices = std::fill_n(indices, length, known ? found->second : std::uint8_t{0});
        };
        if (!FillTable(image) || !ForEachRun(image, span.y, put)) return false;
        if (!known) SImage_Error(imgNoLUT); // the file has changed
        return known;
    }

    bool Write(SImage& image, const SImageSpan& span, const SScan& scan) override {
        if (raw || colours_ == 0) return OeeFile::Write(image, span, scan);
        if (!BeginRow(image, channels_)) return false;
        const std::uint8_t* indices = scan.channels[0];
        for (std::size_t c = 0; c < channels_; ++c) {
            std::array<std::uint8_t, 256> inks = {}; // number 0 is white, whatever the table says
            for (std::size_t i = 1; i < inks.size(); ++i) inks[i] = static_cast<std::uint8_t>(~lut_[i][c]);
            std::transform(indices, indices + scan.length, revolution.rbegin(),
                           [&](std::uint8_t index) { return inks[index]; });
            if (!WriteRevolution(image, c, revolution)) return false;
        }
        return true;
    }

    // An image that lacks rows replaces no other.
    bool Finish(SImage& image) override {
        return (!SImage_IsNew(image) || image.currentRow < 0) && OeeFile::Finish(image);
    }

    static void SIoeeLW_GetLUT(SImage& image, std::size_t& colours, std::size_t& channels, SImageLUT& lut) {
        SImage_imgError = imgNone;
        File& file = SImage_FileOf<File>(image);
        if (!file.FillTable(image)) return;
        colours = file.colours_;
        channels = file.separations.size();
        lut = file.lut_;
    }

    static void SIoeeLW_SetLUT(SImage& image, std::size_t colours, std::size_t channels,
                               const SImageLUT& lut) {
        SImage_imgError = imgNone;
        File& file = SImage_FileOf<File>(image);
        file.colours_ = std::max<std::size_t>(colours, 1);
        file.channels_ = channels;
        file.lut_ = lut;
    }

private:
    using Colour = std::array<std::uint8_t, OeeFile_mostSeparations>;

    static Colour White() {
        Colour colour;
        colour.fill(255);
        return colour;
    }

    bool ForEachRun(const SImage& image, std::int32_t y,
                    FunctionRef<void(const Colour&, std::size_t length)> take) {
        const auto width = static_cast<std::size_t>(image.horiRes);
        if (!row_) row_ = SScan_Create(static_cast<std::int32_t>(separations.size()), width, false);
        if (!row_) return false;
        row_->length = row_->entries = width;
        for (std::size_t c = 0; c < separations.size(); ++c) {
            if (!ReadRow(image, c, y, row_->channels[c])) return false;
        }
        Colour colour = White();
        Runs_ForEach(*row_, separations.size(), width, width, [&](std::size_t x, std::size_t length) {
            for (std::size_t c = 0; c < separations.size(); ++c) colour[c] = row_->channels[c][x];
            take(colour, length);
        });
        return true;
    }

    // Colours are numbered as they lie in the files: from the top, and from the right.
    bool FillTable(const SImage& image) {
        if (colours_ > 0) return true;
        indices_.clear();
        std::size_t colours = 0;
        const auto enter = [&](const Colour& colour) {
            if (!indices_.try_emplace(colour, static_cast<std::uint8_t>(colours)).second) return;
            if (colours < lut_.size()) {
                lut_[colours].fill(255);
                std::ranges::copy(colour, lut_[colours].begin());
            }
            ++colours;
        };
        Colour grey = White();
        enter(grey);
        while (separations.size() == 1 && grey[0]-- > 0) enter(grey);

        std::vector<Colour> row;
        for (std::int32_t y = image.vertRes - 1; separations.size() > 1 && y >= 0; --y) {
            Processe_ServeSignals();
            row.clear();
            const bool read =
                ForEachRun(image, y, [&](const Colour& colour, std::size_t) { row.push_back(colour); });
            std::for_each(row.rbegin(), row.rend(), enter);
            if (read && colours <= lut_.size()) continue;
            SImage_SupplyErrorInfos(image);
            SImage_Error(read ? imgTooManyColours : imgOpenFailed);
            return false;
        }
        colours_ = colours;
        return true;
    }

    SImageLUT lut_ = {};
    std::size_t colours_ = 0; // 0: there is no table
    std::size_t channels_ = 0;
    std::map<Colour, std::uint8_t> indices_;
    Owned<SScan> row_;
};

bool SIoeeLW_Open(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    if (!file.Open(image)) return false;
    image.indexed = true;
    image.getLUT = File::SIoeeLW_GetLUT;
    if (!image.expandLUT) {
        image.channels = 1;
        file.white = 0;
    }
    return true;
}

bool SIoeeLW_Create(SImage& image, std::string_view options) {
    File& file = SImage_Attach<File>(image);
    file.Create(image, options);
    file.padded = false;
    image.indexed = true;
    image.setLUT = File::SIoeeLW_SetLUT;
    return true;
}

void SIoeeLW_Capabilities(SImageAccess access, std::string_view, SImageCaps& caps) {
    OeeFile_Capabilities(access, suffix, caps);
}

void SIoeeLW_Remove(std::string_view name, std::string_view) {
    OeeFile_Remove(name);
}

} // namespace

constinit const SImageFormat SIoeeLW_format{.reads = {SImageScanOrder::TopBottom},
                                            .writes = {SImageScanOrder::TopBottom},
                                            .maxChannels = OeeFile_mostSeparations,
                                            .indexed = true,
                                            .open = SIoeeLW_Open,
                                            .create = SIoeeLW_Create,
                                            .inquire = SIoeeLW_Capabilities,
                                            .remove = SIoeeLW_Remove};
