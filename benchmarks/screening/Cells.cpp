#include "Bench.h"

#include "screening/cells/SHlfGen.h"

namespace {

SHlfGenScreen RoundDots(std::int32_t edge, double step) {
    return {.size = {edge, edge},
            .vectors = {-step, step, step, step},
            .spot = SHlfGen_GetStdRasterFunc(SHlfGenShape::Circle, false)};
}

const Row regular("screen: a regular cell of 1200 x 1200", "a spot value for each pixel",
                  {1, "a buffer of this size is a temporary file"}, [] {
                      const SHlfGenScreen screen = RoundDots(1200, 24);
                      Compare([&] { Require(bool(SHlfGen_GenerateRaster(screen)), "a regular cell"); },
                              [&] {
                                  for (int y = 0; y < 1200; ++y)
                                      for (int x = 0; x < 1200; ++x)
                                          Keep(screen.spot(x / 600.0 - 1, y / 600.0 - 1, 1));
                              });
                  });

const Row hybrid("screen: a hybrid cell of 11,552 dots", "one of 2,888",
                 {6, "only the larger one is a temporary file"}, [] {
                     const auto generate = [](std::int32_t edge) {
                         Require(bool(SHlfGen_GenerateHybRaster(RoundDots(edge, 12),
                                                                {SHlfGenShape::Circle, 204, 0.3})),
                                 "a hybrid cell");
                     };
                     Compare([&] { generate(1824); }, [&] { generate(912); });
                 });

} // namespace
