// The file: magic, version, the places of the block table and of the table of free space, the end of the data
// and the size of the caller's header, which follows; then blocks and tables in any order. Numbers are stored
// with the most significant byte first. Version 4 has places of 64 bits.
#include "image/storage/SBlckFil.h"

#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "image/storage/SCompress.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <exception>
#include <limits>
#include <string>
#include <sys/file.h>
#include <utility>
#include <vector>

constinit SBlckFilError SBlckFil_error = SBlckFilError::None;

namespace {

constexpr char magic[4] = {'q', 'T', 'f', '\n'};
constexpr std::int32_t newestVersion = 4;
constexpr std::size_t maxHeader = 1 << 20; // far more than callers need
constexpr std::int64_t maxExtent = std::numeric_limits<std::int32_t>::max();
constexpr std::int64_t maxEnd32 = 4294967294; // of the data of a file with 32-bit places
constexpr std::size_t packedPrefix = 8; // the length of a compressed block before it was compressed, and 0
constexpr std::size_t smallestPacked = 32;
constexpr std::size_t bestPacking = 1032; // deflate makes nothing smaller than by this factor
constexpr std::string_view changedElsewhere = "Somebody else is changing it.";

struct Extent {
    std::int64_t offset = 0;
    std::int32_t size = 0; // negative: compressed
    bool stored = false;   // the file's own tables name it

    std::int64_t length() const { return std::abs(std::int64_t{size}); }
    std::int64_t end() const { return offset + length(); }
};
using Table = std::vector<Extent>;

enum class Tables : std::uint8_t { Unread, Ready, Damaged };

} // namespace

struct SBlckFil {
    std::string name;
    FileIO file;
    std::int32_t version = 1;
    std::size_t headerSize = 0; // the caller's
    std::int64_t end = 0;       // of the data; the file may be longer
    Extent blockTable;
    Extent freeTable;
    Table blocks;
    Table free; // in the order of their offsets
    Table kept; // will be free with the next tables: the program may end before those are written
    Tables tables = Tables::Unread;
    bool writable = true;
    bool dirty = false;               // the tables in the file are old
    std::vector<std::uint8_t> header; // the caller's, once it was written
    Owned<SCompressEngine> compressor;
    Owned<SCompressEngine> decompressor;
    std::vector<std::uint8_t> packed;

    bool large() const { return version >= 4; }
    std::size_t entrySize() const { return large() ? 12 : 8; }
    std::size_t mainHeaderSize() const { return large() ? 44 : 32; }
};

