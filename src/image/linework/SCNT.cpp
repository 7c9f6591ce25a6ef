// A file is a header of decimal numbers, the colour table, a directory from the top line down, and a slot
// for each line. Binary numbers have the most significant byte first.
#include "image/linework/SCNT.h"

#include "base/Bytes.h"
#include "base/files/BOutIn.h"
#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Debug.h"
#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/numbers/RealText.h"
#include "base/process/Processe.h"
#include "base/texts/SPrintf.h"

#include <algorithm>
#include <limits>
#include <map>
#include <utility>

constinit SCNTError SCNT_error = SCNTError::None;

namespace {

constexpr std::int32_t magic = 969429641, version = 3, usualGranule = 1024;
constexpr std::int64_t headerSize = 1024, directoryStart = headerSize + sizeof(ShrScanLUT), entrySize = 8;
constexpr std::int64_t largestFile = std::numeric_limits<std::int32_t>::max();
constexpr std::size_t countsSize = 16, bitmapSize = 140, oldBitmapSize = 138, complexSize = 256;

struct Settings {
    bool noFreeList = false;
    bool noWrite = false;
    bool marksComplexPixels = false;
    std::int32_t granule = usualGranule;
};
constinit Settings settings;

struct Slot {
    std::int64_t start = 0;
    std::int64_t size = 0;
    bool newStyle = false; // bitmap pixels have two indices; stored as a negative start
};

} // namespace

struct SCNT {
    std::string name;
    FileIO file;
    std::int32_t width = 0;
    std::int32_t lines = 0;
    std::int32_t channels = 0;
    double linesCMx = 0;
    double linesCMy = 0;
    ShrScanLUT lut = {};
    std::size_t lutCount = 1;
    std::int32_t granule = 0;                        // slots are multiples of it
    std::vector<Slot> slots;                         // by line
    std::map<std::int64_t, std::int64_t> freeBlocks; // start, size
    std::int64_t end = 0;                            // of the last slot
    std::int64_t fileSize = 0;
    bool changed = false; // header or directory
    bool failed = false;  // a write

    Owned<ShrScan> stored, assembled; // a line as it was read, and as it will be written
    std::vector<std::uint8_t> bytes, older;

    std::int64_t dataStart() const { return directoryStart + entrySize * lines; }
};

