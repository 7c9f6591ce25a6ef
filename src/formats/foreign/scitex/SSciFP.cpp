#include "formats/foreign/scitex/SSciFP.h"

#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"
#include "formats/common/PageCombiner.h"
#include "formats/drivers/foreign/SIsciCT.h"
#include "formats/foreign/scitex/SciFile.h"

#include <cmath>

struct SSciFP {
    PageOptions options;
    SSciFPInfos infos;
    Owned<SImage> contone, linework;
    Owned<SImgRFrk> ctReader, lwReader;
    PageCombiner combiner;
};

namespace {

using enum SImageFormatCode;

struct Kind {
    std::string_view extension;
    SImageFormatCode format;
};

bool ReadPage(std::string_view name, SciPage& page) {
    FormatInput input;
    const bool onDisk = SFilMisc_SuffixOf(name) == ".Xpg";
    return SciFile_Open(input, name, onDisk ? SciPlace::Disk : SciPlace::PlainFile) &&
           SciFile_ReadPage(input, page);
}

Owned<SImage> TryComponent(const std::string& path, SImageFormatCode format) {
    const ErrorLevel quiet;
    if (format == SciCT) SIsciCT_SetNoFLYT();
    if (format == UfsCT) SIufsCT_SetNoFLYT();
    auto image = SImage_TypedOpen(path, format == SciCT || format == UfsCT, SImageAccess::Read,
                                  SImageScanOrder::TopBottom, format);
    SImage_imgError = imgNone;
    return image;
}

// Pages come from systems that spell names in their own ways.
Owned<SImage> SearchComponent(std::string_view page, const std::string& name, const Kind& kind) {
    std::string lower = name, upper = name;
    StringOp_LowShift(lower);
    StringOp_UpShift(upper);
    enum class Ending { AsGiven, Added, Replaced };
    for (const Ending ending : {Ending::AsGiven, Ending::Added, Ending::Replaced}) {
        for (std::string spelling : {name, lower, upper}) {
            if (ending == Ending::Replaced) SFilMisc_StripAnySuffix(spelling);
            if (ending != Ending::AsGiven) SFilMisc_RequireExtension(spelling, kind.extension);
            auto image = spelling.starts_with('/') ? TryComponent(spelling, kind.format) : nullptr;
            if (!image) image = TryComponent(Page_Beside(page, spelling), kind.format);
            if (image) return image;
        }
    }
    return nullptr;
}

bool OpenComponents(SSciFP& page, std::string_view name, const SciPage& stated) {
    const std::string_view suffix = SFilMisc_SuffixOf(name);
    const bool onDisk = suffix.starts_with(".X") || suffix.starts_with(".x");
    page.linework = SearchComponent(name, stated.lwName,
                                    onDisk ? Kind{".Xlw", UfsExtendedLW} : Kind{".Slw", SciExtendedLW});
    if (!page.linework) return false;
    page.contone = SearchComponent(name, stated.ctName, onDisk ? Kind{".Xct", UfsCT} : Kind{".Sct", SciCT});
    return bool(page.contone);
}

SciImage Describe(const SImage& image) {
    return {image.horiRes, image.vertRes, image.channels, image.linesCMx, image.linesCMy};
}

SSciFPInfos Measure(const SciPage& stated, const SImage& contone, const SImage& linework) {
    const SciImage picture = Describe(contone);
    const Placement placement =
        stated.Place(picture, [](double pixels) { return std::trunc(pixels); }).value_or(Placement{});
    return {.page = {placement.width, placement.height, stated.channels, picture.resX, picture.resY},
            .contone = picture,
            .linework = Describe(linework),
            .ctName = contone.name,
            .lwName = linework.name,
            .offsetX = static_cast<std::int32_t>(placement.x),
            .offsetY = static_cast<std::int32_t>(placement.y)};
}

// Without an image a fork delivers white.
bool MakeReaders(SSciFP& page) {
    const SciImage &whole = page.infos.page, &linework = page.infos.linework;
    if (whole.width == 0 || whole.channels != page.contone->channels) return false;
    const bool overWhite = page.options.lineworkOnly && !page.options.contoneOnly;
    page.ctReader = SImgRFrk_Create(overWhite ? nullptr : page.contone.get(), whole.width, whole.height,
                                    page.infos.offsetX, page.infos.offsetY, false);
    if (!page.ctReader || page.options.contoneOnly) return bool(page.ctReader);

    page.lwReader = SImgRFrk_Create(page.linework, linework.width, linework.height, 0, 0, false);
    const double resolution = std::fmin((whole.resX + whole.resY) / 2 + 0.5, 1e9);
    return page.lwReader && page.combiner.Start(page.options,
                                                {.lwWidth = linework.width,
                                                 .lwHeight = linework.height,
                                                 .ctResolution = static_cast<std::int32_t>(resolution),
                                                 .ctWidth = whole.width,
                                                 .ctHeight = whole.height,
                                                 .outChannels = whole.channels},
                                                *page.linework, *page.lwReader, *page.ctReader);
}

} // namespace

