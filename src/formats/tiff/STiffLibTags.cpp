// Between a file's tags and its info record; which files are served; the dump.
#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "formats/common/FormatInput.h"
#include "formats/tiff/STiffLibHandle.h"

#include <algorithm>
#include <limits>

namespace {

// Stored is what libtiff hands over for this tag. The value stays when there is none.
template <class Stored, class Value> bool GetTag(TIFF* tiff, std::uint32_t tag, Value& value) {
    Stored stored{};
    if (TIFFGetFieldDefaulted(tiff, tag, &stored) != 1) return false;
    value = stored;
    return true;
}

void GetText(TIFF* tiff, std::uint32_t tag, TextOut text) {
    const char* value = nullptr;
    text.set(GetTag<const char*>(tiff, tag, value) && value ? value : "");
}

bool HasArray(TIFF* tiff, std::uint32_t tag, std::uint32_t count) {
    std::uint32_t found = 0;
    void* values = nullptr;
    return TIFFGetField(tiff, tag, &found, &values) == 1 && found == count;
}

template <class Value> bool SetTag(TIFF* tiff, std::uint32_t tag, Value value) {
    return TIFFSetField(tiff, tag, value) == 1;
}

bool SupportedBitsPerSample(STiffLibMode mode, const STiffLibInfo& info) {
    const std::uint32_t bits = info.bitsPerSample;
    const bool reading = mode == STiffLibMode::Read;
    if (info.photometric == PHOTOMETRIC_PALETTE && !(reading && (bits == 4 || bits == 8))) return false;
    if (info.planarConfiguration == PLANARCONFIG_CONTIG && info.samplesPerPixel > 1 && bits != 8)
        return false;
    return bits == 1 || bits == 8 || (reading && (bits == 4 || bits == 16));
}

// Samples that are no plain amounts of light or ink would be read without an error, as a wrong picture.
bool PlainSamples(TIFF* tiff, const STiffLibInfo& info) {
    std::uint32_t format = SAMPLEFORMAT_UINT;
    GetTag<std::uint16_t>(tiff, TIFFTAG_SAMPLEFORMAT, format);
    if (format != SAMPLEFORMAT_UINT && format != SAMPLEFORMAT_VOID) return false;
    switch (info.photometric) {
    case PHOTOMETRIC_RGB:
        return info.samplesPerPixel <= 3; // more are no ink, also when no tag says so
    case PHOTOMETRIC_YCBCR:
        return info.samplesPerPixel <= 3 && info.bitsPerSample == 8;
    case PHOTOMETRIC_PALETTE:
    case PHOTOMETRIC_CIELAB: // L* alone is a grey
    case PHOTOMETRIC_ICCLAB:
    case PHOTOMETRIC_ITULAB:
        return info.samplesPerPixel == 1;
    default:
        return info.photometric != PHOTOMETRIC_LOGL && info.photometric != PHOTOMETRIC_LOGLUV;
    }
}

bool Complain(std::string_view text) {
    OutIn_WriteStringLn(FileIO_stderr, text);
    return false;
}

using Names = std::initializer_list<std::pair<std::uint32_t, const char*>>;
const char* NameOf(std::uint32_t code, Names names) {
    const auto found = std::ranges::find(names, code, &Names::value_type::first);
    return found == names.end() ? "UNKNOWN !!" : found->second;
}

const char* CompressionName(std::uint32_t code) {
    return NameOf(code, {{1, "(none)"},
                         {2, "(CCITT 1D)"},
                         {3, "(CCITT Group 3)"},
                         {4, "(CCITT Group 4)"},
                         {5, "(LZW)"},
                         {6, "(JPEG)"},
                         {7, "(JPEG)"},
                         {8, "(Deflate)"},
                         {32773, "(PackBits)"},
                         {32946, "(Deflate)"}});
}

const char* PhotometricName(std::uint32_t code) {
    return NameOf(code, {{0, "(min-is-white)"},
                         {1, "(min-is-black)"},
                         {2, "(RGB)"},
                         {3, "(palette color (RGB from color map))"},
                         {4, "(transparency mask)"},
                         {5, "(separated - usually CMYK)"},
                         {6, "(YCbCr)"},
                         {8, "(CIE L*a*b*)"},
                         {9, "(ICC L*a*b*)"}});
}

const char* OrientationName(std::uint32_t code) {
    return NameOf(code, {{1, "(0th row top, 0th column left)"},
                         {2, "(0th row top, 0th column right)"},
                         {3, "(0th row bottom, 0th column right)"},
                         {4, "(0th row bottom, 0th column left)"},
                         {5, "(0th row left, 0th column top)"},
                         {6, "(0th row right, 0th column top)"},
                         {7, "(0th row right, 0th column bottom)"},
                         {8, "(0th row left, 0th column bottom)"}});
}

} // namespace