namespace {

bool Fail(std::string_view name, SBlckFilError code) {
    SBlckFil_error = code;
    Messages_SupplyAdditionalInfo(name);
    Messages_Error("SBlckFil", static_cast<std::uint32_t>(code));
    return false;
}

bool Fail(const SBlckFil& file, SBlckFilError code) {
    return Fail(file.name, code);
}

bool FailedTransfer(const SBlckFil& file, std::uint8_t reason) {
    if (reason != ioEndOfFile) {
        std::string text;
        Messages_GetMsg("FileIO", reason, text);
        Messages_SupplyAdditionalInfo(text);
    }
    return Fail(file, SBlckFilError::Transfer);
}

// Moves bytes at a place of the file.
template <class Move> bool Transfer(SBlckFil& file, std::int64_t offset, Move move) {
    ErrorLevel level;
    FileIO_ioError = ioNone;
    FileIO_Seek64(file.file, offset, SeekOrigin::Start);
    if (FileIO_ioError == ioNone) move();
    const std::uint8_t reason = FileIO_ioError;
    level.Catch();
    return reason == ioNone || FailedTransfer(file, reason);
}
bool ReadAt(SBlckFil& file, std::int64_t offset, BytesOut data) {
    return Transfer(file, offset, [&] { FileIO_Read(file.file, data.data(), data.size()); });
}
bool WriteAt(SBlckFil& file, std::int64_t offset, BytesIn data) {
    return Transfer(file, offset, [&] { FileIO_Write(file.file, data.data(), data.size()); });
}

// Numbers one behind the other.
class Writer {
public:
    explicit Writer(std::vector<std::uint8_t>& bytes) : bytes_(bytes) {}
    template <class T> void put(T value) {
        const std::size_t at = bytes_.size();
        bytes_.resize(at + sizeof value);
        StoreNumber(&bytes_[at], value, ByteOrder::BigEndian);
    }
    void put(const Extent& extent, bool large) {
        large ? put(extent.offset) : put(static_cast<std::uint32_t>(extent.offset));
        put(extent.size);
    }

private:
    std::vector<std::uint8_t>& bytes_;
};

class Reader {
public:
    explicit Reader(const std::uint8_t* bytes) : next_(bytes) {}
    template <class T> T get() {
        const T value = LoadNumber<T>(next_, ByteOrder::BigEndian);
        next_ += sizeof value;
        return value;
    }
    std::int64_t getOffset(bool large) {
        return large ? get<std::int64_t>() : std::int64_t{get<std::uint32_t>()};
    }
    Extent getExtent(bool large) {
        const std::int64_t offset = getOffset(large);
        return {offset, get<std::int32_t>(), true};
    }

private:
    const std::uint8_t* next_;
};

std::int64_t LengthOf(const SBlckFil& file) {
    const ErrorLevel level;
    FileIO_Seek64(file.file, 0, SeekOrigin::End);
    return FileIO_GetPos64(file.file);
}

// ---- Tables ---------------------------------------------------------------------------------------------

// All numbers come from outside: no extent may reach into the headers, or beyond the limit.
bool Lies(const SBlckFil& file, const Extent& extent, std::int64_t limit) {
    return extent.offset >= static_cast<std::int64_t>(file.mainHeaderSize() + file.headerSize) &&
           extent.size != std::numeric_limits<std::int32_t>::min() &&
           extent.offset <= limit - extent.length();
}

bool ReadTable(SBlckFil& file, Extent& place, std::int64_t length, std::int64_t limit, Table& table) {
    if (place.offset == 0) { // never written
        place.size = 0;
        return true;
    }
    std::uint8_t number[4];
    if (place.size < 4 || !Lies(file, place, file.end) || !ReadAt(file, place.offset, number)) return false;
    const auto count = std::int64_t{LoadNumber<std::int32_t>(number, ByteOrder::BigEndian)};
    const std::int64_t room = std::min<std::int64_t>(place.size, length - place.offset) - 4;
    if (count < 0 || count > room / static_cast<std::int64_t>(file.entrySize())) return false;
    std::vector<std::uint8_t> bytes(static_cast<std::size_t>(count) * file.entrySize());
    if (!ReadAt(file, place.offset + 4, bytes)) return false;

    Reader reader(bytes.data());
    table.resize(static_cast<std::size_t>(count));
    for (Extent& extent : table) {
        extent = reader.getExtent(file.large());
        if (extent.size != 0 && !Lies(file, extent, limit)) return false;
    }
    return true;
}

bool ReadTables(SBlckFil& file) {
    const ErrorLevel level; // whatever it is, the file is damaged
    const std::int64_t length = LengthOf(file);
    if (file.end > length + maxExtent ||
        !ReadTable(file, file.blockTable, length, std::min(length, file.end), file.blocks) ||
        !ReadTable(file, file.freeTable, length, file.end, file.free)) {
        return false;
    }
    std::erase_if(file.free, [](const Extent& extent) { return extent.size == 0; });
    std::int64_t end = 0;
    for (const Extent& extent : file.free) {
        if (extent.size < 0 || extent.offset < end) return false;
        end = extent.end();
    }
    return true;
}

bool HasTables(SBlckFil& file) {
    if (file.tables == Tables::Ready) return true;
    if (file.tables == Tables::Unread) {
        try {
            file.tables = ReadTables(file) ? Tables::Ready : Tables::Damaged;
        } catch (const std::exception&) {
            file.tables = Tables::Damaged;
        }
        if (file.tables == Tables::Ready) return true;
        file.blocks.clear();
        file.free.clear();
    }
    return Fail(file, SBlckFilError::Damaged);
}

bool MayWrite(SBlckFil& file) {
    return HasTables(file) && (file.writable || Fail(file, SBlckFilError::ReadOnly));
}

bool HasRoomFor(SBlckFil& file, std::int32_t count) {
    const auto needed = static_cast<std::size_t>(count);
    try {
        if (needed > file.blocks.capacity()) file.blocks.reserve(std::max(needed, 2 * file.blocks.size()));
        return true;
    } catch (const std::exception&) {
        return Fail(file, SBlckFilError::NoMemory);
    }
}

// ---- Space ----------------------------------------------------------------------------------------------

// Neighbours become one as long as the size can be recorded.
bool Join(Extent& extent, const Extent& next) {
    const std::int64_t size = std::max(extent.end(), next.end()) - extent.offset;
    if (next.offset > extent.end() || size > maxExtent) return false;
    extent.size = static_cast<std::int32_t>(size);
    return true;
}

void AddFree(SBlckFil& file, const Extent& old) {
    const Extent extent{old.offset, static_cast<std::int32_t>(old.length())};
    Table& free = file.free;
    auto place = std::ranges::partition_point(free, [&](const Extent& f) { return f.end() < extent.offset; });
    if (place == free.end()) {
        free.push_back(extent);
        return;
    }
    if (place->offset >= extent.offset || !Join(*place, extent)) {
        if (place->offset < extent.offset) ++place;
        place = free.insert(place, extent);
    }
    auto next = place + 1;
    while (next != free.end() && Join(*place, *next)) ++next;
    free.erase(place + 1, next);
    if (place->end() >= file.end) {
        file.end = place->offset;
        free.erase(place, free.end());
    }
}

void Release(SBlckFil& file, const Extent& old) {
    if (old.size == 0) return;
    file.dirty = true;
    old.stored ? file.kept.push_back(old) : AddFree(file, old);
}

void FreeKept(SBlckFil& file) {
    for (const Extent& extent : std::exchange(file.kept, {})) AddFree(file, extent);
}

auto FindFree(SBlckFil& file, std::int64_t length) {
    return std::ranges::find_if(file.free, [&](const Extent& f) { return f.size >= length; });
}

bool HasRoomBehind(const SBlckFil& file, std::int64_t length) {
    return file.large() || file.end + length <= maxEnd32;
}

// A file that is full can't keep what its own tables name.
void MakeRoom(SBlckFil& file, std::int64_t length) {
    if (HasRoomBehind(file, length) || FindFree(file, length) != file.free.end()) return;
    for (Extent& extent : file.blocks) extent.stored = false;
    file.blockTable.stored = file.freeTable.stored = false;
    FreeKept(file);
}

// Gives the entry another size, and a place for it: the first free one that is large enough.
bool Allocate(SBlckFil& file, Extent& entry, std::int32_t size) {
    if (!file.writable) return Fail(file, SBlckFilError::ReadOnly);
    const Extent wanted{0, size};
    if (file.free.empty() && entry.length() == wanted.length()) {
        if (entry.size != size) file.dirty = true;
        entry.size = size;
        return true;
    }
    file.dirty = true;
    Release(file, entry);
    entry = {};
    if (size == 0) return true;
    const auto place = FindFree(file, wanted.length());
    if (place != file.free.end()) {
        entry = {place->offset, size};
        place->offset += wanted.length();
        place->size -= static_cast<std::int32_t>(wanted.length());
        if (place->size == 0) file.free.erase(place);
        return true;
    }
    if (!HasRoomBehind(file, wanted.length())) return Fail(file, SBlckFilError::Full);
    entry = {file.end, size};
    file.end += wanted.length();
    return true;
}

// ---- Headers and closing --------------------------------------------------------------------------------

bool WriteMainHeader(SBlckFil& file) {
    std::vector<std::uint8_t> bytes(std::begin(magic), std::end(magic));
    Writer writer(bytes);
    writer.put(file.version);
    writer.put(file.blockTable, file.large());
    writer.put(file.freeTable, file.large());
    file.large() ? writer.put(file.end) : writer.put(static_cast<std::uint32_t>(file.end));
    writer.put(static_cast<std::uint32_t>(file.headerSize));
    bytes.insert(bytes.end(), file.header.begin(), file.header.end());
    return WriteAt(file, 0, bytes);
}

bool ReadMainHeader(SBlckFil& file) {
    std::uint8_t bytes[44] = {};
    if (!ReadAt(file, 0, BytesOut(bytes, 8))) return false;
    if (std::memcmp(bytes, magic, sizeof magic) != 0) return Fail(file, SBlckFilError::Damaged);
    Reader reader(bytes + sizeof magic);
    const auto version = reader.get<std::uint32_t>();
    if (version > newestVersion) return Fail(file, SBlckFilError::Version);
    file.version = static_cast<std::int32_t>(version);
    if (!ReadAt(file, 8, BytesOut(bytes + 8, file.mainHeaderSize() - 8))) return false;
    file.blockTable = reader.getExtent(file.large());
    file.freeTable = reader.getExtent(file.large());
    file.end = reader.getOffset(file.large());
    file.headerSize = reader.get<std::uint32_t>();
    return file.headerSize <= maxHeader || Fail(file, SBlckFilError::Damaged);
}

bool WriteTable(SBlckFil& file, const Extent& place, const Table& table) {
    std::vector<std::uint8_t> bytes;
    bytes.reserve(4 + table.size() * file.entrySize());
    Writer writer(bytes);
    writer.put(static_cast<std::int32_t>(table.size()));
    for (const Extent& extent : table) writer.put(extent, file.large());
    return WriteAt(file, place.offset, bytes);
}

bool AllocateTable(SBlckFil& file, Extent& place, std::size_t entries) {
    const std::size_t size = 4 + entries * file.entrySize();
    if (size > static_cast<std::size_t>(maxExtent)) return Fail(file, SBlckFilError::Full);
    MakeRoom(file, static_cast<std::int64_t>(size));
    Release(file, std::exchange(place, {}));
    return Allocate(file, place, static_cast<std::int32_t>(size));
}

void Flush(SBlckFil& file) {
    if (!file.dirty || file.tables != Tables::Ready) return;
    // Making room for the free table may leave one more free extent.
    if (!AllocateTable(file, file.blockTable, file.blocks.size()) ||
        !AllocateTable(file, file.freeTable, file.free.size() + file.kept.size() + 1)) {
        return;
    }
    FreeKept(file);
    if (!WriteTable(file, file.blockTable, file.blocks) || !WriteTable(file, file.freeTable, file.free))
        return;
    if (file.end > maxExtent) file.version = std::max(file.version, 3);
    if (WriteMainHeader(file)) file.dirty = false;
}

// Of two who change a file, each would save tables that know nothing of the other's blocks. Unlike the usual
// locks of FileIO, this one also holds between two handles of a program. Where none is to be had, nobody is
// refused.
bool Lock(FileIO file) {
    while (flock(FileIO_FileToInt(file), LOCK_EX | LOCK_NB) != 0) {
        if (errno != EINTR) return errno != EAGAIN && errno != EACCES;
    }
    return true;
}

void CloseFile(SBlckFil& file) {
    ErrorLevel level;
    if (file.writable) flock(FileIO_FileToInt(file.file), LOCK_UN); // a forked process may have it, too
    FileIO_ioError = ioNone;
    FileIO_Close(file.file);
    const std::uint8_t reason = FileIO_ioError;
    level.Catch();
    if (reason != ioNone && SBlckFil_error == SBlckFilError::None) FailedTransfer(file, reason);
}

} // namespace

