// The small picture: about 65536 of the image's pixels, kept for each channel in a block of its own.
#include "image/storage/STileFilParts.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

constexpr double pixels = 65536;
constexpr std::uint8_t rawLines = 3; // the first byte of the block

std::size_t SizeOf(const STileFil& file) {
    return static_cast<std::size_t>(file.overviewWidth) * static_cast<std::size_t>(file.overviewHeight);
}

std::int32_t BlockOf(const STileFil& file, std::size_t channel) {
    return file.tileBlocks() + static_cast<std::int32_t>(channel);
}

// Lines from the top down; null when they can't be read.
std::uint8_t* Load(STileFil& file, std::size_t channel) {
    std::vector<std::uint8_t>& lines = file.overviews[channel];
    if (!lines.empty()) return lines.data();
    if (!STileFil_RetrieveBlock(file, BlockOf(file, channel))) return nullptr;
    const std::size_t size = file.block.left();
    if (size > 0 && (size != SizeOf(file) + 1 || file.block.getByte() != rawLines)) {
        STileFil_Fail(file, SBlckFilError::Damaged);
        return nullptr;
    }
    lines.assign(SizeOf(file), file.background());
    if (size > 0) std::ranges::copy(file.block.take(SizeOf(file)), lines.begin());
    return lines.data();
}

// Where a row of the picture begins.
std::size_t LineAt(const STileFil& file, std::int32_t row) {
    return static_cast<std::size_t>(file.overviewHeight - 1 - row) *
           static_cast<std::size_t>(file.overviewWidth);
}

// The middles of equal parts.
const std::vector<std::int32_t>& Samples(std::vector<std::int32_t>& samples, std::int32_t count,
                                         std::int32_t length) {
    for (std::int32_t i = static_cast<std::int32_t>(samples.size()); i < count; ++i)
        samples.push_back(static_cast<std::int32_t>((i + 0.5) * length / count));
    return samples;
}

} // namespace

void STileFil_GetOverviewSize(std::int32_t width, std::int32_t height, std::int32_t& overviewWidth,
                              std::int32_t& overviewHeight) {
    const double ratio = static_cast<double>(width) / height;
    const auto shorter = [](double area) { return std::min(std::trunc(std::sqrt(area)), 512.0); };
    if (ratio >= 1) {
        const double side = shorter(pixels / ratio);
        overviewHeight = static_cast<std::int32_t>(side);
        overviewWidth = static_cast<std::int32_t>(side * ratio + 0.5);
    } else {
        const double side = shorter(pixels * ratio);
        overviewWidth = static_cast<std::int32_t>(side);
        overviewHeight = static_cast<std::int32_t>(side / ratio + 0.5);
    }
}

void STileFil_ApplyScanToOvwImg(STileFil& file, const STileFilSpan& span,
                                std::span<const STileFilStrip> strips) {
    const auto& columns = Samples(file.overviewColumns, file.overviewWidth, file.params.width);
    const auto& rows = Samples(file.overviewRows, file.overviewHeight, file.params.height);
    const auto& across = span.column ? columns : rows; // one of these must be in the picture
    const auto& along = span.column ? rows : columns;
    const std::int32_t line = span.column ? span.x : span.y, first = span.column ? span.y : span.x;

    const auto found = std::ranges::lower_bound(across, line);
    if (found == across.end() || *found != line) return;
    const auto lineIndex = static_cast<std::int32_t>(found - across.begin());
    const auto begin = std::ranges::lower_bound(along, first);
    const auto end = std::lower_bound(begin, along.end(), first + span.count);
    if (begin == end) return;
    for (const auto& [channel, values] : strips) {
        std::uint8_t* lines = Load(file, channel);
        if (!lines) return;
        for (auto sample = begin; sample != end; ++sample) {
            const auto index = static_cast<std::int32_t>(sample - along.begin());
            const std::size_t at = span.column ? LineAt(file, index) + static_cast<std::size_t>(lineIndex)
                                               : LineAt(file, lineIndex) + static_cast<std::size_t>(index);
            lines[at] = values[*sample - first];
        }
        file.overviewDirty.add(channel);
    }
}

void STileFil_GetScanOvwImg(STileFil& file, const STileFilSpan& span, std::span<const STileFilStrip> strips) {
    for (const auto& [channel, to] : strips) {
        const std::uint8_t* lines = Load(file, channel);
        if (!lines) return;
        const std::uint8_t* from = lines + LineAt(file, span.y) + span.x;
        if (!span.column) {
            std::memcpy(to, from, static_cast<std::size_t>(span.count));
            continue;
        }
        for (std::int32_t i = 0; i < span.count; ++i)
            to[i] = lines[LineAt(file, span.y + i) + static_cast<std::size_t>(span.x)];
    }
}

void STileFil_FlushOverviewImg(STileFil& file) {
    for (std::size_t c = 0; c < file.overviews.size(); ++c) {
        if (!file.overviewDirty.has(c)) continue;
        const std::vector<std::uint8_t>& lines = file.overviews[c];
        if (std::ranges::all_of(lines, [&](std::uint8_t value) { return value == file.background(); })) {
            STileFil_EmptyBlock(file, BlockOf(file, c));
            continue;
        }
        file.block.clear();
        file.block.putByte(rawLines);
        file.block.putBytes(lines);
        STileFil_StoreBlock(file, BlockOf(file, c));
    }
    file.overviewDirty = {};
}