bool STiffLib_IsHellHQH(TIFF* tiff) {
    std::uint32_t length = 0;
    return GetTag<std::uint32_t>(tiff, Tiff_tagHQHLength, length) &&
           HasArray(tiff, Tiff_tagHQHOffsets, length) && HasArray(tiff, Tiff_tagHQHByteCounts, length);
}

bool STiffLib_GetTiffInfo(TIFF* tiff, STiffLibInfo& info) {
    info = {};
    if (!GetTag<std::uint32_t>(tiff, TIFFTAG_IMAGEWIDTH, info.width) ||
        !GetTag<std::uint32_t>(tiff, TIFFTAG_IMAGELENGTH, info.length) ||
        !GetTag<std::uint16_t>(tiff, TIFFTAG_BITSPERSAMPLE, info.bitsPerSample) ||
        !GetTag<std::uint16_t>(tiff, TIFFTAG_SAMPLESPERPIXEL, info.samplesPerPixel) ||
        !GetTag<std::uint32_t>(tiff, TIFFTAG_ROWSPERSTRIP, info.rowsPerStrip) ||
        !GetTag<std::uint16_t>(tiff, TIFFTAG_PHOTOMETRIC, info.photometric)) {
        return false;
    }
    constexpr std::uint32_t largestSide = std::numeric_limits<std::int32_t>::max();
    if (std::min(info.width, info.length) == 0 || std::max(info.width, info.length) > largestSide)
        return false;
    info.rowsPerStrip = std::clamp(info.rowsPerStrip, 1u, info.length);
    info.channels = info.photometric == PHOTOMETRIC_PALETTE ? 3 : info.samplesPerPixel;

    GetTag<float>(tiff, TIFFTAG_XRESOLUTION, info.xResolution);
    if (!GetTag<float>(tiff, TIFFTAG_YRESOLUTION, info.yResolution)) info.yResolution = info.xResolution;
    GetTag<std::uint16_t>(tiff, TIFFTAG_RESOLUTIONUNIT, info.resolutionUnit);
    if (info.resolutionUnit < RESUNIT_NONE || info.resolutionUnit > RESUNIT_CENTIMETER)
        info.resolutionUnit = RESUNIT_INCH;
    Tiff_ToLinesPerCm(info.resolutionUnit, info.xResolution, info.yResolution);

    GetTag<std::uint16_t>(tiff, TIFFTAG_PLANARCONFIG, info.planarConfiguration);
    GetTag<std::uint16_t>(tiff, TIFFTAG_COMPRESSION, info.compression);
    GetText(tiff, TIFFTAG_IMAGEDESCRIPTION, info.description);
    GetText(tiff, TIFFTAG_SOFTWARE, info.software);
    GetText(tiff, TIFFTAG_DATETIME, info.dateTime);
    std::uint16_t extraSamples = 0, *kinds = nullptr;
    if (TIFFGetField(tiff, TIFFTAG_EXTRASAMPLES, &extraSamples, &kinds) == 1)
        info.extraSamples = extraSamples;
    GetTag<float>(tiff, Tiff_tagLDFAngle, info.ldfAngle);
    GetTag<std::uint16_t>(tiff, TIFFTAG_ORIENTATION, info.orientation);
    return true;
}