void Free(SBlckFil* file) noexcept {
    if (file->file) {
        SBlckFil_error = SBlckFilError::None;
        try {
            Flush(*file);
        } catch (const std::exception&) {
            Fail(*file, SBlckFilError::NoMemory);
        }
        CloseFile(*file);
    }
    FreeRecord(file);
}

Owned<SBlckFil> SBlckFil_Create(std::string_view name, std::size_t headerSize, SBlckFilOffsets offsets) {
    SBlckFil_error = SBlckFilError::None;
    auto file = MakeOwned<SBlckFil>();
    file->name = name;
    ErrorLevel level;
    file->file = DirAcces_Access(name, AccessMode::Exists) ? FileIO_Open(name, FileAccessMode::ReadWrite)
                                                           : FileIO_Create(name, FileAccessMode::ReadWrite);
    const bool busy = file->file && !Lock(file->file);
    busy ? FileIO_Close(file->file) : FileIO_Truncate(file->file, 0);
    level.Catch();
    if (!file->file) {
        busy ? Messages_SupplyAdditionalInfo(changedElsewhere) : SFilMisc_ExplainWriting(name);
        Fail(name, SBlckFilError::NotCreated);
        return nullptr;
    }
    file->version = offsets == SBlckFilOffsets::Bits64 ? 4 : 1;
    file->headerSize = headerSize;
    file->end = static_cast<std::int64_t>(file->mainHeaderSize() + headerSize);
    file->tables = Tables::Ready;
    if (WriteMainHeader(*file)) return file;
    const SBlckFilError error = SBlckFil_error;
    SBlckFil_Discard(file);
    SBlckFil_error = error;
    return nullptr;
}

