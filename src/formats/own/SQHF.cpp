// A file is a header of 1024 bytes, the colours, and the tree with each node before its quarters. Numbers
// have the least significant byte first.
#include "formats/own/SQHF.h"

#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "formats/common/FormatInput.h"
#include "formats/common/FormatOutput.h"
#include "formats/own/Quadtree.h"
#include "formats/own/StoredResolution.h"
#include "image/overviews/SIsuffix.h"

#include <bit>
#include <utility>

constinit SQHFError SQHF_error = SQHFError::None;

namespace {

using Value = Quadtree::Value;
constexpr Value firstBitmap = Quadtree::firstSingle, firstComplex = 1u << 30;

constexpr ByteOrder order = ByteOrder::LittleEndian;
constexpr std::uint16_t magic = 0x5148, newestVersion = 2;
constexpr std::int64_t headerSize = 1024;
constexpr std::int32_t largestSide = 1 << 20;
constexpr std::size_t longestName = 128;

struct Leaf {
    Value value = Quadtree::undefined;
    std::size_t x = 0, y = 0, size = 0;
};

} // namespace

struct SQHF {
    std::string name;
    SQHFDirection direction = SQHFDirection::Reading;
    std::uint16_t version = newestVersion;
    bool coupled = false;
    std::string contoneName;
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::size_t channels = 0;
    double linesCMx = 0;
    double linesCMy = 0;
    ShrScanLUT lut = {};
    std::size_t lutCount = 1;

    Quadtree tree;
    std::deque<ShrScanBitmapPixel> bitmaps;
    std::deque<ShrScanComplexPixel> complexes;
    Leaf lastFound;

    FormatInput input;
    bool loaded = false;
    bool damaged = false; // nothing more is read

    FormatOutput output;
    bool storing = false; // at the close
    std::int32_t linesWritten = 0;
    std::vector<Value> line;

    bool byColumns() const {
        return direction == SQHFDirection::LeftRight || direction == SQHFDirection::RightLeft;
    }
    std::int32_t lines() const { return byColumns() ? width : height; }

    Value Add(const ShrScanBitmapPixel& pixel) {
        bitmaps.push_back(pixel);
        return firstBitmap + static_cast<Value>(bitmaps.size() - 1);
    }
    Value Add(const ShrScanComplexPixel& pixel) {
        complexes.push_back(pixel);
        return firstComplex + static_cast<Value>(complexes.size() - 1);
    }
};

