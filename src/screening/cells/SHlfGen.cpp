// Settings, names, and the search for a supercell.
#include "screening/cells/SHlfGen.h"

#include "base/Near.h"
#include "base/numbers/SMath.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <optional>
#include <utility>

constinit std::uint32_t SHlfGen_maxSize = 1200;
constinit std::uint32_t SHlfGen_minSize = 250;
constinit double SHlfGen_irregNoise = 1;
constinit double SHlfGen_disturbIrregStrength = 1;

namespace {

using std::numbers::pi;

constinit double anglePrecision = 0.1 / 180 * pi;
constinit double frequencyPrecision = 0.002;
constinit SHlfGenIrregMode irregMode = SHlfGenIrregMode::Default;

// No real screen comes near these; they end the searches for senseless ones.
constexpr double longestPeriod = 30000; // pixels
constexpr std::int64_t mostRings = 2000;
constexpr std::int64_t mostDotsOnAnEdge = 100000;

bool IsPositive(double value) {
    return std::isfinite(value) && value > 0;
}

// ---- Whole vectors: (b, a) along the angle, (-w, u) across it ----

struct Lattice {
    std::int64_t a, b, u, w;
};

struct RegularRules {
    Lattice divisors{1, 1, 1, 1};
    bool angleFirst = false; // the length counts only a tenth
};

// Both counts of dots become multiples of the subdivision.
void Subdivide(std::int64_t& m, std::int64_t& n, std::int64_t subdivision) {
    if (subdivision <= 1 || (m % subdivision == 0 && n % subdivision == 0)) return;
    m *= subdivision;
    n *= subdivision;
}

// The shortest way along an axis from one dot to another, in steps that cancel across it.
std::int64_t Period(std::int64_t along1, std::int64_t across1, std::int64_t along2, std::int64_t across2,
                    std::int64_t subdivision) {
    std::int64_t steps1 = across1 == 0, steps2 = across1 != 0;
    if (across1 != 0 && across2 != 0) {
        const std::int64_t common = std::gcd(across1, across2);
        steps1 = std::abs(across2) / common;
        steps2 = std::abs(across1) / common;
    }
    Subdivide(steps1, steps2, subdivision);
    return steps1 * std::abs(along1) + steps2 * std::abs(along2);
}

std::optional<SHlfGenSupercell> SearchRegular(const SHlfGenRequest& request, double angle,
                                              const RegularRules& rules) {
    const auto [resX, resY] = request.resolution;
    const double stretch = request.hexagon ? std::numbers::sqrt3 : 1;
    const double idealX = resX * std::sin(angle) / request.frequency;
    const double idealY = resY * std::cos(angle) / request.frequency;
    std::optional<SHlfGenSupercell> best;
    double bestDistance = 0;

    const auto examine = [&](std::int64_t a, std::int64_t b) {
        const auto y = static_cast<double>(a), x = static_cast<double>(b);
        const double acrossY = std::floor(x * stretch * resY / resX + 0.5);
        const double acrossX = std::floor(y * stretch * resX / resY + 0.5);
        if (!(std::fabs(acrossX) + std::fabs(acrossY) < 1e7)) return;
        const auto u = static_cast<std::int64_t>(acrossY), w = static_cast<std::int64_t>(acrossX);
        const Lattice& by = rules.divisors;
        if (a * w + b * u == 0 || a % by.a != 0 || b % by.b != 0 || u % by.u != 0 || w % by.w != 0) return;

        const auto sizeY = static_cast<double>(Period(a, b, u, w, request.subdivision));
        const auto sizeX = static_cast<double>(Period(b, a, w, u, request.subdivision));
        const double edge =
            std::max<double>(SHlfGen_maxSize, 2 * std::max(std::fabs(y) + std::fabs(acrossY),
                                                           std::fabs(x) + std::fabs(acrossX)));
        if (sizeX * sizeY > edge * edge || std::max(sizeX, sizeY) > INT32_MAX) return;

        const double off = std::sqrt(SMath_SQR((y - idealY) / resY) + SMath_SQR((x - idealX) / resX));
        const double turn = 1 - (y * idealY + x * idealX) /
                                    (std::sqrt(y * y + x * x) * std::sqrt(idealY * idealY + idealX * idealX));
        const double distance = turn + (rules.angleFirst ? 0.1 * off : off);
        if (best && !(distance < bestDistance)) return;
        bestDistance = distance;
        best = {{static_cast<std::int32_t>(sizeX), static_cast<std::int32_t>(sizeY)},
                {static_cast<double>(-w), acrossY, x, y},
                1 / std::sqrt(SMath_SQR(y / resY) + SMath_SQR(x / resX)),
                SMath_Angle(y / resY, x / resX)};
    };

    const auto cornerA = static_cast<std::int64_t>(std::floor(idealY));
    const auto cornerB = static_cast<std::int64_t>(std::floor(idealX));
    for (std::int64_t ring = 0; ring <= 3 || (!best && ring < mostRings); ++ring) {
        const std::int64_t lowA = cornerA - ring, highA = cornerA + ring + 1;
        const std::int64_t lowB = cornerB - ring, highB = cornerB + ring + 1;
        for (std::int64_t a = lowA; a <= highA; ++a) {
            examine(a, lowB);
            examine(a, highB);
        }
        for (std::int64_t b = lowB + 1; b < highB; ++b) {
            examine(lowA, b);
            examine(highA, b);
        }
    }
    return best;
}

// ---- Real vectors: the angle has a rational tangent, and only the cell is rounded ----

constexpr double rightAngle = 1.5707963267949;

// In the first octant: (A, B) along the angle, (-C, D) across it.
struct Try {
    double size1, size2, A, B, C, D;
    double angle, lengthError;
};

// Whole steps would put all dots on the same phase of the pixels, which prints as a pattern.
double RoundedEdge(double exact, double step1, double step2) {
    const double edge = std::trunc(exact + 0.5);
    const auto whole = [&](double step) {
        step *= edge / exact;
        return std::fabs(step) >= 1e-5 && Near(step, std::round(step), 1e-5);
    };
    return whole(step1) || whole(step2) ? edge + (exact > edge ? 1 : -1) : edge;
}

Try TryTangent(const SHlfGenRequest& request, std::int64_t i, std::int64_t j, double r1, double r2) {
    const std::int64_t k = request.hexagon ? 3 : 1;
    const double s = std::sqrt(static_cast<double>(k)), f = request.frequency;
    const double angle = std::atan(static_cast<double>(j) / (static_cast<double>(i) * s));
    std::int64_t m1 = j % k == 0 ? i : k * i, m2 = j % k == 0 ? j / k : j;
    Subdivide(i, j, request.subdivision);
    Subdivide(m1, m2, request.subdivision);

    const double sine = std::sin(angle), cosine = std::cos(angle);
    Try t{0, 0, cosine * s * r1 / f, sine * s * r2 / f, sine * r1 / f, cosine * r2 / f, 0, 0};
    const double x = static_cast<double>(i) * t.A + static_cast<double>(j) * t.C;
    const double y = static_cast<double>(m2) * t.B + static_cast<double>(m1) * t.D;
    t.size1 = RoundedEdge(x, t.A, t.C);
    t.size2 = RoundedEdge(y, t.B, t.D);

    const auto length = [&](double p, double q) { return std::sqrt(SMath_SQR(p / r1) + SMath_SQR(q / r2)); };
    const double along = length(t.A, t.B), across = length(t.C, t.D);
    t.A *= t.size1 / x;
    t.C *= t.size1 / x;
    t.B *= t.size2 / y;
    t.D *= t.size2 / y;
    t.lengthError =
        std::max(std::fabs(1 - along / length(t.A, t.B)), std::fabs(1 - across / length(t.C, t.D)));
    t.angle = std::atan(r1 * t.B / (r2 * t.A));
    return t;
}

std::optional<SHlfGenSupercell> SearchIrregular(const SHlfGenRequest& request, double angle) {
    const auto [resX, resY] = request.resolution;
    angle -= std::floor(angle / 6.28318530717959) * 6.28318530717959;
    const bool halfTurn = angle > pi;
    if (halfTurn) angle -= pi;
    const bool quarterTurn = angle > rightAngle;
    if (quarterTurn) angle -= rightAngle;
    const bool mirrored = angle > 0.785398163397448;
    if (mirrored) angle = rightAngle - angle;
    const bool exchanged = quarterTurn != mirrored;

    const double smallest = SMath_SQR(SHlfGen_minSize), largest = SMath_SQR(SHlfGen_maxSize);
    std::optional<Try> best;
    double bestDistance = 0;
    const auto ends = [&](std::int64_t i, std::int64_t j) {
        const Try t = TryTangent(request, i, j, exchanged ? resY : resX, exchanged ? resX : resY);
        const double area = t.size1 * t.size2, turn = std::fabs(t.angle - angle);
        if (area > largest || std::max(t.size1, t.size2) > INT32_MAX) return true; // they only grow from here
        if (area < smallest || area <= 0 || (best && bestDistance < turn + t.lengthError)) return false;
        best = t;
        bestDistance = turn + t.lengthError;
        return turn < anglePrecision && t.lengthError < frequencyPrecision;
    };
    const double stretch = request.hexagon ? std::sqrt(3.0) : 1, slope = stretch * SMath_Tan(angle);
    for (std::int64_t i = 1; i < mostDotsOnAnEdge; ++i) {
        const auto j = static_cast<std::int64_t>(static_cast<double>(i) * slope);
        if (ends(i, j) || ends(i, j + 1)) break;
    }
    if (!best) return std::nullopt;

    Try& t = *best;
    if (mirrored) t = {t.size1, t.size2, t.B, t.A, t.D, t.C, rightAngle - t.angle, 0};
    t.C = -t.C;
    if (quarterTurn) t = {t.size1, t.size2, -t.B, t.A, -t.D, t.C, t.angle + rightAngle, 0};
    if (halfTurn) t = {t.size1, t.size2, -t.A, -t.B, -t.C, -t.D, t.angle + pi, 0};
    if (exchanged) std::swap(t.size1, t.size2);
    return SHlfGenSupercell{{static_cast<std::int32_t>(t.size1), static_cast<std::int32_t>(t.size2)},
                            {-t.A, t.B, -t.C, t.D},
                            stretch / std::sqrt(SMath_SQR(t.A / resX) + SMath_SQR(t.B / resY)),
                            t.angle};
}

double LongerSide(double degrees) {
    return std::max(std::fabs(std::sin(SHlfGen_Rad(degrees))), std::fabs(std::cos(SHlfGen_Rad(degrees))));
}

} // namespace

