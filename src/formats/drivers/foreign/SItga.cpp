// TGA files, and their IRI flavour (".iri"). A new file's origin is at the top or the bottom, as it is
// written.
//
// Flags of the create: c run-length coded, w 32 bits for each pixel, r the origin is on the right.
#include "base/messages/Debug.h"
#include "formats/common/Runs.h"
#include "formats/drivers/Drivers.h"
#include "formats/foreign/graphics/STGA.h"
#include "image/SIqifOptions.h"

#include <algorithm>
#include <vector>

namespace {

using enum SImageScanOrder;
using enum STGAOrigin;

class File : public SImageFile {
public:
    File() { runs = true; }

    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        row_.clear();
        for (std::int64_t left = span.count; left > 0; left -= row_.back().count + 1) {
            if (!(forward ? STGA_TGAreadRunFWD : STGA_TGAreadRunREV)(*tga, row_.emplace_back())) return false;
        }
        if (mirrored) std::ranges::reverse(row_);
        RunSink sink(scan, image.selectedChannels);
        for (const STGARun& run : row_) sink.Put(run.count + 1, run.pixel.data());
        return true;
    }

    bool Skip(SImage& image, const SImageSpan& span) override {
        if (layout.runLength) return SImageFile::Skip(image, span);
        return STGA_TGASkip(*tga, span.count, forward ? STGADirection::Forward : STGADirection::Backward);
    }

    bool Write(SImage&, const SImageSpan& span, const SScan& scan) override {
        const auto width = static_cast<std::size_t>(span.count);
        row_.clear();
        Runs_ForEach(scan, 3, width, width, [&](std::size_t entry, std::size_t length) {
            row_.push_back({static_cast<std::uint32_t>(length - 1),
                            {scan.channels[0][entry], scan.channels[1][entry], scan.channels[2][entry]}});
        });
        if (mirrored) std::ranges::reverse(row_);
        return std::ranges::all_of(row_, [&](const STGARun& run) { return STGA_TGAwrite(*tga, run); });
    }

    bool Finish(SImage&) override { return STGA_TGAclose(tga); }

    Owned<STGA> tga;
    STGALayout layout;
    bool forward = true;
    bool mirrored = false; // the runs of a row come from the right

private:
    std::vector<STGARun> row_;
};

bool SItga_Open(SImage& image, std::string_view) {
    File& file = SImage_Attach<File>(image);
    file.tga = STGA_TGAopen(image.name, Debug_debug, file.layout);
    const STGAOrigin origin = file.layout.origin;
    file.forward = (origin == TopLeft || origin == TopRight) == (image.sequence == TopBottom);
    file.mirrored = (origin == TopRight || origin == BottomRight) == file.forward;
    image.horiRes = file.layout.width;
    image.vertRes = file.layout.height;
    image.channels = 3;
    image.channelSelectable = true;
    image.compressionClass = file.layout.runLength;
    return bool(file.tga);
}

bool SItga_Create(SImage& image, std::string_view options) {
    File& file = SImage_Attach<File>(image);
    file.mirrored = SIqif_SearchOpt(options, 'r');
    file.layout = {.width = image.horiRes,
                   .height = image.vertRes,
                   .bytesPerPixel = SIqif_SearchOpt(options, 'w') ? 4 : 3,
                   .origin = image.sequence == TopBottom ? (file.mirrored ? TopRight : TopLeft)
                                                         : (file.mirrored ? BottomRight : BottomLeft),
                   .runLength = SIqif_SearchOpt(options, 'c'),
                   .iri = image.suffix == ".iri"};
    file.tga = STGA_TGAcreate(SImage_NewFile(image, image.name), file.layout);
    return bool(file.tga);
}

void SItga_Capabilities(SImageAccess access, std::string_view, SImageCaps& caps) {
    caps.channelSelectable = access == SImageAccess::Read;
}

} // namespace

constinit const SImageFormat SItga_format{.reads = {TopBottom, BottomTop},
                                          .writes = {TopBottom, BottomTop},
                                          .minChannels = 3,
                                          .maxChannels = 3,
                                          .maxWidth = 65535,
                                          .maxHeight = 65535,
                                          .open = SItga_Open,
                                          .create = SItga_Create,
                                          .inquire = SItga_Capabilities};
