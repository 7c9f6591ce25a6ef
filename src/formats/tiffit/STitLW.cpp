// A line is two zeros, pairs of a colour's number and a length, and two zeros. The length 0 announces one of
// 16 bits, high byte first.
//
// A colour has 20 bytes: 0, its number, 16 bits for the inks that are transparent, and 16 inks.
#include "formats/tiffit/STitLW.h"

#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "containers/text/FollowedFile.h"
#include "formats/tiffit/TitRunFile.h"

#include <cmath>

struct STitLW : TitRunFile {
    bool swapYC = false;
    SImageLUT lut = {};
    std::size_t colours = 0;
    FileStamp opened;
    bool lutChanged = false;
    std::uint32_t repeats = 0;
};

struct STitLWLineDir {
    STitLW& file;
    std::vector<std::int64_t> starts{}; // from the top, as far as the file goes
};

namespace {

constexpr std::string_view section = "STitLW";
constexpr std::size_t entrySize = 20, firstInk = 4;
constexpr std::uint8_t blank = 0;

std::size_t ChannelOfInk(const STitLW& file, std::size_t ink) {
    return file.swapYC && (ink == 0 || ink == 2) ? 2 - ink : ink;
}

std::vector<double>& TableOf(STitLW& file) {
    return STitHDR_SearchTag(file.tags, TIFFTAG_IT8COLORTABLE)->values;
}

void TakeColours(STitLW& file, std::string_view sequence) {
    file.swapYC = sequence.starts_with("ymc") || sequence.starts_with("YMC");
}

void Log(auto first, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) Debug_WriteCard(static_cast<std::uint32_t>(first[i]), 4);
    Debug_WriteLn();
}

// Some programs number their colours, others don't care to.
void InitLUT(STitLW& file) {
    const std::vector<double>& table = TableOf(file);
    const TitDotRange range = STitHDR_DotRange(file.tags);
    file.colours = std::min(table.size() / entrySize, file.lut.size());
    const auto numbered = [&](std::size_t i) { return table[i * entrySize + 1] == static_cast<double>(i); };
    bool normal = true;
    for (std::size_t i = 1; i < file.colours; ++i)
        normal = normal && (numbered(i) || table[i * entrySize + 1] == 0);

    for (std::size_t i = 0; i < file.colours; ++i) {
        const double* entry = &table[i * entrySize];
        if (Debug_debug) Log(entry, entrySize);
        if (normal ? !numbered(i) : i > 0 && std::count(entry, entry + entrySize, 0.0) == entrySize) continue;
        const unsigned mask = static_cast<unsigned>(entry[2]) << 8 | static_cast<unsigned>(entry[3]);
        for (std::size_t ink = 0; ink < file.channels; ++ink) {
            const double value =
                std::clamp(range.Lightness(static_cast<int>(entry[firstInk + ink])), 0.0, 254.0);
            file.lut[i][ChannelOfInk(file, ink)] =
                (mask >> ink & 1) != 0 ? 255 : static_cast<std::uint8_t>(value + 0.5);
        }
    }
    for (std::size_t i = 0; Debug_debug && i < 16; ++i) Log(file.lut[i].data(), 16);
}

// Colour 0, and every colour like it, is wholly transparent.
void AddLUT(STitLW& file) {
    std::vector<double>& table = TableOf(file);
    const TitDotRange range = STitHDR_DotRange(file.tags);
    for (std::size_t i = 0; i < std::min(file.colours, table.size() / entrySize); ++i) {
        double* entry = &table[i * entrySize];
        unsigned opaque = 0;
        bool background = true;
        for (std::size_t ink = 0; ink < file.channels; ++ink) {
            const std::uint8_t value = file.lut[i][ChannelOfInk(file, ink)];
            background = background && value == file.lut[0][ChannelOfInk(file, ink)];
            opaque |= unsigned{value < 255} << ink;
            entry[firstInk + ink] =
                std::min(std::round(range.low + (255 - value) * (range.high - range.low) / 255), 255.0);
        }
        const unsigned mask = background ? 0xFFFF : 0xFFFF ^ opaque;
        entry[1] = static_cast<double>(i);
        entry[2] = mask >> 8;
        entry[3] = mask & 255;
    }
}

