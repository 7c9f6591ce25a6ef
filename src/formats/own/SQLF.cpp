// A file is a header of 1024 bytes, 256 colours of 16 bytes, a directory from the top line down, and the
// runs. Numbers have the least significant byte first.
#include "formats/own/SQLF.h"

#include "base/files/BOutIn.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "containers/text/FollowedFile.h"
#include "formats/common/FormatInput.h"
#include "formats/common/FormatOutput.h"
#include "formats/own/StoredResolution.h"
#include "std/base/libbase/WideVectors.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

constinit SQLFError SQLF_qlfError = SQLFError::None;

namespace {

constexpr ByteOrder order = ByteOrder::LittleEndian;
constexpr std::uint16_t magic = 25893;
constexpr std::uint32_t coloursStart = 1024, directoryStart = 5120, entrySize = 6;
constexpr std::int64_t lastOffset = 0xFFFFFFFF;

struct Line {
    std::uint32_t offset = 0;
    std::uint16_t runs = 0;
};

} // namespace

struct SQLF {
    std::string name;
    SQLFInfo info;
    std::uint16_t version = 1; // 0 has no resolution, 2 has sizes of 32 bits
    double linesCMx = 720;
    double linesCMy = 720;
    std::array<std::array<std::uint8_t, SQLF_mostChannels>, 256> colours = {};
    std::vector<Line> lines; // from the top down

    FormatInput input;
    std::vector<SQLFRun> runs;
    FileStamp opened;
    bool coloursChanged = false;

    FormatOutput output;
    bool writing = false;

    std::uint32_t dataStart() const {
        return directoryStart + entrySize * static_cast<std::uint32_t>(info.lines);
    }
    Line line(std::int32_t y) const {
        const auto i = static_cast<std::size_t>(std::int64_t{info.lines} - 1 - y);
        return i < lines.size() ? lines[i] : Line();
    }
};

