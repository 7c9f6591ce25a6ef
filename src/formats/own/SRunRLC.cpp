#include "formats/own/SRunRLC.h"

#include "formats/common/ColourCollector.h"
#include "image/SScan.h"

#include <algorithm>

struct SRunRLC {
    ColourCollector colours;
};

void Free(SRunRLC* collector) noexcept {
    FreeRecord(collector);
}

Owned<SRunRLC> SRunRLC_CreateLUT(std::size_t channels) {
    return MakeOwned<SRunRLC>(ColourCollector(channels, 256));
}

void SRunRLC_Destroy(Owned<SRunRLC>& collector) {
    collector = nullptr;
}

void SRunRLC_GetIndex(const SScan& scan, SRunRLC* collector, std::span<std::uint8_t> indices) {
    const std::size_t entries = std::min(scan.entries, indices.size());
    if (collector) return collector->colours.IndexAll(scan, entries, indices.data());
    std::fill_n(indices.begin(), entries, 0);
}

bool SRunRLC_Overflow(const SRunRLC* collector) {
    return collector && collector->colours.misses() > 0;
}

void SRunRLC_GetLUT(const SRunRLC* collector, SImageLUT& lut, std::size_t& colours, std::size_t& channels,
                    bool& overflow) {
    colours = collector ? collector->colours.colours() : 0;
    overflow = !collector || SRunRLC_Overflow(collector);
    if (!collector) return;
    lut = collector->colours.lut();
    channels = collector->colours.channels();
}

std::size_t SRunRLC_Compress(std::span<const std::uint8_t> indices, const std::uint8_t* runLengths,
                             bool framed, std::vector<std::uint8_t>& code) {
    code.assign(framed ? 2 : 0, 0);
    for (std::size_t i = 0; i < indices.size();) {
        const std::size_t start = i++;
        while (!runLengths && i < indices.size() && indices[i] == indices[start] && i - start < 255) ++i;
        code.push_back(indices[start]);
        code.push_back(runLengths ? runLengths[start] : static_cast<std::uint8_t>(i - start));
    }
    if (framed) code.resize(code.size() + 2);
    return code.size();
}
