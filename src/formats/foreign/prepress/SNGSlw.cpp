#include "formats/foreign/prepress/SNGSlw.h"

#include "formats/common/IndexRuns.h"
#include "formats/foreign/prepress/SNGSct.h"
#include "formats/own/SQLFOps.h"

#include <algorithm>
#include <limits>

using enum NGSField;

namespace {

using Colour = std::array<std::uint8_t, 4>;

enum class Coding : std::uint8_t {
    PC,   // a byte for the colour and one for the length
    PI1,  // two colours: one byte for both
    Greys // not known
};

constexpr NGSKind kind{.suffix = SNGSlw_suffix,
                       .creator = "ConvPinp",
                       .letters = "CMYK",
                       .pixelDepth = 8,
                       .value0 = 28,
                       .value100 = 228,
                       .dataKind = 30040};
constexpr std::uint32_t otherPCKind = 30049, pi1Kind = 30037, greysKind = 30039, tableMarker = 10;
constexpr std::uint32_t blockSize = 8192; // the header, the lines' offsets and the colours each fill such
constexpr std::size_t entrySize = 20, inksAt = 4;
using StoredTable = std::array<std::uint8_t, 256 * entrySize>;

// Other systems expect these, at these offsets.
constexpr std::pair<std::size_t, std::uint32_t> fixedWords[] = {{168, 11}, {180, 1}, {228, 128},
                                                                {268, 8},  {272, 8}, {276, 16}};

} // namespace

struct SNGSlw {
    bool writing = false;
    Coding coding = Coding::PC;
    std::size_t width = 0, height = 0;
    NGSHeader header;
    std::array<Colour, 256> table = {};
    std::size_t colours = 0;
    FormatInput input;
    NGSNewFile output;
    std::vector<std::uint32_t> lineEnds; // of those written, from the data's start
};

namespace {

// A stored 0 is an ink that lets the picture through.
NGSValueTable NgsLWVal() {
    NGSValueTable table = SNGSct_NGSLUT(kind.value0, kind.value100);
    table[255] = 0;
    return table;
}

NGSValueTable QuelorLWVal() {
    NGSValueTable table = SNGSct_QuelorLUT(kind.value0, kind.value100);
    table[0] = 255;
    return table;
}

bool ReadStoredColours(SNGSlw& file) {
    StoredTable stored;
    file.input.Seek(file.header.Number(ColourTableOffset));
    if (!file.input.Read(stored)) return false;
    const NGSValueTable values = QuelorLWVal();
    file.colours = std::clamp<std::size_t>(file.header.Number(Colours), 1, file.table.size());
    file.table[0].fill(254);
    for (std::size_t i = 1; i < file.colours; ++i) {
        for (std::size_t ink = 0; ink < 4; ++ink)
            file.table[i][ink] = values[stored[i * entrySize + inksAt + ink]];
    }
    if (Colour& last = file.table[file.colours - 1]; file.colours > 1 && last == file.table[0])
        --last[2]; // or it would pass for the background
    return true;
}

bool ReadColours(SNGSlw& file) {
    const std::uint32_t dataKind = file.header.Number(DataKind);
    if (dataKind == kind.dataKind || dataKind == otherPCKind) {
        return file.header.Number(ColourTableMarker) == tableMarker && file.header.Number(Channels) == 4 &&
               ReadStoredColours(file);
    }
    if (dataKind == pi1Kind) {
        file.coding = Coding::PI1;
        file.colours = 2;
        file.table[1] = {255, 255, 255, 0};
    } else if (dataKind == greysKind) {
        file.coding = Coding::Greys;
        for (const std::uint8_t grey : QuelorLWVal()) file.table[file.colours++].fill(grey);
    } else {
        return false;
    }
    file.table[0] = {254, 254, 253, 254};
    return true;
}

StoredTable StoredColours(const SNGSlw& file) {
    const NGSValueTable values = NgsLWVal();
    StoredTable stored = {0, 0, 255, 255};
    for (std::size_t i = 1; i < file.colours; ++i) {
        std::uint8_t* entry = &stored[i * entrySize];
        entry[1] = static_cast<std::uint8_t>(i);
        entry[2] = 255;
        entry[3] = 0xF0; // and a bit for each ink that is left out
        for (std::size_t ink = 0; ink < 4; ++ink) {
            entry[inksAt + ink] = values[file.table[i][ink]];
            if (entry[inksAt + ink] == 0) entry[3] |= static_cast<std::uint8_t>(1 << ink);
        }
    }
    return stored;
}

bool Complete(SNGSlw& file) {
    if (file.lineEnds.size() < file.height) return false;
    file.header.SetNumber(DataSize, file.lineEnds.back());
    file.header.SetNumber(Colours, static_cast<std::uint32_t>(file.colours));
    NGSNewFile& output = file.output;
    output.Seek(0);
    output.Write(file.header.bytes);
    output.Seek(file.header.Number(LineTableOffset));
    output.Number(std::uint32_t{0}, ByteOrder::BigEndian);
    for (const std::uint32_t end : file.lineEnds) output.Number(end, ByteOrder::BigEndian);
    output.Seek(file.header.Number(ColourTableOffset));
    output.Write(StoredColours(file));
    return output.Keep();
}

// From the right. A length of 0 is followed by one of 16 bits.
template <class Take> bool ForEachStoredRun(SNGSlw& file, Take take) {
    if (file.coding == Coding::Greys) return false;
    const bool packed = file.coding == Coding::PI1;
    for (std::size_t left = file.width; left > 0;) {
        const std::uint8_t first = file.input.Byte();
        std::size_t length = packed ? first & 127 : file.input.Byte();
        if (length == 0) length = file.input.Number<std::uint16_t>(ByteOrder::BigEndian);
        if (length == 0 || length > left) return false;
        take(static_cast<std::uint8_t>(packed ? first >> 7 : first), length);
        left -= length;
    }
    file.input.Skip(packed ? 3 : 4);
    return file.input.ok();
}

} // namespace

