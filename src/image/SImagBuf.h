// An image in memory, or on disk when it is large, for rows, columns and pixels in any order.
//
// Scans and values hold the selected channels in their order; what they have no room for isn't moved. Rows
// and columns must lie inside the buffer. A new buffer's pixels are undefined. A buffer on disk has no name
// there and ends with the program. Null buffers are ignored.
//
// Every operation clears SImagBuf_error and leaves its failure there, a full disk for one. Writers must look:
// pixels may be lost.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "image/ChannelSet.h"

#include <cstddef>
#include <cstdint>

struct SScan;

enum class SImagBufError : std::uint8_t {
    None = 0,
    NotCreated = 1,
    PutPixel = 2,
    GetPixel = 3,
    PutRow = 4,
    GetRow = 5,
    PutCol = 6,
    GetCol = 7
};
extern SImagBufError SImagBuf_error;
extern std::size_t SImagBuf_maxPages; // of 128 x 128 pixels for each channel; larger buffers go to disk

struct SImagBuf;
void Free(SImagBuf* buffer) noexcept;

Owned<SImagBuf> SImagBuf_Create(std::int32_t width, std::int32_t height, std::int32_t channels);
Owned<SImagBuf> SImagBuf_Copy(SImagBuf* buffer);
void SImagBuf_Destroy(Owned<SImagBuf>& buffer);
void SImagBuf_DestroyAll(); // leaves the handles, with nothing behind them
void SImagBuf_Query(const SImagBuf* buffer, std::int32_t& width, std::int32_t& height,
                    std::int32_t& channels);
void SImagBuf_SelectChannels(SImagBuf* buffer, const ChannelSet& set);

// Outside the buffer every value is 255, and nothing is put.
void SImagBuf_PutPixel(SImagBuf* buffer, std::int32_t x, std::int32_t y, BytesIn values);
void SImagBuf_GetPixel(SImagBuf* buffer, std::int32_t x, std::int32_t y, BytesOut values);

// Get sets the scan's length.
void SImagBuf_PutRow(SImagBuf* buffer, std::int32_t x, std::int32_t y, std::int32_t count, const SScan* scan);
void SImagBuf_GetRow(SImagBuf* buffer, std::int32_t x, std::int32_t y, std::int32_t count, SScan* scan);
void SImagBuf_PutCol(SImagBuf* buffer, std::int32_t x, std::int32_t y, std::int32_t count, const SScan* scan);
void SImagBuf_GetCol(SImagBuf* buffer, std::int32_t x, std::int32_t y, std::int32_t count, SScan* scan);

void SImagBuf_CopyPart(SImagBuf* source, std::int32_t x, std::int32_t y, std::int32_t width,
                       std::int32_t height, SImagBuf* target, std::int32_t targetX, std::int32_t targetY);
void SImagBuf_Fill(SImagBuf* buffer, BytesIn values); // one for each channel
void SImagBuf_HoriMirror(SImagBuf* buffer);
void SImagBuf_VertMirror(SImagBuf* buffer);
void SImagBuf_Invert(SImagBuf* buffer);
