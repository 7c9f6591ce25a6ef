// New files: the header, the directory, the values that don't fit into it, then the strips one after the
// other.
#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/numbers/SMath.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "formats/tiff/STIFFrHandle.h"
#include "std/base/libbase/Memory.h"

#include <algorithm>

namespace {

using enum STIFFrMessage;

constexpr std::size_t stripSize = 8192;
constexpr std::size_t ditherSize = 80; // a whole number of both matrices

// Bayer's thresholds. None is 0, so that black stays black.
constexpr std::uint8_t Ordered(std::size_t x, std::size_t y) {
    constexpr unsigned corner[2][2] = {{0, 3}, {2, 1}};
    unsigned threshold = 0;
    for (unsigned level = 0; level < 4; ++level) {
        threshold += corner[x >> (3 - level) & 1][y >> (3 - level) & 1] << 2 * level;
    }
    return static_cast<std::uint8_t>(std::max(threshold, 1u));
}

// Turned by the angle of the triangle 3, 4, 5.
constexpr std::uint8_t Rotated(std::size_t x, std::size_t y) {
    const auto i = static_cast<double>(x), j = static_cast<double>(y);
    return Ordered(static_cast<std::size_t>((20 * i - 15 * j) / 25 + 16000.5),
                   static_cast<std::size_t>((20 * j + 15 * i) / 25 + 16000.5));
}

struct TagList {
    ByteOrder order;
    std::vector<STIFFrTag> tags;