void Free(SSciFP* page) noexcept {
    FreeRecord(page);
}

Owned<SSciFP> SSciFP_Open(std::string_view name, std::string_view options, SciImage& image) {
    SciPage stated;
    auto page = MakeOwned<SSciFP>();
    if (!ReadPage(name, stated) || !OpenComponents(*page, name, stated)) return nullptr;
    page->options = PageOptions_Parse(options);
    page->infos = Measure(stated, *page->contone, *page->linework);
    if (!page->options.indexed && !MakeReaders(*page)) return nullptr;
    image = page->options.indexed ? page->infos.linework : page->infos.page;
    return page;
}

void SSciFP_Close(Owned<SSciFP>& page) {
    page = nullptr;
}

bool SSciFP_ReadScan(SSciFP& page, SScan& scan) {
    scan.length = scan.entries = 0;
    if (page.combiner.started()) return page.combiner.Read(scan);
    if (page.ctReader) return SImgRFrk_ReadScan(page.ctReader, scan);
    page.linework->readScan(*page.linework, &scan);
    return SImage_imgError == imgNone;
}

bool SSciFP_SkipScan(SSciFP& page) {
    if (page.combiner.started()) return page.combiner.Skip();
    SImage_imgError = imgNone;
    page.ctReader ? SImgRFrk_SkipScan(page.ctReader) : page.linework->skipScan(*page.linework);
    return SImage_imgError == imgNone;
}

ShrScan* SSciFP_ReadHRScan(SSciFP& page) {
    return page.combiner.HRScan();
}

bool SSciFP_HasLUT(const SSciFP& page) {
    return page.options.indexed;
}

void SSciFP_GetLUT(SSciFP& page, std::size_t& colours, std::size_t& channels, SImageLUT& lut) {
    page.linework->getLUT(*page.linework, colours, channels, lut);
}

void SSciFP_SetLUT(SSciFP& page, std::size_t colours, std::size_t channels, const SImageLUT& lut) {
    page.linework->setLUT(*page.linework, colours, channels, lut);
}

bool SSciFP_Infos(const SSciFP* page, SSciFPInfos& infos) {
    if (page) infos = page->infos;
    return page != nullptr;
}

bool SSciFP_GetSubImages(std::string_view name, bool resolve, std::string& ctName, std::string& lwName) {
    const std::string path(name);
    SciPage stated;
    const bool isPage = ReadPage(path, stated);
    ctName = stated.ctName;
    lwName = stated.lwName;
    if (!isPage || !resolve || (Page_Finds(path, ctName) && Page_Finds(path, lwName))) return isPage;

    if (SSciFP page; OpenComponents(page, path, stated)) {
        ctName = Page_FilePart(page.contone->name);
        lwName = Page_FilePart(page.linework->name);
    }
    return true;
}
