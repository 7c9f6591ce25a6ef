// LEN images. Flags of a new one: b for linework, r for raster, else contone; ":G" counts its grey levels.
// ":i" reads ink in place of pixels.
#include "formats/drivers/engravers/SIlen.h"

#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "formats/drivers/Drivers.h"
#include "image/SIqifOptions.h"

#include <cmath>

namespace {

using enum SIlenType;

class Reader : public SImageFile, public SIlenReader {
public:
    bool Read(SImage&, const SImageSpan& span, SScan& scan) override {
        if (SIlen_ReadTrack(*this, span, scan)) return true;
        SImage_imgError = imgNoDriver;
        return false;
    }
    bool Skip(SImage&, const SImageSpan&) override { return true; }
};

class Writer : public SImageFile, public SIlenWriter {
public:
    bool Write(SImage& image, const SImageSpan& span, const SScan& scan) override {
        return SIlen_WriteScan(*this, static_cast<std::size_t>(image.vertRes - 1 - span.y), scan);
    }

    bool Finish(SImage& image) override {
        if (!SIlen_LENWriteHeader(*this, image.linesCMx, image.linesCMy) || !output.Close()) return false;
        if (greyCount && SGreyCount_Save(greyCount, image.name)) return true;
        if (greyCount) {
            BOutIn_WriteStringLn(BFileIO_StdErr(), "Could not save grey level count: ");
            BOutIn_WriteStringLn(BFileIO_StdErr(), image.name);
        }
        std::string cutOrOlder;
        SGreyCount_GetFilename(image.name, cutOrOlder);
        return DirAcces_RemoveFile(cutOrOlder);
    }
};

bool HasClause(std::string_view options, char wanted) {
    char letter;
    for (std::string_view value; SIqif_GetClause(options, letter, value);) {
        if (letter == wanted) return true;
    }
    return false;
}

void Describe(SImage& image, SIlenType type) {
    image.compressionClass = 1;
    image.channels = 1;
    image.bitDepth = type == Linework || type == Raster ? 1 : 8;
}

bool SIlen_Open(SImage& image, std::string_view options) {
    Reader& file = SImage_Attach<Reader>(image);
    const SIlenHeader& header = file.header;
    const bool update = image.access == SImageAccess::Update;
    if (!SIlen_LENOpen(image.name, update, file)) return false;
    const auto positive = [](double value) { return value > 0 && std::isfinite(value); };
    if (!std::in_range<std::int32_t>(header.ydots) || !std::in_range<std::int32_t>(header.nlines) ||
        !positive(header.yres) || !positive(header.advance)) {
        return false;
    }
    file.runs = true;
    file.inverting = !update && HasClause(options, 'i');
    Describe(image, header.type);
    image.horiRes = static_cast<std::int32_t>(header.ydots);
    image.vertRes = static_cast<std::int32_t>(header.nlines);
    image.linesCMx = 10 * header.yres;
    image.linesCMy = 10 * (1 / header.advance);
    image.specialOptions = header.type == Linework ? "b" : header.type == Raster ? "r" : "";
    if (update) { // it is only read all the same
        image.writeScan = [](SImage& self, const SScan* scan) { SImage_NullWriteScan(self, scan); };
        image.putScan = [](SImage& self, std::int32_t x, std::int32_t y, std::int32_t count,
                           const SScan* scan) { SImage_NullPutRandomScan(self, x, y, count, scan); };
    }
    return true;
}

bool SIlen_Create(SImage& image, std::string_view options) {
    if (image.access == SImageAccess::Update) {
        SImage_imgError = imgDriverFailed;
        return false;
    }
    Writer& file = SImage_Attach<Writer>(image);
    file.runs = true;
    file.header.type = SIqif_SearchOpt(options, 'b')   ? Linework
                       : SIqif_SearchOpt(options, 'r') ? Raster
                                                       : Contone;
    file.header.ydots = static_cast<std::uint32_t>(image.horiRes);
    file.header.nlines = static_cast<std::uint32_t>(image.vertRes);
    file.directory.assign(file.header.nlines, -1); // white
    if (HasClause(options, 'G')) file.greyCount = SGreyCount_Create(1);
    Describe(image, file.header.type);
    return file.output.Create(SImage_NewFile(image, image.name)) && file.output.Fill(SIlen_headerSize);
}

void SIlen_Capabilities(SImageAccess access, std::string_view, SImageCaps& caps) {
    caps.channelSelectable = access == SImageAccess::Read;
    if (access == SImageAccess::Update) {
        caps.channelCounts = {};
        caps.orders = {};
    }
}

} // namespace

constinit const SImageFormat SIlen_format{.reads = SImage_rowOrders,
                                          .writes = {SImageScanOrder::TopBottom, SImageScanOrder::BottomTop},
                                          .updates = SImage_rowOrders,
                                          .maxChannels = 1,
                                          .maxHeight = SIlen_directoryWindow,
                                          .open = SIlen_Open,
                                          .create = SIlen_Create,
                                          .inquire = SIlen_Capabilities};
