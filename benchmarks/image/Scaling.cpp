#include "Bench.h"

#include "image/SScan.h"
#include "image/ScaleImg.h"

#include <array>
#include <cstring>

namespace {

constexpr std::int32_t side = 1024;

// All rows of an image, against looking each of its pixels up in a table: of those that are read or made,
// whichever are more.
void Scale(std::int32_t width, std::int32_t height, ScalQImgMethod method) {
    const auto source = SScan_Create(1, side, false), target = SScan_Create(1, 4 * side, false),
               wide = SScan_Create(1, 4 * side, false);
    std::array<std::uint8_t, 256> table = {};
    std::memset(source->channels[0], 100, side);
    std::size_t rows = 0;
    Compare(
        [&] {
            const auto scaler = ScaleImg_Create(side, side, width, height, 1, method);
            rows = 0;
            for (std::int32_t y = 0; y < side; ++y) {
                ScaleImg_PutScan(*scaler, *source);
                for (; ScaleImg_DataReady(*scaler); ++rows) ScaleImg_GetScan(*scaler, *target);
            }
            Require(rows == static_cast<std::size_t>(height), "rows are missing");
        },
        [&] {
            const std::size_t length = static_cast<std::size_t>(std::max(width, side));
            const std::uint8_t* pixels = wide->channels[0];
            std::uint8_t* result = target->channels[0];
            for (std::int32_t y = 0; y < std::max(height, side); ++y) {
                for (std::size_t x = 0; x < length; ++x) result[x] = table[pixels[x]];
                Keep(*result);
            }
        });
}

const Row smaller("scaling: averages of 2.5 x 2.5 pixels", "a table's values", 4,
                  [] { Scale(side * 2 / 5, side * 2 / 5, ScalQImgMethod::Smooth); });
const Row larger("scaling: interpolated to 2.5 times the size", "a table's values", 2,
                 [] { Scale(side * 5 / 2, side * 5 / 2, ScalQImgMethod::Smooth); });
const Row picked("scaling: nearest pixels, 2.5 times the size", "a table's values", 1.5,
                 [] { Scale(side * 5 / 2, side * 5 / 2, ScalQImgMethod::Nearest); });

} // namespace
