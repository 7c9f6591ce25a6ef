#include "image/ScalQImg.h"

#include "base/messages/Messages.h"
#include "image/SScan.h"
#include "std/base/libbase/WideVectors.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>
#include <vector>

constinit ScalQImgError ScalQImg_scimError = ScalQImgError::None;

namespace {

constexpr std::size_t largestFactor = 32;
constexpr std::uint32_t wholePixel = 8; // weights of averages are eighths, those of interpolations 128ths

enum class Kind : std::uint8_t { Pick, Average, Interpolate };

// How the target's pixels, or rows, are made of the source's. The last source pixel that one needs completes
// it.
//
// An average takes the rest of the source pixel that completed its neighbour, all of those between and its
// share of its own last one. An interpolation takes the source pixel and the one before.
struct Axis {
    Kind kind = Kind::Pick;
    std::size_t source = 0;
    std::size_t target = 0;

    // For each pixel of the target.
    std::vector<std::uint32_t> last{};
    std::vector<std::uint16_t> before{};
    std::vector<std::uint16_t> own{};
    std::uint32_t inverse = 0; // of an average's weights

    void add(std::size_t pixel, std::uint32_t weightBefore, std::uint32_t weight) {
        last.push_back(static_cast<std::uint32_t>(pixel));
        if (kind == Kind::Pick) return;
        before.push_back(static_cast<std::uint16_t>(weightBefore));
        own.push_back(static_cast<std::uint16_t>(weight));
    }
};

bool Fail(ScalQImgError code) {
    ScalQImg_scimError = code;
    Messages_Error("ScalQImg", static_cast<std::uint32_t>(code));
    return false;
}

// Sums are at most 255 times the weights, whose sum is at most 256: the quotient is exact.
std::uint8_t Divide(std::uint32_t sum, std::uint32_t inverse) {
    return static_cast<std::uint8_t>(sum * inverse >> 24);
}
std::uint32_t InverseOf(std::uint32_t weights) {
    return ((1u << 24) + weights - 1) / weights;
}

void MakeSmaller(Axis& axis) {
    const double factor = static_cast<double>(axis.source) / static_cast<double>(axis.target);
    const auto weights = static_cast<std::uint32_t>(wholePixel * factor + 0.9999);
    std::uint32_t taken = 0, rest = 0;
    for (std::size_t s = 0; s < axis.source; ++s) {
        const double end = static_cast<double>(s + 1) / factor;
        const auto completed = static_cast<std::size_t>(end + 0.000001);
        if (axis.last.size() == completed) {
            taken += wholePixel;
            continue;
        }
        axis.add(s, rest, weights - taken);
        taken = rest = static_cast<std::uint32_t>((end - static_cast<double>(completed)) * wholePixel);
    }
    if (axis.kind == Kind::Average) axis.inverse = InverseOf(weights);
}

void PickForMore(Axis& axis) {
    const double factor = static_cast<double>(axis.source) / static_cast<double>(axis.target);
    std::size_t s = 0;
    for (std::size_t t = 0; t < axis.target; ++t) {
        axis.add(s, 0, 0);
        const auto next = static_cast<std::size_t>(static_cast<double>(t + 1) * factor + 0.00001);
        if (next > s && s + 1 < axis.source) ++s;
    }
}

void Interpolate(Axis& axis) {
    const double distance = static_cast<double>(axis.source - 1) / static_cast<double>(axis.target - 1);
    std::size_t right = axis.source > 1 ? 1 : 0;
    for (std::size_t t = 0; t < axis.target; ++t) {
        const double place = (static_cast<double>(t) + 0.00001) * distance;
        if (place > static_cast<double>(right) && right + 1 < axis.source) ++right;
        const double share = std::clamp(1 - (place - (static_cast<double>(right) - 1)), 0.0, 1.0);
        const auto before = static_cast<std::uint32_t>(share * 128);
        axis.add(right, before, 128 - before);
    }
}

bool Prepare(Axis& axis, bool smooth) {
    const bool smaller = axis.source > axis.target;
    const std::size_t least = std::min(axis.source, axis.target);
    if (smooth && std::max(axis.source, axis.target) > least * largestFactor) {
        return Fail(ScalQImgError::WrongFactor);
    }
    if (smooth && axis.source != axis.target) axis.kind = smaller ? Kind::Average : Kind::Interpolate;
    axis.last.reserve(axis.target);
    if (smaller) {
        MakeSmaller(axis);
    } else if (axis.kind == Kind::Interpolate) {
        Interpolate(axis);
    } else {
        PickForMore(axis);
    }
    return true;
}

void PickPixels(const Axis& axis, const std::uint8_t* source, std::uint8_t* __restrict target) {
    const std::uint32_t* last = axis.last.data();
    for (std::size_t t = 0; t < axis.target; ++t) target[t] = source[last[t]];
}

void BlendPixels(const Axis& axis, const std::uint8_t* source, std::uint8_t* __restrict target) {
    const std::uint32_t* last = axis.last.data();
    const std::uint16_t* before = axis.before.data();
    for (std::size_t t = 0; t < axis.target; ++t) {
        const int left = source[last[t] - 1], right = source[last[t]];
        target[t] = static_cast<std::uint8_t>((right * 128 + (left - right) * before[t]) >> 7);
    }
}

void AveragePixels(const Axis& axis, const std::uint8_t* source, std::uint8_t* __restrict target) {
    const std::uint32_t* last = axis.last.data();
    std::size_t s = 0;
    std::uint32_t completing = 0;
    for (std::size_t t = 0; t < axis.target; ++t) {
        std::uint32_t whole = 0;
        for (; s < last[t]; ++s) whole += source[s];
        const std::uint32_t rest = completing * axis.before[t];
        completing = source[s++];
        target[t] = Divide(rest + whole * wholePixel + completing * axis.own[t], axis.inverse);
    }
}

void ScaleRow(const Axis& axis, const std::uint8_t* source, std::uint8_t* target) {
    if (axis.source == axis.target) {
        std::memcpy(target, source, axis.target);
    } else if (axis.source == 1) {
        std::memset(target, *source, axis.target);
    } else if (axis.kind == Kind::Pick) {
        PickPixels(axis, source, target);
    } else if (axis.kind == Kind::Interpolate) {
        BlendPixels(axis, source, target);
    } else {
        AveragePixels(axis, source, target);
    }
}

// Whole rows, with one weight for each.
WIDE_VECTORS void BlendRows(const std::uint8_t* older, const std::uint8_t* newest,
                            std::uint8_t* __restrict target, std::size_t count, std::uint16_t before,
                            std::uint16_t own) {
    for (std::size_t i = 0; i < count; ++i) {
        const auto sum = static_cast<std::uint16_t>(older[i] * before + newest[i] * own);
        target[i] = static_cast<std::uint8_t>(sum >> 7);
    }
}
WIDE_VECTORS void AverageRows(const std::uint16_t* sums, const std::uint8_t* newest,
                              std::uint8_t* __restrict target, std::size_t count, std::uint16_t own,
                              std::uint32_t inverse) {
    for (std::size_t i = 0; i < count; ++i)
        target[i] = Divide(static_cast<std::uint16_t>(sums[i] + newest[i] * own), inverse);
}
WIDE_VECTORS void AddRow(std::uint16_t* __restrict sums, const std::uint8_t* row, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i)
        sums[i] = static_cast<std::uint16_t>(sums[i] + row[i] * wholePixel);
}
WIDE_VECTORS void BeginSums(std::uint16_t* __restrict sums, const std::uint8_t* row, std::size_t count,
                            std::uint16_t weight) {
    for (std::size_t i = 0; i < count; ++i) sums[i] = static_cast<std::uint16_t>(row[i] * weight);
}

} // namespace

