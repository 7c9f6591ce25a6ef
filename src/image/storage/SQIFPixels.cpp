#include "image/storage/SQIFHandle.h"

#include "base/messages/Messages.h"
#include "image/SScan.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <type_traits>

namespace {

enum class Direction : std::uint8_t { Row, Column };

// A part of a run that lies in one tile.
struct Piece {
    std::size_t page;   // of the tile's first channel
    std::size_t offset; // of the first pixel in the page; a column's next one is a tile's width further
    std::size_t start;  // of the piece in the run
    std::size_t count;
};

template <class Visit> void ForEachPiece(const SQIF& file, Direction direction, std::size_t x, std::size_t y,
                                         std::size_t count, Visit visit) {
    for (std::size_t done = 0; done < count;) {
        const std::size_t column = x % SQIF_tileWidth, row = y % SQIF_tileHeight;
        const std::size_t tile = y / SQIF_tileHeight * file.tilesAcross + x / SQIF_tileWidth;
        const bool across = direction == Direction::Row;
        const std::size_t length =
            std::min(count - done, across ? SQIF_tileWidth - column : SQIF_tileHeight - row);
        visit(Piece{tile * file.channels, row * SQIF_tileWidth + column, done, length});
        done += length;
        (across ? x : y) += length;
    }
}

// A channel of the file and the caller's bytes for it: constant ones are put.
template <class Byte> struct Lane {
    std::size_t channel;
    Byte* bytes;
};

template <class Byte> class Lanes {
public:
    // The scan's channels stand for the selected ones in their order.
    Lanes(const SQIF& file, const ChannelSet& set, const SScan& scan) {
        const auto room = static_cast<std::size_t>(scan.channelCount);
        std::size_t next = 0;
        for (std::size_t c = 0; c < std::min(file.channels, ChannelSet_size) && next < room; ++c) {
            if (!set.has(c)) continue;
            if (scan.channels[next]) lanes_[count_++] = {c, scan.channels[next]};
            ++next;
        }
    }
    Lanes(std::size_t channel, Byte* bytes) : count_(1) { lanes_[0] = {channel, bytes}; }

    const Lane<Byte>* begin() const { return lanes_.data(); }
    const Lane<Byte>* end() const { return lanes_.data() + count_; }

private:
    std::array<Lane<Byte>, ChannelSet_size> lanes_;
    std::size_t count_ = 0;
};

std::uint8_t* PageOf(SQIF& file, std::size_t page, SACacheUse use) {
    if (file.cached) return SACache_AccessPage(*file.cached, page, use);
    return file.mapping + file.dataOffset + page * SQIF_pageSize;
}

// A size that the compiler knows becomes a few vector moves, and most pieces have this one.
void CopyPiece(const std::uint8_t* from, std::uint8_t* to, std::size_t count) {
    if (count == SQIF_tileWidth)
        std::memcpy(to, from, SQIF_tileWidth);
    else
        std::memcpy(to, from, count);
}

// Between the caller's bytes and the page's, which are further apart in columns.
void Transfer(const SQIF& file, const std::uint8_t* pixels, std::uint8_t* page, std::size_t step,
              std::size_t count) {
    if (step == 1 && !file.blackIsWhite) {
        CopyPiece(pixels, page, count);
        return;
    }
    const std::uint8_t black = file.blackIsWhite ? 1 : 0;
    for (std::size_t i = 0; i < count; ++i) page[i * step] = std::max(pixels[i], black);
}
void Transfer(const SQIF&, std::uint8_t* pixels, std::uint8_t* page, std::size_t step, std::size_t count) {
    if (step == 1) {
        CopyPiece(page, pixels, count);
        return;
    }
    for (std::size_t i = 0; i < count; ++i) pixels[i] = page[i * step];
}

template <class Byte> void Move(SQIF& file, Direction direction, std::size_t x, std::size_t y,
                                std::size_t count, const Lanes<Byte>& lanes) {
    constexpr SACacheUse use = std::is_const_v<Byte> ? SACacheUse::Write : SACacheUse::Read;
    const std::size_t step = direction == Direction::Row ? 1 : SQIF_tileWidth;
    ForEachPiece(file, direction, x, y, count, [&](const Piece& piece) {
        for (const Lane<Byte>& lane : lanes) {
            std::uint8_t* page = PageOf(file, piece.page + lane.channel, use) + piece.offset;
            Transfer(file, lane.bytes + piece.start, page, step, piece.count);
        }
    });
}

// What readers get in place of the stored values.
void Translate(SQIF& file, std::size_t count, const Lanes<std::uint8_t>& lanes) {
    if (!file.gradationKnown) {
        std::string name;
        SImgGrad_QIFgetGrdLUTs(&file, name, file.gradation);
        file.gradationActive = !name.empty();
        file.gradationKnown = true;
    }
    for (const Lane<std::uint8_t>& lane : lanes) {
        const std::span pixels(lane.bytes, count);
        if (file.gradationActive) SImgGrad_FilterSingleChan(pixels, lane.channel, file.gradation);
        if (file.blackIsWhite) std::ranges::replace(pixels, std::uint8_t{0}, std::uint8_t{255});
    }
}

bool Ready(SQIF& file, std::int64_t x, std::int64_t y, std::int64_t width, std::int64_t height) {
    SQIF_qifError = file.tagsOnly ? SQIFError::Failed : SQIFError::None;
    const bool inside = x >= 0 && y >= 0 && width > 0 && height > 0 &&
                        x + width <= static_cast<std::int64_t>(file.width) &&
                        y + height <= static_cast<std::int64_t>(file.height);
    if (file.tagsOnly || !inside) return false;
    SQIF_Map(file);
    return true;
}

bool ReadyToWrite(SQIF& file, std::int64_t x, std::int64_t y, std::int64_t width, std::int64_t height) {
    return Ready(file, x, y, width, height) && (file.writable || SQIF_Fail(file, SQIFError::Failed));
}

bool ReadyFor(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t count, Direction direction,
              bool writing) {
    const bool across = direction == Direction::Row;
    const std::int32_t width = across ? count : 1, height = across ? 1 : count;
    return writing ? ReadyToWrite(file, x, y, width, height) : Ready(file, x, y, width, height);
}

// A single pass over a large file would drive the pages of all others out of memory. When it arrives at pages
// that aren't there, those behind it leave first.
template <class Byte> void MakeRoom(SQIF& file, std::size_t x, std::size_t y, const Lanes<Byte>& lanes) {
    if (file.sequentialHints != 1 || !file.cached) return;
    const std::size_t tile = y / SQIF_tileHeight * file.tilesAcross + x / SQIF_tileWidth;
    const bool resident = std::all_of(lanes.begin(), lanes.end(), [&](const Lane<Byte>& lane) {
        return SACache_PageInMem(*file.cached, tile * file.channels + lane.channel);
    });
    if (!resident) SACache_FlushPages(*file.cached);
}

void Put(SQIF& file, Direction direction, std::int32_t x, std::int32_t y, std::int32_t count,
         const ChannelSet& set, const SScan* scan) {
    if (!ReadyFor(file, x, y, count, direction, true) || !scan) return;
    const Lanes<const std::uint8_t> lanes(file, set, *scan);
    const auto column = static_cast<std::size_t>(x), row = static_cast<std::size_t>(y);
    if (direction == Direction::Row) MakeRoom(file, column, row, lanes);
    Move(file, direction, column, row, std::min(static_cast<std::size_t>(count), scan->allocLength), lanes);
    SQIF_ReportLoss(file);
}

void Get(SQIF& file, Direction direction, std::int32_t x, std::int32_t y, std::int32_t count,
         const ChannelSet& set, SScan* scan) {
    if (!ReadyFor(file, x, y, count, direction, false) || !scan) return;
    const Lanes<std::uint8_t> lanes(file, set, *scan);
    const auto column = static_cast<std::size_t>(x), row = static_cast<std::size_t>(y);
    const std::size_t length = std::min(static_cast<std::size_t>(count), scan->allocLength);
    if (direction == Direction::Row) MakeRoom(file, column, row, lanes);
    Move(file, direction, column, row, length, lanes);
    Translate(file, length, lanes);
    scan->uniChannels = {};
    SQIF_ReportLoss(file);
}

bool HasChannel(const SQIF& file, std::int32_t channel) {
    if (channel >= 0 && static_cast<std::size_t>(channel) < file.channels) return true;
    return SQIF_Fail(file, SQIFError::NoSuchChannel);
}

void Produce(SQIF& file, Direction direction, std::int32_t x, std::int32_t y, std::int32_t count,
             SQIFProducer producer, SScan* scan) {
    if (!ReadyFor(file, x, y, count, direction, false)) return;
    const auto column = static_cast<std::size_t>(x), row = static_cast<std::size_t>(y);
    ForEachPiece(file, direction, column, row, static_cast<std::size_t>(count), [&](const Piece& piece) {
        if (file.cached && !SACache_PageUndefined(*file.cached, piece.page)) return;
        const std::size_t tile = piece.page / file.channels;
        producer(static_cast<std::int32_t>(tile % file.tilesAcross * SQIF_tileWidth),
                 static_cast<std::int32_t>(tile / file.tilesAcross * SQIF_tileHeight));
    });
    Get(file, direction, x, y, count, {0, 1, 2, 3}, scan);
}

// The pages of a rectangle, for each row of tiles.
template <class Visit> void ForEachPageRange(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t width,
                                             std::int32_t height, Visit visit) {
    SQIF_qifError = SQIFError::None;
    if (!file.cached || !Ready(file, x, y, width, height)) return;
    const auto left = static_cast<std::size_t>(x), right = left + static_cast<std::size_t>(width) - 1;
    const auto low = static_cast<std::size_t>(y), high = low + static_cast<std::size_t>(height) - 1;
    for (std::size_t row = low / SQIF_tileHeight; row <= high / SQIF_tileHeight; ++row) {
        const std::size_t tiles = row * file.tilesAcross;
        visit((tiles + left / SQIF_tileWidth) * file.channels,
              (tiles + right / SQIF_tileWidth + 1) * file.channels - 1);
    }
    SQIF_ReportLoss(file);
}

} // namespace

