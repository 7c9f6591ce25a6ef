#include "screening/engraver/SNoScr.h"

#include "base/Near.h"
#include "containers/text/SDataIOFields.h"
#include "screening/PixelCount.h"

namespace {

void Fields(SDataIOFields& io, SNoScrScreen& s) {
    io("RESOLUTION_X", s.resolutionX);
    io("RESOLUTION_Y", s.resolutionY);
}

} // namespace

void SNoScr_Generate(SIdPoolId key, const SNoScrScreen& screen) {
    SDataIO_Generate(key, screen, Fields);
}

void SNoScr_Parse(SNoScrScreen& screen) {
    SDataIO_Parse(screen = {}, Fields);
}

bool SNoScr_ParseField(SNoScrScreen& screen, SIdPoolId key) {
    return SDataIO_TryField(key, [&](SDataIOFields& io) { Fields(io, screen); });
}

bool SNoScr_Equal(const SNoScrScreen& a, const SNoScrScreen& b) {
    return Agree(a, b, 1e-8, &SNoScrScreen::resolutionX, &SNoScrScreen::resolutionY);
}

void SNoScr_GetInputSize(std::int32_t& width, std::int32_t& height, double sizeX, double sizeY,
                         double resolutionX, double resolutionY) {
    SetPixelCounts(width, height, sizeX * resolutionX + 0.5, sizeY * resolutionY + 0.5);
}
