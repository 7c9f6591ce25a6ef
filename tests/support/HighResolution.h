// High-resolution lines made up at random, and what they show.
#pragma once

#include "image/linework/ShrScan.h"

#include <random>
#include <variant>
#include <vector>

using HRPixel = std::variant<std::int32_t, ShrScanBitmapPixel, ShrScanComplexPixel>;
using HRLine = std::vector<HRPixel>;

// Runs of up to so many pixels and edges between them, in 20 colours; own colours have 4 channels.
inline HRLine RandomHRLine(std::mt19937& random, std::size_t length, std::size_t longest = 5) {
    const auto index = [&] { return static_cast<std::uint16_t>(random() % 20); };
    HRLine line;
    while (line.size() < length) {
        const SHypColPixel colour = {std::uint8_t(random()), 2, 3, std::uint8_t(random())};
        if (const auto kind = random() % 4; kind == 0) {
            line.push_back(
                ShrScanBitmapPixel{std::uint64_t{random()} << 32 | random(), index(), index(), colour});
        } else if (kind == 1) {
            ShrScanComplexPixel pixel{.colour = colour};
            for (auto& each : pixel.indices) each = index();
            line.push_back(pixel);
        } else {
            line.insert(line.end(), std::min(1 + random() % longest, length - line.size()),
                        std::int32_t{index()});
        }
    }
    return line;
}

inline void AppendHRLine(ShrScan* scan, const HRLine& line) {
    for (const HRPixel& pixel : line) {
        if (pixel.index() == 0) ShrScan_AppendSimpleRun(scan, 1, std::uint16_t(std::get<0>(pixel)));
        if (pixel.index() == 1) ShrScan_AppendBitmapPixel(scan, std::get<1>(pixel));
        if (pixel.index() == 2) ShrScan_AppendComplexPixel(scan, std::get<2>(pixel));
    }
}

inline Owned<ShrScan> HRScanOf(const HRLine& line, bool withRuns = false) {
    auto scan = ShrScan_Create(std::ssize(line), withRuns);
    scan->lutCount = 20;
    AppendHRLine(scan, line);
    return scan;
}

inline HRLine HRLineOf(const ShrScan& scan) {
    HRLine line;
    for (std::size_t i = 0; i < scan.entries.size(); ++i) {
        const std::int32_t entry = scan.entries[i];
        if (ShrScan_IsSimple(entry)) {
            line.insert(line.end(), scan.lengthOf(i), entry);
        } else {
            line.push_back(entry < 0 ? HRPixel(scan.complexOf(entry)) : HRPixel(scan.bitmapOf(entry)));
        }
    }
    return line;
}

inline int IndexAt(const HRPixel& pixel, std::size_t x, std::size_t y) {
    return pixel.index() == 0   ? std::get<0>(pixel)
           : pixel.index() == 1 ? std::get<1>(pixel).at(x, y)
                                : std::get<2>(pixel).at(x, y);
}
