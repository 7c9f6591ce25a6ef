// The file: six words with the least significant byte first, then the rows from the bottom, each channel by
// channel.
#include "formats/own/SPIXMAP.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"

#include <algorithm>
#include <optional>
#include <vector>

constinit std::uint8_t SPIXMAP_pxmError = pxmNone;

struct SPIXMAP {
    explicit SPIXMAP(FileIO open) : file(open) {}

    FileIO_Guard file;
    std::int32_t width = 0, height = 0, channels = 0;
    std::int32_t factor = 1;
    std::int32_t lastRow = -1, lastColumn = -1; // that were put, before the reduction
    std::vector<std::uint8_t> pixels{};
    bool modified = false;
};

void Free(SPIXMAP* icon) noexcept {
    FreeRecord(icon);
}

namespace {

constexpr std::int32_t magic = 25896, version = 1;
constexpr std::int32_t largestSide = 1000, mostChannels = 128;
constexpr std::size_t headerSize = 12;

std::nullptr_t SPIXMAP_Error(std::uint8_t code) {
    SPIXMAP_pxmError = code;
    Messages_Error("SPIXMAP", code);
    return nullptr;
}

// The file layer's failure becomes this module's.
template <class Work> bool Stored(Work work) {
    ErrorLevel level;
    work();
    const std::uint8_t error = FileIO_ioError;
    level.End();
    if (error != ioNone)
        SPIXMAP_Error(error == ioNotPermitted ? pxmNotPermitted
                      : error == ioNoSpace    ? pxmNoSpace
                                              : pxmFailed);
    return error == ioNone;
}

Owned<SPIXMAP> NewIcon(FileIO_Guard& file, std::int32_t width, std::int32_t height, std::int32_t channels) {
    auto icon = MakeOwned<SPIXMAP>(file.release());
    icon->width = width;
    icon->height = height;
    icon->channels = channels;
    icon->pixels.assign(static_cast<std::size_t>(width * height * channels), 255);
    return icon;
}

// The part of a row or column that lies in the icon.
struct Line {
    std::uint8_t* first; // of channel 0; the next channel is a width further on
    std::size_t step, count;
};

std::optional<Line> SPIXMAP_CheckIntervall(SPIXMAP& icon, bool column, std::int32_t x, std::int32_t y,
                                           std::size_t count) {
    SPIXMAP_pxmError = pxmNone;
    if (count == 0 || x < 0 || y < 0 || x >= icon.width || y >= icon.height) {
        SPIXMAP_Error(pxmOutside);
        return std::nullopt;
    }
    const std::int32_t rowSize = icon.width * icon.channels;
    return Line{icon.pixels.data() + y * rowSize + x, column ? static_cast<std::size_t>(rowSize) : 1,
                std::min(count, static_cast<std::size_t>(column ? icon.height - y : icon.width - x))};
}

std::size_t Count(std::int32_t count, const SScan& scan) {
    return std::min(static_cast<std::size_t>(std::max(count, 0)), scan.allocLength);
}

void Get(SPIXMAP& icon, bool column, std::int32_t x, std::int32_t y, std::int32_t count, SScan& scan) {
    const auto line = SPIXMAP_CheckIntervall(icon, column, x, y, Count(count, scan));
    for (std::int32_t c = 0; line && c < std::min(icon.channels, scan.channelCount); ++c) {
        const std::uint8_t* from = line->first + c * icon.width;
        std::uint8_t* to = scan.channels[static_cast<std::size_t>(c)];
        for (std::size_t i = 0; i < line->count; ++i) to[i] = from[i * line->step];
        scan.uniChannels.remove(static_cast<std::size_t>(c));
    }
}

void Put(SPIXMAP& icon, bool column, std::int32_t x, std::int32_t y, std::int32_t count,
         const ChannelSet& set, const SScan& scan) {
    const auto factor = static_cast<std::size_t>(icon.factor);
    const std::size_t given = Count(count, scan);
    const auto line =
        SPIXMAP_CheckIntervall(icon, column, x < 0 ? x : x / icon.factor, y < 0 ? y : y / icon.factor,
                               std::max(given / factor, std::min<std::size_t>(given, 1)));
    if (!line) return;

    // Of the lines that make one, the first counts, with all its pieces.
    std::int32_t& last = column ? icon.lastColumn : icon.lastRow;
    const std::int32_t number = column ? x : y;
    if (last >= 0 && number != last && number / icon.factor == last / icon.factor) return;
    last = number;
    icon.modified = true;
    for (std::int32_t c = 0, source = 0; c < icon.channels && source < scan.channelCount; ++c) {
        if (!set.has(static_cast<std::size_t>(c))) continue;
        const std::uint8_t* from = scan.channels[static_cast<std::size_t>(source++)];
        std::uint8_t* to = line->first + c * icon.width;
        for (std::size_t i = 0; i < line->count; ++i) to[i * line->step] = from[i * factor];
    }
}

} // namespace

