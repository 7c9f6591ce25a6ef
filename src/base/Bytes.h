// Raw bytes as parameters: any storage of bytes in one piece converts, or an address with a size. And the
// numbers in them.
#pragma once

#include "base/numbers/BTypes.h"

#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <ranges>
#include <span>
#include <type_traits>

template <class R>
concept RangeOfBytes =
    std::ranges::contiguous_range<R> && std::ranges::sized_range<R> &&
    sizeof(std::ranges::range_value_t<R>) == 1 && std::is_trivially_copyable_v<std::ranges::range_value_t<R>>;

// The bytes an operation reads. Text literals don't convert, as their NUL would be counted.
struct BytesIn : std::span<const std::byte> {
    BytesIn(const void* data, std::size_t size) : span(static_cast<const std::byte*>(data), size) {}

    template <RangeOfBytes R>
        requires(!std::is_array_v<std::remove_reference_t<R>> ||
                 !std::same_as<std::ranges::range_value_t<R>, char>)
    BytesIn(const R& range [[clang::lifetimebound]])
        : BytesIn(std::ranges::data(range), std::ranges::size(range)) {}
};

// The bytes an operation fills, all of them.
struct BytesOut : std::span<std::byte> {
    BytesOut(void* data, std::size_t size) : span(static_cast<std::byte*>(data), size) {}

    template <RangeOfBytes R>
        requires(!std::is_const_v<std::remove_reference_t<std::ranges::range_reference_t<R>>>)
    BytesOut(R&& range [[clang::lifetimebound]])
        : BytesOut(std::ranges::data(range), std::ranges::size(range)) {}
};

// An integer of a fixed byte order, whatever the settings of BTypes are.
template <std::integral T> T LoadNumber(const void* bytes, ByteOrder order) {
    T value;
    std::memcpy(&value, bytes, sizeof value);
    if ((order == ByteOrder::BigEndian) == (std::endian::native == std::endian::big)) return value;
    if constexpr (sizeof value == 8)
        return static_cast<T>(__builtin_bswap64(static_cast<std::uint64_t>(value)));
    if constexpr (sizeof value == 4)
        return static_cast<T>(__builtin_bswap32(static_cast<std::uint32_t>(value)));
    if constexpr (sizeof value == 2)
        return static_cast<T>(__builtin_bswap16(static_cast<std::uint16_t>(value)));
    return value;
}

template <std::integral T> void StoreNumber(void* bytes, T value, ByteOrder order) {
    const T stored = LoadNumber<T>(&value, order);
    std::memcpy(bytes, &stored, sizeof stored);
}
