#include "formats/foreign/graphics/STGA.h"

#include "base/files/BOutIn.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "formats/common/SBuffIO.h"

#include <algorithm>
#include <optional>
#include <vector>

constinit bool STGA_error = false;

namespace {

using enum STGAOrigin;
using enum STGADirection;
using Pixel = std::array<std::uint8_t, 4>;

constexpr ByteOrder order = ByteOrder::LittleEndian;
constexpr std::uint8_t plainType = 2, runLengthType = 10, alphaType = 130;
constexpr std::uint8_t iriIDLength = 248;
constexpr std::uint32_t longestPacket = 128, longestPlainRun = 256;
constexpr STGAOrigin origins[] = {BottomLeft, BottomRight, TopLeft, TopRight}; // by bits 5 and 4

using Header = std::array<std::uint8_t, 18>;
enum Field : std::size_t {
    idLength = 0,
    mapType = 1,
    imageType = 2,
    mapStart = 3,
    mapLength = 5,
    mapDepth = 7,
    widthField = 12,
    heightField = 14,
    depth = 16,
    descriptor = 17
};

// What is left of the packet that is being read.
struct Packet {
    std::uint32_t pixels = 0;
    bool repeats = false;
    Pixel pixel{};
};

struct RowStart {
    std::int64_t position;
    Packet packet; // packets may go on from the row before
};

} // namespace

struct STGA {
    Owned<SBuffIO> file;
    STGALayout layout;
    std::int64_t done = 0; // pixels
    std::optional<Pixel> lookAhead{};
    Packet packet{};
    std::vector<RowStart> rowStarts{}; // these two for reading packets backwards
    std::vector<STGARun> row{};
};

