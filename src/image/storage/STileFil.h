// Images in files of square tiles, for access in any order: rows, columns, single channels.
//
// Row 0 is the bottom row. What was never written is white: 255, or the first colour of an indexed image.
// Tiles stay in memory and reach the file later, so that a full disk may show late: an operation that lost
// pixels, and every one after it on the same file, leaves the reason in SBlckFil_error, the close too.
// Failures are raised once, in section "SBlckFil".
#pragma once

#include "base/Bytes.h"
#include "base/EnumSet.h"
#include "base/Owned.h"
#include "image/ChannelSet.h"
#include "image/SImage.h"
#include "image/storage/SBlckFil.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

struct SScan;

enum class STileFilFlag : std::uint8_t {
    SeparateChannels = 0, // each channel has tiles of its own; channels can be added
    Overview = 1,         // keeps a small picture; not for small images
    GreyCounts = 2,       // counts the pixels of each level into tags "GREYLEVELCOUNT_0" and so on
    Compressed = 3
};
enum class STileFilTileSize : std::uint8_t { Pixels64 = 0, Pixels128 = 1, Pixels256 = 2, Pixels512 = 3 };
enum class STileFilCoding : std::uint8_t { Default = 0, Bilevel = 1, Runs = 2, Raw = 3, Delta = 4 };

struct STileFilParams {
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::int32_t channels = 1; // of an indexed image: of its colours
    double linesCMx = 120;
    double linesCMy = 120;
    EnumSet<STileFilFlag, std::uint32_t> flags; // from bit 16 on they are the caller's
    bool indexed = false;                       // pixels are numbers of at most 256 colours
    STileFilTileSize tileSize = STileFilTileSize::Pixels256;
    STileFilCoding coding = STileFilCoding::Runs;
};

struct STileFil;
void Free(STileFil* file) noexcept; // closes it

// The tiles of one row, of one column, or of the longer of them stay in memory.
enum class STileFilPattern : std::uint8_t { Rows = 0, Columns = 1, Both = 2 };
Owned<STileFil> STileFil_Create(std::string_view name, STileFilPattern pattern,
                                STileFilParams& params); // corrected where they are impossible

struct STileFilView {
    STileFilPattern pattern = STileFilPattern::Rows;
    bool update = false;
    bool indices = false;  // rows of an indexed image as numbers instead of colours
    bool overview = false; // the small picture in place of the image, if there is one
};
Owned<STileFil> STileFil_Open(std::string_view name, const STileFilView& view);
void STileFil_Close(Owned<STileFil>& file);
void STileFil_Discard(Owned<STileFil>& file); // removes it; nothing fails

void STileFil_GetParams(const STileFil* file,
                        STileFilParams& params); // of the small picture, if it was opened
bool STileFil_ChangeLineResolution(STileFil* file, double linesCMx, double linesCMy);

// ---- Pixels: rows run to the right from x, columns up from y. They are cut at the image's edges ---------

void STileFil_GetHScan(STileFil& file, std::int32_t x, std::int32_t y, std::int32_t count, SScan* scan);
void STileFil_PutHScan(STileFil& file, std::int32_t x, std::int32_t y, std::int32_t count, const SScan* scan);
void STileFil_GetVScan(STileFil& file, std::int32_t x, std::int32_t y, std::int32_t count, SScan* scan);
void STileFil_PutVScan(STileFil& file, std::int32_t x, std::int32_t y, std::int32_t count, const SScan* scan);

// ---- Channels: a scan's channels are the selected ones in their order -----------------------------------

bool STileFil_SetChannelSelect(STileFil& file, const ChannelSet& set); // FALSE for what isn't accessed
// Only with separate channels: the others cost no memory then. Empty, and nothing has changed, while tiles
// are in use and when the image has none of the set.
ChannelSet STileFil_SetChannelAccess(STileFil& file, const ChannelSet& set);
ChannelSet STileFil_GetChannelAccess(const STileFil& file);
std::int32_t STileFil_AddChannels(STileFil* file, std::int32_t count); // how many; they are accessed then
bool STileFil_IsChannelEmpty(STileFil* file, std::int32_t channel);

// ---- The colours of an indexed image --------------------------------------------------------------------

// An image takes up the colours that are written into it, until it is given a table.
void STileFil_GetLUT(STileFil& file, std::size_t& colours, std::size_t& channels, SImageLUT& lut);
void STileFil_SetLUT(STileFil& file, std::size_t colours, const SImageLUT& lut);
bool STileFil_LutOverflow(const STileFil* file); // there were more than 256

// ---- Tags: bytes under a name of at most 128 characters, which the walk delivers one by one -------------

void STileFil_PutTag(STileFil& file, std::string_view name, BytesIn data);
bool STileFil_GetTag(STileFil& file, std::string_view name, std::string& data);
void STileFil_DestroyTag(STileFil& file, std::string_view name);
bool STileFil_GetFirstTag(STileFil& file, std::string& name, std::string& data);
bool STileFil_GetNextTag(STileFil& file, std::string& name, std::string& data);
std::size_t STileFil_TagSize(STileFil& file); // of the next one

// ---- Whole tiles, counted from the top left corner. They stay in memory until they are released ---------

struct STileFilTile;
STileFilTile* STileFil_AccessTile(STileFil& file, std::int32_t column, std::int32_t row);
std::uint8_t* STileFil_AccessRawTileData(STileFilTile* tile, std::size_t channel);
void STileFil_SetTileDirtyFlags(STileFilTile& tile, const ChannelSet& changed);
void STileFil_ReleaseTile(STileFil& file, std::int32_t column, std::int32_t row);
void STileFil_SetTileCacheSize(STileFil& file, std::size_t tiles);
