// The list of formats, and the drivers that were registered.
#include "base/files/DirAcces.h"
#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "formats/drivers/devices/SIextern.h"
#include "image/SImageNames.h"

#include <algorithm>
#include <deque>

using enum SImageFormatCode;

namespace {

struct Row {
    std::string_view description, suffix, expression;
    bool forRip = false; // in the short list, too
};

constexpr Row rows[] = {
    {"Special Devices", ".dev", R"(\.dev$)", true},
    {"RGB (Quelor RGB-Format)", ".rgb", R"(\.rgb$)", true},
    {"QIF (Quelor Image Format)", ".qif", R"(\.(qif|QIF)$)", true},
    {"QLF (Quelor Linework)", ".qlf", R"(\.qlf$)", true},
    {"TF  (Textur format)", ".tf", R"(\.tf$)"},
    {"RLA (Wavefront)", ".rla", R"(\.rla$)"},
    {"IRI (Iris Druckerformat)", ".iri", R"(\.iri$)"},
    {"TGA (Truevision)", ".tga", R"(\.tga$)"},
    {"PXM (Pixmap format)", ".pxm", R"(\.pxm$)"},
    {"RN6", ".6rn", R"(\.6rn$)"},
    {"TIFF (Tagged Image File Format)", ".tif", R"(\.(tiff?|TIFF?|tff|TFF|ldf)$)"},
    {"EPS (Encapsulated Postscript)", ".eps", R"(\.(EPS|EPS.|eps|eps.|eps\..|e)$)", true},
    {"PS  (Postscript)", ".ps", R"(\.(PS|PS.|ps|ps.)$)", true},
    {"Hell Chromacom CT", ".hct", R"(\.hct$)", true},
    {"Hell Chromacom LW", ".hlw", R"(\.hlw$)", true},
    {"PCX (Zsoft)", ".pcx", R"(\.(pcx|PCX)$)"},
    {"DRAS (Dicomed raster)", ".dra", R"(\.dras?$)"},
    {"PRE (Stork image data)", ".pre", R"(\.pre$)"},
    {"PPM (Portable PixMap)", ".ppm", R"(\.(ppm|PPM|pnm|pbm|pgm)$)"},
    {"YCT (YADE Raster)", ".Yct", R"(\.Yct$)"},
    {"YLX (YADE Linework)", ".ylx", R"(\.ylx$)"},
    {"CROSFIELD (RCn) Vollfarbraster", ".rc", R"((\.|-)(r|R)(c|C).$)"},
    {"CROSFIELD (RPn) Pseudofarbraster", ".rp", R"((-|\.)(r|R)(p|P)$)"},
    {"CROSFIELD (LCn) Linework Farbe", ".lc", R"((-|\.)(l|L)(c|C).$)"},
    {"CROSFIELD (EBn) Linework SW", ".eb", R"((-|\.)(e|E)(b|B).$)"},
    {"SCITEX FLYT Format", ".Spg", R"(\.(Spg|flyt|FLYT)$)"},
    {"SCITEX UFS FLYT File Format", ".Xpg", R"(\.Xpg$)"},
    {"SCITEX (SCT) Handshake Image Format", ".sct", R"(\.sct$)"},
    {"SCITEX (E-SCT) Ext-Handshake Image Format", ".Sct", R"(\.(Sct|ch)$)"},
    {"SCITEX (SLW) Handshake Linework Format", ".slw", R"(\.slw$)"},
    {"SCITEX (E-SLW) Ext-Handshake Linework Format", ".Slw", R"(\.(Slw|lh)$)"},
    {"SCITEX (XCT) UFS CT Handshake Image Format", ".xct", R"(\.xct$)"},
    {"SCITEX (E-XCT) UFS Ext-CT Handshake Image Format", ".Xct", R"(\.Xct$)"},
    {"SCITEX (XLW) UFS LW Handshake Linework Format", ".xlw", R"(\.xlw$)"},
    {"SCITEX (E-XLW) UFS Ext-LW Handshake Linework Format", ".Xlw", R"(\.Xlw$)"},
    {"TIFF/IT-CT (Tagged Image File Format for Image Technology)", ".ct",
     R"(\.([c,i,m,y,k,0-9]?|[C,I,M,Y,K,0-9]?)(ct|CT)$)", true},
    {"TIFF/IT-LW (Tagged Image File Format for Image Technology)", ".lw", R"(\.(i?lw|I?LW)$)", true},
    {"TIFF/IT-HC (Tagged Image File Format for Image Technology)", ".hc", R"(\.(i?hc|I?HC)$)", true},
    {"TIFF/IT-FP (Tagged Image File Format for Image Technology)", ".fp", R"(\.(fp|FP|p|P|ifp|IFP)$)", true},
    {"ZZZ-QHF (Quelor HighRes Image Format)", ".qhf", R"(\.(qhf|QH.)$)"},
    {"YYY- (one .qif + separated .qlf)", ".qilf", R"(\.qilf$)"},
    {"ZZZ-CNT (Quelor Contour Format)", ".cnt", R"(\.cnt$)"},
    {"QGF (Quelor Gravure Format)", ".qgf", R"(\.qgf$)"},
    {"QTF (Quelor Tile Format)", ".qtf", R"(\.(qtf|k5v)$)"},
    {"LEN", ".len", R"(\.(len|LEN)$)"},
    {"OEE (Ohio Engraving)", ".oct", R"(\.oct$)"},
    {"OEE LW (Ohio Engraving)", ".olw", R"(\.olw$)"},
    {"PRF (K5V Printfile Pseudo Fmt)", ".prf", R"(\.prf?$)"},
    {"PRS (K5V Printfile Pseudo Fmt)", ".prs", R"(\.prs?$)"},
    {"BMF (K5V Pseudo Bitmap File)", ".bmf", R"(\.bmf?$)", true},
    {"CIP3-PPF", ".ppf", R"(\.(ppf|PPF)$)", true},
    {"PMF (Pseudo Merge Format)", ".pmf", R"(\.pmf?$)"},
};

SImageFormatEntry EntryOf(const Row& row) {
    return {std::string(row.description), std::string(row.suffix), std::string(row.expression)};
}

struct Known {
    SImageFormatEntry entry;
    EnumSet<SImageSelect> is{}; // what a selector can ask of a format
};

constexpr std::size_t mostDrivers = 128 - static_cast<std::size_t>(FirstRegistered);
constexpr std::size_t suffixLength = 5;

constinit Lasting<std::vector<Known>> known;
constinit Lasting<std::deque<SImageDriver>> drivers;

EnumSet<SImageSelect> Probe(const std::string& suffix) {
    const ErrorLevel level;
    EnumSet<SImageSelect> is;
    if (SImage_OnUnixFS(suffix)) is.add(SImageSelect::PlainFiles);
    SImageCaps caps;
    SImage_InquireCapabilities("image" + suffix, SImageAccess::Read, "", 120000, caps);
    if (std::ranges::count(caps.orders, true) > 0) is.add(SImageSelect::Readable);
    SImage_InquireCapabilities("image" + suffix, SImageAccess::Write, "", 120000, caps);
    if (std::ranges::count(caps.orders, true) > 0) is.add(SImageSelect::Writable);
    is.add(caps.indexed ? SImageSelect::Indexed : SImageSelect::Contone);
    return is;
}

void BuildList() {
    const bool rip = DirAcces_EnvVar("Vaziz") == "RIP";
    for (const Row& row : rows) {
        if (row.forRip || !rip) known->push_back({EntryOf(row)});
    }
    for (SImageFormatEntry entry; SIextern_Format(entry.description, entry.suffix, entry.expression);)
        known->push_back({entry});
    for (const SImageDriver& driver : *drivers) {
        if (driver.listClass != ' ') known->push_back({driver.entry});
    }
    std::ranges::stable_sort(*known, {}, [](const Known& format) { return format.entry.description; });
    for (Known& format : *known) {
        if (format.entry.suffix != ".dev") format.is = Probe(format.entry.suffix);
    }
}

void Complain(std::string_view text) {
    OutIn_WriteStringLn(FileIO_stderr, "\nFEHLER in Bildtreiber-Registrierung: " + std::string(text));
}

SImageDriver* Find(SImageFormatCode code) {
    const std::size_t index = static_cast<std::size_t>(code) - static_cast<std::size_t>(FirstRegistered);
    return index < drivers->size() ? &(*drivers)[index] : nullptr;
}

SImageDriver* Require(SImageFormatCode code) {
    SImageDriver* driver = Find(code);
    if (!driver) Complain("Kein Treiber registriert");
    return driver;
}

std::string_view RelatedSuffix(std::string_view suffix) {
    bool external = false;
    SImageFormatCode code = None;
    SImage_RecognizeFormat(false, "", suffix, external, code);
    switch (code) {
    case Qif:
    case Qtf:
        return ".qlf";
    case Qlf:
        return ".qif";
    case SciCT:
        return suffix == ".sct" ? ".slw" : ".Slw";
    case SciLW:
        return ".sct";
    case SciExtendedLW:
        return ".Sct";
    case UfsCT:
        return suffix == ".xct" ? ".xlw" : ".Xlw";
    case UfsLW:
        return ".xct";
    case UfsExtendedLW:
        return ".Xct";
    case TitCT:
        return ".lw";
    case TitLW:
    case TitHC:
        return ".ct";
    default:
        return "";
    }
}

} // namespace

