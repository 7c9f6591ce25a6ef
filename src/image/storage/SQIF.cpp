// The file: a header, the pixels from the data offset on, the tags behind them. Numbers are stored with the
// least significant byte first.
//
// The pixels are pages of 128 x 48 bytes: the channels of the first tile, then those of the next one to its
// right, and the lowest row of tiles first.
#include "image/storage/SQIF.h"

#include "base/files/DirAcces.h"
#include "base/files/FileReplacement.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "image/storage/MMap.h"
#include "image/storage/MemManag.h"
#include "image/storage/SQIFHandle.h"

#include <array>
#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <limits>
#include <linux/magic.h>
#include <sys/vfs.h>
#include <unistd.h>

constinit SQIFError SQIF_qifError = SQIFError::None;

namespace {

constexpr std::uint16_t magic = 25892;
constexpr std::uint16_t version = 1;
constexpr std::int64_t firstPage = 1024;
constexpr std::int64_t largestFile = std::numeric_limits<std::uint32_t>::max();
constexpr std::int32_t largestSide = std::numeric_limits<std::uint16_t>::max();
constexpr std::size_t mostTiles = 600'000;

constexpr std::size_t headerSize = 26;
using Header = std::array<std::uint8_t, headerSize>;

Header HeaderOf(const SQIF& file) {
    Header header;
    std::size_t at = 0;
    for (const std::size_t value :
         {std::size_t{magic}, std::size_t{version}, file.width, file.height, file.tilesAcross, file.tilesDown,
          SQIF_tileWidth, SQIF_tileHeight, file.channels}) {
        StoreNumber(&header[at], static_cast<std::uint16_t>(value), ByteOrder::LittleEndian);
        at += 2;
    }
    StoreNumber(&header[18], static_cast<std::uint32_t>(file.tagOffset), ByteOrder::LittleEndian);
    StoreNumber(&header[22], static_cast<std::uint32_t>(file.dataOffset), ByteOrder::LittleEndian);
    return header;
}

bool Wrong(const SQIF& file, SQIFError code, std::string_view text, std::size_t found, std::size_t expected) {
    Messages_SupplyAdditionalInfo(SPrintf_Format(text, found, expected));
    return SQIF_Fail(file, code);
}

// The sizes must agree with each other: they decide where pixels are looked for.
bool TakeHeader(SQIF& file, const Header& header) {
    const auto field = [&](std::size_t at) -> std::size_t {
        return LoadNumber<std::uint16_t>(&header[at], ByteOrder::LittleEndian);
    };
    if (field(0) != magic) {
        return Wrong(file, SQIFError::WrongMagic, "file corrupt: wrong magicnumber = %d intead of %d",
                     field(0), magic);
    }
    if (field(2) != version) {
        return Wrong(file, SQIFError::WrongVersion, "file wrong version: %d (expected= %d)", field(2),
                     version);
    }
    file.width = field(4);
    file.height = field(6);
    file.tilesAcross = field(8);
    file.tilesDown = field(10);
    file.channels = field(16);
    file.tagOffset = LoadNumber<std::uint32_t>(&header[18], ByteOrder::LittleEndian);
    file.dataOffset = LoadNumber<std::uint32_t>(&header[22], ByteOrder::LittleEndian);
    const bool sound = field(12) == SQIF_tileWidth && field(14) == SQIF_tileHeight && file.width > 0 &&
                       file.height > 0 && file.channels > 0 &&
                       file.tilesAcross * SQIF_tileWidth >= file.width &&
                       file.tilesDown * SQIF_tileHeight >= file.height &&
                       file.dataOffset >= std::int64_t{headerSize} && file.dataEnd() <= file.tagOffset;
    return sound || SQIF_Fail(file, SQIFError::WrongLayout);
}

// Calls what works on files, without their errors being raised.
template <class Work> std::uint8_t Quietly(Work work) {
    const ErrorLevel level;
    FileIO_ioError = ioNone;
    work();
    return FileIO_ioError;
}

// A new file takes an old one's place, as others may still have that one mapped.
bool MakeFile(SQIF& file) {
    const bool isProtected =
        DirAcces_Access(file.name, AccessMode::Exists) && !DirAcces_Access(file.name, AccessMode::Write);
    std::uint8_t reason = isProtected ? ioNotPermitted : ioNone;
    if (!isProtected) {
        const ErrorLevel level;
        FileReplacement replacement(file.name);
        if (replacement.file()) {
            const Header header = HeaderOf(file);
            constexpr std::uint8_t noTags[2] = {};
            FileIO_Write(replacement.file(), header.data(), header.size());
            if (FileIO_ioError == ioNone) {
                FileIO_Seek64(replacement.file(), file.tagOffset, SeekOrigin::Start);
            }
            if (FileIO_ioError == ioNone) FileIO_Write(replacement.file(), noTags, sizeof noTags);
        }
        reason = FileIO_ioError;
        if (reason == ioNone && !replacement.Finish(true, FileSync::No)) reason = ioFailed;
        if (reason == ioNone) {
            file.file = FileIO_Open(file.name, FileAccessMode::ReadWrite);
            reason = FileIO_ioError;
        }
    }
    if (reason == ioNone) return true;
    const SQIFError code = SQIF_CodeOf(reason);
    return SQIF_Fail(file, code == SQIFError::NotFound ? SQIFError::Failed : code, reason);
}

bool HoldsAllPixels(const SQIF& file) {
    DirEntry entry;
    Quietly([&] { DirAcces_FileStatF(file.file, entry); });
    return entry.size64 >= file.dataEnd();
}

// A file in memory takes room even for the holes that are read.
bool TakesRoomToRead(const SQIF& file) {
    const int descriptor = FileIO_FileToInt(file.file);
    struct statfs disk = {};
    return fstatfs(descriptor, &disk) == 0 && disk.f_type == TMPFS_MAGIC &&
           lseek(descriptor, file.dataOffset, SEEK_HOLE) < file.dataEnd();
}

// Touching a hole of a mapped file that the full disk has no room for ends the program, and so does reading
// behind its end.
bool CanBeMapped(const SQIF& file) {
    if (!file.writable) return HoldsAllPixels(file) && !TakesRoomToRead(file);
    int error = 0;
    do {
        error =
            posix_fallocate(FileIO_FileToInt(file.file), file.dataOffset, file.dataEnd() - file.dataOffset);
    } while (error == EINTR);
    return error == 0;
}

void MapFile(SQIF& file) {
    if (!MMap_MMapEnabled() || !CanBeMapped(file)) return;
    ErrorLevel level;
    file.mapping = MMap_Map(file.file, 0, static_cast<std::size_t>(file.dataEnd()), MMapSharing::Shared,
                            file.writable ? FileAccessMode::ReadWrite : FileAccessMode::Read);
    level.CatchLogAndIgnore();
}

void CacheFile(SQIF& file) {
    const std::size_t share = MemManag_GetMemSize("SQIF");
    const std::size_t size = share > 64 ? share * 1024 : 600'000;
    SACache_CreateCache(SQIF_pageSize, size / SQIF_pageSize);
    file.cached =
        SACache_CacheFile(file.file, file.pages(),
                          file.isNew ? SACachePages::Undefined : SACachePages::OnDisk, file.dataOffset);
}

void Close(SQIF& file) {
    if (!file.temporary) {
        SQIF_SaveTags(file);
        if (file.cached) SACache_FlushCache(*file.cached);
        SQIF_ReportLoss(file);
    }
    file.cached = nullptr;
    MMap_Unmap(file.mapping, static_cast<std::size_t>(file.dataEnd()));
    const std::uint8_t reason = Quietly([&] { FileIO_Close(file.file); });
    if (reason != ioNone && !file.temporary) SQIF_Fail(file, SQIF_CodeOf(reason), reason);
}

} // namespace