Owned<SBlckFil> SBlckFil_Open(std::string_view name, FileAccessMode mode) {
    SBlckFil_error = SBlckFilError::None;
    auto file = MakeOwned<SBlckFil>();
    file->name = name;
    file->writable = mode != FileAccessMode::Read;
    ErrorLevel level;
    file->file = FileIO_Open(name, file->writable ? FileAccessMode::ReadWrite : FileAccessMode::Read);
    level.Catch();
    if (!file->file) {
        const bool maybeLocked = file->writable && DirAcces_Access(name, AccessMode::Exists);
        maybeLocked ? SFilMisc_ExplainWriting(name) : SFilMisc_ExplainReading(name);
        Fail(name, SBlckFilError::NotOpened);
        return nullptr;
    }
    if (file->writable && !Lock(file->file)) {
        Messages_SupplyAdditionalInfo(changedElsewhere);
        Fail(name, SBlckFilError::NotOpened);
    } else if (ReadMainHeader(*file)) {
        return file;
    }
    const SBlckFilError error = SBlckFil_error;
    file = nullptr;
    SBlckFil_error = error;
    return nullptr;
}

void SBlckFil_Close(Owned<SBlckFil>& file) {
    SBlckFil_error = SBlckFilError::None;
    file = nullptr;
}

