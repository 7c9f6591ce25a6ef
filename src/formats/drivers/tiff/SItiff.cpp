// TIFF, and the LDF files of MDC engravers, which are TIFF with an angle.
//
// libtiff does the work where it can. The own codec serves parts of rows, changes, writing from the bottom,
// files for each channel, and what libtiff refuses.
//
// Flags of the open:   8 a 1-bit file comes as grey of an eighth of the size, from the top.
// Its clauses:         U uniform, G Gaussian noise of so many percent is added to what is only read.
// Flags of the create: b 1 bit, l LZW, p PackBits, f a file for each channel, i inches, v 0 is white.
#include "base/files/DirAcces.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "formats/drivers/Drivers.h"
#include "formats/foreign/graphics/ScanNois.h"
#include "formats/tiff/STIFFr.h"
#include "formats/tiff/STiffLib.h"
#include "formats/tiff/TiffCommon.h"
#include "image/SIqifOptions.h"
#include "image/overviews/SFImage.h"

#include <algorithm>
#include <vector>

namespace {

using enum SImageScanOrder;

// From here on a classic file might not have room for its directory, or for what compression adds.
constexpr std::uint64_t bigTIFFFrom = Tiff_largestFile - (64 << 20);

struct TiffFile : SImageFile {
    Owned<ScanNois> noise;
};

class LibraryFile : public TiffFile {
public:
    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        STiffLib_ReadScan(tiff, span.y, image.selectedChannels, scan);
        ScanNois_AddNoise(noise, &scan, SScan_maxChannelSet);
        return STiffLib_error == STiffLibError::None;
    }
    bool Skip(SImage&, const SImageSpan&) override { return true; } // the next read finds its row
    bool Write(SImage&, const SImageSpan& span, const SScan& scan) override {
        STiffLib_WriteScan(tiff, span.y, SScan_maxChannelSet, scan);
        return STiffLib_error == STiffLibError::None;
    }
    bool Finish(SImage&) override {
        STiffLib_Close(tiff);
        return STiffLib_error == STiffLibError::None;
    }

    Owned<STiffLib> tiff;
};

class CodecFile : public TiffFile {
public:
    ~CodecFile() override {
        ErrorLevel level;
        tiff = nullptr;
        level.End();
    }
    bool Read(SImage& image, const SImageSpan& span, SScan& scan) override {
        const auto channels = static_cast<std::size_t>(image.channels),
                   count = static_cast<std::size_t>(span.count);
        line_.resize(channels * count);
        if (image.sequence == Random) {
            STIFFr_GetScan(*tiff, span.x, span.y, span.count, line_);
        } else {
            STIFFr_ReadScan(*tiff, span.y, line_);
        }
        SScan_DecomposeInterleaved(line_, channels, count, image.selectedChannels, false, &scan);
        ScanNois_AddNoise(noise, &scan, SScan_maxChannelSet);
        return STIFFr_tifrError == STIFFrError::None;
    }
    bool Skip(SImage&, const SImageSpan&) override { return true; } // the next read finds its row
    bool Write(SImage& image, const SImageSpan& span, const SScan& scan) override {
        line_.resize(static_cast<std::size_t>(image.channels) * static_cast<std::size_t>(span.count));
        SScan_ComposeInterleaved(&scan, image.selectedChannels, false, line_);
        if (image.sequence == Random) {
            STIFFr_PutScan(*tiff, span.x, span.y, span.count, line_);
        } else {
            STIFFr_WriteScan(*tiff, span.y, line_);
        }
        return STIFFr_tifrError == STIFFrError::None;
    }
    bool Finish(SImage&) override {
        STIFFr_Close(tiff);
        return STIFFr_tifrError == STIFFrError::None;
    }

    Owned<STIFFr> tiff;

private:
    std::vector<std::uint8_t> line_;
};

// An 8 among other digits belongs to a resolution.
bool AsksForReduction(std::string_view options) {
    const std::string_view flags = options.substr(0, options.find(':'));
    const std::size_t first = flags.find_first_of("0123456789.");
    return first != npos && flags[first] == '8' && flags.find_last_of("0123456789.") == first;
}

std::uint8_t CompressionClass(std::uint32_t compression) {
    switch (compression) {
    case COMPRESSION_CCITTRLE:
    case COMPRESSION_CCITTFAX3:
    case COMPRESSION_CCITTFAX4:
    case COMPRESSION_PACKBITS:
        return 1;
    case COMPRESSION_LZW:
    case COMPRESSION_DEFLATE:
    case COMPRESSION_ADOBE_DEFLATE:
        return 2;
    default:
        return 0;
    }
}

