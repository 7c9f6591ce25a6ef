#include "formats/tiffit/STitFP.h"

#include "base/files/DirAcces.h"
#include "base/files/FileReplacement.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/texts/StringOp.h"
#include "formats/common/PageCombiner.h"
#include "formats/drivers/tiff/SITit.h"
#include "formats/tiffit/STitPlace.h"
#include "image/linework/SImgRFrk.h"
#include "image/linework/ShrScan.h"

#include <cmath>
#include <cstdlib>
#include <optional>
#include <tuple>

namespace {

constexpr std::string_view section = "STitFP";
enum Error : std::uint32_t {
    NoLinework = 1,
    NoContone = 2,
    OtherOrientation = 3,
    ComponentNotOpened = 4,
    ComponentNotTIFF = 5,
    NotCreated = 6,
    NoComponent = 7,
    OrientationsDiffer = 8,
    ComponentNotShown = 9,
    InkLacking = 10,
    NoPage = 777
};

constexpr std::int32_t slack = 8; // so many pixels of difference come from rounding
constexpr double fineLinework = 165,
                 fineRatio = 6; // from so many lines per cm, a page without a picture is coarser

struct Component {
    Owned<SImage> image;
    bool preview = false;
    std::string second{}; // the name of another one, which isn't shown
    std::int32_t x = 0, y = 0;
    Owned<SImgRFrk> reader;
};

} // namespace

struct STitFP {
    std::string name;
    PageOptions options;
    TitImage output;
    Component contone, linework;
    std::string otherKind; // the name of a component that is never shown
    std::int32_t lwPageWidth = 0, lwPageHeight = 0;
    PageCombiner combiner;
};

