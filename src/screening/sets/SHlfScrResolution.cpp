// The resolution at which a set closes around the cylinder.
#include "screening/PixelCount.h"
#include "screening/sets/SHlfScrParts.h"

#include <algorithm>
#include <numeric>

namespace {

std::int64_t NearestPeriods(std::int64_t pixels, std::int64_t period) {
    return pixels / period + (pixels % period >= period / 2);
}

// The nearest count that all cells divide, or 0 when it is out of reach.
std::int32_t NearestCommonCount(const std::vector<std::int32_t>& cellSizes, std::int32_t pixels) {
    std::int64_t common = 1;
    for (const std::int64_t size : cellSizes)
        if ((common = std::lcm(common, size)) > INT32_MAX) return 0;
    const std::int64_t count = std::max<std::int64_t>((pixels + common / 2) / common, 1) * common;
    return std::abs(count - pixels) <= SHlfGen_GetMaxSize() / 2 ? static_cast<std::int32_t>(count) : 0;
}

// Is a grey value left to the remaining range?
bool LeaveRest(const std::vector<SHlfScrRange>& ranges) {
    std::int32_t next = 0;
    for (const SHlfScrRange& range : ranges) {
        if (range.first > next) break;
        next = range.last + 1;
    }
    return next <= 255;
}

bool FitAllRanges(const SHlfScr& set, double& resolution, double length) {
    const auto cellOf = [](const SHlfScrRange& range) {
        return range.descriptor.dontRaster ? 0 : range.cell.size.x;
    };
    std::vector<std::int32_t> sizes;
    for (const SHlfScrRange& range : set.ranges)
        if (const std::int32_t size = cellOf(range); size > 0) sizes.push_back(size);
    const double exact = length * resolution + 0.5;
    if (!(length > 0) || !IsPixelCount(exact)) return false;
    const auto wanted = static_cast<std::int32_t>(exact);
    std::int32_t pixels = SHlfScr_BestCircumflexPixelCount(sizes, wanted);
    if (const std::int32_t rest = set.remaining ? cellOf(*set.remaining) : 0;
        rest > 0 && (pixels <= 0 || (LeaveRest(set.ranges) && pixels % rest != 0))) {
        sizes.push_back(rest);
        std::int32_t count = NearestCommonCount(sizes, wanted);
        if (count == 0) count = SHlfScr_BestCircumflexPixelCount(sizes, wanted);
        if (count > 0) pixels = count;
    }
    if (pixels > 0) resolution = pixels / length;
    return pixels > 0;
}

} // namespace

std::uint32_t SHlfScr_AdoptResolution(std::int32_t cellSize, std::uint32_t factor, double& resolution,
                                      double length) {
    const double pixels = length * resolution + 0.5;
    if (cellSize < 1 || !(length > 0) || !IsPixelCount(pixels) || pixels < 1) return 0;
    const std::int64_t period = std::lcm<std::int64_t, std::int64_t>(cellSize, std::max(factor, 1u));
    const std::int64_t periods = NearestPeriods(static_cast<std::int64_t>(pixels), period);
    if (periods > 0) resolution = static_cast<double>(period * periods) / length;
    return static_cast<std::uint32_t>(periods);
}

std::int32_t SHlfScr_BestCircumflexPixelCount(std::span<const std::int32_t> cellSizes, std::int32_t pixels) {
    if (cellSizes.empty() || std::ranges::min(cellSizes) < 1) return -1;
    std::int64_t best = NearestPeriods(pixels, cellSizes[0]) * cellSizes[0];
    if (cellSizes.size() > 1) {
        const std::int64_t reach = SHlfGen_GetMaxSize() / 2;
        std::int64_t leastCost = INT64_MAX;
        for (std::int64_t count = pixels - reach; count <= pixels + reach; ++count) {
            std::int64_t cost = 0;
            for (const std::int64_t size : cellSizes)
                cost += count % size < size / 2 ? count % size : size - count % size;
            if (cost >= leastCost) continue;
            leastCost = cost;
            best = count;
        }
    }
    return best <= INT32_MAX ? static_cast<std::int32_t>(best) : -1;
}

bool SHlfScr_QueryResolution(const SHlfScr& set, std::uint32_t factor, double& resolutionX,
                             double& resolutionY, double length) {
    if (set.empty()) return false;
    const SHlfScrSetDescriptor& d = set.descriptor;
    resolutionX = d.resolution.x;
    resolutionY = d.resolution.y;
    const auto adopt = [&](std::int32_t cellSize) {
        return SHlfScr_AdoptResolution(cellSize, factor, resolutionX, length) > 0;
    };
    const bool adjusted = d.seamless == SHlfScrSeamless::AdjustResolution;

    if (!d.dontRaster) {
        if (const SHlfScrRange* master = SHlfScr_Master(set); adjusted && master)
            return adopt(master->cell.size.x);
        return d.seamless != SHlfScrSeamless::AllRanges || FitAllRanges(set, resolutionX, length);
    }
    if (d.engrave3D && d.description3D.mask.type != SHlfScrMaskType::None)
        return !adjusted || (set.mask && adopt(set.mask->size.x));
    return factor <= 1 || adopt(1);
}

double SHlfScr_GetPassesPerDot(double angle, double frequency, double resolution) {
    return SHlfGen_GetPassesPerDot(angle, frequency, resolution);
}

double SHlfScr_GetResYFromPasses(double angle, double frequency, double passes) {
    return SHlfGen_GetResYFromPasses(angle, frequency, passes);
}
