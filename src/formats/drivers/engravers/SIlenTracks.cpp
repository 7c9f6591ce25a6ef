#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/texts/SPrintf.h"
#include "formats/common/Runs.h"
#include "formats/common/StoredSingle.h"
#include "formats/drivers/engravers/SIlen.h"

#include <algorithm>
#include <limits>

namespace {

using enum SIlenType;
using Stored = std::array<std::uint8_t, SIlen_headerSize>;

constexpr std::size_t markOffset = 56;
constexpr std::uint32_t mark = 0x12345678;
constexpr std::uint32_t hasMostCodes = 0x400, writtenFlags = 0xD00;
constexpr std::int64_t usualTrackRoom = 240000; // bytes, for files that don't tell

bool Fail(std::string_view reason) {
    Messages_SupplyAdditionalInfo(reason);
    return false;
}

// ---- The header ------------------------------------------------------------------------------------

void ForEachField(auto& header, auto visit) {
    visit(0, header.nlines);
    visit(4, header.advance);
    visit(8, header.xsize);
    visit(12, header.ysize);
    visit(16, header.type);
    visit(20, header.ydots);
    visit(24, header.shift);
    visit(28, header.flags);
    visit(32, header.ufgap);
    visit(36, header.afgap);
    visit(40, header.ufrep);
    visit(44, header.afrep);
    visit(48, header.umfang);
    visit(52, header.yres);
    visit(68, header.mostCodes);
    visit(72, header.directoryOffset);
}

void DecodeHeader(const Stored& bytes, SIlenReader& file) {
    const bool little = LoadNumber<std::uint32_t>(&bytes[markOffset], ByteOrder::LittleEndian) == mark;
    file.order = little ? ByteOrder::LittleEndian : ByteOrder::BigEndian;
    ForEachField(file.header, [&]<class T>(std::size_t offset, T& value) {
        if constexpr (std::same_as<T, double>) {
            value = StoredSingle_Load(&bytes[offset], file.order);
        } else {
            value = static_cast<T>(LoadNumber<std::uint32_t>(&bytes[offset], file.order));
        }
    });
}

Stored CodeHeader(const SIlenHeader& header) {
    Stored bytes = {};
    const auto store = [&]<class T>(std::size_t offset, T value) {
        if constexpr (std::same_as<T, double>) {
            StoredSingle_Store(&bytes[offset], value, ByteOrder::BigEndian);
        } else {
            StoreNumber(&bytes[offset], static_cast<std::uint32_t>(value), ByteOrder::BigEndian);
        }
    };
    ForEachField(header, store);
    store(markOffset, mark);
    store(104, 1);
    std::memcpy(&bytes[252], "KWZ", 3);
    return bytes;
}

// ---- Codes -----------------------------------------------------------------------------------------

struct Run {
    std::size_t length;
    std::uint8_t ink; // 255 less the pixel
};

std::size_t CodeSize(SIlenType type) {
    return type == Raster ? 1 : 2;
}

std::size_t LongestRun(SIlenType type) {
    return type == Linework ? 0x7FFF : type == Raster ? 0x7F : type == Contone ? 0xFF : 0x1F;
}

Run Decode(SIlenType type, std::size_t code) {
    const std::size_t longest = LongestRun(type);
    if (type == Contone) return {code >> 8, static_cast<std::uint8_t>(code)};
    if (type == Special) return {code & longest, static_cast<std::uint8_t>(code)};
    return {code & longest, static_cast<std::uint8_t>(code > longest ? 255 : 0)};
}

std::size_t Encode(SIlenType type, Run run) {
    if (type == Contone) return run.length << 8 | run.ink;
    return run.ink != 0 ? run.length + LongestRun(type) + 1 : run.length;
}

// Up to the end code, which is left out, or as many as the header allows.
bool SIlen_ReadRawScan(SIlenReader& file, std::int32_t offset) {
    const std::size_t size = CodeSize(file.header.type);
    file.input.Seek(offset);
    const std::int64_t allowed =
        file.header.flags & hasMostCodes ? 2 * std::int64_t{file.header.mostCodes} + 2 : usualTrackRoom;
    const std::size_t room = static_cast<std::size_t>(std::min(allowed, file.input.left())) / size * size;
    file.codes.clear();
    for (std::size_t at = 0; at < room; at += size) {
        if (at == file.codes.size()) {
            file.codes.resize(std::min(at + 128, room));
            if (!file.input.Read({&file.codes[at], file.codes.size() - at})) return false;
        }
        if (file.codes[at] != 0 || file.codes[at + size - 1] != 0) continue;
        file.codes.resize(at);
        return true;
    }
    return std::cmp_equal(room, allowed); // else the file has ended within the track
}

bool SIlen_Expand(const SIlenReader& file, FunctionRef<void(Run)> take) {
    const std::size_t size = CodeSize(file.header.type);
    std::size_t left = file.header.ydots;
    for (std::size_t at = 0; at < file.codes.size(); at += size) {
        const Run run =
            Decode(file.header.type,
                   size == 1 ? file.codes[at] : LoadNumber<std::uint16_t>(&file.codes[at], file.order));
        if (run.length > left) return Fail("Too many pixels in track");
        left -= run.length;
        take(run);
    }
    take({left, 0});
    return true;
}

std::string RealText(double value) {
    std::string text;
    BConvert_RealToStr(text, 10, 8, value);
    return text;
}

} // namespace

