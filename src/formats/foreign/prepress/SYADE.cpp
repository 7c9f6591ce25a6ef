#include "formats/foreign/prepress/SYADE.h"

#include "base/files/SFilMisc.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/process/Utility.h"
#include "base/texts/SPrintf.h"
#include "formats/common/FormatInput.h"
#include "formats/common/FormatOutput.h"
#include "formats/common/Runs.h"

#include <algorithm>
#include <vector>

constinit SYADEError SYADE_yadeError = SYADEError::None;

namespace {

using enum SYADEError;

constexpr ByteOrder order = ByteOrder::LittleEndian;
constexpr std::int32_t ctKind = 200, lwKind = 310;
constexpr std::int64_t blockSize = 1024, chunkHead = 16;
constexpr std::size_t longestRun = 65534;

using Colour = std::array<std::uint8_t, 4>;
using Header = std::array<std::uint8_t, blockSize>;
enum Field : std::size_t {
    secondKind = 4,
    kind = 8,
    pictureName = 12,
    project = 44,
    created = 84,
    comment = 116,
    channelCount = 256,
    channelMask = 260,
    widthField = 264,
    heightField = 268,
    geometry = 280,
    bilevelMark = 768
};

// Codes the runs of one line.
class LineCoder {
public:
    void Begin() {
        bytes_.clear();
        colours_ = {};
        OpenChunk();
    }

    // Its colour differs from that of the run before.
    void Add(const Colour& colour, std::size_t length) {
        if (runs_ >= 2 && colour != colours_[runs_ % 2]) {
            CloseChunk();
            OpenChunk();
        }
        colours_[runs_++ % 2] = colour;
        for (; length > longestRun; length -= longestRun) {
            AddLength(longestRun);
            AddLength(0);
        }
        AddLength(length);
    }

    BytesIn End() {
        CloseChunk();
        StoreNumber(bytes_.data(), static_cast<std::uint32_t>(bytes_.size()), order);
        return bytes_;
    }

private:
    void OpenChunk() {
        chunk_ = bytes_.size();
        bytes_.resize(chunk_ + chunkHead);
        runs_ = 0;
    }
    void CloseChunk() {
        StoreNumber(&bytes_[chunk_ + 4], static_cast<std::uint32_t>(bytes_.size() - chunk_), order);
        std::memcpy(&bytes_[chunk_ + 8], colours_.data(), sizeof colours_);
    }
    void AddLength(std::size_t length) {
        bytes_.push_back(static_cast<std::uint8_t>(length));
        bytes_.push_back(static_cast<std::uint8_t>(length >> 8));
    }

    std::vector<std::uint8_t> bytes_;
    std::size_t chunk_ = 0, runs_ = 0; // where the open chunk begins, and what it has
    std::array<Colour, 2> colours_{};
};

} // namespace

struct SYADE {
    bool writing;
    SYADEPicture picture;
    FormatInput input{};
    std::vector<std::int64_t> lineStarts{}; // of linework, from the top, and the end of the last line
    FormatOutput output{};
    LineCoder coder{};
};