void SQIF_Body() {
    static constinit bool done = false;
    if (done) return;
    done = true;
    Messages_Body();
    MemManag_AnnounceMemDesire("SQIF", MemManagWeight::High);
}

bool SQIF_Fail(const SQIF& file, SQIFError code, std::uint8_t reason) {
    if (reason > ioEndOfFile) {
        std::string text;
        Messages_GetMsg("FileIO", reason, text);
        Messages_SupplyAdditionalInfo(text);
    }
    Messages_SupplyAdditionalInfo(file.name);
    SQIF_qifError = code;
    Messages_Error("SQIF", static_cast<std::uint32_t>(code));
    return false;
}

SQIFError SQIF_CodeOf(std::uint8_t reason) {
    switch (reason) {
    case ioNone:
        return SQIFError::None;
    case ioNotFound:
        return SQIFError::NotFound;
    case ioNotPermitted:
        return SQIFError::NotPermitted;
    case ioNoSpace:
        return SQIFError::NoSpace;
    default:
        return SQIFError::Failed;
    }
}

void SQIF_ReportLoss(SQIF& file) {
    const std::uint8_t reason = file.cached ? SACache_Error(*file.cached) : std::uint8_t{ioNone};
    if (reason == ioNone) return;
    const SQIFError code = SQIF_CodeOf(reason);
    if (!file.lossReported) SQIF_Fail(file, code, reason);
    file.lossReported = true;
    SQIF_qifError = code;
}

void Free(SQIF* file) noexcept {
    Close(*file);
    FreeRecord(file);
}