namespace {

bool Begin(const SQHF* file) {
    SQHF_error = SQHFError::None;
    if (!file) SQHF_Error(SQHFError::NullFile);
    return file != nullptr;
}

void Fail(const SQHF& file, SQHFError code) {
    Messages_SupplyAdditionalInfo(file.name);
    SQHF_Error(code);
}

Owned<SQHF> NewRecord(std::string_view name) {
    auto file = MakeOwned<SQHF>();
    file->name = name;
    file->lut[0].fill(255);
    const std::string_view suffix = SFilMisc_SuffixOf(name);
    if (suffix == ".qhf") return file;
    std::string companion, directory;
    SIsuffix_QhfSuffix(suffix, companion);
    file->name.replace(name.size() - suffix.size(), suffix.size(), companion);
    file->coupled = true;
    DirAcces_ExcludePath(name, directory, file->contoneName);
    return file;
}

// ---- Reading ---------------------------------------------------------------------------------------

SQHFError ReadHeader(SQHF& file) {
    FormatInput& input = file.input;
    if (input.Number<std::uint16_t>(order) != magic) return SQHFError::WrongMagic;
    file.version = input.Number<std::uint16_t>(order);
    input.Skip(2);
    file.width = input.Number<std::int32_t>(order);
    file.height = input.Number<std::int32_t>(order);
    file.channels = input.Number<std::uint32_t>(order);
    const std::size_t grid = input.Number<std::uint16_t>(order);
    file.linesCMx = StoredResolution_Load(input.Number<std::uint32_t>(order));
    file.linesCMy = StoredResolution_Load(input.Number<std::uint32_t>(order));
    file.coupled = input.Number<std::uint16_t>(order) != 0;
    file.contoneName.clear();
    while (file.coupled && file.contoneName.size() < longestName) {
        const char c = static_cast<char>(input.Byte());
        if (c == '\n' || c == '\0') break;
        file.contoneName += c;
    }
    input.Seek(headerSize);
    file.lutCount = input.Number<std::uint32_t>(order);
    if (!input.ok() || file.version > newestVersion || std::min(file.width, file.height) < 1 ||
        std::max(file.width, file.height) > largestSide || file.channels < 1 ||
        file.channels > file.lut[0].size() || grid != ShrScan_grid || file.lutCount > file.lut.size()) {
        return SQHFError::WrongHeader;
    }
    for (std::size_t i = 0; i < file.lutCount; ++i) input.Read({file.lut[i].data(), file.channels});
    file.tree.side = static_cast<std::size_t>(SQHF_Resolution(file.width, file.height));
    return SQHFError::None;
}

std::uint16_t ReadIndex(SQHF& file) {
    const auto index = file.input.Number<std::uint16_t>(order);
    file.damaged = file.damaged || index >= ShrScan_mostColours;
    return index;
}

Value ReadBitmapPixel(SQHF& file) {
    ShrScanBitmapPixel pixel;
    pixel.mask = file.input.Number<std::uint64_t>(order);
    pixel.index1 = file.version == 0 ? file.input.Byte() : ReadIndex(file);
    if (file.version >= 2) pixel.index0 = ReadIndex(file);
    file.input.Read({pixel.colour.data(), file.channels});
    return file.Add(pixel);
}

Value ReadComplexPixel(SQHF& file) {
    ShrScanComplexPixel pixel;
    for (std::uint16_t& index : pixel.indices) index = ReadIndex(file);
    file.input.Read({pixel.colour.data(), file.channels});
    return file.Add(pixel);
}

// It has a colour for each sub-pixel; the one that isn't in the table is its own.
Value ReadOldStylePixel(SQHF& file) {
    ShrScanComplexPixel pixel;
    for (std::uint16_t& index : pixel.indices) {
        SHypColPixel colour = {};
        file.input.Read({colour.data(), file.channels});
        for (std::size_t i = 1; i < file.lutCount && index == 0; ++i) {
            if (ShrScan_ColorEQ(file.lut[i], colour, file.channels)) index = static_cast<std::uint16_t>(i);
        }
        if (index == 0) pixel.colour = colour;
    }
    return file.Add(pixel);
}

// From a damaged place on everything is transparent.
Value ReadNode(SQHF& file, std::size_t size) {
    if (file.damaged) return 0;
    Value value = file.input.Number<std::uint32_t>(order);
    if (value < (file.version == 0 ? 256 : ShrScan_mostColours)) return value;
    if (size > 1) {
        Quadtree::Node quarters;
        for (Value& quarter : quarters) quarter = ReadNode(file, size / 2);
        return file.tree.AddNode(quarters);
    }
    switch (file.input.Byte()) {
    case 'B':
    case 0:
        value = ReadBitmapPixel(file);
        break;
    case 'C':
        value = ReadComplexPixel(file);
        break;
    case 1:
        value = ReadOldStylePixel(file);
        break;
    default:
        file.damaged = true;
    }
    return file.damaged || !file.input.ok() ? 0 : value;
}

void DelayedLoad(SQHF& file) {
    if (std::exchange(file.loaded, true)) return;
    try {
        file.tree.root = ReadNode(file, file.tree.side);
        if (file.damaged || !file.input.ok()) Fail(file, SQHFError::BadTree);
    } catch (const std::bad_alloc&) {
        file.tree.root = 0;
        Fail(file, SQHFError::NoMemory);
    }
    file.input.Close();
}

void GetLine(SQHF* file, bool column, std::int32_t number, std::int32_t start, std::int32_t count,
             ShrScan& scan) {
    if (!Begin(file)) return;
    DelayedLoad(*file);
    ShrScan_Erase(&scan);
    if (number < 0 || number >= (column ? file->width : file->height) || start < 0 || count < 1 ||
        count > (column ? file->height : file->width) - start || std::cmp_greater(count, scan.capacity)) {
        return Fail(*file, SQHFError::WrongSize);
    }
    const auto append = [&](Value value, std::size_t length) {
        if (value < firstBitmap || value == Quadtree::undefined) {
            ShrScan_AppendSimpleRun(&scan, static_cast<std::int64_t>(length),
                                    static_cast<std::uint16_t>(value < firstBitmap ? value : 0));
        } else if (value < firstComplex) {
            ShrScan_AppendBitmapPixel(&scan, file->bitmaps[value - firstBitmap]);
            if (column) scan.bitmaps.back().mask = ShrScan_Flip90Bitmap(scan.bitmaps.back().mask);
        } else {
            const ShrScanComplexPixel& pixel = file->complexes[value - firstComplex];
            ShrScan_AppendComplexPixel(&scan, column ? ShrScan_Flip90Complex(pixel) : pixel);
        }
    };
    file->tree.Walk({column, static_cast<std::size_t>(number)}, static_cast<std::size_t>(start),
                    static_cast<std::size_t>(start + count), append);
    ShrScan_CopyLUT(file->lut, file->lutCount, scan.lut);
    scan.lutCount = file->lutCount;
}

// ---- Writing ---------------------------------------------------------------------------------------

void WriteHeader(SQHF& file) {
    FormatOutput& output = file.output;
    for (const std::uint16_t field : {magic, newestVersion, std::uint16_t{0}}) output.Number(field, order);
    for (const auto size : {file.width, file.height, static_cast<std::int32_t>(file.channels)})
        output.Number(size, order);
    output.Number(std::uint16_t{ShrScan_grid}, order);
    output.Number(StoredResolution_Store(file.linesCMx), order);
    output.Number(StoredResolution_Store(file.linesCMy), order);
    output.Number(std::uint16_t{file.coupled}, order);
    if (file.coupled) output.WriteText(file.contoneName.substr(0, longestName) + '\n');
    output.Fill(static_cast<std::size_t>(headerSize - output.position()));
    output.Number(static_cast<std::uint32_t>(file.lutCount), order);
    for (std::size_t i = 0; i < file.lutCount; ++i) output.Write({file.lut[i].data(), file.channels});
}

void WriteNode(SQHF& file, Value value) {
    FormatOutput& output = file.output;
    if (value == Quadtree::undefined) value = 0; // outside the image
    output.Number(std::min(value, firstBitmap), order);
    if (value < firstBitmap || Quadtree::IsNode(value)) return;
    if (value < firstComplex) {
        const ShrScanBitmapPixel& pixel = file.bitmaps[value - firstBitmap];
        output.Byte('B');
        output.Number(pixel.mask, order);
        output.Number(pixel.index1, order);
        output.Number(pixel.index0, order);
        output.Write({pixel.colour.data(), file.channels});
    } else {
        const ShrScanComplexPixel& pixel = file.complexes[value - firstComplex];
        output.Byte('C');
        for (const std::uint16_t index : pixel.indices) output.Number(index, order);
        output.Write({pixel.colour.data(), file.channels});
    }
}

void Remove(SQHF& file) {
    const ErrorLevel level;
    file.output.Close();
    DirAcces_Remove(file.name);
}

void SaveToFile(SQHF& file) {
    const bool whole = file.linesWritten == file.lines();
    if (whole) {
        WriteHeader(file);
        file.tree.ForEach([&](Value value, std::size_t) { WriteNode(file, value); });
        if (file.output.Close()) return;
    }
    Remove(file);
    Fail(file, whole ? SQHFError::CannotCreate : SQHFError::BadTree);
}

void ReportStatistics(const SQHF& file) {
    const auto levels = static_cast<std::size_t>(std::bit_width(file.tree.side));
    std::vector<std::size_t> nodes(levels), leaves(levels);
    std::size_t bitmaps = 0, complexes = 0;
    file.tree.ForEach([&](Value value, std::size_t depth) {
        ++(Quadtree::IsNode(value) ? nodes : leaves)[depth];
        if (value >= firstBitmap && value < Quadtree::firstNode)
            ++(value < firstComplex ? bitmaps : complexes);
    });
    std::string text = "  size        nodes        leafs\n";
    for (std::size_t depth = 0; depth < levels; ++depth)
        text += SPrintf_Format("%6d%13d%13d\n", file.tree.side >> depth, nodes[depth], leaves[depth]);
    text +=
        SPrintf_Format("No. of bitmap  pixels = %13d\nNo. of complex pixels = %13d\n", bitmaps, complexes);
    BOutIn_WriteString(BFileIO_StdErr(), text);
}

struct Simplifier {
    SQHF& file;
    ShrScanChannelMap channelMap;
    const ShrScanLUT& lut;
    const ShrScanIndexMap& colourMap;

