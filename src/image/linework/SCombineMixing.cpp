// One contone line from the window's blocks of factor x factor linework pixels.
#include "image/linework/SCombineParts.h"

#include <algorithm>
#include <cstring>

namespace {

// The first position from "from" on at which both differ, else "end".
std::size_t Mismatch(const std::uint8_t* a, const std::uint8_t* b, std::size_t from, std::size_t end) {
    for (const std::size_t step : {std::size_t{4096}, std::size_t{256}}) {
        while (end - from >= step && std::memcmp(a + from, b + from, step) == 0) from += step;
    }
    while (end - from >= 8 && std::memcmp(a + from, b + from, 8) == 0) from += 8;
    while (from < end && a[from] == b[from]) ++from;
    return from;
}

// Finds stretches of blocks of one colour, from left to right, and looks at every pixel once for that.
class Stretches {
public:
    explicit Stretches(const SCombine& combiner) : combiner_(combiner) {}

    std::size_t blocksFrom(std::size_t block) {
        const std::size_t start = block * combiner_.factor, length = combiner_.lineLength;
        const std::uint8_t* first = combiner_.window[0].data();
        if (ends_[0] <= start) ends_[0] = Mismatch(first, first + 1, start, length - 1) + 1;
        std::size_t end = ends_[0];
        for (std::size_t line = 1; line < combiner_.factor && end >= start + combiner_.factor; ++line) {
            if (ends_[line] <= start)
                ends_[line] = Mismatch(first, combiner_.window[line].data(), start, length);
            end = std::min(end, ends_[line]);
        }
        const std::size_t blocks = (end - start) / combiner_.factor;
        return combiner_.enlarges() ? awayFromEdges(block, blocks) : blocks;
    }

private:
    std::size_t awayFromEdges(std::size_t block, std::size_t blocks) const {
        const std::size_t factor = combiner_.factor;
        for (std::size_t i = 0; i < blocks; ++i) {
            for (std::size_t line = 0; line < factor; ++line) {
                const std::span distances(&combiner_.enlargement.distances[line][(block + i) * factor],
                                          factor);
                for (const std::uint8_t distance : distances) {
                    if (distance != 0 && distance != SCombineEnlargement::far) return i;
                }
            }
        }
        return blocks;
    }

