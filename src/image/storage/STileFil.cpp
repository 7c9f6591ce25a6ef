#include "image/storage/STileFil.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "image/storage/STileFilParts.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>
#include <utility>

namespace {

constexpr std::int32_t newestVersion = 2;
constexpr std::size_t headerSize = 64;
constexpr std::int32_t smallestForOverview = 131072; // pixels
constexpr std::int32_t blocksBehindTiles = 1024;     // more than there ever are
constexpr std::uint32_t knownFlags = 0xFFFF000F;     // the others are cleared

void Raise(std::string_view name, SBlckFilError code) {
    Messages_SupplyAdditionalInfo(name);
    Messages_Error("SBlckFil", static_cast<std::uint32_t>(code));
}

} // namespace

// ---- Blocks ---------------------------------------------------------------------------------------------

std::uint8_t* STileFilBlock::room(std::size_t count) {
    if (bytes_.size() - size_ < count) bytes_.resize(std::max(size_ + count, 2 * bytes_.size()));
    return bytes_.data() + size_;
}

void STileFilBlock::putByte(std::uint8_t value) {
    *room(1) = value;
    ++size_;
}

void STileFilBlock::putNumber(std::int32_t value) {
    StoreNumber(room(sizeof value), value, ByteOrder::BigEndian);
    size_ += sizeof value;
}

void STileFilBlock::putReal(double value) {
    const auto bits = std::bit_cast<std::uint32_t>(static_cast<float>(value));
    StoreNumber(room(sizeof bits), bits, ByteOrder::LittleEndian);
    size_ += sizeof bits;
}

void STileFilBlock::putBytes(BytesIn bytes) {
    if (bytes.empty()) return;
    std::memcpy(room(bytes.size()), bytes.data(), bytes.size());
    size_ += bytes.size();
}

std::uint8_t STileFilBlock::getByte() {
    const auto bytes = take(1);
    return bytes.empty() ? std::uint8_t{0} : bytes[0];
}

std::int32_t STileFilBlock::getNumber() {
    const auto bytes = take(4);
    return bytes.empty() ? 0 : LoadNumber<std::int32_t>(bytes.data(), ByteOrder::BigEndian);
}

double STileFilBlock::getReal() {
    const auto bytes = take(4);
    if (bytes.empty()) return 0;
    return std::bit_cast<float>(LoadNumber<std::uint32_t>(bytes.data(), ByteOrder::LittleEndian));
}

bool STileFil_Fail(STileFil& file, SBlckFilError code) {
    if (file.error == SBlckFilError::None) {
        file.error = code;
        Raise(file.name, code);
    }
    return false;
}

namespace {

bool Succeeded(STileFil& file) { // the block file, which has raised the error
    if (SBlckFil_error == SBlckFilError::None) return true;
    if (file.error == SBlckFilError::None) file.error = SBlckFil_error;
    return false;
}

bool Stored(STileFil& file) {
    if (Succeeded(file)) return true;
    if (file.lost == SBlckFilError::None) file.lost = SBlckFil_error;
    return false;
}

} // namespace

bool STileFil_StoreBlock(STileFil& file, std::int32_t number) {
    SBlckFil_WriteBlock(*file.blocks, number, file.block.bytes(),
                        file.params.flags.has(STileFilFlag::Compressed) ? SBlckFilCoding::Compressed
                                                                        : SBlckFilCoding::Raw);
    return Stored(file);
}

bool STileFil_EmptyBlock(STileFil& file, std::int32_t number) {
    SBlckFil_EmptyBlock(*file.blocks, number);
    return Stored(file);
}

bool STileFil_RetrieveBlock(STileFil& file, std::int32_t number) {
    file.block.clear();
    const std::size_t size = SBlckFil_GetBlockSize(*file.blocks, number);
    if (size > 0) file.block.add(SBlckFil_ReadBlock(*file.blocks, number, {file.block.room(size), size}));
    return Succeeded(file);
}

std::int32_t STileFil_GetFreeBlockId(STileFil& file) {
    std::int32_t number = file.tileBlocks();
    if (file.params.flags.has(STileFilFlag::Overview))
        number += static_cast<std::int32_t>(file.storedChannels());
    while (number == file.lutBlock || number == file.tagBlock ||
           SBlckFil_GetBlockSize(*file.blocks, number) > 0) {
        ++number;
    }
    return number;
}

// ---- Header ---------------------------------------------------------------------------------------------

