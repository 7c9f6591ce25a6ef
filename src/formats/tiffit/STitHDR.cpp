#include "formats/tiffit/STitHDR.h"

#include "base/files/DirAcces.h"
#include "base/files/OutIn.h"
#include "base/messages/DebugFile.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "image/SIqifOptions.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <limits>

namespace {

constexpr std::size_t mostEntries = 128, mostDirectories = 1024;
constexpr std::int64_t mostValueBytes = 32
                                        << 20; // of a directory; in memory they take up to eight times that
constexpr std::size_t typeSizes[] = {0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8};
constexpr std::uint32_t largestInteger = std::numeric_limits<std::int32_t>::max();

bool HasValues(const TitTag& tag) {
    return tag.type >= TIFF_BYTE && tag.type <= TIFF_RATIONAL;
}

double ReadValue(TitReader& file, std::uint16_t type) {
    if (type == TIFF_SHORT) return file.input.Number<std::uint16_t>(file.order);
    if (type < TIFF_SHORT) return file.input.Byte();
    const double first = file.input.Number<std::uint32_t>(file.order);
    if (type == TIFF_LONG) return first;
    const double denominator = file.input.Number<std::uint32_t>(file.order);
    return denominator == 0 ? 0 : first / denominator;
}

std::uint32_t Unsigned(double value) {
    return static_cast<std::uint32_t>(std::fmin(std::fmax(value, 0), Tiff_largestFile));
}

// With the largest power of ten that leaves the numerator within 31 bits.
void StoreRational(std::uint8_t* bytes, double value, ByteOrder order) {
    std::uint32_t denominator = 1;
    const std::uint64_t limit = value > 0 ? largestInteger / std::max(Unsigned(value), 1u) : 0;
    while (std::uint64_t{denominator} * 10 < limit) denominator *= 10;
    StoreNumber(bytes, Unsigned(value * denominator + 0.5), order);
    StoreNumber(bytes + 4, denominator, order);
}

std::vector<std::uint8_t> BytesOf(const TitTag& tag, ByteOrder order) {
    std::vector<std::uint8_t> bytes(tag.values.size() * typeSizes[tag.type]);
    std::uint8_t* at = bytes.data();
    for (const double value : tag.values) {
        if (tag.type == TIFF_RATIONAL) StoreRational(at, value, order);
        if (tag.type == TIFF_LONG) StoreNumber(at, Unsigned(value), order);
        if (tag.type == TIFF_SHORT) StoreNumber(at, static_cast<std::uint16_t>(Unsigned(value)), order);
        if (tag.type < TIFF_SHORT) *at = static_cast<std::uint8_t>(Unsigned(value));
        at += typeSizes[tag.type];
    }
    return bytes;
}

// The values that don't fit into their entries follow the directory, those of the last entry first.
void AppendDirectory(std::vector<std::uint8_t>& file, ByteOrder order, TitTagList& tags, bool last) {
    const auto count = static_cast<std::size_t>(std::ranges::count_if(tags, HasValues));
    const std::size_t start = file.size(), link = start + 2 + count * Tiff_entrySize;
    file.resize(link + 4);
    StoreNumber(&file[start], static_cast<std::uint16_t>(count), order);
    std::size_t entry = link;
    for (auto tag = tags.rbegin(); tag != tags.rend(); ++tag) {
        if (!HasValues(*tag)) continue;
        entry -= Tiff_entrySize;
        StoreNumber(&file[entry], tag->tag, order);
        StoreNumber(&file[entry + 2], tag->type, order);
        StoreNumber(&file[entry + 4], static_cast<std::uint32_t>(tag->values.size()), order);
        const std::vector<std::uint8_t> bytes = BytesOf(*tag, order);
        tag->dataPos = static_cast<std::int64_t>(bytes.size() > 4 ? file.size() : entry + 8);
        if (bytes.size() > 4) {
            StoreNumber(&file[entry + 8], static_cast<std::uint32_t>(file.size()), order);
            file.resize(file.size() + bytes.size());
        }
        std::ranges::copy(bytes, file.begin() + tag->dataPos);
    }
    if (!last) StoreNumber(&file[link], static_cast<std::uint32_t>(file.size()), order);
}

std::vector<std::uint8_t> Header(ByteOrder order) {
    std::vector<std::uint8_t> file(Tiff_headerSize);
    Tiff_StoreHeader(file.data(), order);
    return file;
}

void Print(std::string_view line) {
    OutIn_WriteStringLn(FileIO_stdout, line);
}

std::string NameOf(std::uint16_t tag) {
    Messages_GetMessage("STitHDR", tag);
    if (Messages_IsUndefMessage()) Messages_GetMessage("STitHDR", 1);
    return Messages_message.str();
}

std::string ValueText(const TitTag& tag, std::size_t index) {
    if (!HasValues(tag)) return "??";
    if (tag.type == TIFF_RATIONAL) return SPrintf_Format("%.3f", tag.values[index]);
    char digits[16];
    std::snprintf(digits, sizeof digits, tag.type == TIFF_BYTE ? "%02X" : "%u", Unsigned(tag.values[index]));
    return digits;
}

void SaveColourTable(const TitTag& tag, ByteOrder order) {
    const std::string path = DirAcces_IncludeSpecialPath(SpecialPath::Temporary, "color.tab");
    const std::vector<std::uint8_t> bytes = BytesOf(tag, order);
    const ErrorLevel level;
    const FileIO_Guard file(DebugFileCreate(path));
    if (file) FileIO_Write(file, bytes.data(), bytes.size());
    if (!file || FileIO_ioError != ioNone) Print("Warning: " + path + " not written!");
}

void Dump(const TitTag& tag, ByteOrder order) {
    constexpr const char* types[] = {"",          "    byte ", "   ascii ", "   short ", "    long ",
                                     "   ratio ", "  sbyte! ", "  undef! ", " sshort! ", "  slong! ",
                                     " sratio! ", "  float! ", " double! "};
    std::string line = SPrintf_Format("%5d %s%s%2d   ", tag.tag, NameOf(tag.tag), types[tag.type], tag.count);
    if (tag.count == 0) {
        line += " data length <= 0!!!";
    } else if (tag.type == TIFF_ASCII) {
        line += " " + STitHDR_TagAssign(&tag).substr(0, 38);
    } else {
        for (std::size_t i = 0; i < std::min(tag.count, 8u); ++i) line += " " + ValueText(tag, i);
        if (tag.count > 8) line += "...";
    }
    Print(line);
    if (tag.tag == TIFFTAG_IT8COLORTABLE) SaveColourTable(tag, order);
}

bool GoToDirectory(TitReader& file) {
    const std::int64_t offset = file.input.Number<std::uint32_t>(file.order);
    if (offset == 0 && file.input.ok()) return false;
    if (offset < std::int64_t{Tiff_headerSize} || offset > file.input.size() ||
        std::ranges::count(file.directories, offset) != 0 || file.directories.size() == mostDirectories) {
        file.damaged = true;
        return false;
    }
    file.directories.push_back(offset);
    file.input.Seek(offset);
    return file.input.ok();
}

bool InOnePiece(const TitTagList& tags) {
    const std::vector<double>& starts = STitHDR_SearchTag(tags, TIFFTAG_STRIPOFFSETS)->values;
    const TitTag* lengths = STitHDR_SearchTag(tags, TIFFTAG_STRIPBYTECOUNTS);
    for (std::size_t i = 1; i < starts.size(); ++i) {
        if (!lengths || lengths->values.size() < i || starts[i] != starts[i - 1] + lengths->values[i - 1])
            return false;
    }
    return true;
}

} // namespace

