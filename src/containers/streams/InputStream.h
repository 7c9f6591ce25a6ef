// Bytes read from a buffered file, a connection or the caller's procedures, with typed values, a mark to
// return to, and copies of all that is read.
//
// A stream never reads further than asked: what follows is still there for the next stream on the same
// source. Operations answer FALSE on a failure and for a null stream; nothing is raised.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/Text.h"
#include "base/files/BFileIO.h"
#include "base/numbers/BTypes.h"
#include "containers/streams/OutputStream.h"

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <type_traits>

struct InputStream;
void Free(InputStream* stream) noexcept;

// Null for a file that isn't open and for a connection that has ended.
Owned<InputStream> InputStream_CreateFromFile(BFileIO file, StreamFile atEnd);
Owned<InputStream> InputStream_CreateFromSocket(SocketConnection* connection); // stays the caller's
Owned<InputStream> InputStream_CreateFromSocket(Owned<SocketConnection>&& connection);

// The context is given to each procedure. Read fills the whole buffer or answers FALSE.
using InputStreamRead = bool (*)(void* context, BytesOut buffer);
using InputStreamSkip = bool (*)(void* context, std::uint64_t count);
using InputStreamAvailable = bool (*)(void* context, std::size_t count, std::int32_t& millisecondsLeft);
using InputStreamClose = void (*)(void* context);
Owned<InputStream> InputStream_CreateGeneric(InputStreamRead read, InputStreamSkip skip,
                                             InputStreamAvailable available, InputStreamClose close,
                                             void* context);
bool InputStream_NoopRead(void* context, BytesOut buffer);
bool InputStream_NoopSkip(void* context, std::uint64_t count); // skipping then reads and discards
bool InputStream_AlwaysAvailable(void* context, std::size_t count, std::int32_t& millisecondsLeft);
void InputStream_NoopClose(void* context);

// For procedures that can show what the source has received, without taking it.
using InputStreamLook = BytesIn (*)(void* context);
void InputStream_SetLook(InputStream* stream, InputStreamLook look);

void InputStream_Destroy(Owned<InputStream>& stream); // with its tees

// The order of integers, at first this machine's. Reals have the opposite one: the stored formats want it so.
void InputStream_SetByteOrder(InputStream* stream, ByteOrder order);
void InputStream_SetSourceURI(InputStream* stream, std::string_view uri); // at most 1024 characters
void InputStream_GetSourceURI(const InputStream* stream, TextOut uri);
bool InputStream_HasSocketSource(const InputStream* stream);
std::uint64_t InputStream_BytesRead(const InputStream* stream); // and skipped
void InputStream_ResetBytesRead(InputStream* stream);

// TRUE when so many bytes can be read without waiting. Waits for them; the time left is -1 after a time-out.
bool InputStream_Available(InputStream* stream, std::size_t count, std::int32_t& millisecondsLeft);
bool InputStream_Read(InputStream* stream, BytesOut buffer);
BytesIn InputStream_Look(const InputStream* stream); // at next bytes that are there already; until Read
bool InputStream_Skip(InputStream* stream, std::uint64_t count); // not while bytes since a mark are pending

// A value that doesn't arrive whole is left as it was.
bool InputStream_ReadChar(InputStream* stream, char& value);
bool InputStream_ReadBool(InputStream* stream, bool& value);
bool InputStream_ReadInt(InputStream* stream, std::int32_t& value);
bool InputStream_ReadIntToInt64(InputStream* stream, std::int64_t& value); // 4 bytes
bool InputStream_ReadInt64(InputStream* stream, std::int64_t& value);
bool InputStream_ReadSet(InputStream* stream, std::uint32_t& set);
bool InputStream_ReadReal(InputStream* stream, double& value); // leaves IEEEreal's byte order changed
bool InputStream_ReadStr(InputStream* stream, TextOut text,
                         std::size_t width); // FALSE if the text is narrower
bool InputStream_ReadEnum(InputStream* stream, std::uint8_t& value, std::uint8_t maximum); // 0 if above

template <class E>
    requires std::is_enum_v<E>
bool InputStream_ReadEnum(InputStream* stream, E& value, E maximum) {
    std::uint8_t ordinal = 0;
    if (!InputStream_ReadEnum(stream, ordinal, static_cast<std::uint8_t>(maximum))) return false;
    value = static_cast<E>(ordinal);
    return true;
}

// Reset delivers again what was read since Mark. One mark at a time.
bool InputStream_Mark(InputStream* stream);
void InputStream_Reset(InputStream* stream);

// A tee gets a copy of everything read from now on, bytes behind a mark only when they are read for good.
void InputStream_AddTee(InputStream* stream, Owned<OutputStream> tee);
Owned<OutputStream> InputStream_RemoveTee(InputStream* stream, const OutputStream* tee);
