// Dot layouts.
#include "screening/cells/SHybScr.h"

#include <algorithm>

namespace {

constexpr std::int32_t seed = 763949944;
constexpr std::int64_t mostPlaces = 1 << 24;

int Sign(std::int32_t value) {
    return (value > 0) - (value < 0);
}

bool IsInField(const SHybScrTemplate& layout, SHybScrIndex index) {
    return index.i >= 0 && index.i < layout.fieldWidth && index.j >= 0 &&
           index.j < (index.i < layout.cornerB.i ? layout.cornerA.j : layout.cornerB.j);
}

void ForEachMovingDot(SHybScrTemplate& layout, auto visit) {
    for (const SHybScrIndex index : layout.indices)
        if (index != SHybScrIndex{}) visit(index, layout.field[layout.place(index)]);
}

// The neighbours push a dot's place in the lattice away from them.
void BrownMotion(const SHybScrTemplate& layout, SHybScrIndex index, SHybScrDot& dot, double reach) {
    SHlfGenPoint force{};
    for (std::int32_t dj = -1; dj <= 1; ++dj) {
        for (std::int32_t di = -1; di <= 1; ++di) {
            if (di == 0 && dj == 0) continue;
            const SHybScrDot& neighbour = SHybScr_GetDot(layout, {index.i + di, index.j + dj});
            const double x = -neighbour.dx - 2 * di, y = -neighbour.dy - 2 * dj;
            force.x += x / (x * x + y * y);
            force.y += y / (x * x + y * y);
        }
    }
    dot.dx = std::clamp(dot.dx + force.x, -reach, reach);
    dot.dy = std::clamp(dot.dy + force.y, -reach, reach);
}

} // namespace

std::optional<SHybScrTemplate> SHybScr_CreateDotLayoutTemplate(SHlfGenSize size,
                                                               const STrans2DMatrix& transform) {
    SHybScrTemplate layout{.size = size, .transform = transform, .inverse = STrans2D_MatInvert2D(transform)};
    SHybScrIndex a = SHybScr_GetDotCoord(layout, size.x, 0), b = SHybScr_GetDotCoord(layout, 0, size.y);
    layout.least = {std::min(a.i, 0) + std::min(b.i, 0), std::min(a.j, 0) + std::min(b.j, 0)};
    layout.fieldWidth = std::abs(a.i) + std::abs(b.i);

    // Both upwards, and to different sides.
    if (a.j < 0) a = {-a.i, -a.j};
    if (b.j < 0) b = {-b.i, -b.j};
    if (a.j == 0 && (b.i >= 1) != (a.i < 0)) a.i = -a.i;
    if (b.j == 0 && (a.i >= 1) != (b.i < 0)) b.i = -b.i;
    layout.fieldHeight = std::max(a.j, b.j);
    if (Sign(a.i) == Sign(b.i) || std::int64_t{layout.fieldWidth} * layout.fieldHeight > mostPlaces)
        return std::nullopt;
    layout.cornerA = a.i < b.i ? a : b;
    layout.cornerB = a.i < b.i ? b : a;

    for (std::int32_t j = 0; j < layout.fieldHeight; ++j)
        for (std::int32_t i = 0; i < layout.fieldWidth; ++i)
            if (IsInField(layout, {i, j})) layout.indices.push_back({i, j});
    if (layout.indices.empty()) return std::nullopt;
    layout.field.resize(layout.place({0, layout.fieldHeight}));
    SRandom_SetSeed(layout.random, seed);
    return layout;
}

SHybScrIndex SHybScr_GetDotCoord(const SHybScrTemplate& layout, double x, double y) {
    const SHlfGenPoint p = SHlfGen_Map(layout.transform, x, y);
    return {FloorToInt((1 + p.x) / 2), FloorToInt((1 + p.y) / 2)};
}

SHybScrIndex SHybScr_NormalizeDotCoord(const SHybScrTemplate& layout, SHybScrIndex index, bool centred) {
    const SHybScrIndex a = layout.cornerA, b = layout.cornerB;
    const std::int64_t i = index.i, j = index.j, area = std::ssize(layout.indices),
                       half = centred ? area / 2 : 0;
    const std::int64_t timesA = FloorDiv(b.i * j - i * b.j + half, area);
    const std::int64_t timesB = FloorDiv(i * a.j - j * a.i + half, area);
    return {static_cast<std::int32_t>(i - timesA * a.i - timesB * b.i),
            static_cast<std::int32_t>(j - timesA * a.j - timesB * b.j)};
}