namespace {

bool Fail(const SCNT& file, SCNTError code) {
    Messages_SupplyAdditionalInfo(file.name);
    Messages_Error("SCNT", static_cast<std::uint32_t>(code));
    SCNT_error = code;
    return false;
}

void Report(std::string_view line) {
    BOutIn_WriteStringLn(BFileIO_StdErr(), line);
}

std::size_t ReadAt(SCNT& file, std::int64_t position, BytesOut bytes) {
    const ErrorLevel level;
    FileIO_Seek64(file.file, position, SeekOrigin::Start);
    FileIO_Read(file.file, bytes.data(), bytes.size());
    return FileIO_bytesTransferred;
}

bool Store(SCNT& file, std::int64_t position, BytesIn bytes) {
    ErrorLevel level;
    FileIO_Seek64(file.file, position, SeekOrigin::Start);
    if (FileIO_ioError == ioNone) FileIO_Write(file.file, bytes.data(), bytes.size());
    const bool written = FileIO_ioError == ioNone;
    level.End();
    file.fileSize = std::max(file.fileSize, position + std::ssize(bytes));
    file.failed = file.failed || !written;
    return written;
}

bool WriteAt(SCNT& file, std::int64_t position, BytesIn bytes) {
    return Store(file, position, bytes) || Fail(file, SCNTError::CannotWrite);
}

template <class T> void Put(std::uint8_t*& at, T value) {
    StoreNumber(at, value, ByteOrder::BigEndian);
    at += sizeof value;
}

template <class T> T Take(const std::uint8_t*& at) {
    return LoadNumber<T>(std::exchange(at, at + sizeof(T)), ByteOrder::BigEndian);
}

void TakeColour(const std::uint8_t*& at, SHypColPixel& colour) {
    std::copy_n(std::exchange(at, at + colour.size()), colour.size(), colour.begin());
}

// ---- Header and directory --------------------------------------------------------------------------

bool WriteHeader(SCNT& file) {
    std::string text =
        SPrintf_Format("%16d%16d%16d%16d%16d%32s%32s%16d%16d%16d%16d", magic, version, file.width, file.lines,
                       file.channels, FormatExactReal(16, file.linesCMx), FormatExactReal(16, file.linesCMy),
                       ShrScan_grid, file.granule, file.lutCount, static_cast<std::int32_t>(file.end));
    text.resize(headerSize, ' ');
    return WriteAt(file, 0, text);
}

bool ReadHeader(SCNT& file) {
    std::string header(headerSize, ' ');
    ReadAt(file, 0, header);
    std::string_view text = header;
    const auto integers = [&](auto&... values) { return (BConvert_StrToInt(text, values) && ...); };
    std::int32_t itsMagic = 0, itsVersion = 0, grid = 0, colours = 0, end = 0;
    if (!integers(itsMagic, itsVersion, file.width, file.lines, file.channels) ||
        !BConvert_StrToReal(text, file.linesCMx) || !BConvert_StrToReal(text, file.linesCMy) ||
        !integers(grid, file.granule, colours, end)) {
        return false;
    }
    if (file.granule < 1) file.granule = usualGranule;
    file.lutCount = static_cast<std::size_t>(colours);
    file.end = std::max<std::int64_t>(end, file.dataStart());
    return itsMagic == magic && itsVersion <= version && grid == ShrScan_grid && file.width > 0 &&
           file.lines >= 0 && file.lutCount <= ShrScan_mostColours && file.dataStart() <= file.fileSize;
}

bool WriteDirectory(SCNT& file) {
    file.bytes.resize(file.slots.size() * entrySize);
    std::uint8_t* at = file.bytes.data();
    for (const Slot& slot : std::views::reverse(file.slots)) {
        Put(at, static_cast<std::int32_t>(slot.newStyle ? -slot.start : slot.start));
        Put(at, static_cast<std::int32_t>(slot.size));
    }
    return WriteAt(file, directoryStart, file.bytes);
}

void ReadDirectory(SCNT& file) {
    file.slots.resize(static_cast<std::size_t>(file.lines));
    file.bytes.assign(file.slots.size() * entrySize, 0);
    ReadAt(file, directoryStart, file.bytes);
    const std::uint8_t* at = file.bytes.data();
    for (Slot& slot : std::views::reverse(file.slots)) {
        const std::int64_t position = Take<std::int32_t>(at);
        slot = {std::abs(position), Take<std::int32_t>(at), position < 0};
        if (slot.start < file.dataStart() || slot.size < 0 || slot.start + slot.size > largestFile) slot = {};
        file.end = std::max(file.end, slot.start + slot.size);
    }
}

void ReportSharedSlots(const SCNT& file) {
    Debug_WriteStringLn("Start checking lineDir");
    std::map<std::int64_t, std::vector<std::size_t>> linesAt;
    for (std::size_t y = 0; y < file.slots.size(); ++y) {
        const Slot& slot = file.slots[y];
        if (slot.start == 0) continue;
        const std::int64_t position = slot.newStyle ? -slot.start : slot.start;
        for (const std::size_t other : linesAt[position]) {
            Debug_WriteStringLn(SPrintf_Format("Same 'seekPos' (%d) in position %d and %d of the lineDirs",
                                               position, y, other));
        }
        linesAt[position].push_back(y);
    }
    Debug_WriteStringLn("End checking lineDir");
}

// ---- Slots -----------------------------------------------------------------------------------------

void FindFreeBlocks(SCNT& file) {
    if (settings.noFreeList || file.slots.empty()) return;
    std::vector<Slot> slots = file.slots;
    slots.push_back({.start = file.end});
    std::ranges::sort(slots, {}, &Slot::start);
    std::int64_t position = file.dataStart();
    for (const Slot& slot : slots) {
        if (slot.start > position) file.freeBlocks[position] = slot.start - position;
        position = std::max(position, slot.start + slot.size);
    }
}

void Release(SCNT& file, const Slot& slot) {
    if (settings.noFreeList || slot.size == 0) return;
    auto& blocks = file.freeBlocks;
    auto block = blocks.emplace(slot.start, slot.size).first;
    const auto joinNext = [&](auto first) {
        const auto next = std::next(first);
        if (next == blocks.end() || first->first + first->second != next->first) return;
        first->second += next->second;
        blocks.erase(next);
    };
    joinNext(block);
    if (block != blocks.begin()) joinNext(std::prev(block));
}

// Out of the free block around it.
void Occupy(SCNT& file, const Slot& slot) {
    if (settings.noFreeList || slot.size == 0) return;
    auto& blocks = file.freeBlocks;
    const auto block = std::prev(blocks.upper_bound(slot.start));
    const std::int64_t end = slot.start + slot.size, blockEnd = block->first + block->second;
    if (blockEnd > end) blocks[end] = blockEnd - end;
    block->second = slot.start - block->first;
    if (block->second == 0) blocks.erase(block);
}

auto FirstFit(SCNT& file, std::int64_t size) {
    return std::ranges::find_if(file.freeBlocks, [&](const auto& block) {
        return block.second >= size && block.second < size + 9999999;
    });
}

bool Enlarge(SCNT& file, Slot& slot, std::int64_t needed) {
    const std::int64_t size = (needed + file.granule - 1) / file.granule * file.granule;
    Release(file, slot);
    if (const auto block = FirstFit(file, size); block != file.freeBlocks.end()) {
        slot = {block->first, size};
        Occupy(file, slot);
    } else if (file.end + size <= largestFile) {
        slot = {std::exchange(file.end, file.end + size), size};
    } else {
        Occupy(file, slot);
        return false;
    }
    return true;
}

// ---- Lines -----------------------------------------------------------------------------------------

void Encode(const ShrScan& line, std::vector<std::uint8_t>& bytes) {
    bytes.resize(countsSize + 5 * line.entries.size() + bitmapSize * line.bitmaps.size() +
                 complexSize * line.complexes.size());
    std::uint8_t* at = bytes.data();
    for (const std::size_t count :
         {line.pixelCount, line.entries.size(), line.bitmaps.size(), line.complexes.size()}) {
        Put(at, static_cast<std::uint32_t>(count));
    }
    at = std::ranges::copy(line.runLengths, at).out;
    for (const std::int32_t entry : line.entries) Put(at, entry);
    for (const auto& pixel : line.bitmaps) {
        Put(at, static_cast<std::uint32_t>(pixel.mask));
        Put(at, static_cast<std::uint32_t>(pixel.mask >> 32));
        Put(at, pixel.index1);
        Put(at, pixel.index0);
        at = std::ranges::copy(pixel.colour, at).out;
    }
    for (const auto& pixel : line.complexes) {
        for (const std::uint16_t index : pixel.indices) Put(at, index);
        at = std::ranges::copy(pixel.colour, at).out;
    }
}

bool Decode(std::span<const std::uint8_t> bytes, bool newStyle, ShrScan& line) {
    if (bytes.size() < countsSize) return false;
    const std::uint8_t* at = bytes.data();
    line.pixelCount = Take<std::uint32_t>(at);
    const std::size_t entries = Take<std::uint32_t>(at), bitmaps = Take<std::uint32_t>(at),
                      complexes = Take<std::uint32_t>(at);
    const std::size_t size = countsSize + 5 * entries + (newStyle ? bitmapSize : oldBitmapSize) * bitmaps +
                             complexSize * complexes;
    if (entries == 0 || size > bytes.size()) return false;

    line.runLengths.assign(at, at + entries);
    at += entries;
    line.entries.resize(entries);
    for (std::int32_t& entry : line.entries) entry = Take<std::int32_t>(at);
    line.bitmaps.resize(bitmaps);
    for (auto& pixel : line.bitmaps) {
        pixel.mask = Take<std::uint32_t>(at);
        pixel.mask |= std::uint64_t{Take<std::uint32_t>(at)} << 32;
        pixel.index1 = Take<std::uint16_t>(at);
        pixel.index0 = newStyle ? Take<std::uint16_t>(at) : std::uint16_t{0};
        TakeColour(at, pixel.colour);
    }
    line.complexes.resize(complexes);
    for (auto& pixel : line.complexes) {
        for (std::uint16_t& index : pixel.indices) index = Take<std::uint16_t>(at);
        TakeColour(at, pixel.colour);
    }
    return ShrScan_BigSanityCheck(&line);
}

void ReadSlot(SCNT& file, const Slot& slot, std::vector<std::uint8_t>& bytes) {
    bytes.resize(
        static_cast<std::size_t>(std::clamp<std::int64_t>(file.fileSize - slot.start, 0, slot.size)));
    bytes.resize(ReadAt(file, slot.start, bytes));
}

// Into file.stored, which is empty when the line is damaged.
void ReadLine(SCNT& file, std::int32_t y) {
    const Slot& slot = file.slots[static_cast<std::size_t>(y)];
    ReadSlot(file, slot, file.bytes);
    if (Decode(file.bytes, slot.newStyle, *file.stored)) return;
    Report("CNT internal format error!");
    ShrScan_Erase(file.stored);
}

// A line that can't be written stays what it was.
bool WriteLine(SCNT& file, std::int32_t y, const ShrScan& line) {
    Encode(line, file.bytes);
    Slot& slot = file.slots[static_cast<std::size_t>(y)];
    const Slot old = slot;
    const std::int64_t end = file.end;
    if (std::ssize(file.bytes) > slot.size && !Enlarge(file, slot, std::ssize(file.bytes)))
        return Fail(file, SCNTError::CannotWrite);
    ReadSlot(file, old, file.older); // the new slot may lie over it
    if (Store(file, slot.start, file.bytes)) {
        if (!std::exchange(slot.newStyle, true)) file.changed = true;
        return true;
    }
    Store(file, old.start, file.older);
    if (slot.start != old.start || slot.size != old.size) {
        if (file.end == end) Release(file, slot);
        file.end = end;
        Occupy(file, old);
        slot = old;
    }
    return Fail(file, SCNTError::CannotWrite);
}

bool Append(const SCNT& file, ShrScan& scan, const ShrScan& line, std::int64_t start, std::int64_t end) {
    return ShrScan_AppendSpan(scan, line, static_cast<std::size_t>(start),
                              static_cast<std::size_t>(end - start)) ||
           Fail(file, SCNTError::LineTooShort);
}

void MakeLines(SCNT& file) {
    file.stored = ShrScan_Create(file.width, true);
    file.assembled = ShrScan_Create(file.width, true);
    file.stored->lutCount = ShrScan_mostColours; // lines may be written before their colours
}

void ReportStatistics(SCNT& file, std::string_view title) {
    if (!Debug_debug) return;
    std::int64_t allocated = 0, smallest = 9999999, largest = file.granule, unused = 0;
    for (const Slot& slot : file.slots) {
        allocated += slot.size;
        smallest = std::min(smallest, slot.size);
        largest = std::max(largest, slot.size);
    }
    Report(title);
    Report(SPrintf_Format("%s  [%d x %d x %d]", file.name, file.width, file.lines, file.channels));
    Report(SPrintf_Format("Allocated data space is %d kb", (allocated + 1023) / 1024));
    Report(SPrintf_Format("Minimal/average/maximal linedir entry size = %d / %d / %d bytes", smallest,
                          allocated / std::max(file.lines, 1), largest));
    Report(SPrintf_Format("First free position at byte offset %d", file.end));
    for (const auto& block : file.freeBlocks) unused += block.second;
    if (file.freeBlocks.empty()) {
        Report("Freelist is empty");
    } else {
        Report(SPrintf_Format("Freelist has %d entries", file.freeBlocks.size()));
        Report(SPrintf_Format("Freed data space is %d kb", (unused + 1023) / 1024));
        Report(SPrintf_Format("Average entry size is %d bytes", unused / std::ssize(file.freeBlocks)));
        Report(SPrintf_Format("Freespace is %1.1f%% of file total",
                              100.0 * double(unused) / double(std::max<std::int64_t>(allocated, 1))));
    }
    std::int64_t bitmaps = 0, complexes = 0;
    for (std::int32_t y = 0; y < file.lines; ++y) {
        ReadLine(file, y);
        bitmaps += std::ssize(file.stored->bitmaps);
        complexes += std::ssize(file.stored->complexes);
    }
    Report(SPrintf_Format("Simple-Pixel = %d", std::int64_t{file.width} * file.lines - bitmaps - complexes));
    Report(SPrintf_Format("Bitmap-Pixel = %d", bitmaps));
    Report(SPrintf_Format("Complex-Pixel = %d", complexes));
}

Owned<SCNT> NewRecord(std::string_view name) {
    SCNT_Body();
    SCNT_error = SCNTError::None;
    auto file = MakeOwned<SCNT>();
    file->name = name;
    SFilMisc_StripAnySuffix(file->name);
    file->name += ".cnt";
    return file;
}

bool WriteTransparent(SCNT& file) {
    if (!WriteHeader(file) || !WriteAt(file, headerSize, {&file.lut, sizeof file.lut}) ||
        !WriteDirectory(file))
        return false;
    ShrScan_AppendSimpleRun(file.assembled, file.width, 0);
    for (std::int32_t y = file.lines - 1; y >= 0 && !settings.noWrite; --y) {
        Processe_ServeSignals();
        if (!WriteLine(file, y, *file.assembled)) return false;
    }
    return true;
}

} // namespace