namespace {

void Fail(const SQLF& file, SQLFError code) {
    SQLF_qlfError = code;
    Messages_SupplyAdditionalInfo(file.name);
    Messages_Error("SQLF", static_cast<std::uint32_t>(code));
}

bool Possible(std::int64_t width, std::int64_t lines, std::int64_t channels) {
    return width >= 0 && width <= SQLF_largestWidth && lines >= 0 && lines <= SQLF_mostLines &&
           channels >= 1 && channels <= SQLF_mostChannels;
}

SQLFError ReadHeader(SQLF& file) {
    FormatInput& input = file.input;
    const auto word = [&] { return input.Number<std::uint16_t>(order); };
    const auto number = [&] { return input.Number<std::uint32_t>(order); };
    if (word() != magic) return input.ok() ? SQLFError::WrongMagic : SQLFError::Inconsistent;
    file.version = word();
    if (file.version > 2) return SQLFError::WrongVersion;
    std::uint32_t width = word(), lines = word();
    const std::uint32_t colours = word(), channels = word();
    const std::array starts = {number(), number(), number()};
    const double x = StoredResolution_Load(number()), y = StoredResolution_Load(number());
    if (file.version > 0) SQLF_PutLineRes(file, x, y);
    if (file.version == 2) {
        width = number();
        lines = number();
    }
    if (!Possible(width, lines, channels) || colours > file.colours.size()) return SQLFError::Inconsistent;
    file.info = {static_cast<std::int32_t>(width), static_cast<std::int32_t>(lines), colours, channels};
    if (starts != std::array{coloursStart, directoryStart, file.dataStart()} ||
        file.dataStart() > input.size())
        return SQLFError::Inconsistent;
    input.Seek(coloursStart);
    return input.Read({&file.colours, sizeof file.colours}) ? SQLFError::None : SQLFError::Inconsistent;
}

void ReadDirectory(SQLF& file) {
    file.lines.resize(static_cast<std::size_t>(file.info.lines));
    std::size_t missing = 0, lastMissing = 0;
    bool sound = true;
    for (std::size_t i = 0; i < file.lines.size(); ++i) {
        Line& line = file.lines[i];
        line = {file.input.Number<std::uint32_t>(order), file.input.Number<std::uint16_t>(order)};
        if (line.runs == 0) {
            ++missing;
            lastMissing = file.lines.size() - 1 - i;
            if (i > 0) line = file.lines[i - 1];
        }
        sound = sound && line.runs > 0 && line.offset >= file.dataStart();
    }
    if (!sound) Fail(file, SQLFError::Inconsistent);
    if (missing == 0) return;
    std::string text;
    Messages_GetMsg("SQLF", 101, text);
    BOutIn_WriteStringLn(BFileIO_StdErr(), SPrintf_Format(text, missing));
    Messages_GetMsg("SQLF", 102, text);
    BOutIn_WriteStringLn(BFileIO_StdErr(), SPrintf_Format(text, lastMissing, file.lines.size()));
}

void WriteHeader(const SQLF& file, FormatOutput& output) {
    const auto width = static_cast<std::uint32_t>(file.info.width),
               lines = static_cast<std::uint32_t>(file.info.lines);
    for (const std::size_t word : std::initializer_list<std::size_t>{magic, file.version, width, lines,
                                                                     file.info.colours, file.info.channels}) {
        output.Number(static_cast<std::uint16_t>(word), order);
    }
    for (const std::uint32_t number :
         {coloursStart, directoryStart, file.dataStart(), StoredResolution_Store(file.linesCMx),
          StoredResolution_Store(file.linesCMy)}) {
        output.Number(number, order);
    }
    if (file.version == 2) {
        output.Number(width, order);
        output.Number(lines, order);
    }
    output.Seek(coloursStart);
    output.Write({&file.colours, sizeof file.colours});
}

void Finish(SQLF& file) {
    FormatOutput& output = file.output;
    if (std::exchange(file.writing, false)) {
        const bool whole = std::ssize(file.lines) == file.info.lines;
        file.lines.resize(static_cast<std::size_t>(file.info.lines));
        output.Seek(0);
        WriteHeader(file, output);
        for (const Line& line : file.lines) {
            output.Number(line.offset, order);
            output.Number(line.runs, order);
        }
        if (!output.Close()) return Fail(file, SQLFError::CannotAccess);
        if (!whole) Fail(file, SQLFError::LinesMissing);
    } else if (std::exchange(file.coloursChanged, false) && !file.opened.IsOutdated(file.name)) {
        ErrorLevel level;
        if (output.Take(BFileIO_Open(file.name, FileAccessMode::ReadWrite))) WriteHeader(file, output);
        const bool written = output.ok() && output.Close();
        level.Catch();
        if (!written) Fail(file, SQLFError::CannotAccess);
    }
}

WIDE_VECTORS std::uint32_t PixelsOf(const SQLFRun* runs, std::size_t count) {
    std::uint32_t pixels = 0;
    for (std::size_t i = 0; i < count; ++i) pixels += LoadNumber<std::uint16_t>(runs + i, order) >> 8;
    return pixels;
}

// take(index, from, length) for the runs of a span, counted from its start.
template <class Take>
void ForEachRun(SQLF& file, std::int32_t x, std::int32_t y, std::int32_t count, bool inColours, Take take) {
    if (x < 0 || count < 0 || count > file.info.width - x) return Fail(file, SQLFError::Inconsistent);
    SQLF_ForEachRun(SQLF_GetRuns(file, y), x, count, [&](const SQLFRun& run, std::size_t from) {
        if (SQLF_qlfError != SQLFError::None) return;
        if (inColours && run.index >= file.info.colours) return Fail(file, SQLFError::NoSuchColour);
        take(run.index, from, std::size_t{run.length});
    });
}

} // namespace

void Free(SQLF* file) noexcept {
    const SQLFError error = SQLF_qlfError;
    const ErrorLevel level;
    Finish(*file);
    SQLF_qlfError = error;
    FreeRecord(file);
}

Owned<SQLF> SQLF_Open(std::string_view name, SQLFInfo& info) {
    SQLF_qlfError = SQLFError::None;
    auto file = MakeOwned<SQLF>();
    file->name = name;
    file->opened = FileStamp::Of(name);
    ErrorLevel level;
    const bool opened = file->input.Open(name);
    level.Catch();
    const SQLFError error = opened ? ReadHeader(*file) : SQLFError::CannotAccess;
    if (error != SQLFError::None) {
        opened ? Messages_Error("SQLF", static_cast<std::uint32_t>(error)) : SFilMisc_ExplainReading(name);
        Fail(*file, SQLFError::CannotAccess);
        return nullptr;
    }
    ReadDirectory(*file);
    info = file->info;
    return file;
}

Owned<SQLF> SQLF_Create(std::string_view name, std::int32_t width, std::int32_t lines,
                        std::int32_t channels) {
    SQLF_qlfError = SQLFError::None;
    auto file = MakeOwned<SQLF>();
    file->name = name;
    file->info = {width, lines, 0, static_cast<std::size_t>(channels)};
    const bool possible = Possible(width, lines, channels);
    if (!possible || !file->output.Create(name)) {
        Fail(*file, possible ? SQLFError::CannotAccess : SQLFError::Inconsistent);
        return nullptr;
    }
    file->version = std::max(width, lines) < 65536 ? 1 : 2;
    file->writing = true;
    file->output.Seek(file->dataStart());
    return file;
}

