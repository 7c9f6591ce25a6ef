#include "engravers/ohio/SOeeComp.h"

#include "base/Bytes.h"
#include "base/files/DirAcces.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "std/base/libbase/WideVectors.h"

#include <algorithm>
#include <limits>
#include <vector>

struct SOeeComp {
    FileIO file{};
    bool writing = false;
    bool failed = false;
    SOeeHeader header{};
    std::vector<std::int32_t> offsets{0}; // of the revolutions so far, and of the end of the last
    std::vector<std::uint8_t> revolution{};
    std::vector<std::uint8_t> waiting{}; // to be written
};

namespace {

// A segment begins with a word: so many copies of the next byte, or with this bit so many bytes as they are.
constexpr std::size_t literalBit = 0x8000;
constexpr std::size_t longestSegment = literalBit - 1;
constexpr std::size_t shortestRun = 5;

constexpr std::size_t block = 64; // pixels that are tested at once
constexpr std::size_t bufferSize = 65536, leastDirect = 8192;
constexpr std::int64_t mostBytes = std::numeric_limits<std::int32_t>::max();

// ---- Segments --------------------------------------------------------------------------------------

// 0 where a run begins.
inline std::uint8_t Unevenness(const std::uint8_t* at) {
    return static_cast<std::uint8_t>((at[0] ^ at[1]) | (at[0] ^ at[2]) | (at[0] ^ at[3]) | (at[0] ^ at[4]));
}

// The pixels in front of the first run.
WIDE_VECTORS std::size_t LiteralLength(const std::uint8_t* pixels, std::size_t count) {
    std::size_t x = 0;
    for (; x + block + shortestRun <= count; x += block) {
        std::uint8_t found = 0;
        for (std::size_t i = 0; i < block; ++i) found |= Unevenness(pixels + x + i) == 0;
        if (found) break;
    }
    for (; x + shortestRun <= count; ++x) {
        if (Unevenness(pixels + x) == 0) return x;
    }
    return count;
}

WIDE_VECTORS std::size_t RunLength(const std::uint8_t* pixels, std::size_t count) {
    if (std::memcmp(pixels, pixels + 1, count - 1) == 0) return count;
    std::size_t x = 0;
    for (; x + block <= count; x += block) {
        std::uint8_t others = 0;
        for (std::size_t i = 0; i < block; ++i) others |= pixels[x + i] ^ pixels[0];
        if (others) break;
    }
    while (pixels[x] == pixels[0]) ++x;
    return x;
}

WIDE_VECTORS void Turn(const std::uint8_t* __restrict source, std::size_t count,
                       std::uint8_t* __restrict dest) {
    for (std::size_t i = 0; i < count; ++i) dest[i] = static_cast<std::uint8_t>(~source[count - 1 - i]);
}

struct Segment {
    std::size_t length = 0;
    bool literal = false;
    const std::uint8_t* bytes = nullptr;

    bool Take(SOeeBytes& source) {
        if (source.size() < 2) return false;
        const std::size_t word = LoadNumber<std::uint16_t>(source.data(), ByteOrder::BigEndian);
        length = word & longestSegment;
        literal = word >= literalBit;
        bytes = source.data() + 2;
        const std::size_t size = 2 + (literal ? length : 1);
        if (size > source.size()) return false;
        source = source.subspan(size);
        return true;
    }

