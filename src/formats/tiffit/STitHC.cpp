// A run is a length of 16 bits, high byte first, and a byte for each ink. Each line begins and ends with one
// of length 0.
#include "formats/tiffit/STitHC.h"

#include "formats/tiffit/STitPlace.h"

struct STitHC {
    std::string name;
    bool reading = false;
    TitReader reader; // has the byte order of a new file, too
    FormatOutput output;
    TitTagList tags;
    std::size_t channels = 0;
    std::array<std::uint8_t, 256> readLUT = {};
    Placement page;
    std::int32_t row = 0;      // of the page, the next to be read
    std::int32_t nextLine = 0; // of the file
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
    file->name = name;
    file->reading = true;
    if (!STitHDR_OpenImage(file->reader, name, options.dump, TitVariant::HC, section, file->tags))
        return nullptr;
    image = STitHDR_ImageOf(file->tags);
    if (!STitPlace_Into(file->page, name, options, TitVariant::HC, STitHDR_largestLinework, image))
        return STitHDR_Fail(section, 1, name);
    file->channels = static_cast<std::size_t>(image.channels);
    file->row = image.height - 1;
    InitReadLUT(*file);
    file->reader.input.Seek(static_cast<std::int64_t>(STitHDR_Value(file->tags, TIFFTAG_STRIPOFFSETS)));
    return file;
}

Owned<STitHC> STitHC_Create(std::string_view name, const TitImage& image, const TitCoding& coding) {
    if (!STitHDR_Fits(image, STitHDR_largestLinework)) return STitHDR_Fail(section, 1, name);
    auto file = MakeOwned<STitHC>();
    file->name = name;
    file->reader.order = coding.order;
    file->channels = static_cast<std::size_t>(image.channels);
    file->page = {image.width, image.height, image.width, image.height};
    file->tags = STitHDR_ImageTags(image, coding.colours, COMPRESSION_IT8MP);
    STitHDR_AddTag(file->tags, STitHDR_CreateTag(TIFFTAG_IT8TRANSPARENCYINDICATOR, TIFF_BYTE, {1}));
    if (!file->output.Create(name) || !file->output.Write(STitHDR_WriteTags(coding.order, file->tags)))
        return nullptr;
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
                     for (std::size_t c = 0; c < file.channels; ++c) {
                         const std::uint8_t value = scan.channels[c][entry];
                         output.Byte(value == 255
                                         ? 0
                                         : std::max<std::uint8_t>(value, 1)); // the file's 0 is transparent
                     }
                 });
    return output.Fill(2 + file.channels);
}