void SBlckFil_Discard(Owned<SBlckFil>& file) {
    SBlckFil_error = SBlckFilError::None;
    if (!file) return;
    ErrorLevel level;
    FileIO_Close(file->file);
    DirAcces_RemoveFile(file->name);
    level.Catch();
    file = nullptr;
}

std::size_t SBlckFil_GetHeaderSize(const SBlckFil& file) {
    return file.headerSize;
}

void SBlckFil_WriteHeader(SBlckFil& file, BytesIn header) {
    SBlckFil_error = SBlckFilError::None;
    if (!file.writable) {
        Fail(file, SBlckFilError::ReadOnly);
        return;
    }
    file.header.assign(file.headerSize, 0);
    std::memcpy(file.header.data(), header.data(), std::min(header.size(), file.headerSize));
    if (file.blockTable.stored && file.dirty) return; // the old tables may not fit it
    WriteAt(file, static_cast<std::int64_t>(file.mainHeaderSize()), file.header);
}

std::size_t SBlckFil_ReadHeader(SBlckFil& file, BytesOut header) {
    SBlckFil_error = SBlckFilError::None;
    const BytesOut part(header.data(), std::min(header.size(), file.headerSize));
    if (!file.header.empty()) {
        std::memcpy(part.data(), file.header.data(), part.size());
        return part.size();
    }
    return ReadAt(file, static_cast<std::int64_t>(file.mainHeaderSize()), part) ? part.size() : 0;
}

