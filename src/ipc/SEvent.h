// Messages of typed values, collected in a buffer and sent in one piece.
//
// A reader takes the values in the order in which they were written: nothing marks their types. Reads of what
// isn't there answer FALSE with an empty value. A null buffer counts as an empty one.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/Text.h"
#include "std/base/libbase/DynStr.h"

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <type_traits>

struct SocketConnection; // ipc/Socket.h

struct SEventBuffer;
void Free(SEventBuffer* buffer) noexcept;

Owned<SEventBuffer> SEvent_CreateBuffer(std::size_t capacity); // it grows by itself
void SEvent_DestroyBuffer(Owned<SEventBuffer>& buffer);
void SEvent_ResetBuffer(SEventBuffer* buffer);
std::size_t SEvent_BufferFill(const SEventBuffer* buffer); // what is still to be read

void SEvent_WriteData(SEventBuffer* buffer, BytesIn bytes);
void SEvent_WriteBoolean(SEventBuffer* buffer, bool value);
void SEvent_WriteChar(SEventBuffer* buffer, char value);
void SEvent_WriteCardinal(SEventBuffer* buffer, std::uint32_t value);
void SEvent_WriteInteger(SEventBuffer* buffer, std::int32_t value);
void SEvent_WriteReal(SEventBuffer* buffer, double value);
void SEvent_WriteString(SEventBuffer* buffer, std::string_view text);
void SEvent_WriteDynString(SEventBuffer* buffer, const DynStr& string);

bool SEvent_ReadData(SEventBuffer* buffer, BytesOut bytes);
bool SEvent_ReadBoolean(SEventBuffer* buffer, bool& value);
bool SEvent_ReadChar(SEventBuffer* buffer, char& value);
bool SEvent_ReadCardinal(SEventBuffer* buffer, std::uint32_t& value);
bool SEvent_ReadInteger(SEventBuffer* buffer, std::int32_t& value);
bool SEvent_ReadEnum(SEventBuffer* buffer, std::uint8_t maximum, std::uint8_t& value); // passes over others
bool SEvent_ReadReal(SEventBuffer* buffer, double& value);

// Only texts that fit with a byte to spare behind their NUL. A refused one is still to be read, without its
// length.
bool SEvent_ReadString(SEventBuffer* buffer, TextOut text);
bool SEvent_ReadDynString(SEventBuffer* buffer, Owned<DynStr>& string);

template <class E>
    requires std::is_enum_v<E>
bool SEvent_ReadEnum(SEventBuffer* buffer, E maximum, E& value) {
    std::uint8_t ordinal = 0;
    const bool found = SEvent_ReadEnum(buffer, static_cast<std::uint8_t>(maximum), ordinal);
    value = static_cast<E>(ordinal);
    return found;
}

// FALSE when the connection has ended. Sending doesn't flush it; receiving never waits, and empties the
// buffer first.
bool SEvent_Send(SocketConnection* connection, const SEventBuffer* buffer);
bool SEvent_Receive(SocketConnection* connection, SEventBuffer* buffer);

void SEvent_BufferToString(const SEventBuffer* buffer, TextOut text); // its bytes, up to a NUL