    void operator()(Value& value) const {
        std::int32_t colour = -1;
        if (value < firstBitmap) {
            colour = colourMap[value];
        } else if (value < firstComplex) {
            ShrScanBitmapPixel& pixel = file.bitmaps[value - firstBitmap];
            ShrScan_ColorMux(pixel.colour, channelMap, pixel.colour);
            colour = ShrScan_SimplifyBitmap(colourMap, lut, channelMap.size(), pixel);
        } else if (value < Quadtree::firstNode) {
            ShrScanComplexPixel& pixel = file.complexes[value - firstComplex];
            ShrScan_ColorMux(pixel.colour, channelMap, pixel.colour);
            colour = ShrScan_SimplifyComplex(colourMap, pixel);
        } else if (Quadtree::IsNode(value)) {
            Quadtree::Node& quarters = file.tree.node(value);
            std::ranges::for_each(quarters, *this);
            if (quarters[0] < firstBitmap && std::ranges::count(quarters, quarters[0]) == 4)
                value = quarters[0];
        }
        if (colour >= 0 && ShrScan_IsSimple(colour)) value = static_cast<Value>(colour);
    }
};

} // namespace

void SQHF_Error(SQHFError code) {
    SQHF_error = code;
    Messages_Error("SQHF", static_cast<std::uint32_t>(code));
}

