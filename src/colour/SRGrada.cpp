#include "colour/SRGradaHandle.h"

#include "base/files/OutIn.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>
#include <vector>

using Points = std::vector<SRGradaPoint>;

namespace {

constexpr std::string_view blockName = "GRADATION";
constexpr std::string_view protections = "NXY";

double Unit(double value) {
    return std::clamp(value, 0.0, 1.0);
}

double ClampBetween(double value, double a, double b) {
    return std::clamp(value, std::min(a, b), std::max(a, b));
}

double Fraction(double value, double from, double to) {
    return from == to ? 0.0 : (ClampBetween(value, from, to) - from) / (to - from);
}

bool IsFixed(const SRGradaPoint& point) {
    return point.protection == SRGradaProtection::Y;
}

// The point where the segment around x ends.
std::size_t SegmentEnd(const SRGrada& curve, double x) {
    std::size_t end = 0;
    while (end + 1 < curve.points.size() && x - curve.points[end].x > curve.nearness) ++end;
    return end;
}

// The nearest fixed points before a place and from it on.
std::size_t FixedBefore(const Points& points, std::size_t place) {
    while (place-- > 0)
        if (IsFixed(points[place])) return place;
    return npos;
}
std::size_t FixedFrom(const Points& points, std::size_t place) {
    for (; place < points.size(); ++place)
        if (IsFixed(points[place])) return place;
    return npos;
}

double ClippedY(const SRGrada& curve, double x, double y) {
    if (!curve.clipsY) return y;
    const std::size_t end = SegmentEnd(curve, x);
    const std::size_t left = FixedBefore(curve.points, end), right = FixedFrom(curve.points, end);
    if (left == npos || right == npos) return y;
    return ClampBetween(y, curve.points[left].y, curve.points[right].y);
}

// Points move, but the references of the editor and of the iteration stay on theirs.
void InsertPoint(SRGrada& curve, std::size_t place, const SRGradaPoint& point) {
    curve.points.insert(curve.points.begin() + static_cast<std::ptrdiff_t>(place), point);
    if (curve.cursor != npos && curve.cursor >= place) ++curve.cursor;
    curve.current = place;
}

void ErasePoint(SRGrada& curve, std::size_t place) {
    curve.points.erase(curve.points.begin() + static_cast<std::ptrdiff_t>(place));
    if (curve.cursor != npos && curve.cursor >= place && curve.cursor > 0) --curve.cursor;
}

// What lies between two fixed points stays within their y values.
void Confine(Points& points, std::size_t left, std::size_t right) {
    if (left == npos || right == npos) return;
    for (std::size_t i = left + 1; i < right; ++i)
        points[i].y = ClampBetween(points[i].y, points[left].y, points[right].y);
}

bool GoTo(SRGrada* curve, std::size_t place, SRGradaPoint& point) {
    if (!curve || place >= curve->points.size()) return false;
    curve->cursor = place;
    point = curve->points[place];
    return true;
}

// Catmull-Rom tangents, corrected for unequal distances of the points.
double SplineValue(const Points& points, std::size_t start, double x) {
    const SRGradaPoint &p = points[start], &n = points[start + 1];
    const double h1 = n.x - p.x, d1 = n.y - p.y;
    if (h1 <= 0) return p.y; // an inverted flat part
    double h0 = h1, d0 = d1, h2 = h1, d2 = d1;
    if (start > 0) {
        h0 = p.x - points[start - 1].x;
        d0 = p.y - points[start - 1].y;
    }
    if (start + 2 < points.size()) {
        h2 = points[start + 2].x - n.x;
        d2 = points[start + 2].y - n.y;
    }
    const double t0 = 2 * h1 / (h0 + h1) * (d0 + d1) / 2;
    const double t1 = 2 * h1 / (h1 + h2) * (d1 + d2) / 2;
    const double u = (x - p.x) / h1, u2 = u * u, u3 = u2 * u;
    const double a = 3 * u2 - 2 * u3;
    return (1 - a) * p.y + a * n.y + (u3 - 2 * u2 + u) * t0 + (u3 - u2) * t1;
}

// What follows the last number of a line. FALSE: the number goes on, since "0,8" isn't 0.
bool ReadRest(FileIO file, std::string& rest) {
    OutIn_ReadString(file, rest);
    return !rest.starts_with(',') && !rest.starts_with('.');
}

bool ReadPoint(FileIO file, SRGrada& curve) {
    SRGradaPoint point;
    std::string rest;
    if (!OutIn_ReadReal(file, point.x) || !OutIn_ReadReal(file, point.y) || !ReadRest(file, rest))
        return false;
    rest.erase(0, rest.find_first_not_of(' '));
    const std::size_t letter = rest.empty() ? 0 : protections.find(StringOp_Upper(rest[0]));
    if (letter != npos) point.protection = static_cast<SRGradaProtection>(letter);
    SRGrada_NewPoint(&curve, point.protection, true, point.x, point.y);
    return true;
}

} // namespace

