#include "colour/SGrads.h"

#include "base/files/OutIn.h"
#include "base/texts/SPrintf.h"
#include "colour/SNoisDit.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <string>
#include <vector>

namespace {

constexpr std::int32_t largest = 255;
constexpr std::int32_t one = 256; // the table's values are fixed-point numbers
constexpr std::int32_t mostPoints = 256;
constexpr std::string_view blockName = "GRADATION";

struct Point {
    std::int32_t x = 0;
    std::int32_t y = 0;
    bool isEnd = false; // stands where every gradation begins or ends

    bool operator==(const Point&) const = default;
};
using Table = std::array<std::int32_t, 256>;

constexpr Point firstEnd{0, 0, true}, lastEnd{largest, largest, true};

} // namespace

struct SGrads {
    std::string name{};
    std::vector<Point> points{firstEnd, lastEnd}; // by ascending x
    std::optional<std::int32_t> current{};        // the x of a point
    std::int32_t next = 0;                        // the walk goes on from here
    std::optional<Table> table{};                 // made when it is needed
    Owned<SNoisDit> ditherer{};
};

namespace {

// A Kochanek-Bartels spline without tension, continuity and bias, in whole steps of x.
Table Spline(const std::vector<Point>& points) {
    Table table = {};
    for (std::size_t i = 0; i + 1 < points.size(); ++i) {
        const Point &p = points[i], &n = points[i + 1];
        const Point &before = points[i > 0 ? i - 1 : 0], &after = points[std::min(i + 2, points.size() - 1)];
        const bool first = i == 0, last = i + 2 == points.size();
        const double width = n.x - p.x + 1, rise = n.y - p.y;
        const double widthBefore = first ? width : p.x - before.x + 1,
                     riseBefore = first ? rise : p.y - before.y;
        const double widthAfter = last ? width : after.x - n.x + 1, riseAfter = last ? rise : after.y - n.y;
        const double slope0 = width / (widthBefore + width) * (riseBefore + rise);
        const double slope1 = width / (width + widthAfter) * (rise + riseAfter);
        double u = 0;
        for (std::int32_t x = p.x; x <= n.x; ++x, u += 1 / width) {
            const double share = 3 * u * u - 2 * u * u * u;
            const double y = (1 - share) * p.y + share * n.y + (u * u * u - 2 * u * u + u) * slope0 +
                             (u * u * u - u * u) * slope1;
            table[static_cast<std::size_t>(x)] =
                static_cast<std::int32_t>(std::clamp(std::floor(one * y + 0.5), 0.0, 1.0 * largest * one));
        }
    }
    return table;
}

// The average of both directions, so that neither is preferred.
Table TableOf(const std::vector<Point>& points) {
    std::vector<Point> mirrored;
    for (auto p = points.rbegin(); p != points.rend(); ++p)
        mirrored.push_back({largest - p->x, p->y, p->isEnd});
    Table table = Spline(points);
    const Table other = Spline(mirrored);
    for (std::size_t i = 0; i < table.size(); ++i) table[i] = (table[i] + other[other.size() - 1 - i]) / 2;
    return table;
}

template <class Change> Owned<SGrads> Changed(const SGrads* gradation, std::string_view name, Change change) {
    if (!gradation) return nullptr;
    auto result = SGrads_Create(name);
    for (const Point& point : gradation->points) {
        if (point.isEnd) continue;
        const Point moved = change(point);
        SGrads_NewPoint(result, moved.x, moved.y);
    }
    return result;
}

} // namespace

void Free(SGrads* gradation) noexcept {
    FreeRecord(gradation);
}

Owned<SGrads> SGrads_Create(std::string_view name) {
    auto gradation = MakeOwned<SGrads>();
    gradation->name = UpToNul(name);
    return gradation;
}

Owned<SGrads> SGrads_Copy(const SGrads* gradation, std::string_view name) {
    return Changed(gradation, name, [](Point p) { return p; });
}

Owned<SGrads> SGrads_Invert(const SGrads* gradation, std::string_view name) {
    return Changed(gradation, name, [](Point p) { return Point{p.y, p.x}; });
}

Owned<SGrads> SGrads_Mirror(const SGrads* gradation, std::string_view name) {
    return Changed(gradation, name, [](Point p) { return Point{largest - p.x, largest - p.y}; });
}

void SGrads_Destroy(Owned<SGrads>& gradation) {
    gradation = nullptr;
}

