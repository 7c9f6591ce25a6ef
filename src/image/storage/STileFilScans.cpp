#include "image/storage/STileFilParts.h"

#include <algorithm>
#include <cstring>

namespace {

// The strips of a scan's channels, and which of those they are.
class Strips {
public:
    void add(std::size_t channel, std::uint8_t* pixels, std::size_t ofScan) {
        strips_[count_] = {channel, pixels};
        ofScan_[count_++] = static_cast<std::uint8_t>(ofScan);
    }
    operator std::span<const STileFilStrip>() const { return {strips_.data(), count_}; }

    // Those that it answers with TRUE are done with.
    template <class Done> void drop(Done done) {
        std::size_t kept = 0;
        for (std::size_t i = 0; i < count_; ++i) {
            if (done(strips_[i], ofScan_[i])) continue;
            strips_[kept] = strips_[i];
            ofScan_[kept++] = ofScan_[i];
        }
        count_ = kept;
    }
    bool empty() const { return count_ == 0; }

private:
    std::array<STileFilStrip, 128> strips_;
    std::array<std::uint8_t, 128> ofScan_;
    std::size_t count_ = 0;
};

std::size_t MovedChannels(const STileFil& file, const SScan& scan) {
    return std::min(file.selected.size(), static_cast<std::size_t>(std::max(scan.channelCount, 0)));
}

Strips StripsOf(const STileFil& file, const SScan& scan, std::size_t start) {
    Strips strips;
    for (std::size_t i = 0; i < MovedChannels(file, scan); ++i)
        strips.add(file.selected[i], scan.channels[i] + start, i);
    return strips;
}

// Cuts the span at the edges of what was opened, and at the end of the scan's buffers.
bool Clip(const STileFil& file, STileFilSpan& span, std::size_t room) {
    const std::int32_t width = file.overviewOnly ? file.overviewWidth : file.params.width;
    const std::int32_t height = file.overviewOnly ? file.overviewHeight : file.params.height;
    if (span.x < 0 || span.y < 0 || span.x >= width || span.y >= height || span.count < 1) return false;
    const std::int32_t inside = std::min(span.count, span.column ? height - span.y : width - span.x);
    span.count = static_cast<std::int32_t>(std::min(static_cast<std::size_t>(inside), room));
    return span.count > 0;
}

// ---- Tile by tile ---------------------------------------------------------------------------------------

// Columns run up, so from the bottom of a tile to its top. The visitor gets the place of the first pixel in
// the tile and in the strips, and the number of pixels.
template <class Visit> void Walk(STileFil& file, const STileFilSpan& span, Visit visit) {
    const std::int32_t side = file.side(), fromTop = file.params.height - 1 - span.y;
    std::int32_t line = fromTop % side, column = span.x % side;
    std::int32_t tileNumber = fromTop / side * file.across() + span.x / side;
    for (std::int32_t done = 0; done < span.count;) {
        STileFilTile* tile = STileFil_UseTile(file, tileNumber);
        if (!tile) return;
        const std::int32_t count = std::min(span.count - done, span.column ? line + 1 : side - column);
        visit(*tile, static_cast<std::size_t>(line * side + column), static_cast<std::size_t>(done),
              static_cast<std::size_t>(count));
        if (file.error != SBlckFilError::None) return; // an older tile was lost
        done += count;
        if (span.column) {
            tileNumber -= file.across();
            line = side - 1;
        } else {
            ++tileNumber;
            column = 0;
        }
    }
}

void Read(STileFil& file, const STileFilSpan& span, std::span<const STileFilStrip> strips) {
    const auto side = static_cast<std::size_t>(file.side());
    Walk(file, span, [&](const STileFilTile& tile, std::size_t at, std::size_t done, std::size_t count) {
        for (const auto& [channel, pixels] : strips) {
            std::uint8_t* to = pixels + done;
            if (tile.uniform.has(channel)) {
                std::memset(to, tile.values[channel], count);
                continue;
            }
            const std::uint8_t* from = STileFil_Pixels(tile, channel) + at;
            if (!span.column) {
                std::memcpy(to, from, count);
                continue;
            }
            for (std::size_t i = 0; i < count; ++i) to[i] = *(from - i * side);
        }
    });
}

void Write(STileFil& file, const STileFilSpan& span, std::span<const STileFilStrip> strips) {
    const auto side = static_cast<std::size_t>(file.side());
    Walk(file, span, [&](STileFilTile& tile, std::size_t at, std::size_t done, std::size_t count) {
        for (const auto& [channel, pixels] : strips) {
            const std::uint8_t* from = pixels + done;
            std::uint8_t* to = STileFil_FillPixels(tile, channel) + at;
            tile.dirty.add(channel);
            if (!span.column) {
                std::memcpy(to, from, count);
                continue;
            }
            for (std::size_t i = 0; i < count; ++i) *(to - i * side) = from[i];
        }
    });
}

// ---- Rows and columns of uniform tiles, which are filled without looking at the tiles again -------------

void FindUniform(STileFil& file, const STileFilSpan& span) {
    const std::int32_t side = file.side(), fromTop = file.params.height - 1 - span.y;
    const std::int32_t row = fromTop / side, column = span.x / side;
    STileFilUniform wanted{.valid = true, .column = span.column};
    wanted.line = span.column ? column : row;
    wanted.first = span.column ? (fromTop - span.count + 1) / side : column;
    wanted.last = span.column ? row : (span.x + span.count - 1) / side;
    STileFilUniform& known = file.uniform;
    if (known.valid && known.column == wanted.column && known.line == wanted.line &&
        known.first <= wanted.first && known.last >= wanted.last) {
        return;
    }
    known.valid = false;
    wanted.channels = file.access;
    for (std::int32_t i = wanted.first; i <= wanted.last && !wanted.channels.empty(); ++i) {
        const std::int32_t number = span.column ? i * file.across() + column : row * file.across() + i;
        const STileFilTile* tile = STileFil_UseTile(file, number);
        if (!tile) return;
        if (i == wanted.first) wanted.values = tile->values;
        for (std::size_t c = 0; c < wanted.values.size(); ++c) {
            if (!tile->uniform.has(c) || tile->values[c] != wanted.values[c]) wanted.channels.remove(c);
        }
    }
    known = wanted;
}

void TakeUniform(STileFil& file, const STileFilSpan& span, SScan& scan, Strips& strips) {
    FindUniform(file, span);
    if (!file.uniform.valid || file.uniform.channels.empty()) return;
    strips.drop([&](const STileFilStrip& strip, std::size_t ofScan) {
        if (!file.uniform.channels.has(strip.channel)) return false;
        std::memset(strip.pixels, file.uniform.values[strip.channel], static_cast<std::size_t>(span.count));
        scan.uniChannels.add(ofScan);
        return true;
    });
}

// ---- Scans ----------------------------------------------------------------------------------------------

void Get(STileFil& file, STileFilSpan span, SScan& scan) {
    scan.uniChannels = {};
    if (file.params.indexed) STileFil_NeedLut(file);
    std::int32_t before = 0; // pixels of the scan in front of a small picture
    if (file.overviewOnly) {
        std::int32_t& start = span.column ? span.y : span.x;
        before = std::clamp(-std::int64_t{start}, std::int64_t{0}, std::int64_t{std::max(span.count, 0)});
        start += before;
        span.count -= before;
    }
    const std::size_t start = static_cast<std::size_t>(before);
    if (start >= scan.allocLength || !Clip(file, span, scan.allocLength - start)) return;

    const std::size_t count = start + static_cast<std::size_t>(span.count);
    Strips strips;
    if (file.params.indexed) {
        file.line.assign(count, 0);
        strips.add(0, &file.line[start], 0);
    } else {
        strips = StripsOf(file, scan, start);
    }
    if (file.overviewOnly) {
        STileFil_GetScanOvwImg(file, span, strips);
    } else {
        if (file.seeksUniform && !file.params.indexed) TakeUniform(file, span, scan, strips);
        if (!strips.empty()) Read(file, span, strips);
    }
    if (file.params.indexed) {
        STileFil_IndicesToScan(file, file.line, file.indices && !span.column, scan);
    } else if (scan.rChannel && file.overviewOnly) { // each pixel is a run
        std::memset(scan.rChannel, 1, count);
        scan.entries = count;
    } else {
        scan.entries = scan.length;
    }
}

void Put(STileFil& file, STileFilSpan span, const SScan& scan) {
    if (file.overviewOnly) {
        STileFil_Fail(file, SBlckFilError::ReadOnly);
        return;
    }
    if (!Clip(file, span, file.params.indexed && scan.rChannel ? npos : scan.allocLength)) return;
    Strips strips;
    if (file.params.indexed) {
        file.line.resize(static_cast<std::size_t>(span.count));
        STileFil_ScanToIndices(file, scan, file.line);
        strips.add(0, file.line.data(), 0);
    } else {
        strips = StripsOf(file, scan, 0);
    }
    file.written = true;
    file.seeksUniform = false;
    Write(file, span, strips);
    if (file.params.flags.has(STileFilFlag::Overview)) STileFil_ApplyScanToOvwImg(file, span, strips);
}

} // namespace

void STileFil_GetHScan(STileFil& file, std::int32_t x, std::int32_t y, std::int32_t count, SScan* scan) {
    STileFil_Do(file, [&] { Get(file, {false, x, y, count}, *scan); });
}

void STileFil_PutHScan(STileFil& file, std::int32_t x, std::int32_t y, std::int32_t count,
                       const SScan* scan) {
    STileFil_Do(file, [&] { Put(file, {false, x, y, count}, *scan); });
}

void STileFil_GetVScan(STileFil& file, std::int32_t x, std::int32_t y, std::int32_t count, SScan* scan) {
    STileFil_Do(file, [&] { Get(file, {true, x, y, count}, *scan); });
}

void STileFil_PutVScan(STileFil& file, std::int32_t x, std::int32_t y, std::int32_t count,
                       const SScan* scan) {
    STileFil_Do(file, [&] { Put(file, {true, x, y, count}, *scan); });
}