void Free(SRGrada* curve) noexcept {
    FreeRecord(curve);
}

Owned<SRGrada> SRGrada_Create(std::string_view name, const SRGradaRanges& ranges) {
    const double width = std::abs(ranges.x0 - ranges.x1);
    if (!(width >= 0.0001) || !std::isfinite(width) || !std::isfinite(ranges.y0 - ranges.y1)) return nullptr;
    auto curve = MakeOwned<SRGrada>();
    SRGrada_Change(curve, name, ranges);
    return curve;
}

Owned<SRGrada> SRGrada_Copy(const SRGrada* curve, std::string_view name) {
    if (!curve) return nullptr;
    auto copy = MakeOwned<SRGrada>(*curve);
    copy->cursor = npos;
    if (!UpToNul(name).empty()) copy->name.set(name);
    return copy;
}

void SRGrada_Destroy(Owned<SRGrada>& curve) {
    curve = nullptr;
}

void SRGrada_Change(SRGrada* curve, std::string_view name, const SRGradaRanges& ranges) {
    if (!curve) return;
    curve->name.set(name);
    curve->ranges = ranges;
}

void SRGrada_Inquire(const SRGrada* curve, TextOut name, SRGradaRanges& ranges) {
    name.set(curve ? curve->name.view() : "");
    ranges = curve ? curve->ranges : SRGradaRanges{};
}

void SRGrada_SetPtEps(SRGrada& curve, double distance) {
    curve.nearness = distance;
}

double SRGrada_GetPtEps(const SRGrada& curve) {
    return curve.nearness;
}

void SRGrada_Normalize(const SRGrada* curve, double& x, double& y) {
    x = curve ? Fraction(x, curve->ranges.x0, curve->ranges.x1) : 0.0;
    y = curve ? Fraction(y, curve->ranges.y0, curve->ranges.y1) : 0.0;
}

void SRGrada_Transform(const SRGrada* curve, double& x, double& y) {
    if (!curve) return;
    const SRGradaRanges& ranges = curve->ranges;
    x = (ranges.x1 - ranges.x0) * Unit(x) + ranges.x0;
    y = (ranges.y1 - ranges.y0) * Unit(y) + ranges.y0;
}

double SRGrada_Value(const SRGrada* curve, double x) {
    if (!curve) return 0.0;
    x = Unit(x);
    const Points& points = curve->points;
    std::size_t start = 0;
    while (start + 1 < points.size() && x - points[start + 1].x > curve->nearness) ++start;
    if (start + 1 >= points.size()) return 0.0;
    return ClippedY(*curve, x, Unit(SplineValue(points, start, x)));
}

bool SRGrada_InvValue(const SRGrada* curve, double& x, double y) {
    Owned<SRGrada> inverse = SRGrada_Copy(curve, "");
    double first = 0, last = 0;
    if (!SRGrada_Invert(inverse, first, last) || !(first <= y && y <= last)) return false;
    x = SRGrada_Value(inverse, y);
    return true;
}

bool SRGrada_Invert(SRGrada* curve, double& firstY, double& lastY) {
    if (!curve) return false;
    Points& points = curve->points;
    for (std::size_t i = 1; i < points.size(); ++i)
        if (points[i - 1].x > points[i].x || points[i - 1].y > points[i].y) return false;
    firstY = points.front().y;
    lastY = points.back().y;
    for (SRGradaPoint& point : points) std::swap(point.x, point.y);
    return true;
}

bool SRGrada_IsNeutral(const SRGrada* curve) {
    const auto at = [](const SRGradaPoint& point, double place) {
        return std::abs(point.x - place) < 1e-9 && std::abs(point.y - place) < 1e-9;
    };
    return !curve ||
           (curve->points.size() == 2 && at(curve->points.front(), 0) && at(curve->points.back(), 1));
}

bool SRGrada_IsFunction(const SRGrada* curve) {
    if (!curve) return false;
    const Points& points = curve->points;
    for (std::size_t i = 1; i + 1 < points.size(); ++i) {
        const double before = points[i].y - points[i - 1].y, after = points[i].y - points[i + 1].y;
        if (std::min(before, after) > curve->nearness || std::max(before, after) < -curve->nearness)
            return false;
    }
    return true;
}

void SRGrada_NewPoint(SRGrada* curve, SRGradaProtection protection, bool clip, double x, double y) {
    if (!curve || (!clip && (Unit(x) != x || Unit(y) != y))) return;
    x = Unit(x);
    y = ClippedY(*curve, x, Unit(y));
    Points& points = curve->points;
    const std::size_t place = SegmentEnd(*curve, x);
    if (std::abs(x - points[place].x) <= curve->nearness) {
        SRGradaPoint& point = points[place];
        if (IsFixed(point)) return;
        point.y = y;
        if (point.protection == SRGradaProtection::None || protection == SRGradaProtection::Y)
            point.protection = protection;
        curve->current = place;
    } else {
        InsertPoint(*curve, place, {x, y, protection});
    }
    if (!IsFixed(points[place])) return;
    curve->clipsY = true;
    Confine(points, place, FixedFrom(points, place + 1));
    Confine(points, FixedBefore(points, place), place);
}