void SGrads_Info(const SGrads* gradation, TextOut name) {
    name.set(gradation ? gradation->name : "");
}

std::uint8_t SGrads_Value(SGrads* gradation, SGradsNoise noise, std::int32_t x) {
    if (!gradation) return 0;
    if (!gradation->table) gradation->table = TableOf(gradation->points);
    const std::int32_t value = (*gradation->table)[static_cast<std::size_t>(std::clamp(x, 0, largest))];
    if (noise == SGradsNoise::None) return static_cast<std::uint8_t>(value / one);
    if (!gradation->ditherer)
        gradation->ditherer = SNoisDit_Create(largest * one, largest, SNoisDitNoise::Symmetric);
    return static_cast<std::uint8_t>(SNoisDit_ScaleAndDither(*gradation->ditherer, value));
}

void SGrads_NewPoint(SGrads* gradation, std::int32_t x, std::int32_t y) {
    if (!gradation || std::clamp(x, 0, largest) != x || std::clamp(y, 0, largest) != y) return;
    std::vector<Point>& points = gradation->points;
    const auto place = std::find_if(points.begin(), points.end(), [x](const Point& p) { return p.x >= x; });
    if (place->x != x) {
        points.insert(place, {x, y});
    } else if (place->isEnd) {
        *place = {x, y};
    } else {
        return;
    }
    gradation->current = x;
    gradation->table = std::nullopt;
}

bool SGrads_GetPoint(SGrads* gradation, std::int32_t x, std::int32_t y, double distance) {
    if (!gradation) return false;
    gradation->current = std::nullopt;
    double nearest = distance;
    for (const Point& point : gradation->points) {
        const double away = std::hypot(point.x - x, point.y - y);
        if (point.isEnd || away > nearest || (gradation->current && away == nearest)) continue;
        nearest = away;
        gradation->current = point.x;
    }
    return gradation->current.has_value();
}

void SGrads_DestroyPoint(SGrads* gradation) {
    if (!gradation || !gradation->current) return;
    std::vector<Point>& points = gradation->points;
    const auto point = std::ranges::find(points, *gradation->current, &Point::x);
    if (point->x == firstEnd.x) {
        *point = firstEnd;
    } else if (point->x == lastEnd.x) {
        *point = lastEnd;
    } else {
        points.erase(point);
    }
    gradation->current = std::nullopt;
    gradation->table = std::nullopt;
}

bool SGrads_FirstPoint(SGrads* gradation, std::int32_t& x, std::int32_t& y) {
    if (gradation) gradation->next = 0;
    return SGrads_NextPoint(gradation, x, y);
}

bool SGrads_NextPoint(SGrads* gradation, std::int32_t& x, std::int32_t& y) {
    if (!gradation) return false;
    for (const Point& point : gradation->points) {
        if (point.isEnd || point.x < gradation->next) continue;
        x = point.x;
        y = point.y;
        gradation->next = x + 1;
        return true;
    }
    return false;
}

bool SGrads_Save(const SGrads* gradation, FileIO file) {
    if (!gradation || !file) return false;
    const auto isPoint = [](const Point& point) { return !point.isEnd; };
    std::string text = SPrintf_Format("%s\n1\n%s\n%d\n", blockName, gradation->name,
                                      std::ranges::count_if(gradation->points, isPoint));
    for (const Point& point : gradation->points) {
        if (isPoint(point)) text += SPrintf_Format("%16d%16d\n", point.x, point.y);
    }
    return OutIn_WriteString(file, text);
}

Owned<SGrads> SGrads_Load(FileIO file) {
    std::string name;
    std::int32_t version = 0, count = 0;
    if (!OutIn_ReadString(file, name) || name != blockName) return nullptr;
    if (!OutIn_ReadInt(file, version) || !OutIn_ReadLn(file) || !OutIn_ReadString(file, name)) return nullptr;
    if (!OutIn_ReadInt(file, count) || count < 0 || count > mostPoints) return nullptr;
    OutIn_ReadLn(file);
    auto gradation = SGrads_Create(name);
    for (; count > 0; --count) {
        std::int32_t x = 0, y = 0;
        if (!OutIn_ReadInt(file, x) || !OutIn_ReadInt(file, y)) return nullptr;
        OutIn_ReadLn(file);
        SGrads_NewPoint(gradation, x, y);
    }
    return gradation;
}
