// Recognising formats.
#include "image/SImageNames.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "formats/drivers/devices/SIextern.h"

#include <algorithm>
#include <cmath>

using enum SImageFormatCode;

namespace {

bool IsOneOf(std::string_view text, std::initializer_list<std::string_view> texts) {
    return std::ranges::find(texts, text) != texts.end();
}

std::string Lower(std::string_view text) {
    std::string lower(text);
    StringOp_LowShift(lower);
    return lower;
}

// In the order of the rules: the first that fits decides.
SImageFormatCode BuiltIn(std::string_view baseName, std::string_view suffix) {
    const std::string lower = Lower(suffix);
    const auto is = [&](auto... texts) { return ((suffix == texts) || ...); };
    const auto family = [&](std::string_view front) { return lower.size() == 4 && lower.starts_with(front); };
    if (is(".rgb")) return Rgb;
    if (is(".qilf")) return QhfX;
    if (is(".qlf")) return Qlf;
    if (is(".ylx", ".Yct")) return Yade; // ".yct" is a yellow separation
    if (SImage_TiffITct(suffix)) return TitCT;
    if (SImage_TiffITlw(suffix)) return TitLW;
    if (SImage_TiffIThc(suffix)) return TitHC;
    if (SImage_TiffITfp(suffix)) return TitFP;
    if (is(".tf")) return Tf;
    if (is(".rla")) return Rla;
    if (is(".tga", ".iri")) return Tga;
    if (family(".px")) return Pixmap;
    if (is(".hlw", ".hct")) return Shut;
    if (SImage_ScitexCT(suffix)) return SciCT;
    if (is(".slw")) return SciLW;
    if (is(".Slw", ".lh")) return SciExtendedLW;
    if (is(".xct", ".Xct")) return UfsCT;
    if (is(".xlw")) return UfsLW;
    if (is(".Xlw")) return UfsExtendedLW;
    if (SImage_ScitexFP(suffix)) return SciFP;
    if (is(".Xpg")) return UfsFP;
    if (is(".nct")) return NativeCT;
    if (lower.starts_with(".rc")) return NgsCT;
    if (lower.starts_with(".rp")) return NgsPC;
    if (lower.starts_with(".lc") || lower.starts_with(".eb")) return NgsLW;
    if (is(".c2lx", ".c2ct")) return C2net;
    if (is(".tif", ".tiff", ".tff", ".TIF", ".TIFF")) return Tiff;
    if (is(".ldf")) return Ldf;
    if (lower.starts_with(".qh")) return QhfR;
    if (is(".cnt")) return Cnt;
    if (suffix.starts_with(".eps") || suffix.starts_with(".EPS") || is(".e", ".C", ".K", ".M", ".Y"))
        return Eps;
    if (suffix.size() == 2 && baseName.find(".eps") != npos) return Eps;
    if (suffix.starts_with(".ps") || suffix.starts_with(".PS")) return Ps;
    if (is(".6rn")) return Rn6;
    if (is(".ppf", ".PPF")) return Ppf;
    if (family(".qi")) return Qif;
    if (is(".pbm", ".pgm", ".ppm", ".pnm")) return Pipe;
    if (is(".pcx", ".PCX")) return Pcx;
    if (is(".dras", ".dra")) return Dras;
    if (is(".prf")) return Prf;
    if (is(".prs")) return PrfS;
    if (is(".mim")) return Multi;
    if (is(".bmf")) return Bitmap;
    if (is(".osc")) return Osocks;
    if (is(".pre")) return Stork;
    if (is(".len", ".LEN")) return Len;
    if (is(".qgf")) return Qgf;
    if (is(".qtf", ".k5v")) return Qtf;
    if (is(".oct")) return OeeCT;
    if (is(".olw")) return OeeLW;
    if (is(".pmf")) return Pmf;
    return None;
}

SImageFormatCode Device(std::string_view baseName) {
    if (baseName == "display") return Display;
    if (baseName == "window") return Window;
    if (baseName.find("pipe") != npos) return Pipe;
    return baseName == "null" ? NullDevice : None;
}

SImageFormatCode Recognize(std::string_view baseName, std::string_view suffix) {
    if (const SImageFormatCode code = BuiltIn(baseName, suffix); code != None) return code;
    if (SIextern_RecognizeFormat(suffix)) return Extern;
    if (suffix == ".dev") return Device(baseName);
    for (auto code = FirstRegistered; SImage_GetDriver(code);
         code = static_cast<SImageFormatCode>(static_cast<int>(code) + 1)) {
        if (SImage_IsRegisteredFormatName(code, baseName, suffix)) return code;
    }
    return None;
}

} // namespace

