// The shapes of dots.
#include "base/files/OutIn.h"
#include "base/messages/Messages.h"
#include "base/numbers/RealText.h"
#include "ipc/SPipes.h"
#include "screening/cells/SHlfGenParts.h"

#include <algorithm>

struct SHlfGenSpecialSpot {
    SHlfGenSpot wrapped;
    STrans2DMatrix rotation = STrans2D_identityMat;
    double weaveGap = 0;
    FileIO answers, questions; // of the propeller's program
    bool failed = false;
};

namespace {

constexpr double outside = 1000;
constexpr std::string_view propellerCommand = "Ombrisk Propeller -pipe";

double Within(double value, double size) {
    return value < size ? value / size : outside;
}

double Square(double x, double y) {
    return std::max(std::fabs(x), std::fabs(y));
}

double Line(double x, double) {
    return (1 - x) * 0.5;
}

double Ellipse(double x, double y) {
    return std::sqrt(x * x + 0.625 * y * y) / 1.2747549;
}

double RezizEllipse(double x, double y) {
    return std::sqrt(x * x + 0.75 * y * y) / 1.322875656;
}

double Hexagon(double x, double y) {
    const double ax = std::fabs(x), ay = std::fabs(y);
    return ax < 1e-6 || ax / ay < 0.57735027 ? ay : 0.5 * ay + 0.8660254 * ax;
}

template <double shape(double, double)> double Plain(void*, double x, double y, double) {
    return shape(x, y);
}

template <double shape(double, double)> double Sized(void*, double x, double y, double size) {
    return Within(shape(x, y), size);
}

double SimpleSpot(void*, double x, double y, double) {
    return (x * x + y * y) * 0.5;
}

double SimpleSpot2(void*, double x, double y, double size) {
    return Within(x * x + y * y, size * size);
}

double HexSpot(void*, double x, double y, double) {
    return Hexagon(x, y) * 0.732050809596952;
}

// Round until the dots touch; then the corners are filled by ever smaller arcs.
double RoundedSquareSpot2(void*, double x, double y, double size) {
    const double ax = std::fabs(x), ay = std::fabs(y), squared = ax * ax + ay * ay;
    if (squared < size * size) return std::sqrt(squared) * size * 0.5;
    const double corner = ax * ay - (ax + ay - size) * size;
    return ax <= size && ay <= size && corner >= 0 ? (ax + ay - std::sqrt(2 * corner)) * size * 0.5 : outside;
}

double RoundedSquareSpot(void*, double x, double y, double) {
    return std::min(RoundedSquareSpot2(nullptr, x, y, 1), 1.0);
}

double BiCircle(void*, double x, double y, double) {
    const double larger = Square(x, y), smaller = std::min(std::fabs(x), std::fabs(y));
    const bool dark = larger + smaller > 1;
    const double p = dark ? 1 - larger : smaller, q = dark ? 1 - smaller : larger;
    const double d = p * p + q * q, t = 2 * q + 1;
    const double r = d < 0.5 ? 0.5 * d : (t - std::sqrt(t * t - d)) * 0.25 + 0.25;
    return dark ? 1 - r : r;
}

double Weave(double x, double y, double size, double gap, bool oddQuadrant) {
    const double ax = std::fabs(x), ay = std::fabs(y), inner = size - gap;
    const bool over = oddQuadrant == ((x >= 0) == (y >= 0));
    if (inner < ax && ax < size && over && ay > inner) return ax / size;
    if (inner < ay && ay < size && !over && ax > inner) return ay / size;
    return Within(Square(x, y), size);
}

double WeaveGap(const void* context) {
    const double gap = context ? *static_cast<const double*>(context) : 0;
    return gap > 0 ? 2 * gap + 1e-7 : 0;
}

double WeavedSpot2(void* context, double x, double y, double size) {
    return Weave(x, y, size, WeaveGap(context), false);
}

double PillowSpot2(void* context, double x, double y, double size) {
    const double distance = Square(x, y), offDiagonal = std::fabs(std::fabs(x) - std::fabs(y));
    if (distance < size) return distance / size;
    if (offDiagonal >= 0.25) return outside;
    double pixel = 0, tip = (1 - size) / 3;
    if (const auto* sizes = static_cast<const std::int32_t*>(context)) {
        pixel = 2 * size / std::min(sizes[0], sizes[1]);
        tip = std::min(tip, 2 * pixel);
    }
    const double nearness = (0.25 - offDiagonal) * 4, growth = pixel * (1 - nearness) + nearness * tip;
    return size + growth >= distance ? (distance + growth) / (size + growth) : outside;
}

SHlfGenSpecialSpot& Special(void* context) {
    return *static_cast<SHlfGenSpecialSpot*>(context);
}

// The lattice's rectangle holds one dot at its centre and a quarter of one in each corner.
double HexRasterFunc(void* context, double x, double y, double size) {
    if (const double t = std::fabs(3 * x); t > 2 || (t > 1 && t + std::fabs(y) > 2)) {
        x += x < 0 ? 1 : -1;
        y += y < 0 ? 1 : -1;
    }
    return Special(context).wrapped(x * 1.7320508, y, size);
}

double EllipseRezizFunc(void* context, double x, double y, double size) {
    const SHlfGenPoint turned = SHlfGen_Map(Special(context).rotation, x, y);
    return Special(context).wrapped(turned.x, turned.y, size);
}

// Each quadrant is a small woven square.
double WeavedSpotWrapper(void* context, double x, double y, double size) {
    return Weave(2 * x + (x >= 0 ? -1 : 1), 2 * y + (y >= 0 ? -1 : 1), size, Special(context).weaveGap,
                 (x >= 0) != (y >= 0));
}

} // namespace

