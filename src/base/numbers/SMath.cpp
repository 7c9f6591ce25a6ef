#include "base/numbers/SMath.h"

#include "base/Owned.h"
#include "base/messages/Messages.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>
#include <utility>

std::uint32_t SMath_error = 0;

namespace {

constexpr double ln10 = 2.302585093;
constexpr double pi = 3.141592653589793;
constexpr double largestPart = 2147483647;

// The numbers that a half was rounded to: n in `up` stands for n - 0.5, n in `down` for n + 0.5.
struct Decisions {
    std::unordered_set<std::int64_t> up;
    std::unordered_set<std::int64_t> down;
};
constinit Lasting<Decisions> decisions;

std::int64_t DecideHalf(std::int64_t nearest, bool above) {
    if (above) {
        if (decisions->up.contains(nearest + 1)) return nearest + 1;
        decisions->down.insert(nearest);
    } else {
        if (decisions->down.contains(nearest - 1)) return nearest - 1;
        decisions->up.insert(nearest);
    }
    return nearest;
}

} // namespace

void SMath_Error(std::uint32_t code) {
    SMath_error = code;
    Messages_Error("SMath", code);
}

std::int32_t SMath_DRou(double x) {
    if (!(std::fabs(x) < largestPart)) return std::isnan(x) ? 0 : x > 0 ? INT32_MAX : INT32_MIN;
    const double shifted = x + 0.5;
    auto nearest = static_cast<std::int64_t>(shifted);
    nearest -= static_cast<double>(nearest) > shifted ? 1 : 0;
    const double difference = x - static_cast<double>(nearest);
    if (std::fabs(difference) >= 0.4999) nearest = DecideHalf(nearest, difference > 0);
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(nearest, INT32_MIN, INT32_MAX));
}

double SMath_Round(std::uint32_t places, double x) {
    SMath_error = 0;
    constexpr double factors[] = {1, 10, 100, 1000, 10000};
    if (places > 4 || !(std::fabs(x) < 65535 / factors[places])) return x;
    return std::copysign(std::floor(std::fabs(x) * factors[places] + 0.5) / factors[places], x);
}

double SMath_SQR(double x) {
    return x * x;
}

double SMath_CubeRoot(double x) {
    return std::fabs(x) <= 1e-30 ? 0 : std::copysign(std::exp(std::log(std::fabs(x)) / 3), x);
}

double SMath_Log(double x) {
    return std::log(x) / ln10;
}

double SMath_TenPower(double x) {
    return std::exp(x * ln10);
}

double SMath_Tan(double x) {
    SMath_error = 0;
    const double cosine = std::cos(x);
    if (cosine != 0) return std::sin(x) / cosine;
    SMath_Error(1);
    return 1e30;
}

double SMath_ArcCos(double x) {
    SMath_error = 0;
    const double sine = std::sqrt(1 - x * x);
    if (sine < 1e-10) return x >= 0 ? 0 : pi;
    return 1.570796327 - std::atan(x / sine);
}

double SMath_Angle(double x, double y) {
    SMath_error = 0;
    if (std::fabs(x) < 1e-8) return y > 0 ? 1.5707963267949 : y < 0 ? 4.71238898038469 : 0;
    if (x < 0) return std::fabs(y) < 1e-8 ? pi : std::atan(y / x) + pi;
    return y == 0 ? 0 : std::atan(y / x) + (y < 0 ? 6.28318530717959 : 0);
}

double SMath_GCDreal(double a, double b, double tolerance, double minimum) {
    a = std::fabs(a);
    b = std::fabs(b);
    if (a < tolerance) return b;
    if (b < tolerance) return a;
    double large = std::max(a, b), small = std::min(a, b);
    while (small > 0) {
        large -= small * std::trunc(large / small);
        std::swap(large, small);
        if (large < minimum) return -1;
        const double timesA = std::floor(a / large + 0.5), timesB = std::floor(b / large + 0.5);
        if (timesA == 0 && timesB == 0) return -1;
        if (std::fabs(timesA * large - a) < tolerance && std::fabs(timesB * large - b) < tolerance)
            return large;
    }
    return -1;
}

void SMath_DecimalToFraction(double x, std::int32_t& numerator, std::int32_t& denominator) {
    const double value = std::fmin(std::fabs(x), largestPart); // also when x is no number
    double top = std::trunc(value), bottom = 1, previousBottom = 0;
    const double firstError = value - top;
    double rest = firstError;
    while (rest >= 1e-10) {
        rest = 1 / rest;
        const double nextBottom = previousBottom + bottom * std::trunc(rest);
        const double nextTop = std::floor(nextBottom * value + 0.5);
        if (nextTop > largestPart || nextBottom > largestPart) break; // neither would fit a stored fraction
        const double error = std::fabs(value - nextTop / nextBottom);
        if (error > firstError) break;
        previousBottom = std::exchange(bottom, nextBottom);
        top = nextTop;
        if (error < 1e-10) break;
        rest -= std::trunc(rest);
    }
    numerator = static_cast<std::int32_t>(std::copysign(top, x));
    denominator = static_cast<std::int32_t>(bottom);
}