namespace {

void Raise(std::uint32_t code, std::string_view name = "") {
    if (!name.empty()) Messages_SupplyAdditionalInfo(name);
    Messages_Error("STGA", code);
}

std::int64_t Pixels(const STGALayout& layout) {
    return std::int64_t{layout.width} * layout.height;
}

std::uint32_t LeftInRow(const STGA& tga) {
    return static_cast<std::uint32_t>(tga.layout.width - tga.done % tga.layout.width);
}

// ---- The header -----------------------------------------------------------------------------------------

std::uint16_t Number(const Header& header, Field field) {
    return LoadNumber<std::uint16_t>(&header[field], order);
}

struct Kind {
    std::uint8_t type;
    std::uint32_t message, error;
};

Kind KindOf(std::uint8_t type) {
    constexpr Kind kinds[] = {{0, 4, 9},    {1, 5, 10},        {plainType, 6, 0},
                              {3, 7, 11},   {9, 8, 12},        {runLengthType, 9, 0},
                              {11, 10, 13}, {alphaType, 32, 0}};
    const Kind* found = std::ranges::find(kinds, type, &Kind::type);
    return found != std::end(kinds) ? *found : Kind{type, 11, 14};
}

// The error of the last test that fails, or 0.
std::uint32_t CheckHeader(const Header& header, bool verbose) {
    std::uint32_t error = 0;
    const auto tell = [&](std::uint32_t message, std::uint32_t code = 0, const std::string& more = "") {
        if (code != 0) error = code;
        if (!verbose) return;
        std::string text;
        Messages_GetMsg("STGAinfo", message, text);
        BOutIn_WriteStringLn(BFileIO_StdErr(), text + more);
    };
    const int width = Number(header, widthField), height = Number(header, heightField),
              bytes = header[depth] / 8;
    tell(12, width == 0 || height == 0 ? 16 : 0, SPrintf_Format("%d X %d", width, height));
    if (header[mapType] == 0) tell(1);
    if (header[mapType] > 1) tell(3, 8);
    if (header[mapType] == 1) {
        tell(2);
        if (Number(header, mapStart) != 0) tell(19, 5);
        if (Number(header, mapLength) != 256) tell(20, 6);
        if (header[mapDepth] != 24) tell(21);
    }
    const Kind kind = KindOf(header[imageType]);
    tell(kind.message, kind.error);
    tell(13, 0, SPrintf_Format("%d  (%d Kanaele)", int{header[depth]}, bytes));
    if (bytes != 3 && bytes != 4) tell(14, 15);
    tell(15 + (header[descriptor] >> 4 & 3));
    return error;
}

// ---- Pixels and runs ------------------------------------------------------------------------------------

void WritePixel(STGA& tga, Pixel pixel) {
    if (!tga.layout.withAlpha) pixel = {pixel[2], pixel[1], pixel[0], 0};
    for (std::size_t i = 0; i < 3; ++i) SBuffIO_BufPut(*tga.file, pixel[i]);
    if (tga.layout.bytesPerPixel == 4) SBuffIO_BufPut(*tga.file, pixel[3]);
}

Pixel ReadPixel(STGA& tga, STGADirection direction) {
    Pixel bytes{};
    const auto size = static_cast<std::size_t>(tga.layout.bytesPerPixel);
    if (direction == Forward) {
        for (std::size_t i = 0; i < size; ++i) bytes[i] = SBuffIO_BufGetFWD(*tga.file);
    } else {
        for (std::size_t i = size; i-- > 0;) bytes[i] = SBuffIO_BufGetREV(*tga.file);
    }
    return tga.layout.withAlpha ? bytes : Pixel{bytes[2], bytes[1], bytes[0], 0};
}

// Never looks beyond the row.
STGARun PlainRun(STGA& tga, STGADirection direction) {
    const std::uint32_t most = std::min(LeftInRow(tga), longestPlainRun);
    STGARun run{0, tga.lookAhead ? *tga.lookAhead : ReadPixel(tga, direction)};
    for (tga.lookAhead.reset(); run.count + 1 < most; ++run.count) {
        if (const Pixel next = ReadPixel(tga, direction); next != run.pixel) {
            tga.lookAhead = next;
            break;
        }
    }
    return run;
}

STGARun PacketRun(STGA& tga, std::uint32_t most) {
    Packet& packet = tga.packet;
    if (packet.pixels == 0) {
        const std::uint8_t head = SBuffIO_BufGetFWD(*tga.file);
        packet = {head % longestPacket + 1, head >= longestPacket};
        if (packet.repeats) packet.pixel = ReadPixel(tga, Forward);
    }
    const std::uint32_t length = packet.repeats ? std::min(packet.pixels, most) : 1;
    packet.pixels -= length;
    return {length - 1, packet.repeats ? packet.pixel : ReadPixel(tga, Forward)};
}

bool DecodeRow(STGA& tga) {
    tga.row.clear();
    for (auto left = static_cast<std::uint32_t>(tga.layout.width); left > 0 && !SBuffIO_BufEOF(*tga.file);)
        left -= tga.row.emplace_back(PacketRun(tga, left)).count + 1;
    return !SBuffIO_BufEOF(*tga.file);
}

// Packets can be told apart only from the front, so one pass finds where the rows begin.
bool DecodeRowBefore(STGA& tga) {
    FormatInput& input = tga.file->input;
    while (tga.done == 0 && std::ssize(tga.rowStarts) < tga.layout.height) {
        tga.rowStarts.push_back({input.position(), tga.packet});
        if (!DecodeRow(tga)) return false;
    }
    input.Seek(tga.rowStarts.back().position);
    tga.packet = tga.rowStarts.back().packet;
    tga.rowStarts.pop_back();
    return DecodeRow(tga);
}

bool ReadRun(STGA& tga, STGADirection direction, STGARun& run) {
    STGA_error = false;
    if (tga.done >= Pixels(tga.layout) || SBuffIO_BufEOF(*tga.file)) return false;
    if (!tga.layout.runLength) {
        run = PlainRun(tga, direction);
    } else if (direction == Forward) {
        run = PacketRun(tga, LeftInRow(tga));
    } else if (!tga.row.empty() || DecodeRowBefore(tga)) {
        run = tga.row.back();
        tga.row.pop_back();
    }
    tga.done += run.count + 1;
    return !SBuffIO_BufEOF(*tga.file);
}

} // namespace

void Free(STGA* tga) noexcept {
    FreeRecord(tga);
}