std::string SHlfGen_PointshapeToString(SHlfGenShape shape) {
    constexpr const char* names[] = {"circle",         "ellipse",       "square",          "line",
                                     "other shape",    "user shape",    "hexagon (edged)", "hexagon (round)",
                                     "rounded square", "weaved",        "bi circle",       "offset ellipse",
                                     "pillow",         "reziz ellipse", "propeller"};
    const auto code = static_cast<std::size_t>(shape);
    return code < std::size(names) ? names[code] : "shape_" + std::to_string(code);
}

std::string SHlfGen_RasterformToString(SHlfGenForm form) {
    constexpr const char* names[] = {"irregular", "regular", "symmetric", "irregular +"};
    const auto code = static_cast<std::size_t>(form);
    return code < std::size(names) ? names[code] : "rasterform_" + std::to_string(code);
}

bool SHlfGen_IsHexShape(SHlfGenShape shape) {
    return shape == SHlfGenShape::Hexagon || shape == SHlfGenShape::HexagonCircle;
}

bool SHlfGen_HasWholeVectors(SHlfGenForm form) {
    return form == SHlfGenForm::Regular || form == SHlfGenForm::Symmetric;
}

bool SHlfGen_ShapeAcceptableForIrregPlus(SHlfGenShape shape) {
    using enum SHlfGenShape;
    return shape <= Square || shape == RoundedSquare || shape == BiCircle || shape == RezizEllipse;
}

