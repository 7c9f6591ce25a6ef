// Tables whose keys and data are blocks of bytes of a fixed size, copied in and out.
//
// A key or data of another size is raised in section "SHashTab" (3, 4) and left in SHashTab_shtError, unless
// the table is sloppy. Either way it is then cut, or widened with zeros.
#pragma once

#include "base/Bytes.h"
#include "base/Owned.h"

#include <cstddef>
#include <cstdint>

enum class SHashTabError : std::uint8_t { None = 0, KeySize = 3, DataSize = 4 };
extern SHashTabError SHashTab_shtError; // of the last operation

struct SHashTab;
void Free(SHashTab* table) noexcept;

Owned<SHashTab> SHashTab_Create(std::size_t keySize, std::size_t dataSize,
                                std::size_t buckets); // at most 8192
void SHashTab_Destroy(Owned<SHashTab>& table);
void SHashTab_SloppyTypeSize(SHashTab& table);

// For an empty table. The hash answers a number below that of the buckets.
using SHashTabKeysEqual = bool (*)(BytesIn stored, BytesIn key);
using SHashTabHashCode = std::size_t (*)(BytesIn key, std::size_t buckets);
void SHashTab_OverloadKeysEqual(SHashTab& table, SHashTabKeysEqual keysEqual);
void SHashTab_OverloadHashCode(SHashTab& table, SHashTabHashCode hashCode);

void SHashTab_StoreEntry(SHashTab& table, BytesIn key, BytesIn data); // replaces older data
bool SHashTab_LookupEntry(SHashTab& table, BytesIn key);
bool SHashTab_GetEntry(SHashTab& table, BytesIn key, BytesOut data); // as much as both hold
void SHashTab_RemoveEntry(SHashTab& table, BytesIn key);
std::size_t SHashTab_NrOfElements(const SHashTab* table);

// One walk at a time; clears restart. FALSE at its end.
bool SHashTab_ReadEntry(SHashTab& table, bool& restart, BytesOut key, BytesOut data);
