// Numbered blocks of bytes in one file, from 0 on. They may be written again with another length, and the
// space that this frees is used again. A header of a fixed size is the caller's.
//
// Blocks reach the file at once, their table when the file is closed. Until then a file that was opened keeps
// the blocks that it had: a program may end before the close. A block that can't be written keeps its old
// bytes.
//
// Every operation clears SBlckFil_error and leaves its failure there; failures are raised in section
// "SBlckFil".
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"
#include "base/files/FileIO.h"

#include <cstddef>
#include <cstdint>
#include <string_view>

enum class SBlckFilError : std::uint8_t {
    None = 0,
    NotCreated = 1,
    NotOpened = 2,
    Transfer = 3, // a full disk, or a file that ends too early
    Damaged = 4,
    Version = 5,
    ReadOnly = 6,
    WrongBlock = 7,
    Full = 8,
    BadStream = 9, // a compressed block
    NoMemory = 10
};
extern SBlckFilError SBlckFil_error;

struct SBlckFil;
void Free(SBlckFil* file) noexcept; // closes it

enum class SBlckFilOffsets : std::uint8_t { Bits32, Bits64 }; // 32 bits end at 4 GB
Owned<SBlckFil> SBlckFil_Create(std::string_view name, std::size_t headerSize, SBlckFilOffsets offsets);
Owned<SBlckFil> SBlckFil_Open(std::string_view name, FileAccessMode mode); // Read or ReadWrite
void SBlckFil_Close(Owned<SBlckFil>& file);
void SBlckFil_Discard(Owned<SBlckFil>& file); // removes it; nothing fails

// A shorter header is filled up with zeros, a longer one cut. Read tells how many bytes came.
std::size_t SBlckFil_GetHeaderSize(const SBlckFil& file);
void SBlckFil_WriteHeader(SBlckFil& file, BytesIn header);
std::size_t SBlckFil_ReadHeader(SBlckFil& file, BytesOut header);

// An empty block is the same as one that was never written. Compression is used where it saves something.
void SBlckFil_PreAllocateBlocks(SBlckFil& file, std::int32_t count);
std::size_t SBlckFil_GetBlockSize(SBlckFil& file, std::int32_t block);
enum class SBlckFilCoding : std::uint8_t { Raw, Compressed };
void SBlckFil_WriteBlock(SBlckFil& file, std::int32_t block, BytesIn data, SBlckFilCoding coding);
void SBlckFil_EmptyBlock(SBlckFil& file, std::int32_t block);
std::size_t SBlckFil_ReadBlock(SBlckFil& file, std::int32_t block, BytesOut data); // its first bytes
void SBlckFil_SwapBlocks(SBlckFil& file, std::int32_t a, std::int32_t b);