    // The same value count times.
    template <class Number> void Add(std::uint16_t number, std::size_t value, std::size_t count = 1) {
        STIFFrTag tag{number, sizeof(Number) == 2 ? TIFF_SHORT : TIFF_LONG, static_cast<std::uint32_t>(count),
                      std::vector<std::uint8_t>(count * sizeof(Number))};
        for (std::size_t i = 0; i < count; ++i)
            StoreNumber(&tag.bytes[i * sizeof(Number)], static_cast<Number>(value), order);
        tags.push_back(std::move(tag));
    }
    void AddShort(std::uint16_t number, std::size_t value) { Add<std::uint16_t>(number, value); }
    void AddSize(std::uint16_t number, std::size_t value, std::size_t largest) {
        largest > 0xFFFF ? Add<std::uint32_t>(number, value) : AddShort(number, value);
    }
    void AddRatio(std::uint16_t number, double value) {
        std::int32_t numerator = 0, denominator = 1;
        SMath_DecimalToFraction(value, numerator, denominator);
        tags.push_back({number, TIFF_RATIONAL, 1, std::vector<std::uint8_t>(8)});
        StoreNumber(&tags.back().bytes[0], numerator, order);
        StoreNumber(&tags.back().bytes[4], denominator, order);
    }
    void AddText(std::uint16_t number, std::string_view text) {
        if (text.empty()) return;
        tags.push_back(
            {number, TIFF_ASCII, static_cast<std::uint32_t>(text.size() + 1), {text.begin(), text.end()}});
        tags.back().bytes.push_back(0);
    }
};

std::vector<STIFFrTag> CreateTags(const STIFFr& file, const STIFFrNewFile& layout, double yFactor) {
    const STIFFrOptions& options = file.options;
    const std::size_t samples = file.channels / file.outputs.size();
    const double unit = options.inch ? Tiff_cmPerInch : 1,
                 angle = layout.ldfAngle >= 0 ? layout.ldfAngle : STIFFr_EnvironmentAngle();
    TagList list{file.order, {}};
    list.Add<std::uint32_t>(TIFFTAG_SUBFILETYPE, 0);
    list.AddSize(TIFFTAG_IMAGEWIDTH, file.width, std::max(file.width, file.height));
    list.AddSize(TIFFTAG_IMAGELENGTH, file.height, std::max(file.width, file.height));
    list.Add<std::uint16_t>(TIFFTAG_BITSPERSAMPLE, options.bilevel ? 1 : 8, samples);
    list.AddShort(TIFFTAG_COMPRESSION, options.lzw ? COMPRESSION_LZW : COMPRESSION_NONE);
    list.AddShort(TIFFTAG_PHOTOMETRIC, samples == 4    ? PHOTOMETRIC_SEPARATED
                                       : samples == 3  ? PHOTOMETRIC_RGB
                                       : file.inverted ? PHOTOMETRIC_MINISWHITE
                                                       : PHOTOMETRIC_MINISBLACK);
    list.AddText(TIFFTAG_IMAGEDESCRIPTION, layout.description);
    list.Add<std::uint32_t>(TIFFTAG_STRIPOFFSETS, 0, file.strips());
    if (options.orientation != 1) list.AddShort(TIFFTAG_ORIENTATION, options.orientation);
    list.AddShort(TIFFTAG_SAMPLESPERPIXEL, samples);
    list.AddSize(TIFFTAG_ROWSPERSTRIP, file.rowsPerStrip, file.rowsPerStrip);
    list.Add<std::uint32_t>(TIFFTAG_STRIPBYTECOUNTS, 0, file.strips());
    list.AddRatio(TIFFTAG_XRESOLUTION, layout.xResolution * unit);
    list.AddRatio(TIFFTAG_YRESOLUTION, layout.yResolution / (yFactor == 0 ? 1 : yFactor) * unit);
    if (samples > 1) list.AddShort(TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    list.AddShort(TIFFTAG_RESOLUTIONUNIT, options.inch ? RESUNIT_INCH : RESUNIT_CENTIMETER);
    if (angle < 0) list.AddText(TIFFTAG_SOFTWARE, layout.software);
    if (options.lzw) list.AddShort(TIFFTAG_PREDICTOR, PREDICTOR_HORIZONTAL);
    if (angle >= 0) list.AddRatio(Tiff_tagLDFAngle, angle);
    return std::move(list.tags);
}

// All that stands before the strips. The values of the last entry come first.
std::vector<std::uint8_t> Head(const STIFFr& file, const std::vector<STIFFrTag>& tags) {
    std::vector<std::uint8_t> head(Tiff_headerSize + 2 + tags.size() * Tiff_entrySize + 4);
    Tiff_StoreHeader(head.data(), file.order);
    StoreNumber(&head[Tiff_headerSize], static_cast<std::uint16_t>(tags.size()), file.order);
    for (std::size_t i = tags.size(); i-- > 0;) {
        const STIFFrTag& tag = tags[i];
        std::uint8_t* entry = &head[Tiff_headerSize + 2 + i * Tiff_entrySize];
        StoreNumber(entry, tag.tag, file.order);
        StoreNumber(entry + 2, tag.type, file.order);
        StoreNumber(entry + 4, tag.count, file.order);
        if (tag.bytes.size() <= 4) {
            std::ranges::copy(tag.bytes, entry + 8);
        } else {
            StoreNumber(entry + 8, static_cast<std::uint32_t>(head.size()), file.order);
            head.insert(head.end(), tag.bytes.begin(), tag.bytes.end());
            head.resize((head.size() + 1) / 2 * 2);
        }
    }
    return head;
}

void PlaceStrip(const STIFFr& file, STIFFrOutput& output, std::size_t strip, std::int64_t start,
                std::int64_t size) {
    const auto store = [&](std::uint16_t number, std::int64_t value) {
        STIFFrTag& tag = *std::ranges::find(output.tags, number, &STIFFrTag::tag);
        StoreNumber(&tag.bytes[4 * strip], static_cast<std::uint32_t>(value), file.order);
    };
    store(TIFFTAG_STRIPOFFSETS, output.dataStart + start);
    store(TIFFTAG_STRIPBYTECOUNTS, size);
}

bool WriteAt(FileIO file, std::int64_t position, BytesIn bytes) {
    FileIO_Seek64(file, position, SeekOrigin::Start);
    if (FileIO_ioError == ioNone) FileIO_Write(file, bytes.data(), bytes.size());
    return FileIO_ioError == ioNone;
}

bool Refuse(const STIFFr& file, STIFFrMessage message) {
    return STIFFr_Fail(file, message, STIFFrError::CreateFailed);
}

bool LayOut(STIFFr& file, const STIFFrNewFile& layout) {
    STIFFrOptions& options = file.options = layout.options;
    const bool interleaved = layout.colour && !layout.perChannel;
    if (interleaved && options.bilevel) return Refuse(file, NotEightBits);
    const std::int32_t channels = !layout.colour                              ? 1
                                  : layout.perChannel || layout.channels == 4 ? layout.channels
                                                                              : 3;
    if (channels < 1 || channels > STIFFr_mostFiles) return Refuse(file, SamplesPerPixel);
    if (layout.width < 1 || layout.height < 1) return Refuse(file, layout.width < 1 ? NoWidth : NoLength);

    options.lzw = options.lzw && !options.bilevel;
    options.minIsWhite = options.minIsWhite && !options.bilevel;
    file.order = options.bigEndian ? ByteOrder::BigEndian : ByteOrder::LittleEndian;
    file.width = static_cast<std::size_t>(layout.width);
    file.height = static_cast<std::size_t>(layout.height);
    file.channels = static_cast<std::size_t>(channels);
    file.inverted = interleaved ? channels == 4 : options.minIsWhite && !layout.perChannel;
    file.bytesPerLine =
        options.bilevel ? (file.width + 7) / 8 : file.width * (interleaved ? file.channels : 1);
    if (file.bytesPerLine * file.height > Tiff_largestFile) return Refuse(file, TooLarge);
    file.rowsPerStrip =
        options.singleStrip ? file.height : std::max<std::size_t>(1, stripSize / file.bytesPerLine);
    file.ldfAngle = layout.ldfAngle;
    file.dither = layout.dither;
    file.rotatedDither = !DirAcces_EnvVar("ROTDITHER").empty();

    file.outputs.resize(layout.perChannel ? file.channels : 1);
    for (std::size_t i = 0; i < file.outputs.size(); ++i) {
        STIFFrOutput& output = file.outputs[i];
        output.tags = CreateTags(file, layout, layout.yFactors[i]);
        const std::size_t headSize = Head(file, output.tags).size();
        if (headSize + file.bytesPerLine * file.height > Tiff_largestFile) return Refuse(file, TooLarge);
        output.dataStart = static_cast<std::int64_t>(headSize);
        for (std::size_t line = 0; line < file.height; line += file.rowsPerStrip) {
            PlaceStrip(file, output, line / file.rowsPerStrip,
                       static_cast<std::int64_t>(line * file.bytesPerLine),
                       static_cast<std::int64_t>(std::min(file.rowsPerStrip, file.height - line) *
                                                 file.bytesPerLine));
        }
    }
    return true;
}

bool CreateFiles(STIFFr& file, const STIFFrNewFile& layout) {
    const bool histograms = layout.perChannel && DirAcces_CheckFlag("DGHISTO");
    ErrorLevel level;
    bool ok = true;
    for (std::size_t i = 0; ok && i < file.outputs.size(); ++i) {
        if (layout.perChannel && !layout.channelSet.has(i)) continue;
        STIFFrOutput& output = file.outputs[i];
        std::string name =
            layout.perChannel ? STIFFr_ChannelFileName(file.name, i, layout.lowerCase) : file.name;
        output.file = FileIO_Create(name, FileAccessMode::Write);
        ok = output.file && WriteAt(output.file, 0, Head(file, output.tags));
        if (ok && histograms) {
            SFilMisc_StripAnySuffix(name);
            output.histogramFile = FileIO_Create(name + ".stk", FileAccessMode::Write);
            ok = bool(output.histogramFile);
        }
        if (ok && file.options.lzw) output.encoder = SLzwComp_ELzwUseFile(output.file);
    }
    level.End();
    return ok || Refuse(file, NotCreated);
}

// From a file's own pixels to the bytes that it stores for line y.
const std::uint8_t* Stored(STIFFr& file, std::size_t y, const std::uint8_t* pixels) {
    std::uint8_t* to = file.stored.data();
    const std::size_t count = file.bytesPerLine;
    if (file.options.bilevel && file.dither) {
        std::array<std::uint8_t, ditherSize> thresholds;
        for (std::size_t x = 0; x < ditherSize; ++x)
            thresholds[x] = (file.rotatedDither ? Rotated : Ordered)(x, y % ditherSize);
        Tiff_PackBits(file.width, to, [&](std::size_t x) { return pixels[x] >= thresholds[x % ditherSize]; });
    } else if (file.options.bilevel) {
        Tiff_PackBits(file.width, to, [&](std::size_t x) { return pixels[x] >= 128; });
    } else if (file.options.lzw) {
        const std::size_t step = count / file.width;
        const std::uint8_t flip = file.inverted ? 255 : 0;
        for (std::size_t i = 0; i < step; ++i) to[i] = pixels[i] ^ flip;
        for (std::size_t i = step; i < count; ++i)
            to[i] = static_cast<std::uint8_t>((pixels[i] ^ flip) - (pixels[i - step] ^ flip));
    } else if (file.inverted) {
        MemCopyUp(pixels, to, count);
        Invert(to, count);
    } else {
        return pixels;
    }
    return to;
}

bool WritePlain(const STIFFr& file, const STIFFrOutput& output, std::size_t y, const std::uint8_t* bytes) {
    const auto offset = static_cast<std::int64_t>((file.height - 1 - y) * file.bytesPerLine);
    return WriteAt(output.file, output.dataStart + offset, {bytes, file.bytesPerLine});
}

bool WriteLZW(const STIFFr& file, STIFFrOutput& output, std::size_t line, const std::uint8_t* bytes) {
    if (line != 0 && line % file.rowsPerStrip == 0) SLzwComp_ELzwSetupCompress(*output.encoder);
    if (!SLzwComp_ELzwPutData(*output.encoder, {bytes, file.bytesPerLine}, file.endsStrip(line))) {
        Debug_WriteStringLn(SPrintf_Format("Error: SLzwComp.ELzwPutData # %2d -> %5d",
                                           static_cast<unsigned>(SLzwComp_LzwError), line));
        return false;
    }
    const std::int64_t end = SLzwComp_ByteCount(*output.encoder);
    if (std::cmp_greater(output.dataStart + end, Tiff_largestFile))
        return STIFFr_Fail(file, TooLarge, STIFFrError::WriteFailed);
    if (file.endsStrip(line)) {
        PlaceStrip(file, output, line / file.rowsPerStrip, output.stripStart, end - output.stripStart);
        output.stripStart = end;
    }
    return true;
}

bool WriteLine(STIFFr& file, std::size_t channel, std::int64_t y, const std::uint8_t* pixels) {
    STIFFrOutput& output = file.outputs[channel];
    if (!output.file) return true;
    if (file.outputs.size() > 1) {
        file.gathered.resize(file.width);
        Decompose(pixels + channel, file.gathered.data(), file.width, file.channels);
        pixels = file.gathered.data();
    }
    for (std::size_t x = 0; output.histogramFile && x < file.width; ++x) ++output.histogram[pixels[x]];

    y += output.shift;
    if (y < 0 || std::cmp_greater_equal(y, file.height)) return true;
    const auto row = static_cast<std::size_t>(y);
    const std::uint8_t* bytes = Stored(file, row, pixels);
    return output.encoder ? WriteLZW(file, output, file.height - 1 - row, bytes)
                          : WritePlain(file, output, row, bytes);
}

// The lines that the shift has left empty.
bool FillUp(STIFFr& file, const STIFFrOutput& output) {
    const auto count = static_cast<std::size_t>(std::abs(output.shift));
    if (count != 0) file.stored.assign(file.bytesPerLine, 255);
    for (std::size_t i = 0; i < count; ++i) {
        if (!WritePlain(file, output, output.shift > 0 ? i : file.height - 1 - i, file.stored.data()))
            return false;
    }
    return true;
}

bool WriteHistogram(const STIFFrOutput& output) {
    std::array<std::uint8_t, 1024> bytes;
    for (std::size_t i = 0; i < 256; ++i)
        StoreNumber(&bytes[4 * i], output.histogram[i], ByteOrder::LittleEndian);
    return WriteAt(output.histogramFile, 0, bytes);
}

} // namespace

double STIFFr_EnvironmentAngle() {
    const std::string setting = DirAcces_EnvVar("MDC_LDF");
    std::string_view text = setting;
    double angle = 0;
    return BConvert_StrToReal(text, angle) ? angle : -1;
}

std::string STIFFr_ChannelFileName(std::string_view name, std::size_t channel, bool lowerCase) {
    std::string path(name);
    path.insert(name.size() - SFilMisc_SuffixOf(name).size(), 1, Tiff_channelLetters.at(channel));
    for (std::size_t i = path.rfind('/') + 1; lowerCase && i < path.size(); ++i)
        path[i] = StringOp_Lower(path[i]);
    return path;
}

Owned<STIFFr> STIFFr_Create(std::string_view name, const STIFFrNewFile& layout) {
    STIFFr_tifrError = STIFFrError::None;
    auto file = MakeOwned<STIFFr>();
    file->name = name;
    file->created = true;
    file->perChannel = layout.perChannel;
    if (LayOut(*file, layout) && CreateFiles(*file, layout)) return file;
    file = nullptr;
    STIFFr_tifrError = STIFFrError::CreateFailed;
    return nullptr;
}

void STIFFr_SetVShiftPxl(STIFFr& file, std::span<const std::int32_t> shifts) {
    if (file.options.lzw || !file.perChannel) return;
    const auto height = static_cast<std::int32_t>(file.height);
    for (std::size_t i = 0; i < file.outputs.size(); ++i) {
        file.outputs[i].shift = i < shifts.size() ? std::clamp(shifts[i], -height, height) : 0;
    }
}

void STIFFr_WriteScan(STIFFr& file, std::int32_t y, BytesIn line) {
    STIFFr_tifrError = STIFFrError::None;
    if (!file.created) return void(STIFFr_Fail(file, NotWritable, STIFFrError::WriteFailed));
    if (!STIFFr_Inside(file, 0, y, static_cast<std::int64_t>(file.width), line.size(),
                       STIFFrError::WriteFailed))
        return;
    const std::size_t index = file.height - 1 - static_cast<std::size_t>(y);
    if (file.options.lzw && index != file.nextLine) return void(STIFFr_OutOfSequence(file, index));
    file.nextLine = index + 1;

    file.stored.resize(file.bytesPerLine);
    for (std::size_t i = 0; i < file.outputs.size() && !file.failed; ++i) {
        file.failed = !WriteLine(file, i, y, reinterpret_cast<const std::uint8_t*>(line.data()));
    }
    if (file.failed) STIFFr_tifrError = STIFFrError::WriteFailed;
}

void STIFFr_FinishOutputs(STIFFr& file) {
    for (STIFFrOutput& output : file.outputs) {
        if (!output.file) continue;
        file.failed = file.failed || (output.encoder && !WriteAt(output.file, 0, Head(file, output.tags))) ||
                      !FillUp(file, output) || (output.histogramFile && !WriteHistogram(output));
        for (FileIO* open : {&output.file, &output.histogramFile}) {
            FileIO_Close(*open);
            if (FileIO_ioError != ioNone) file.failed = true;
        }
    }
}