TitTag STitHDR_CreateTag(std::uint16_t tag, std::uint16_t type, std::vector<double> values) {
    const auto count = static_cast<std::uint32_t>(values.size());
    return {tag, type, count, std::move(values)};
}

void STitHDR_AddTag(TitTagList& tags, TitTag tag) {
    std::erase_if(tags, [&](const TitTag& other) { return other.tag == tag.tag; });
    const auto place = std::ranges::find_if(tags, [&](const TitTag& other) { return other.tag > tag.tag; });
    tags.insert(place, std::move(tag));
}

void STitHDR_AddShortOrLongTag(TitTagList& tags, std::uint16_t tag, std::uint16_t type, double value) {
    if (type == TIFF_SHORT || type == TIFF_LONG) STitHDR_AddTag(tags, STitHDR_CreateTag(tag, type, {value}));
}

void STitHDR_AddASCIITag(TitTagList& tags, std::uint16_t tag, std::string_view text) {
    std::vector<double> letters(text.begin(), text.end());
    letters.push_back(0);
    STitHDR_AddTag(tags, STitHDR_CreateTag(tag, TIFF_ASCII, std::move(letters)));
}

const TitTag* STitHDR_SearchTag(const TitTagList& tags, std::uint16_t tag) {
    const auto found = std::ranges::find(tags, tag, &TitTag::tag);
    return found == tags.end() || found->values.empty() ? nullptr : &*found;
}

