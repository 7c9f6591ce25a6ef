#include "engravers/mdc/SMDClgrd.h"

#include "base/messages/Messages.h"
#include "base/numbers/BConvert.h"
#include "base/process/Utility.h"
#include "base/texts/SPrintf.h"
#include "base/texts/StringOp.h"
#include "engravers/EngraverFiles.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

constinit std::uint8_t SMDClgrd_error = lgrdNone;
constinit std::int32_t SMDClgrd_errorLine = -1;

namespace {

constexpr std::size_t mostKeyPoints = 1024;
constexpr double nearness = 1e-5; // of the points of all curves

constexpr std::string_view fiberNames[] = {"CC", "HC", "XXX", "SHC"};
constexpr std::string_view fiberKey = "# FiberType: ";
constexpr std::string_view frequencyKey = "# Frequency: ";
constexpr std::string_view magnificationKeys[] = {
    "# 35KHz_MagnificationHead1: ", "# 35KHz_MagnificationHead2: ", "# 70KHz_MagnificationHead1: ",
    "# 70KHz_MagnificationHead2: "};

void SetError(SMDClgrdError code, std::int32_t line = -1) {
    SMDClgrd_error = code;
    SMDClgrd_errorLine = line;
}

void Add(SMDClgrd& gradation, const SMDClgrdKeyPoint& point) {
    const bool first = gradation.keyPoints.empty();
    if (first || point.power1 < gradation.leastPower) gradation.leastPower = point.power1;
    if (first || point.power1 > gradation.mostPower) gradation.mostPower = point.power1;
    gradation.keyPoints.push_back(point);
}

// ---- Files ----

bool BeginsWithNumber(std::string_view text) {
    return text.find_first_of(".0123456789") == 0;
}

void ReadHeaderLine(std::string_view line, SMDClgrd& gradation) {
    std::string_view last = line.substr(line.rfind(' ') + 1);
    const auto hasNumber = [&](std::string_view key) {
        return line.starts_with(key) && BeginsWithNumber(line.substr(key.size()));
    };
    if (line.starts_with(fiberKey) && !line.substr(fiberKey.size()).starts_with(' '))
        gradation.fiberType = SMDClgrd_StrToFiberType(last);
    if (hasNumber(frequencyKey)) BConvert_StrToInt(last, gradation.frequency);
    for (std::size_t i = 0; i < std::size(magnificationKeys); ++i)
        if (hasNumber(magnificationKeys[i])) BConvert_StrToReal(last, gradation.magnifications[i]);
}

bool ReadKeyPoint(std::string_view line, SMDClgrd& gradation) {
    SMDClgrdKeyPoint point;
    for (double* value : {&point.tone, &point.density, &point.power1, &point.power2})
        if (!BConvert_StrToReal(line, *value)) return false;
    if (gradation.fiberType == SMDClgrdFiberType::SHC && !BConvert_StrToReal(line, point.eta)) return false;
    if (gradation.keyPoints.size() == mostKeyPoints) return false;
    Add(gradation, point);
    return true;
}

std::string Header(const SMDClgrd& gradation, std::string_view path) {
    DateRec date;
    TimeRec time;
    Utility_GetSysDateTime(date, time);
    std::string text = SPrintf_Format("[NewBaseGradation]\r\n# FILE: %s\r\n\r\n", EngraverFiles_NameOf(path));
    text += SPrintf_Format("# Date  : %d-%d-%d\r\n", date.day, date.month, date.year);
    text += SPrintf_Format("# Time  : %02d:%02d:%02d\r\n", time.hour, time.minute, time.second);
    text += SPrintf_Format("%s%s\r\n", fiberKey, SMDClgrd_FiberTypeToStr(gradation.fiberType));
    text += "# Tension (Ts): 0.000000\r\n# Bias (B): 0.000000\r\n# Continuity (C): 0.000000\r\n"
            "# Slope Begin: 1.500000\r\n# Slope End: 1.500000\r\n# Spline Points: 50\r\n\r\n";
    for (std::size_t i = 0; i < std::size(magnificationKeys); ++i) {
        text += SPrintf_Format("%s%.6f\r\n", magnificationKeys[i], gradation.magnifications[i]);
        if (i % 2 == 1) text += "\r\n";
    }
    return text + "# %     D.O.    P1[W]   P2[W]   eta\r\n";
}

bool Save(std::string_view path, std::string_view text) {
    if (EngraverFiles_Save(path, text)) return true;
    SetError(lgrdNotWritten);
    return false;
}

// ---- Curves ----

Owned<SRGrada> NewCurve(std::string_view name, SRGradaRanges ranges) {
    Owned<SRGrada> curve = SRGrada_Create(name, ranges);
    if (!curve) curve = SRGrada_Create(name, {}); // the ranges have no width
    SRGrada_SetPtEps(*curve, nearness);
    return curve;
}

Owned<SRGrada> NewCurve(const SMDClgrd& gradation, SMDClgrdCurve kind) {
    std::string name;
    Messages_GetMsg("SMDClgrd", kind == SMDClgrdCurve::Tone ? 10 : 11, name);
    return NewCurve(name, SMDClgrd_GetRanges(gradation, kind));
}

void AddPoint(SRGrada& curve, double x, double y) {
    SRGrada_NewPoint(&curve, SRGradaProtection::X, true, x, y);
}

SRGradaPoint AddRealPoint(SRGrada& curve, SRGradaPoint point) {
    SRGrada_Normalize(&curve, point.x, point.y);
    AddPoint(curve, point.x, point.y);
    return point;
}

SRGradaPoint RealPoint(const SMDClgrdKeyPoint& point, SMDClgrdCurve kind) {
    return kind == SMDClgrdCurve::Tone ? SRGradaPoint{point.tone, point.power1}
                                       : SRGradaPoint{point.power1, point.eta};
}

std::vector<SRGradaPoint> PointsOf(SRGrada& curve) {
    std::vector<SRGradaPoint> points;
    SRGradaPoint point;
    SRGrada_FirstPoint(&curve, point);
    do {
        points.push_back(point);
    } while (SRGrada_NextPoint(&curve, point));
    return points;
}

// From a tone and a power between 0 and 1; both curves have the same range of powers.
SMDClgrdKeyPoint KeyPoint(const SRGrada& toneCurve, const SRGrada& efficiency, double tone, double power) {
    double at = power, eta = SRGrada_Value(&efficiency, power);
    SRGrada_Transform(&efficiency, at, eta);
    SRGrada_Transform(&toneCurve, tone, power);
    return {tone, 0, power, power, eta};
}

} // namespace