bool SHlfGen_ShapeAcceptableForDoubleDots(SHlfGenShape shape) {
    return SHlfGen_ShapeAcceptableForIrregPlus(shape) || shape == SHlfGenShape::OffsetEllipse;
}

void SHlfGen_SetMaxSize(std::uint32_t size) {
    SHlfGen_maxSize = size;
    SHlfGen_minSize = std::min(SHlfGen_minSize, size / 2);
}

std::uint32_t SHlfGen_GetMaxSize() {
    return SHlfGen_maxSize;
}

void SHlfGen_SetAnglePrecision(double degrees) {
    anglePrecision = SHlfGen_Rad(degrees);
}

double SHlfGen_GetAnglePrecision() {
    return SHlfGen_Deg(anglePrecision);
}

void SHlfGen_SetFrequencyPrecision(double share) {
    frequencyPrecision = share;
}

double SHlfGen_GetFrequencyPrecision() {
    return frequencyPrecision;
}

void SHlfGen_SetIrregRasterMode(SHlfGenIrregMode mode) {
    irregMode = mode;
}

SHlfGenIrregMode SHlfGen_GetIrregRasterMode() {
    return irregMode == SHlfGenIrregMode::Default ? SHlfGenIrregMode::New : irregMode;
}

void SHlfGen_SetIrregDisturbStrength(double strength) {
    SHlfGen_irregNoise = SHlfGen_disturbIrregStrength = std::fabs(strength);
}

