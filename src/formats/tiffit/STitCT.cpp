// A "line" is a stored row, but counted from the bottom and from the left of the upright image: a row of it,
// or a column when the orientation is above 4.
#include "formats/tiffit/STitCT.h"

#include "base/messages/Messages.h"
#include "formats/tiffit/STitPlace.h"
#include "image/storage/SISCache.h"
#include "std/base/libbase/Memory.h"

#include <bit>
#include <optional>

struct STitCT {
    std::string name;
    FileIO file;
    std::int64_t position = -1; // where the file stands
    SImageAccess access = SImageAccess::Read;
    TitInterleave interleave = TitInterleave::Pixels;
    std::int32_t orientation = 1;
    std::size_t channels = 0;
    bool swapYC = false;
    Placement page; // along the stored axes
    std::int64_t dataOffset = 0, lineSize = 0;
    std::optional<std::array<std::uint8_t, 256>> readLUT;
    std::array<std::uint8_t, 256> writeLUT = {}; // the way back, for changing such a file
    Owned<SISCache> cache;
    bool blank = false;  // nothing has been put yet, but into the cache
    bool failed = false; // of writing
    std::vector<std::uint8_t> bytes, track;
};

namespace {

constexpr std::string_view section = "STitCT";
constexpr std::uint16_t planarCodes[] = {PLANARCONFIG_CONTIG, 32768, PLANARCONFIG_SEPARATE};

constinit bool overrideOrientation = false;

bool Transposed(const STitCT& file) {
    return file.orientation > 4;
}

// 6 and 8 are exchanged against the TIFF standard; the files that exist rely on it.
bool Mirrored(const STitCT& file) {
    return file.orientation == 2 || file.orientation == 3 || file.orientation == 5 || file.orientation == 8;
}

TitImage Exchanged(TitImage image) {
    if (image.orientation > 4) {
        std::swap(image.width, image.height);
        std::swap(image.xRes, image.yRes);
    }
    return image;
}

void LayOut(STitCT& file, const TitImage& stored, const TitCoding& coding) {
    const auto padded = [&](std::int64_t size) {
        return (size + coding.padding - 1) / coding.padding * coding.padding;
    };
    file.interleave = coding.interleave;
    file.orientation = stored.orientation;
    file.channels = static_cast<std::size_t>(stored.channels);
    file.swapYC = stored.channels > 3 && (coding.colours == "ymck" || coding.colours == "YMCK");
    file.page = {stored.width, stored.height, stored.width, stored.height};
    file.lineSize = coding.interleave == TitInterleave::Pixels ? padded(stored.width * stored.channels)
                                                               : padded(stored.width) * stored.channels;
}

// Of the first stored byte of a span in one of the file's channels.
bool Seek(STitCT& file, std::size_t channel, std::size_t x, std::int32_t y, std::size_t count) {
    const std::int64_t width = file.page.ownWidth, height = file.page.ownHeight;
    const std::int64_t row = file.orientation >= 3 && file.orientation <= 6 ? y : height - 1 - y;
    const auto column =
        Mirrored(file) ? width - static_cast<std::int64_t>(x + count) : static_cast<std::int64_t>(x);
    const auto c = static_cast<std::int64_t>(channel), channels = static_cast<std::int64_t>(file.channels);
    const std::int64_t position =
        file.dataOffset + (file.interleave == TitInterleave::Pixels ? row * file.lineSize + column * channels
                           : file.interleave == TitInterleave::Lines
                               ? row * file.lineSize + c * width + column
                               : c * (file.lineSize * height / channels) + row * width + column);
    if (std::exchange(file.position, position) == position) return true;
    FileIO_Seek64(file.file, position, SeekOrigin::Start);
    return FileIO_ioError == ioNone;
}

bool Moved(STitCT& file) {
    file.position += static_cast<std::int64_t>(FileIO_bytesTransferred);
    return FileIO_ioError == ioNone;
}

bool Read(STitCT& file, std::uint8_t* bytes, std::size_t count) {
    FileIO_Read(file.file, bytes, count);
    return Moved(file);
}

bool Write(STitCT& file, const std::uint8_t* bytes, std::size_t count) {
    FileIO_Write(file.file, bytes, count);
    return Moved(file);
}

std::uint8_t* ChannelOf(const STitCT& file, const SScan& scan, std::size_t stored) {
    return scan.channels[file.swapYC && (stored == 0 || stored == 2) ? 2 - stored : stored];
}

bool GetLine(STitCT& file, std::int32_t x, std::int32_t y, std::int32_t count, SScan& scan) {
    const std::int32_t fromTop = file.page.LineOf(y), line = file.page.ownHeight - 1 - fromTop;
    const auto part = fromTop < 0 ? Placement::Part{} : file.page.PartOf(x, count);
    const bool interleaved = file.interleave == TitInterleave::Pixels && file.channels > 1;
    if (interleaved && part.count != 0) {
        file.bytes.resize(part.count * file.channels);
        if (!Seek(file, 0, part.first, line, part.count) || !Read(file, file.bytes.data(), file.bytes.size()))
            return false;
    }
    for (std::size_t c = 0; c < file.channels; ++c) {
        std::uint8_t* to = ChannelOf(file, scan, c);
        if (std::cmp_less(part.count, count)) std::fill_n(to, count, 255);
        if (part.count == 0) continue;
        to += part.blank;
        if (interleaved) {
            Decompose(&file.bytes[c], to, part.count, file.channels);
        } else if (!Seek(file, c, part.first, line, part.count) || !Read(file, to, part.count)) {
            return false;
        }
        if (Mirrored(file)) Mirror(to, to, part.count);
        if (file.readLUT)
            std::transform(to, to + part.count, to,
                           [&lut = *file.readLUT](std::uint8_t value) { return lut[value]; });
    }
    return true;
}

bool PutLine(STitCT& file, std::int32_t x, std::int32_t y, std::int32_t pixels, const SScan& scan) {
    const auto first = static_cast<std::size_t>(x), count = static_cast<std::size_t>(pixels);
    const bool interleaved = file.interleave == TitInterleave::Pixels && file.channels > 1;
    if (interleaved) file.bytes.resize(count * file.channels);
    for (std::size_t c = 0; c < file.channels; ++c) {
        const std::uint8_t* from = ChannelOf(file, scan, c);
        if (Mirrored(file) || file.readLUT) {
            file.track.assign(from, from + count);
            if (Mirrored(file)) Mirror(file.track.data(), file.track.data(), count);
            if (file.readLUT) {
                for (std::uint8_t& value : file.track) value = file.writeLUT[value];
            }
            from = file.track.data();
        }
        if (interleaved) {
            Composer(from, &file.bytes[c], count, file.channels);
        } else if (!Seek(file, c, first, y, count) || !Write(file, from, count)) {
            return false;
        }
    }
    return !interleaved ||
           (Seek(file, 0, first, y, count) && Write(file, file.bytes.data(), file.bytes.size()));
}

SISCache* CacheOf(STitCT& file) {
    if (!file.cache) {
        const SImageAccess access =
            file.access == SImageAccess::Write && !file.blank ? SImageAccess::Update : file.access;
        file.cache = SISCache_Create(access, file.page.width, file.page.height,
                                     static_cast<std::int32_t>(file.channels));
        SISCache_DefineGetScanProc(file.cache, std::bind_front(GetLine, std::ref(file)));
        SISCache_DefinePutScanProc(file.cache, std::bind_front(PutLine, std::ref(file)));
    }
    return file.cache;
}

// Where pixels change, the cache and the file's lines can't be used side by side.
bool LeaveCache(STitCT& file) {
    if (file.access == SImageAccess::Read) return true;
    file.blank = false;
    if (!SISCache_Destroy(file.cache)) file.failed = true;
    return !file.failed;
}

// A span that begins at pixel `along` of a line and runs along it, or across the lines.
struct Span {
    bool across;
    std::int32_t along, line, count;
};

Span SpanOf(const STitCT& file, bool column, std::int32_t x, std::int32_t y, std::int32_t count) {
    return Transposed(file) ? Span{!column, y, x, count} : Span{column, x, y, count};
}

bool Inside(const STitCT& file, const Span& span, const SScan& scan) {
    const Placement& page = file.page;
    return span.along >= 0 && span.along < page.width && span.line >= 0 && span.line < page.height &&
           span.count > 0 &&
           span.count <= (span.across ? page.height - span.line : page.width - span.along) &&
           std::cmp_greater_equal(scan.channelCount, file.channels) &&
           std::cmp_greater_equal(scan.allocLength, span.count);
}

bool Get(STitCT& file, const Span& span, SScan& scan) {
    const bool done =
        file.access != SImageAccess::Write && Inside(file, span, scan) &&
        (span.across ? SISCache_GetColumn(CacheOf(file), span.along, span.line, span.count, scan)
                     : LeaveCache(file) && GetLine(file, span.along, span.line, span.count, scan));
    scan.length = scan.entries = done ? static_cast<std::size_t>(span.count) : 0;
    scan.uniChannels = {};
    return done;
}

bool Put(STitCT& file, const Span& span, const SScan& scan) {
    if (file.access == SImageAccess::Read || !Inside(file, span, scan) || file.failed) return false;
    file.failed = !(span.across ? SISCache_PutColumn(CacheOf(file), span.along, span.line, span.count, scan)
                                : LeaveCache(file) && PutLine(file, span.along, span.line, span.count, scan));
    return !file.failed;
}

// The half is added twice: with the usual range, 0 and 1 are both white.
void MakeLUTs(STitCT& file, TitDotRange range) {
    auto& lut = file.readLUT.emplace();
    for (int i = 0; i < 256; ++i)
        lut[i] = static_cast<std::uint8_t>(std::clamp(range.Lightness(i) + 0.5, 0.0, 255.0) + 0.5);
    for (int value = 0; value < 256; ++value) {
        const auto nearest =
            std::ranges::min_element(lut, {}, [&](int read) { return std::abs(read - value); });
        file.writeLUT[value] = static_cast<std::uint8_t>(nearest - lut.begin());
    }
}

} // namespace