void SCNT_Body() {
    static constinit bool done = false;
    if (std::exchange(done, true)) return;
    Debug_Body();
    settings.noFreeList = DirAcces_CheckFlag("CNT_NOFREELIST");
    settings.noWrite = DirAcces_CheckFlag("CNT_NOWRITE");
    settings.marksComplexPixels = DirAcces_CheckFlag("CNT_COLORCOMPLEX");
    if (!DirAcces_CheckIntFlag("CNT_DEFLSIZE", usualGranule, settings.granule) || settings.granule < 1)
        settings.granule = usualGranule;
}

void Free(SCNT* file) noexcept {
    if (file->file) {
        ReportStatistics(*file, "Close() statistics");
        const bool failedBefore = file->failed;
        if (file->changed && WriteHeader(*file)) WriteDirectory(*file);
        ErrorLevel level;
        FileIO_Close(file->file);
        const bool closed = FileIO_ioError == ioNone;
        if (DirAcces_Access(file->name, AccessMode::Write)) DirAcces_ChMod(file->name, 0666);
        level.Catch();
        if (failedBefore || !closed) Fail(*file, SCNTError::CannotWrite);
    }
    FreeRecord(file);
}

Owned<SCNT> SCNT_Open(std::string_view name) {
    auto file = NewRecord(name);
    ErrorLevel level;
    file->file = FileIO_Open(file->name, FileAccessMode::ReadWrite);
    level.Catch();
    if (!file->file) file->file = FileIO_Open(file->name, FileAccessMode::Read); // write-protected
    if (!file->file) return nullptr;
    DirEntry entry;
    DirAcces_FileStatF(file->file, entry);
    file->fileSize = entry.size64;
    if (!ReadHeader(*file)) {
        FileIO_Close(file->file);
        return nullptr;
    }
    ReadAt(*file, headerSize, {&file->lut, sizeof file->lut});
    ReadDirectory(*file);
    if (Debug_debug) ReportSharedSlots(*file);
    FindFreeBlocks(*file);
    MakeLines(*file);
    ReportStatistics(*file, "Open() statistics");
    return file;
}

