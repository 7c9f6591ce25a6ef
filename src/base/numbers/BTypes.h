// The byte order of stored integers: one process-wide setting for each width, set by the reader of a format
// and put back afterwards (ByteOrderScope).
#pragma once

#include "base/numbers/IEEEreal.h"

#include <cstddef>
#include <cstdint>

enum class ByteOrder : std::uint8_t { LittleEndian = 0, BigEndian = 1 };

void BTypes_SetByteOrder16(ByteOrder order);
void BTypes_SetByteOrder32(ByteOrder order);
void BTypes_SetByteOrder64(ByteOrder order);
void BTypes_GetByteOrder16(ByteOrder& order);
void BTypes_GetByteOrder32(ByteOrder& order);
void BTypes_GetByteOrder64(ByteOrder& order);
void BTypes_SetBitOrder16(ByteOrder order); // kept for callers that ask; no conversion uses it
void BTypes_GetBitOrder16(ByteOrder& order);

// Sets all three widths and the order of reals, and restores what was there.
class ByteOrderScope {
public:
    explicit ByteOrderScope(ByteOrder integers, IEEEByteSex reals);
    ByteOrderScope(); // changes nothing, only restores
    ~ByteOrderScope();
    ByteOrderScope(const ByteOrderScope&) = delete;
    ByteOrderScope& operator=(const ByteOrderScope&) = delete;

private:
    ByteOrder order16_, order32_, order64_;
    IEEEByteSex sex_;
};

// From and to the bytes of a stored field. Values out of range become the nearest one.
std::int32_t BTypes_Int16ToInt(const void* field);
void BTypes_IntToInt16(std::int32_t value, void* field);
std::uint32_t BTypes_Card16ToCard(const void* field);
void BTypes_CardToCard16(std::uint32_t value, void* field);
std::int32_t BTypes_Int32ToInt(const void* field);
void BTypes_IntToInt32(std::int32_t value, void* field);
std::uint32_t BTypes_Card32ToCard(const void* field);
void BTypes_CardToCard32(std::uint32_t value, void* field);
std::int64_t BTypes_Int64ToInt(const void* field);
void BTypes_IntToInt64(std::int64_t value, void* field);
std::uint64_t BTypes_Card64ToCard(const void* field);
void BTypes_CardToCard64(std::uint64_t value, void* field);
double BTypes_Int32ToLReal(const void* field);
double BTypes_Card32ToLReal(const void* field);
void BTypes_LRealToInt32(void* field, double value); // rounded down
void BTypes_LRealToCard32(void* field, double value);
void BTypes_Card16ToSetN(const void* field, std::uint32_t& set);
void BTypes_SetNToCard16(std::uint32_t set, void* field);

// Alignments in records that are laid out from attribute schemes.
inline constexpr std::size_t BTypes_stdAlign = 8, BTypes_alignBoolean = 1, BTypes_alignInteger = 4,
                             BTypes_alignCardinal = 4, BTypes_alignReal = 8, BTypes_alignString = 1,
                             BTypes_alignEnum = 1, BTypes_alignList = 0;