bool SHlfGen_SupercellParams(const SHlfGenRequest& request, SHlfGenSupercell& cell) {
    const auto [resX, resY] = request.resolution;
    if (!IsPositive(request.frequency) || !IsPositive(resX) || !IsPositive(resY) ||
        !(std::fabs(request.angle) < 1e9) || std::max(resX, resY) / request.frequency > longestPeriod)
        return false;

    const std::uint32_t maxSize = SHlfGen_maxSize;
    if (request.sizeMode == SHlfGenSizeMode::Half) SHlfGen_SetMaxSize(maxSize / 2);
    if (request.sizeMode == SHlfGenSizeMode::Quarter) SHlfGen_SetMaxSize(maxSize / 4);

    double angle = request.angle, offset = 0;
    RegularRules rules;
    if (request.hexagon) {
        offset = angle == 30 ? 60 : angle == 60 ? -60 : 0; // the same lattice, but along an axis
        angle += offset;
        const std::int64_t across = request.doubleDots ? 2 : 1;
        if (request.form == SHlfGenForm::Symmetric && Near(angle, 0, 1e-7))
            rules.divisors = {2, 1, 1, across};
        if (request.form == SHlfGenForm::Symmetric && Near(angle, 90, 1e-7))
            rules.divisors = {1, 2, across, 1};
    } else {
        rules.angleFirst = angle == 0 || angle == 45 || angle == 90 || angle == 135;
    }
    const auto found = SHlfGen_HasWholeVectors(request.form)
                           ? SearchRegular(request, SHlfGen_Rad(angle), rules)
                           : SearchIrregular(request, SHlfGen_Rad(angle));
    SHlfGen_maxSize = maxSize;
    if (!found) return false;
    cell = *found;
    cell.angle = SHlfGen_Deg(cell.angle) - offset;
    return true;
}

void SHlfGen_EnsureHybridRasterSize(SHlfGenSize& size, double frequency,
                                    const SHlfGenResolution& resolution) {
    const auto enlarge = [&](std::int32_t& edge, double perCentimetre) {
        const double wanted = std::fmax(std::trunc(0.75 * SHlfGen_maxSize), perCentimetre / frequency * 40.0);
        if (edge > 0) edge *= std::max(static_cast<std::int32_t>(std::min(wanted, 8000.0)) / edge, 1);
    };
    enlarge(size.x, resolution.x);
    enlarge(size.y, resolution.y);
}

double SHlfGen_Rad(double degrees) {
    return degrees / 180 * pi;
}

double SHlfGen_Deg(double radians) {
    return radians * 180 / pi;
}

double SHlfGen_GetPassesPerDot(double angle, double frequency, double resolution) {
    return resolution / (frequency * LongerSide(angle));
}

double SHlfGen_GetResYFromPasses(double angle, double frequency, double passes) {
    return passes * frequency * LongerSide(angle);
}

void SHlfGen_InitVario(SHlfGenVario& vario, SHlfGenVarioMode mode) {
    vario = {.mode = mode};
}

bool SHlfGen_EqualVario(const SHlfGenVario& a, const SHlfGenVario& b) {
    using V = SHlfGenVario;
    using enum SHlfGenVarioMode;
    const auto from = [&](SHlfGenVarioMode mode, auto... members) {
        return a.mode < mode || Agree(a, b, 1e-7, members...);
    };
    return a.mode == b.mode && from(Hybrid, &V::minDotSize, &V::vanishDotSize) &&
           from(Vario, &V::minDotSize2, &V::minDotMix) && from(FillUp, &V::minFillDotSize) &&
           from(FillUpGradually, &V::maxFillDotSize, &V::fillStartSize, &V::startFillRate, &V::endFillRate);
}