SHybScrIndex SHybScr_GetDotIndex(const SHybScrTemplate& layout, SHybScrIndex index) {
    if (IsInField(layout, index)) return index;
    const SHybScrIndex a = layout.cornerA, b = layout.cornerB;
    index = SHybScr_NormalizeDotCoord(layout, {index.i + a.i, index.j}, false);
    index.i -= a.i;
    if (index.i == layout.fieldWidth)
        index = {index.i + a.i, index.j + a.j}; // only when b points straight up
    while (!IsInField(layout, index)) {
        const SHybScrIndex corner = index.i < b.i ? a : b;
        index = {index.i - corner.i, index.j - corner.j};
    }
    return index;
}

const SHybScrDot& SHybScr_GetDot(const SHybScrTemplate& layout, SHybScrIndex index) {
    return layout.field[layout.place(SHybScr_GetDotIndex(layout, index))];
}

void SHybScr_GetDotCenter(const SHybScrTemplate& layout, SHybScrIndex index, SHlfGenPoint& displacement,
                          SHlfGenPoint& offset) {
    const SHybScrDot& dot = SHybScr_GetDot(layout, index);
    displacement = {dot.dx, dot.dy};
    offset = {};
    if (!layout.snapped) return;
    const SHlfGenPoint centre = SHlfGen_Map(layout.inverse, 2 * index.i + dot.dx, 2 * index.j + dot.dy);
    offset = {std::floor(centre.x - layout.inverse[2][0] + 0.5),
              std::floor(centre.y - layout.inverse[2][1] + 0.5)};
}

double SHybScr_GenerateRandom(SHybScrTemplate& layout) {
    return SRandom_GenerateRandom(layout.random);
}

void SHybScr_InitIrreg(SHybScrTemplate& layout, double strength) {
    const auto pixel = [&](std::size_t axis) {
        const auto& row = layout.transform[axis];
        return std::sqrt(row[0] * row[0] + row[1] * row[1]);
    };
    const double range = std::min(std::max(pixel(0), pixel(1)) * strength, 0.2);
    const auto random = [&] { return SHybScr_GenerateRandom(layout) * range - range / 2; };
    ForEachMovingDot(layout, [&](SHybScrIndex, SHybScrDot& dot) { dot = {random(), random()}; });
    layout.snapped = false;
}

void SHybScr_InitIrregPlus(SHybScrTemplate& layout, bool randomRounding) {
    const auto snap = [&](double position, double origin) {
        return std::floor(position - origin + (randomRounding ? SHybScr_GenerateRandom(layout) : 0.5)) +
               origin;
    };
    ForEachMovingDot(layout, [&](SHybScrIndex index, SHybScrDot& dot) {
        const SHlfGenPoint exact = SHlfGen_Map(layout.inverse, 2 * index.i, 2 * index.j);
        const SHlfGenPoint pixel{snap(exact.x, layout.inverse[2][0]), snap(exact.y, layout.inverse[2][1])};
        const SHlfGenPoint centre = SHlfGen_Map(layout.transform, pixel.x, pixel.y);
        dot = {centre.x - 2 * index.i, centre.y - 2 * index.j};
    });
    layout.snapped = true;
}

void SHybScr_InitDotField(SHybScrTemplate& layout) {
    const double reach = std::max(0.9 - std::fabs(layout.hybrid.minDot), 0.0);
    const auto random = [&] { return (2 * SHybScr_GenerateRandom(layout) - 1) * reach; };
    ForEachMovingDot(layout, [&](SHybScrIndex, SHybScrDot& dot) { dot = {random(), random()}; });
    for (const std::int32_t resting : {0, 1, 0, 1}) { // the fields of a chessboard in turn
        ForEachMovingDot(layout, [&](SHybScrIndex index, SHybScrDot& dot) {
            if (((index.i ^ index.j) & 1) != resting) BrownMotion(layout, index, dot, reach);
        });
    }
    for (const SHybScrIndex index : layout.indices)
        layout.field[layout.place(index)].vanishLevel = layout.hybrid.topLevel;
}

// Up to here a square around a dot meets no dot twice, and holds less than half of them.
std::int32_t SHybScr_FindMaxSearchRadius(const SHybScrTemplate& layout) {
    const auto fits = [&](std::int32_t r) {
        const SHybScrIndex corners[] = {{r, r}, {-r, r}, {r, -r}, {-r, -r}};
        return 2 * ((2 * r + 1) * (2 * r + 1) - 1) < std::ssize(layout.indices) &&
               std::ranges::all_of(corners,
                                   [&](auto c) { return SHybScr_NormalizeDotCoord(layout, c, true) == c; });
    };
    std::int32_t radius = 0;
    while (fits(radius + 1)) ++radius;
    return radius;
}
