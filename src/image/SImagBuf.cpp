#include "image/SImagBuf.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/process/Processe.h"
#include "image/SScan.h"
#include "image/ScanOps.h"
#include "image/storage/MMap.h"
#include "image/storage/SQIF.h"
#include "image/storage/STileFil.h"
#include "std/base/libbase/Memory.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <string>
#include <unordered_set>
#include <vector>

constinit SImagBufError SImagBuf_error = SImagBufError::None;
constinit std::size_t SImagBuf_maxPages = 64;

struct SImagBuf {
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::int32_t channels = 0;
    ChannelSet selection;
    std::vector<std::size_t> selected; // the same, in order

    // One of these, or nothing when all buffers were destroyed.
    std::unique_ptr<std::uint8_t[]> memory; // row by row, one channel behind the other
    Owned<SQIF> pages;
    Owned<STileFil> tiles;
    Owned<SScan> pixel; // to reach single ones on disk

    std::uint8_t* at(std::size_t channel, std::int32_t x, std::int32_t y) const {
        return &memory[(channel * static_cast<std::size_t>(height) + static_cast<std::size_t>(y)) *
                           static_cast<std::size_t>(width) +
                       static_cast<std::size_t>(x)];
    }
    bool has(std::int32_t x, std::int32_t y) const { return x >= 0 && y >= 0 && x < width && y < height; }
};