Owned<SCNT> SCNT_Create(std::string_view name, std::int32_t width, std::int32_t lines, std::int32_t channels,
                        double linesCMx, double linesCMy) {
    auto file = NewRecord(name);
    file->width = width;
    file->lines = lines;
    file->channels = channels;
    file->linesCMx = linesCMx;
    file->linesCMy = linesCMy;
    file->lut[0].fill(255);
    file->granule = settings.granule;
    file->end = file->dataStart() + std::int64_t{lines} * file->granule;
    if (width < 1 || lines < 0 || file->end > largestFile) {
        Fail(*file, SCNTError::CannotWrite);
        return nullptr;
    }
    file->file = FileIO_Create(file->name, FileAccessMode::ReadWrite);
    if (!file->file) return nullptr;
    for (std::int64_t y = 0; y < lines; ++y)
        file->slots.push_back({file->end - (y + 1) * file->granule, file->granule});
    MakeLines(*file);
    if (WriteTransparent(*file)) return file;
    FileIO_Close(file->file);
    DirAcces_RemoveFile(file->name);
    return nullptr;
}

void SCNT_Close(Owned<SCNT>& file) {
    SCNT_error = SCNTError::None;
    file = nullptr;
}

void SCNT_GetScan(SCNT* file, std::int32_t x, std::int32_t y, std::int32_t count, ShrScan& scan) {
    SCNT_error = SCNTError::None;
    ShrScan_Erase(&scan);
    if (!file || count < 1) return;
    const std::int64_t end = std::int64_t{x} + count, from = std::max(x, 0),
                       to = std::min<std::int64_t>(end, file->width);
    if (y < 0 || y >= file->lines || from >= to) {
        ShrScan_AppendSimpleRun(&scan, count, 0);
        return;
    }
    ReadLine(*file, y);
    ShrScan_AppendSimpleRun(&scan, from - x, 0);
    if (Append(*file, scan, *file->stored, from, to)) ShrScan_AppendSimpleRun(&scan, end - to, 0);
    ShrScan_CopyLUT(file->lut, file->lutCount, scan.lut);
    if (!settings.marksComplexPixels) return;
    for (auto& pixel : scan.complexes) {
        pixel.indices.fill(0);
        std::fill_n(pixel.colour.begin(), 16, 254);
        pixel.colour[1] = 0;
    }
}