namespace {

void WriteHeader(STileFil& file) {
    const STileFilParams& params = file.params;
    STileFilBlock& block = file.block;
    block.clear();
    block.putNumber(file.version);
    block.putNumber(params.width);
    block.putNumber(params.height);
    block.putReal(params.linesCMx);
    block.putReal(params.linesCMy);
    block.putNumber(static_cast<std::int32_t>(params.flags.bits()));
    block.putByte(static_cast<std::uint8_t>(params.channels));
    block.putByte(static_cast<std::uint8_t>(params.tileSize));
    block.putByte(static_cast<std::uint8_t>(params.coding));
    block.putNumber(file.lutBlock);
    block.putNumber(file.tagBlock);
    if (params.flags.has(STileFilFlag::Overview)) {
        block.putNumber(file.overviewWidth);
        block.putNumber(file.overviewHeight);
    }
    SBlckFil_WriteHeader(*file.blocks, block.bytes());
    if (Stored(file)) file.headerChanged = false;
}

// Tile blocks and what follows them are numbered in 31 bits.
bool SizesArePossible(const STileFil& file) {
    const STileFilParams& params = file.params;
    if (params.width < 1 || params.height < 1 || params.tileSize > STileFilTileSize::Pixels512 ||
        params.coding > STileFilCoding::Delta) {
        return false;
    }
    const std::int64_t tiles =
        std::int64_t{file.across()} * file.down() * (file.separate() ? std::max(params.channels, 1) : 1);
    return tiles < std::numeric_limits<std::int32_t>::max() - blocksBehindTiles;
}

bool ReadHeader(STileFil& file) {
    STileFilParams& params = file.params;
    STileFilBlock& block = file.block;
    block.clear();
    block.add(SBlckFil_ReadHeader(*file.blocks, {block.room(headerSize), headerSize}));
    if (!Succeeded(file)) return false;

    file.version = block.getNumber();
    if (file.version > newestVersion) return STileFil_Fail(file, SBlckFilError::Version);
    params.width = block.getNumber();
    params.height = block.getNumber();
    params.linesCMx = block.getReal();
    params.linesCMy = block.getReal();
    params.flags = params.flags.fromBits(static_cast<std::uint32_t>(block.getNumber()) & knownFlags);
    params.channels = block.getByte();
    params.tileSize = static_cast<STileFilTileSize>(block.getByte());
    params.coding = static_cast<STileFilCoding>(block.getByte());
    file.lutBlock = block.getNumber();
    file.tagBlock = block.getNumber();
    params.indexed = file.lutBlock > 0;
    if (params.flags.has(STileFilFlag::Overview)) {
        file.overviewWidth = block.getNumber();
        file.overviewHeight = block.getNumber();
        if (file.overviewWidth < 1 || file.overviewHeight < 1) {
            file.overviewWidth = file.overviewHeight = 0;
            params.flags.remove(STileFilFlag::Overview);
        }
    }
    const auto possible = [&] {
        return !block.cut() && file.version >= 1 && params.channels <= 128 && SizesArePossible(file) &&
               file.overviewWidth <= params.width && file.overviewHeight <= params.height &&
               std::int64_t{file.overviewWidth} * file.overviewHeight <
                   std::numeric_limits<std::int32_t>::max();
    };
    if (!possible()) return STileFil_Fail(file, SBlckFilError::Damaged);
    if (file.lutBlock < file.tileBlocks()) { // no place for colours
        file.lutBlock = 0;
        params.indexed = false;
    }
    const auto behindTiles = [&](std::int32_t number) {
        return number >= file.tileBlocks() && number - file.tileBlocks() < blocksBehindTiles;
    };
    return (possible() && (file.lutBlock == 0 || behindTiles(file.lutBlock)) &&
            (file.tagBlock == 0 || behindTiles(file.tagBlock))) ||
           STileFil_Fail(file, SBlckFilError::Damaged);
}

void SetUp(STileFil& file, STileFilPattern pattern) {
    const std::int32_t tiles = pattern == STileFilPattern::Rows      ? file.across()
                               : pattern == STileFilPattern::Columns ? file.down()
                                                                     : std::max(file.across(), file.down());
    file.cacheSize = static_cast<std::size_t>(tiles);
    ChannelSet all;
    SScan_GetChannelSet(file.params.channels, all);
    STileFil_SetPlanes(file, all);
    STileFil_SetChannelSelect(file, all);
    file.overviews.resize(file.storedChannels());
}

// Places of 32 bits end at 4 GB; noise takes a little more room than its pixels.
SBlckFilOffsets OffsetsFor(const STileFil& file) {
    const STileFilParams& params = file.params;
    const double channels = params.channels == 0 ? 128 : params.channels;
    const double pixels = static_cast<double>(params.width) * params.height * channels;
    const double stored = static_cast<double>(file.tilesPerChannel()) * channels *
                          (static_cast<double>(file.tilePixels()) + 21);
    return pixels > 4294967296.0 || stored > 4294967294.0 ? SBlckFilOffsets::Bits64 : SBlckFilOffsets::Bits32;
}

void CountFromWhite(STileFil& file) { // what was never written is counted too
    const std::size_t known = file.counts.size();
    file.counts.resize(file.storedChannels());
    for (std::size_t c = known; c < file.counts.size(); ++c) {
        file.counts[c][file.background()] =
            std::int64_t{file.tilesPerChannel()} * static_cast<std::int64_t>(file.tilePixels());
    }
}

// Everything that is only in memory.
void Store(STileFil& file) {
    if (file.lutGrows && file.mode == STileFilMode::Created) STileFil_StoreLut(file);
    STileFil_FlushTiles(file);
    if (file.params.flags.has(STileFilFlag::GreyCounts)) {
        if (file.mode == STileFilMode::Created) STileFil_StoreLevelCounts(file);
        if (file.mode == STileFilMode::Update && file.written) STileFil_DropLevelCounts(file);
    }
    if (STileFil_WriteTags(file)) file.headerChanged = true;
    if (file.params.flags.has(STileFilFlag::Overview)) STileFil_FlushOverviewImg(file);
    if (file.headerChanged) WriteHeader(file);
}

} // namespace

