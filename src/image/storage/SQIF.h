// QIF files: images in tiles with a byte for each pixel and channel, for access in any order, and tags.
//
// Row 0 is the bottom row. Scans have the selected channels in their order; what they have no room for isn't
// moved, and runs that leave the image are ignored. What was never written is 0.
//
// Pixels are reached through a mapping of the file, or through pages in memory that reach it later, so that a
// full disk may show late. Every operation but those on tags clears SQIF_qifError and leaves its failure
// there; an operation that lost pixels, and every one after it on the same file, leaves the reason, the close
// too. Failures are raised once, in section "SQIF".
#pragma once

#include "base/Bytes.h"
#include "base/FunctionRef.h"
#include "base/Owned.h"
#include "image/ChannelSet.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

struct SScan;

void SQIF_Body();

enum class SQIFError : std::uint8_t {
    None = 0,
    NotFound = 1,
    NoSpace = 2, // on the disk, or too large an image
    WrongMagic = 4,
    NoHeader = 5,
    WrongVersion = 6,
    WrongLayout = 7,
    NotPermitted = 8,
    NoSuchChannel = 9,
    Failed = 10, // also: writing into a file that is only read, and pixels that a cut file has lost
    Tags = 11    // they can't be read or written completely
};
extern SQIFError SQIF_qifError;

struct SQIF;
void Free(SQIF* file) noexcept; // closes it

// At most 65535 pixels in each direction, and 4 GB.
Owned<SQIF> SQIF_Create(std::string_view name, std::int32_t width, std::int32_t height,
                        std::int32_t channels);
enum class SQIFAccess : std::uint8_t { Read, Update };
Owned<SQIF> SQIF_Open(std::string_view name, std::int32_t& width, std::int32_t& height,
                      std::int32_t& channels, SQIFAccess access);
// For tags alone: pixels are refused.
Owned<SQIF> SQIF_CreateBuffered(std::string_view name, std::int32_t width, std::int32_t height,
                                std::int32_t channels);
Owned<SQIF> SQIF_OpenBuffered(std::string_view name, std::int32_t& width, std::int32_t& height,
                              std::int32_t& channels, SQIFAccess access);
void SQIF_Flush(SQIF& file);
void SQIF_Close(Owned<SQIF>& file);
void SQIF_Disgard(Owned<SQIF>& file);    // removes it; nothing fails
void SQIF_SetDisgardOnClose(SQIF& file); // a temporary file: nothing more is saved for its sake

// The first access to pixels maps the file. Whoever wants to know beforehand whether that works, and a new
// file's room on the disk is reserved, maps it himself and asks.
void SQIF_Map(SQIF& file);
bool SQIF_MMapped(const SQIF* file);
void SQIF_SequentialAccessHint(SQIF& file); // exactly one: keeps other files' pages in memory

void SQIF_GetLimits(const SQIF& file, std::int32_t& largestX, std::int32_t& largestY);
std::int32_t SQIF_GetNumChannels(const SQIF& file);

// ---- Pixels: rows run to the right from x, columns up from y ---------------------------------------------

void SQIF_PutScans(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t count, const ChannelSet& set,
                   const SScan* scan);
void SQIF_GetScans(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t count, const ChannelSet& set,
                   SScan* scan);
void SQIF_PutColumn(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t count, const ChannelSet& set,
                    const SScan* scan);
void SQIF_GetColumn(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t count, const ChannelSet& set,
                    SScan* scan);

// As many pixels of a row as there are bytes: of one channel, or of the first three.
void SQIF_PutScan(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t channel, BytesIn pixels);
void SQIF_GetScan(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t channel, BytesOut pixels);
void SQIF_PutScan3(SQIF& file, std::int32_t x, std::int32_t y, BytesIn first, BytesIn second, BytesIn third);
void SQIF_GetScan3(SQIF& file, std::int32_t x, std::int32_t y, BytesOut first, BytesOut second,
                   BytesOut third);

void SQIF_PutPixel(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t channel, std::uint8_t value);
std::uint8_t SQIF_GetPixel(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t channel);

// The first four channels of an image that is made while it is read: the producer puts the whole tile of
// 128 x 48 pixels that begins at x, y. It is called for each tile of the run that isn't known to be there.
using SQIFProducer = FunctionRef<void(std::int32_t x, std::int32_t y)>;
void SQIF_PGetScans(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t count, SQIFProducer producer,
                    SScan* scan);
void SQIF_PGetColumn(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t count, SQIFProducer producer,
                     SScan* scan);

// Only for files that aren't mapped. Restored pixels are those of the file, and changes that haven't reached
// it are lost; the scan has all channels by their numbers.
void SQIF_GetRestoredScans(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t count,
                           const ChannelSet& set, SScan* scan);
void SQIF_PartialCache(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t width, std::int32_t height);
void SQIF_PartialFlush(SQIF& file, std::int32_t x, std::int32_t y, std::int32_t width, std::int32_t height);

// ---- Tags: 1 to 65535 bytes under a name of at most 128 characters ---------------------------------------

void SQIF_TagInsertOrReplace(SQIF& file, std::string_view name, BytesIn data); // no bytes: one NUL
bool SQIF_TagRetrieve(SQIF& file, std::string_view name, std::string& data);
void SQIF_TagDestroy(SQIF& file, std::string_view name);

// One by one in the order of their names.
bool SQIF_FirstTag(SQIF& file, std::string& name, std::string& data);
bool SQIF_NextTag(SQIF& file, std::string& name, std::string& data);
std::size_t SQIF_TagSize(SQIF& file); // of the next one; 0 behind the last

// From now on 0 is stored as 1 and read as 255: for images whose untouched parts are white.
void SQIF_SetBlackIsWhiteSemantic(SQIF& file);