void Free(SNGSlw* file) noexcept {
    FreeRecord(file);
}

Owned<SNGSlw> SNGSlw_Open(std::string_view name, NGSImage& image, std::size_t& colours) {
    auto file = MakeOwned<SNGSlw>();
    if (!NGS_Open(file->input, name, file->header, image) || !ReadColours(*file)) return nullptr;
    file->input.Seek(file->header.Number(DataOffset));
    if (!file->input.ok()) return nullptr;
    file->width = static_cast<std::size_t>(image.width);
    colours = file->colours;
    return file;
}

Owned<SNGSlw> SNGSlw_Create(std::string& name, std::int32_t width, std::int32_t height, double resolution) {
    const NGSImage image{width, height, resolution, resolution};
    const NGSName names = SNGSct_CreateName(name, kind.suffix, width, height);
    name = names.fullName;
    auto file = MakeOwned<SNGSlw>();
    if (!file->output.Begin(name, image)) return nullptr;
    file->writing = true;
    file->height = static_cast<std::size_t>(height);

    const std::uint32_t lineTableSize = 4 * static_cast<std::uint32_t>(height) + 4;
    const std::uint32_t coloursAt = blockSize + (lineTableSize + blockSize - 1) / blockSize * blockSize;
    NGSHeader& header = file->header = NGS_NewHeader(kind, names.shortName, image);
    header.SetNumber(LineTableOffset, blockSize);
    header.SetNumber(LineTableSize, lineTableSize);
    header.SetNumber(ColourTableMarker, tableMarker);
    header.SetNumber(ColourTableOffset, coloursAt);
    header.SetNumber(ColourTableSize, sizeof(StoredTable));
    header.SetNumber(DataOffset, coloursAt + blockSize);
    for (const auto& [offset, word] : fixedWords) SNGSct_PutCard32(header.bytes, offset, word);
    if (!file->output.Write(header.bytes) || !file->output.Seek(coloursAt + blockSize)) return nullptr;
    return file;
}

bool SNGSlw_Close(Owned<SNGSlw>& file) {
    const Owned<SNGSlw> closed = std::move(file);
    return closed && (!closed->writing || Complete(*closed));
}

bool SNGSlw_GetScan(SNGSlw& file, std::vector<SQLFRun>& runs) {
    runs.clear();
    const bool whole = ForEachStoredRun(
        file, [&](std::uint8_t index, std::size_t length) { IndexRuns_Append(runs, index, length); });
    whole ? SQLFOps_Mirror(runs) : runs.clear();
    return whole;
}

bool SNGSlw_SkipScan(SNGSlw& file) {
    return ForEachStoredRun(file, [](std::uint8_t, std::size_t) {});
}

void SNGSlw_MatchColor(const SNGSlw& file, std::size_t index, SHypColPixel& colour) {
    if (index < file.colours) std::ranges::copy(file.table[index], colour.begin());
}

void SNGSlw_DefineColor(SNGSlw& file, std::size_t index, const SHypColPixel& colour) {
    if (index >= file.table.size()) return;
    std::copy_n(colour.begin(), 4, file.table[index].begin());
    file.colours = std::max(file.colours, index + 1);
}

bool SNGSlw_PutScan(SNGSlw& file, std::span<const SQLFRun> runs) {
    if (file.lineEnds.size() >= file.height) return false;
    for (auto run = runs.rbegin(); run != runs.rend(); ++run) {
        if (run->length == 0) continue; // it would announce a long one
        file.output.Byte(run->index);
        file.output.Byte(run->length);
    }
    file.output.Fill(4);
    const std::int64_t end = file.output.position() - file.header.Number(DataOffset);
    if (!file.output.ok() || end > std::numeric_limits<std::uint32_t>::max()) return false;
    file.lineEnds.push_back(static_cast<std::uint32_t>(end));
    return true;
}
