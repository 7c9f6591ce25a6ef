// Spot space and levels for all generators, and the cells whose dots are all alike.
#include "colour/SImgGrad.h"
#include "screening/cells/SHlfGenParts.h"

#include <algorithm>
#include <numeric>

namespace {

constexpr SHlfGenPoint oddOffset{0.14142135623730953, 0.3};

// A lattice of whole vectors. Its pixels repeat along a row after `period`; after `rows` rows the same ones
// come again, moved by `shift`. That strip holds each pixel of a dot once.
struct WholeLattice {
    std::int64_t x1, y1, x2, y2, det;
    std::int32_t rows, period, shift = 0;

    explicit WholeLattice(const SHlfGenVectors& v)
        : x1(static_cast<std::int64_t>(v.dX1)), y1(static_cast<std::int64_t>(v.dY1)),
          x2(static_cast<std::int64_t>(v.dX2)), y2(static_cast<std::int64_t>(v.dY2)), det(x1 * y2 - x2 * y1),
          rows(static_cast<std::int32_t>(std::gcd(y1, y2))),
          period(static_cast<std::int32_t>(std::abs(det) / rows)) {
        while ((y2 * shift - x2 * rows) % det != 0 || (x1 * rows - y1 * shift) % det != 0) ++shift;
    }

    // Of the strip's pixels, each taken at its place in the dot around the origin.
    std::vector<double> Values(const SHlfGenSampler& sampler) const {
        std::vector<double> values;
        values.reserve(static_cast<std::size_t>(std::abs(det)));
        for (std::int64_t y = 0; y < rows; ++y) {
            for (std::int64_t x = 0; x < period; ++x) {
                const std::int64_t m = FloorDiv(y2 * x - x2 * y + det / 2, det);
                const std::int64_t k = FloorDiv(x1 * y - y1 * x + det / 2, det);
                values.push_back(sampler.CalcDot(static_cast<double>(x - m * x1 - k * x2),
                                                 static_cast<double>(y - m * y1 - k * y2)));
            }
        }
        return values;
    }

    Planes Repeat(std::span<const std::uint8_t> strip, SHlfGenSize size) const {
        Planes cell(size, 1);
        for (std::int32_t y = 0; y < cell.height(); ++y) {
            const std::uint8_t* source = &strip[static_cast<std::size_t>(y % rows * period)];
            const std::int32_t start = Wrapped(-std::int64_t{y / rows} * shift, period);
            std::uint8_t* row = cell.row(y);
            const std::int32_t head = std::min(period - start, size.x);
            std::copy_n(source + start, head, row);
            std::copy_n(source, std::min(start, size.x - head), row + head);
            for (std::int32_t done = period; done < size.x; done *= 2)
                std::copy_n(row, std::min(done, size.x - done), row + done);
        }
        return cell;
    }
};

SHlfGenVectors Truncated(const SHlfGenVectors& v) {
    return {std::trunc(v.dX1), std::trunc(v.dY1), std::trunc(v.dX2), std::trunc(v.dY2)};
}

// Pixels of equal value always switch together.
SHlfGenSteps CalcSampleSteps(std::vector<double> samples, const SRGrada* gradation) {
    std::erase_if(samples, [](double value) { return !SHlfGenSampler::IsInDot(value); });
    std::ranges::sort(samples);
    SHlfGenSteps steps;
    steps.back() = SHlfGen_aboveAll;
    for (std::size_t level = 0; level < 255; ++level) {
        auto k = static_cast<std::size_t>(SHlfGen_UninkedCount(gradation, std::ssize(samples), level));
        while (k > 0 && k < samples.size() && samples[k] - samples[k - 1] < 1e-10) ++k;
        steps[level] = k == 0                ? SHlfGen_belowAll
                       : k >= samples.size() ? 2 * samples.back()
                                             : (samples[k - 1] + samples[k]) / 2;
    }
    return steps;
}

// Of the strip; empty on failure.
std::vector<std::uint8_t> IdealLevels(SHlfGenScreen screen) {
    screen.vectors = Truncated(screen.vectors);
    if (!screen.spot.function || !SHlfGen_IsLattice(screen.vectors)) return {};
    const SHlfGenSampler sampler(screen, SHlfGen_OffsetMode(screen.form, screen.hexagon, screen.wall));
    const std::vector<double> values = WholeLattice(screen.vectors).Values(sampler);
    if (sampler.failed()) return {};
    const SHlfGenSteps steps = CalcSampleSteps(values, screen.gradation);
    std::vector<std::uint8_t> levels(values.size());
    std::ranges::transform(values, levels.begin(),
                           [&](double value) { return SHlfGen_GreyLookup(steps, value); });
    return levels;
}

std::int32_t Rank(std::int32_t n, std::int32_t place) {
    constexpr std::string_view orders[] = {"adcb", "adghebcif", "aickmeogdlbjphnf",
                                           "atfpjohscudxlnimvbkwrgqye"};
    return n <= 5 ? orders[n - 2][static_cast<std::size_t>(place)] - 'a' : place;
}

} // namespace