double SHlfGen_EllipsePDFSpot(void*, double x, double y, double) {
    const double ax = std::fabs(x), ay = std::fabs(y), w = 3 * ay + 4 * ax - 3;
    const auto ellipse = [](double p, double q) { return (q * q + (p / 0.75) * (p / 0.75)) * 0.25; };
    return w < 0 ? ellipse(ax, ay) : w > 1 ? 2 - ellipse(1 - ax, 1 - ay) : w + 0.5;
}

double SHlfGen_PropellerSpot(void* context, double x, double y, double) {
    if (!context || Special(context).failed) return outside;
    SHlfGenSpecialSpot& special = Special(context);
    const auto text = [](double c) { return FormatReal(20, 12, c, ExponentDigits::AtLeastTwo); };
    const ErrorLevel level;
    double value = outside;
    special.failed = !OutIn_WriteString(special.questions, text(x) + text(y) + '\n') ||
                     !OutIn_ReadReal(special.answers, value) || !std::isfinite(value);
    return special.failed ? outside : value;
}

SHlfGenSpot SHlfGen_GetStdRasterFunc(SHlfGenShape shape, bool sized) {
    const auto either = [sized](SHlfGenSpotFunc without, SHlfGenSpotFunc with) {
        return SHlfGenSpot{sized ? with : without};
    };
    switch (shape) {
    case SHlfGenShape::Ellipse:
        return either(Plain<Ellipse>, Sized<Ellipse>);
    case SHlfGenShape::Square:
        return either(Plain<Square>, Sized<Square>);
    case SHlfGenShape::Line:
        return either(Plain<Line>, Sized<Line>);
    case SHlfGenShape::Hexagon:
        return either(HexSpot, Sized<Hexagon>);
    case SHlfGenShape::RoundedSquare:
        return either(RoundedSquareSpot, RoundedSquareSpot2);
    case SHlfGenShape::Weaved:
        return either(Plain<Square>, WeavedSpot2);
    case SHlfGenShape::BiCircle:
        return {BiCircle};
    case SHlfGenShape::OffsetEllipse:
        return {SHlfGen_EllipsePDFSpot};
    case SHlfGenShape::Pillow:
        return either(Plain<Square>, PillowSpot2);
    case SHlfGenShape::RezizEllipse:
        return either(Plain<RezizEllipse>, Sized<RezizEllipse>);
    case SHlfGenShape::Propeller:
        return {SHlfGen_PropellerSpot};
    default:
        return either(SimpleSpot, SimpleSpot2);
    }
}

Owned<SHlfGenSpecialSpot> SHlfGen_GetSpecialSpotFunc(bool hexagon, SHlfGenSpot& spot,
                                                     const SHlfGenVectors& vectors) {
    const bool upright = spot.function == Plain<RezizEllipse> || spot.function == Sized<RezizEllipse>;
    const bool woven = spot.function == WeavedSpot2, piped = spot.function == SHlfGen_PropellerSpot;
    if (!hexagon && !upright && !woven && !piped) return nullptr;

    auto special = MakeOwned<SHlfGenSpecialSpot>();
    if (woven) {
        special->weaveGap = WeaveGap(spot.context);
        spot = {WeavedSpotWrapper, special.get()};
    } else if (piped) {
        const ErrorLevel level;
        SPipes_BiPipeOpen(propellerCommand, special->answers, special->questions);
        special->failed = !special->answers;
        spot.context = special.get();
    }
    special->wrapped = spot;
    if (hexagon) {
        spot = {HexRasterFunc, special.get()};
    } else if (upright) { // on the pixel grid, whatever the screen's angle
        STrans2D_Rotate2D(special->rotation, std::fabs(vectors.dY2) < 1e-7
                                                 ? 1.5707963267949
                                                 : std::atan(vectors.dX2 / vectors.dY2));
        spot = {EllipseRezizFunc, special.get()};
    }
    return special;
}

bool SHlfGen_SpotFailed(const SHlfGenSpecialSpot* special) {
    return special && special->failed;
}

void Free(SHlfGenSpecialSpot* special) noexcept {
    if (special->answers) {
        const ErrorLevel level;
        SPipes_BiPipeClose(special->answers, special->questions, SPipesEnding::Leave);
    }
    FreeRecord(special);
}