void SQIF_PutScans(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t count, const ChannelSet& set,
                   const SScan* scan) {
    Put(file, Direction::Row, x, y, count, set, scan);
}

void SQIF_GetScans(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t count, const ChannelSet& set,
                   SScan* scan) {
    Get(file, Direction::Row, x, y, count, set, scan);
}

void SQIF_PutColumn(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t count, const ChannelSet& set,
                    const SScan* scan) {
    Put(file, Direction::Column, x, y, count, set, scan);
}

void SQIF_GetColumn(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t count, const ChannelSet& set,
                    SScan* scan) {
    Get(file, Direction::Column, x, y, count, set, scan);
}

void SQIF_PutScan(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t channel, BytesIn pixels) {
    if (!ReadyToWrite(file, x, y, std::ssize(pixels), 1) || !HasChannel(file, channel)) return;
    const Lanes<const std::uint8_t> lanes(static_cast<std::size_t>(channel),
                                          reinterpret_cast<const std::uint8_t*>(pixels.data()));
    Move(file, Direction::Row, static_cast<std::size_t>(x), static_cast<std::size_t>(y), pixels.size(),
         lanes);
    SQIF_ReportLoss(file);
}

void SQIF_GetScan(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t channel, BytesOut pixels) {
    if (!Ready(file, x, y, std::ssize(pixels), 1) || !HasChannel(file, channel)) return;
    const Lanes<std::uint8_t> lanes(static_cast<std::size_t>(channel),
                                    reinterpret_cast<std::uint8_t*>(pixels.data()));
    Move(file, Direction::Row, static_cast<std::size_t>(x), static_cast<std::size_t>(y), pixels.size(),
         lanes);
    Translate(file, pixels.size(), lanes);
    SQIF_ReportLoss(file);
}