void Free(SQHF* file) noexcept {
    if (file->storing) SaveToFile(*file);
    if (file->tree.root != Quadtree::undefined && DirAcces_CheckFlag("QHFSTATISTICS"))
        ReportStatistics(*file);
    FreeRecord(file);
}

std::int64_t SQHF_Resolution(std::int32_t width, std::int32_t height) {
    return std::bit_ceil(static_cast<std::uint32_t>(std::max({width, height, 1})));
}

Owned<SQHF> SQHF_Create(std::string_view name, std::int32_t width, std::int32_t height, std::int32_t channels,
                        SQHFDirection direction, double linesCMx, double linesCMy) {
    SQHF_error = SQHFError::None;
    auto file = NewRecord(name);
    if (channels < 1 || std::cmp_greater(channels, file->lut[0].size()) || std::min(width, height) < 2 ||
        std::max(width, height) > largestSide) {
        Fail(*file, SQHFError::WrongSize);
        return nullptr;
    }
    if (!file->output.Create(file->name)) {
        Fail(*file, SQHFError::CannotCreate);
        return nullptr;
    }
    file->width = width;
    file->height = height;
    file->channels = static_cast<std::size_t>(channels);
    file->linesCMx = linesCMx;
    file->linesCMy = linesCMy;
    file->tree.side = static_cast<std::size_t>(SQHF_Resolution(width, height));
    file->loaded = file->storing = true;
    if (direction == SQHFDirection::Reading || direction > SQHFDirection::RightLeft) {
        Fail(*file, SQHFError::WrongDirection);
    } else {
        file->direction = direction;
    }
    return file;
}

Owned<SQHF> SQHF_Open(std::string_view name, bool write) {
    auto file = NewRecord(name);
    SQHF_error = write                          ? SQHFError::NotWritable
                 : file->input.Open(file->name) ? ReadHeader(*file)
                                                : SQHFError::CannotOpen;
    if (SQHF_error == SQHFError::None) return file;
    Fail(*file, SQHF_error);
    return nullptr;
}

void SQHF_Close(Owned<SQHF>& file) {
    SQHF_error = SQHFError::None;
    file = nullptr;
}

void SQHF_Discard(Owned<SQHF>& file) {
    if (file && std::exchange(file->storing, false)) Remove(*file);
    SQHF_Close(file);
}

std::int32_t SQHF_HoriRes(const SQHF* file) {
    return Begin(file) ? file->width : 0;
}

std::int32_t SQHF_VertRes(const SQHF* file) {
    return Begin(file) ? file->height : 0;
}

std::int32_t SQHF_Channels(const SQHF* file) {
    return Begin(file) ? static_cast<std::int32_t>(file->channels) : 0;
}

double SQHF_LinesCMx(const SQHF* file) {
    return Begin(file) ? file->linesCMx : 0;
}

double SQHF_LinesCMy(const SQHF* file) {
    return Begin(file) ? file->linesCMy : 0;
}

bool SQHF_Coupled(const SQHF* file) {
    return Begin(file) && file->coupled;
}

void SQHF_CTname(const SQHF* file, TextOut name) {
    if (Begin(file)) name.set(file->contoneName);
}

