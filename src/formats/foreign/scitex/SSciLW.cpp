#include "formats/foreign/scitex/SSciLW.h"

#include "base/files/SFilMisc.h"
#include "base/messages/Debug.h"
#include "formats/common/IndexRuns.h"
#include "formats/foreign/scitex/SciFile.h"

#include <bitset>

constinit bool SSciLW_done = false;

namespace {

using Colour = std::array<std::uint8_t, SciFile_mostChannels>;

} // namespace

struct SSciLW {
    bool reading = false;
    SSciLWFlags flags = SSciLWFlags::Used;
    std::size_t width = 0, channels = 0;
    std::array<Colour, 256> table = {};             // by the file's numbers
    std::array<std::uint8_t, 256> translation = {}; // from those to the indices that are read
    FormatInput input;
    FormatOutput output;
};

namespace {

void Trace(std::uint8_t number, std::uint8_t flags, const Colour& colour) {
    Debug_WriteCard(number, 3);
    Debug_WriteString("   " + std::bitset<8>(flags).to_string() + "   ");
    for (const std::uint8_t value : colour) Debug_WriteCard(value, 4);
    Debug_WriteLn();
}

// 255 is left for the flags.
Colour AsRead(Colour colour) {
    for (std::uint8_t& value : colour) value = std::min<std::uint8_t>(value, 254);
    return colour;
}

// By as little as can be.
std::uint8_t Moved(std::uint8_t value) {
    return static_cast<std::uint8_t>(value + (value <= 126 ? 1 : -1));
}

void ReadColour(SSciLW& file) {
    const std::uint8_t number = file.input.Byte(), flags = file.input.Byte();
    Colour& colour = file.table[number];
    file.input.Read(colour);
    colour = AsRead(colour);
    const bool background = std::equal(colour.data(), colour.data() + file.channels, file.table[0].data());

    const auto near = [&](std::size_t ink, int value) { return std::abs(colour[ink] - value) <= 1; };
    if (file.flags == SSciLWFlags::Unused && near(0, 8) && near(1, 5) && near(2, 3) && near(3, 0))
        colour[0] = colour[1] = colour[2] = 255; // the black that overprints
    if (background) colour[2] = Moved(colour[2]);
    for (std::size_t ink = 0; ink < 4 && file.flags == SSciLWFlags::Used; ++ink) {
        if (flags & 128 >> ink) colour[ink] = 255;
    }
    if (Debug_debug) Trace(number, flags, colour);
}

bool StandsForTransparent(const Colour& colour) {
    const std::uint8_t grey = colour[0], black = colour[3];
    if (colour[1] != grey || colour[2] != grey) return false;
    return grey < 254 ? black == grey || black == 254 : grey == 254 && black == 171;
}

void ReadTable(SSciLW& file, std::size_t entries) {
    file.table[0].fill(255);
    for (std::size_t i = 0; i < entries; ++i) ReadColour(file);
    if (Debug_debug) Debug_WriteLn();
    for (std::size_t i = 1; i <= entries; ++i) {
        if (file.flags == SSciLWFlags::Used || !StandsForTransparent(file.table[i]))
            file.translation[i] = static_cast<std::uint8_t>(i);
    }
}

bool WriteTable(SSciLW& file) {
    file.output.Seek(SciFile_headerSize);
    for (std::size_t number = 1; number < file.table.size(); ++number) {
        std::uint8_t flags = number == 1 ? 255 : 0;
        for (std::size_t ink = 0; ink < 8 && file.flags == SSciLWFlags::Used; ++ink) {
            if (file.table[number][ink] == 255) flags |= static_cast<std::uint8_t>(128 >> ink);
        }
        file.output.Byte(static_cast<std::uint8_t>(number));
        file.output.Byte(flags);
        file.output.Write(file.table[number]);
    }
    return file.output.ok();
}

// A line opens with two bytes and any number of zeros, and ends with two zeros.
template <class Take> bool ForEachStoredRun(FormatInput& input, Take take) {
    input.Skip(2);
    std::uint8_t number = 0;
    while (number == 0 && input.ok()) number = input.Byte();
    for (std::uint8_t length = input.Byte(); (number != 0 || length != 0) && input.ok();) {
        take(number, length);
        number = input.Byte();
        length = input.Byte();
    }
    return input.ok();
}

} // namespace