void SetDepth(SImage& image, bool bilevel) {
    image.bilevel = bilevel;
    image.bitDepth = bilevel ? 1 : 8;
}

// Some programs write 0 for a resolution that they don't know; that is like none at all.
void SetResolution(SImage& image, double x, double y) {
    image.linesCMx = x > 0 ? x : 120 / Tiff_cmPerInch;
    image.linesCMy = y > 0 ? y : image.linesCMx;
}

bool OpenWithLibrary(SImage& image, std::string_view options) {
    Owned<STiffLib> tiff = image.sequence == TopBottom && AsksForReduction(options)
                               ? STiffLib_OpenBM8(image.name, Debug_debug)
                               : STiffLib_Open(image.name, image.sequence == BottomTop, Debug_debug);
    STiffLibInfo info;
    if (!tiff || !STiffLib_GetInfo(tiff, info)) return false;
    image.horiRes = static_cast<std::int32_t>(info.width);
    image.vertRes = static_cast<std::int32_t>(info.length);
    image.channels = static_cast<std::int32_t>(info.channels);
    SetResolution(image, info.xResolution, info.yResolution);
    SetDepth(image, info.bitsPerSample == 1);
    image.compressionClass = CompressionClass(info.compression);
    image.creator = info.software;
    image.getEmbeddedProfile = [](SImage& self) {
        return STiffLib_GetEmbeddedProfile(SImage_FileOf<LibraryFile>(self).tiff);
    };
    LibraryFile& file = SImage_Attach<LibraryFile>(image);
    file.tiff = std::move(tiff);
    file.bits = image.bilevel;
    return true;
}

bool OpenWithCodec(SImage& image) {
    STIFFrInfo info;
    Owned<STIFFr> tiff = STIFFr_Open(image.name, Debug_debug, TopBottom, image.access, info);
    if (!tiff) return false;
    bool bottomTop = false, random = false;
    STIFFr_GetPossibleSequences(tiff, bottomTop, random);
    if ((image.sequence == BottomTop && !bottomTop) || (image.sequence == Random && !random) ||
        (image.access == SImageAccess::Update && STIFFr_HasPalette(*tiff))) {
        SImage_imgError = imgDriverFailed;
        return false;
    }
    STIFFrOptions coding;
    STIFFr_GetOptions(tiff, coding);
    image.horiRes = info.width;
    image.vertRes = info.height;
    image.channels = info.channels;
    SetResolution(image, info.xResolution, info.yResolution);
    SetDepth(image, coding.bilevel);
    image.compressionClass = coding.lzw ? 2 : coding.packBits ? 1 : 0;
    STIFFr_GetCreatorSoftware(tiff, image.creator);
    image.getEmbeddedProfile = [](SImage& self) {
        return STIFFr_GetEmbeddedProfile(SImage_FileOf<CodecFile>(self).tiff);
    };
    SImage_Attach<CodecFile>(image).tiff = std::move(tiff);
    return true;
}

Owned<ScanNois> NoiseOf(std::string_view options) {
    char letter;
    for (std::string_view value; SIqif_GetClause(options, letter, value);) {
        double percent = 0;
        if ((letter == 'U' || letter == 'G') && BConvert_StrToReal(value, percent) && percent > 0)
            return ScanNois_Create(letter == 'G' ? ScanNoisKind::Gaussian : ScanNoisKind::Uniform, percent);
    }
    return nullptr;
}

bool SItiff_Open(SImage& image, std::string_view options) {
    ErrorLevel level; // the first one's refusal counts only when the second refuses, too
    if (!(image.sequence != Random && OpenWithLibrary(image, options)) && !OpenWithCodec(image)) {
        level.End();
        return false;
    }
    image.channelSelectable = image.access == SImageAccess::Read;
    if (image.access == SImageAccess::Read && !image.bilevel)
        SImage_FileOf<TiffFile>(image).noise = NoiseOf(options);
    return true;
}

ChannelSet ChannelCounts(std::string_view options) {
    ChannelSet counts{0, 2, 3};
    if (SIqif_SearchOpt(options, 'b')) counts = {0};
    if (SIqif_SearchOpt(options, 'f')) SScan_GetChannelSet(STIFFr_mostFiles, counts);
    return counts;
}