std::string_view SMDClgrd_FiberTypeToStr(SMDClgrdFiberType type) {
    if (type <= SMDClgrdFiberType::SHC) return fiberNames[static_cast<std::size_t>(type)];
    SetError(lgrdUnknownFiber);
    return "ftUnknown";
}

SMDClgrdFiberType SMDClgrd_StrToFiberType(std::string_view text) {
    const auto found = std::ranges::find(fiberNames, text);
    if (found != std::end(fiberNames)) return static_cast<SMDClgrdFiberType>(found - fiberNames);
    SetError(lgrdUnknownFiber);
    return SMDClgrdFiberType::CC;
}

void SMDClgrd_InitKPs(SMDClgrd& gradation) {
    SetError(lgrdNone);
    gradation.keyPoints.clear();
    Add(gradation, {0, 0, 0, 0, 1});
    Add(gradation, {100, 0, 290, 290, 0});
}

std::optional<SMDClgrd> SMDClgrd_Load(std::string_view path) {
    SetError(lgrdNone);
    std::vector<std::string> lines;
    if (!EngraverFiles_ReadLines(path, lines)) {
        SetError(lgrdNotOpened);
        return std::nullopt;
    }
    SMDClgrd gradation;
    gradation.fileName = path;
    std::int32_t number = 0;
    for (const std::string& whole : lines) {
        ++number;
        const std::string_view line = StringOp_Stripped(whole);
        if (BeginsWithNumber(line)) {
            if (ReadKeyPoint(line, gradation)) continue;
            SetError(lgrdBadKeyPoint, number);
            return gradation;
        }
        if (!gradation.keyPoints.empty()) break;
        ReadHeaderLine(line, gradation);
    }
    if (gradation.keyPoints.empty()) SetError(lgrdNoKeyPoints, number);
    return gradation;
}

