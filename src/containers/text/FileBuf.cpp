#include "containers/text/FileBuf.h"

#include "base/messages/Messages.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr std::size_t largestBuffer = 32000;

// Pipes have none.
double Position(FileIO file) {
    const ErrorLevel level;
    const double found = FileIO_GetPos(file);
    return FileIO_ioError == ioNone ? found : 0;
}

void Start(FileBuf& buffer, FileIO file, std::size_t elementSize) {
    const std::size_t size = buffer.bytes.size();
    buffer.file = file;
    buffer.elementSize = std::clamp<std::size_t>(elementSize, 1, size);
    buffer.filled = size / buffer.elementSize * buffer.elementSize;
}

// FALSE at the end of the file, or when it can't be read.
bool Refill(FileBuf& buffer) {
    buffer.start += static_cast<double>(buffer.index);
    buffer.index = 0;
    FileIO_Read(buffer.file, buffer.bytes.data(),
                buffer.bytes.size() / buffer.elementSize * buffer.elementSize);
    buffer.filled = FileIO_bytesTransferred;
    if (buffer.filled == 0) return false;
    FileIO_ioError = ioNone;
    return true;
}

void Put(FileBuf& buffer, const void* bytes, std::size_t count) {
    FileIO_ioError = ioNone;
    if (buffer.index + count > buffer.filled) FileBuf_EndWrite(buffer);
    std::memcpy(buffer.bytes.data() + buffer.index, bytes, count);
    buffer.index += count;
}

} // namespace

void Free(FileBuf* buffer) noexcept {
    FreeRecord(buffer);
}

Owned<FileBuf> FileBuf_InitBuffer(std::size_t size) {
    Owned<FileBuf> buffer = MakeOwned<FileBuf>();
    buffer->bytes.resize(std::clamp<std::size_t>(size, 1, largestBuffer));
    return buffer;
}

void FileBuf_DisposeBuffer(Owned<FileBuf>& buffer) {
    buffer = nullptr;
}

void FileBuf_StartRead(FileBuf& buffer, FileIO file, std::size_t elementSize) {
    Start(buffer, file, elementSize);
    buffer.index = buffer.filled;
    buffer.start = Position(file) - static_cast<double>(buffer.index);
}

char FileBuf_ReadCh(FileBuf& buffer) {
    if (buffer.index == buffer.filled && !Refill(buffer)) return '\n';
    FileIO_ioError = ioNone;
    const char c = buffer.bytes[buffer.index++];
    return c == '\t' ? ' ' : c;
}

void FileBuf_Read(FileBuf& buffer, void* element) {
    FileIO_ioError = ioNone;
    char* to = static_cast<char*>(element);
    for (std::size_t left = buffer.elementSize; left > 0;) { // characters before it may have split it
        if (buffer.index == buffer.filled && !Refill(buffer)) return;
        const std::size_t size = std::min(left, buffer.filled - buffer.index);
        std::memcpy(to, buffer.bytes.data() + buffer.index, size);
        buffer.index += size;
        to += size;
        left -= size;
    }
}

void FileBuf_EndRead(FileBuf&) {}

void FileBuf_StartWrite(FileBuf& buffer, FileIO file, std::size_t elementSize) {
    Start(buffer, file, elementSize);
    buffer.index = 0;
    buffer.start = Position(file);
}

void FileBuf_WriteCh(FileBuf& buffer, char c) {
    Put(buffer, &c, 1);
}

void FileBuf_Write(FileBuf& buffer, const void* element) {
    Put(buffer, element, buffer.elementSize);
}

void FileBuf_EndWrite(FileBuf& buffer) {
    FileIO_Write(buffer.file, buffer.bytes.data(), buffer.index);
    buffer.start += static_cast<double>(buffer.index);
    buffer.index = 0;
}

double FileBuf_GetPos(const FileBuf& buffer) {
    return buffer.start + static_cast<double>(buffer.index) - 1;
}