void SQLF_Close(Owned<SQLF>& file) {
    SQLF_qlfError = SQLFError::None;
    if (file) Finish(*file);
    file = nullptr;
}

void SQLF_GetLineRes(const SQLF& file, double& x, double& y) {
    x = file.linesCMx;
    y = file.linesCMy;
}

void SQLF_PutLineRes(SQLF& file, double x, double y) {
    file.linesCMx = x;
    file.linesCMy = y;
}

void SQLF_MatchColor(const SQLF& file, std::size_t index, SHypColPixel& colour) {
    SQLF_qlfError = SQLFError::None;
    if (index >= file.info.colours) return Fail(file, SQLFError::NoSuchColour);
    std::copy_n(file.colours[index].begin(), file.info.channels, colour.begin());
}

void SQLF_DefineColor(SQLF& file, std::size_t index, const SHypColPixel& colour) {
    SQLF_qlfError = SQLFError::None;
    if (index >= file.colours.size()) return Fail(file, SQLFError::NoSuchColour);
    const auto values = std::span(colour).first(file.info.channels);
    if (index < file.info.colours && std::equal(values.begin(), values.end(), file.colours[index].begin()))
        return;
    std::ranges::copy(values, file.colours[index].begin());
    file.info.colours = std::max(file.info.colours, index + 1);
    file.coloursChanged = !file.writing;
}

std::size_t SQLF_GetRunCount(const SQLF& file, std::int32_t y) {
    SQLF_qlfError = SQLFError::None;
    return file.line(y).runs;
}

std::size_t SQLF_GetMaxRuns(const SQLF& file) {
    SQLF_qlfError = SQLFError::None;
    return file.lines.empty() ? 0 : std::ranges::max(file.lines, {}, &Line::runs).runs;
}

std::span<const SQLFRun> SQLF_GetRuns(SQLF& file, std::int32_t y) {
    SQLF_qlfError = SQLFError::None;
    const Line line = file.line(y);
    const std::size_t bytes = line.runs * sizeof(SQLFRun);
    if (line.offset >= file.dataStart() && std::cmp_less_equal(line.offset + bytes, file.input.size())) {
        if (file.runs.size() < line.runs) file.runs.resize(line.runs);
        file.input.Seek(line.offset);
        if (file.input.Read({file.runs.data(), bytes}) &&
            std::cmp_equal(PixelsOf(file.runs.data(), line.runs), file.info.width)) {
            return {file.runs.data(), line.runs};
        }
    }
    Fail(file, SQLFError::Inconsistent);
    return {};
}

void SQLF_GetScan(SQLF& file, std::int32_t x, std::int32_t y, std::int32_t count,
                  std::span<std::uint8_t> pixels) {
    const std::size_t channels = file.info.channels;
    if (std::cmp_greater(count, pixels.size() / channels)) return Fail(file, SQLFError::Inconsistent);
    ForEachRun(file, x, y, count, true, [&](std::uint8_t index, std::size_t from, std::size_t length) {
        for (std::size_t i = from; i < from + length; ++i)
            std::copy_n(file.colours[index].begin(), channels, &pixels[i * channels]);
    });
}

void SQLF_GetScans(SQLF& file, std::int32_t x, std::int32_t y, std::int32_t count, const ChannelSet& set,
                   std::span<std::uint8_t* const> arrays) {
    const bool inColours = !set.empty();
    ForEachRun(file, x, y, count, inColours, [&](std::uint8_t index, std::size_t from, std::size_t length) {
        for (std::size_t c = 0, next = 0; c < file.info.channels && next < arrays.size(); ++c) {
            if (inColours ? set.has(c) : c == 0)
                std::fill_n(arrays[next++] + from, length, inColours ? file.colours[index][c] : index);
        }
    });
}

void SQLF_PutRuns(SQLF& file, std::span<const SQLFRun> runs) {
    SQLF_qlfError = SQLFError::None;
    const std::int64_t offset = file.output.position();
    if (!file.writing || std::ssize(file.lines) == file.info.lines || runs.size() > SQLF_mostRuns ||
        std::cmp_greater(runs.size_bytes(), lastOffset - offset)) {
        return Fail(file, SQLFError::Inconsistent);
    }
    if (!file.output.Write({runs.data(), runs.size_bytes()})) return Fail(file, SQLFError::CannotAccess);
    file.lines.push_back({static_cast<std::uint32_t>(offset), static_cast<std::uint16_t>(runs.size())});
}