bool STiffLib_GetLUT(TIFF* tiff, std::size_t count, std::vector<std::array<std::uint8_t, 3>>& lut) {
    std::uint16_t* map[3] = {};
    if (TIFFGetField(tiff, TIFFTAG_COLORMAP, &map[0], &map[1], &map[2]) != 1) return false;
    lut.resize(count);
    for (std::size_t i = 0; i < count; ++i) {
        for (std::size_t c = 0; c < 3; ++c) lut[i][c] = static_cast<std::uint8_t>(map[c][i] >> 8);
    }
    return true;
}

std::span<const std::byte> STiffLib_GetICCProfile(TIFF* tiff) {
    std::uint32_t length = 0;
    void* data = nullptr;
    if (TIFFGetField(tiff, TIFFTAG_ICCPROFILE, &length, &data) != 1) return {};
    return {static_cast<const std::byte*>(data), length};
}

bool STiffLib_SetTags(TIFF* tiff, const STiffLibInfo& info) {
    const double unit = info.resolutionUnit == RESUNIT_INCH ? Tiff_cmPerInch : 1;
    const bool ok = SetTag(tiff, TIFFTAG_IMAGEWIDTH, info.width) &&
                    SetTag(tiff, TIFFTAG_IMAGELENGTH, info.length) &&
                    SetTag(tiff, TIFFTAG_BITSPERSAMPLE, info.bitsPerSample) &&
                    SetTag(tiff, TIFFTAG_SAMPLESPERPIXEL, info.samplesPerPixel) &&
                    SetTag(tiff, TIFFTAG_ROWSPERSTRIP, info.rowsPerStrip) &&
                    SetTag(tiff, TIFFTAG_XRESOLUTION, info.xResolution * unit) &&
                    SetTag(tiff, TIFFTAG_YRESOLUTION, info.yResolution * unit) &&
                    SetTag(tiff, TIFFTAG_RESOLUTIONUNIT, info.resolutionUnit) &&
                    SetTag(tiff, TIFFTAG_PLANARCONFIG, info.planarConfiguration) &&
                    SetTag(tiff, TIFFTAG_COMPRESSION, info.compression) &&
                    SetTag(tiff, TIFFTAG_PHOTOMETRIC, info.photometric);
    if (!ok) return false;
    if (!info.description.empty()) SetTag(tiff, TIFFTAG_IMAGEDESCRIPTION, info.description.str().c_str());
    if (!info.software.empty()) SetTag(tiff, TIFFTAG_SOFTWARE, info.software.str().c_str());
    if (info.ldfAngle >= 0) SetTag(tiff, Tiff_tagLDFAngle, info.ldfAngle);
    return info.orientation == 1 || SetTag(tiff, TIFFTAG_ORIENTATION, info.orientation);
}

bool STiffLib_EmbedProfile(TIFF* tiff, std::string_view name) {
    const auto failure = [&]() -> std::string {
        ErrorLevel quiet;
        FormatInput input;
        if (!input.Open(name)) return "cannot open profile: " + std::string(name);
        const bool fits = input.size() <= std::numeric_limits<std::int32_t>::max(); // a directory doesn't
        std::vector<std::uint8_t> profile(fits ? static_cast<std::size_t>(input.size()) : 0);
        if (!fits || !input.Read(profile)) return "cannot read profile: " + std::string(name);
        const auto size = static_cast<std::uint32_t>(profile.size());
        const bool set = size != 0 && TIFFSetField(tiff, TIFFTAG_ICCPROFILE, size, profile.data()) == 1;
        return set ? "" : "cannot set tag TAG_ICCPROFILE";
    }();
    if (!failure.empty()) Messages_SupplyAdditionalInfo(failure);
    return failure.empty();
}

bool STiffLib_ZeroIsWhite(const STiffLibInfo& info) {
    return info.photometric == PHOTOMETRIC_MINISWHITE || info.photometric == PHOTOMETRIC_MASK ||
           info.photometric == PHOTOMETRIC_SEPARATED;
}

bool STiffLib_IsFax(const STiffLibInfo& info) {
    return info.compression >= COMPRESSION_CCITTRLE && info.compression <= COMPRESSION_CCITTFAX4;
}

bool STiffLib_RandomSequencePossible(const STiffLibInfo& info) {
    return info.compression == COMPRESSION_NONE || info.rowsPerStrip == 1;
}

