// Bytes written to a buffered file, a connection or the caller's procedures, with typed values.
//
// Operations answer FALSE on a failure and for a null stream; nothing is raised. Files and connections are
// buffered: only a successful flush says that all of it has arrived.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/Text.h"
#include "base/files/BFileIO.h"
#include "base/numbers/BTypes.h"

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <type_traits>

struct SocketConnection; // ipc/Socket.h
void Free(SocketConnection* connection) noexcept;

struct OutputStream;
void Free(OutputStream* stream) noexcept;

// What the end of a stream does with its file.
enum class StreamFile : std::uint8_t { StaysOpen, IsClosed };

// Null for a file that isn't open and for a connection that has ended.
Owned<OutputStream> OutputStream_CreateFromFile(BFileIO file, StreamFile atEnd);
Owned<OutputStream> OutputStream_CreateFromSocket(SocketConnection* connection); // stays the caller's
Owned<OutputStream> OutputStream_CreateFromSocket(Owned<SocketConnection>&& connection);

// The context is given to each procedure. All but close tell whether everything was taken.
using OutputStreamWrite = bool (*)(void* context, BytesIn bytes);
using OutputStreamFlush = bool (*)(void* context);
using OutputStreamClose = bool (*)(void* context);
Owned<OutputStream> OutputStream_CreateGeneric(OutputStreamWrite write, OutputStreamFlush flush,
                                               OutputStreamClose close, void* context);
bool OutputStream_NoopWrite(void* context, BytesIn bytes); // FALSE
bool OutputStream_NoopFlush(void* context);                // TRUE, as there is nothing to do
bool OutputStream_NoopClose(void* context);

// Flushes. FALSE when that or the closing failed, so that something written may be missing.
bool OutputStream_Destroy(Owned<OutputStream>& stream);

// The order of integers, at first this machine's. Reals have the opposite one: the stored formats want it so.
void OutputStream_SetByteOrder(OutputStream* stream, ByteOrder order);
std::uint64_t OutputStream_BytesWritten(const OutputStream* stream);
void OutputStream_ResetBytesWritten(OutputStream* stream);

bool OutputStream_Write(OutputStream* stream, BytesIn bytes);
bool OutputStream_WriteChar(OutputStream* stream, char value);
bool OutputStream_WriteBool(OutputStream* stream, bool value);
bool OutputStream_WriteInt(OutputStream* stream, std::int32_t value);
bool OutputStream_WriteInt64(OutputStream* stream, std::int64_t value);
bool OutputStream_WriteSet(OutputStream* stream, std::uint32_t set);
bool OutputStream_WriteReal(OutputStream* stream, double value); // leaves IEEEreal's byte order changed
bool OutputStream_WriteZeros(OutputStream* stream, std::uint64_t count);
bool OutputStream_WriteStr(OutputStream* stream, std::string_view text,
                           std::size_t width); // filled with zeros
bool OutputStream_WriteEnum(OutputStream* stream, std::uint8_t ordinal);

template <class E>
    requires std::is_enum_v<E>
bool OutputStream_WriteEnum(OutputStream* stream, E value) {
    return OutputStream_WriteEnum(stream, static_cast<std::uint8_t>(value));
}

bool OutputStream_Flush(OutputStream* stream);
