#include "server/ruz/FLNTFHandle.h"

#include "base/messages/Messages.h"
#include "base/texts/SPrintf.h"
#include "colour/SImgGrad.h"
#include "production/FLConfig.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <string>
#include <vector>

namespace {

// Output level for each grey level.
using Gradation = std::array<std::uint8_t, 256>;

std::optional<Gradation> LoadGradation(std::string_view name) {
    SImgGradLUTs tables = {};
    SImgGrad_GetGrdLUTs(SImgGrad_Load(name), tables);
    if (!tables[0].inUse) return std::nullopt; // no such file, or one without a curve for the first channel
    return tables[0].levels;
}

std::int32_t Rounded(double value) {
    using Limits = std::numeric_limits<std::int32_t>;
    return static_cast<std::int32_t>(std::clamp<double>(value + 0.5, Limits::min(), Limits::max()));
}

// Levels before the intensity factor.
class Levels {
public:
    Levels(const FLNTFLutParams& params, const std::optional<Gradation>& gradation, bool blackLasers)
        : range_(params.IntensityRange), base_(params.BaseIntensity), gradation_(gradation),
          blackLasers_(blackLasers) {
        low_ = gradation ? 255 - (*gradation)[0] : 0;
        high_ = gradation ? 255 - (*gradation)[255] : 255;
        if (gradation && blackLasers) std::swap(low_, high_);
    }

    std::int32_t at(std::int32_t i) const {
        const std::int32_t x = blackLasers_ ? 255 - i : i;
        return range_ == FLNTFRange{} ? whole(i, x) : slice(x);
    }

private:
    std::int32_t graded(std::int32_t level) const {
        return 255 - (*gradation_)[static_cast<std::size_t>(level)];
    }

    std::int32_t whole(std::int32_t i, std::int32_t x) const {
        const std::int32_t level = gradation_ ? graded(i) : x;
        const std::int32_t least = std::min(low_, high_);
        if (least >= base_) return level;
        return Rounded(double(level - least) * (255 - base_) / (255 - least)) + base_;
    }

    // One layer of several: rises from the first to the last grey level of its range.
    std::int32_t slice(std::int32_t x) const {
        if (x >= range_.last) return high_;
        if (x < range_.first) return low_;
        const std::int32_t level = Rounded(double(x - range_.first) / (range_.last - range_.first) * 255);
        if (!gradation_) return level;
        return graded(blackLasers_ ? 255 - level : level);
    }

    FLNTFRange range_;
    std::int32_t base_;
    const std::optional<Gradation>& gradation_;
    bool blackLasers_;
    std::int32_t low_;
    std::int32_t high_;
};

FLNTFLut TableOf(const FLNTFLutParams& params, const std::optional<Gradation>& gradation, bool blackLasers) {
    const Levels levels(params, gradation, blackLasers);
    FLNTFLut table;
    for (std::int32_t i = 0; i < 256; ++i) {
        std::int32_t level = Rounded(levels.at(i) * params.IntensityFactor);
        if (FLNTF_binaryLayers) level = level > 127 ? 255 : 0;
        table[static_cast<std::size_t>(params.Inverse ? i : 255 - i)] = level;
    }
    return table;
}

std::int32_t FindLut(const std::vector<FLNTFLutEntry>& luts, const FLNTFLutParams& params) {
    const auto found = std::find_if(luts.begin(), luts.end(), [&](const FLNTFLutEntry& entry) {
        return FLNTF_EqualLutParams(entry.params, params);
    });
    return found == luts.end() ? -1 : static_cast<std::int32_t>(found - luts.begin());
}

} // namespace

bool FLNTF_EqualRanges(const FLNTFRange& a, const FLNTFRange& b) {
    return a == b;
}

bool FLNTF_EqualLuts(const FLNTFLut& a, const FLNTFLut& b) {
    return a == b;
}

