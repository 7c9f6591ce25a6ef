#include "image/linework/SCombine.h"

#include "base/files/DirAcces.h"
#include "base/messages/Messages.h"
#include "colour/SGrads.h"
#include "image/SScan.h"
#include "image/linework/SCombineParts.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <utility>

constinit SCombineError SCombine_error = SCombineError::None;

namespace {

constexpr std::size_t mostWindowLines = 64;

constinit std::optional<std::uint32_t> smoothing; // of the fourth channel, 0 to 256

std::nullptr_t Fail(SCombineError code) {
    SCombine_error = code;
    Messages_Error("SCombine", 100 + static_cast<std::uint32_t>(code));
    return nullptr;
}

void FindTransparentColours(SCombine& combiner) {
    const std::size_t channels = combiner.params.tableChannels;
    combiner.transparent[0] = true;
    for (std::size_t i = 1; i < combiner.params.colourCount; ++i) {
        const SHypColPixel& colour = combiner.table[i];
        const auto whites =
            static_cast<std::size_t>(std::count(colour.data(), colour.data() + channels, 255));
        const bool white = combiner.has(SCombineFlag::WhiteTransparent);
        combiner.transparent[i] =
            (white && whites == channels) || (combiner.has(SCombineFlag::BackgroundTransparent) &&
                                              ShrScan_ColorEQ(colour, combiner.table[0], channels));
        combiner.partlyTransparent[i] = white && whites > 0;
    }
}

void Store(SCombine& combiner, const SScan* line) {
    --combiner.linesMissing;
    std::ranges::rotate(combiner.window, combiner.window.begin() + 1);
    SCombineLine& newest = combiner.window.back();
    const std::size_t length = line ? std::min({line->length, line->allocLength, newest.size()}) : 0;
    if (length > 0) std::memcpy(newest.data(), line->channels[0], length);
    std::memset(newest.data() + length, 0, newest.size() - length);
    if (combiner.enlarges()) SCombine_MeasureDistances(combiner);
}

void StoreScaled(SCombine& combiner) {
    ScaleImg_GetScan(*combiner.scaler, *combiner.workLine);
    Store(combiner, combiner.workLine);
}

void Smooth(std::uint8_t* pixels, std::size_t length, std::uint32_t strength) {
    std::uint32_t before = length > 1 ? pixels[1] : 0;
    for (std::size_t i = 2; i + 2 < length; ++i) {
        const std::uint32_t here = pixels[i];
        pixels[i] = static_cast<std::uint8_t>(
            (4 * (256 - strength) * here + strength * (before + 2 * here + pixels[i + 1])) / 1024);
        before = here;
    }
}

} // namespace

void SCombine_Body() {
    static constinit bool done = false;
    if (std::exchange(done, true)) return;
    if (std::int32_t percent = 0; DirAcces_CheckIntFlag("COMBINESMOOTH", 25, percent))
        smoothing = static_cast<std::uint32_t>(std::clamp(percent, 0, 100) * 256 / 100);
}

void Free(SCombine* combiner) noexcept {
    FreeRecord(combiner);
}

Owned<SCombine> SCombine_Create(const SCombineParams& params, const SImageLUT& colours, SScan*& workLine) {
    return SCombine_CreateEnl(params, colours, {}, workLine);
}

Owned<SCombine> SCombine_CreateEnl(const SCombineParams& params, const SImageLUT& colours,
                                   std::span<const double> enlargementColour, SScan*& workLine) {
    SCombine_Body();
    SCombine_error = SCombineError::None;
    workLine = nullptr;
    if (params.ctWidth < 1 || params.ctHeight < 1 || params.lwWidth < params.ctWidth ||
        params.lwHeight < params.ctHeight) {
        return Fail(SCombineError::LineworkTooSmall);
    }
    const bool highResolution = params.flags.has(SCombineFlag::HighResolution);
    if (highResolution && params.flags.has(SCombineFlag::Enlarge))
        return Fail(SCombineError::EnlargementWithHR);

    const std::int64_t factor = (2 * std::int64_t{params.lwWidth} + params.ctWidth) / params.ctWidth / 2;
    const std::int64_t width = factor * params.ctWidth, height = factor * params.ctHeight;
    if (std::cmp_greater(factor, highResolution ? SCntPix_mostSubPixels : mostWindowLines) ||
        std::max(width, height) > std::numeric_limits<std::int32_t>::max()) {
        return Fail(SCombineError::WindowTooLarge);
    }

    auto combiner = MakeOwned<SCombine>();
    combiner->table = colours;
    SCombineParams& own = combiner->params = params;
    own.colourCount = std::clamp<std::size_t>(own.colourCount, 1, colours.size());
    own.tableChannels = std::min(own.tableChannels, colours[0].size());
    if (own.flags.has(SCombineFlag::KeepFourthChannel)) own.channelMask |= 1 << 3;
    if (own.flags.has(SCombineFlag::Enlarge)) {
        combiner->classifier =
            SClassif_Create(own.lwWidth, own.lwHeight, combiner->table, own.tableChannels, own.colourCount);
    }
    FindTransparentColours(*combiner);
    combiner->channels = std::min(static_cast<std::size_t>(std::max(own.outChannels, 0)), own.tableChannels);
    combiner->factor = static_cast<std::size_t>(factor);
    combiner->lineLength = static_cast<std::size_t>(width);
    combiner->dx = static_cast<std::int32_t>(own.lwWidth - width);
    combiner->dy = static_cast<std::int32_t>(own.lwHeight - height);

    const std::size_t radius = SCombine_SetUpEnlargement(*combiner, enlargementColour);
    combiner->linesMissing = combiner->factor + (radius > 0 ? 2 * radius + 1 : 0);
    if (combiner->linesMissing > mostWindowLines) return Fail(SCombineError::WindowTooLarge);
    combiner->window.assign(combiner->linesMissing, SCombineLine(combiner->lineLength));
    if (radius > 0) {
        combiner->enlargement.distances.assign(combiner->linesMissing,
                                               SCombineLine(combiner->lineLength, SCombineEnlargement::far));
    }

    if (std::max(std::abs(combiner->dx), std::abs(combiner->dy)) > 3 * factor) {
        combiner->scaler = ScaleImg_Create(own.lwWidth, own.lwHeight, static_cast<std::int32_t>(width),
                                           static_cast<std::int32_t>(height), 1, ScalQImgMethod::Nearest);
        if (!combiner->scaler) return nullptr;
        combiner->linesToScale = own.lwHeight;
    }
    combiner->workLine =
        SScan_Create(1, std::max(combiner->lineLength, static_cast<std::size_t>(own.lwWidth)), false);
    if (!combiner->workLine) return nullptr;
    std::memset(combiner->workLine->channels[0], 0, combiner->workLine->allocLength);

    if (highResolution) {
        combiner->hrLine = ShrScan_Create(own.ctWidth, false);
        ShrScan_SiLUT2hrLUT(combiner->table, combiner->hrLine->lut);
        combiner->hrLine->lutCount = own.colourCount;
        combiner->builder = SCntPix_Create(combiner->factor, own.tableChannels, own.colourCount);
    }
    workLine = combiner->workLine;
    return combiner;
}