// ---- Reading ---------------------------------------------------------------------------------------

bool SIlen_LENOpen(std::string_view fileName, bool update, SIlenReader& file) {
    ErrorLevel level;
    file.input.Take(FileIO_Open(fileName, update ? FileAccessMode::ReadWrite : FileAccessMode::Read));
    level.End();
    if (!file.input.ok()) return false;
    Stored bytes;
    if (!file.input.Read(bytes)) return Fail("Cannot read header");
    DecodeHeader(bytes, file);
    if (const SIlenType type = file.header.type; type < Linework || type > Special)
        return Fail(
            SPrintf_Format("Type %d not supported (see header at 0x10)", static_cast<std::uint32_t>(type)));
    return SIlen_LoadTrackDir(file, 0);
}

bool SIlen_LoadTrackDir(SIlenReader& file, std::uint32_t firstTrack) {
    const std::int64_t count =
        std::clamp<std::int64_t>(std::int64_t{file.header.nlines} - firstTrack, 0, SIlen_directoryWindow);
    file.directory.clear();
    file.firstTrack = firstTrack;
    file.input.Seek(file.header.directoryOffset + 4 * std::int64_t{firstTrack});
    if (4 * count <= file.input.left()) {
        file.directory.resize(static_cast<std::size_t>(count));
        for (std::int32_t& entry : file.directory) entry = file.input.Number<std::int32_t>(file.order);
        if (file.input.ok()) return true;
    }
    return Fail("Cannot load track directory");
}

bool SIlen_ReadTrack(SIlenReader& file, const SImageSpan& span, SScan& scan) {
    const std::uint32_t track = file.header.nlines - 1 - static_cast<std::uint32_t>(span.y);
    if (track < file.firstTrack || track - file.firstTrack >= file.directory.size()) {
        // For a reader on its way up, the window ends with the track.
        const std::uint32_t above =
            track < file.firstTrack ? std::min<std::uint32_t>(track, SIlen_directoryWindow - 1) : 0;
        if (!SIlen_LoadTrackDir(file, track - above)) return false;
    }
    RunSink sink(scan, {0});
    auto skipped = static_cast<std::size_t>(span.x);
    const auto put = [&](Run run) {
        const std::size_t hidden = std::min(skipped, run.length);
        const auto value = static_cast<std::uint8_t>(file.inverting ? run.ink : 255 - run.ink);
        skipped -= hidden;
        if (run.length > hidden) sink.Put(run.length - hidden, &value);
    };
    const std::int32_t entry = file.directory[track - file.firstTrack];
    if (entry > 0) return SIlen_ReadRawScan(file, entry) && SIlen_Expand(file, put);
    put({file.header.ydots, static_cast<std::uint8_t>(-1 - entry)});
    return true;
}