struct ScalQImg {
    bool nearest = false;
    Axis x{};
    Axis y{};
    std::size_t channels = 0;

    // Rows of the target's width, one channel behind the other.
    std::vector<std::uint8_t> newest{};
    std::vector<std::uint8_t> older{}; // the one before, for interpolations
    std::vector<std::uint16_t> sums{}; // of the rows before, for averages
    std::vector<std::uint8_t> runs{};  // lengths of the runs whose colours the newest row has
    std::size_t runCount = 0;          // 0: pixels
    std::size_t put = 0;               // source rows
    std::size_t made = 0;              // target rows that were taken
    bool ready = false;

    bool completes(std::size_t row) const { return made < y.target && y.last[made] == row; }
};

namespace {

// The colours that nearest scaling picks, in runs of at most 255 pixels.
void ScaleRuns(ScalQImg& stage, const SScan& scan) {
    const std::uint8_t* lengths = scan.rChannel;
    const std::size_t width = stage.x.target;
    std::size_t run = 0, end = lengths[0];
    stage.runCount = 0;
    for (std::size_t t = 0; t < width; ++t) {
        while (stage.x.last[t] >= end && run + 1 < scan.entries) end += lengths[++run];
        bool same = stage.runCount > 0 && stage.runs[stage.runCount - 1] < 255;
        for (std::size_t c = 0; same && c < stage.channels; ++c)
            same = stage.newest[c * width + stage.runCount - 1] == scan.channels[c][run];
        if (!same) {
            for (std::size_t c = 0; c < stage.channels; ++c)
                stage.newest[c * width + stage.runCount] = scan.channels[c][run];
            stage.runs[stage.runCount++] = 0;
        }
        ++stage.runs[stage.runCount - 1];
    }
}

std::size_t ChannelsOf(const SScan& scan) {
    return static_cast<std::size_t>(std::max(scan.channelCount, 0));
}

bool Accepts(const ScalQImg& stage, const SScan& scan) {
    const bool runs = bool(scan.rChannel);
    const std::size_t needed = runs ? scan.entries : stage.x.source;
    const bool isRead = !ScalQImg_DontCare(stage);
    if (ChannelsOf(scan) < stage.channels || (isRead && (needed == 0 || needed > scan.allocLength))) {
        return Fail(ScalQImgError::RowTooSmall);
    }
    if (stage.ready) return Fail(ScalQImgError::RowPending);
    return !runs || stage.nearest || Fail(ScalQImgError::RunsNotNearest);
}

void MakeRow(ScalQImg& stage, std::size_t channel, std::uint8_t* target, std::size_t count) {
    const Axis& y = stage.y;
    const std::size_t at = channel * stage.x.target;
    if (y.kind == Kind::Pick) {
        std::memcpy(target, &stage.newest[at], count);
    } else if (y.kind == Kind::Interpolate) {
        BlendRows(&stage.older[at], &stage.newest[at], target, count, y.before[stage.made],
                  y.own[stage.made]);
    } else {
        AverageRows(&stage.sums[at], &stage.newest[at], target, count, y.own[stage.made], y.inverse);
    }
}

} // namespace