std::size_t STiffLib_BufferSize(TIFF* tiff, bool reading, const STiffLibInfo& info) {
    return static_cast<std::size_t>(TIFFScanlineSize(tiff)) +
           (reading && info.compression == COMPRESSION_CCITTFAX4);
}

bool STiffLib_Supported(TIFF* tiff, STiffLibMode mode, const STiffLibInfo& info) {
    if (mode == STiffLibMode::Read) {
        return !TIFFIsTiled(tiff) && SupportedBitsPerSample(mode, info) && info.extraSamples == 0 &&
               info.samplesPerPixel <= 128 && PlainSamples(tiff, info);
    }
    if (mode != STiffLibMode::Write) return false;
    constexpr std::string_view refusal = "%s = %d not supported";
    const bool fax = STiffLib_IsFax(info);
    if (!fax && !SupportedBitsPerSample(mode, info)) {
        return Complain(SPrintf_Format(refusal, "BitsPerSample", info.bitsPerSample));
    }
    if (info.channels != 1 && info.channels != 3 && info.channels != 4) {
        return Complain(SPrintf_Format(refusal, "Channels", info.channels));
    }
    if (fax && info.channels != 1) return Complain("Fax compression only possible if channels = 1");
    return info.extraSamples == 0;
}

void STiffLib_Dump(TIFF* tiff, FileIO stream, const STiffLibInfo& info) {
    const auto line = [&](std::string_view text) { OutIn_WriteStringLn(stream, text); };
    const auto number = [&](const char* name, std::size_t value, const char* unit = "",
                            const char* remark = "") {
        line(SPrintf_Format("%s: %d %s %s", name, value, unit, remark));
    };
    constexpr const char *ignored = "IGNORED !!", *unsupported = "NOT SUPPORTED !!";

    line("\n" + std::string(TIFFGetVersion()) + "\n");
    number("Image Width", info.width, "pixel");
    number("Image Length", info.length, "pixel");
    if (info.resolutionUnit != RESUNIT_NONE) {
        const bool inch = info.resolutionUnit == RESUNIT_INCH;
        const double unit = inch ? Tiff_cmPerInch : 1;
        line(SPrintf_Format("Resolution: %8.3f, %8.3f %s ", info.xResolution * unit, info.yResolution * unit,
                            inch ? "pixels/inch" : "pixels/cm"));
    }
    number("Bits/Sample", info.bitsPerSample, "",
           SupportedBitsPerSample(STiffLibMode::Read, info) ? "" : unsupported);
    number("Compression", info.compression, "", CompressionName(info.compression));
    number("Photometric Interpretation", info.photometric, "", PhotometricName(info.photometric));
    number("Samples/Pixel", info.samplesPerPixel);
    number("Rows/Strip", info.rowsPerStrip);
    number("Planar Configuration", info.planarConfiguration, "",
           NameOf(info.planarConfiguration, {{1, "(single image plane)"}, {2, "(separate image planes)"}}));
    if (const auto profile = STiffLib_GetICCProfile(tiff); !profile.empty())
        number("ICC profile, length", profile.size());
    if (std::uint16_t low = 0, high = 0; TIFFGetField(tiff, TIFFTAG_DOTRANGE, &low, &high) == 1) {
        line(SPrintf_Format("%s: %d, %d  %s", "Dot range (0%, 100%)", low, high,
                            low == 0 && high == 255 ? "" : ignored));
    }
    number("Orientation", info.orientation, OrientationName(info.orientation),
           info.orientation == 1 ? "" : ignored);
    if (info.ldfAngle >= 0) line(SPrintf_Format("LDF angle: %8.3f  ", info.ldfAngle));
    if (info.extraSamples != 0) number("Extra samples", info.extraSamples, "", unsupported);

    std::size_t directories = 1;
    while (TIFFReadDirectory(tiff) == 1) ++directories; // libtiff stops at a loop
    TIFFSetDirectory(tiff, 0);
    if (directories > 1)
        number("File contains", directories, "images.", "ONLY THE FIRST ONE WILL BE USED !!");
    line("");
}
