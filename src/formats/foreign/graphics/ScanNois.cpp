#include "formats/foreign/graphics/ScanNois.h"

#include "base/numbers/SRandom.h"
#include "std/base/libbase/WideVectors.h"

#include <algorithm>
#include <cmath>

struct ScanNois {
    std::array<std::int16_t, 65536> values;
    std::size_t position;
};

namespace {

WIDE_VECTORS void Add(const std::int16_t* __restrict values, std::uint8_t* __restrict bytes,
                      std::size_t count) {
    for (std::size_t i = 0; i < count; ++i)
        bytes[i] = static_cast<std::uint8_t>(std::clamp(bytes[i] + values[i], 0, 255));
}

} // namespace

void Free(ScanNois* noise) noexcept {
    FreeRecord(noise);
}

Owned<ScanNois> ScanNois_Create(ScanNoisKind kind, double amplitude) {
    auto noise = MakeOwned<ScanNois>();
    const double range = amplitude / 100 * 255;
    for (std::int16_t& value : noise->values) {
        const double drawn = kind == ScanNoisKind::Gaussian
                                 ? std::floor(1 - SRandom_NRandom(0, range / 6))
                                 : std::floor(SRandom_Random() * range) - std::floor(range / 2);
        value = static_cast<std::int16_t>(std::fmin(std::fmax(drawn, -255), 255)); // more can't show
    }
    return noise;
}

void ScanNois_Destroy(Owned<ScanNois>& noise) {
    noise = nullptr;
}

void ScanNois_AddNoise(ScanNois* noise, SScan* scan, const ChannelSet& channels) {
    if (!noise || !scan || !scan->eightBit) return;
    for (std::size_t c = 0; std::cmp_less(c, scan->channelCount); ++c) {
        if (!channels.has(c)) continue;
        scan->uniChannels.remove(c);
        for (std::size_t done = 0; done < scan->entries;) {
            const std::size_t count = std::min(scan->entries - done, noise->values.size() - noise->position);
            Add(&noise->values[noise->position], scan->channels[c] + done, count);
            noise->position = (noise->position + count) % noise->values.size();
            done += count;
        }
    }
}
