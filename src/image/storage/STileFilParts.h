// An open tile file, for the sources of STileFil only.
//
// Its block file holds a block for each tile or, with separate channels, for each channel of a tile: all
// tiles of the first channel, then those of the second. The blocks behind them are small pictures, the
// colours of an indexed image and the tags. A tile has the pixels of its lines one behind the other, from its
// top line on; tiles count from the top left corner. What an empty block stands for is white, or index 0.
//
// An indexed image is kept as one channel of indices; its colours come in when scans are read or written.
#pragma once

#include "image/SScan.h"
#include "image/storage/STileFil.h"

#include <array>
#include <exception>
#include <list>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

// The bytes of a block on their way to the file or from it. Numbers have the most significant byte first,
// reals the least significant one.
class STileFilBlock {
public:
    void clear() {
        size_ = position_ = 0;
        cut_ = false;
    }
    BytesIn bytes() const { return {bytes_.data(), size_}; }

    std::uint8_t* room(std::size_t count); // behind the last byte; add() says how much of it was used
    void add(std::size_t count) { size_ += count; }
    void cutAt(std::size_t size) { size_ = size; }
    void putByte(std::uint8_t value);
    void putNumber(std::int32_t value);
    void putReal(double value);
    void putBytes(BytesIn bytes);

    // From the start on. Behind the end everything is 0, and cut() says so.
    std::size_t left() const { return size_ - position_; }
    bool cut() const { return cut_; }
    std::span<const std::uint8_t> take(std::size_t count) { // or none at all
        cut_ |= count > left();
        if (cut_) return {};
        position_ += count;
        return {bytes_.data() + position_ - count, count};
    }
    std::uint8_t getByte();
    std::int32_t getNumber();
    double getReal();

private:
    std::vector<std::uint8_t> bytes_;
    std::size_t size_ = 0;
    std::size_t position_ = 0;
    bool cut_ = false;
};

struct STileFilTile {
    STileFil* file = nullptr;
    std::int32_t number = 0;
    std::size_t users = 0;
    ChannelSet dirty;
    ChannelSet uniform; // channels of one value, whose pixels aren't filled in
    SHypColPixel values = {};
    std::unique_ptr<std::uint8_t[]> pixels; // of the accessed channels; made when one of them needs it
};
using STileFilTiles = std::list<STileFilTile>;

struct STileFilTag {
    std::string name;
    std::string data;
};

// Pixels of one channel, along a row or column.
struct STileFilStrip {
    std::size_t channel;
    std::uint8_t* pixels;
};
struct STileFilSpan {
    bool column = false;
    std::int32_t x = 0;
    std::int32_t y = 0;
    std::int32_t count = 0;
};

// What is known of the tiles that were last asked for in one line.
struct STileFilUniform {
    bool valid = false;
    bool column = false;
    std::int32_t first = 0; // along the line
    std::int32_t last = 0;
    std::int32_t line = 0;
    ChannelSet channels;
    SHypColPixel values = {};
};

using STileFilCounts = std::array<std::int64_t, 256>;
enum class STileFilMode : std::uint8_t { Read, Update, Created };

struct STileFil {
    std::string name;
    Owned<SBlckFil> blocks;
    STileFilBlock block;
    STileFilParams params;
    std::int32_t version = 1; // 2: with separate channels
    STileFilMode mode = STileFilMode::Read;
    STileFilPattern pattern = STileFilPattern::Rows;
    bool written = false;
    bool headerChanged = false;
    SBlckFilError error = SBlckFilError::None; // the first one of this operation
    SBlckFilError lost = SBlckFilError::None;  // what has cost pixels

    // The tiles in memory. Those in use are never written back; the others are in the order of their last
    // use.
    STileFilTiles idle;
    STileFilTiles busy;
    std::unordered_map<std::int32_t, STileFilTiles::iterator> tiles;
    std::size_t cacheSize = 1;

    ChannelSet access;                     // channels that tiles have pixels for
    std::array<std::uint8_t, 128> plane{}; // where in a tile's pixels, by channel
    std::size_t planes = 0;
    ChannelSet selection;
    std::vector<std::uint8_t> selected; // the channels that scans have, in order
    bool seeksUniform = false;
    STileFilUniform uniform;
    std::vector<std::uint8_t> line; // of indices

    std::int32_t lutBlock = 0; // 0: no indexed image
    SImageLUT lut = {};
    std::size_t colours = 0;
    std::size_t storedColours = 0; // of them, in the file
    bool lutGrows = false;
    bool lutOverflow = false;
    bool indices = false;