SHlfGenOffset SHlfGen_OffsetMode(SHlfGenForm form, bool hexagon, double wall) {
    if (form != SHlfGenForm::Symmetric) return SHlfGenOffset::Odd;
    return hexagon && wall > 0 ? SHlfGenOffset::Centre : SHlfGenOffset::Corner;
}

STrans2DMatrix SHlfGen_CreateTransform(SHlfGenOffset offset, const SHlfGenVectors& v) {
    STrans2DMatrix moved = STrans2D_identityMat;
    if (offset == SHlfGenOffset::Centre) STrans2D_Translate2D(moved, 0.5, 0.5);
    if (offset == SHlfGenOffset::Odd) STrans2D_Translate2D(moved, oddOffset.x, oddOffset.y);
    return STrans2D_MatMult(
        moved, STrans2D_MatInvert2D({{{v.dX1 / 2, v.dY1 / 2, 0}, {v.dX2 / 2, v.dY2 / 2, 0}, {0, 0, 1}}}));
}

bool SHlfGen_IsLattice(const SHlfGenVectors& v) {
    const double extent = std::fabs(v.dX1) + std::fabs(v.dY1) + std::fabs(v.dX2) + std::fabs(v.dY2);
    return extent < 16000 && std::fabs(v.det()) >= std::max(1.0, extent / 16);
}

SHlfGenSampler::SHlfGenSampler(const SHlfGenScreen& screen, SHlfGenOffset offset)
    : spot_(screen.spot), special_(SHlfGen_GetSpecialSpotFunc(screen.hexagon, spot_, screen.vectors)),
      transform_(SHlfGen_CreateTransform(offset, screen.vectors)), size_(1 - screen.wall) {}

double SHlfGenSampler::CalcDot(double x, double y) const {
    SHlfGenPoint p = SHlfGen_Map(transform_, x, y);
    SHlfGen_MapToSpotSpace(p.x);
    SHlfGen_MapToSpotSpace(p.y);
    return 1 - spot_(p.x, p.y, size_);
}

double SHlfGen_Graded(const SRGrada* gradation, double coverage) {
    return SRGrada_IsNeutral(gradation) ? coverage : SRGrada_Value(gradation, coverage);
}

bool SHlfGen_LevelOfCoverage(const SRGrada* gradation, double coverage, std::int32_t& level) {
    if (!(coverage >= 0 && coverage <= 1)) return false;
    if (!SRGrada_IsNeutral(gradation) && !SRGrada_InvValue(gradation, coverage, coverage)) return false;
    level = static_cast<std::int32_t>(255 - 255 * coverage);
    return true;
}

std::int64_t SHlfGen_UninkedCount(const SRGrada* gradation, std::int64_t pixels, std::size_t level) {
    if (SRGrada_IsNeutral(gradation)) return static_cast<std::int64_t>(level) * pixels / 255;
    const double coverage = SRGrada_Value(gradation, 1 - static_cast<double>(level) / 255);
    return static_cast<std::int64_t>(static_cast<double>(pixels) * (1 - coverage) + 0.5);
}

Owned<SRGrada> SHlfGen_LoadGradation(std::string_view name) {
    const Owned<SImgGrad> curves = name.empty() ? nullptr : SImgGrad_Load(name);
    return curves ? SRGrada_Copy(SImgGrad_Ref(curves, 0), "temp") : nullptr;
}

bool SHlfGen_IsEmbeddableGradation(SRGrada* gradation) {
    SRGradaPoint point;
    SRGrada_FirstPoint(gradation, point);
    for (double before = point.y; SRGrada_NextPoint(gradation, point); before = point.y)
        if (point.y < before) return false;
    return true;
}

