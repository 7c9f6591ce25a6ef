#include "containers/streams/InputStream.h"

#include "base/numbers/IEEEreal.h"
#include "ipc/Socket.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>
#include <string>
#include <utility>
#include <vector>

// The source is the connection if there is one, else the file, else the procedures.
struct InputStream {
    SocketConnection* connection = nullptr;
    Owned<SocketConnection> ownConnection{};
    BFileIO file{};
    StreamFile fileAtEnd = StreamFile::StaysOpen;
    InputStreamRead read = InputStream_NoopRead;
    InputStreamSkip skip = InputStream_NoopSkip;
    InputStreamAvailable available = InputStream_AlwaysAvailable;
    InputStreamClose close = InputStream_NoopClose;
    InputStreamLook look = [](void*) { return BytesIn(nullptr, 0); };
    void* context = nullptr;

    ByteOrder order =
        std::endian::native == std::endian::big ? ByteOrder::BigEndian : ByteOrder::LittleEndian;
    std::uint64_t bytesRead = 0;
    Text<1024> uri{};
    std::vector<Owned<OutputStream>> tees{}; // the newest first

    // What was read since the mark, and what is delivered again after a reset.
    std::vector<std::byte> recorded{};
    std::size_t position = 0; // in the recording: bytes behind it are pending
    bool marked = false;

    std::size_t pending() const { return recorded.size() - position; }
};

namespace {

constexpr std::size_t skipPortion = 1024;

bool ReadSource(InputStream& stream, BytesOut buffer) {
    if (stream.connection) {
        bool done = true;
        Socket_ReadData(*stream.connection, buffer, done);
        return done;
    }
    if (stream.file) {
        BFileIO_Read(stream.file, buffer.data(), buffer.size());
        return BFileIO_bytesTransferred == buffer.size();
    }
    return stream.read(stream.context, buffer);
}

// Moves on by bytes that the tees see as zeros.
bool SkipSource(InputStream& stream, std::uint64_t count) {
    if (stream.file) {
        if (count > static_cast<std::uint64_t>(std::numeric_limits<std::int64_t>::max())) return false;
        BFileIO_Seek64(stream.file, static_cast<std::int64_t>(count), SeekOrigin::Current);
        if (BFileIO_ioError != ioNone) return false;
    } else if (!stream.skip(stream.context, count)) {
        return false;
    }
    stream.bytesRead += count;
    for (const auto& tee : stream.tees) OutputStream_WriteZeros(tee, count);
    return true;
}

template <class T> bool ReadNumber(InputStream* stream, T& value) {
    std::array<std::byte, sizeof(T)> bytes;
    if (!InputStream_Read(stream, bytes)) return false;
    value = LoadNumber<T>(bytes.data(), stream->order);
    return true;
}

} // namespace

void Free(InputStream* stream) noexcept {
    if (stream->file && stream->fileAtEnd == StreamFile::IsClosed) BFileIO_Close(stream->file);
    stream->close(stream->context);
    FreeRecord(stream);
}

Owned<InputStream> InputStream_CreateFromFile(BFileIO file, StreamFile atEnd) {
    if (!BFileIO_LegalFileHandle(file)) return nullptr;
    auto stream = MakeOwned<InputStream>();
    stream->file = file;
    stream->fileAtEnd = atEnd;
    return stream;
}

Owned<InputStream> InputStream_CreateFromSocket(SocketConnection* connection) {
    if (Socket_GetConnStatus(connection) != SocketStatus::Open) return nullptr;
    return MakeOwned<InputStream>(connection);
}

Owned<InputStream> InputStream_CreateFromSocket(Owned<SocketConnection>&& connection) {
    auto stream = InputStream_CreateFromSocket(connection.get());
    if (stream) stream->ownConnection = std::move(connection);
    return stream;
}

Owned<InputStream> InputStream_CreateGeneric(InputStreamRead read, InputStreamSkip skip,
                                             InputStreamAvailable available, InputStreamClose close,
                                             void* context) {
    auto stream = MakeOwned<InputStream>();
    stream->read = read;
    stream->skip = skip;
    stream->available = available;
    stream->close = close;
    stream->context = context;
    return stream;
}

bool InputStream_NoopRead(void*, BytesOut) {
    return false;
}

bool InputStream_NoopSkip(void*, std::uint64_t) {
    return false;
}

bool InputStream_AlwaysAvailable(void*, std::size_t, std::int32_t&) {
    return true;
}

void InputStream_NoopClose(void*) {}

void InputStream_SetLook(InputStream* stream, InputStreamLook look) {
    if (stream) stream->look = look;
}

void InputStream_Destroy(Owned<InputStream>& stream) {
    stream = nullptr;
}

void InputStream_SetByteOrder(InputStream* stream, ByteOrder order) {
    if (stream) stream->order = order;
}

void InputStream_SetSourceURI(InputStream* stream, std::string_view uri) {
    if (stream) stream->uri.set(uri);
}

void InputStream_GetSourceURI(const InputStream* stream, TextOut uri) {
    uri.set(stream ? stream->uri.view() : "");
}

bool InputStream_HasSocketSource(const InputStream* stream) {
    return stream && stream->connection;
}

std::uint64_t InputStream_BytesRead(const InputStream* stream) {
    return stream ? stream->bytesRead : 0;
}

