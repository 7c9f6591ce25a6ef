#include "server/qgf/SQGFHandle.h"

#include "std/base/libbase/WideVectors.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <utility>

void SQGF_DecodeByte(std::uint8_t byte, std::uint8_t& value, std::size_t& count) {
    value = byte < 128 ? 0 : 255;
    count = byte % 128 + std::size_t{1};
}

namespace {

void AddRun(SQGFWindow& window, std::size_t count, std::uint8_t value) {
    const std::size_t from = std::max(window.position, window.first);
    window.position += count;
    const std::size_t to = std::min(window.position, window.first + window.pixels.size());
    if (from < to) std::memset(&window.pixels[from - window.first], value, to - from);
}

using Sixteen [[gnu::vector_size(16)]] = std::uint8_t;

// Moved up by so many places; zeros come in front.
template <int places> Sixteen Behind(Sixteen bytes) {
    return [bytes]<int... i>(std::integer_sequence<int, i...>) {
        return __builtin_shufflevector(Sixteen{}, bytes, (16 - places + i)...);
    }(std::make_integer_sequence<int, 16>());
}

void CountRun(SQGFStatistics* statistics, std::size_t length) {
    if (statistics)
        ++(length <= 64    ? statistics->shortRuns
           : length <= 128 ? statistics->longRuns
                           : statistics->hugeRuns);
}

std::size_t RunAt(std::span<const std::uint8_t> line, std::size_t x) {
    std::size_t end = x + 1;
    while (end < line.size() && line[end] == line[x]) ++end;
    return end - x;
}

// The runs of a bilevel line, as long as there is room for the longest one: each is written half or wholly
// that long, and the next one writes over the rest. That takes a third of the time of writing each run's own
// length.
WIDE_VECTORS std::size_t ExpandWithRoom(std::span<const std::uint8_t> coded, std::span<std::uint8_t> pixels,
                                        std::size_t& position) {
    constexpr std::size_t half = 64;
    std::size_t run = 0, at = position;
    for (; run < coded.size() && at + 2 * half <= pixels.size(); ++run) {
        std::uint8_t value;
        std::size_t count;
        SQGF_DecodeByte(coded[run], value, count);
        std::memset(&pixels[at], value, half);
        if (count > half) std::memset(&pixels[at + half], value, half);
        at += count;
    }
    position = at;
    return run;
}

} // namespace

std::size_t SQGF_BufferToScanRLC(std::span<const std::uint8_t> coded, SQGFCoding coding, SQGFWindow& window) {
    std::size_t i = 0;
    if (coding == SQGFCoding::Greyscale) {
        for (; i + 1 < coded.size() && !window.full(); i += 2)
            AddRun(window, coded[i], static_cast<std::uint8_t>(255 - coded[i + 1]));
        return i;
    }
    std::uint8_t value;
    std::size_t count;
    if (window.first == 0) i = ExpandWithRoom(coded, window.pixels, window.position);
    for (; i < coded.size() && !window.full(); ++i) {
        SQGF_DecodeByte(coded[i], value, count);
        AddRun(window, count, value);
    }
    return i;
}

// Each byte is the step from a pixel down to the next one, so a pixel is 255 less the sum of all steps up to
// it.
void SQGF_BufferToScanDelta(std::span<const std::uint8_t> coded, SQGFWindow& window) {
    const std::size_t before = std::min(window.first, coded.size());
    const std::size_t count = std::min(window.pixels.size(), coded.size() - before);
    auto sum = std::accumulate(coded.begin(), coded.begin() + before, std::uint8_t{0});
    const std::uint8_t* steps = coded.data() + before;
    std::uint8_t* pixels = window.pixels.data();
    std::size_t i = 0;
    for (; i + sizeof(Sixteen) <= count; i += sizeof(Sixteen)) {
        Sixteen sums;
        std::memcpy(&sums, steps + i, sizeof sums);
        sums += Behind<1>(sums); // each of 2 steps, then of 4, 8 and 16
        sums += Behind<2>(sums);
        sums += Behind<4>(sums);
        sums += Behind<8>(sums);
        const Sixteen result = 255 - (sums + sum);
        std::memcpy(pixels + i, &result, sizeof result);
        sum += sums[15];
    }
    for (; i < count; ++i) {
        sum += steps[i];
        pixels[i] = static_cast<std::uint8_t>(255 - sum);
    }
    window.position = before + count;
}

void SQGF_BufferToScanInv(std::span<const std::uint8_t> coded, SQGFWindow& window) {
    const std::size_t before = std::min(window.first, coded.size());
    const std::size_t count = std::min(window.pixels.size(), coded.size() - before);
    for (std::size_t i = 0; i < count; ++i)
        window.pixels[i] = static_cast<std::uint8_t>(255 - coded[before + i]);
    window.position = before + count;
}

std::size_t SQGF_ScanToBuffer(std::span<const std::uint8_t> line, std::uint8_t* coded,
                              SQGFStatistics* statistics) {
    std::uint8_t* at = coded;
    for (std::size_t x = 0; x < line.size();) {
        const std::size_t run = RunAt(line, x);
        const int kind = line[x] != 0 ? 128 : 0;
        CountRun(statistics, run);
        at = std::fill_n(at, run / 128, static_cast<std::uint8_t>(kind + 127));
        if (run % 128 != 0) *at++ = static_cast<std::uint8_t>(kind + run % 128 - 1);
        x += run;
    }
    return static_cast<std::size_t>(at - coded);
}

std::size_t SQGF_ScanToBuffer_GreyscaleRLC(std::span<const std::uint8_t> line, std::uint8_t* coded,
                                           SQGFStatistics* statistics) {
    std::uint8_t* at = coded;
    for (std::size_t x = 0; x < line.size();) {
        const std::size_t run = RunAt(line, x);
        CountRun(statistics, run);
        for (std::size_t left = run; left > 0;) {
            const std::size_t count = std::min<std::size_t>(left, 255);
            *at++ = static_cast<std::uint8_t>(count);
            *at++ = static_cast<std::uint8_t>(255 - line[x]);
            left -= count;
        }
        x += run;
    }
    return static_cast<std::size_t>(at - coded);
}

std::size_t SQGF_ScanToBuffer_GreyscaleDelta(std::span<const std::uint8_t> line, std::uint8_t* coded) {
    if (line.empty()) return 0;
    coded[0] = static_cast<std::uint8_t>(255 - line[0]);
    for (std::size_t x = 1; x < line.size(); ++x) coded[x] = static_cast<std::uint8_t>(line[x - 1] - line[x]);
    return line.size();
}

std::size_t SQGF_ScanToBuffer_GreyscaleInv(std::span<const std::uint8_t> line, std::uint8_t* coded) {
    for (std::size_t x = 0; x < line.size(); ++x) coded[x] = static_cast<std::uint8_t>(255 - line[x]);
    return line.size();
}