// ---- Opening and closing --------------------------------------------------------------------------------

void Free(STileFil* file) noexcept {
    if (file->blocks) {
        STileFil_Do(*file, [file] { Store(*file); });
        const SBlckFilError error = SBlckFil_error;
        SBlckFil_Close(file->blocks);
        if (error != SBlckFilError::None) SBlckFil_error = error;
    }
    FreeRecord(file);
}

Owned<STileFil> STileFil_Create(std::string_view name, STileFilPattern pattern, STileFilParams& params) {
    params.channels = std::clamp(params.channels, 0, 128);
    params.flags = params.flags.fromBits(params.flags.bits() & knownFlags);
    if (std::int64_t{params.width} * params.height < smallestForOverview)
        params.flags.remove(STileFilFlag::Overview);

    auto file = MakeOwned<STileFil>();
    file->name = name;
    file->params = params;
    file->mode = STileFilMode::Created;
    file->version = file->separate() ? 2 : 1;
    STileFil_Do(*file, [&] {
        if (!SizesArePossible(*file)) {
            STileFil_Fail(*file, SBlckFilError::NotCreated);
            return;
        }
        if (params.flags.has(STileFilFlag::Overview)) {
            STileFil_GetOverviewSize(params.width, params.height, file->overviewWidth, file->overviewHeight);
            if (file->overviewWidth < 1 || file->overviewHeight < 1) { // far too long for one
                params.flags.remove(STileFilFlag::Overview);
                file->params.flags = params.flags;
            }
        }
        file->blocks = SBlckFil_Create(name, headerSize, OffsetsFor(*file));
        if (!Succeeded(*file)) return;
        if (params.indexed) {
            file->lutBlock = STileFil_GetFreeBlockId(*file);
            file->lutGrows = true;
        }
        SetUp(*file, pattern);
        if (params.flags.has(STileFilFlag::GreyCounts)) CountFromWhite(*file);
        file->tagsRead = true;
        WriteHeader(*file);
        SBlckFil_PreAllocateBlocks(*file->blocks, file->tileBlocks());
        Succeeded(*file);
    });
    const SBlckFilError error = SBlckFil_error;
    if (error == SBlckFilError::None) return file;
    STileFil_Discard(file);
    SBlckFil_error = error;
    return nullptr;
}

Owned<STileFil> STileFil_Open(std::string_view name, const STileFilView& view) {
    auto file = MakeOwned<STileFil>();
    file->name = name;
    file->mode = view.update ? STileFilMode::Update : STileFilMode::Read;
    STileFil_Do(*file, [&] {
        file->blocks = SBlckFil_Open(name, view.update ? FileAccessMode::ReadWrite : FileAccessMode::Read);
        if (!Succeeded(*file) || !ReadHeader(*file)) return;
        SetUp(*file, view.pattern);
        file->indices = view.indices && file->params.indexed;
        file->overviewOnly = view.overview && file->params.flags.has(STileFilFlag::Overview);
        file->seeksUniform = !DirAcces_CheckFlag("DISABLE_UNI_COLOR_OPT");
    });
    const SBlckFilError error = SBlckFil_error;
    if (error == SBlckFilError::None) return file;
    SBlckFil_Close(file->blocks);
    SBlckFil_error = error;
    return nullptr;
}

void STileFil_Close(Owned<STileFil>& file) {
    SBlckFil_error = SBlckFilError::None;
    file = nullptr;
}

void STileFil_Discard(Owned<STileFil>& file) {
    SBlckFil_error = SBlckFilError::None;
    if (!file) return;
    SBlckFil_Discard(file->blocks);
    file = nullptr;
}

