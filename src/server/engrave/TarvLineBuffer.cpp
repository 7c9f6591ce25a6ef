#include "server/engrave/TarvLineBuffer.h"

#include "base/files/BFileIO.h"
#include "base/files/DirAcces.h"
#include "base/files/SFilMisc.h"
#include "base/messages/Messages.h"
#include "base/process/BSysInfo.h"
#include "image/SScan.h"
#include "server/protocol/FVlog.h"
#include "server/protocol/FVmessage.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>
#include <new>
#include <string>
#include <vector>

namespace {

struct Line {
    static constexpr std::int16_t mixed = -1;

    bool stored = false;
    std::int16_t value = 255; // throughout; such a line has no data of its own
};

} // namespace

struct TarvLineBuffer {
    std::size_t width = 0;
    std::size_t start = 0; // the place of index 0
    std::vector<Line> lines;
    std::unique_ptr<std::uint8_t[]> memory; // else the data are in the file
    BFileIO file;
};

namespace {

Owned<FVmessage> Message(FVmessageCategory category, std::uint32_t number, std::string_view text) {
    return FVmessage_Create(category, "TarvLineBuffer", number, text);
}

// With what the system gives back when it is asked for.
std::uint64_t FreeMemory() {
    MemInfo memory;
    if (!BSysInfo_GetMemInfo(memory)) return 0;
    return static_cast<std::uint64_t>(memory.free + memory.cached) * 1024;
}

bool UseMemory(TarvLineBuffer& buffer, std::size_t size) {
    try {
        buffer.memory = std::make_unique_for_overwrite<std::uint8_t[]>(size);
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
}

// Nobody sees the file, and it vanishes with the program.
bool UseFile(TarvLineBuffer& buffer, Owned<FVmessage>& message) {
    std::string name;
    SFilMisc_CreateTmpName(name, ".buffer");
    ErrorLevel level;
    buffer.file = BFileIO_CreateLargeFile(name, FileAccessMode::ReadWrite);
    if (level.Catch() || !buffer.file) {
        message = FVmessage_With(
            Message(FVmessageCategory::Error, 4, "Cannot create temporary line buffer file: %s"), name);
        return false;
    }
    if (!DirAcces_RemoveFile(name))
        FVlog_LogMessage(FVlog_log, FVmessage_With(Message(FVmessageCategory::Warning, 1,
                                                           "Cannot remove line buffer file: %s"),
                                                   name));
    return true;
}

void LogFileSize(std::uint64_t size) {
    constexpr double megabyte = 1024.0 * 1024.0;
    const bool large = size > std::uint64_t{1} << 30;
    char text[64];
    std::snprintf(text, sizeof text, "%.3f %s",
                  static_cast<double>(size) / (large ? megabyte * 1024 : megabyte), large ? "GB" : "MB");
    FVlog_LogMessage(FVlog_log, FVmessage_With(Message(FVmessageCategory::Warning, 2,
                                                       "Using a file for the line buffer because not enough "
                                                       "memory available (buffer size = %s)"),
                                               std::string_view(text)));
}

std::size_t PlaceOf(const TarvLineBuffer& buffer, std::size_t index) {
    return (index + buffer.start) % buffer.lines.size();
}

// The line's data; each way starts with a seek, as the file's buffer wants it.
template <class Transfer> bool MoveLine(const TarvLineBuffer& buffer, std::size_t place,
                                        std::string_view failure, Transfer transfer,
                                        Owned<FVmessage>& message) {
    const ErrorLevel level;
    BFileIO_Seek64(buffer.file, static_cast<std::int64_t>(place * buffer.width), SeekOrigin::Start);
    if (BFileIO_ioError == ioNone) transfer();
    if (BFileIO_ioError == ioNone && BFileIO_bytesTransferred == buffer.width) return true;
    message = Message(FVmessageCategory::Error, FVmessage_noNumber, failure);
    return false;
}

} // namespace

void Free(TarvLineBuffer* buffer) noexcept {
    if (buffer->file) {
        ErrorLevel level;
        BFileIO_Close(buffer->file);
        level.CatchLogAndIgnore();
    }
    FreeRecord(buffer);
}

Owned<TarvLineBuffer> TarvLineBuffer_Create(std::size_t width, std::size_t lines, Owned<FVmessage>& message) {
    message = nullptr;
    if (width == 0) {
        message = Message(FVmessageCategory::Error, 5, "Cannot create line buffer of zero width");
        return nullptr;
    }
    if (lines == 0) {
        message = Message(FVmessageCategory::Error, 6, "Cannot create line buffer of zero lines");
        return nullptr;
    }
    auto buffer = MakeOwned<TarvLineBuffer>();
    buffer->width = width;
    try {
        buffer->lines.resize(lines);
    } catch (const std::exception&) {
        message = Message(FVmessageCategory::Error, 3, "Cannot allocate line buffer");
        return nullptr;
    }
    const std::uint64_t size = std::uint64_t{width} * lines;
    if (size < FreeMemory() / 2 && UseMemory(*buffer, size)) return buffer;
    if (!UseFile(*buffer, message)) return nullptr;
    LogFileSize(size);
    return buffer;
}

void TarvLineBuffer_Destroy(Owned<TarvLineBuffer>& buffer) {
    buffer = nullptr;
}

std::size_t TarvLineBuffer_Lines(const TarvLineBuffer* buffer) {
    return buffer ? buffer->lines.size() : 0;
}

void TarvLineBuffer_ShiftLines(TarvLineBuffer* buffer, std::size_t count) {
    if (!buffer) return;
    const std::size_t lines = buffer->lines.size();
    buffer->start = (buffer->start + lines - count % lines) % lines;
}

bool TarvLineBuffer_PutLine(TarvLineBuffer* buffer, std::size_t index, const SScan* scan,
                            Owned<FVmessage>& message) {
    message = nullptr;
    if (!buffer) return true;
    const std::size_t place = PlaceOf(*buffer, index);
    const std::uint8_t* pixels = scan->channels[0];
    Line& line = buffer->lines[place];
    line = {true, scan->uniChannels.has(0) ? std::int16_t{pixels[0]} : Line::mixed};
    if (line.value != Line::mixed) return true;
    if (buffer->memory) {
        std::memcpy(&buffer->memory[place * buffer->width], pixels, buffer->width);
        return true;
    }
    const auto write = [&] {
        BFileIO_Write(buffer->file, pixels, buffer->width);
        BFileIO_Flush(buffer->file);
    };
    return MoveLine(*buffer, place, "Cannot write to the line buffer file. Is the disk full?", write,
                    message);
}

bool TarvLineBuffer_GetLine(TarvLineBuffer* buffer, std::size_t index, SScan* scan,
                            Owned<FVmessage>& message) {
    message = nullptr;
    if (!buffer) return false;
    const std::size_t place = PlaceOf(*buffer, index);
    const Line line = buffer->lines[place];
    if (!line.stored) return false;
    std::uint8_t* pixels = scan->channels[0];
    if (line.value != Line::mixed) {
        std::memset(pixels, line.value, buffer->width);
        scan->uniChannels.add(0);
        return true;
    }
    scan->uniChannels.remove(0);
    if (buffer->memory) {
        std::memcpy(pixels, &buffer->memory[place * buffer->width], buffer->width);
        return true;
    }
    const auto read = [&] { BFileIO_Read(buffer->file, pixels, buffer->width); };
    return MoveLine(*buffer, place, "Cannot read from the line buffer file", read, message);
}

bool TarvLineBuffer_IsUniColorLine(const TarvLineBuffer* buffer, std::size_t index, std::uint8_t value) {
    if (!buffer) return false;
    const Line line = buffer->lines[PlaceOf(*buffer, index)];
    return !line.stored || line.value == value;
}

bool TarvLineBuffer_IsUniColor(const TarvLineBuffer* buffer, std::uint8_t& value) {
    if (!buffer) return false;
    const std::int16_t first = buffer->lines.front().value;
    value = static_cast<std::uint8_t>(first);
    return first != Line::mixed &&
           std::ranges::all_of(buffer->lines, [first](const Line& line) { return line.value == first; });
}