void SImage_GetRelatedFormat(std::string_view suffix, SImageFormatEntry& entry) {
    const Row* row = std::ranges::find(rows, RelatedSuffix(suffix), &Row::suffix);
    entry = row == std::end(rows) ? SImageFormatEntry{} : EntryOf(*row);
}

SImageFormatList SImage_GetListOfSelectedSupportedFormats(EnumSet<SImageSelect> selector) {
    if (known->empty()) BuildList();
    SImage_imgError = imgNone;
    constexpr EnumSet properties{SImageSelect::Readable, SImageSelect::Writable, SImageSelect::PlainFiles,
                                 SImageSelect::Contone, SImageSelect::Indexed};
    SImageFormatList list;
    for (const auto& [entry, is] : *known) {
        if (entry.suffix == ".dev" ? selector.has(SImageSelect::NoDevices)
                                   : (selector.bits() & properties.bits() & ~is.bits()) != 0) {
            continue;
        }
        list.push_back(entry);
        if (entry.suffix == ".qtf" && selector.has(SImageSelect::OnlyQtfSuffix))
            list.back().expression = R"(\.qtf$)";
    }
    return list;
}

SImageFormatList SImage_GetListOfSupportedFormats() {
    return SImage_GetListOfSelectedSupportedFormats({});
}