// Hands on the runs of the line where the file stands. A run of no pixels ends it at once, with the answer
// FALSE; unless its number is 0, that asks for so many repeats.
template <class Take> bool DecodeLine(STitLW& file, std::uint32_t& repeats, Take take) {
    FormatInput& input = file.reader.input;
    input.Skip(2);
    for (std::int32_t left = file.page.ownWidth; left > 0;) {
        const std::uint8_t index = input.Byte();
        std::int32_t length = input.Byte();
        if (length == 0) length = input.Number<std::uint16_t>(ByteOrder::BigEndian);
        if (length == 0) {
            repeats = index;
            return false;
        }
        take(static_cast<std::size_t>(length), &index);
        left -= length;
    }
    return true;
}

void LogLine(const STitLW& file, std::string_view text, std::size_t line) {
    if (!Debug_debug) return;
    Debug_WriteString(text);
    Debug_WriteIntLn(file.page.ownHeight - 1 - static_cast<std::int32_t>(line), 0);
}

bool Delivered(SScan& scan, bool done) {
    if (!done) scan.length = scan.entries = 0;
    return done;
}

bool ReadLine(STitLW& file, std::int32_t line, TitPlacedRuns& runs) {
    FormatInput& input = file.reader.input;
    bool whole = true;
    while (whole && file.repeats == 0 && file.nextLine <= line) {
        const bool wanted = file.nextLine++ == line; // others lie above the page
        whole = DecodeLine(file, file.repeats, [&](std::size_t length, const std::uint8_t* index) {
            if (wanted) runs.Put(length, index);
        });
        if (whole) input.Skip(std::min<std::int64_t>(2, input.left()));
    }
    file.nextLine = line + 1;
    if (file.repeats == 0) return whole && input.ok();
    --file.repeats;
    STitHDR_Fail(section, 1, file.name);
    return false;
}

bool StoreChangedTable(STitLW& file) {
    if (file.opened.IsOutdated(file.name)) return true;
    ErrorLevel quiet;
    const bool writable = file.output.Take(BFileIO_OpenLargeFile(file.name, FileAccessMode::ReadWrite));
    quiet.Catch();
    if (!writable) {
        SImage_imgError = imgOpenFailed; // not raised: viewers recolour what they can't write
        return true;
    }
    return STitHDR_UpdateTag(file.output, file.reader.order,
                             *STitHDR_SearchTag(file.tags, TIFFTAG_IT8COLORTABLE)) &&
           file.output.Close();
}

} // namespace

void Free(STitLW* file) noexcept {
    FreeRecord(file);
}

Owned<STitLW> STitLW_Open(std::string_view name, const TitOpenOptions& options, TitImage& image) {
    auto file = MakeOwned<STitLW>();
    file->opened = FileStamp::Of(name);
    if (!STitHDR_OpenImage(file->reader, name, options, TitVariant::LW, section, file->tags)) return nullptr;
    const TitTag* named = STitHDR_SearchTag(file->tags, TIFFTAG_IT8COLORSEQUENCE);
    const std::string sequence = named ? STitHDR_TagAssign(named).substr(0, 128) : "CMYK";
    image = STitHDR_ImageOf(file->tags);
    image.channels =
        STitHDR_Integer(file->tags, TIFFTAG_NUMBEROFINKS, static_cast<std::int32_t>(sequence.size()));
    if (!file->BeginReading(name, options, TitVariant::LW, image)) return STitHDR_Fail(section, 1, name);
    const TitTag* table = STitHDR_SearchTag(file->tags, TIFFTAG_IT8COLORTABLE);
    if (!table || table->type != TIFF_BYTE) return nullptr;

    TakeColours(*file, sequence);
    InitLUT(*file);
    return file;
}

Owned<STitLW> STitLW_Create(std::string_view name, const TitImage& image, const TitCoding& coding) {
    if (!STitHDR_Fits(image, STitHDR_largestLinework)) return STitHDR_Fail(section, 1, name);
    auto file = MakeOwned<STitLW>();
    file->LayOut(name, image, coding, COMPRESSION_IT8LW);
    file->colours = file->lut.size();
    file->lut[0].fill(254);
    TakeColours(*file, coding.colours);
    STitHDR_AddShortOrLongTag(file->tags, TIFFTAG_SAMPLESPERPIXEL, TIFF_SHORT, 1);
    STitHDR_AddTag(file->tags, STitHDR_CreateTag(TIFFTAG_IT8COLORTABLE, TIFF_BYTE,
                                                 std::vector<double>(file->colours * entrySize)));
    AddLUT(*file);
    if (!file->BeginWriting()) return nullptr;
    return file;
}

