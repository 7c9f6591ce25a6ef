#include "image/storage/STileFilParts.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

// The first byte of a channel's record.
enum Record : std::uint8_t {
    allBackground = 0,
    bilevel = 1, // 0 to 127: so many and one more white pixels; from 128 on black ones
    runs = 2,    // the length less 1, the value
    raw = 3,
    delta = 4, // differences to the pixel before
    oneValue = 255
};
constexpr std::uint8_t anyBit = 0xFF;
constexpr std::uint8_t levelBit = 0x80;

// How many pixels from the first one on agree with it in these bits.
std::size_t RunLength(const std::uint8_t* pixels, std::size_t limit, std::uint8_t bits) {
    constexpr std::uint64_t each = 0x0101010101010101;
    const std::uint64_t first = each * *pixels;
    std::size_t length = 0;
    for (; length + 8 <= limit; length += 8) {
        const auto next = LoadNumber<std::uint64_t>(pixels + length, ByteOrder::LittleEndian);
        if (const std::uint64_t difference = (next ^ first) & each * bits)
            return length + static_cast<std::size_t>(std::countr_zero(difference)) / 8;
    }
    while (length < limit && ((pixels[length] ^ *pixels) & bits) == 0) ++length;
    return length;
}

// The fewest runs that the pixels can have, much faster than coding them.
std::size_t LeastRuns(const std::uint8_t* pixels, std::size_t count) {
    constexpr std::size_t step = 64;
    std::size_t least = 1;
    for (; count > step; count -= step, pixels += step) {
        std::uint8_t changes = 0;
        for (std::size_t i = 0; i < step; ++i)
            changes = static_cast<std::uint8_t>(changes + (pixels[i] != pixels[i + 1]));
        least += changes;
    }
    return least;
}

void WriteRuns(STileFilBlock& block, const std::uint8_t* pixels, std::size_t count) {
    std::uint8_t* const start = block.room(2 * count);
    std::uint8_t* out = start;
    for (const std::uint8_t* const end = pixels + count; pixels < end;) {
        const std::size_t length =
            RunLength(pixels, std::min<std::size_t>(static_cast<std::size_t>(end - pixels), 256), anyBit);
        *out++ = static_cast<std::uint8_t>(length - 1);
        *out++ = *pixels;
        pixels += length;
    }
    block.add(static_cast<std::size_t>(out - start));
}

void WriteBilevel(STileFilBlock& block, const std::uint8_t* pixels, std::size_t count) {
    std::uint8_t* const start = block.room(count);
    std::uint8_t* out = start;
    for (const std::uint8_t* const end = pixels + count; pixels < end;) {
        const std::size_t length =
            RunLength(pixels, std::min<std::size_t>(static_cast<std::size_t>(end - pixels), 128), levelBit);
        *out++ = static_cast<std::uint8_t>(length - 1 + (*pixels < 128 ? 128 : 0));
        pixels += length;
    }
    block.add(static_cast<std::size_t>(out - start));
}

void WriteDelta(STileFilBlock& block, const std::uint8_t* pixels, std::size_t count) {
    std::uint8_t* out = block.room(count);
    out[0] = pixels[0];
    for (std::size_t i = 1; i < count; ++i) out[i] = static_cast<std::uint8_t>(pixels[i] - pixels[i - 1]);
    block.add(count);
}

bool ReadRaw(STileFilBlock& block, std::uint8_t* pixels, std::size_t count) {
    const auto bytes = block.take(count);
    if (bytes.size() < count) return false;
    std::memcpy(pixels, bytes.data(), count);
    return true;
}

bool ReadRuns(STileFilBlock& block, std::uint8_t* pixels, std::size_t count) {
    while (count > 0) {
        const auto run = block.take(2);
        if (run.empty()) return false;
        const std::size_t length = std::min<std::size_t>(std::size_t{run[0]} + 1, count);
        std::memset(pixels, run[1], length);
        pixels += length;
        count -= length;
    }
    return true;
}

bool ReadBilevel(STileFilBlock& block, std::uint8_t* pixels, std::size_t count) {
    while (count > 0) {
        const auto run = block.take(1);
        if (run.empty()) return false;
        const std::size_t length = std::min<std::size_t>(run[0] % 128u + 1, count);
        std::memset(pixels, run[0] < 128 ? 255 : 0, length);
        pixels += length;
        count -= length;
    }
    return true;
}