void SCombine_Destroy(Owned<SCombine>& combiner) {
    SCombine_error = SCombineError::None;
    combiner = nullptr;
}

bool SCombine_Scales(const SCombine& combiner, std::int32_t& dx, std::int32_t& dy) {
    SCombine_error = SCombineError::None;
    dx = combiner.dx;
    dy = combiner.dy;
    return bool(combiner.scaler);
}

void SCombine_SetTransparency(SCombine& combiner, std::int32_t transparency) {
    if (transparency <= 0) return;
    if (combiner.hrLine) {
        Fail(SCombineError::TransparencyWithHR);
        return;
    }
    combiner.transparency = static_cast<std::uint32_t>(std::min(transparency, 255));
}

void SCombine_SetAAClip(SCombine& combiner, std::int32_t percent) {
    combiner.clipGradation = percent == 0 ? nullptr : SGrads_Create("");
    const std::int32_t shift = std::clamp(percent, -99, 99) * 127 / 100;
    SGrads_NewPoint(combiner.clipGradation, 127 + shift, 127 - shift);
}

void SCombine_SetAAClipGrada(SCombine& combiner, std::span<const std::uint32_t> table) {
    if (table.size() >= 256) std::copy_n(table.begin(), 256, combiner.clipTable.emplace().begin());
}

void SCombine_SetAANumClip(SCombine& combiner, std::int32_t percent) {
    const auto share = static_cast<std::size_t>(std::clamp(percent, 0, 100));
    combiner.clipCount = static_cast<std::uint32_t>(share * combiner.factor * combiner.factor / 200);
}

void SCombine_PutScan(SCombine* combiner, SScan& lwLine) {
    SCombine_error = SCombineError::None;
    if (!combiner || combiner->linesMissing == 0) {
        Fail(combiner ? SCombineError::LinePending : SCombineError::NullCombiner);
        return;
    }
    SClassif_Classify(combiner->classifier, lwLine);
    if (!combiner->scaler) return Store(*combiner, &lwLine);
    // The scaler makes nothing of lines below the page, which enlargement waits for.
    if (combiner->linesToScale == 0) return Store(*combiner, nullptr);
    --combiner->linesToScale;
    ScaleImg_PutScan(*combiner->scaler, lwLine);
    if (ScaleImg_DataReady(*combiner->scaler)) StoreScaled(*combiner);
}

bool SCombine_DataReady(SCombine& combiner) {
    SCombine_error = SCombineError::None;
    while (combiner.linesMissing > 0 && combiner.scaler && ScaleImg_DataReady(*combiner.scaler))
        StoreScaled(combiner);
    return combiner.linesMissing == 0;
}

void SCombine_GetScan(SCombine* combiner, SScan& ctLine) {
    if (!combiner) {
        Fail(SCombineError::NullCombiner);
        return;
    }
    SCombine_error = combiner->linesMissing > 0 ? SCombineError::NotReady : SCombineError::None;
    if (combiner->linesMissing > 0) return;
    ShrScan_Erase(combiner->hrLine);
    if (smoothing && ctLine.channelCount > 3)
        Smooth(ctLine.channels[3], std::min(ctLine.length, ctLine.allocLength), *smoothing);
    SCombine_CombineLine(*combiner, ctLine);
    combiner->linesMissing = combiner->factor;
    combiner->hrReady = bool(combiner->hrLine);
}

ShrScan* SCombine_GetHRScanRef(SCombine* combiner) {
    const bool ready = combiner && std::exchange(combiner->hrReady, false);
    SCombine_error = ready ? SCombineError::None : SCombineError::NoHRScan;
    return ready ? combiner->hrLine.get() : nullptr;
}
