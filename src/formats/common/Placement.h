// Where a picture or linework lies on its page.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>

// In the component's pixels; offsets from the page's left and top edges.
struct Placement {
    std::int32_t width = 0, height = 0; // of the page
    std::int32_t ownWidth = 0, ownHeight = 0;
    std::int64_t x = 0, y = 0;

    // Does the component hold its whole page? It does once it was saved as it is shown. Its place is the
    // page's corner then, though the page still has an offset that would cut it off. The size given isn't
    // rounded.
    bool HoldsPage(double across, double down) const {
        const bool inside = x >= 0 && y >= 0 && x + ownWidth <= width && y + ownHeight <= height;
        return !inside && std::abs(ownWidth - across) < 0.51 && std::abs(ownHeight - down) < 0.51;
    }

    // The component's line, counted from its top, in a row of the page, counted from the bottom; or -1.
    std::int32_t LineOf(std::int32_t row) const {
        const std::int64_t line = height - 1 - y - row;
        return line >= 0 && line < ownHeight ? static_cast<std::int32_t>(line) : -1;
    }

    // What a span of the page's columns shows: blank pixels, then so many of the component from `first` on.
    struct Part {
        std::size_t blank, first, count;
    };
    Part PartOf(std::int32_t column, std::int32_t count) const {
        const std::int64_t blank = std::clamp<std::int64_t>(x - column, 0, count);
        const std::int64_t first = std::clamp<std::int64_t>(column - x, 0, ownWidth);
        return {static_cast<std::size_t>(blank), static_cast<std::size_t>(first),
                static_cast<std::size_t>(std::min(count - blank, ownWidth - first))};
    }
};
