#include "ipc/SEvent.h"

#include "ipc/Socket.h"

#include <algorithm>
#include <bit>
#include <string>

struct SEventBuffer {
    std::string bytes = {};
    std::size_t read = 0; // so many of them
};

namespace {

std::string_view Unread(const SEventBuffer* buffer) {
    return buffer ? std::string_view(buffer->bytes).substr(buffer->read) : "";
}

template <class T> void WriteNumber(SEventBuffer* buffer, T value) {
    StoreNumber(&value, value, ByteOrder::BigEndian);
    SEvent_WriteData(buffer, {&value, sizeof value});
}

template <class T> bool ReadNumber(SEventBuffer* buffer, T& value) {
    value = 0;
    if (!SEvent_ReadData(buffer, {&value, sizeof value})) return false;
    value = LoadNumber<T>(&value, ByteOrder::BigEndian);
    return true;
}

// A length is refused when it is the limit or more, or when less is there.
bool ReadText(SEventBuffer* buffer, std::size_t limit, std::string_view& text) {
    std::uint32_t length = 0;
    if (!ReadNumber(buffer, length) || length >= limit || length > Unread(buffer).size()) return false;
    text = Unread(buffer).substr(0, length);
    buffer->read += length;
    return true;
}

} // namespace

void Free(SEventBuffer* buffer) noexcept {
    FreeRecord(buffer);
}

Owned<SEventBuffer> SEvent_CreateBuffer(std::size_t capacity) {
    Owned<SEventBuffer> buffer = MakeOwned<SEventBuffer>();
    buffer->bytes.reserve(capacity);
    return buffer;
}

void SEvent_DestroyBuffer(Owned<SEventBuffer>& buffer) {
    buffer = nullptr;
}

void SEvent_ResetBuffer(SEventBuffer* buffer) {
    if (!buffer) return;
    buffer->bytes.clear();
    buffer->read = 0;
}

std::size_t SEvent_BufferFill(const SEventBuffer* buffer) {
    return Unread(buffer).size();
}

// ---- Writing -------------------------------------------------------------------------------------

void SEvent_WriteData(SEventBuffer* buffer, BytesIn bytes) {
    if (buffer) buffer->bytes.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
}

void SEvent_WriteBoolean(SEventBuffer* buffer, bool value) {
    SEvent_WriteChar(buffer, value ? '\1' : '\0');
}

void SEvent_WriteChar(SEventBuffer* buffer, char value) {
    SEvent_WriteData(buffer, {&value, 1});
}

void SEvent_WriteCardinal(SEventBuffer* buffer, std::uint32_t value) {
    WriteNumber(buffer, value);
}

void SEvent_WriteInteger(SEventBuffer* buffer, std::int32_t value) {
    WriteNumber(buffer, value);
}

void SEvent_WriteReal(SEventBuffer* buffer, double value) {
    WriteNumber(buffer, std::bit_cast<std::uint64_t>(value));
}

void SEvent_WriteString(SEventBuffer* buffer, std::string_view text) {
    text = UpToNul(text);
    WriteNumber(buffer, static_cast<std::uint32_t>(text.size()));
    SEvent_WriteData(buffer, text);
}

void SEvent_WriteDynString(SEventBuffer* buffer, const DynStr& string) {
    SEvent_WriteString(buffer, DSView(&string));
}

// ---- Reading -------------------------------------------------------------------------------------

bool SEvent_ReadData(SEventBuffer* buffer, BytesOut bytes) {
    const std::string_view unread = Unread(buffer);
    if (!buffer || unread.size() < bytes.size()) return false;
    std::ranges::copy_n(unread.begin(), static_cast<std::ptrdiff_t>(bytes.size()),
                        reinterpret_cast<char*>(bytes.data()));
    buffer->read += bytes.size();
    return true;
}

bool SEvent_ReadBoolean(SEventBuffer* buffer, bool& value) {
    char byte;
    const bool found = SEvent_ReadChar(buffer, byte);
    value = byte != '\0';
    return found;
}

bool SEvent_ReadChar(SEventBuffer* buffer, char& value) {
    value = '\0';
    return SEvent_ReadData(buffer, {&value, 1});
}

bool SEvent_ReadCardinal(SEventBuffer* buffer, std::uint32_t& value) {
    return ReadNumber(buffer, value);
}

bool SEvent_ReadInteger(SEventBuffer* buffer, std::int32_t& value) {
    return ReadNumber(buffer, value);
}

bool SEvent_ReadEnum(SEventBuffer* buffer, std::uint8_t maximum, std::uint8_t& value) {
    std::uint32_t ordinal = 0;
    const bool found = ReadNumber(buffer, ordinal) && ordinal <= maximum;
    value = found ? static_cast<std::uint8_t>(ordinal) : 0;
    return found;
}

bool SEvent_ReadReal(SEventBuffer* buffer, double& value) {
    std::uint64_t bits;
    const bool found = ReadNumber(buffer, bits);
    value = std::bit_cast<double>(bits);
    return found;
}

bool SEvent_ReadString(SEventBuffer* buffer, TextOut text) {
    std::string_view found;
    const bool done = ReadText(buffer, std::max<std::size_t>(text.capacity(), 1) - 1, found);
    text.set(found);
    return done;
}

bool SEvent_ReadDynString(SEventBuffer* buffer, Owned<DynStr>& string) {
    std::string_view found;
    if (!ReadText(buffer, npos, found)) return false;
    DSAssignStr(found, string);
    return true;
}

// ---- Transfer ------------------------------------------------------------------------------------

bool SEvent_Send(SocketConnection* connection, const SEventBuffer* buffer) {
    if (!buffer || Socket_GetConnStatus(connection) != SocketStatus::Open) return false;
    const std::string_view unread = Unread(buffer);
    if (!unread.empty()) Socket_WriteObject(*connection, unread);
    return true;
}

bool SEvent_Receive(SocketConnection* connection, SEventBuffer* buffer) {
    SEvent_ResetBuffer(buffer);
    if (!buffer || Socket_GetConnStatus(connection) != SocketStatus::Open) return false;
    std::size_t length = 0;
    return Socket_ObjectAvailable(*connection, length) && Socket_ReadObject(*connection, buffer->bytes);
}

void SEvent_BufferToString(const SEventBuffer* buffer, TextOut text) {
    text.set(buffer ? std::string_view(buffer->bytes).substr(0, Unread(buffer).size()) : "");
}