bool SMDClgrd_Save(SMDClgrd& gradation, std::string_view path) {
    SetError(lgrdNone);
    std::string text = Header(gradation, path);
    for (const SMDClgrdKeyPoint& point : gradation.keyPoints) {
        text += SPrintf_Format("%.2f\t%.2f\t%.3f\t%.3f\t%.3f\t\r\n", point.tone, point.density, point.power1,
                               point.power2, point.eta);
    }
    if (!Save(path, text)) return false;
    gradation.fileName = std::string(path);
    return true;
}

SMDClgrd SMDClgrd_SubtractGrds(const SMDClgrd& a, const SMDClgrd& b) {
    SMDClgrd difference;
    for (std::size_t i = 0; i < a.keyPoints.size(); ++i) {
        const SMDClgrdKeyPoint p = a.keyPoints[i];
        const SMDClgrdKeyPoint q = i < b.keyPoints.size() ? b.keyPoints[i] : SMDClgrdKeyPoint{};
        difference.keyPoints.push_back({p.tone - q.tone, p.density - q.density, p.power1 - q.power1,
                                        p.power2 - q.power2, p.eta - q.eta});
    }
    return difference;
}

Owned<SRGrada> SMDClgrd_CvtLGrdSRGrada(const SMDClgrd& gradation, SMDClgrdCurve kind) {
    Owned<SRGrada> curve = NewCurve(gradation, kind);
    if (gradation.keyPoints.empty() || !(gradation.mostPower - gradation.leastPower >= 0.0001)) return curve;
    std::vector<SRGradaPoint> points;
    for (const SMDClgrdKeyPoint& point : gradation.keyPoints)
        points.push_back(AddRealPoint(*curve, RealPoint(point, kind)));

    // Beyond the key points the curve stays level.
    if (points.front().x > nearness) AddPoint(*curve, 0, points.front().y);
    if (1 - points.back().x > nearness) AddPoint(*curve, 1, points.back().y);
    return curve;
}

SRGradaRanges SMDClgrd_GetRanges(const SMDClgrd& gradation, SMDClgrdCurve kind) {
    if (kind == SMDClgrdCurve::Tone) return {0, 100, gradation.leastPower, gradation.mostPower};
    return {gradation.leastPower, gradation.mostPower, 0, 1};
}

SRGradaRanges SMDClgrd_GetGrdRanges(const SRGrada& curve) {
    SRGradaRanges ranges;
    SRGrada_Transform(&curve, ranges.x0, ranges.y0);
    SRGrada_Transform(&curve, ranges.x1, ranges.y1);
    return ranges;
}

void SMDClgrd_ComputeSlope(const SMDClgrd& gradation, SMDClgrdCurve kind) {
    for (std::size_t i = 1; i < gradation.keyPoints.size(); ++i) {
        const SRGradaPoint from = RealPoint(gradation.keyPoints[i - 1], kind);
        const SRGradaPoint to = RealPoint(gradation.keyPoints[i], kind);
        const double dx = to.x - from.x, dy = to.y - from.y;
        std::printf("dx = %2.6f, dy = %2.6f, slope = %2.6f\n", dx, dy, dy / dx);
    }
}

void SMDClgrd_UpdateLGrd(SMDClgrd& gradation, SRGrada& tone, const SRGrada& efficiency) {
    gradation.keyPoints.clear(); // the range of powers stays that of the curves
    for (const SRGradaPoint& point : PointsOf(tone))
        gradation.keyPoints.push_back(KeyPoint(tone, efficiency, point.x, point.y));
}