bool SRGrada_SelectPoint(SRGrada* curve, double x, double y, double distance) {
    if (!curve) return false;
    x = Unit(x);
    std::size_t nearest = npos;
    double best = 999999.9;
    for (std::size_t i = 0; i < curve->points.size(); ++i) {
        const double away = std::hypot(curve->points[i].x - x, curve->points[i].y - y);
        if (away >= best) continue;
        best = away;
        nearest = i;
    }
    if (nearest == npos || best > std::abs(distance)) return false;
    curve->current = nearest;
    return true;
}

void SRGrada_ChangePoint(SRGrada* curve, double x, double y) {
    if (!curve || curve->current == npos) return;
    const std::size_t old = curve->current;
    SRGradaPoint point = curve->points[old];
    if (IsFixed(point)) return;
    x = Unit(x);
    y = Unit(y);
    if (point.protection == SRGradaProtection::X) {
        curve->points[old].y = ClippedY(*curve, point.x, y);
        return;
    }
    const bool followed = curve->cursor == old;
    ErasePoint(*curve, old);
    std::size_t place = SegmentEnd(*curve, x);
    const auto isNear = [&](std::size_t i) { return std::abs(x - curve->points[i].x) <= curve->nearness; };
    if (place > 0 && !isNear(place) && !isNear(place - 1)) {
        point.x = x;
    } else {
        place = old;
    }
    point.y = ClippedY(*curve, point.x, y);
    InsertPoint(*curve, place, point);
    if (followed) curve->cursor = place;
}

void SRGrada_DestroyPoint(SRGrada* curve) {
    if (!curve || curve->current == npos) return;
    const std::size_t place = curve->current;
    if (place == 0 || place + 1 >= curve->points.size() ||
        curve->points[place].protection != SRGradaProtection::None)
        return;
    ErasePoint(*curve, place);
    curve->current = place + 1 == curve->points.size() ? place - 1 : place; // never the last one
}

void SRGrada_RemoveXYprotectedPoints(SRGrada* curve) {
    if (!curve) return;
    for (SRGradaPoint& point : curve->points)
        if (IsFixed(point)) point.protection = SRGradaProtection::None;
    curve->points.front().protection = curve->points.back().protection = SRGradaProtection::X;
    curve->clipsY = false;
}

std::size_t SRGrada_NPoints(const SRGrada* curve) {
    return curve ? curve->points.size() : 0;
}

void SRGrada_FirstPoint(SRGrada* curve, SRGradaPoint& point) {
    if (!GoTo(curve, 0, point)) point = {};
}

bool SRGrada_NextPoint(SRGrada* curve, SRGradaPoint& point) {
    return curve && curve->cursor != npos && GoTo(curve, curve->cursor + 1, point);
}

bool SRGrada_PrevPoint(SRGrada* curve, SRGradaPoint& point) {
    return curve && curve->cursor != npos && GoTo(curve, curve->cursor - 1, point);
}

bool SRGrada_CurrPoint(SRGrada* curve, SRGradaPoint& point) {
    return curve && GoTo(curve, curve->current, point);
}

bool SRGrada_Save(const SRGrada* curve, FileIO file) {
    if (!curve || !file) return false;
    const SRGradaRanges& r = curve->ranges;
    std::string text = SPrintf_Format("%s\n%s\n%.7f %.7f %.7f %.7f\n%d\n", blockName, curve->name, r.x0, r.x1,
                                      r.y0, r.y1, curve->points.size());
    for (const SRGradaPoint& point : curve->points)
        text += SPrintf_Format("%.7f %.7f %c\n", point.x, point.y,
                               protections[static_cast<std::size_t>(point.protection)]);
    return OutIn_WriteString(file, text);
}

Owned<SRGrada> SRGrada_Load(FileIO file) {
    Text<255> line;
    do {
        const bool whole = OutIn_ReadString(file, line);
        StringOp_LRStrip(line);
        if (line.empty() && !whole) return nullptr;
    } while (line.empty());
    if (line != blockName) return nullptr;

    Text<256> name;
    SRGradaRanges ranges;
    std::string rest;
    std::int32_t count = 0;
    if (!OutIn_ReadString(file, name) || !OutIn_ReadReal(file, ranges.x0) ||
        !OutIn_ReadReal(file, ranges.x1) || !OutIn_ReadReal(file, ranges.y0) ||
        !OutIn_ReadReal(file, ranges.y1) || !ReadRest(file, rest) || !OutIn_ReadInt(file, count) ||
        !ReadRest(file, rest) || count < 0)
        return nullptr;
    Owned<SRGrada> curve = SRGrada_Create(name, ranges);
    for (; curve && count > 0; --count)
        if (!ReadPoint(file, *curve)) return nullptr;
    return curve;
}
