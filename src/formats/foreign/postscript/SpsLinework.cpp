#include "formats/foreign/postscript/SpsLinework.h"

#include <algorithm>

namespace {

constexpr std::uint8_t transparent = 255;
constexpr std::uint32_t highest = 255, most16 = 65535;
constexpr std::size_t mostInGroup = 120;

} // namespace

std::span<const std::uint8_t> SpsLinework::AddLine(std::span<const std::uint8_t> colours,
                                                   std::span<const std::uint8_t> lengths) {
    runs_.clear();
    std::uint32_t x = 0;
    for (std::size_t i = 0; i < std::min(colours.size(), lengths.size()); ++i) {
        const std::uint32_t length = std::min<std::uint32_t>(lengths[i], width_ - x);
        if (length == 0) continue;
        if (runs_.empty() || runs_.back().colour != colours[i]) runs_.push_back({x, 0, line_, colours[i]});
        runs_.back().width += length;
        x += length;
    }

    const bool allEnd = line_ % highest == 0;
    auto run = runs_.begin();
    for (const Rectangle& old : open_) {
        while (run != runs_.end() && run->x < old.x) ++run;
        if (!allEnd && run != runs_.end() && run->x == old.x && run->width == old.width &&
            run->colour == old.colour) {
            run->startLine = old.startLine;
        } else {
            Retire(old);
        }
    }
    open_.swap(runs_);
    const auto bytes = StoreEnded();
    ++line_;
    return bytes;
}

std::span<const std::uint8_t> SpsLinework::End() {
    for (const Rectangle& old : open_) Retire(old);
    open_.clear();
    StoreEnded();
    bytes_.resize(bytes_.size() + 6);
    line_ = flushedLine_ = 0;
    return bytes_;
}

void SpsLinework::Retire(const Rectangle& rectangle) {
    if (rectangle.colour == transparent) return;
    const std::uint8_t colour = rectangle.colour == 1 ? 0 : rectangle.colour;
    for (std::uint32_t done = 0; done < rectangle.width; done += most16)
        ended_.push_back(
            {rectangle.x + done, std::min(rectangle.width - done, most16), rectangle.startLine, colour});
}

std::span<const std::uint8_t> SpsLinework::StoreEnded() {
    bytes_.clear();
    std::ranges::sort(ended_, {}, [](const Rectangle& rectangle) { // by band, colour and x
        return std::uint64_t{rectangle.x >> 16} << 40 | std::uint64_t{rectangle.colour} << 32 | rectangle.x;
    });
    for (auto from = ended_.begin(); from != ended_.end();) {
        const auto to = std::find_if(from, from + std::min<std::ptrdiff_t>(ended_.end() - from, most16),
                                     [&](const Rectangle& other) { return other.x >> 16 != from->x >> 16; });
        StoreBlock({from, to});
        from = to;
    }
    ended_.clear();
    return bytes_;
}

void SpsLinework::StoreBlock(std::span<const Rectangle> block) {
    std::uint32_t advance = line_ - 1 - flushedLine_;
    flushedLine_ = line_ - 1;
    for (; advance > most16; advance -= most16) bytes_.insert(bytes_.end(), {0, 0, 255, 255, 0, 0});
    Store16(block[0].x >> 16);
    Store16(advance);
    Store16(block.size());
    while (!block.empty()) {
        std::size_t count = 1;
        while (count < std::min(block.size(), mostInGroup) && block[count].colour == block[0].colour) ++count;
        bytes_.push_back(block[0].colour);
        bytes_.push_back(static_cast<std::uint8_t>(count));
        for (const Rectangle& rectangle : block.first(count)) {
            Store16(rectangle.x);
            Store16(rectangle.width);
            bytes_.push_back(static_cast<std::uint8_t>(line_ - rectangle.startLine));
        }
        block = block.subspan(count);
    }
}

void SpsLinework::Store16(std::size_t number) {
    bytes_.push_back(static_cast<std::uint8_t>(number >> 8));
    bytes_.push_back(static_cast<std::uint8_t>(number));
}
