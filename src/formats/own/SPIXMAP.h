// Icons: small plain images that are kept in memory while they are open.
//
// Every operation clears SPIXMAP_pxmError; failures are left there and raised in section "SPIXMAP".
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "image/SScan.h"

#include <cstdint>
#include <string_view>

enum SPIXMAPError : std::uint8_t {
    pxmNone = 0,
    pxmNotFound = 1,
    pxmNoSpace = 2,
    pxmNoPixmap = 4,
    pxmNoHeader = 5,
    pxmVersion = 6,
    pxmNotPermitted = 8,
    pxmTooLarge = 10,
    pxmFailed = 11,
    pxmOutside = 12,
    pxmReserved = 13
};
extern std::uint8_t SPIXMAP_pxmError;

struct SPIXMAP;
void Free(SPIXMAP* icon) noexcept; // without writing it

// Also along ICONS. What a short file lacks is white.
Owned<SPIXMAP> SPIXMAP_Open(std::string_view name, bool readOnly, std::int32_t& width, std::int32_t& height,
                            std::int32_t& channels);
// Above 1000 pixels it is reduced by a whole factor while it is put; getting sees the reduced one.
Owned<SPIXMAP> SPIXMAP_Create(std::string_view name, std::int32_t width, std::int32_t height,
                              std::int32_t channels);
void SPIXMAP_Close(Owned<SPIXMAP>& icon);

// Rows run to the right from x, columns up from y. They must begin inside, and are cut at the edge.
void SPIXMAP_GetScans(SPIXMAP& icon, std::int32_t x, std::int32_t y, std::int32_t count, SScan& scan);
void SPIXMAP_GetColumns(SPIXMAP& icon, std::int32_t x, std::int32_t y, std::int32_t count, SScan& scan);
void SPIXMAP_PutScans(SPIXMAP& icon, std::int32_t x, std::int32_t y, std::int32_t count,
                      const ChannelSet& set, const SScan& scan);
void SPIXMAP_PutColumns(SPIXMAP& icon, std::int32_t x, std::int32_t y, std::int32_t count,
                        const ChannelSet& set, const SScan& scan);

// The first three channels, as far as the icon has them; as many pixels as each has bytes.
void SPIXMAP_GetScan3(SPIXMAP& icon, std::int32_t x, std::int32_t y, BytesOut first, BytesOut second,
                      BytesOut third);
void SPIXMAP_PutScan3(SPIXMAP& icon, std::int32_t x, std::int32_t y, BytesIn first, BytesIn second,
                      BytesIn third); // not into a reduced icon