    void Expand(std::size_t from, std::size_t count, std::uint8_t* dest) const {
        literal ? std::memcpy(dest, bytes + from, count) : std::memset(dest, *bytes, count);
    }
};

// ---- Files -----------------------------------------------------------------------------------------

// What the work raises only explains the failure.
bool Quietly(auto work) {
    ErrorLevel level;
    const bool done = work();
    level.End();
    return done;
}

bool Seek(FileIO file, std::int64_t position) {
    FileIO_Seek64(file, position, SeekOrigin::Start);
    return FileIO_ioError == ioNone;
}

bool Read(FileIO file, BytesOut bytes) {
    FileIO_Read(file, bytes.data(), bytes.size());
    return FileIO_ioError == ioNone;
}

bool Write(FileIO file, BytesIn bytes) {
    return bytes.empty() || Quietly([&] {
               FileIO_Write(file, bytes.data(), bytes.size());
               return FileIO_ioError == ioNone;
           });
}

void Trace(std::string_view text, std::size_t number) {
    if (Debug_debug) Debug_WriteStringLn(SPrintf_Format("%s%d", text, number));
}

std::int64_t TableSize(std::int32_t revolutions) {
    return 4 * (std::int64_t{revolutions} + 1);
}

std::size_t HeightOf(const SOeeComp& file) {
    return static_cast<std::size_t>(file.header.oee.height);
}

bool Flush(SOeeComp& file) {
    if (file.waiting.empty()) return true;
    Trace("Flush = ", file.waiting.size());
    const bool done = Write(file.file, file.waiting);
    file.waiting.clear();
    return done;
}

bool Append(SOeeComp& file, SOeeBytes bytes) {
    const auto& oee = file.header.oee;
    const std::int64_t end = file.offsets.back() + std::ssize(bytes);
    if (!file.writing || std::ssize(file.offsets) > oee.width ||
        bytes.size() > SOeeComp_RoomFor(HeightOf(file)) || end + TableSize(oee.width) > mostBytes) {
        return false;
    }
    Trace("outRevSize = ", bytes.size());
    file.offsets.push_back(static_cast<std::int32_t>(end));
    if (bytes.size() < leastDirect) {
        if (file.waiting.size() + bytes.size() > bufferSize && !Flush(file)) return false;
        file.waiting.insert(file.waiting.end(), bytes.begin(), bytes.end());
        return true;
    }
    const bool done = Flush(file) && Write(file.file, bytes);
    Trace("FileIO.bytesTransferred = ", FileIO_bytesTransferred);
    return done;
}

// Between the file's byte order and the program's.
void Reorder(std::vector<std::int32_t>& offsets) {
    for (std::int32_t& offset : offsets) offset = LoadNumber<std::int32_t>(&offset, ByteOrder::BigEndian);
}

bool Complete(SOeeComp& file) {
    if (file.failed || !Flush(file)) return false;
    auto& oee = file.header.oee;
    const std::int32_t size = file.offsets.back();
    file.offsets.resize(static_cast<std::size_t>(oee.width) + 1, size);
    oee.packedDataSize = static_cast<std::int32_t>(size + TableSize(oee.width));
    file.header.checkSum = SOeeComp_CreateCheckSum(file.header);
    if (!Seek(file.file, 0) || !SOeeComp_WriteHeader(file.file, file.header)) return false;
    if (Debug_debug) {
        Debug_WriteStringLn("rev array :");
        for (std::size_t i = 0; i < file.offsets.size(); ++i)
            Debug_WriteStringLn(SPrintf_Format("%6d%10d", i, file.offsets[i]));
    }
    Reorder(file.offsets);
    if (!Write(file.file, {file.offsets.data(), 4 * file.offsets.size()})) return false;
    FileIO_Close(file.file);
    return FileIO_ioError == ioNone;
}

bool Load(SOeeComp& file) {
    const auto& oee = file.header.oee;
    if (!SOeeComp_ReadHeader(file.file, file.header) || oee.fileIdentification != SOeeComp_identification)
        return false;
    DirEntry status;
    DirAcces_FileStatF(file.file, status);
    if (oee.width < 1 || oee.height < 1 || SOeeComp_headerSize + TableSize(oee.width) > status.size64)
        return false;
    file.offsets.resize(static_cast<std::size_t>(oee.width) + 1);
    if (!Read(file.file, {file.offsets.data(), 4 * file.offsets.size()})) return false;
    Reorder(file.offsets);
    const auto wrong = [&](std::int64_t from, std::int64_t to) {
        return to < from || static_cast<std::size_t>(to - from) > SOeeComp_RoomFor(HeightOf(file));
    };
    // Readers make room for the height, so the data must bear it out: a run of 3 bytes goes only so far.
    const bool plausible =
        (std::int64_t{file.offsets[1]} - file.offsets[0]) / 3 * std::int64_t{longestSegment} >= oee.height;
    return plausible && oee.startOfImageData >= 0 && file.offsets[0] >= 0 &&
           std::ranges::adjacent_find(file.offsets, wrong) == file.offsets.end() &&
           file.offsets.back() <= status.size64 - oee.startOfImageData;
}

} // namespace

void SOeeComp_TurnRow(SOeeBytes source, std::uint8_t* dest) {
    Turn(source.data(), source.size(), dest);
}

