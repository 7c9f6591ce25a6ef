#include "server/Rotations.h"

#include "Bench.h"

#include "server/protocol/FVconfiguration.h"
#include "server/protocol/FVmessage.h"

#include <cstring>
#include <numeric>
#include <random>

void DrawLine(std::vector<std::uint8_t>& pixels, std::size_t line, Picture picture) {
    std::mt19937 random(line);
    for (std::size_t x = 0; x < pixels.size(); ++x) {
        const std::size_t tone = (x / 130 + line / 7) % 50;
        const bool black = picture == Picture::Noise ? random() % 2 : (x + line * 3) % 60 < tone;
        pixels[x] = static_cast<std::uint8_t>(picture == Picture::Grey ? tone * 5 : black ? 0 : 255);
    }
}

Rotation::Rotation(bool compensated) : line_(rotationPixels + rotationBeams * 7) {
    DrawLine(line_, 0, Picture::Screened);
    FVconfiguration_InitConfig(FVconfiguration_config);
    if (compensated) FVconfiguration_config.multiBeamIntensityFacBoth1 = 0.9;
    TarvBufferParameters parameters;
    parameters.size = rotationBeams * rotationPixels;
    parameters.beamCount = rotationBeams;
    parameters.bilevel = parameters.helix = true;
    parameters.circumferenceOffset = 1000;
    std::iota(parameters.beamMapping.begin(), parameters.beamMapping.end(), 0);
    Owned<FVmessage> message;
    ring_ = TarvBuffer_Create(parameters, message);
}

void Rotation::Fill() {
    for (std::size_t beam = 0; beam < rotationBeams; ++beam)
        TarvBuffer_Fill(ring_, beam, std::span(line_).subspan(beam * 7, rotationPixels));
    TarvBuffer_CompensateBeamIntensities(ring_);
    TarvBuffer_FillTarvBoxBuffer(nullptr, ring_, true);
}

namespace {

template <bool compensated> void FillOne() {
    Rotation rotation(compensated);
    std::vector<std::uint8_t> from(rotationBeams * rotationPixels, 1), to(from.size());
    Compare([&] { rotation.Fill(); }, [&] { std::memcpy(to.data(), from.data(), to.size()); });
}

const Row plain("rotation: 8 beams x 100,000 pixels filled", "memcpy of the buffer",
                {2, "every pixel is copied twice"}, FillOne<false>);
const Row compensated("rotation: the same, neighbours compensated", "memcpy of the buffer",
                      {2, "every pixel is copied twice and changed"}, FillOne<true>);

} // namespace