TitTag* STitHDR_SearchTag(TitTagList& tags, std::uint16_t tag) {
    return const_cast<TitTag*>(STitHDR_SearchTag(std::as_const(tags), tag));
}

std::string STitHDR_TagAssign(const TitTag* tag) {
    std::string text;
    for (std::size_t i = 0; tag && tag->type <= TIFF_ASCII && i < tag->values.size() && tag->values[i] != 0;
         ++i) {
        text += static_cast<char>(tag->values[i]);
    }
    return text;
}

double STitHDR_Value(const TitTagList& tags, std::uint16_t tag, double otherwise) {
    const TitTag* found = STitHDR_SearchTag(tags, tag);
    return found ? found->values[0] : otherwise;
}

std::int32_t STitHDR_Integer(const TitTagList& tags, std::uint16_t tag, std::int32_t otherwise) {
    return static_cast<std::int32_t>(std::fmin(STitHDR_Value(tags, tag, otherwise), largestInteger));
}

TitVariant STitHDR_RecognizeTIFFitVariant(const TitTagList& tags) {
    using enum TitVariant;
    if (STitHDR_Integer(tags, TIFFTAG_OSUBFILETYPE) == 32768 ||
        (STitHDR_Integer(tags, TIFFTAG_SUBFILETYPE) & 8) != 0)
        return FP;
    const std::int32_t compression = STitHDR_Integer(tags, TIFFTAG_COMPRESSION, COMPRESSION_NONE);
    if (compression == COMPRESSION_IT8LW) return LW;
    if (compression == COMPRESSION_IT8MP) return HC;
    if (compression == COMPRESSION_IT8BL) return BL;
    if (compression != COMPRESSION_NONE && compression != COMPRESSION_IT8CTPAD) return Unknown;

    const std::int32_t photometric = STitHDR_Integer(tags, TIFFTAG_PHOTOMETRIC, -1);
    if (photometric == PHOTOMETRIC_SEPARATED) {
        const std::int32_t planar = STitHDR_Integer(tags, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
        return planar == PLANARCONFIG_CONTIG     ? CTPixels
               : planar == 32768                 ? CTLines
               : planar == PLANARCONFIG_SEPARATE ? CTChannels
                                                 : Unknown;
    }
    const std::int32_t bits = STitHDR_Integer(tags, TIFFTAG_BITSPERSAMPLE, -1);
    if ((photometric != PHOTOMETRIC_MINISWHITE && photometric != PHOTOMETRIC_MINISBLACK) || bits < 0)
        return Unknown;
    return bits < 2 ? BP : MP;
}

bool STitHDR_IsOfKind(const TitTagList& tags, TitVariant variant) {
    const auto contone = [](TitVariant v) {
        return v >= TitVariant::CTPixels && v <= TitVariant::CTChannels;
    };
    const TitVariant found = STitHDR_RecognizeTIFFitVariant(tags);
    return found == variant || (contone(found) && contone(variant));
}

bool STitHDR_ReadHeader(TitReader& file) {
    std::array<char, 4> start;
    if (!file.input.Read(start) || start[0] != start[1] || (start[0] != 'I' && start[0] != 'M')) return false;
    file.order = start[0] == 'M' ? ByteOrder::BigEndian : ByteOrder::LittleEndian;
    return GoToDirectory(file);
}

bool STitHDR_ReadTags(TitReader& file, bool dump, TitTagList& tags) {
    FormatInput& input = file.input;
    tags.clear();
    const std::size_t entries = input.Number<std::uint16_t>(file.order);
    if (entries > mostEntries) return false;
    std::int64_t budget = std::min(2 * input.size(), mostValueBytes); // entries may share values
    for (std::size_t i = 0; i < entries && input.ok(); ++i) {
        TitTag tag{input.Number<std::uint16_t>(file.order), input.Number<std::uint16_t>(file.order),
                   input.Number<std::uint32_t>(file.order)};
        tag.dataPos = input.position();
        const std::int64_t offset = input.Number<std::uint32_t>(file.order), next = input.position();
        if (tag.type == 0 || tag.type >= std::size(typeSizes)) {
            if (dump) Print(NameOf(1));
            continue;
        }
        const auto size = static_cast<std::int64_t>(tag.count * typeSizes[tag.type]);
        if (size > 4 && (offset < std::int64_t{Tiff_headerSize} || offset + size > input.size())) {
            if (dump)
                Print(SPrintf_Format("Warning: tag data pos out of file!\n==> %5d %s", tag.tag,
                                     NameOf(tag.tag)));
            file.damaged |= tag.tag == TIFFTAG_IMAGEDESCRIPTION || tag.tag == TIFFTAG_XPOSITION ||
                            tag.tag == TIFFTAG_YPOSITION;
            continue;
        }
        if (size > 4) tag.dataPos = offset;
        if (HasValues(tag)) {
            if ((budget -= size) < 0) return false;
            input.Seek(tag.dataPos);
            tag.values.resize(tag.count);
            for (double& value : tag.values) value = ReadValue(file, tag.type);
            if (tag.type == TIFF_ASCII && size != 0) tag.values.back() = 0;
            input.Seek(next);
        }
        if (dump) Dump(tag, file.order);
        tags.push_back(std::move(tag));
    }
    if (dump) Print(std::string(22, '-'));
    return input.ok() && !tags.empty();
}

bool STitHDR_NextIFD(TitReader& file) {
    return GoToDirectory(file);
}

std::vector<std::uint8_t> STitHDR_WriteTags(ByteOrder order, TitTagList& tags) {
    std::vector<std::uint8_t> file = Header(order);
    AppendDirectory(file, order, tags, true);
    if (TitTag* strips = STitHDR_SearchTag(tags, TIFFTAG_STRIPOFFSETS)) {
        for (double& offset : strips->values) offset += static_cast<double>(file.size());
        std::ranges::copy(BytesOf(*strips, order), file.begin() + strips->dataPos);
    }
    return file;
}

std::vector<std::uint8_t> STitHDR_WriteIFDs(ByteOrder order, std::vector<TitTagList>& directories) {
    std::vector<std::uint8_t> file = Header(order);
    for (TitTagList& tags : directories) AppendDirectory(file, order, tags, &tags == &directories.back());
    return file;
}

bool STitHDR_UpdateTag(FormatOutput& file, ByteOrder order, const TitTag& tag) {
    const std::int64_t position = file.position();
    return tag.dataPos < 0 ||
           (file.Seek(tag.dataPos) && file.Write(BytesOf(tag, order)) && file.Seek(position));
}

TitImage STitHDR_ImageOf(const TitTagList& tags) {
    const double unit =
        STitHDR_Integer(tags, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH) == RESUNIT_INCH ? Tiff_cmPerInch : 1;
    return {.width = STitHDR_Integer(tags, TIFFTAG_IMAGEWIDTH),
            .height = STitHDR_Integer(tags, TIFFTAG_IMAGELENGTH),
            .channels = STitHDR_Integer(tags, TIFFTAG_SAMPLESPERPIXEL),
            .xRes = STitHDR_Value(tags, TIFFTAG_XRESOLUTION) / unit,
            .yRes = STitHDR_Value(tags, TIFFTAG_YRESOLUTION) / unit,
            .orientation = STitHDR_Integer(tags, TIFFTAG_ORIENTATION, 1)};
}

bool STitHDR_Fits(const TitImage& image, std::int32_t largestSide) {
    return std::min({image.width, image.height, image.channels}) >= 1 &&
           std::max(image.width, image.height) <= largestSide && image.channels <= STitHDR_mostChannels &&
           image.xRes > 0 && image.yRes > 0;
}

TitDotRange STitHDR_DotRange(const TitTagList& tags) {
    const TitTag* tag = STitHDR_SearchTag(tags, TIFFTAG_DOTRANGE);
    if (!tag || tag->values.size() < 2 || tag->values[0] == tag->values[1]) return {};
    return {tag->values[0], tag->values[1]};
}

std::nullptr_t STitHDR_Fail(std::string_view section, std::uint32_t code, std::string_view name) {
    Messages_SupplyAdditionalInfo(name);
    Messages_Error(section, code);
    return nullptr;
}

bool STitHDR_OpenImage(TitReader& file, std::string_view name, const TitOpenOptions& options,
                       TitVariant variant, std::string_view section, TitTagList& tags) {
    if (!file.input.Open(name) || !STitHDR_ReadHeader(file)) return false;
    const std::uint32_t error = !STitHDR_ReadTags(file, options.dump, tags)                              ? 1
                                : !STitHDR_IsOfKind(tags, variant)                                       ? 4
                                : !STitHDR_SearchTag(tags, TIFFTAG_STRIPOFFSETS)                         ? 3
                                : !InOnePiece(tags) && !(options.byLines && STitHDR_HasLineStrips(tags)) ? 6
                                                                                                         : 0;
    if (error != 0) STitHDR_Fail(section, error, name);
    return error == 0;
}

bool STitHDR_HasLineStrips(const TitTagList& tags) {
    const TitTag* strips = STitHDR_SearchTag(tags, TIFFTAG_STRIPOFFSETS);
    return strips && strips->values.size() > 1 && STitHDR_Integer(tags, TIFFTAG_ROWSPERSTRIP) == 1;
}

void STitHDR_AddMake(TitTagList& tags) {
    STitHDR_AddASCIITag(tags, TIFFTAG_MAKE, "Quelor");
}

TitTagList STitHDR_ImageTags(const TitImage& image, std::string_view colours, std::uint16_t compression) {
    TitTagList tags;
    const auto add = [&](std::uint16_t tag, std::uint16_t type, double value) {
        STitHDR_AddTag(tags, STitHDR_CreateTag(tag, type, {value}));
    };
    add(TIFFTAG_SUBFILETYPE, TIFF_LONG, 0);
    add(TIFFTAG_IMAGEWIDTH, TIFF_LONG, image.width);
    add(TIFFTAG_IMAGELENGTH, TIFF_LONG, image.height);
    add(TIFFTAG_BITSPERSAMPLE, TIFF_SHORT, 8);
    add(TIFFTAG_COMPRESSION, TIFF_SHORT, compression);
    add(TIFFTAG_PHOTOMETRIC, TIFF_SHORT, PHOTOMETRIC_SEPARATED);
    STitHDR_AddMake(tags);
    add(TIFFTAG_STRIPOFFSETS, TIFF_LONG, 0);
    add(TIFFTAG_ORIENTATION, TIFF_SHORT, std::fabs(image.orientation));
    add(TIFFTAG_SAMPLESPERPIXEL, TIFF_SHORT, image.channels);
    add(TIFFTAG_ROWSPERSTRIP, TIFF_LONG, image.height);
    add(TIFFTAG_STRIPBYTECOUNTS, TIFF_LONG, 0);
    add(TIFFTAG_XRESOLUTION, TIFF_RATIONAL, image.xRes);
    add(TIFFTAG_YRESOLUTION, TIFF_RATIONAL, image.yRes);
    add(TIFFTAG_RESOLUTIONUNIT, TIFF_SHORT, RESUNIT_CENTIMETER);
    add(TIFFTAG_INKSET, TIFF_SHORT, INKSET_CMYK);
    add(TIFFTAG_NUMBEROFINKS, TIFF_SHORT, image.channels);
    STitHDR_AddTag(tags, STitHDR_CreateTag(TIFFTAG_DOTRANGE, TIFF_BYTE, {255, 0}));
    STitHDR_AddASCIITag(tags, TIFFTAG_IT8COLORSEQUENCE, colours);
    return tags;
}

bool STitHDR_CloseStrip(FormatOutput& file, ByteOrder order, TitTagList& tags) {
    TitTag& length = *STitHDR_SearchTag(tags, TIFFTAG_STRIPBYTECOUNTS);
    length.values[0] = static_cast<double>(file.position()) - STitHDR_Value(tags, TIFFTAG_STRIPOFFSETS);
    const bool written =
        std::cmp_less_equal(file.position(), Tiff_largestFile) && STitHDR_UpdateTag(file, order, length);
    return file.Close() && written;
}

TitOptions STitHDR_ParseSpecialOption(std::string_view text) {
    TitOptions options;
    char letter;
    for (std::string_view value; SIqif_GetClause(text, letter, value);) {
        const char first = value.empty() ? '\0' : StringOp_Upper(value[0]);
        std::int32_t number = 0;
        switch (StringOp_Upper(letter)) {
        case 'C':
            options.colours = value;
            break;
        case 'I':
            if (first == 'L') options.interleave = TitInterleave::Lines;
            if (first == 'C') options.interleave = TitInterleave::Channels;
            break;
        case 'O':
            if (BConvert_StrToInt(value, number) && number != 0 && number >= -8 && number <= 8)
                options.orientation = number;
            break;
        case 'P':
            if (BConvert_StrToInt(value, number) && STitHDR_IsPaddingCode(number))
                options.padding = 1 << number;
            break;
        case 'S':
            options.separate = first == 'Y' || first == 'J' || first == '1';
            break;
        case 'X':
            if (first == 'B') options.order = ByteOrder::BigEndian;
            break;
        case 'Z':
            options.overview = first != 'N' && first != '0';
            break;
        }
    }
    return options;
}