std::size_t SOeeComp_CompressRev(SOeeBytes source, std::uint8_t* dest) {
    std::uint8_t* at = dest;
    while (!source.empty()) {
        const std::size_t most = std::min(source.size(), longestSegment);
        const bool run = most >= shortestRun && Unevenness(source.data()) == 0;
        const std::size_t length = run ? RunLength(source.data(), most) : LiteralLength(source.data(), most);
        StoreNumber(at, static_cast<std::uint16_t>(run ? length : length | literalBit), ByteOrder::BigEndian);
        at = std::copy_n(source.data(), run ? 1 : length, at + 2);
        source = source.subspan(length);
    }
    return static_cast<std::size_t>(at - dest);
}

std::size_t SOeeComp_DecompressRev(SOeeBytes source, std::size_t count, std::span<std::uint8_t> dest) {
    SOeeBytes rest = source;
    Segment segment;
    for (std::size_t x = 0; x < count; x += segment.length) {
        if (!segment.Take(rest) || segment.length > dest.size() - x) return 0;
        segment.Expand(0, segment.length, dest.data() + x);
    }
    return source.size() - rest.size();
}

void Free(SOeeComp* file) noexcept {
    Quietly([&] {
        FileIO_Close(file->file);
        return true;
    });
    FreeRecord(file);
}

Owned<SOeeComp> SOeeComp_CreateCompressed(std::string_view name, std::int32_t height, std::int32_t width,
                                          double mmPerPixelHorizontally, double mmPerPixelVertically) {
    const std::int64_t start = SOeeComp_headerSize + TableSize(width);
    if (height < 1 || width < 1 || start > mostBytes) return nullptr;
    auto file = MakeOwned<SOeeComp>();
    file->writing = true;
    auto& oee = file->header.oee;
    oee.height = height;
    oee.width = width;
    oee.mmPerPixelHorizontally = mmPerPixelHorizontally;
    oee.mmPerPixelVertically = mmPerPixelVertically;
    oee.startOfImageData = static_cast<std::int32_t>(start);
    if (Quietly([&] {
            return (file->file = FileIO_Create(name, FileAccessMode::Write)) && Seek(file->file, start);
        }))
        return file;
    if (file->file) DirAcces_RemoveFile(name);
    return nullptr;
}

int SOeeComp_CompressAndWriteRev(SOeeComp& file, const std::uint8_t* pixels) {
    file.revolution.resize(SOeeComp_RoomFor(HeightOf(file)));
    const std::size_t size = SOeeComp_CompressRev({pixels, HeightOf(file)}, file.revolution.data());
    return SOeeComp_WriteRev(file, {file.revolution.data(), size});
}

int SOeeComp_WriteRev(SOeeComp& file, SOeeBytes compressed) {
    file.failed = file.failed || !Append(file, compressed);
    return file.failed ? -1 : 0;
}

Owned<SOeeComp> SOeeComp_LoadCompressed(std::string_view name) {
    auto file = MakeOwned<SOeeComp>();
    if (!Quietly([&] { return (file->file = FileIO_Open(name, FileAccessMode::Read)) && Load(*file); }))
        return nullptr;
    return file;
}

const SOeeHeader& SOeeComp_HeaderOf(const SOeeComp& file) {
    return file.header;
}

bool SOeeComp_DecompressRevClip(SOeeComp& file, std::int32_t revolution, std::uint8_t* dest,
                                std::size_t start, std::size_t end) {
    const auto& oee = file.header.oee;
    if (file.writing || revolution < 0 || revolution >= oee.width || end > HeightOf(file)) return false;
    const std::int32_t* offsets = &file.offsets[static_cast<std::size_t>(revolution)];
    const auto size = static_cast<std::size_t>(offsets[1] - offsets[0]);
    if (file.revolution.size() < size) file.revolution.resize(size);
    const std::int64_t position = std::int64_t{oee.startOfImageData} + offsets[0];
    if (size == 0 || !Quietly([&] {
            return Seek(file.file, position) && Read(file.file, {file.revolution.data(), size});
        })) {
        return false;
    }
    SOeeBytes rest(file.revolution.data(), size);
    Segment segment;
    for (std::size_t x = 0; x < end; x += segment.length) {
        if (!segment.Take(rest)) return false;
        const std::size_t from = std::max(x, start), to = std::min(x + segment.length, end);
        if (from < to) segment.Expand(from - x, to - from, dest + (from - start));
    }
    return true;
}

bool SOeeComp_CloseCompressed(Owned<SOeeComp>& handle) {
    const Owned<SOeeComp> file = std::move(handle);
    return !file || !file->writing || Quietly([&] { return Complete(*file); });
}