bool CreateWithLibrary(SImage& image, std::string_view options, double angle) {
    const auto flag = [&](char letter) { return SIqif_SearchOpt(options, letter); };
    STiffLibCreateOptions layout{.width = static_cast<std::uint32_t>(image.horiRes),
                                 .length = static_cast<std::uint32_t>(image.vertRes),
                                 .channels = static_cast<std::uint32_t>(image.channels),
                                 .xResolution = image.linesCMx,
                                 .yResolution = image.linesCMy,
                                 .bitsPerSample = static_cast<std::uint32_t>(image.bitDepth),
                                 .minIsWhite = flag('v'),
                                 .ldfAngle = angle,
                                 .software = image.creator};
    if (flag('p')) layout.compression = STiffLibCompression::PackBits;
    if (flag('l')) layout.compression = STiffLibCompression::LZW;
    if (flag('i')) layout.resolutionUnit = RESUNIT_INCH;
    const std::uint64_t rowSize =
        (std::uint64_t{layout.width} * layout.channels * layout.bitsPerSample + 7) / 8;
    layout.bigTIFF = rowSize * layout.length > bigTIFFFrom;
    image.compressionClass = flag('l') ? 2 : flag('p') ? 1 : 0;

    LibraryFile& file = SImage_Attach<LibraryFile>(image);
    file.bits = image.bilevel;
    file.tiff = STiffLib_Create(SImage_NewFile(image, image.name), layout);
    return bool(file.tiff);
}

bool CreateWithCodec(SImage& image, std::string_view options, double angle) {
    const auto flag = [&](char letter) { return SIqif_SearchOpt(options, letter); };
    const bool lzw = flag('l') && image.sequence == TopBottom && !image.bilevel;
    const STIFFrNewFile layout{.width = image.horiRes,
                               .height = image.vertRes,
                               .channels = image.channels,
                               .colour = image.channels > 1,
                               .perChannel = flag('f'),
                               .options = {.bilevel = image.bilevel,
                                           .lzw = lzw,
                                           .singleStrip = !lzw,
                                           .inch = flag('i'),
                                           .minIsWhite = flag('v')},
                               .software = image.creator,
                               .xResolution = image.linesCMx,
                               .yResolution = image.linesCMy,
                               .ldfAngle = angle};
    image.compressionClass = lzw ? 2 : 0;
    for (std::size_t channel = 0; layout.perChannel && std::cmp_less(channel, image.channels); ++channel) {
        SImage_NewFile(image, STIFFr_ChannelFileName(image.name, channel, false)); // to go when it fails
    }
    CodecFile& file = SImage_Attach<CodecFile>(image);
    file.tiff = STIFFr_Create(layout.perChannel ? image.name : SImage_NewFile(image, image.name), layout);
    return bool(file.tiff);
}

bool Create(SImage& image, std::string_view options, double angle) {
    if (!ChannelCounts(options).has(static_cast<std::size_t>(image.channels - 1))) {
        SImage_imgError = imgWrongChannels;
        return false;
    }
    if (image.sequence == Random) { // only files that exist can be changed
        SImage_imgError = imgDriverFailed;
        return false;
    }
    SetDepth(image, SIqif_SearchOpt(options, 'b'));
    return image.sequence == TopBottom && !SIqif_SearchOpt(options, 'f')
               ? CreateWithLibrary(image, options, angle)
               : CreateWithCodec(image, options, angle);
}

bool SItiff_Create(SImage& image, std::string_view options) {
    return Create(image, options, -1);
}

bool SIldf_Create(SImage& image, std::string_view options) {
    return Create(image, options, std::max(STIFFr_EnvironmentAngle(), 0.0));
}

void SItiff_Capabilities(SImageAccess access, std::string_view options, SImageCaps& caps) {
    caps.channelSelectable = access == SImageAccess::Read;
    caps.channelCounts = ChannelCounts(access == SImageAccess::Write ? options : "");
}

void SItiff_Remove(std::string_view name, std::string_view options) {
    std::vector<std::string> files;
    if (SIqif_SearchOpt(options, 'f')) files = SFImage_Separations(name, false);
    files.emplace_back(name);
    std::ranges::for_each(files, DirAcces_RemoveFile);
}

constexpr SImageFormat FormatWith(bool (*create)(SImage&, std::string_view)) {
    return {.reads = SImage_rowOrders,
            .writes = {TopBottom, BottomTop},
            .updates = {Random},
            .maxChannels = STIFFr_mostFiles,
            .open = SItiff_Open,
            .create = create,
            .inquire = SItiff_Capabilities,
            .remove = SItiff_Remove};
}

} // namespace

constinit const SImageFormat SItiff_format = FormatWith(SItiff_Create);
constinit const SImageFormat SIldf_format = FormatWith(SIldf_Create);
