// Where a caller's walk through a record stands. A copy of the record starts without one.
#pragma once

#include <optional>

template <class Place> struct FLCursor : std::optional<Place> {
    FLCursor() = default;
    FLCursor(const FLCursor&) noexcept : std::optional<Place>() {}
    FLCursor& operator=(const FLCursor&) noexcept {
        this->reset();
        return *this;
    }
};