namespace {

std::nullptr_t Fail(SYADEError error, std::uint32_t message, std::string_view about) {
    SYADE_yadeError = error;
    Messages_SupplyAdditionalInfo(about);
    Messages_Error("SYADE", message);
    return nullptr;
}

// ---- Reading --------------------------------------------------------------------------------------------

bool FindLines(SYADE& yade) {
    FormatInput& input = yade.input;
    yade.lineStarts = {blockSize};
    for (std::int32_t line = 0; line < yade.picture.height && input.ok(); ++line) {
        const std::int64_t size = input.Number<std::uint32_t>(order);
        if (size < chunkHead) return false;
        input.Seek(yade.lineStarts.emplace_back(yade.lineStarts.back() + size));
    }
    return input.ok();
}

bool ReadHeader(SYADE& yade) {
    Header header;
    yade.input.Read(header);
    const auto number = [&](Field field) { return LoadNumber<std::int32_t>(&header[field], order); };
    const SYADEPicture& picture = yade.picture = {number(widthField), number(heightField),
                                                  number(channelCount), number(kind) == lwKind};
    if (picture.width < 1 || picture.height < 1) return false;
    if (picture.linework) return picture.channels == 4 && FindLines(yade);
    return number(kind) == ctKind && (picture.channels == 3 || picture.channels == 4) &&
           yade.input.left() / picture.channels >= picture.width;
}

bool ReadTones(SYADE& yade, std::int32_t line, SScan& scan) {
    const auto width = static_cast<std::size_t>(yade.picture.width);
    const std::int64_t lineSize = std::int64_t{yade.picture.width} * yade.picture.channels;
    if (scan.allocLength < width || line > yade.input.size() / lineSize) return false;
    yade.input.Seek(blockSize + line * lineSize);
    for (std::size_t c = 0; std::cmp_less(c, yade.picture.channels); ++c)
        yade.input.Read({scan.channels[c], width});
    scan.length = scan.entries = width;
    scan.uniChannels = {};
    return yade.input.ok();
}

bool ReadLinework(SYADE& yade, std::size_t line, SScan& scan) {
    FormatInput& input = yade.input;
    RunSink sink(scan, {0, 1, 2, 3}, static_cast<std::size_t>(yade.picture.width));
    for (std::int64_t chunk = yade.lineStarts[line], size; sink.left() > 0; chunk += size) {
        input.Seek(chunk + 4);
        size = input.Number<std::uint32_t>(order);
        if (size <= chunkHead || size > yade.lineStarts[line + 1] - chunk) return false;
        std::array<Colour, 2> colours;
        for (Colour& colour : colours) {
            for (std::uint8_t& byte : colour) byte = input.Byte();
            std::ranges::replace(colour, 0, 255);
        }
        for (std::size_t run = 0; std::cmp_less(run, (size - chunkHead) / 2); ++run) {
            if (sink.Put(input.Number<std::uint16_t>(order), colours[run % 2].data()) > 0) return false;
        }
    }
    return input.ok();
}

// ---- Writing --------------------------------------------------------------------------------------------

Header HeaderOf(const SYADEPicture& picture, std::string_view name) {
    Header header{};
    const auto number = [&](std::size_t at, std::int32_t value) { StoreNumber(&header[at], value, order); };
    const auto real = [&](std::size_t at, std::int32_t value) {
        number(at, std::bit_cast<std::int32_t>(static_cast<float>(value)));
    };
    const auto text = [&](Field field, std::string words) {
        std::erase_if(words, [](char c) { return c < 32 || c > 127; });
        PutText(reinterpret_cast<char*>(&header[field]), 32, 0, words);
    };
    std::string bareName(name);
    SFilMisc_StripExtension(bareName, picture.linework ? ".ylx" : ".yct");
    DateRec date;
    TimeRec time;
    Utility_GetSysDateTime(date, time);

    number(secondKind, picture.linework ? 200 : 210);
    number(kind, picture.linework ? lwKind : ctKind);
    text(pictureName, bareName);
    text(project, "quelor");
    text(created, SPrintf_Format("%2d/%2d/%2d %2d:%2d", date.year % 100, date.month, date.day, time.hour,
                                 time.minute));
    text(comment, "no comment");
    number(channelCount, picture.channels);
    number(channelMask, (1 << picture.channels) - 1);
    number(widthField, picture.width);
    number(heightField, picture.height);
    if (picture.linework) {
        real(geometry, picture.width / 72);
        real(geometry + 4, picture.height / 72);
    } else {
        number(geometry + 4, picture.width / 2);
        number(geometry + 8, picture.height / 2);
        real(geometry + 12, picture.width / 12);
        real(geometry + 16, picture.height / 12);
    }
    if (picture.linework && picture.bilevel && Debug_debug) {
        number(bilevelMark, 256 << 16 | 257);
        Debug_WriteStringLn("YADE-LW: inserted magic num");
    }
    return header;
}

Colour StoredColour(const SScan& scan, std::size_t entry, bool bilevel) {
    Colour colour;
    for (std::size_t c = 0; c < colour.size(); ++c) {
        const std::uint8_t value = scan.channels[c][entry];
        colour[c] = bilevel ? value < 128 : value == 255 ? 0 : std::max<std::uint8_t>(value, 1);
    }
    return colour;
}

void WriteLinework(SYADE& yade, const SScan& scan) {
    const auto width = static_cast<std::size_t>(yade.picture.width);
    Colour colour{};
    std::size_t waiting = 0; // different pixels may be stored alike
    yade.coder.Begin();
    Runs_ForEach(scan, colour.size(), width, width, [&](std::size_t entry, std::size_t length) {
        const Colour next = StoredColour(scan, entry, yade.picture.bilevel);
        if (next != colour && waiting > 0) yade.coder.Add(colour, std::exchange(waiting, 0));
        colour = next;
        waiting += length;
    });
    yade.coder.Add(colour, waiting);
    yade.output.Write(yade.coder.End());
}

} // namespace

