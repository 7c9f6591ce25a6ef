// Raw bytes as parameters: any storage of bytes in one piece converts, or an address with a size.
#pragma once

#include <concepts>
#include <cstddef>
#include <ranges>
#include <span>
#include <type_traits>

template <class R>
concept RangeOfBytes = std::ranges::contiguous_range<R> && std::ranges::sized_range<R> &&
                           sizeof(std::ranges::range_value_t<R>) == 1 &&
                       std::is_trivially_copyable_v<std::ranges::range_value_t<R>>;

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
