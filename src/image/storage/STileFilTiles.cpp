#include "image/storage/STileFilParts.h"

#include <algorithm>
#include <cstring>
#include <utility>

// ---- Tiles and their blocks -----------------------------------------------------------------------------

namespace {

// In front of the channels there are zeros, which nobody reads.
std::size_t PrefixLength(const STileFil& file) {
    return file.version == 1 ? 20 : 4;
}

void StartBlock(STileFil& file) {
    file.block.clear();
    const std::size_t length = PrefixLength(file);
    std::memset(file.block.room(length), 0, length);
    file.block.add(length);
}

std::int32_t BlockOf(const STileFil& file, std::int32_t tile, std::size_t channel) {
    return static_cast<std::int32_t>(channel) * file.tilesPerChannel() + tile;
}

// Of a block with these channels, from first on.
bool ReadBlock(STileFil& file, STileFilTile& tile, std::int32_t block, std::size_t first, std::size_t count) {
    if (!STileFil_RetrieveBlock(file, block)) return false;
    if (file.block.left() == 0) return true;
    file.block.take(PrefixLength(file));
    for (std::size_t c = first; c < first + count; ++c) {
        if (!STileFil_ReadTileChan(file, tile, c)) return STileFil_Fail(file, SBlckFilError::Damaged);
    }
    return true;
}

bool ReadTile(STileFil& file, STileFilTile& tile, std::int32_t number) {
    tile.file = &file;
    tile.number = number;
    tile.dirty = {};
    tile.uniform = file.params.indexed ? ChannelSet{0} : file.access;
    tile.values.fill(file.background());
    if (!file.separate()) return ReadBlock(file, tile, number, 0, file.storedChannels());
    for (std::size_t c = 0; c < file.storedChannels(); ++c) {
        if (file.access.has(c) && !ReadBlock(file, tile, BlockOf(file, number, c), c, 1)) return false;
    }
    return true;
}

void Count(STileFil& file, const STileFilTile& tile, const ChannelSet& written) {
    STileFilTile old;
    if (!ReadTile(file, old, tile.number)) return;
    STileFil_CountLevels(file, old, written, -1);
    STileFil_CountLevels(file, tile, written, 1);
}

// What a full disk has cost once is lost; the tiles that follow would only say so again.
void WriteTile(STileFil& file, STileFilTile& tile) {
    const ChannelSet dirty = std::exchange(tile.dirty, {});
    if (dirty.empty() || file.lost != SBlckFilError::None) return;
    // An image that is changed gets its new colours before the pixels that have them.
    if (file.mode == STileFilMode::Update && file.colours > file.storedColours && !STileFil_StoreLut(file))
        return;
    if (!file.counts.empty()) Count(file, tile, file.separate() ? dirty : SScan_maxChannelSet);
    if (!file.separate()) {
        StartBlock(file);
        bool filled = false;
        for (std::size_t c = 0; c < file.storedChannels(); ++c)
            filled |= STileFil_WriteTileChan(file, tile, c);
        filled ? STileFil_StoreBlock(file, tile.number) : STileFil_EmptyBlock(file, tile.number);
        return;
    }
    for (std::size_t c = 0; c < file.storedChannels(); ++c) {
        if (!dirty.has(c)) continue;
        StartBlock(file);
        const std::int32_t block = BlockOf(file, tile.number, c);
        STileFil_WriteTileChan(file, tile, c) ? STileFil_StoreBlock(file, block)
                                              : STileFil_EmptyBlock(file, block);
    }
}

// ---- The tiles in memory --------------------------------------------------------------------------------

// The one that wasn't used for the longest time, as a list of one. Its memory serves the next tile.
STileFilTiles TakeOldest(STileFil& file) {
    WriteTile(file, file.idle.front());
    file.tiles.erase(file.idle.front().number);
    STileFilTiles oldest;
    oldest.splice(oldest.end(), file.idle, file.idle.begin());
    return oldest;
}

} // namespace

const std::uint8_t* STileFil_Pixels(const STileFilTile& tile, std::size_t channel) {
    return tile.pixels.get() + tile.file->plane[channel] * tile.file->tilePixels();
}