namespace {

constexpr std::int64_t pageSide = 128;

constinit Lasting<std::unordered_set<SImagBuf*>> buffers;

bool FitsIntoMemory(const SImagBuf& buffer) {
    const auto pages = [](std::int32_t length) {
        return static_cast<std::size_t>((length + pageSide - 1) / pageSide);
    };
    return pages(buffer.width) * pages(buffer.height) <= SImagBuf_maxPages;
}

bool UseMemory(SImagBuf& buffer) {
    try {
        const std::size_t pixels =
            static_cast<std::size_t>(buffer.width) * static_cast<std::size_t>(buffer.height);
        buffer.memory = std::make_unique_for_overwrite<std::uint8_t[]>(
            pixels * static_cast<std::size_t>(buffer.channels));
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
}

// Both kinds of files lose their names at once, so they vanish with the buffer or the program.
//
// Pages are in memory as far as there is room, and have room on the disk for all of it. Without that, tiles
// do better.
bool UsePages(SImagBuf& buffer) {
    if (!MMap_MMapEnabled()) return false;
    std::string name;
    SFilMisc_CreateTmpName(name, ".QIF");
    const ErrorLevel level;
    buffer.pages = SQIF_Create(name, buffer.width, buffer.height, buffer.channels);
    DirAcces_RemoveFile(name);
    if (!buffer.pages) return false;
    SQIF_SetDisgardOnClose(*buffer.pages);
    SQIF_Map(*buffer.pages);
    if (!SQIF_MMapped(buffer.pages)) SQIF_Disgard(buffer.pages);
    return bool(buffer.pages);
}

bool UseTiles(SImagBuf& buffer) {
    std::string name;
    SFilMisc_CreateTmpName(name, ".QTF");
    STileFilParams params{.width = buffer.width, .height = buffer.height, .channels = buffer.channels};
    ErrorLevel level;
    if (buffer.channels <= 128) buffer.tiles = STileFil_Create(name, STileFilPattern::Both, params);
    DirAcces_RemoveFile(name);
    if (buffer.tiles) return true;
    level.End(); // why it failed
    SImagBuf_error = SImagBufError::NotCreated;
    Messages_SupplyAdditionalInfo(name);
    Messages_Error("SImagBuf", static_cast<std::uint32_t>(SImagBufError::NotCreated));
    return false;
}

void GiveUp(SImagBuf& buffer) {
    buffer.memory = nullptr;
    SQIF_Disgard(buffer.pages);
    STileFil_Discard(buffer.tiles);
}

// The same operation on either kind of file. They raise their errors.
template <auto ofPages, auto ofTiles, class Scan> void
OnDisk(SImagBuf& buffer, std::int32_t x, std::int32_t y, std::size_t count, Scan* scan, SImagBufError code) {
    if (count == 0) return;
    const auto length = static_cast<std::int32_t>(count);
    bool failed = false;
    if (buffer.pages) {
        ofPages(*buffer.pages, x, y, length, buffer.selection, scan);
        failed = SQIF_qifError != SQIFError::None;
    } else if (buffer.tiles) {
        ofTiles(*buffer.tiles, x, y, length, scan);
        failed = SBlckFil_error != SBlckFilError::None;
    }
    if (failed) SImagBuf_error = code;
}

// A scan with one pixel, for so many channels.
SScan* PixelOf(SImagBuf& buffer, std::size_t channels) {
    if (!buffer.pixel) {
        buffer.pixel = SScan_Create(0, 1, false);
        SScan_AddChannels(buffer.pixel, buffer.channels);
    }
    buffer.pixel->channelCount = static_cast<std::int32_t>(channels);
    return buffer.pixel;
}

std::size_t MovedChannels(const SImagBuf& buffer, std::size_t others) {
    return std::min(buffer.selected.size(), others);
}
std::size_t ChannelsOf(const SScan& scan) {
    return static_cast<std::size_t>(std::max(scan.channelCount, 0));
}

// What of a row or column lies in the buffer and has room in the scan.
std::size_t Inside(const SImagBuf& buffer, std::int32_t x, std::int32_t y, std::int32_t count,
                   std::int32_t room, const SScan& scan) {
    if (!buffer.has(x, y) || count <= 0) return 0;
    return std::min(static_cast<std::size_t>(std::min(count, room)), scan.allocLength);
}

void SetLength(SScan& scan, const SImagBuf* buffer, std::int32_t count) {
    const auto wanted = static_cast<std::size_t>(buffer ? std::max(count, 0) : 0);
    scan.length = scan.entries = std::min(wanted, scan.allocLength);
    scan.uniChannels = {};
}

// Stops at the first row that fails.
template <class Work> void EachRow(std::int32_t rows, Work work) {
    for (std::int32_t y = 0; y < rows && SImagBuf_error == SImagBufError::None; ++y) work(y);
}

// For the selected channels; without memory for it the work fails before it begins.
Owned<SScan> RowOf(std::int32_t width, std::size_t channels) {
    auto row = SScan_Create(0, static_cast<std::size_t>(std::max(width, 0)), false);
    SScan_AddChannels(row, static_cast<std::int32_t>(channels));
    if (ChannelsOf(*row) < channels) SImagBuf_error = SImagBufError::GetRow;
    return row;
}
Owned<SScan> RowOf(const SImagBuf& buffer) {
    return RowOf(buffer.width, buffer.selected.size());
}

// Each row through a scan and back.
template <class Change> void ChangeRows(SImagBuf* buffer, Change change) {
    SImagBuf_error = SImagBufError::None;
    if (!buffer) return;
    const auto row = RowOf(*buffer);
    EachRow(buffer->height, [&](std::int32_t y) {
        SImagBuf_GetRow(buffer, 0, y, buffer->width, row);
        if (SImagBuf_error != SImagBufError::None) return;
        change(row.get());
        SImagBuf_PutRow(buffer, 0, y, buffer->width, row);
    });
}

} // namespace

void Free(SImagBuf* buffer) noexcept {
    buffers->erase(buffer);
    GiveUp(*buffer);
    FreeRecord(buffer);
}

Owned<SImagBuf> SImagBuf_Create(std::int32_t width, std::int32_t height, std::int32_t channels) {
    SImagBuf_error = SImagBufError::None;
    auto buffer = MakeOwned<SImagBuf>();
    buffer->width = std::max(width, 0);
    buffer->height = std::max(height, 0);
    buffer->channels = std::clamp(channels, 0, std::int32_t{ChannelSet_size});
    SImagBuf_SelectChannels(buffer, SScan_maxChannelSet);
    if (!(FitsIntoMemory(*buffer) && UseMemory(*buffer)) && !UsePages(*buffer) && !UseTiles(*buffer))
        return nullptr;

    static constinit bool installed = false;
    if (!std::exchange(installed, true)) Processe_InstallTerminationProcedure(SImagBuf_DestroyAll);
    buffers->insert(buffer);
    return buffer;
}

void SImagBuf_Destroy(Owned<SImagBuf>& buffer) {
    buffer = nullptr;
}

void SImagBuf_DestroyAll() {
    for (SImagBuf* buffer : *buffers) GiveUp(*buffer);
}

void SImagBuf_Query(const SImagBuf* buffer, std::int32_t& width, std::int32_t& height,
                    std::int32_t& channels) {
    width = buffer ? buffer->width : 0;
    height = buffer ? buffer->height : 0;
    channels = buffer ? buffer->channels : 0;
}

void SImagBuf_SelectChannels(SImagBuf* buffer, const ChannelSet& set) {
    if (!buffer) return;
    ChannelSet mine;
    std::vector<std::size_t> selected;
    for (std::size_t c = 0; c < static_cast<std::size_t>(buffer->channels); ++c) {
        if (!set.has(c)) continue;
        mine.add(c);
        selected.push_back(c);
    }
    if (buffer->tiles && !STileFil_SetChannelSelect(*buffer->tiles, mine)) return;
    buffer->selection = mine;
    buffer->selected = std::move(selected);
}

// ---- Rows, columns and pixels ---------------------------------------------------------------------------

void SImagBuf_PutRow(SImagBuf* buffer, std::int32_t x, std::int32_t y, std::int32_t count,
                     const SScan* scan) {
    SImagBuf_error = SImagBufError::None;
    if (!buffer) return;
    const std::size_t length = Inside(*buffer, x, y, count, buffer->width - x, *scan);
    if (buffer->memory) {
        for (std::size_t k = 0; length > 0 && k < MovedChannels(*buffer, ChannelsOf(*scan)); ++k)
            std::memcpy(buffer->at(buffer->selected[k], x, y), scan->channels[k], length);
    } else {
        OnDisk<SQIF_PutScans, STileFil_PutHScan>(*buffer, x, y, length, scan, SImagBufError::PutRow);
    }
}

void SImagBuf_GetRow(SImagBuf* buffer, std::int32_t x, std::int32_t y, std::int32_t count, SScan* scan) {
    SImagBuf_error = SImagBufError::None;
    SetLength(*scan, buffer, count);
    if (!buffer) return;
    const std::size_t length = Inside(*buffer, x, y, count, buffer->width - x, *scan);
    if (buffer->memory) {
        for (std::size_t k = 0; length > 0 && k < MovedChannels(*buffer, ChannelsOf(*scan)); ++k)
            std::memcpy(scan->channels[k], buffer->at(buffer->selected[k], x, y), length);
    } else {
        OnDisk<SQIF_GetScans, STileFil_GetHScan>(*buffer, x, y, length, scan, SImagBufError::GetRow);
    }
}

void SImagBuf_PutCol(SImagBuf* buffer, std::int32_t x, std::int32_t y, std::int32_t count,
                     const SScan* scan) {
    SImagBuf_error = SImagBufError::None;
    if (!buffer) return;
    const std::size_t length = Inside(*buffer, x, y, count, buffer->height - y, *scan);
    if (buffer->memory) {
        for (std::size_t k = 0; length > 0 && k < MovedChannels(*buffer, ChannelsOf(*scan)); ++k)
            Composer(scan->channels[k], buffer->at(buffer->selected[k], x, y), length,
                     static_cast<std::size_t>(buffer->width));
    } else {
        OnDisk<SQIF_PutColumn, STileFil_PutVScan>(*buffer, x, y, length, scan, SImagBufError::PutCol);
    }
}

void SImagBuf_GetCol(SImagBuf* buffer, std::int32_t x, std::int32_t y, std::int32_t count, SScan* scan) {
    SImagBuf_error = SImagBufError::None;
    SetLength(*scan, buffer, count);
    if (!buffer) return;
    const std::size_t length = Inside(*buffer, x, y, count, buffer->height - y, *scan);
    if (buffer->memory) {
        for (std::size_t k = 0; length > 0 && k < MovedChannels(*buffer, ChannelsOf(*scan)); ++k)
            Decompose(buffer->at(buffer->selected[k], x, y), scan->channels[k], length,
                      static_cast<std::size_t>(buffer->width));
    } else {
        OnDisk<SQIF_GetColumn, STileFil_GetVScan>(*buffer, x, y, length, scan, SImagBufError::GetCol);
    }
}

void SImagBuf_PutPixel(SImagBuf* buffer, std::int32_t x, std::int32_t y, BytesIn values) {
    SImagBuf_error = SImagBufError::None;
    if (!buffer || !buffer->has(x, y)) return;
    const std::size_t channels = MovedChannels(*buffer, values.size());
    if (buffer->memory) {
        for (std::size_t k = 0; k < channels; ++k)
            *buffer->at(buffer->selected[k], x, y) = static_cast<std::uint8_t>(values[k]);
    } else {
        const SScan* pixel = PixelOf(*buffer, channels);
        for (std::size_t k = 0; k < channels; ++k) *pixel->channels[k] = static_cast<std::uint8_t>(values[k]);
        OnDisk<SQIF_PutScans, STileFil_PutHScan>(*buffer, x, y, 1, pixel, SImagBufError::PutPixel);
    }
}

void SImagBuf_GetPixel(SImagBuf* buffer, std::int32_t x, std::int32_t y, BytesOut values) {
    SImagBuf_error = SImagBufError::None;
    std::ranges::fill(values, std::byte{255});
    if (!buffer || !buffer->has(x, y)) return;
    const std::size_t channels = MovedChannels(*buffer, values.size());
    if (buffer->memory) {
        for (std::size_t k = 0; k < channels; ++k)
            values[k] = std::byte{*buffer->at(buffer->selected[k], x, y)};
    } else {
        SScan* pixel = PixelOf(*buffer, channels);
        for (std::size_t k = 0; k < channels; ++k) *pixel->channels[k] = 255;
        OnDisk<SQIF_GetScans, STileFil_GetHScan>(*buffer, x, y, 1, pixel, SImagBufError::GetPixel);
        for (std::size_t k = 0; k < channels; ++k) values[k] = std::byte{*pixel->channels[k]};
    }
}

// ---- Whole buffers --------------------------------------------------------------------------------------

Owned<SImagBuf> SImagBuf_Copy(SImagBuf* buffer) {
    SImagBuf_error = SImagBufError::None;
    if (!buffer) return nullptr;
    auto copy = SImagBuf_Create(buffer->width, buffer->height, buffer->channels);
    SImagBuf_CopyPart(buffer, 0, 0, buffer->width, buffer->height, copy, 0, 0);
    return SImagBuf_error == SImagBufError::None ? std::move(copy) : nullptr;
}

void SImagBuf_CopyPart(SImagBuf* source, std::int32_t x, std::int32_t y, std::int32_t width,
                       std::int32_t height, SImagBuf* target, std::int32_t targetX, std::int32_t targetY) {
    if (!source || !target) return;
    SImagBuf_error = SImagBufError::None;
    const auto row = RowOf(width, std::min(source->selected.size(), target->selected.size()));
    EachRow(height, [&](std::int32_t line) {
        SImagBuf_GetRow(source, x, y + line, width, row);
        if (SImagBuf_error == SImagBufError::None)
            SImagBuf_PutRow(target, targetX, targetY + line, width, row);
    });
}

void SImagBuf_Fill(SImagBuf* buffer, BytesIn values) {
    SImagBuf_error = SImagBufError::None;
    if (!buffer) return;
    const auto row = RowOf(*buffer);
    row->channelCount = static_cast<std::int32_t>(MovedChannels(*buffer, values.size()));
    for (std::size_t c = 0; c < ChannelsOf(*row); ++c)
        std::memset(row->channels[c], std::to_integer<int>(values[c]), row->length);
    EachRow(buffer->height, [&](std::int32_t y) { SImagBuf_PutRow(buffer, 0, y, buffer->width, row); });
}

void SImagBuf_HoriMirror(SImagBuf* buffer) {
    ChangeRows(buffer, [](SScan* row) { ScanOps_Mirror(row, row); });
}

void SImagBuf_Invert(SImagBuf* buffer) {
    ChangeRows(buffer, ScanOps_Invert);
}

void SImagBuf_VertMirror(SImagBuf* buffer) {
    SImagBuf_error = SImagBufError::None;
    if (!buffer) return;
    const auto lower = RowOf(*buffer), upper = RowOf(*buffer);
    EachRow(buffer->height / 2, [&](std::int32_t y) {
        const std::int32_t opposite = buffer->height - 1 - y;
        const auto move = [&](auto operation, std::int32_t row, SScan* scan) {
            if (SImagBuf_error == SImagBufError::None) operation(buffer, 0, row, buffer->width, scan);
        };
        move(SImagBuf_GetRow, y, lower);
        move(SImagBuf_GetRow, opposite, upper);
        move(SImagBuf_PutRow, y, upper);
        move(SImagBuf_PutRow, opposite, lower);
    });
}
