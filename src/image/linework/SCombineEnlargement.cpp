// Chosen colours, the nearly white ones as a rule, spread into their surroundings: each ink keeps its own
// distance from them.
#include "image/linework/SCombineParts.h"

#include "base/numbers/BConvert.h"

#include <algorithm>
#include <cmath>
#include <string>

namespace {

constexpr double farthest = 10; // hundredths of a mm
constexpr std::size_t largestRadius = 32;

// By the steps in y and by 32 + those in x.
constexpr auto quarterPixels = [] {
    std::array<std::array<std::uint8_t, 2 * largestRadius + 1>, largestRadius + 1> table = {};
    for (std::size_t y = 0; y <= largestRadius; ++y) {
        std::size_t rounded = 4 * y;
        for (std::size_t x = 0; x <= largestRadius; ++x) {
            while ((2 * rounded + 1) * (2 * rounded + 1) <= 64 * (x * x + y * y)) ++rounded;
            table[y][largestRadius - x] = table[y][largestRadius + x] = static_cast<std::uint8_t>(rounded);
        }
    }
    return table;
}();

std::uint8_t Threshold(const SCombineEnlargement& enlargement, double hundredths) {
    const double quarters = std::min(hundredths, farthest) * 4 * static_cast<double>(enlargement.unit) / 100;
    return static_cast<std::uint8_t>(quarters >= 1 ? std::min(quarters + 0.5, 254.0) : 1);
}

// Tells whether there is such a colour.
bool MarkColoursNear(SCombine& combiner, const SHypColPixel& target) {
    const std::size_t channels = combiner.params.tableChannels;
    bool any = false;
    for (std::size_t i = 1; i < combiner.params.colourCount; ++i) {
        const bool near = !combiner.transparent[i] &&
                          std::equal(target.data(), target.data() + channels, combiner.table[i].data(),
                                     [](int a, int b) { return std::abs(a - b) <= 3; });
        combiner.enlargement.colours[i] = near;
        any = any || near;
    }
    return any;
}

} // namespace

std::size_t SCombine_SetUpEnlargement(SCombine& combiner, std::span<const double> explicitColour) {
    const bool isExplicit = !explicitColour.empty() && explicitColour[0] >= 0;
    if (!isExplicit && !combiner.has(SCombineFlag::Enlarge)) return 0;
    SHypColPixel target;
    target.fill(255);
    for (std::size_t c = 0; isExplicit && c < std::min(explicitColour.size(), target.size()); ++c) {
        if (explicitColour[c] < 5)
            target[c] = static_cast<std::uint8_t>(255 - int(std::max(explicitColour[c], -1e6) * 2.5599999));
    }
    if (!MarkColoursNear(combiner, target)) return 0;

    SCombineEnlargement& enlargement = combiner.enlargement;
    enlargement.unit =
        static_cast<std::int64_t>(combiner.factor) * std::max(combiner.params.ctResolution, 0) / 10;
    enlargement.radius = static_cast<std::size_t>(std::max<std::int64_t>(1, enlargement.unit / 10));
    enlargement.levels = {0, Threshold(enlargement, 1.5), Threshold(enlargement, 4),
                          Threshold(enlargement, 7.5), Threshold(enlargement, farthest)};
    return enlargement.radius;
}

void SCombine_DefineEnlargements(SCombine& combiner, std::string_view text) {
    if (!combiner.enlarges()) return;
    SCombineEnlargement& enlargement = combiner.enlargement;
    enlargement.thresholds.fill(0);
    enlargement.explicitThresholds = true;
    std::string numbers(text);
    std::ranges::replace(numbers, ',', ' ');
    text = numbers;
    for (std::uint8_t& threshold : enlargement.thresholds) {
        double hundredths = 0;
        if (!BConvert_StrToReal(text, hundredths)) break;
        threshold = Threshold(enlargement, hundredths);
    }
}

void SCombine_MeasureDistances(SCombine& combiner) {
    auto& distances = combiner.enlargement.distances;
    std::ranges::rotate(distances, distances.begin() + 1);
    std::ranges::fill(distances.back(), SCombineEnlargement::far);

    const auto& enlarged = combiner.enlargement.colours;
    const std::size_t radius = combiner.enlargement.radius, centre = combiner.factor + radius;
    for (std::size_t x = radius; x + radius < combiner.lineLength; ++x) {
        if (!enlarged[combiner.window[centre][x]]) continue;
        const auto inside = [&](std::size_t line) {
            const std::uint8_t* pixels = &combiner.window[line][x - 1];
            return enlarged[pixels[0]] && enlarged[pixels[1]] && enlarged[pixels[2]];
        };
        if (inside(centre - 1) && inside(centre) && inside(centre + 1)) {
            distances[centre][x] = 0;
            continue;
        }
        for (std::size_t line = centre - radius; line <= centre + radius; ++line) {
            const std::size_t steps = line < centre ? centre - line : line - centre;
            const std::uint8_t* fromHere = &quarterPixels[steps][largestRadius - radius];
            std::uint8_t* known = &distances[line][x - radius];
            for (std::size_t i = 0; i <= 2 * radius; ++i) known[i] = std::min(known[i], fromHere[i]);
        }
    }
}

void SCombine_ChooseThresholds(SCombine& combiner, const SHypColPixel& contone) {
    SCombineEnlargement& enlargement = combiner.enlargement;
    if (enlargement.explicitThresholds) return;
    std::array<int, 4> ink = {};
    const auto take = [&](const SHypColPixel& colour, std::size_t channels) {
        for (std::size_t c = 0; c < std::min(channels, ink.size()); ++c) ink[c] = 255 - colour[c];
    };
    for (const auto& patch : combiner.patches) {
        if (combiner.transparent[patch.index] || combiner.partlyTransparent[patch.index]) {
            take(contone, ink.size());
            break;
        }
        if (!enlargement.colours[patch.index])
            take(combiner.table[patch.index], combiner.params.tableChannels);
    }

    using Levels = std::array<std::size_t, 4>;
    const bool cyan = ink[0] > 127, magenta = ink[1] > 127, black = ink[3] > 127;
    Levels levels = magenta && (cyan || black) ? Levels{1, 2, 3, 1} : Levels{1, 1, 2, 1};
    if (cyan && ink[0] <= ink[3]) levels = magenta ? Levels{2, 3, 4, 1} : Levels{2, 1, 3, 1};
    for (std::size_t c = 0; c < levels.size(); ++c) enlargement.thresholds[c] = enlargement.levels[levels[c]];
}