// ---- Blocks ---------------------------------------------------------------------------------------------

namespace {

const Extent* Find(const SBlckFil& file, std::int32_t block) {
    const auto index = static_cast<std::size_t>(block);
    return block >= 0 && index < file.blocks.size() && file.blocks[index].size != 0 ? &file.blocks[index]
                                                                                    : nullptr;
}

void AddUpTo(SBlckFil& file, std::int32_t block) {
    const auto count = static_cast<std::size_t>(block) + 1;
    if (count > file.blocks.size()) file.blocks.resize(count);
}

// The block's bytes with their prefix; empty when that saves nothing.
BytesIn Pack(SBlckFil& file, BytesIn data) {
    const BytesIn nothing(nullptr, 0);
    if (data.size() < smallestPacked) return nothing;
    if (!file.compressor) file.compressor = SCompress_CreateZLib(SCompressDirection::Compress);
    const std::size_t room = packedPrefix + SCompress_MinCompBufferSize(file.compressor, data.size());
    if (file.packed.size() < room) file.packed.resize(room);
    const BytesOut stream(&file.packed[packedPrefix], file.packed.size() - packedPrefix);
    std::size_t length = 0;
    if (!SCompress_Compress(file.compressor, data, stream, length) || length + packedPrefix >= data.size())
        return nothing;
    StoreNumber(&file.packed[0], static_cast<std::uint32_t>(data.size()), ByteOrder::BigEndian);
    StoreNumber(&file.packed[4], std::uint32_t{0}, ByteOrder::BigEndian);
    return {file.packed.data(), length + packedPrefix};
}

// The length before compression, from the file: no longer than the stream can make it.
std::size_t PackedLength(const Extent& extent, const std::uint8_t* prefix) {
    const auto length = std::size_t{LoadNumber<std::uint32_t>(prefix, ByteOrder::BigEndian)};
    const std::size_t stream = static_cast<std::size_t>(extent.length()) - packedPrefix;
    return length / bestPacking <= stream ? length : 0;
}

std::size_t ReadPacked(SBlckFil& file, const Extent& extent, BytesOut data) {
    const auto size = static_cast<std::size_t>(extent.length());
    if (size > packedPrefix) {
        if (file.packed.size() < size) file.packed.resize(size);
        if (!ReadAt(file, extent.offset, BytesOut(file.packed.data(), size))) return 0;
        if (!file.decompressor) file.decompressor = SCompress_CreateZLib(SCompressDirection::Decompress);
        const std::size_t whole = PackedLength(extent, file.packed.data());
        const std::size_t expected = std::min(data.size(), whole);
        const BytesIn stream(&file.packed[packedPrefix], size - packedPrefix);
        std::size_t written = 0;
        if (expected > 0 && SCompress_Decompress(file.decompressor, stream, data, written) &&
            written == expected && (written < whole || SCompress_ReachedEnd(file.decompressor)))
            return written;
    }
    Fail(file, SBlckFilError::BadStream);
    return 0;
}

} // namespace