void SQHF_SetLUT(SQHF* file, std::size_t count, const ShrScanLUT& lut) {
    if (!Begin(file)) return;
    file->lutCount = std::min(count, lut.size());
    ShrScan_CopyLUT(lut, count, file->lut);
}

void SQHF_GetLUT(const SQHF* file, std::size_t& count, ShrScanLUT& lut) {
    count = Begin(file) ? file->lutCount : 0;
    if (file) lut = file->lut;
}

void SQHF_WriteScan(SQHF* file, const ShrScan& scan) {
    if (!Begin(file)) return;
    if (scan.withRuns) return Fail(*file, SQHFError::ScanHasRuns);
    if (file->direction == SQHFDirection::Reading) return Fail(*file, SQHFError::NotWritable);
    if (file->linesWritten == file->lines()) return Fail(*file, SQHFError::NoMoreLines);

    const bool column = file->byColumns();
    const bool falling =
        file->direction == SQHFDirection::TopBottom || file->direction == SQHFDirection::RightLeft;
    try {
        file->line.assign(static_cast<std::size_t>(column ? file->height : file->width), 0);
        for (std::size_t i = 0; i < std::min(file->line.size(), scan.entries.size()); ++i) {
            const std::int32_t entry = scan.entries[i];
            if (ShrScan_IsSimple(entry)) {
                file->line[i] = static_cast<Value>(entry);
            } else if (entry < 0) {
                const ShrScanComplexPixel& pixel = scan.complexOf(entry);
                file->line[i] = file->Add(column ? ShrScan_Rot90Complex(pixel, ShrScanTurn::Left) : pixel);
            } else {
                ShrScanBitmapPixel pixel = scan.bitmapOf(entry);
                if (column) pixel.mask = ShrScan_Rot90Bitmap(pixel.mask, ShrScanTurn::Left);
                file->line[i] = file->Add(pixel);
            }
        }
        const std::int32_t number = falling ? file->lines() - 1 - file->linesWritten : file->linesWritten;
        file->tree.Put<Value>({column, static_cast<std::size_t>(number)}, falling, file->line);
    } catch (const std::bad_alloc&) {
        return Fail(*file, SQHFError::NoMemory);
    }
    ++file->linesWritten;
    file->lastFound = {};
}

void SQHF_GetRow(SQHF* file, std::int32_t x, std::int32_t y, std::int32_t count, ShrScan& scan) {
    GetLine(file, false, y, x, count, scan);
}

void SQHF_GetColumn(SQHF* file, std::int32_t x, std::int32_t y, std::int32_t count, ShrScan& scan) {
    GetLine(file, true, x, y, count, scan);
}

std::int32_t SQHF_GetPixel(SQHF& file, std::int32_t x, std::int32_t y, ShrScanBitmapPixel& bitmap,
                           ShrScanComplexPixel& complex) {
    Begin(&file);
    DelayedLoad(file);
    if (x < 0 || x >= file.width || y < 0 || y >= file.height) {
        Fail(file, SQHFError::WrongSize);
        return 0;
    }
    const auto column = static_cast<std::size_t>(x), row = static_cast<std::size_t>(y);
    Leaf& leaf = file.lastFound;
    if (column - leaf.x >= leaf.size || row - leaf.y >= leaf.size)
        leaf = {file.tree.root, 0, 0, file.tree.side};
    while (Quadtree::IsNode(leaf.value)) {
        const std::size_t half = leaf.size / 2, right = column & half, upper = row & half;
        leaf = {file.tree.node(leaf.value)[Quadtree::Quarter(right != 0, upper != 0)], leaf.x + right,
                leaf.y + upper, half};
    }
    if (leaf.value == Quadtree::undefined) return 0;
    if (leaf.value < firstBitmap) return static_cast<std::int32_t>(leaf.value);
    if (leaf.value < firstComplex) {
        bitmap = file.bitmaps[leaf.value - firstBitmap];
        return ShrScan_firstBitmap;
    }
    complex = file.complexes[leaf.value - firstComplex];
    return -1;
}

void SQHF_Simplify(SQHF* file, ShrScanChannelMap channelMap, const ShrScanLUT& lut,
                   const ShrScanIndexMap& colourMap) {
    if (!Begin(file)) return;
    DelayedLoad(*file);
    Simplifier{*file, channelMap, lut, colourMap}(file->tree.root);
    file->lastFound = {};
}