    bool overviewOnly = false;
    std::int32_t overviewWidth = 0;
    std::int32_t overviewHeight = 0;
    std::vector<std::vector<std::uint8_t>> overviews; // by channel; empty: not loaded
    std::vector<std::int32_t> overviewColumns;        // the image's columns that they show
    std::vector<std::int32_t> overviewRows;
    ChannelSet overviewDirty;

    std::int32_t tagBlock = 0; // 0: none yet
    std::vector<STileFilTag> tags;
    std::size_t nextTag = 0;
    bool tagsRead = false;
    bool tagsDirty = false;

    std::vector<STileFilCounts> counts; // by channel, of whole tiles; only in a new file

    std::int32_t side() const { return 64 << static_cast<int>(params.tileSize); }
    std::size_t tilePixels() const {
        return static_cast<std::size_t>(side()) * static_cast<std::size_t>(side());
    }
    std::int32_t across() const { return (params.width - 1) / side() + 1; }
    std::int32_t down() const { return (params.height - 1) / side() + 1; }
    std::int32_t tilesPerChannel() const { return across() * down(); }
    bool separate() const { return !params.indexed && params.flags.has(STileFilFlag::SeparateChannels); }
    std::int32_t tileBlocks() const { return tilesPerChannel() * (separate() ? params.channels : 1); }
    std::size_t storedChannels() const { // of pixels
        return params.indexed ? 1 : static_cast<std::size_t>(params.channels);
    }
    std::uint8_t background() const { return params.indexed ? 0 : 255; }
};

// ---- Failures: the first one of an operation is raised and stays ----------------------------------------

bool STileFil_Fail(STileFil& file, SBlckFilError code);

// A public operation.
template <class Work> void STileFil_Do(STileFil& file, Work work) {
    file.error = SBlckFilError::None;
    try {
        work();
    } catch (const std::exception&) {
        STileFil_Fail(file, SBlckFilError::NoMemory);
        file.lost = file.error; // perhaps in the middle of storing a tile
    }
    SBlckFil_error = file.error != SBlckFilError::None ? file.error : file.lost;
}

// The file's block buffer to and from the block file.
bool STileFil_StoreBlock(STileFil& file, std::int32_t number);
bool STileFil_EmptyBlock(STileFil& file, std::int32_t number);
bool STileFil_RetrieveBlock(STileFil& file, std::int32_t number); // an empty one has no bytes
std::int32_t STileFil_GetFreeBlockId(STileFil& file);

// ---- Channels of tiles (STileFilCoding) -----------------------------------------------------------------

// FALSE when it is the background throughout.
bool STileFil_WriteTileChan(STileFil& file, const STileFilTile& tile, std::size_t channel);
bool STileFil_ReadTileChan(STileFil& file, STileFilTile& tile, std::size_t channel);
void STileFil_CountLevels(STileFil& file, const STileFilTile& tile, const ChannelSet& channels,
                          std::int64_t sign);

// ---- Tiles (STileFilTiles) ------------------------------------------------------------------------------

STileFilTile* STileFil_UseTile(STileFil& file, std::int32_t number); // until the next one is used
const std::uint8_t* STileFil_Pixels(const STileFilTile& tile, std::size_t channel);
std::uint8_t* STileFil_FillPixels(STileFilTile& tile, std::size_t channel); // for writing, or not uniform
void STileFil_WriteTiles(STileFil& file);                                   // they stay in memory
void STileFil_FlushTiles(STileFil& file);                                   // they leave it
void STileFil_SetPlanes(STileFil& file, const ChannelSet& access);

// ---- Indexed images (STileFilIndexed) -------------------------------------------------------------------

void STileFil_NeedLut(STileFil& file);
bool STileFil_StoreLut(STileFil& file);
void STileFil_ScanToIndices(STileFil& file, const SScan& scan, std::span<std::uint8_t> indices);
void STileFil_IndicesToScan(STileFil& file, std::span<const std::uint8_t> indices, bool asIndices,
                            SScan& scan);

// ---- Small pictures (STileFilOverview) ------------------------------------------------------------------

void STileFil_GetOverviewSize(std::int32_t width, std::int32_t height, std::int32_t& overviewWidth,
                              std::int32_t& overviewHeight);
void STileFil_ApplyScanToOvwImg(STileFil& file, const STileFilSpan& span,
                                std::span<const STileFilStrip> strips);
void STileFil_GetScanOvwImg(STileFil& file, const STileFilSpan& span, std::span<const STileFilStrip> strips);
void STileFil_FlushOverviewImg(STileFil& file);

// ---- Tags (STileFilTags) --------------------------------------------------------------------------------

bool STileFil_WriteTags(STileFil& file); // TRUE when the header has to follow
void STileFil_StoreLevelCounts(STileFil& file);
void STileFil_DropLevelCounts(STileFil& file);