void SCNT_PutScan(SCNT* file, std::int32_t x, std::int32_t y, std::int32_t count, const ShrScan& scan) {
    SCNT_error = SCNTError::None;
    if (!file || settings.noWrite) return;
    const std::int64_t width = file->width, from = std::max(x, 0),
                       to = std::min(std::int64_t{x} + count, width);
    if (y < 0 || y >= file->lines || from >= to) return;
    if (from > 0 || to < width) ReadLine(*file, y);
    ShrScan& line = *file->assembled;
    ShrScan_Erase(&line);
    if (Append(*file, line, *file->stored, 0, from) && Append(*file, line, scan, from - x, to - x) &&
        Append(*file, line, *file->stored, to, width)) {
        WriteLine(*file, y, line);
    }
}

void SCNT_GetLUT(const SCNT* file, std::size_t& count, ShrScanLUT& lut) {
    count = file ? file->lutCount : 1;
    if (file) lut = file->lut;
}

void SCNT_SetLUT(SCNT* file, std::size_t count, const ShrScanLUT& lut) {
    SCNT_error = SCNTError::None;
    if (!file) return;
    file->lut = lut;
    file->lutCount = std::min(count, lut.size());
    if (WriteHeader(*file)) WriteAt(*file, headerSize, {&lut, sizeof lut});
}

std::int32_t SCNT_HoriRes(const SCNT* file) {
    return file ? file->width : 0;
}

std::int32_t SCNT_VertRes(const SCNT* file) {
    return file ? file->lines : 0;
}

std::int32_t SCNT_Channels(const SCNT* file) {
    return file ? file->channels : 4;
}

double SCNT_LinesCMx(const SCNT* file) {
    return file ? file->linesCMx : 120;
}

double SCNT_LinesCMy(const SCNT* file) {
    return file ? file->linesCMy : 120;
}