    const SCombine& combiner_;
    // Of the first line's colour; for the other lines, of what they have in common with the first.
    std::array<std::size_t, 64> ends_ = {};
};

std::uint8_t DistanceAt(const SCombine& combiner, std::size_t line, std::size_t x) {
    return combiner.enlarges() ? combiner.enlargement.distances[line][x] : SCombineEnlargement::far;
}

void CollectPatches(SCombine& combiner, std::size_t block) {
    auto& patches = combiner.patches;
    patches.clear();
    for (std::size_t line = 0; line < combiner.factor; ++line) {
        for (std::size_t x = block * combiner.factor; x < (block + 1) * combiner.factor; ++x) {
            const std::uint8_t index = combiner.window[line][x], distance = DistanceAt(combiner, line, x);
            if (!patches.empty() && patches.back().index == index && patches.back().distance == distance) {
                ++patches.back().count;
            } else {
                patches.push_back({index, distance, 1});
            }
        }
    }
}

std::uint32_t Blend(const SCombine& combiner, std::uint32_t linework, std::uint32_t contone) {
    return (linework * (256 - combiner.transparency) + contone * combiner.transparency) >> 8;
}

std::uint32_t ContourColour(const SCombine& combiner, std::size_t channel, std::uint32_t contone) {
    std::uint32_t count = 0, sum = 0, lowest = contone, highest = contone;
    for (const auto& patch : combiner.patches) {
        const bool spread = patch.distance <= combiner.enlargement.thresholds[channel];
        if (!spread && combiner.showsContone(patch.index, channel)) continue;
        const std::uint32_t value =
            Blend(combiner, spread ? 255 : combiner.table[patch.index][channel], contone);
        count += patch.count;
        sum += patch.count * value;
        lowest = spread ? lowest : std::min(lowest, value);
        highest = spread ? 255 : std::max(highest, value);
    }
    const auto all = static_cast<std::uint32_t>(combiner.factor * combiner.factor);
    const std::uint32_t coverage = count * 255 / all;
    if (coverage == 0) return contone;

    const std::uint32_t mixed = (contone * (255 - coverage) + coverage * sum / count) / 255;
    if (combiner.clipCount > 0) {
        if (count > all - combiner.clipCount) return sum / count;
        return count > combiner.clipCount ? mixed : contone;
    }
    if (combiner.clipGradation) {
        if (channel != 3) return mixed;
        return std::clamp<std::uint32_t>(
            SGrads_Value(combiner.clipGradation, SGradsNoise::None, static_cast<std::int32_t>(mixed)), lowest,
            highest);
    }
    return combiner.clipTable ? std::clamp((*combiner.clipTable)[mixed], lowest, highest) : mixed;
}

bool IsSpreadOver(const SCombine& combiner, std::uint8_t index, std::uint8_t distance) {
    if (distance == SCombineEnlargement::far) return false;
    for (std::size_t c = 0; c < combiner.params.tableChannels; ++c) {
        if (combiner.showsContone(index, c) && distance <= combiner.enlargement.thresholds[c]) return true;
    }
    return false;
}

void AppendContourPixel(SCombine& combiner, std::size_t block, const SHypColPixel& contone) {
    const std::size_t factor = combiner.factor;
    SCntPix_Reset(combiner.builder, contone);
    for (std::size_t line = 0; line < factor; ++line) {
        for (std::size_t i = 0; i < factor; ++i) {
            const std::size_t x = block * factor + i;
            const std::uint8_t index = combiner.window[line][x];
            if (!IsSpreadOver(combiner, index, DistanceAt(combiner, line, x)))
                SCntPix_SetIndexPixel(combiner.builder, i, factor - 1 - line, index);
        }
    }
    if (ShrScanBitmapPixel bitmap; SCntPix_GetC2Pixel(combiner.builder, bitmap)) {
        ShrScan_AppendBitmapPixel(combiner.hrLine, bitmap);
    } else {
        ShrScanComplexPixel complex;
        SCntPix_GetCNPixel(combiner.builder, complex);
        ShrScan_AppendComplexPixel(combiner.hrLine, complex);
    }
}

// The channels are those that the line lets paint.
void CombineUniform(SCombine& combiner, SScan& line, std::size_t channels, std::size_t block,
                    std::size_t count) {
    const std::uint8_t index = combiner.window[0][block * combiner.factor];
    ShrScan_AppendSimpleRun(combiner.hrLine, static_cast<std::int64_t>(count),
                            combiner.transparent[index] ? 0 : index);
    for (std::size_t c = 0; c < channels; ++c) {
        if (combiner.showsContone(index, c)) continue;
        const std::uint8_t value = combiner.table[index][c];
        const std::span pixels(line.channels[c] + block, count);
        if (combiner.transparency == 0) {
            std::ranges::fill(pixels, value);
        } else {
            for (std::uint8_t& pixel : pixels)
                pixel = static_cast<std::uint8_t>(Blend(combiner, value, pixel));
        }
    }
}

void CombineMixed(SCombine& combiner, SScan& line, std::size_t channels, std::size_t block) {
    if (combiner.enlarges() || combiner.hrLine) {
        SHypColPixel contone;
        contone.fill(255);
        for (std::size_t c = 0; c < std::min(contone.size(), static_cast<std::size_t>(line.channelCount));
             ++c)
            contone[c] = line.channels[c][block];
        if (combiner.enlarges() && channels > 0) SCombine_ChooseThresholds(combiner, contone);
        if (combiner.hrLine) AppendContourPixel(combiner, block, contone);
    }
    for (std::size_t c = 0; c < channels; ++c) {
        if (c < 16 && (combiner.params.channelMask >> c & 1) != 0) continue;
        std::uint8_t& pixel = line.channels[c][block];
        pixel = static_cast<std::uint8_t>(ContourColour(combiner, c, pixel));
    }
}

} // namespace

void SCombine_CombineLine(SCombine& combiner, SScan& line) {
    const bool paints = !combiner.hrLine || !combiner.has(SCombineFlag::KeepContone);
    const std::size_t channels =
        paints ? std::min(combiner.channels, static_cast<std::size_t>(line.channelCount)) : 0;
    const std::size_t blocks =
        std::min({line.length, line.allocLength, combiner.lineLength / combiner.factor});
    for (std::size_t c = 0; c < channels; ++c) line.uniChannels.remove(c);

    Stretches stretches(combiner);
    for (std::size_t block = 0; block < blocks;) {
        std::size_t count = std::min(stretches.blocksFrom(block), blocks - block);
        if (count == 0) {
            CollectPatches(combiner, block);
            const auto isTransparent = [&](const auto& patch) { return combiner.transparent[patch.index]; };
            if (combiner.enlarges() || !std::ranges::all_of(combiner.patches, isTransparent)) {
                CombineMixed(combiner, line, channels, block++);
                continue;
            }
            count = 1;
        }
        CombineUniform(combiner, line, channels, block, count);
        block += count;
    }
}
