#include "containers/streams/OutputStream.h"

#include "base/numbers/IEEEreal.h"
#include "ipc/Socket.h"

#include <algorithm>
#include <array>
#include <utility>

// The sink is the connection if there is one, else the file, else the procedures.
struct OutputStream {
    SocketConnection* connection = nullptr;
    Owned<SocketConnection> ownConnection{};
    BFileIO file{};
    StreamFile fileAtEnd = StreamFile::StaysOpen;
    OutputStreamWrite write = OutputStream_NoopWrite;
    OutputStreamFlush flush = OutputStream_NoopFlush;
    OutputStreamClose close = OutputStream_NoopClose;
    void* context = nullptr;

    ByteOrder order =
        std::endian::native == std::endian::big ? ByteOrder::BigEndian : ByteOrder::LittleEndian;
    std::uint64_t bytesWritten = 0;
    bool lost = false; // something written didn't arrive
};

namespace {

bool WriteSink(OutputStream& stream, BytesIn bytes) {
    if (stream.connection) {
        Socket_WriteData(*stream.connection, bytes);
        return Socket_GetConnStatus(stream.connection) == SocketStatus::Open;
    }
    if (stream.file) {
        BFileIO_Write(stream.file, bytes.data(), bytes.size());
        return BFileIO_bytesTransferred == bytes.size();
    }
    return stream.write(stream.context, bytes);
}

bool FlushSink(OutputStream& stream) {
    if (stream.connection) {
        Socket_FlushConn(stream.connection);
        return Socket_GetConnStatus(stream.connection) == SocketStatus::Open;
    }
    if (stream.file) {
        BFileIO_Flush(stream.file);
        return BFileIO_ioError == ioNone;
    }
    return stream.flush(stream.context);
}

bool CloseSink(OutputStream& stream) {
    if (!stream.file) return stream.close(stream.context);
    if (stream.fileAtEnd == StreamFile::StaysOpen) return true;
    BFileIO_Close(stream.file);
    return BFileIO_ioError == ioNone;
}

bool Finish(OutputStream* stream) {
    const bool flushed = OutputStream_Flush(stream);
    const bool closed = CloseSink(*stream);
    FreeRecord(stream);
    return flushed && closed;
}

template <class T> bool WriteNumber(OutputStream* stream, T value) {
    std::array<std::byte, sizeof(T)> bytes;
    if (!stream) return false;
    StoreNumber(bytes.data(), value, stream->order);
    return OutputStream_Write(stream, bytes);
}

} // namespace

void Free(OutputStream* stream) noexcept {
    Finish(stream);
}

Owned<OutputStream> OutputStream_CreateFromFile(BFileIO file, StreamFile atEnd) {
    if (!BFileIO_LegalFileHandle(file)) return nullptr;
    auto stream = MakeOwned<OutputStream>();
    stream->file = file;
    stream->fileAtEnd = atEnd;
    return stream;
}

Owned<OutputStream> OutputStream_CreateFromSocket(SocketConnection* connection) {
    if (Socket_GetConnStatus(connection) != SocketStatus::Open) return nullptr;
    return MakeOwned<OutputStream>(connection);
}

Owned<OutputStream> OutputStream_CreateFromSocket(Owned<SocketConnection>&& connection) {
    auto stream = OutputStream_CreateFromSocket(connection.get());
    if (stream) stream->ownConnection = std::move(connection);
    return stream;
}

Owned<OutputStream> OutputStream_CreateGeneric(OutputStreamWrite write, OutputStreamFlush flush,
                                               OutputStreamClose close, void* context) {
    auto stream = MakeOwned<OutputStream>();
    stream->write = write;
    stream->flush = flush;
    stream->close = close;
    stream->context = context;
    return stream;
}

bool OutputStream_NoopWrite(void*, BytesIn) {
    return false;
}

bool OutputStream_NoopFlush(void*) {
    return true;
}

bool OutputStream_NoopClose(void*) {
    return true;
}

bool OutputStream_Destroy(Owned<OutputStream>& stream) {
    return !stream || Finish(stream.release());
}

void OutputStream_SetByteOrder(OutputStream* stream, ByteOrder order) {
    if (stream) stream->order = order;
}

std::uint64_t OutputStream_BytesWritten(const OutputStream* stream) {
    return stream ? stream->bytesWritten : 0;
}

void OutputStream_ResetBytesWritten(OutputStream* stream) {
    if (stream) stream->bytesWritten = 0;
}

bool OutputStream_Write(OutputStream* stream, BytesIn bytes) {
    if (!stream) return false;
    if (bytes.empty()) return true;
    const bool written = WriteSink(*stream, bytes);
    if (written)
        stream->bytesWritten += bytes.size();
    else
        stream->lost = true;
    return written;
}

bool OutputStream_WriteChar(OutputStream* stream, char value) {
    return WriteNumber(stream, value);
}

bool OutputStream_WriteBool(OutputStream* stream, bool value) {
    return WriteNumber<std::uint8_t>(stream, value ? 0xFF : 0);
}

bool OutputStream_WriteEnum(OutputStream* stream, std::uint8_t ordinal) {
    return WriteNumber(stream, ordinal);
}

bool OutputStream_WriteInt(OutputStream* stream, std::int32_t value) {
    return WriteNumber(stream, value);
}

bool OutputStream_WriteInt64(OutputStream* stream, std::int64_t value) {
    return WriteNumber(stream, value);
}

bool OutputStream_WriteSet(OutputStream* stream, std::uint32_t set) {
    return WriteNumber(stream, set);
}

bool OutputStream_WriteReal(OutputStream* stream, double value) {
    if (!stream) return false;
    std::array<std::byte, 8> bytes;
    IEEEreal_SetByteSex(stream->order == ByteOrder::BigEndian ? IEEEByteSex::LittleEndian
                                                              : IEEEByteSex::BigEndian);
    IEEEreal_PutIEEE64(bytes.data(), 0, value);
    return OutputStream_Write(stream, bytes);
}

bool OutputStream_WriteZeros(OutputStream* stream, std::uint64_t count) {
    static constexpr std::array<std::byte, 1024> zeros{};
    for (std::size_t portion = 0; count > 0; count -= portion) {
        portion = static_cast<std::size_t>(std::min<std::uint64_t>(count, zeros.size()));
        if (!OutputStream_Write(stream, {zeros.data(), portion})) return false;
    }
    return true;
}

bool OutputStream_WriteStr(OutputStream* stream, std::string_view text, std::size_t width) {
    text = UpToNul(text);
    return text.size() <= width && OutputStream_Write(stream, text) &&
           OutputStream_WriteZeros(stream, width - text.size());
}

bool OutputStream_Flush(OutputStream* stream) {
    if (!stream) return false;
    if (!FlushSink(*stream)) stream->lost = true;
    return !stream->lost;
}