void Free(SYADE* yade) noexcept {
    FreeRecord(yade);
}

Owned<SYADE> SYADE_Open(std::string_view name, SYADEPicture& picture) {
    SYADE_yadeError = None;
    auto yade = MakeOwned<SYADE>(false, SYADEPicture{});
    if (!yade->input.Open(name)) return Fail(CannotOpen, 1, name);
    if (!ReadHeader(*yade)) return Fail(BadHeader, 2, name);
    picture = yade->picture;
    return yade;
}

Owned<SYADE> SYADE_Create(std::string_view path, std::string_view name, const SYADEPicture& picture) {
    SYADE_yadeError = None;
    auto yade = MakeOwned<SYADE>(true, picture);
    if (picture.width < 1 || picture.height < 1 || !yade->output.Create(path))
        return Fail(CannotCreate, 5, name);
    if (picture.channels != 3 && picture.channels != 4) Fail(None, 6, name);
    if (picture.channels != 3 || picture.linework) yade->picture.channels = 4;
    yade->output.Write(HeaderOf(yade->picture, name));
    return yade;
}

bool SYADE_ReadScan(SYADE& yade, std::int32_t row, SScan& scan) {
    SYADE_yadeError = None;
    if (row < 0 || row >= yade.picture.height) {
        Fail(NoSuchRow, yade.picture.linework ? 4 : 3, std::to_string(row));
        return false;
    }
    if (yade.writing || scan.channelCount < yade.picture.channels) return false;
    const std::int32_t line = yade.picture.height - 1 - row;
    return yade.picture.linework ? ReadLinework(yade, static_cast<std::size_t>(line), scan)
                                 : ReadTones(yade, line, scan);
}

bool SYADE_WriteScan(SYADE& yade, const SScan& scan) {
    SYADE_yadeError = None;
    if (scan.channelCount < yade.picture.channels) return false;
    if (yade.picture.linework) {
        WriteLinework(yade, scan);
    } else {
        for (std::size_t c = 0; std::cmp_less(c, yade.picture.channels); ++c)
            yade.output.Write({scan.channels[c], static_cast<std::size_t>(yade.picture.width)});
    }
    return yade.output.ok();
}

bool SYADE_Close(Owned<SYADE>& yade) {
    SYADE_yadeError = None;
    const Owned<SYADE> file = std::move(yade);
    if (!file || !file->writing) return true;
    FormatOutput& output = file->output;
    const std::int64_t blocks = (output.position() + blockSize - 1) / blockSize;
    output.Fill(static_cast<std::size_t>(blocks * blockSize - output.position()));
    output.Seek(0);
    output.Number(static_cast<std::uint32_t>(blocks), order);
    return output.Close();
}