void SMDClgrd_ActualizeETAGrd(const SMDClgrd& gradation, SRGrada& tone, Owned<SRGrada>& efficiency) {
    Owned<SRGrada> curve = NewCurve(gradation, SMDClgrdCurve::Efficiency);
    const std::vector<SRGradaPoint> points = PointsOf(tone);
    for (const SRGradaPoint& point : points) AddPoint(*curve, point.y, SRGrada_Value(efficiency, point.y));
    if (const double last = points.back().y; 1 - last >= nearness)
        AddPoint(*curve, 1, SRGrada_Value(efficiency, last));
    efficiency = std::move(curve);
}

void SMDClgrd_CreateAndAddDlEntry(SMDClgrdDensList& list, double tone, double target, double measured) {
    auto place = std::ranges::lower_bound(list, tone, {}, &SMDClgrdDensity::tone);
    if (place == list.end() || place->tone - tone >= 0.001) place = list.emplace(place);
    *place = {tone, target, measured, place->flags};
}

void SMDClgrd_DestroyDlEntry(SMDClgrdDensList& list, std::size_t index) {
    if (index < list.size()) list.erase(list.begin() + static_cast<std::ptrdiff_t>(index));
}

SMDClgrdDensList SMDClgrd_LoadDensList(std::string_view path) {
    std::vector<std::string> lines;
    if (!EngraverFiles_ReadLines(path, lines)) return {};
    SMDClgrdDensList list;
    for (const std::string& whole : lines) {
        std::string_view line = StringOp_Stripped(whole);
        if (line.empty()) continue;
        double tone = 0, target = 0, measured = 0;
        for (double* value : {&tone, &target, &measured})
            if (!BConvert_StrToReal(line, *value)) return {};
        SMDClgrd_CreateAndAddDlEntry(list, tone, target, measured);
    }
    return list;
}

bool SMDClgrd_SaveDensList(std::string_view path, const SMDClgrdDensList& list) {
    SetError(lgrdNone);
    std::string text;
    for (const SMDClgrdDensity& entry : list)
        text += SPrintf_Format("%.4f %.4f %.4f\n", entry.tone, entry.target, entry.measured);
    return Save(path, text);
}

bool SMDClgrd_ComputeNewLGrd(const SMDClgrdDensList& list, Owned<SRGrada>& tone, Owned<SRGrada>& efficiency,
                             SMDClgrd& gradation) {
    if (list.empty() || !tone || !efficiency) return false;
    const double mostMeasured = std::ranges::max(list, {}, &SMDClgrdDensity::measured).measured;
    const double most = std::max(mostMeasured, std::ranges::max(list, {}, &SMDClgrdDensity::target).target);

    // The darkest patch stands for the full density, so that every target is reached.
    const auto densities = [&](std::string_view name, double SMDClgrdDensity::*value) {
        Owned<SRGrada> curve = NewCurve(name, {0, 100, 0, most});
        for (const SMDClgrdDensity& entry : list)
            AddRealPoint(*curve, {entry.tone, entry.*value == mostMeasured ? most : entry.*value});
        return curve;
    };
    const Owned<SRGrada> measured = densities("ton,ist", &SMDClgrdDensity::measured);
    const Owned<SRGrada> target = densities("ton,soll", &SMDClgrdDensity::target);

    SMDClgrd corrected;
    corrected.fileName = gradation.fileName;
    corrected.fiberType = gradation.fiberType;
    corrected.magnifications = gradation.magnifications;
    for (const SRGradaPoint& point : PointsOf(*tone)) {
        double reachedAt = 0;
        if (!SRGrada_InvValue(measured, reachedAt, SRGrada_Value(target, point.x))) return false;
        Add(corrected, KeyPoint(*tone, *efficiency, point.x, SRGrada_Value(tone, reachedAt)));
    }
    gradation = std::move(corrected);
    tone = SMDClgrd_CvtLGrdSRGrada(gradation, SMDClgrdCurve::Tone);
    efficiency = SMDClgrd_CvtLGrdSRGrada(gradation, SMDClgrdCurve::Efficiency);
    return true;
}
