#include "base/numbers/BTypes.h"

#include <algorithm>
#include <cmath>
#include <concepts>
#include <cstring>

namespace {

constinit ByteOrder order16 = ByteOrder::LittleEndian;
constinit ByteOrder order32 = ByteOrder::LittleEndian;
constinit ByteOrder order64 = ByteOrder::LittleEndian;
constinit ByteOrder bitOrder16 = ByteOrder::LittleEndian;

std::uint16_t Swapped(std::uint16_t value) {
    return __builtin_bswap16(value);
}

std::uint32_t Swapped(std::uint32_t value) {
    return __builtin_bswap32(value);
}

std::uint64_t Swapped(std::uint64_t value) {
    return __builtin_bswap64(value);
}

template <std::unsigned_integral T> T Load(const void* field, ByteOrder order) {
    T value;
    std::memcpy(&value, field, sizeof value);
    return order == ByteOrder::BigEndian ? Swapped(value) : value;
}

template <std::unsigned_integral T> void Store(T value, void* field, ByteOrder order) {
    if (order == ByteOrder::BigEndian) value = Swapped(value);
    std::memcpy(field, &value, sizeof value);
}

double Within(double value, double lowest, double highest) {
    return std::isnan(value) ? 0 : std::floor(std::clamp(value, lowest, highest));
}

} // namespace

void BTypes_SetByteOrder16(ByteOrder order) {
    order16 = order;
}

void BTypes_SetByteOrder32(ByteOrder order) {
    order32 = order;
}

void BTypes_SetByteOrder64(ByteOrder order) {
    order64 = order;
}

void BTypes_GetByteOrder16(ByteOrder& order) {
    order = order16;
}

void BTypes_GetByteOrder32(ByteOrder& order) {
    order = order32;
}

void BTypes_GetByteOrder64(ByteOrder& order) {
    order = order64;
}

void BTypes_SetBitOrder16(ByteOrder order) {
    bitOrder16 = order;
}

void BTypes_GetBitOrder16(ByteOrder& order) {
    order = bitOrder16;
}

ByteOrderScope::ByteOrderScope()
    : order16_(order16), order32_(order32), order64_(order64), sex_(IEEEreal_GetByteSex()) {}

ByteOrderScope::ByteOrderScope(ByteOrder integers, IEEEByteSex reals) : ByteOrderScope() {
    order16 = order32 = order64 = integers;
    IEEEreal_SetByteSex(reals);
}

ByteOrderScope::~ByteOrderScope() {
    order16 = order16_;
    order32 = order32_;
    order64 = order64_;
    IEEEreal_SetByteSex(sex_);
}

std::int32_t BTypes_Int16ToInt(const void* field) {
    return static_cast<std::int16_t>(Load<std::uint16_t>(field, order16));
}

void BTypes_IntToInt16(std::int32_t value, void* field) {
    Store(static_cast<std::uint16_t>(std::clamp(value, -32768, 32767)), field, order16);
}

std::uint32_t BTypes_Card16ToCard(const void* field) {
    return Load<std::uint16_t>(field, order16);
}

void BTypes_CardToCard16(std::uint32_t value, void* field) {
    Store(static_cast<std::uint16_t>(std::min(value, 65535u)), field, order16);
}

std::int32_t BTypes_Int32ToInt(const void* field) {
    return static_cast<std::int32_t>(Load<std::uint32_t>(field, order32));
}

void BTypes_IntToInt32(std::int32_t value, void* field) {
    Store(static_cast<std::uint32_t>(value), field, order32);
}

std::uint32_t BTypes_Card32ToCard(const void* field) {
    return Load<std::uint32_t>(field, order32);
}

void BTypes_CardToCard32(std::uint32_t value, void* field) {
    Store(value, field, order32);
}

std::int64_t BTypes_Int64ToInt(const void* field) {
    return static_cast<std::int64_t>(Load<std::uint64_t>(field, order64));
}

void BTypes_IntToInt64(std::int64_t value, void* field) {
    Store(static_cast<std::uint64_t>(value), field, order64);
}

std::uint64_t BTypes_Card64ToCard(const void* field) {
    return Load<std::uint64_t>(field, order64);
}

void BTypes_CardToCard64(std::uint64_t value, void* field) {
    Store(value, field, order64);
}

double BTypes_Int32ToLReal(const void* field) {
    return BTypes_Int32ToInt(field);
}

double BTypes_Card32ToLReal(const void* field) {
    return BTypes_Card32ToCard(field);
}

void BTypes_LRealToInt32(void* field, double value) {
    BTypes_IntToInt32(static_cast<std::int32_t>(Within(value, -2147483648.0, 2147483647.0)), field);
}

void BTypes_LRealToCard32(void* field, double value) {
    BTypes_CardToCard32(static_cast<std::uint32_t>(Within(value, 0, 4294967295.0)), field);
}

void BTypes_Card16ToSetN(const void* field, std::uint32_t& set) {
    set = BTypes_Card16ToCard(field);
}

void BTypes_SetNToCard16(std::uint32_t set, void* field) {
    BTypes_CardToCard16(set & 0xFFFFu, field);
}