void SQIF_PutScan3(SQIF& file, std::int32_t x, std::int32_t y, BytesIn first, BytesIn second, BytesIn third) {
    SQIF_PutScan(file, x, y, 0, first);
    SQIF_PutScan(file, x, y, 1, second);
    SQIF_PutScan(file, x, y, 2, third);
}

void SQIF_GetScan3(SQIF& file, std::int32_t x, std::int32_t y, BytesOut first, BytesOut second,
                   BytesOut third) {
    SQIF_GetScan(file, x, y, 0, first);
    SQIF_GetScan(file, x, y, 1, second);
    SQIF_GetScan(file, x, y, 2, third);
}

void SQIF_PutPixel(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t channel, std::uint8_t value) {
    SQIF_PutScan(file, x, y, channel, {&value, 1});
}

std::uint8_t SQIF_GetPixel(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t channel) {
    std::uint8_t value = 0;
    SQIF_GetScan(file, x, y, channel, {&value, 1});
    return value;
}

void SQIF_PGetScans(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t count, SQIFProducer producer,
                    SScan* scan) {
    Produce(file, Direction::Row, x, y, count, producer, scan);
}

void SQIF_PGetColumn(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t count, SQIFProducer producer,
                     SScan* scan) {
    Produce(file, Direction::Column, x, y, count, producer, scan);
}

void SQIF_GetRestoredScans(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t count,
                           const ChannelSet& set, SScan* scan) {
    if (!Ready(file, x, y, count, 1) || !scan) return;
    if (!file.cached) {
        SQIF_qifError = SQIFError::Failed;
        return;
    }
    const std::size_t length = std::min(static_cast<std::size_t>(count), scan->allocLength);
    const std::size_t channels = std::min(file.channels, static_cast<std::size_t>(scan->channelCount));
    std::uint8_t reason = ioNone;
    const ErrorLevel level;
    ForEachPiece(file, Direction::Row, static_cast<std::size_t>(x), static_cast<std::size_t>(y), length,
                 [&](const Piece& piece) {
                     for (std::size_t c = 0; c < channels; ++c) {
                         if (!set.has(c)) continue;
                         const std::size_t page = piece.page + c;
                         std::uint8_t* pixels = PageOf(file, page, SACacheUse::Read) + piece.offset;
                         FileIO_Seek64(file.file,
                                       file.dataOffset +
                                           static_cast<std::int64_t>(page * SQIF_pageSize + piece.offset),
                                       SeekOrigin::Start);
                         FileIO_Read(file.file, pixels, piece.count);
                         if (FileIO_ioError != ioNone) reason = FileIO_ioError;
                         std::memcpy(scan->channels[c] + piece.start, pixels, piece.count);
                     }
                 });
    if (reason != ioNone) SQIF_qifError = SQIF_CodeOf(reason);
}

void SQIF_PartialCache(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t width, std::int32_t height) {
    ForEachPageRange(file, x, y, width, height, [&](std::size_t first, std::size_t last) {
        for (std::size_t page = first; page <= last; ++page) {
            SACache_AccessPage(*file.cached, page, SACacheUse::Read);
        }
    });
}

void SQIF_PartialFlush(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t width, std::int32_t height) {
    ForEachPageRange(file, x, y, width, height, [&](std::size_t first, std::size_t last) {
        SACache_PartialFlush(*file.cached, first, last);
    });
}
