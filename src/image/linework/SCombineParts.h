// What the sources of the combiner share.
#pragma once

#include "colour/SGrads.h"
#include "image/SScan.h"
#include "image/ScaleImg.h"
#include "image/linework/SClassif.h"
#include "image/linework/SCntPix.h"
#include "image/linework/SCombine.h"

#include <array>
#include <optional>
#include <vector>

using SCombineLine = std::vector<std::uint8_t>; // a byte for each linework pixel

// Distances are quarters of a linework pixel, to the nearest edge of a colour that is enlarged.
struct SCombineEnlargement {
    static constexpr std::uint8_t far = 255;
    std::array<bool, 256> colours = {};
    std::int64_t unit = 0;  // linework lines per mm
    std::size_t radius = 0; // pixels; 0: there is no enlargement
    std::vector<SCombineLine> distances;
    SHypColPixel thresholds = {}; // up to this distance a pixel is white in that channel
    bool explicitThresholds = false;
    std::array<std::uint8_t, 5> levels = {}; // the thresholds to choose from
};

struct SCombine {
    SCombineParams params;
    SImageLUT table = {};
    std::array<bool, 256> transparent = {};
    std::array<bool, 256> partlyTransparent = {};
    std::size_t channels = 0;
    std::size_t factor = 0;
    std::size_t lineLength = 0;
    std::int32_t dx = 0;
    std::int32_t dy = 0;

    Owned<SScan> workLine;
    Owned<SClassif> classifier;
    Owned<ScaleImg> scaler;
    std::int32_t linesToScale = 0;

    // The oldest line first. The first "factor" ones are combined, those behind them spread into these.
    std::vector<SCombineLine> window;
    std::size_t linesMissing = 0; // for the next contone line
    SCombineEnlargement enlargement;

    std::uint32_t transparency = 0;
    std::uint32_t clipCount = 0;
    Owned<SGrads> clipGradation;
    std::optional<std::array<std::uint32_t, 256>> clipTable;

    Owned<ShrScan> hrLine;
    Owned<SCntPix> builder;
    bool hrReady = false;

    // Neighbours of one colour and distance within the block that is being mixed.
    struct Patch {
        std::uint8_t index;
        std::uint8_t distance;
        std::uint32_t count;
    };
    std::vector<Patch> patches;

    bool has(SCombineFlag flag) const { return params.flags.has(flag); }
    bool enlarges() const { return enlargement.radius > 0; }
    bool showsContone(std::uint8_t index, std::size_t channel) const {
        return transparent[index] || (table[index][channel] == 255 && has(SCombineFlag::WhiteTransparent));
    }
};

// Answers the radius: 0 when no colour is enlarged.
std::size_t SCombine_SetUpEnlargement(SCombine& combiner, std::span<const double> explicitColour);
void SCombine_MeasureDistances(SCombine& combiner); // after a line has entered the window
void SCombine_ChooseThresholds(SCombine& combiner, const SHypColPixel& contone); // for the patches

void SCombine_CombineLine(SCombine& combiner, SScan& line);