namespace {

bool Fail(Error error, std::string_view name) {
    STitHDR_Fail(section, error, name);
    return false;
}

std::string InCase(std::string text, char (*convert)(char)) {
    std::ranges::transform(text, text.begin(), convert);
    return text;
}

std::string ComponentName(const TitTagList& tags) {
    return std::string(
        StringOp_Stripped(STitHDR_TagAssign(STitHDR_SearchTag(tags, TIFFTAG_IMAGEDESCRIPTION))));
}

Owned<SImage> TryComponent(const std::string& path, bool contone) {
    if (!DirAcces_Access(path, AccessMode::Read)) return nullptr;
    const ErrorLevel quiet;
    contone ? SITitCT_SetNoFP() : SITitLW_SetNoFP();
    if (contone) SITitCT_OverrideOrientation();
    const SImageFormatCode format = contone ? SImageFormatCode::TitCT : SImageFormatCode::TitLW;
    auto image = SImage_TypedOpen(path, contone, SImageAccess::Read, SImageScanOrder::TopBottom, format);
    SITit_ForgetSwitches(format);
    SImage_imgError = imgNone;
    return image;
}

// Pages come from systems that spell names in their own ways. The working directory comes last: there,
// another job's file may have the name.
Owned<SImage> SearchComponent(std::string_view page, const std::string& name, bool contone) {
    for (const bool besidePage : {true, false}) {
        for (const std::string suffix : {contone ? ".ct" : ".lw", contone ? ".ict" : ".ilw"}) {
            for (std::string spelling : {name, InCase(name, StringOp_Lower), InCase(name, StringOp_Upper)}) {
                for (const bool underscores : {false, true}) {
                    if (underscores) std::ranges::replace(spelling, ' ', '_');
                    for (const std::string& ending :
                         {std::string(), suffix, InCase(suffix, StringOp_Upper)}) {
                        std::string path = besidePage ? Page_Beside(page, spelling) : spelling;
                        if (!ending.empty()) SFilMisc_RequireExtension(path, ending);
                        if (auto image = TryComponent(path, contone)) return image;
                    }
                }
            }
        }
    }
    return nullptr;
}

std::int32_t InksOf(SImage& linework) {
    std::size_t colours = 0, channels = 0;
    SImageLUT lut;
    linework.getLUT(linework, colours, channels, lut);
    return static_cast<std::int32_t>(channels);
}

TitImage ImageOf(SImage& image) {
    return {image.horiRes, image.vertRes, image.indexed ? InksOf(image) : image.channels, image.linesCMx,
            image.linesCMy};
}

// Some aren't marked, but components consist of inks.
bool IsPreview(const TitTagList& tags) {
    const std::int32_t colours = STitHDR_Integer(tags, TIFFTAG_PHOTOMETRIC);
    return (STitHDR_Integer(tags, TIFFTAG_SUBFILETYPE) & FILETYPE_REDUCEDIMAGE) != 0 ||
           (colours > PHOTOMETRIC_MINISBLACK && colours != PHOTOMETRIC_SEPARATED);
}

bool OpenComponents(STitFP& page, TitReader& file, bool dump) {
    for (TitTagList tags; STitHDR_NextIFD(file);) {
        if (!STitHDR_ReadTags(file, dump, tags)) return Fail(NoPage, page.name);
        if (!STitHDR_SearchTag(tags, TIFFTAG_IMAGEDESCRIPTION)) continue;
        const std::string name = ComponentName(tags);
        const bool contone = STitHDR_IsOfKind(tags, TitVariant::CTPixels), preview = IsPreview(tags);
        if (!contone && !STitHDR_IsOfKind(tags, TitVariant::LW)) {
            if (!preview) page.otherKind = name;
            continue;
        }
        Component& component = contone ? page.contone : page.linework;
        const bool another = component.image && !component.preview;
        if (another && preview) continue;
        const auto shown = [&] { return std::tuple(component.image->name, component.x, component.y); };
        const auto former = another ? std::optional(shown()) : std::nullopt;
        component.preview = preview;
        const TitImage stated = STitHDR_ImageOf(tags);
        if (stated.xRes == 0 || stated.yRes == 0) return Fail(NoPage, page.name);
        component.image = SearchComponent(page.name, name, contone);
        if (!component.image) return Fail(contone ? NoContone : NoLinework, name);
        if (stated.orientation != page.output.orientation) return Fail(OtherOrientation, name);
        const Placement placement = STitPlace_Of(tags, page.output, ImageOf(*component.image));
        component.x = static_cast<std::int32_t>(placement.x);
        component.y = static_cast<std::int32_t>(placement.y);
        if (former && former != shown()) component.second = name; // else it is the same once more
    }
    return !file.damaged || Fail(NoPage, page.name); // it would lack a component, and nobody would know
}

bool ReadPage(STitFP& page, std::string_view name, bool dump) {
    TitReader file;
    TitTagList tags;
    if (!file.input.Open(name) || !STitHDR_ReadHeader(file)) return false;
    if (!STitHDR_ReadTags(file, dump, tags) || !STitHDR_IsOfKind(tags, TitVariant::FP))
        return Fail(NoPage, name);
    page.name = name;
    page.output = STitHDR_ImageOf(tags);
    page.output.channels = STitHDR_Integer(tags, TIFFTAG_SAMPLESPERPIXEL, 4);
    if (!STitHDR_Fits(page.output, STitHDR_largestContone)) return Fail(NoPage, name);
    return OpenComponents(page, file, dump);
}

// From the page's own size to those of the output and of the linework's page.
bool Measure(STitFP& page) {
    const TitImage stated = page.output;
    TitImage fine = stated;
    if (page.linework.image) {
        const TitImage linework = ImageOf(*page.linework.image);
        fine = STitPlace_AtResolution(stated, linework.xRes, linework.yRes);
        if (std::abs(fine.width - linework.width) < slack &&
            std::abs(fine.height - linework.height) < slack) {
            fine.width = linework.width;
            fine.height = linework.height;
        }
        fine.channels = linework.channels;
        const double ratio = fine.xRes >= fineLinework ? fineRatio : 1;
        page.output = STitPlace_AtResolution(stated, fine.xRes / ratio, fine.yRes / ratio);
        page.output.channels = fine.channels;
    }
    if (const SImage* contone = page.contone.image) {
        page.output = STitPlace_AtResolution(stated, contone->linesCMx, contone->linesCMy);
        page.output.channels = contone->channels;
    }
    if (page.options.indexed && page.linework.image) page.output = fine;
    const auto reaching = [](std::int32_t size, std::int32_t wanted) {
        return wanted - size < slack ? std::max(size, wanted) : size;
    };
    page.lwPageWidth = reaching(fine.width, page.output.width);
    page.lwPageHeight = reaching(fine.height, page.output.height);
    return (STitHDR_Fits(fine, STitHDR_largestLinework) &&
            STitHDR_Fits(page.output, STitHDR_largestLinework)) ||
           Fail(NoPage, page.name);
}

// Up to the last one that a pixel on the page has: tables list colours that don't occur.
std::int32_t InksShown(const STitFP& page) {
    const Component& linework = page.linework;
    std::size_t colours = 0, channels = 0;
    SImageLUT lut;
    linework.image->getLUT(*linework.image, colours, channels, lut);

    const ErrorLevel quiet; // damage is found again when the page is read
    const auto image = TryComponent(linework.image->name, false);
    const auto reader =
        SImgRFrk_Create(image, page.lwPageWidth, page.lwPageHeight, linework.x, linework.y, true);
    const auto line = SScan_Create(1, static_cast<std::size_t>(page.lwPageWidth), true);
    std::array<bool, 256> shown{};
    while (image && line && SImgRFrk_ReadScan(reader, *line)) {
        for (std::size_t i = 0; i < line->entries; ++i) shown[line->channels[0][i]] = true;
    }
    SImage_imgError = imgNone;

    std::size_t inks = 0;
    for (std::size_t i = 1; i < colours; ++i) {
        if (!shown[i] || ShrScan_ColorEQ(lut[i], lut[0], channels)) continue; // transparent
        for (std::size_t c = inks; c < channels; ++c) {
            if (lut[i][c] < 254) inks = c + 1;
        }
    }
    return static_cast<std::int32_t>(inks);
}

// Type in an ink that the page lacks would vanish.
bool AddInks(STitFP& page) {
    SImage& linework = *page.linework.image;
    std::int32_t& channels = page.output.channels;
    const std::int32_t inks = InksOf(linework) > channels ? InksShown(page) : 0;
    // A picture of few inks doesn't tell which they are.
    if (inks > channels && channels < 4 && !page.options.lineworkOnly) return Fail(InkLacking, linework.name);
    channels = std::max(channels, inks);
    return true;
}

bool MakeCombiner(STitFP& page) {
    if (!AddInks(page)) return false;
    const TitImage& output = page.output;
    return page.combiner.Start(page.options,
                               {.lwWidth = page.lwPageWidth,
                                .lwHeight = page.lwPageHeight,
                                .ctResolution = STitPlace_Round((output.xRes + output.yRes) / 2),
                                .ctWidth = output.width,
                                .ctHeight = output.height,
                                .outChannels = output.channels},
                               *page.linework.image, *page.linework.reader, *page.contone.reader);
}

// A component that takes no part in the lines gets none. Without an image a fork delivers white.
bool MakeReaders(STitFP& page) {
    const PageOptions& options = page.options;
    Component &contone = page.contone, &linework = page.linework;
    const bool contoneOnly = !linework.image || (contone.image && options.contoneOnly && !options.indexed);
    const bool withContone = !options.indexed && (contoneOnly || !options.lineworkOnly);
    const bool allKinds = !options.indexed && !options.contoneOnly && !options.lineworkOnly;
    for (const std::string& lacking : {allKinds ? page.otherKind : "", withContone ? contone.second : "",
                                       contoneOnly ? "" : linework.second}) {
        if (!lacking.empty()) return Fail(ComponentNotShown, lacking);
    }
    if (!contoneOnly) {
        linework.reader = SImgRFrk_Create(linework.image, page.lwPageWidth, page.lwPageHeight, linework.x,
                                          linework.y, options.indexed);
        if (!linework.reader) return false;
    }
    if (options.indexed) return contone.image || linework.image || Fail(NoComponent, page.name);
    contone.reader = SImgRFrk_Create(withContone ? contone.image.get() : nullptr, page.output.width,
                                     page.output.height, contone.x, contone.y, false);
    return contone.reader && (contoneOnly || MakeCombiner(page));
}

STitFPComponent Describe(const Component& component, std::int32_t orientation) {
    if (!component.image) return {.image = {.orientation = 0}};
    TitImage image = ImageOf(*component.image);
    image.orientation = orientation;
    return {component.image->name, image, component.x, component.y};
}

bool ReadComponent(std::string_view name, ByteOrder& order, TitTagList& tags) {
    TitReader file;
    ErrorLevel level;
    const bool opened = file.input.Open(name);
    level.End();
    if (!opened) return Fail(ComponentNotOpened, name);
    if (!STitHDR_ReadHeader(file) || !STitHDR_ReadTags(file, false, tags))
        return Fail(ComponentNotTIFF, name);
    order = file.order;
    STitHDR_AddTag(tags, STitHDR_CreateTag(TIFFTAG_XPOSITION, TIFF_RATIONAL, {0}));
    STitHDR_AddTag(tags, STitHDR_CreateTag(TIFFTAG_YPOSITION, TIFF_RATIONAL, {0}));
    STitHDR_AddASCIITag(tags, TIFFTAG_IMAGEDESCRIPTION, Page_FilePart(name));
    STitHDR_AddShortOrLongTag(tags, TIFFTAG_STRIPOFFSETS, TIFF_LONG, 0);
    return true;
}

TitTagList PageTags(std::string_view name, const TitTagList& component) {
    TitTagList tags;
    const auto copy = [&](std::uint16_t tag, std::uint16_t type, double otherwise = 0) {
        STitHDR_AddTag(tags, STitHDR_CreateTag(tag, type, {STitHDR_Value(component, tag, otherwise)}));
    };
    std::string title = Page_FilePart(name);
    SFilMisc_StripAnySuffix(title);
    STitHDR_AddShortOrLongTag(tags, TIFFTAG_SUBFILETYPE, TIFF_LONG, 8);
    STitHDR_AddShortOrLongTag(tags, TIFFTAG_OSUBFILETYPE, TIFF_SHORT, 32768);
    copy(TIFFTAG_IMAGEWIDTH, TIFF_LONG);
    copy(TIFFTAG_IMAGELENGTH, TIFF_LONG);
    STitHDR_AddASCIITag(tags, TIFFTAG_DOCUMENTNAME, title);
    STitHDR_AddASCIITag(tags, TIFFTAG_IMAGEDESCRIPTION, title);
    STitHDR_AddMake(tags);
    STitHDR_AddShortOrLongTag(tags, TIFFTAG_STRIPOFFSETS, TIFF_LONG, 0);
    copy(TIFFTAG_ORIENTATION, TIFF_SHORT, 1);
    copy(TIFFTAG_XRESOLUTION, TIFF_RATIONAL);
    copy(TIFFTAG_YRESOLUTION, TIFF_RATIONAL);
    copy(TIFFTAG_RESOLUTIONUNIT, TIFF_SHORT, RESUNIT_INCH);
    return tags;
}

// Linework may reach beyond the picture, whose size the page has. Less than a pixel comes from rounding.
void HoldLinework(TitTagList& page, const TitImage& picture, const TitImage& linework) {
    const auto reach = [&](std::uint16_t tag, double size) {
        if (size - STitHDR_Value(page, tag) > 0.99)
            STitHDR_AddShortOrLongTag(page, tag, TIFF_LONG, std::ceil(size - 0.01));
    };
    reach(TIFFTAG_IMAGEWIDTH, linework.width / linework.xRes * picture.xRes);
    reach(TIFFTAG_IMAGELENGTH, linework.height / linework.yRes * picture.yRes);
}

} // namespace