void SBlckFil_PreAllocateBlocks(SBlckFil& file, std::int32_t count) {
    SBlckFil_error = SBlckFilError::None;
    if (!MayWrite(file)) return;
    if (count < 0) {
        Fail(file, SBlckFilError::WrongBlock);
        return;
    }
    HasRoomFor(file, count);
}

std::size_t SBlckFil_GetBlockSize(SBlckFil& file, std::int32_t block) {
    SBlckFil_error = SBlckFilError::None;
    if (!HasTables(file)) return 0;
    const Extent* extent = Find(file, block);
    if (!extent) return 0;
    if (extent->size > 0) return static_cast<std::size_t>(extent->size);
    std::uint8_t prefix[packedPrefix];
    if (extent->length() > std::int64_t{packedPrefix}) {
        if (!ReadAt(file, extent->offset, prefix)) return 0;
        if (const std::size_t length = PackedLength(*extent, prefix)) return length;
    }
    Fail(file, SBlckFilError::BadStream);
    return 0;
}

void SBlckFil_WriteBlock(SBlckFil& file, std::int32_t block, BytesIn data, SBlckFilCoding coding) {
    SBlckFil_error = SBlckFilError::None;
    if (!MayWrite(file)) return;
    if (block < 0 || block == std::numeric_limits<std::int32_t>::max() ||
        data.size() > static_cast<std::size_t>(maxExtent)) {
        Fail(file, SBlckFilError::WrongBlock);
        return;
    }
    try {
        if (!HasRoomFor(file, block + 1)) return;
        AddUpTo(file, block);
        Extent& entry = file.blocks[static_cast<std::size_t>(block)];
        const BytesIn packed = coding == SBlckFilCoding::Compressed ? Pack(file, data) : BytesIn(nullptr, 0);
        const bool raw = packed.empty();
        const BytesIn& stored = raw ? data : packed;
        const auto size = static_cast<std::int32_t>(stored.size());
        MakeRoom(file, size);
        // What was there stays until the new block is written. A new file has no need of that.
        const Extent old = file.blockTable.stored ? std::exchange(entry, {}) : Extent();
        if (!Allocate(file, entry, raw ? size : -size) ||
            (size > 0 && !WriteAt(file, entry.offset, stored))) {
            const SBlckFilError error = SBlckFil_error;
            Allocate(file, entry, 0); // nobody shall read what lies there
            entry = old;
            SBlckFil_error = error;
            return;
        }
        Release(file, old);
        if (!raw) file.version = std::max(file.version, 2);
    } catch (const std::exception&) {
        Fail(file, SBlckFilError::NoMemory);
    }
}

void SBlckFil_EmptyBlock(SBlckFil& file, std::int32_t block) {
    SBlckFil_WriteBlock(file, block, BytesIn(nullptr, 0), SBlckFilCoding::Raw);
}

std::size_t SBlckFil_ReadBlock(SBlckFil& file, std::int32_t block, BytesOut data) {
    SBlckFil_error = SBlckFilError::None;
    if (!HasTables(file)) return 0;
    const Extent* extent = Find(file, block);
    if (!extent || data.empty()) return 0;
    if (extent->size > 0) {
        const BytesOut part(data.data(), std::min(data.size(), static_cast<std::size_t>(extent->size)));
        return ReadAt(file, extent->offset, part) ? part.size() : 0;
    }
    try {
        return ReadPacked(file, *extent, data);
    } catch (const std::exception&) {
        Fail(file, SBlckFilError::NoMemory);
        return 0;
    }
}

void SBlckFil_SwapBlocks(SBlckFil& file, std::int32_t a, std::int32_t b) {
    if (a < 0 || b < 0 || !HasTables(file) || (!Find(file, a) && !Find(file, b))) return;
    if (!HasRoomFor(file, std::max(a, b) + 1)) return;
    AddUpTo(file, std::max(a, b));
    std::swap(file.blocks[static_cast<std::size_t>(a)], file.blocks[static_cast<std::size_t>(b)]);
    file.dirty = true;
}