Owned<SQIF> SQIF_Create(std::string_view name, std::int32_t width, std::int32_t height,
                        std::int32_t channels) {
    SQIF_qifError = SQIFError::None;
    auto file = MakeOwned<SQIF>();
    file->name = UpToNul(name);
    const auto possible = [](std::int32_t size) { return size >= 1 && size <= largestSide; };
    if (!possible(width) || !possible(height) || !possible(channels)) {
        SQIF_Fail(*file, SQIFError::NoSpace);
        return nullptr;
    }
    file->width = static_cast<std::size_t>(width);
    file->height = static_cast<std::size_t>(height);
    file->channels = static_cast<std::size_t>(channels);
    file->tilesAcross = (file->width + SQIF_tileWidth - 1) / SQIF_tileWidth;
    file->tilesDown = (file->height + SQIF_tileHeight - 1) / SQIF_tileHeight;
    file->dataOffset = firstPage;
    file->tagOffset = file->dataEnd();
    if (file->tagOffset > largestFile || file->tilesAcross * file->tilesDown > mostTiles) {
        SQIF_Fail(*file, SQIFError::NoSpace);
        return nullptr;
    }
    if (!MakeFile(*file)) return nullptr;
    file->writable = file->isNew = true;
    return file;
}

Owned<SQIF> SQIF_Open(std::string_view name, std::int32_t& width, std::int32_t& height,
                      std::int32_t& channels, SQIFAccess access) {
    SQIF_qifError = SQIFError::None;
    auto file = MakeOwned<SQIF>();
    file->name = UpToNul(name);
    const bool update = access == SQIFAccess::Update;
    std::uint8_t reason = Quietly([&] {
        file->file = FileIO_Open(file->name, update ? FileAccessMode::ReadWrite : FileAccessMode::Read);
    });
    if (reason != ioNone) {
        SQIF_Fail(*file, SQIF_CodeOf(reason), reason);
        return nullptr;
    }
    Header header;
    reason = Quietly([&] { FileIO_Read(file->file, header.data(), header.size()); });
    if (reason != ioNone) {
        SQIF_Fail(*file, SQIFError::NoHeader, reason);
        return nullptr;
    }
    if (!TakeHeader(*file, header) || !SQIF_LoadTags(*file)) return nullptr;

    // Writing into a file that was cut would make it look whole.
    file->writable = update && HoldsAllPixels(*file);

    std::string yes;
    file->blackIsWhite = SQIF_TagRetrieve(*file, "BLACKISWHITE", yes);
    width = static_cast<std::int32_t>(file->width);
    height = static_cast<std::int32_t>(file->height);
    channels = static_cast<std::int32_t>(file->channels);
    return file;
}

Owned<SQIF> SQIF_CreateBuffered(std::string_view name, std::int32_t width, std::int32_t height,
                                std::int32_t channels) {
    auto file = SQIF_Create(name, width, height, channels);
    if (file) file->tagsOnly = true;
    return file;
}

Owned<SQIF> SQIF_OpenBuffered(std::string_view name, std::int32_t& width, std::int32_t& height,
                              std::int32_t& channels, SQIFAccess access) {
    auto file = SQIF_Open(name, width, height, channels, access);
    if (file) file->tagsOnly = true;
    return file;
}

void SQIF_Flush(SQIF& file) {
    SQIF_qifError = SQIFError::None;
    SQIF_SaveTags(file);
    if (file.cached) SACache_FlushCache(*file.cached);
    SQIF_ReportLoss(file);
}

void SQIF_Close(Owned<SQIF>& file) {
    SQIF_qifError = SQIFError::None;
    file = nullptr;
}

void SQIF_Disgard(Owned<SQIF>& file) {
    SQIF_qifError = SQIFError::None;
    if (!file) return;
    DirAcces_RemoveFile(file->name);
    file->temporary = true;
    file = nullptr;
}

void SQIF_SetDisgardOnClose(SQIF& file) {
    file.temporary = true;
}

void SQIF_Map(SQIF& file) {
    if (file.mapping || file.cached || file.tagsOnly) return;
    SQIF_Body();
    MapFile(file);
    if (!file.mapping) CacheFile(file);
    if (!Debug_debug) return;
    char text[80] = "SQIF.Map: -> SACache";
    if (file.mapping) {
        std::snprintf(text, sizeof text, "SQIF.Map: mmap %p, %lld", static_cast<void*>(file.mapping),
                      static_cast<long long>(file.dataEnd()));
    }
    Debug_WriteString(text);
    Debug_WriteLn();
}

bool SQIF_MMapped(const SQIF* file) {
    return file && file->mapping;
}

void SQIF_SequentialAccessHint(SQIF& file) {
    ++file.sequentialHints;
}

void SQIF_GetLimits(const SQIF& file, std::int32_t& largestX, std::int32_t& largestY) {
    largestX = static_cast<std::int32_t>(file.width) - 1;
    largestY = static_cast<std::int32_t>(file.height) - 1;
}

std::int32_t SQIF_GetNumChannels(const SQIF& file) {
    return static_cast<std::int32_t>(file.channels);
}
