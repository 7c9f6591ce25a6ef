// A run is a length of 16 bits, high byte first, and a byte for each ink. Each line begins and ends with one
// of length 0.
#include "formats/tiffit/STitHC.h"

#include "formats/tiffit/TitRunFile.h"

struct STitHC : TitRunFile {
    std::array<std::uint8_t, 256> readLUT = {};
};

namespace {

constexpr std::string_view section = "STitHC";
constexpr std::size_t longestRun = 65500;

using Colour = std::array<std::uint8_t, STitHDR_mostChannels>;

void InitReadLUT(STitHC& file) {
    const TitDotRange range = STitHDR_DotRange(file.tags);
    for (int i = 0; i < 256; ++i) {
        const double value = range.plain() ? i : std::max(range.Lightness(i) + 0.5, 0.0) + 0.5;
        file.readLUT[i] = static_cast<std::uint8_t>(std::min(value, 254.0));
    }
    if (STitHDR_Integer(file.tags, TIFFTAG_IT8TRANSPARENCYINDICATOR) == 1) file.readLUT[0] = 255;
}

// The file's 0 is transparent.
std::uint8_t Stored(std::uint8_t value) {
    return value == 255 ? 0 : std::max<std::uint8_t>(value, 1);
}

std::int32_t ReadRun(STitHC& file, Colour& colour) {
    FormatInput& input = file.reader.input;
    const std::int32_t high = input.Byte(), low = input.Byte();
    for (std::size_t c = 0; c < file.channels; ++c) colour[c] = file.readLUT[input.Byte()];
    return high << 8 | low;
}

bool ReadLine(STitHC& file, TitPlacedRuns* runs) {
    Colour colour;
    if (ReadRun(file, colour) != 0) return false;
    for (std::int32_t left = file.page.ownWidth; left > 0;) {
        const std::int32_t length = ReadRun(file, colour);
        if (length == 0) return false;
        if (runs) runs->Put(static_cast<std::size_t>(length), colour.data());
        left -= length;
    }
    return ReadRun(file, colour) == 0 && file.reader.input.ok();
}

} // namespace

void Free(STitHC* file) noexcept {
    FreeRecord(file);
}

Owned<STitHC> STitHC_Open(std::string_view name, const TitOpenOptions& options, TitImage& image) {
    auto file = MakeOwned<STitHC>();
    if (!STitHDR_OpenImage(file->reader, name, options, TitVariant::HC, section, file->tags)) return nullptr;
    image = STitHDR_ImageOf(file->tags);
    if (!file->BeginReading(name, options, TitVariant::HC, image)) return STitHDR_Fail(section, 1, name);
    InitReadLUT(*file);
    return file;
}

Owned<STitHC> STitHC_Create(std::string_view name, const TitImage& image, const TitCoding& coding) {
    if (!STitHDR_Fits(image, STitHDR_largestLinework)) return STitHDR_Fail(section, 1, name);
    auto file = MakeOwned<STitHC>();
    file->LayOut(name, image, coding, COMPRESSION_IT8MP);
    STitHDR_AddTag(file->tags, STitHDR_CreateTag(TIFFTAG_IT8TRANSPARENCYINDICATOR, TIFF_BYTE, {1}));
    if (!file->BeginWriting()) return nullptr;
    return file;
}

bool STitHC_Close(Owned<STitHC>& handle) {
    const Owned<STitHC> file = std::move(handle);
    return !file || file->reading || STitHDR_CloseStrip(file->output, file->reader.order, file->tags);
}

std::string STitHC_GetName(const STitHC* file) {
    return file ? file->name : "";
}

bool STitHC_ReadScan(STitHC& file, SScan& scan) {
    Colour blank;
    blank.fill(255);
    TitPlacedRuns runs(scan, static_cast<std::int32_t>(file.channels), file.page, 0, file.page.width,
                       blank.data());
    bool done = file.reading && file.row >= 0;
    const std::int32_t line = done ? file.page.LineOf(file.row--) : -1;
    for (; done && file.nextLine <= line; ++file.nextLine) {
        done = ReadLine(file, file.nextLine == line ? &runs : nullptr); // others lie above the page
        if (!done) STitHDR_Fail(section, 5, file.name);
    }
    runs.Finish();
    if (!done) scan.length = scan.entries = 0;
    return done;
}

bool STitHC_WriteScan(STitHC& file, const SScan& scan) {
    if (std::cmp_less(scan.channelCount, file.channels)) return false;
    FormatOutput& output = file.output;
    output.Fill(2 + file.channels);
    Runs_ForEach(scan, file.channels, static_cast<std::size_t>(file.page.width), longestRun,
                 [&](std::size_t entry, std::size_t length) {
                     output.Byte(static_cast<std::uint8_t>(length >> 8));
                     output.Byte(static_cast<std::uint8_t>(length));
                     for (std::size_t c = 0; c < file.channels; ++c)
                         output.Byte(Stored(scan.channels[c][entry]));
                 });
    return output.Fill(2 + file.channels);
}
