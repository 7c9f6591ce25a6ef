// The last lines that the reading beams have read, for beams that engrave them again some rotations later.
//
// In memory while there is room, else in a file that vanishes with the buffer. A null buffer holds nothing.
#pragma once

#include "base/Owned.h"

#include <cstddef>
#include <cstdint>

struct FVmessage;
struct SScan;

struct TarvLineBuffer;
void Free(TarvLineBuffer* buffer) noexcept;

Owned<TarvLineBuffer> TarvLineBuffer_Create(std::size_t width, std::size_t lines, Owned<FVmessage>& message);
void TarvLineBuffer_Destroy(Owned<TarvLineBuffer>& buffer);
std::size_t TarvLineBuffer_Lines(const TarvLineBuffer* buffer);

// Every line gets older by so many places: index i becomes i + count.
void TarvLineBuffer_ShiftLines(TarvLineBuffer* buffer, std::size_t count);

// FALSE with a message when the file fails. Getting a line that was never put is FALSE without one.
bool TarvLineBuffer_PutLine(TarvLineBuffer* buffer, std::size_t index, const SScan* scan,
                            Owned<FVmessage>& message);
bool TarvLineBuffer_GetLine(TarvLineBuffer* buffer, std::size_t index, SScan* scan,
                            Owned<FVmessage>& message);

// Lines of one value throughout. What was never put counts as one: as any value alone, as 255 among all
// lines.
bool TarvLineBuffer_IsUniColorLine(const TarvLineBuffer* buffer, std::size_t index, std::uint8_t value);
bool TarvLineBuffer_IsUniColor(const TarvLineBuffer* buffer, std::uint8_t& value);