void SIlen_Dump(std::string_view fileName, FunctionRef<void(std::string_view line)> write) {
    constexpr const char* types[] = {"1   linework (15 + 1 Bit)", "2   raster (7 + 1 Bit)",
                                     "3   contone (8 + 8 Bit)", "4   special (5 + 11 Bit)"};
    SIlenReader file;
    if (!SIlen_LENOpen(fileName, false, file)) {
        for (std::string reason; Messages_ErrorReason(reason);) write(reason);
        return;
    }
    const SIlenHeader& header = file.header;
    const auto line = [&](std::string_view name, std::string_view value, std::uint32_t flag = 0) {
        if ((header.flags & flag) == flag) write(SPrintf_Format("%-20!s = %s", name, value));
    };
    line("nlines", std::to_string(header.nlines));
    line("advance", RealText(header.advance));
    line("xsize", RealText(header.xsize));
    line("ysize", RealText(header.ysize));
    line("type", types[static_cast<std::size_t>(header.type) - 1]);
    line("ydots", std::to_string(header.ydots));
    line("flags", std::to_string(header.flags));
    line("shift", RealText(header.shift), 0x1);
    line("ufgap", RealText(header.ufgap), 0x4);
    line("afgap", RealText(header.afgap), 0x2);
    line("ufrep", std::to_string(header.ufrep), 0x8);
    line("afrep", std::to_string(header.afrep), 0x20);
    line("umfang", RealText(header.umfang), 0x10);
    line("yres", RealText(header.yres));
}

// ---- Writing ---------------------------------------------------------------------------------------

bool SIlen_WriteScan(SIlenWriter& file, std::size_t track, const SScan& scan) {
    const SIlenType type = file.header.type;
    const std::size_t width = file.header.ydots, longest = LongestRun(type);
    const std::int64_t start = file.output.position();
    std::uint32_t codes = 0;
    const auto put = [&](std::size_t code) {
        if (CodeSize(type) == 2) file.output.Byte(static_cast<std::uint8_t>(code >> 8));
        file.output.Byte(static_cast<std::uint8_t>(code));
    };
    Run run{0, 0};
    const auto endRun = [&] {
        if (type == Contone)
            SGreyCount_AddRun(file.greyCount, 0, static_cast<std::int64_t>(run.length), 255 - run.ink);
        if (run.length == width) return;
        for (; run.length > 0; run.length -= std::min(run.length, longest), ++codes)
            put(Encode(type, {std::min(run.length, longest), run.ink}));
    };
    Runs_ForEach(scan, 1, width, width, [&](std::size_t entry, std::size_t length) {
        const std::uint8_t pixel = scan.channels[0][entry];
        const auto ink = static_cast<std::uint8_t>(type == Contone ? 255 - pixel : pixel < 128 ? 255 : 0);
        if (ink != run.ink) endRun();
        run = {run.length + length, ink};
    });
    endRun();
    if (codes == 0) {
        file.directory[track] = -1 - run.ink;
        return true;
    }
    if (start > std::numeric_limits<std::int32_t>::max()) {
        Messages_Error("BFileIO", 13); // too large
        return false;
    }
    put(0);
    file.directory[track] = static_cast<std::int32_t>(start);
    file.header.mostCodes = std::max(file.header.mostCodes, codes);
    return file.output.ok();
}

bool SIlen_LENWriteHeader(SIlenWriter& file, double linesCMx, double linesCMy) {
    if (!std::in_range<std::uint32_t>(file.output.position())) return false;
    SIlenHeader& header = file.header;
    header.yres = linesCMx / 10;
    header.advance = 1 / (linesCMy / 10);
    header.xsize = header.nlines * header.advance;
    header.ysize = header.ydots / header.yres;
    header.flags = writtenFlags;
    header.directoryOffset = static_cast<std::uint32_t>(file.output.position());
    for (const std::int32_t entry : file.directory) file.output.Number(entry, ByteOrder::BigEndian);
    return file.output.Seek(0) && file.output.Write(CodeHeader(header));
}