bool FLNTF_EqualLutParams(const FLNTFLutParams& a, const FLNTFLutParams& b) {
    return a.Inverse == b.Inverse && a.LayerNumber == b.LayerNumber &&
           std::abs(a.IntensityFactor - b.IntensityFactor) < 1e-7 && a.IntensityRange == b.IntensityRange &&
           a.Gradation == b.Gradation;
}

bool FLNTF_GetLutParams(const FLNTFHandle* ruz, const FLNTFArea* area, FLNTFLutParams& params) {
    params = {};
    if (!ruz) return false;
    const FLNTFParams& job = ruz->params;
    const FLEngraveKindSet kinds = area ? area->params.engraveKindSet : ruz->engraveKindSet;
    if (area && area->layerNumber > 0 && kinds.has(FLEngraveKind::LayeredScreen)) {
        params.LayerNumber = area->layerNumber;
        return true;
    }
    if (!kinds.has(FLEngraveKind::Kind3D)) return false;
    params.Gradation = job.LaserGradation;
    params.Inverse = !job.NotInverse;
    params.IntensityFactor = job.LaserIntensity / 100;
    params.BaseIntensity = job.BaseIntensity;
    if (!area) return true;
    if (!area->params.Gradation.empty()) params.Gradation = area->params.Gradation;
    params.Inverse = area->params.inverse;
    params.IntensityRange = area->IntensityRange;
    params.IntensityFactor = area->params.laserIntensFac * job.LaserIntensity / 100;
    return true;
}

bool FLNTF_FillLutEntry(const FLNTFLutParams& params, FLNTFLutEntry& entry, TextOut message) {
    FLNTF_Body();
    message.set("");
    entry.params = params;
    if (params.LayerNumber > 0) { // a layered screen: as many of the highest levels as the layer's number
        for (std::int32_t i = 0; i < 256; ++i)
            entry.Lut[static_cast<std::size_t>(i)] = i > 255 - params.LayerNumber ? 255 : 0;
        return true;
    }
    std::optional<Gradation> gradation;
    if (!params.Gradation.empty() && !(gradation = LoadGradation(params.Gradation))) {
        FLNTF_error = ntfGradation;
        std::string text;
        Messages_GetMsg("FLNTF", 100, text);
        message.set(SPrintf_Format(text, params.Gradation));
        return false;
    }
    FLConfigSettings settings;
    FLConfig_LoadSettings(settings);
    entry.Lut = TableOf(params, gradation, settings.blackLasers3D);
    // While the settings can't be read, it isn't known whether black or white burns.
    if (std::string fault;
        FLConfig_GetLoadError(fault) && entry.Lut != TableOf(params, gradation, !settings.blackLasers3D)) {
        FLNTF_error = ntfWriteError;
        message.set(fault);
        return false;
    }
    return true;
}

bool FLNTF_CreateLutDir(FLNTFHandle* ruz, TextOut message) {
    message.set("");
    if (!ruz || !ruz->writable) return true;
    ruz->lutDir = nullptr;
    auto luts = std::make_unique<std::vector<FLNTFLutEntry>>();
    const auto numberOf = [&](const FLNTFArea* area, std::int32_t& number) {
        FLNTFLutParams params;
        number = 0;
        if (!FLNTF_GetLutParams(ruz, area, params)) return true;
        number = FindLut(*luts, params) + 1;
        if (number > 0) return true;
        FLNTFLutEntry entry;
        if (!FLNTF_FillLutEntry(params, entry, message)) return false;
        luts->push_back(entry);
        number = static_cast<std::int32_t>(luts->size());
        return true;
    };
    if (ruz->areaDir) {
        for (std::int32_t i = 1; i <= ruz->areaCount; ++i)
            if (FLNTFArea* area = FLNTF_AreaAt(*ruz, i); area && !numberOf(area, area->LutEntry))
                return false;
    } else if (std::int32_t number = 0; !numberOf(nullptr, number)) {
        return false;
    }
    ruz->lutDir = std::move(luts);
    return true;
}