bool STitLW_Close(Owned<STitLW>& handle) {
    const Owned<STitLW> file = std::move(handle);
    if (!file) return true;
    if (file->reading) return !file->lutChanged || StoreChangedTable(*file);
    return STitHDR_CloseStrip(file->output, file->reader.order, file->tags);
}

std::string STitLW_GetName(const STitLW* file) {
    return file ? file->name : "";
}

void STitLW_GetLUT(const STitLW& file, SImageLUT& lut, std::size_t& colours) {
    lut = file.lut;
    colours = file.colours;
}

void STitLW_PutLUT(STitLW& file, const SImageLUT& lut, std::size_t colours) {
    file.lut = lut;
    file.colours = std::min(colours, lut.size());
    AddLUT(file);
    file.lutChanged = true;
    if (!file.reading)
        STitHDR_UpdateTag(file.output, file.reader.order,
                          *STitHDR_SearchTag(file.tags, TIFFTAG_IT8COLORTABLE));
}

bool STitLW_WriteIndexScan(STitLW& file, const SScan& scan) {
    FormatOutput& output = file.output;
    output.Fill(2);
    Runs_ForEach(scan, 1, static_cast<std::size_t>(file.page.width), 255,
                 [&](std::size_t entry, std::size_t length) {
                     output.Byte(scan.channels[0][entry]);
                     output.Byte(static_cast<std::uint8_t>(length));
                 });
    return output.Fill(2);
}

bool STitLW_ReadIndexScan(STitLW& file, SScan& scan) {
    if (!file.reading || file.row < 0) return Delivered(scan, false);
    TitPlacedRuns runs(scan, 1, file.page, 0, file.page.width, &blank);
    const std::int32_t line = file.page.LineOf(file.row--);
    const bool done = line < 0 || ReadLine(file, line, runs);
    runs.Finish();
    return Delivered(scan, done);
}

void Free(STitLWLineDir* directory) noexcept {
    FreeRecord(directory);
}

Owned<STitLWLineDir> STitLW_CreateLineDir(STitLW& file) {
    if (!file.reading) return nullptr;
    auto directory = MakeOwned<STitLWLineDir>(file);
    const std::vector<double>& strips = STitHDR_SearchTag(file.tags, TIFFTAG_STRIPOFFSETS)->values;
    if (STitHDR_HasLineStrips(file.tags)) {
        directory->starts.assign(strips.begin(), strips.end());
        return directory;
    }
    FormatInput& input = file.reader.input;
    input.Seek(static_cast<std::int64_t>(strips[0]));
    for (std::size_t line = 0; std::cmp_less(line, file.page.ownHeight) && input.left() > 0; ++line) {
        directory->starts.push_back(input.position());
        std::uint32_t repeats = 0;
        if (!DecodeLine(file, repeats, [](std::size_t, const std::uint8_t*) {}))
            LogLine(file, "Illegal run length 0 in line ", line);
        for (int i = 0; i < 2 && input.left() > 0; ++i) {
            if (input.Byte() != 0) LogLine(file, "Illegal line end code in line ", line);
        }
    }
    return directory;
}

bool STitLW_GetIndexScan(STitLWLineDir& directory, std::int32_t x, std::int32_t y, std::int32_t count,
                         SScan& scan) {
    STitLW& file = directory.file;
    if (x < 0 || y < 0 || y >= file.page.height || count < 0 || count > file.page.width - x)
        return Delivered(scan, false);
    TitPlacedRuns runs(scan, 1, file.page, x, count, &blank);
    const std::int32_t line = file.page.LineOf(y);
    bool done = line < std::ssize(directory.starts);
    if (done && line >= 0) {
        std::uint32_t repeats = 0;
        file.reader.input.Seek(directory.starts[static_cast<std::size_t>(line)]);
        done = DecodeLine(file, repeats,
                          [&](std::size_t length, const std::uint8_t* index) { runs.Put(length, index); }) &&
               file.reader.input.ok();
    }
    runs.Finish();
    return Delivered(scan, done);
}

void STitLW_DestroyLineDir(Owned<STitLWLineDir>& directory) {
    directory = nullptr;
}