void Free(ScalQImg* stage) noexcept {
    FreeRecord(stage);
}

Owned<ScalQImg> ScalQImg_Create(std::int32_t sourceWidth, std::int32_t sourceHeight, std::int32_t targetWidth,
                                std::int32_t targetHeight, std::int32_t channels, ScalQImgMethod method) {
    ScalQImg_scimError = ScalQImgError::None;
    if (channels < 1) {
        Fail(ScalQImgError::NoChannels);
        return nullptr;
    }
    if (sourceWidth < 1 || sourceHeight < 1 || targetWidth < 2 || targetHeight < 2) {
        Fail(ScalQImgError::WrongSize);
        return nullptr;
    }
    const auto size = [](std::int32_t pixels) { return static_cast<std::size_t>(pixels); };
    auto stage = MakeOwned<ScalQImg>();
    stage->nearest = method == ScalQImgMethod::Nearest;
    stage->x = {.source = size(sourceWidth), .target = size(targetWidth)};
    stage->y = {.source = size(sourceHeight), .target = size(targetHeight)};
    stage->channels = size(channels);
    try {
        if (!Prepare(stage->x, !stage->nearest) || !Prepare(stage->y, !stage->nearest)) return nullptr;
        const std::size_t pixels = stage->x.target * stage->channels;
        stage->newest.resize(pixels);
        if (stage->y.kind == Kind::Interpolate) stage->older.resize(pixels);
        if (stage->y.kind == Kind::Average) stage->sums.resize(pixels);
        if (stage->nearest) stage->runs.resize(stage->x.target);
    } catch (const std::bad_alloc&) {
        OutOfMemory();
    }
    return stage;
}

void ScalQImg_Destroy(Owned<ScalQImg>& stage) {
    stage = nullptr;
}

bool ScalQImg_DontCare(const ScalQImg& stage) {
    return stage.nearest && !stage.completes(stage.put);
}

void ScalQImg_PutScan(ScalQImg& stage, const SScan& scan) {
    ScalQImg_scimError = ScalQImgError::None;
    if (!Accepts(stage, scan)) return;
    const std::size_t row = stage.put++;
    stage.ready = stage.completes(row);
    if (stage.nearest && !stage.ready) return;
    if (scan.rChannel) {
        ScaleRuns(stage, scan);
        return;
    }
    stage.runCount = 0;
    if (stage.y.kind == Kind::Interpolate) std::swap(stage.newest, stage.older);
    for (std::size_t c = 0; c < stage.channels; ++c)
        ScaleRow(stage.x, scan.channels[c], &stage.newest[c * stage.x.target]);
    if (stage.y.kind == Kind::Average && !stage.ready && stage.made < stage.y.target)
        AddRow(stage.sums.data(), stage.newest.data(), stage.sums.size());
}

bool ScalQImg_DataReady(const ScalQImg& stage) {
    return stage.ready;
}

void ScalQImg_GetScan(ScalQImg& stage, SScan& scan) {
    ScalQImg_scimError = ScalQImgError::None;
    if (!stage.ready) {
        Fail(ScalQImgError::NoRow);
        return;
    }
    const std::size_t entries = stage.runCount > 0 ? stage.runCount : stage.x.target;
    if (stage.runCount > 0 && !scan.rChannel) {
        Fail(ScalQImgError::NoRoomForRuns);
    } else if (entries > scan.allocLength || ChannelsOf(scan) < stage.channels) {
        Fail(ScalQImgError::RowTooSmall);
    } else {
        for (std::size_t c = 0; c < stage.channels; ++c) MakeRow(stage, c, scan.channels[c], entries);
        if (stage.runCount > 0) std::memcpy(scan.rChannel, stage.runs.data(), entries);
        scan.length = stage.x.target;
        scan.entries = entries;
        scan.uniChannels = {};
    }

    // Also after a failure, as callers take rows until there is none.
    ++stage.made;
    if (stage.y.kind == Kind::Average && stage.made < stage.y.target)
        BeginSums(stage.sums.data(), stage.newest.data(), stage.sums.size(), stage.y.before[stage.made]);
    stage.ready = stage.completes(stage.put - 1);
}