void Free(STitCT* file) noexcept {
    const FileIO_Guard closes(file->file);
    FreeRecord(file);
}

void STitCT_OverrideOrientation() {
    overrideOrientation = true;
}

Owned<STitCT> STitCT_Open(std::string_view name, const TitOpenOptions& options, bool update,
                          TitImage& image) {
    const bool upright = std::exchange(overrideOrientation, false);
    TitReader reader;
    TitTagList tags;
    if (!STitHDR_OpenImage(reader, name, options, TitVariant::CTPixels, section, tags)) return nullptr;
    TitImage stored = STitHDR_ImageOf(tags);
    TitImage placed = stored;
    Placement page;
    if (!STitPlace_Into(page, name, update ? TitOpenOptions{.noFP = true} : options, TitVariant::CTPixels,
                        STitHDR_largestContone, placed)) {
        return STitHDR_Fail(section, 1, name);
    }
    if (STitHDR_Integer(tags, TIFFTAG_BITSPERSAMPLE, 8) != 8) return STitHDR_Fail(section, 4, name);
    const std::int32_t orientation = stored.orientation;
    if (upright) stored.orientation = placed.orientation = 1;

    TitCoding coding{.colours = STitHDR_TagAssign(STitHDR_SearchTag(tags, TIFFTAG_IT8COLORSEQUENCE))};
    coding.interleave =
        static_cast<TitInterleave>(static_cast<int>(STitHDR_RecognizeTIFFitVariant(tags)) - 1);
    const std::int32_t padding = STitHDR_Integer(tags, TIFFTAG_IT8RASTERPADDING);
    if (STitHDR_Integer(tags, TIFFTAG_COMPRESSION) == COMPRESSION_IT8CTPAD &&
        STitHDR_IsPaddingCode(padding)) {
        coding.padding = 1 << padding;
    }
    auto file = MakeOwned<STitCT>();
    file->name = name;
    file->access = update ? SImageAccess::Update : SImageAccess::Read;
    file->dataOffset = static_cast<std::int64_t>(STitHDR_Value(tags, TIFFTAG_STRIPOFFSETS));
    LayOut(*file, stored, coding);
    if (const TitDotRange range = STitHDR_DotRange(tags); !range.plain()) MakeLUTs(*file, range);
    file->page = page;

    file->file = FileIO_Open(name, update ? FileAccessMode::ReadWrite : FileAccessMode::Read);
    if (!file->file) return nullptr;
    image = Exchanged(placed);
    image.orientation = orientation;
    return file;
}