std::uint8_t* STileFil_FillPixels(STileFilTile& tile, std::size_t channel) {
    const STileFil& file = *tile.file;
    const std::size_t count = file.tilePixels();
    if (!tile.pixels) tile.pixels = std::make_unique_for_overwrite<std::uint8_t[]>(file.planes * count);
    std::uint8_t* pixels = tile.pixels.get() + file.plane[channel] * count;
    if (tile.uniform.has(channel)) {
        std::memset(pixels, tile.values[channel], count);
        tile.uniform.remove(channel);
    }
    return pixels;
}

STileFilTile* STileFil_UseTile(STileFil& file, std::int32_t number) {
    if (const auto found = file.tiles.find(number); found != file.tiles.end()) {
        const auto tile = found->second;
        if (tile->users == 0) file.idle.splice(file.idle.end(), file.idle, tile);
        return &*tile;
    }
    STileFilTiles tile;
    while (file.tiles.size() >= file.cacheSize && !file.idle.empty()) tile = TakeOldest(file);
    if (tile.empty()) tile.emplace_back();
    if (!ReadTile(file, tile.front(), number)) return nullptr;
    file.tiles.emplace(number, tile.begin());
    file.idle.splice(file.idle.end(), tile);
    return &file.idle.back();
}

void STileFil_WriteTiles(STileFil& file) {
    for (STileFilTiles* tiles : {&file.idle, &file.busy}) {
        for (STileFilTile& tile : *tiles) WriteTile(file, tile);
    }
}

void STileFil_FlushTiles(STileFil& file) {
    STileFil_WriteTiles(file);
    file.tiles.clear();
    file.idle.clear();
    file.busy.clear();
}

void STileFil_SetPlanes(STileFil& file, const ChannelSet& access) {
    file.access = access;
    file.planes = 0;
    for (std::size_t c = 0; c < file.plane.size(); ++c) {
        if (access.has(c)) file.plane[c] = static_cast<std::uint8_t>(file.planes++);
    }
    if (file.params.indexed) file.planes = 1;
}

// ---- For callers ----------------------------------------------------------------------------------------

STileFilTile* STileFil_AccessTile(STileFil& file, std::int32_t column, std::int32_t row) {
    STileFilTile* tile = nullptr;
    if (column < 0 || row < 0 || column >= file.across() || row >= file.down()) return nullptr;
    STileFil_Do(file, [&] {
        const std::int32_t number = row * file.across() + column;
        tile = STileFil_UseTile(file, number);
        if (tile && tile->users++ == 0) file.busy.splice(file.busy.end(), file.idle, file.tiles[number]);
    });
    return tile;
}

std::uint8_t* STileFil_AccessRawTileData(STileFilTile* tile, std::size_t channel) {
    if (!tile || !(tile->file->params.indexed ? channel == 0 : tile->file->access.has(channel)))
        return nullptr;
    std::uint8_t* pixels = nullptr;
    STileFil_Do(*tile->file, [&] { pixels = STileFil_FillPixels(*tile, channel); });
    return pixels;
}

void STileFil_SetTileDirtyFlags(STileFilTile& tile, const ChannelSet& changed) {
    STileFil& file = *tile.file;
    for (std::size_t c = 0; c < file.storedChannels(); ++c) {
        if (changed.has(c) && (file.params.indexed || file.access.has(c))) tile.dirty.add(c);
    }
    file.written = true;
    file.seeksUniform = false;
}

void STileFil_ReleaseTile(STileFil& file, std::int32_t column, std::int32_t row) {
    const auto found = file.tiles.find(row * file.across() + column);
    if (found == file.tiles.end() || found->second->users == 0) return;
    if (--found->second->users == 0) file.idle.splice(file.idle.end(), file.busy, found->second);
}

void STileFil_SetTileCacheSize(STileFil& file, std::size_t tiles) {
    file.cacheSize = std::max<std::size_t>(tiles, 1);
    STileFil_Do(file, [&] {
        while (file.tiles.size() > file.cacheSize && !file.idle.empty()) TakeOldest(file);
    });
}