Owned<STGA> STGA_TGAcreate(std::string_view name, const STGALayout& layout) {
    const bool possible = !(layout.withAlpha && layout.runLength) &&
                          std::min(layout.width, layout.height) > 0 &&
                          std::max(layout.width, layout.height) <= 65535 &&
                          (layout.bytesPerPixel == 3 || layout.bytesPerPixel == 4);
    auto tga = MakeOwned<STGA>(possible ? SBuffIO_CreateBufFile(name) : nullptr, layout);
    STGA_error = !tga->file;
    if (STGA_error) {
        Raise(1, name);
        return nullptr;
    }
    tga->layout.withAlpha = layout.withAlpha && layout.bytesPerPixel == 4;
    Header header{};
    header[idLength] = layout.iri ? iriIDLength : 0;
    header[imageType] = layout.runLength ? runLengthType : tga->layout.withAlpha ? alphaType : plainType;
    StoreNumber(&header[widthField], static_cast<std::uint16_t>(layout.width), order);
    StoreNumber(&header[heightField], static_cast<std::uint16_t>(layout.height), order);
    header[depth] = static_cast<std::uint8_t>(8 * layout.bytesPerPixel);
    header[descriptor] =
        static_cast<std::uint8_t>((std::ranges::find(origins, layout.origin) - origins) << 4);
    tga->file->output.Write(header);
    tga->file->output.Fill(header[idLength], ' ');
    return tga;
}

bool STGA_TGAwrite(STGA& tga, const STGARun& run) {
    STGA_error = false;
    for (const std::int64_t end = tga.done + run.count + 1; tga.done < end;) {
        std::int64_t length = 1;
        if (tga.layout.runLength) {
            length = std::min<std::int64_t>({end - tga.done, LeftInRow(tga), longestPacket});
            SBuffIO_BufPut(*tga.file, static_cast<std::uint8_t>(longestPacket + length - 1));
        }
        WritePixel(tga, run.pixel);
        tga.done += length;
    }
    return !SBuffIO_BufEOF(*tga.file);
}

Owned<STGA> STGA_TGAopen(std::string_view name, bool verbose, STGALayout& layout) {
    STGA_error = false;
    Owned<SBuffIO> file = SBuffIO_OpenBufFile(name);
    Header header{};
    if (const std::uint32_t error = file && file->input.Read(header) ? CheckHeader(header, verbose) : 2) {
        Raise(error, name);
        return nullptr;
    }
    layout = {.width = Number(header, widthField),
              .height = Number(header, heightField),
              .bytesPerPixel = header[depth] / 8,
              .origin = origins[header[descriptor] >> 4 & 3],
              .runLength = header[imageType] == runLengthType,
              .withAlpha = header[imageType] == alphaType};
    const int mapSize = header[mapType] == 1 ? Number(header, mapLength) * ((header[mapDepth] + 7) / 8) : 0;
    const std::int64_t start = std::ssize(header) + header[idLength] + mapSize;
    SBuffIO_DefBufDataWindow(*file, start,
                             layout.runLength ? -1 : start + Pixels(layout) * layout.bytesPerPixel);
    return MakeOwned<STGA>(std::move(file), layout);
}

bool STGA_TGAreadRunFWD(STGA& tga, STGARun& run) {
    return ReadRun(tga, Forward, run);
}

bool STGA_TGAreadRunREV(STGA& tga, STGARun& run) {
    return ReadRun(tga, Backward, run);
}

bool STGA_TGASkip(STGA& tga, std::int64_t pixels, STGADirection direction) {
    STGA_error = false;
    if (tga.layout.runLength) {
        Raise(50);
        return false;
    }
    if (pixels <= 0) return true;
    tga.done += pixels;
    const std::int64_t bytes = (pixels - (tga.lookAhead ? 1 : 0)) * tga.layout.bytesPerPixel;
    tga.lookAhead.reset();
    (direction == Forward ? SBuffIO_BufSkipFWD : SBuffIO_BufSkipREV)(*tga.file, bytes);
    return tga.done <= Pixels(tga.layout) && !SBuffIO_BufEOF(*tga.file);
}

bool STGA_TGAclose(Owned<STGA>& tga) {
    STGA_error = false;
    const bool whole = !tga || SBuffIO_CloseBufFile(tga->file);
    tga = nullptr;
    return whole;
}