bool ReadDelta(STileFilBlock& block, std::uint8_t* pixels, std::size_t count) {
    const auto bytes = block.take(count);
    if (bytes.size() < count) return false;
    std::uint8_t pixel = 0;
    for (std::size_t i = 0; i < count; ++i) pixels[i] = pixel = static_cast<std::uint8_t>(pixel + bytes[i]);
    return true;
}

std::uint8_t Level(std::uint8_t pixel) {
    return pixel < 128 ? 0 : 255;
}

bool IsBilevel(const STileFil& file) {
    return !file.params.indexed && file.params.coding == STileFilCoding::Bilevel;
}

} // namespace

bool STileFil_WriteTileChan(STileFil& file, const STileFilTile& tile, std::size_t channel) {
    const std::size_t count = file.tilePixels();
    STileFilBlock& block = file.block;
    const std::uint8_t* pixels = tile.uniform.has(channel) ? nullptr : STileFil_Pixels(tile, channel);
    if (!pixels || RunLength(pixels, count, IsBilevel(file) ? levelBit : anyBit) == count) {
        std::uint8_t value = pixels ? *pixels : tile.values[channel];
        if (IsBilevel(file)) value = Level(value);
        if (value == file.background()) {
            block.putByte(allBackground);
            return false;
        }
        block.putByte(oneValue);
        block.putByte(value);
        return true;
    }

    const auto write = [&](Record record, auto coder) {
        block.putByte(record);
        coder(block, pixels, count);
        return true;
    };
    const auto writeRaw = [](STileFilBlock& to, const std::uint8_t* bytes, std::size_t size) {
        to.putBytes({bytes, size});
    };
    if (!file.params.indexed) {
        switch (file.params.coding) {
        case STileFilCoding::Bilevel:
            return write(bilevel, WriteBilevel);
        case STileFilCoding::Raw:
            return write(raw, writeRaw);
        case STileFilCoding::Delta:
            return write(delta, WriteDelta);
        case STileFilCoding::Default:
        case STileFilCoding::Runs:
            break;
        }
    }
    // Runs, unless they take more room than the pixels; differences are what the compression likes better.
    const bool compressed = file.params.flags.has(STileFilFlag::Compressed);
    const std::size_t limit = file.params.indexed ? npos : compressed ? 19 * count / 20 : count;
    const std::size_t before = block.bytes().size();
    if (1 + 2 * LeastRuns(pixels, count) <= limit) {
        write(runs, WriteRuns);
        if (block.bytes().size() - before <= limit) return true;
        block.cutAt(before);
    }
    return compressed ? write(delta, WriteDelta) : write(raw, writeRaw);
}

bool STileFil_ReadTileChan(STileFil& file, STileFilTile& tile, std::size_t channel) {
    STileFilBlock& block = file.block;
    const std::uint8_t record = block.getByte();
    if (block.cut()) return false;
    if (record == allBackground || record == oneValue) {
        tile.values[channel] = record == oneValue ? block.getByte() : file.background();
        return !block.cut();
    }
    if (file.params.indexed ? record != runs : record > delta) return false;
    tile.uniform.remove(channel);
    std::uint8_t* pixels = STileFil_FillPixels(tile, channel);
    constexpr decltype(&ReadRaw) readers[] = {nullptr, ReadBilevel, ReadRuns, ReadRaw, ReadDelta};
    return readers[record](block, pixels, file.tilePixels());
}

void STileFil_CountLevels(STileFil& file, const STileFilTile& tile, const ChannelSet& channels,
                          std::int64_t sign) {
    const std::size_t count = file.tilePixels();
    for (std::size_t c = 0; c < file.counts.size(); ++c) {
        if (!channels.has(c)) continue;
        STileFilCounts levels = {};
        if (tile.uniform.has(c)) {
            levels[tile.values[c]] = static_cast<std::int64_t>(count);
        } else {
            const std::uint8_t* pixels = STileFil_Pixels(tile, c);
            for (std::size_t i = 0; i < count; ++i) ++levels[pixels[i]];
        }
        for (std::size_t level = 0; level < levels.size(); ++level) {
            const auto stored = IsBilevel(file) ? Level(static_cast<std::uint8_t>(level)) : level;
            file.counts[c][stored] += sign * levels[level];
        }
    }
}