void Free(STitFP* page) noexcept {
    FreeRecord(page);
}

Owned<STitFP> STitFP_Open(std::string_view name, std::string_view options, bool dump, TitImage& image) {
    auto page = MakeOwned<STitFP>();
    page->options = PageOptions_Parse(options);
    if (!ReadPage(*page, name, dump) || !Measure(*page) || !MakeReaders(*page)) return nullptr;
    image = page->output;
    return page;
}

void STitFP_Close(Owned<STitFP>& page) {
    page = nullptr;
}

bool STitFP_ReadScan(STitFP& page, SScan& scan) {
    scan.length = scan.entries = 0;
    if (page.combiner.started()) return page.combiner.Read(scan);
    if (!page.options.indexed) return SImgRFrk_ReadScan(page.contone.reader, scan);
    if (page.linework.reader) return SImgRFrk_ReadScan(page.linework.reader, scan);
    Page_BlankLinework(scan, page.output.width);
    return true;
}

bool STitFP_SkipScan(STitFP& page) {
    if (page.combiner.started()) return page.combiner.Skip();
    SImage_imgError = imgNone;
    SImgRFrk_SkipScan(page.options.indexed ? page.linework.reader : page.contone.reader);
    return SImage_imgError <= imgNoScan;
}

ShrScan* STitFP_ReadHRScan(STitFP& page) {
    return page.combiner.HRScan();
}