bool SHlfGen_IsIdealRasterRange(std::int32_t first, std::int32_t last, const SHlfGenScreen& screen) {
    std::array<bool, 256> used{};
    for (const std::uint8_t level : IdealLevels(screen)) used[level] = true;
    for (std::int32_t level = std::max(first, 1); level <= std::min(last, 255); ++level)
        if (!used[static_cast<std::size_t>(level)]) return false;
    return true;
}

Planes SHlfGen_GenerateIdealRaster(const SHlfGenScreen& screen) {
    const std::vector<std::uint8_t> levels = IdealLevels(screen);
    return levels.empty() ? Planes() : WholeLattice(screen.vectors).Repeat(levels, screen.size);
}

void SHlfGen_MakePseudoFreqRaster(Planes& cell, std::int32_t n, bool hexagon, const SHlfGenVectors& v) {
    if (n < 2) return;
    const double det = v.det();
    for (std::int32_t y = 0; y < cell.height(); ++y) {
        std::uint8_t* row = cell.row(y);
        for (std::int32_t x = 0; x < cell.width(); ++x) {
            if (row[x] < 255 - n * n) continue;
            const double p = (v.dX1 * y - v.dY1 * x) / det, q = (v.dY2 * x - v.dX2 * y) / det;
            std::int32_t i = FloorToInt(p + 0.5), j = FloorToInt(q + 0.5);
            if (hexagon) {
                const double fp = 2 * (p - i), fq = 2 * (q - j), t = std::fabs(3 * fp);
                j *= 2;
                if (t > 2 || (t > 1 && t + std::fabs(fq) > 2)) {
                    j += fq > 0 ? 1 : -1;
                    i += fp > 0;
                }
            }
            row[x] = static_cast<std::uint8_t>(254 - Rank(n, Wrapped(j, n) * n + Wrapped(i, n)));
        }
    }
}

Planes SHlfGen_GenerateCell(const SHlfGenScreen& screen, SHlfGenDisturb disturb) {
    if (SHlfGen_HasWholeVectors(screen.form)) return SHlfGen_GenerateIdealRaster(screen);
    if (!screen.spot.function || !SHlfGen_IsLattice(screen.vectors)) return {};
    const SHlfGenIrregMode mode = SHlfGen_GetIrregRasterMode();
    const bool newStyle = mode == SHlfGenIrregMode::New ||
                          (mode == SHlfGenIrregMode::NewForPlus && screen.form == SHlfGenForm::IrregularPlus);
    return newStyle ? SHlfGen_GenerateRawRaster2(screen, disturb)
                    : SHlfGen_GenerateRawRaster(screen, disturb);
}

Owned<SImagBuf> SHlfGen_GenerateRaster(const SHlfGenScreen& screen, std::int32_t subdivision) {
    if (subdivision > 15) return nullptr;
    Planes cell = SHlfGen_GenerateCell(screen, SHlfGenDisturb::Yes);
    SHlfGen_MakePseudoFreqRaster(cell, subdivision, screen.hexagon, screen.vectors);
    return cell.ToBuffer();
}

Owned<SImagBuf> SHlfGen_GenerateBinRaster(const SHlfGenScreen& screen) {
    const bool whole = SHlfGen_HasWholeVectors(screen.form);
    if (!screen.spot.function || !SHlfGen_IsLattice(screen.vectors) ||
        (whole && !SHlfGen_IsLattice(Truncated(screen.vectors))))
        return nullptr;
    const SHlfGenSampler sampler(screen, SHlfGen_OffsetMode(screen.form, screen.hexagon, screen.wall));
    const auto pixel = [](double value) -> std::uint8_t { return value >= 0.5 ? 255 : 0; };
    Planes cell;
    if (whole) {
        const WholeLattice lattice(screen.vectors);
        std::vector<std::uint8_t> strip;
        std::ranges::transform(lattice.Values(sampler), std::back_inserter(strip), pixel);
        cell = lattice.Repeat(strip, screen.size);
    } else {
        cell = Planes(screen.size, 1);
        for (std::int32_t y = 0; y < cell.height(); ++y)
            for (std::int32_t x = 0; x < cell.width(); ++x) cell.row(y)[x] = pixel(sampler.CalcDot(x, y));
    }
    return sampler.failed() ? nullptr : cell.ToBuffer();
}