void Free(SSciLW* file) noexcept {
    FreeRecord(file);
}

Owned<SSciLW> SSciLW_Open(std::string_view name, std::int64_t headerOffset, SSciLWFlags flags,
                          SciImage& image, std::size_t& colours) {
    SSciLW_done = false;
    const std::string_view suffix = SFilMisc_SuffixOf(name);
    const SciPlace place = suffix == ".xlw" || suffix == ".Xlw" ? SciPlace::Disk : SciPlace::PlainFile;
    auto file = MakeOwned<SSciLW>();
    std::uint8_t entries = 0;
    if (!SciFile_Open(file->input, name, place, headerOffset) ||
        !SciFile_ReadHeader(file->input, SciFileType::LW, image, entries)) {
        return nullptr;
    }
    file->reading = true;
    file->flags = flags;
    file->width = static_cast<std::size_t>(image.width);
    file->channels = static_cast<std::size_t>(image.channels);
    ReadTable(*file, entries);
    colours = entries + 1u;
    SSciLW_done = file->input.ok();
    return SSciLW_done ? std::move(file) : nullptr;
}

Owned<SSciLW> SSciLW_Create(std::string_view path, std::string_view name, const SciImage& image,
                            SSciLWFlags flags) {
    auto file = MakeOwned<SSciLW>();
    file->flags = flags;
    file->channels = static_cast<std::size_t>(image.channels);
    for (Colour& colour : file->table) colour.fill(127);
    SSciLW_done = SciFile_Create(file->output, path, name, SciFileType::LW, image, SSciLW_mostColours) &&
                  WriteTable(*file);
    return SSciLW_done ? std::move(file) : nullptr;
}

bool SSciLW_Close(Owned<SSciLW>& file) {
    SSciLW_done = file && (file->reading || (WriteTable(*file) && file->output.Close()));
    file = nullptr;
    return SSciLW_done;
}

// Other systems write lines that are too long or too short: they are cut, or their last run is made longer.
bool SSciLW_Read(SSciLW& file, std::vector<SQLFRun>& runs) {
    runs.clear();
    std::size_t left = file.width;
    std::uint8_t index = 0;
    SSciLW_done = ForEachStoredRun(file.input, [&](std::uint8_t number, std::size_t length) {
        index = file.translation[number];
        length = std::min(length, left);
        IndexRuns_Append(runs, index, length);
        left -= length;
    });
    if (!SSciLW_done) index = 0;
    if (!runs.empty() && runs.back().index == index) {
        left += runs.back().length;
        runs.pop_back();
    }
    IndexRuns_Append(runs, index, left);
    return SSciLW_done;
}

bool SSciLW_Skip(SSciLW& file) {
    return SSciLW_done = ForEachStoredRun(file.input, [](std::uint8_t, std::size_t) {});
}

void SSciLW_MatchColor(const SSciLW& file, std::uint8_t index, SHypColPixel& colour) {
    std::copy_n(file.table[index].begin(), file.channels, colour.begin());
    SSciLW_done = true;
}

void SSciLW_DefineColor(SSciLW& file, std::size_t index, const SHypColPixel& colour, SSciLWFlags readers) {
    if (file.reading || index >= SSciLW_mostColours) return;
    Colour& stored = file.table[index + 1];
    std::copy_n(colour.begin(), file.channels, stored.begin());
    const Colour read = AsRead(stored);
    if (readers == SSciLWFlags::Unused && StandsForTransparent(read)) stored[2] = Moved(read[2]);
}

bool SSciLW_Write(SSciLW& file, std::span<const SQLFRun> runs) {
    file.output.Fill(2);
    for (const SQLFRun& run : runs) {
        file.output.Byte(static_cast<std::uint8_t>(run.index % SSciLW_mostColours + 1));
        file.output.Byte(run.length);
    }
    return SSciLW_done = file.output.Fill(2);
}