// ---- Parameters and channels ----------------------------------------------------------------------------

void STileFil_GetParams(const STileFil* file, STileFilParams& params) {
    if (!file) return;
    params = file->params;
    if (!file->overviewOnly) return;
    params.linesCMx *= static_cast<double>(file->overviewWidth) / params.width;
    params.linesCMy *= static_cast<double>(file->overviewHeight) / params.height;
    params.width = file->overviewWidth;
    params.height = file->overviewHeight;
}

bool STileFil_ChangeLineResolution(STileFil* file, double linesCMx, double linesCMy) {
    if (!file) return false;
    file->params.linesCMx = linesCMx;
    file->params.linesCMy = linesCMy;
    file->headerChanged = true;
    return true;
}

std::int32_t STileFil_AddChannels(STileFil* file, std::int32_t count) {
    if (!file || !file->separate() || !file->busy.empty()) return 0;
    count = std::min(count, 128 - file->params.channels);
    const std::int32_t oldChannels = file->params.channels, oldBlocks = file->tileBlocks();
    if (count < 1) return 0;
    file->params.channels += count;
    bool hasRoom = false;
    STileFil_Do(*file, [&] {
        if (!SizesArePossible(*file)) return;
        SBlckFil_PreAllocateBlocks(*file->blocks, file->tileBlocks());
        hasRoom = Succeeded(*file);
    });
    if (!hasRoom) {
        file->params.channels = oldChannels;
        return 0;
    }
    STileFil_Do(*file, [&] {
        // What lies behind the old tiles makes room for the new ones.
        if (file->tagBlock > 0) {
            const std::int32_t tagBlock = STileFil_GetFreeBlockId(*file);
            SBlckFil_SwapBlocks(*file->blocks, file->tagBlock, tagBlock);
            file->tagBlock = tagBlock;
        }
        if (file->params.flags.has(STileFilFlag::Overview)) {
            for (std::int32_t c = oldChannels; c-- > 0;)
                SBlckFil_SwapBlocks(*file->blocks, oldBlocks + c, file->tileBlocks() + c);
        }
        file->overviews.resize(file->storedChannels());
        if (file->mode == STileFilMode::Created && file->params.flags.has(STileFilFlag::GreyCounts))
            CountFromWhite(*file);
        file->headerChanged = true;

        STileFil_FlushTiles(*file);
        ChannelSet added;
        for (std::int32_t c = oldChannels; c < file->params.channels; ++c)
            added.add(static_cast<std::size_t>(c));
        STileFil_SetPlanes(*file, added);
        STileFil_SetChannelSelect(*file, added);
        file->uniform.valid = false;
    });
    return count;
}

bool STileFil_SetChannelSelect(STileFil& file, const ChannelSet& set) {
    if (set == file.selection) return !set.empty();
    std::vector<std::uint8_t> selected;
    for (std::size_t c = 0; c < ChannelSet_size; ++c) {
        if (!set.has(c)) continue;
        if (!file.access.has(c)) return false;
        selected.push_back(static_cast<std::uint8_t>(c));
    }
    if (selected.empty()) return false;
    file.selected = std::move(selected);
    file.selection = set;
    return true;
}

ChannelSet STileFil_GetChannelAccess(const STileFil& file) {
    return file.access;
}

ChannelSet STileFil_SetChannelAccess(STileFil& file, const ChannelSet& set) {
    ChannelSet wanted;
    for (std::size_t c = 0; c < file.storedChannels(); ++c) {
        if (set.has(c)) wanted.add(c);
    }
    if (!file.separate() || wanted == file.access) return file.access;
    if (!file.busy.empty() || wanted.empty()) return {};
    STileFil_Do(file, [&] {
        STileFil_FlushTiles(file);
        STileFil_SetPlanes(file, wanted);
        file.uniform.valid = false;
        STileFil_SetChannelSelect(file, wanted);
    });
    return file.access;
}

bool STileFil_IsChannelEmpty(STileFil* file, std::int32_t channel) {
    if (!file) return false;
    if (channel < 0 || static_cast<std::size_t>(channel) >= file->storedChannels()) return true;
    const std::int32_t shared = file->separate() ? channel : 0; // the block has all channels
    const std::int32_t tiles = file->tilesPerChannel();
    std::int32_t block = shared * tiles, end = block + tiles;
    if (file->overviewOnly) {
        block = file->tileBlocks() + channel;
        end = block + 1;
    }
    STileFil_Do(*file, [&] {
        STileFil_WriteTiles(*file);
        while (block < end && SBlckFil_GetBlockSize(*file->blocks, block) == 0 && Succeeded(*file)) ++block;
    });
    return block == end;
}
