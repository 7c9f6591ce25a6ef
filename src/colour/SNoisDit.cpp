#include "colour/SNoisDit.h"

#include "base/numbers/SRandom.h"

#include <algorithm>
#include <array>
#include <cmath>

struct SNoisDit {
    std::int32_t multiplier = 1;
    std::int32_t divisor = 1;
    std::int32_t outMax = 1;
    SRandom_Generator random{1};
    std::size_t cursor = 0;
    std::array<std::int32_t, 31667> offsets{};

    // Once in their order, then again from somewhere in the first fifth on.
    std::int32_t next() {
        if (++cursor == offsets.size()) {
            const double fifth = static_cast<double>(offsets.size() - 1) / 5;
            cursor = static_cast<std::size_t>(SRandom_GenerateRandom(random) * fifth);
        }
        return offsets[cursor];
    }
};

void Free(SNoisDit* ditherer) noexcept {
    FreeRecord(ditherer);
}

Owned<SNoisDit> SNoisDit_Create(std::int32_t inMax, std::int32_t outMax, SNoisDitNoise noise) {
    auto ditherer = MakeOwned<SNoisDit>();
    outMax = std::max(outMax, 1);
    ditherer->divisor = std::max(inMax / outMax, 1);
    ditherer->outMax = outMax;
    const double ratio = static_cast<double>(inMax) / outMax, middle = 0.5 + inMax % outMax;
    for (std::int32_t& offset : ditherer->offsets) {
        const double random = SRandom_GenerateRandom(ditherer->random);
        const double share = noise == SNoisDitNoise::Positive ? random : 2 * random - 1;
        offset = static_cast<std::int32_t>(std::floor(share * ratio + middle));
    }
    return ditherer;
}

std::int32_t SNoisDit_ScaleAndDither(SNoisDit& ditherer, std::int32_t value) {
    return std::clamp((value + ditherer.next()) / ditherer.divisor, 0, ditherer.outMax);
}

Owned<SNoisDit> SNoisDit_CreateExact(std::int32_t inMax, std::int32_t outMax) {
    auto ditherer = MakeOwned<SNoisDit>();
    ditherer->multiplier = ditherer->outMax = outMax;
    ditherer->divisor = std::max(inMax, 1);
    for (std::int32_t& offset : ditherer->offsets)
        offset = static_cast<std::int32_t>(SRandom_GenerateRandom(ditherer->random) * ditherer->divisor);
    return ditherer;
}

std::uint32_t SNoisDit_ScaleAndDitherExact(SNoisDit& ditherer, std::uint32_t value) {
    const std::int64_t product = std::int64_t{value} * ditherer.multiplier;
    const bool up = product % ditherer.divisor > ditherer.next();
    return static_cast<std::uint32_t>(product / ditherer.divisor + (up ? 1 : 0));
}

void SNoisDit_Destroy(Owned<SNoisDit>& ditherer) {
    ditherer = nullptr;
}
