// Opening a file: its directory, and what the tags mean.
#include "formats/tiff/STIFFr.h"

#include "base/files/OutIn.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/numbers/RealText.h"
#include "base/texts/SPrintf.h"
#include "formats/tiff/STIFFrHandle.h"

#include <algorithm>
#include <cstdio>
#include <limits>

constinit STIFFrError STIFFr_tifrError = STIFFrError::None;

namespace {

using enum STIFFrMessage;

constexpr std::size_t typeSizes[] = {0, 1, 1, 2, 4, 8, 1};

bool Refuse(const STIFFr& file, STIFFrMessage message) {
    return STIFFr_Fail(file, message, STIFFrError::OpenFailed);
}

// A tag without values is as good as none.
template <class File> auto* Find(File& file, std::uint16_t number) {
    const auto found = std::ranges::find(file.tags, number, &STIFFrTag::tag);
    return found == file.tags.end() || found->bytes.empty() ? nullptr : &*found;
}

const STIFFrTag* Find(const STIFFr& file, std::uint16_t number, std::uint16_t type) {
    const STIFFrTag* tag = Find(file, number);
    return tag && tag->type == type ? tag : nullptr;
}

std::uint32_t NumberOf(const STIFFr& file, std::uint16_t number, std::uint32_t otherwise) {
    const STIFFrTag* tag = Find(file, number);
    return tag ? STIFFr_Number(file, *tag, 0) : otherwise;
}

std::uint32_t Denominator(const STIFFr& file, const STIFFrTag& tag, std::size_t index) {
    return LoadNumber<std::uint32_t>(&tag.bytes[8 * index + 4], file.order);
}

double Ratio(const STIFFr& file, const STIFFrTag& tag, std::size_t index) {
    const std::uint32_t denominator = Denominator(file, tag, index);
    if (denominator == 0) return 1;
    return static_cast<double>(LoadNumber<std::uint32_t>(&tag.bytes[8 * index], file.order)) / denominator;
}

double RatioOf(const STIFFr& file, std::uint16_t number, double otherwise) {
    const STIFFrTag* tag = Find(file, number, TIFF_RATIONAL);
    return tag ? Ratio(file, *tag, 0) : otherwise;
}

bool ReadAt(const STIFFr& file, std::int64_t position, BytesOut bytes) {
    FileIO_Seek64(file.file, position, SeekOrigin::Start);
    if (FileIO_ioError == ioNone) FileIO_Read(file.file, bytes.data(), bytes.size());
    return FileIO_ioError == ioNone;
}

bool ReadTags(STIFFr& file, std::int64_t position) {
    std::array<std::uint8_t, 2> count;
    if (!ReadAt(file, position, count)) return Refuse(file, TagValues);
    std::vector<std::uint8_t> entries(LoadNumber<std::uint16_t>(count.data(), file.order) * Tiff_entrySize);
    if (!ReadAt(file, position + 2, entries)) return Refuse(file, TagValues);

    std::int64_t budget = 2 * file.size; // entries may share values, but not to fill the memory
    for (std::size_t at = 0; at < entries.size(); at += Tiff_entrySize) {
        const std::uint8_t* entry = &entries[at];
        STIFFrTag& tag = file.tags.emplace_back();
        tag.tag = LoadNumber<std::uint16_t>(entry, file.order);
        tag.type = std::min<std::uint16_t>(LoadNumber<std::uint16_t>(entry + 2, file.order), TIFF_SBYTE);
        tag.count = LoadNumber<std::uint32_t>(entry + 4, file.order);
        const auto size = static_cast<std::int64_t>(tag.count * typeSizes[tag.type]);
        if (size <= 4) {
            tag.bytes.assign(entry + 8, entry + 8 + size);
        } else {
            const std::int64_t offset = LoadNumber<std::uint32_t>(entry + 8, file.order);
            if (offset + size > file.size || (budget -= size) < 0) return Refuse(file, TagValues);
            tag.bytes.resize(static_cast<std::size_t>(size));
            if (!ReadAt(file, offset, tag.bytes)) return Refuse(file, TagValues);
        }
        if (tag.type == TIFF_ASCII && size != 0 && tag.bytes.back() != 0) tag.bytes.front() = 0;
        for (std::size_t i = 0; tag.type == TIFF_RATIONAL && i < tag.count; ++i) {
            if (Denominator(file, tag, i) != 0) continue;
            STIFFr_Fail(file, Impossible, STIFFrError::None);
            break;
        }
    }
    return true;
}

bool ReadHeader(STIFFr& file, std::int64_t& directory) {
    FileIO_Seek64(file.file, 0, SeekOrigin::End);
    file.size = FileIO_GetPos64(file.file);
    std::array<std::uint8_t, Tiff_headerSize> header;
    if (!ReadAt(file, 0, header) || (header[0] != 'I' && header[0] != 'M'))
        return Refuse(file, ByteOrderMark);
    file.options.bigEndian = header[0] == 'M';
    file.order = file.options.bigEndian ? ByteOrder::BigEndian : ByteOrder::LittleEndian;
    directory = LoadNumber<std::uint32_t>(&header[4], file.order);
    return header[file.options.bigEndian ? 3 : 2] != TIFF_VERSION_BIG;
}

void PatchHellHQH(STIFFr& file) {
    const STIFFrTag* offsets = Find(file, Tiff_tagHQHOffsets, TIFF_LONG);
    const STIFFrTag* counts = Find(file, Tiff_tagHQHByteCounts, TIFF_LONG);
    const std::uint32_t length = NumberOf(file, Tiff_tagHQHLength, 0);
    if (!offsets || !counts || offsets->count != length || counts->count != length) return;

    constexpr std::pair<std::uint16_t, std::uint16_t> pairs[] = {
        {TIFFTAG_IMAGELENGTH, Tiff_tagHQHLength},
        {TIFFTAG_STRIPOFFSETS, Tiff_tagHQHOffsets},
        {TIFFTAG_STRIPBYTECOUNTS, Tiff_tagHQHByteCounts}};
    for (STIFFrTag& tag : file.tags) {
        for (const auto& [standard, hidden] : pairs) {
            if (tag.tag == standard || tag.tag == hidden) tag.tag = tag.tag == standard ? hidden : standard;
        }
    }
    OutIn_WriteStringLn(FileIO_stderr, file.name + ": Hell HQH TIFF patched by Quelor TIFF driver");
}

std::string ValueText(const STIFFr& file, const STIFFrTag& tag, std::size_t index) {
    const std::uint8_t byte = tag.bytes[index];
    const auto real = [](double value) { return FormatReal(8, 3, value, ExponentDigits::AtLeastTwo); };
    switch (tag.type) {
    case TIFF_ASCII:
        return std::string(1, byte >= ' ' && byte <= '~' ? static_cast<char>(byte) : '.');
    case TIFF_SHORT:
        return std::to_string(STIFFr_Number(file, tag, index));
    case TIFF_LONG:
        return real(STIFFr_Number(file, tag, index));
    case TIFF_RATIONAL:
        return real(Ratio(file, tag, index));
    default:
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02x", byte);
        return digits;
    }
}

void DumpTags(const STIFFr& file) {
    constexpr const char* types[] = {" unknown ", " byte  ", " ascii ",  " short ",
                                     " long  ",   " ratio ", " unknown "};
    for (const STIFFrTag& tag : file.tags) {
        Messages_GetMessage("STIFFr", tag.tag);
        if (Messages_IsUndefMessage()) Messages_GetMessage("STIFFr", 0);
        const std::string_view name =
            tag.tag == Tiff_tagLDFAngle ? "MDC LDF angle(non standard tag)" : Messages_message.view();
        std::string line = SPrintf_Format("%6d %s%s%2d  ", tag.tag, name, types[tag.type], tag.count);
        const std::size_t count = tag.bytes.empty() ? 0 : tag.count;
        for (std::size_t i = 0; i < std::min<std::size_t>(count, 8); ++i)
            line += " " + ValueText(file, tag, i);
        OutIn_WriteStringLn(FileIO_stdout, count > 8 ? line + " ..." : line);
    }
}

bool AnalyzeSamples(STIFFr& file) {
    const std::uint32_t compression = NumberOf(file, TIFFTAG_COMPRESSION, COMPRESSION_NONE);
    file.options.lzw = compression == COMPRESSION_LZW;
    file.options.packBits = compression == COMPRESSION_PACKBITS;
    if (compression != COMPRESSION_NONE && file.random()) return Refuse(file, Compression);

    const std::uint32_t planar = NumberOf(file, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    if (planar != PLANARCONFIG_CONTIG && planar != PLANARCONFIG_SEPARATE)
        return Refuse(file, PlanarConfiguration);
    file.channels = NumberOf(file, TIFFTAG_SAMPLESPERPIXEL, 1);
    if (file.channels != 1 && file.channels != 3 && file.channels != 4) return Refuse(file, SamplesPerPixel);
    if (Find(file, TIFFTAG_EXTRASAMPLES)) return Refuse(file, SamplesPerPixel); // they would pass for colours
    const std::uint32_t format = NumberOf(file, TIFFTAG_SAMPLEFORMAT, SAMPLEFORMAT_UINT);
    if (format != SAMPLEFORMAT_UINT && format != SAMPLEFORMAT_VOID) return Refuse(file, BitsPerSample);
    file.planes = planar == PLANARCONFIG_SEPARATE ? file.channels : 1;

    if (const STIFFrTag* bits = Find(file, TIFFTAG_BITSPERSAMPLE)) {
        if (bits->count != 1 && bits->count != file.channels) return Refuse(file, BitsCount);
        for (std::size_t i = 0; i < bits->count; ++i) {
            const std::uint32_t depth = STIFFr_Number(file, *bits, i);
            if (depth != 1 && depth != 8) return Refuse(file, BitsPerSample);
        }
    }
    file.options.bilevel = NumberOf(file, TIFFTAG_BITSPERSAMPLE, 1) == 1;
    file.lowBitFirst = NumberOf(file, TIFFTAG_FILLORDER, FILLORDER_MSB2LSB) == FILLORDER_LSB2MSB;
    return !file.options.packBits || file.channels == 1 || Refuse(file, Compression);
}

bool AnalyzeColours(STIFFr& file) {
    const std::uint32_t photometric = NumberOf(file, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK);
    if (file.channels == 4 && photometric != PHOTOMETRIC_SEPARATED) return Refuse(file, NotCMYK);
    const bool lab = photometric >= PHOTOMETRIC_CIELAB && photometric <= PHOTOMETRIC_ITULAB;
    if (photometric == PHOTOMETRIC_YCBCR || (lab && file.channels > 1)) return Refuse(file, Photometric);
    file.options.minIsWhite = photometric == PHOTOMETRIC_MINISWHITE;
    file.inverted = photometric == PHOTOMETRIC_SEPARATED || (file.options.minIsWhite && file.channels == 1);

    if (const STIFFrTag* map = Find(file, TIFFTAG_COLORMAP)) {
        const std::size_t count = map->count / 3;
        file.palette.resize(256);
        for (std::size_t i = 0; i < std::min<std::size_t>(count, 256); ++i) {
            for (std::size_t c = 0; c < 3; ++c) {
                file.palette[i][c] = static_cast<std::uint8_t>(STIFFr_Number(file, *map, c * count + i) >> 8);
            }
        }
    }
    return true;
}

bool AnalyzeStrips(STIFFr& file) {
    file.stripOffsets = Find(file, TIFFTAG_STRIPOFFSETS);
    file.stripByteCounts = Find(file, TIFFTAG_STRIPBYTECOUNTS);
    if (!file.stripOffsets) return Refuse(file, NoStripOffsets);
    if (!file.stripByteCounts && (!file.random() || file.channels == 4)) return Refuse(file, NoByteCounts);
    const std::size_t rows = NumberOf(file, TIFFTAG_ROWSPERSTRIP, 0);
    file.rowsPerStrip = rows == 0 ? file.height : std::min(rows, file.height);
    file.options.singleStrip = file.rowsPerStrip == file.height;

    const std::uint32_t predictor = NumberOf(file, TIFFTAG_PREDICTOR, PREDICTOR_NONE);
    if (predictor != PREDICTOR_NONE && predictor != PREDICTOR_HORIZONTAL) return Refuse(file, Predictor);
    file.predictor = predictor == PREDICTOR_HORIZONTAL;
    if (Find(file, TIFFTAG_TILEWIDTH)) return Refuse(file, Tiled);

    const std::size_t strips = file.strips() * file.planes;
    if (file.stripOffsets->count < strips) return Refuse(file, file.planes > 1 ? NoPlanes : NoStripOffsets);
    return file.random() || file.stripByteCounts->count >= strips || Refuse(file, NoByteCounts);
}

bool AnalyzeTags(STIFFr& file, STIFFrInfo& info) {
    if (!AnalyzeSamples(file)) return false;
    constexpr std::size_t largestSide = std::numeric_limits<std::int32_t>::max();
    file.width = NumberOf(file, TIFFTAG_IMAGEWIDTH, 0);
    file.height = NumberOf(file, TIFFTAG_IMAGELENGTH, 0);
    if (file.width == 0 || file.width > largestSide) return Refuse(file, NoWidth);
    if (file.height == 0 || file.height > largestSide) return Refuse(file, NoLength);
    if (!AnalyzeColours(file) || !AnalyzeStrips(file)) return false;
    if (Find(file, TIFFTAG_ORIENTATION, TIFF_SHORT))
        file.options.orientation = NumberOf(file, TIFFTAG_ORIENTATION, 1);
    file.ldfAngle = RatioOf(file, Tiff_tagLDFAngle, 0);

    info.width = static_cast<std::int32_t>(file.width);
    info.height = static_cast<std::int32_t>(file.height);
    info.channels = file.palette.empty() ? static_cast<std::int32_t>(file.channels) : 3;
    info.bits = file.options.bilevel ? 1 : 8;
    info.xResolution = RatioOf(file, TIFFTAG_XRESOLUTION, 120);
    info.yResolution = RatioOf(file, TIFFTAG_YRESOLUTION, info.xResolution);
    const STIFFrTag* unit = Find(file, TIFFTAG_RESOLUTIONUNIT, TIFF_SHORT);
    Tiff_ToLinesPerCm(unit ? STIFFr_Number(file, *unit, 0) : RESUNIT_INCH, info.xResolution,
                      info.yResolution);
    file.options.inch = unit && STIFFr_Number(file, *unit, 0) == RESUNIT_INCH;
    file.bytesPerLine =
        (static_cast<std::size_t>(info.bits) * file.width * file.channels / file.planes + 7) / 8;
    return true;
}

bool Readable(const STIFFr& file, SImageScanOrder order) {
    if (file.options.lzw && file.options.bilevel) return Refuse(file, BilevelLZW);
    if (!file.palette.empty()) {
        if (file.options.bilevel || file.channels > 1) return Refuse(file, NotEightBits);
        if (!file.random()) return Refuse(file, CompressedPalette);
    }
    if (file.options.bilevel && file.channels > 1) return Refuse(file, BilevelChannels);
    return order != SImageScanOrder::Random || file.random() || Refuse(file, Impossible);
}

} // namespace

bool STIFFr_Fail(const STIFFr& file, STIFFrMessage message, STIFFrError error) {
    STIFFr_tifrError = error;
    Messages_SupplyAdditionalInfo(file.name);
    Messages_Error("STIFFr", static_cast<std::uint32_t>(message));
    return false;
}

bool STIFFr_OutOfSequence(const STIFFr& file, std::size_t line) {
    const std::size_t last = file.nextLine == 0 ? 1'000'000'000 : file.nextLine - 1;
    Debug_WriteStringLn(SPrintf_Format("Error: tifrRandomAccess -> %d, %d", last, line));
    return STIFFr_Fail(file, OutOfSequence, STIFFrError::OutOfSequence);
}

bool STIFFr_Inside(const STIFFr& file, std::int64_t x, std::int64_t y, std::int64_t count, std::size_t bytes,
                   STIFFrError error) {
    const std::size_t channels = file.palette.empty() ? file.channels : 3;
    return (x >= 0 && y >= 0 && count >= 0 && std::cmp_less_equal(x + count, file.width) &&
            std::cmp_less(y, file.height) && static_cast<std::size_t>(count) * channels <= bytes) ||
           STIFFr_Fail(file, Outside, error);
}

std::uint32_t STIFFr_Number(const STIFFr& file, const STIFFrTag& tag, std::size_t index) {
    if (index >= tag.count) return 0;
    if (tag.type == TIFF_SHORT) return LoadNumber<std::uint16_t>(&tag.bytes[2 * index], file.order);
    if (tag.type == TIFF_LONG) return LoadNumber<std::uint32_t>(&tag.bytes[4 * index], file.order);
    return tag.type == TIFF_BYTE ? tag.bytes[index] : 0;
}

Owned<STIFFr> STIFFr_Open(std::string_view name, bool dumpTags, SImageScanOrder order, SImageAccess access,
                          STIFFrInfo& info) {
    auto file = MakeOwned<STIFFr>();
    file->name = name;
    {
        ErrorLevel quiet;
        file->file = FileIO_Open(name, access == SImageAccess::Read ? FileAccessMode::Read
                                                                    : FileAccessMode::ReadWrite);
        quiet.End();
    }
    std::int64_t directory = 0;
    bool ok = (file->file || Refuse(*file, NotOpened)) && ReadHeader(*file, directory) &&
              ReadTags(*file, directory);
    if (ok) {
        PatchHellHQH(*file);
        if (dumpTags) DumpTags(*file);
        ok = AnalyzeTags(*file, info) && Readable(*file, order);
    }
    STIFFr_tifrError = ok ? STIFFrError::None : STIFFrError::OpenFailed;
    if (!ok) return nullptr;
    while (file->options.lzw && file->decoders.size() < file->planes) {
        file->decoders.push_back(SLzwComp_DLzwUseFile(file->file));
    }
    return file;
}

void Free(STIFFr* file) noexcept {
    STIFFr_FinishOutputs(*file);
    if (file->file) {
        FileIO_Close(file->file);
        if (FileIO_ioError != ioNone) file->failed = true;
    }
    if (file->failed) STIFFr_tifrError = STIFFrError::WriteFailed;
    FreeRecord(file);
}

void STIFFr_Close(Owned<STIFFr>& file) {
    if (file) STIFFr_tifrError = STIFFrError::None;
    file = nullptr;
}

void STIFFr_GetPossibleSequences(const STIFFr* file, bool& bottomTop, bool& random) {
    random = file && file->random();
    bottomTop = file && !file->options.lzw;
    if (!bottomTop || file->created || !file->options.packBits) return;
    for (std::size_t strip = 0; bottomTop && strip < file->strips(); ++strip) {
        bottomTop = STIFFr_Number(*file, *file->stripByteCounts, strip) <= STIFFr_largestPackedStrip;
    }
}

bool STIFFr_HasPalette(const STIFFr& file) {
    return !file.palette.empty();
}

double STIFFr_GetLDFAngle(const STIFFr* file) {
    return file ? file->ldfAngle : 0;
}

std::span<const std::byte> STIFFr_GetEmbeddedProfile(const STIFFr* file) {
    const STIFFrTag* tag = file ? Find(*file, TIFFTAG_ICCPROFILE) : nullptr;
    if (!tag || (tag->type != TIFF_BYTE && tag->type != TIFF_SBYTE)) return {};
    return std::as_bytes(std::span(tag->bytes));
}

void STIFFr_GetCreatorSoftware(const STIFFr* file, TextOut text) {
    const STIFFrTag* tag = file ? Find(*file, TIFFTAG_SOFTWARE, TIFF_ASCII) : nullptr;
    text.set(tag ? std::string_view(reinterpret_cast<const char*>(tag->bytes.data()), tag->bytes.size())
                 : "");
}

bool STIFFr_GetOptions(const STIFFr* file, STIFFrOptions& options) {
    options = file ? file->options : STIFFrOptions{};
    return file != nullptr;
}