Owned<SPIXMAP> SPIXMAP_Open(std::string_view name, bool readOnly, std::int32_t& width, std::int32_t& height,
                            std::int32_t& channels) {
    SPIXMAP_pxmError = pxmNone;
    if (name.empty()) return SPIXMAP_Error(pxmNotFound);
    ErrorLevel level;
    FileIO_Guard file(
        DirAcces_PathLookup("ICONS", name, readOnly ? FileAccessMode::Read : FileAccessMode::ReadWrite));
    std::uint8_t header[headerSize];
    if (file) FileIO_Read(file, header, sizeof header);
    level.End();
    if (!file) {
        return SPIXMAP_Error(DirAcces_dirError == dirNotFound || DirAcces_dirError == dirFailed ? pxmNotFound
                             : DirAcces_dirError == dirNotPermitted ? pxmNotPermitted
                                                                    : pxmFailed);
    }
    if (FileIO_ioError != ioNone)
        return SPIXMAP_Error(FileIO_ioError == ioEndOfFile ? pxmNoHeader : pxmNoPixmap);
    const auto word = [&](std::size_t number) -> std::int32_t {
        return LoadNumber<std::uint16_t>(header + 2 * number, ByteOrder::LittleEndian);
    };
    if (word(0) != magic) return SPIXMAP_Error(pxmNoPixmap);
    if (word(1) != version) return SPIXMAP_Error(pxmVersion);
    if (word(3) > largestSide || word(4) > largestSide || word(5) > mostChannels)
        return SPIXMAP_Error(pxmTooLarge);
    if (word(2) != 0) return SPIXMAP_Error(pxmReserved);

    auto icon = NewIcon(file, width = word(3), height = word(4), channels = word(5));
    const bool read = Stored([&] {
        FileIO_Read(icon->file, icon->pixels.data(), icon->pixels.size());
        if (FileIO_ioError == ioEndOfFile) FileIO_ioError = ioNone;
    });
    return read ? std::move(icon) : nullptr;
}

Owned<SPIXMAP> SPIXMAP_Create(std::string_view name, std::int32_t width, std::int32_t height,
                              std::int32_t channels) {
    SPIXMAP_pxmError = pxmNone;
    if (width < 1 || height < 1 || channels < 1 || channels > mostChannels) return SPIXMAP_Error(pxmTooLarge);
    std::int32_t factor = 1;
    if (std::max(width, height) > largestSide) {
        factor = std::max(width, height) / largestSide + 1;
        width = width / factor + 1;
        height = height / factor + 1;
    }
    FileIO created;
    if (!Stored([&] { created = FileIO_Create(name, FileAccessMode::ReadWrite); })) return nullptr;
    FileIO_Guard file(created);
    std::uint8_t header[headerSize], *next = header;
    for (const std::int32_t word : {magic, version, 0, width, height, channels})
        StoreNumber(std::exchange(next, next + 2), static_cast<std::uint16_t>(word), ByteOrder::LittleEndian);
    if (!Stored([&] { FileIO_Write(file, header, sizeof header); })) return nullptr;
    auto icon = NewIcon(file, width, height, channels);
    icon->factor = factor;
    icon->modified = true;
    return icon;
}

void SPIXMAP_Close(Owned<SPIXMAP>& icon) {
    SPIXMAP_pxmError = pxmNone;
    if (icon && icon->modified) {
        Stored([&] {
            FileIO_Guard file(icon->file.release());
            FileIO_Seek64(file, headerSize, SeekOrigin::Start);
            if (FileIO_ioError == ioNone) FileIO_Write(file, icon->pixels.data(), icon->pixels.size());
        });
    }
    icon = nullptr;
}

void SPIXMAP_GetScans(SPIXMAP& icon, std::int32_t x, std::int32_t y, std::int32_t count, SScan& scan) {
    Get(icon, false, x, y, count, scan);
}

void SPIXMAP_GetColumns(SPIXMAP& icon, std::int32_t x, std::int32_t y, std::int32_t count, SScan& scan) {
    Get(icon, true, x, y, count, scan);
}

void SPIXMAP_PutScans(SPIXMAP& icon, std::int32_t x, std::int32_t y, std::int32_t count,
                      const ChannelSet& set, const SScan& scan) {
    Put(icon, false, x, y, count, set, scan);
}

void SPIXMAP_PutColumns(SPIXMAP& icon, std::int32_t x, std::int32_t y, std::int32_t count,
                        const ChannelSet& set, const SScan& scan) {
    Put(icon, true, x, y, count, set, scan);
}

void SPIXMAP_GetScan3(SPIXMAP& icon, std::int32_t x, std::int32_t y, BytesOut first, BytesOut second,
                      BytesOut third) {
    const BytesOut parts[] = {first, second, third};
    const auto line =
        SPIXMAP_CheckIntervall(icon, false, x, y, std::min({first.size(), second.size(), third.size()}));
    for (std::int32_t c = 0; line && c < std::min(icon.channels, 3); ++c)
        std::memcpy(parts[c].data(), line->first + c * icon.width, line->count);
}

void SPIXMAP_PutScan3(SPIXMAP& icon, std::int32_t x, std::int32_t y, BytesIn first, BytesIn second,
                      BytesIn third) {
    const BytesIn parts[] = {first, second, third};
    const auto line =
        SPIXMAP_CheckIntervall(icon, false, x, y, std::min({first.size(), second.size(), third.size()}));
    if (!line) return;
    if (icon.factor > 1) {
        SPIXMAP_Error(pxmFailed);
        return;
    }
    for (std::int32_t c = 0; c < std::min(icon.channels, 3); ++c)
        std::memcpy(line->first + c * icon.width, parts[c].data(), line->count);
    icon.modified = true;
}