bool STitFP_HasLUT(const STitFP& page) {
    return page.options.indexed;
}

void STitFP_GetLUT(STitFP& page, std::size_t& colours, std::size_t& channels, SImageLUT& lut) {
    if (SImage* linework = page.linework.image) return linework->getLUT(*linework, colours, channels, lut);
    colours = 1;
    channels = static_cast<std::size_t>(page.output.channels);
    for (SHypColPixel& colour : lut) colour.fill(255);
}

void STitFP_SetLUT(STitFP& page, std::size_t colours, std::size_t channels, const SImageLUT& lut) {
    if (SImage* linework = page.linework.image) linework->setLUT(*linework, colours, channels, lut);
}

bool STitFP_Infos(const STitFP* page, TitImage& image, STitFPComponent& contone, STitFPComponent& linework) {
    if (!page) return false;
    image = page->output;
    contone = Describe(page->contone, image.orientation);
    linework = Describe(page->linework, image.orientation);
    return true;
}

bool STitFP_GetSubImages(std::string_view name, bool resolve, std::string& ctName, std::string& lwName) {
    const std::string path(name);
    ctName = lwName = "";
    TitReader file;
    TitTagList tags;
    if (!file.input.Open(path) || !STitHDR_ReadHeader(file) || !STitHDR_ReadTags(file, false, tags) ||
        !STitHDR_IsOfKind(tags, TitVariant::FP)) {
        return false;
    }
    while (STitHDR_NextIFD(file) && STitHDR_ReadTags(file, false, tags)) {
        if (!STitHDR_SearchTag(tags, TIFFTAG_IMAGEDESCRIPTION)) continue;
        if (STitHDR_IsOfKind(tags, TitVariant::CTPixels)) ctName = ComponentName(tags);
        if (STitHDR_IsOfKind(tags, TitVariant::LW) || STitHDR_IsOfKind(tags, TitVariant::HC))
            lwName = ComponentName(tags);
    }
    if (!resolve || (Page_Finds(path, ctName) && Page_Finds(path, lwName))) return true;

    if (STitFP page; ReadPage(page, path, false)) {
        if (page.contone.image) ctName = Page_FilePart(page.contone.image->name);
        if (page.linework.image) lwName = Page_FilePart(page.linework.image->name);
    }
    return true;
}

bool STitFP_CreateFP(std::string_view name, std::string_view ctName, std::string_view lwName) {
    std::vector<TitTagList> directories;
    ByteOrder order = ByteOrder::LittleEndian;
    for (const std::string_view component : {lwName, ctName}) { // the picture comes first, and decides
        if (!component.empty() && !ReadComponent(component, order, *directories.emplace(directories.begin())))
            return false;
    }
    if (directories.empty()) return Fail(NoComponent, name);
    if (STitHDR_ImageOf(directories.front()).orientation != STitHDR_ImageOf(directories.back()).orientation) {
        return Fail(OrientationsDiffer, name);
    }
    TitTagList page = PageTags(name, directories.front());
    HoldLinework(page, STitHDR_ImageOf(directories.front()), STitHDR_ImageOf(directories.back()));
    directories.insert(directories.begin(), std::move(page));
    const std::vector<std::uint8_t> bytes = STitHDR_WriteIFDs(order, directories);

    ErrorLevel level;
    FileReplacement replacement(name);
    if (replacement.file()) FileIO_Write(replacement.file(), bytes.data(), bytes.size());
    const bool written = replacement.Finish(replacement.file() && FileIO_ioError == ioNone);
    level.End();
    return written || Fail(NotCreated, name);
}