void SImage_DecomposeName(std::string& name, std::string& baseName, std::string& suffix, bool& onNfs) {
    onNfs = name.starts_with("/nfs/");
    const std::size_t start = name.rfind('/') + 1;
    std::size_t dot = name.rfind('.');
    if (dot == npos || dot <= start) {
        dot = name.size();
        if (const std::size_t dash = name.find('-');
            dash != npos && dash > start && dash + 4 == name.size() &&
            IsOneOf(Lower(name.substr(dash + 1, 2)), {"rp", "rc", "lc"})) {
            name[dot = dash] = '.';
        }
    }
    baseName = name.substr(start, dot - start);
    suffix = name.substr(dot);
}

bool SImage_RecognizeFormat(bool viaExternForHell, std::string_view baseName, std::string_view suffix,
                            bool& servedExternally, SImageFormatCode& code) {
    const SImageFormatCode found = Recognize(baseName, suffix);
    servedExternally = found == Shut && viaExternForHell;
    if (found != None) code = servedExternally ? Extern : found;
    return found != None;
}

SImageFormatCode SImage_FormatOfName(std::string_view name) {
    std::string whole(UpToNul(name)), baseName, suffix;
    bool onNfs = false;
    SImage_DecomposeName(whole, baseName, suffix, onNfs);
    return Recognize(baseName, suffix);
}

Owned<SImage> SImage_TryFormats(std::string_view name, bool expandLUT, SImageAccess access,
                                SImageScanOrder order, SImageFormatCode& code) {
    const ErrorLevel level;
    DirEntry entry;
    DirAcces_FileStatN(name, entry);
    if (DirAcces_dirError != dirNone || entry.size64 < 1) return nullptr;
    for (const SImageFormatCode format :
         {SciCT, SciExtendedLW, SciFP, TitCT, TitLW, TitFP, NgsCT, NgsLW, NgsPC, Qif, Qlf, Qtf}) {
        if (auto image = SImage_TypedOpen(name, expandLUT, access, order, format)) {
            code = format;
            return image;
        }
    }
    return nullptr;
}

bool SImage_OnUNIXFileSystem(SImageFormatCode code, std::string_view baseName) {
    constexpr SImageFormatCode others[] = {
        Display, Window, SImageFormatCode{5}, Shut, NullDevice, UfsFP, UfsCT, UfsLW, UfsExtendedLW, NativeCT,
        C2net,   None,   Separated,           Meta};
    if (code == Pipe) return baseName != "pipe";
    return code < FirstRegistered && std::ranges::count(others, code) == 0;
}

bool SImage_OnUnixFS(std::string_view suffix) {
    return SImage_OnUNIXFileSystem(Recognize("", suffix), "");
}

bool SImage_TiffITct(std::string_view suffix) {
    const std::string lower = Lower(suffix);
    return lower == ".ct" || (lower.size() == 4 && lower[0] == '.' && lower.ends_with("ct") &&
                              StringOp_ContainsChar("cmyk0123456789vi", lower[1]));
}

bool SImage_TiffITlw(std::string_view suffix) {
    return IsOneOf(Lower(suffix), {".lw", ".vlw", ".ilw"});
}

bool SImage_TiffIThc(std::string_view suffix) {
    return IsOneOf(Lower(suffix), {".hc", ".vhc", ".ihc"});
}

bool SImage_TiffITfp(std::string_view suffix) {
    return IsOneOf(suffix, {".fp", ".FP", ".p", ".P", ".ifp", ".IFP"});
}

bool SImage_ScitexFP(std::string_view suffix) {
    return IsOneOf(suffix, {".Spg", ".flyt", ".FLYT"});
}

bool SImage_ScitexCT(std::string_view suffix) {
    return IsOneOf(suffix, {".sct", ".Sct", ".ch"});
}

void SImage_ConvertSpecialOpts(const SImage* image, std::string_view targetName, TextOut options) {
    if (!image) {
        options.set("");
        return;
    }
    std::string text = std::abs(image->linesCMx - image->linesCMy) > 0.0001
                           ? SPrintf_Format("%f %f ", image->linesCMx, image->linesCMy)
                           : SPrintf_Format("%f ", image->linesCMx);
    const SImageFormatCode target = SImage_FormatOfName(targetName);
    if (target != None && target == image->format) {
        text += image->specialOptions;
    } else {
        if (image->bitDepth == 1)
            text += target == Qtf ? ":C=1" : target == Len ? "r" : target == Tiff ? "b" : "";
        if (image->compressionClass == 1 && target == Tiff) text += "p";
        if (image->compressionClass == 2) text += target == Tiff ? "l" : target == Qtf ? ":Z" : "";
    }
    options.set(text);
}