void InputStream_ResetBytesRead(InputStream* stream) {
    if (stream) stream->bytesRead = 0;
}

bool InputStream_Available(InputStream* stream, std::size_t count, std::int32_t& millisecondsLeft) {
    if (!stream) return false;
    if (stream->pending() >= count) return true;
    count -= stream->pending();
    if (stream->connection) return Socket_WaitAvailable(*stream->connection, count, millisecondsLeft);
    return stream->file || stream->available(stream->context, count, millisecondsLeft);
}

bool InputStream_Read(InputStream* stream, BytesOut buffer) {
    if (!stream) return false;
    const std::size_t again = std::min(stream->pending(), buffer.size());
    if (again > 0) {
        std::memcpy(buffer.data(), &stream->recorded[stream->position], again);
        stream->position += again;
        stream->bytesRead += again;
        if (!stream->marked && stream->pending() == 0) {
            stream->recorded.clear();
            stream->position = 0;
        }
    }

    const auto fresh = buffer.subspan(again);
    if (!fresh.empty()) {
        if (!ReadSource(*stream, fresh)) return false;
        stream->bytesRead += fresh.size();
        if (stream->marked) {
            stream->recorded.insert(stream->recorded.end(), fresh.begin(), fresh.end());
            stream->position = stream->recorded.size();
        }
    }
    if (!stream->marked)
        for (const auto& tee : stream->tees) OutputStream_Write(tee, buffer);
    return true;
}

BytesIn InputStream_Look(const InputStream* stream) {
    if (!stream) return {nullptr, 0};
    if (stream->pending() > 0) return {&stream->recorded[stream->position], stream->pending()};
    return stream->connection ? Socket_Look(*stream->connection) : stream->look(stream->context);
}

bool InputStream_Skip(InputStream* stream, std::uint64_t count) {
    if (!stream || stream->marked || stream->pending() > 0) return false;
    if (stream->file || (!stream->connection && stream->skip != InputStream_NoopSkip))
        return SkipSource(*stream, count);
    std::array<std::byte, skipPortion> discarded;
    for (std::size_t portion = 0; count > 0; count -= portion) {
        portion = static_cast<std::size_t>(std::min<std::uint64_t>(count, discarded.size()));
        if (!InputStream_Read(stream, {discarded.data(), portion})) return false;
    }
    return true;
}

bool InputStream_ReadChar(InputStream* stream, char& value) {
    return ReadNumber(stream, value);
}

bool InputStream_ReadBool(InputStream* stream, bool& value) {
    std::uint8_t byte = 0;
    if (!ReadNumber(stream, byte)) return false;
    value = byte != 0;
    return true;
}

bool InputStream_ReadEnum(InputStream* stream, std::uint8_t& value, std::uint8_t maximum) {
    if (!ReadNumber(stream, value)) return false;
    if (value > maximum) value = 0;
    return true;
}

bool InputStream_ReadInt(InputStream* stream, std::int32_t& value) {
    return ReadNumber(stream, value);
}

bool InputStream_ReadIntToInt64(InputStream* stream, std::int64_t& value) {
    std::int32_t narrow = 0;
    if (!ReadNumber(stream, narrow)) return false;
    value = narrow;
    return true;
}

bool InputStream_ReadInt64(InputStream* stream, std::int64_t& value) {
    return ReadNumber(stream, value);
}

bool InputStream_ReadSet(InputStream* stream, std::uint32_t& set) {
    return ReadNumber(stream, set);
}

bool InputStream_ReadReal(InputStream* stream, double& value) {
    std::array<std::byte, 8> bytes;
    if (!InputStream_Read(stream, bytes)) return false;
    IEEEreal_SetByteSex(stream->order == ByteOrder::BigEndian ? IEEEByteSex::LittleEndian
                                                              : IEEEByteSex::BigEndian);
    value = IEEEreal_GetIEEE64(bytes.data(), 0);
    return true;
}

bool InputStream_ReadStr(InputStream* stream, TextOut text, std::size_t width) {
    if (width > text.capacity()) return false;
    std::string bytes(width, '\0');
    if (!InputStream_Read(stream, bytes)) return false;
    text.set(bytes);
    return true;
}

bool InputStream_Mark(InputStream* stream) {
    if (!stream || stream->marked) return false;
    stream->recorded.erase(stream->recorded.begin(),
                           stream->recorded.begin() + static_cast<std::ptrdiff_t>(stream->position));
    stream->position = 0;
    stream->marked = true;
    return true;
}

void InputStream_Reset(InputStream* stream) {
    if (!stream || !stream->marked) return;
    stream->bytesRead -= stream->position;
    stream->position = 0;
    stream->marked = false;
}

void InputStream_AddTee(InputStream* stream, Owned<OutputStream> tee) {
    if (stream && tee) stream->tees.insert(stream->tees.begin(), std::move(tee));
}

Owned<OutputStream> InputStream_RemoveTee(InputStream* stream, const OutputStream* tee) {
    Owned<OutputStream> removed;
    if (!stream) return removed;
    std::erase_if(stream->tees, [&](Owned<OutputStream>& each) {
        if (each.get() != tee) return false;
        removed = std::move(each);
        return true;
    });
    return removed;
}