void SImage_DestroyListOfSupportedFormats(SImageFormatList& list) {
    list.clear();
}

SImageFormatCode SImage_RegisterDriver(std::string_view suffix, std::string_view description,
                                       std::string_view expression, char listClass,
                                       const SImageFormat& format) {
    if (drivers->size() == mostDrivers) {
        Complain("Zu wenig Eintr\xE4ge reserviert");
        return None;
    }
    drivers->push_back({.entry = EntryOf({description, suffix.substr(0, suffixLength), expression}),
                        .listClass = listClass,
                        .format = format});
    return static_cast<SImageFormatCode>(static_cast<std::size_t>(FirstRegistered) + drivers->size() - 1);
}

void SImage_SetAlternativeSuffix(SImageFormatCode code, std::string_view suffix) {
    SImageDriver* driver = Require(code);
    if (!driver) return;
    if (driver->alternativeSuffixes.size() == 5) return Complain("Zu viele zus\xE4tzliche Suffixe");
    driver->alternativeSuffixes.emplace_back(suffix.substr(0, suffixLength));
}

void SImage_SetFormatNameRecognition(SImageFormatCode code, decltype(SImageDriver::recognize) recognize) {
    if (SImageDriver* driver = Require(code)) driver->recognize = recognize;
}

void SImage_SetFormatLimitsCB(SImageFormatCode code, decltype(SImageDriver::limits) limits) {
    if (SImageDriver* driver = Require(code)) driver->limits = limits;
}

const SImageDriver* SImage_GetDriver(SImageFormatCode code) {
    return Find(code);
}

bool SImage_IsRegisteredFormatName(SImageFormatCode code, std::string_view baseName,
                                   std::string_view suffix) {
    const SImageDriver* driver = Find(code);
    if (!driver) return false;
    if (driver->recognize) return driver->recognize(baseName, suffix);
    return suffix == driver->entry.suffix || std::ranges::count(driver->alternativeSuffixes, suffix) > 0;
}