Owned<STitCT> STitCT_Create(std::string_view name, const TitImage& image, const TitCoding& coding) {
    const TitImage stored = Exchanged(image);
    if (!STitHDR_Fits(stored, STitHDR_largestContone) || coding.padding < 1 ||
        (stored.orientation > 4 && stored.height > SISCache_mostLines)) {
        return STitHDR_Fail(section, 2, name);
    }
    auto file = MakeOwned<STitCT>();
    file->name = name;
    file->access = SImageAccess::Write;
    file->blank = true;
    LayOut(*file, stored, coding);
    const std::int64_t size = file->lineSize * stored.height;

    TitTagList tags = STitHDR_ImageTags(stored, coding.colours,
                                        coding.padding > 1 ? COMPRESSION_IT8CTPAD : COMPRESSION_NONE);
    STitHDR_AddTag(
        tags, STitHDR_CreateTag(TIFFTAG_BITSPERSAMPLE, TIFF_SHORT, std::vector<double>(file->channels, 8)));
    STitHDR_AddShortOrLongTag(tags, TIFFTAG_STRIPBYTECOUNTS, TIFF_LONG, static_cast<double>(size));
    STitHDR_AddShortOrLongTag(tags, TIFFTAG_PLANARCONFIG, TIFF_SHORT,
                              planarCodes[static_cast<std::size_t>(coding.interleave)]);
    if (coding.padding > 1) {
        STitHDR_AddShortOrLongTag(tags, TIFFTAG_IT8RASTERPADDING, TIFF_SHORT,
                                  std::countr_zero(static_cast<unsigned>(coding.padding)));
    }
    const std::vector<std::uint8_t> head = STitHDR_WriteTags(coding.order, tags);
    file->dataOffset = std::ssize(head);
    if (std::cmp_greater(file->dataOffset + size, Tiff_largestFile)) return STitHDR_Fail(section, 2, name);

    // At its full size from the start: the padding is there, and the cache can read what it has left.
    file->file = FileIO_Create(name, FileAccessMode::ReadWrite);
    file->position = 0;
    if (!file->file || !Write(*file, head.data(), head.size())) return nullptr;
    FileIO_Truncate(file->file, static_cast<double>(file->dataOffset + size));
    if (FileIO_ioError != ioNone) return nullptr;
    return file;
}

bool STitCT_Close(Owned<STitCT>& handle) {
    const Owned<STitCT> file = std::move(handle);
    if (!file) return true;
    const bool whole = LeaveCache(*file);
    FileIO_Close(file->file);
    return whole && FileIO_ioError == ioNone;
}

std::string STitCT_GetName(const STitCT* file) {
    return file ? file->name : "";
}

bool STitCT_GetScan(STitCT& file, std::int32_t x, std::int32_t y, std::int32_t count, SScan& scan) {
    return Get(file, SpanOf(file, false, x, y, count), scan);
}

bool STitCT_GetColumn(STitCT& file, std::int32_t x, std::int32_t y, std::int32_t count, SScan& scan) {
    return Get(file, SpanOf(file, true, x, y, count), scan);
}

bool STitCT_PutScan(STitCT& file, std::int32_t x, std::int32_t y, std::int32_t count, const SScan& scan) {
    return Put(file, SpanOf(file, false, x, y, count), scan);
}

bool STitCT_PutColumn(STitCT& file, std::int32_t x, std::int32_t y, std::int32_t count, const SScan& scan) {
    return Put(file, SpanOf(file, true, x, y, count), scan);
}
