#include "screening/engraver/SMstScr.h"

#include "base/Near.h"
#include "base/numbers/SMath.h"
#include "containers/text/SDataIOFields.h"
#include "screening/PixelCount.h"

#include <cmath>
#include <numbers>

namespace {

using enum SMstScrAngleType;
using std::numbers::pi;
using std::numbers::sqrt3;

constexpr std::string_view edgeModes[] = {"raw", "outline", "enhance"};
constexpr double nominalAngles[] = {30, 45, 60, 90};

struct ScreenType {
    SMstScrAngleType angleType;
    int squaredFactor;
    int lineMultiple;
};
// From type 1 on; the first one of an angle is its default.
constexpr ScreenType screenTypes[] = {{Deg30, 12, 12}, {Deg30, 27, 18}, {Deg60, 12, 4}, {Deg60, 27, 6},
                                      {Deg45, 16, 8},  {Deg45, 25, 10}, {Deg90, 16, 4}, {Deg90, 25, 5},
                                      {Deg45, 16, 8},  {Deg45, 25, 10}};

const ScreenType* Find(std::size_t screenType) {
    return screenType >= 1 && screenType <= std::size(screenTypes) ? &screenTypes[screenType - 1] : nullptr;
}

void Fields(SDataIOFields& io, SMstScrScreen& s) {
    io("FREQUENCY", s.frequency);
    const auto type = static_cast<std::size_t>(s.angleType);
    if (double degrees = nominalAngles[type % 4]; io.when(type < 4) && io("ANGLE", degrees))
        s.angleType = SMstScr_GetAngleType(degrees);
    io("ELONGATION", s.elongation);
    io("SCREEN_TYPE", s.screenType);
    io("EDGE_MODE", s.edgeMode, edgeModes);
    io("OUTLINE_THRESHOLD", s.outlineThreshold);
    io("OUTLINE_VALUE", s.outlineValue);
    if (io.when(s.secure)) io("SECURE_SCREEN", s.secure);
    if (bool on = false; io.old("DO_OUTLINE", on))
        s.edgeMode = on ? SMstScrEdgeMode::Outline : SMstScrEdgeMode::Raw;
}

struct Lines {
    double count, resolutionX, resolutionY;
};

Lines CountLines(const SMstScrScreen& s, double sizeY) {
    Lines lines{};
    SMstScr_CalcNeededResolution(s.angleType, lines.resolutionX, lines.resolutionY, s.elongation,
                                 SMstScr_CalcResolution(s.screenType, s.frequency));
    lines.count = sizeY * lines.resolutionY + 0.5;
    if (!IsPixelCount(lines.count)) return lines;
    auto count = static_cast<std::int32_t>(lines.count);
    if (const ScreenType* type = Find(s.screenType))
        count = (count + type->lineMultiple / 2) / type->lineMultiple * type->lineMultiple;
    if (s.angleType != Deg90 && count % 2 == 0) count += s.screenType == 3 ? -1 : 1;
    lines.count = count;
    return lines;
}

} // namespace

void SMstScr_Generate(SIdPoolId key, const SMstScrScreen& screen) {
    SDataIO_Generate(key, screen, Fields);
}

void SMstScr_Parse(SMstScrScreen& screen) {
    SDataIO_Parse(screen = {}, Fields);
}

bool SMstScr_ParseField(SMstScrScreen& screen, SIdPoolId key) {
    return SDataIO_TryField(key, [&](SDataIOFields& io) { Fields(io, screen); });
}

bool SMstScr_Equal(const SMstScrScreen& a, const SMstScrScreen& b) {
    using S = SMstScrScreen;
    return Agree(a, b, 1e-8, &S::frequency, &S::elongation, &S::angleType, &S::screenType, &S::edgeMode,
                 &S::secure) &&
           (a.edgeMode != SMstScrEdgeMode::Outline ||
            Agree(a, b, 1e-8, &S::outlineThreshold, &S::outlineLevel, &S::outlineValue));
}

double SMstScr_Deg(double radians) {
    return radians * 180 / pi;
}

double SMstScr_Rad(double degrees) {
    return degrees * pi / 180;
}

SMstScrAngleType SMstScr_GetAngleType(double degrees) {
    if (degrees < 15 || degrees > 75) return Deg90;
    return degrees < 38 ? Deg30 : degrees < 52 ? Deg45 : Deg60;
}

double SMstScr_CalcResultingAngle(SMstScrAngleType type, double elongation) {
    switch (type) {
    case Deg30:
        return SMstScr_Deg(std::atan(std::sqrt((elongation + 1) / (3 - elongation))));
    case Deg45:
        return SMstScr_Deg(std::atan(elongation + 1));
    case Deg60:
        return SMstScr_Deg(std::atan(2 * elongation + sqrt3));
    case Deg90:
        return 90;
    }
    return 0;
}

double SMstScr_CalcElongation(SMstScrAngleType type, double degrees) {
    const double t = SMath_Tan(SMstScr_Rad(degrees));
    const double elongation = type == Deg30   ? (3 * t * t - 1) / (t * t + 1)
                              : type == Deg45 ? t - 1
                              : type == Deg60 ? (t - sqrt3) * 0.5
                                              : 0;
    return std::fabs(elongation) < 1e-8 ? 0 : elongation;
}

bool SMstScr_ScreentypePossible(std::uint8_t screenType, SMstScrAngleType type) {
    const ScreenType* found = Find(screenType);
    return found ? found->angleType == type : screenType == 0 && type <= Deg90;
}

std::uint8_t SMstScr_DefaultScreentype(SMstScrAngleType type) {
    for (std::uint8_t screenType = 1; Find(screenType); ++screenType)
        if (Find(screenType)->angleType == type) return screenType;
    return 0;
}

double SMstScr_GetMasterScreenFactor(std::uint8_t screenType) {
    const ScreenType* type = Find(screenType);
    return type ? std::sqrt(type->squaredFactor) : 1;
}

double SMstScr_CalcResolution(std::uint8_t screenType, double frequency) {
    return SMstScr_GetMasterScreenFactor(screenType) * frequency;
}

void SMstScr_CalcNeededResolution(SMstScrAngleType type, double& resolutionX, double& resolutionY,
                                  double elongation, double baseResolution) {
    const double stretch =
        std::sqrt(type == Deg90 ? elongation + 1
                                : 2 * SMath_Tan(SMstScr_Rad(SMstScr_CalcResultingAngle(type, elongation))));
    resolutionX = baseResolution * stretch;
    resolutionY = (type == Deg90 ? 1 : 2) * baseResolution / stretch;
}

void SMstScr_GetInputSize(std::int32_t& width, std::int32_t& height, const SMstScrScreen& screen,
                          double sizeX, double sizeY) {
    const Lines lines = CountLines(screen, sizeY);
    const double half = 0.5 * sizeX * (lines.count / sizeY) * (lines.resolutionX / lines.resolutionY);
    SetPixelCounts(width, height, 2 * std::trunc(half + 0.5), lines.count);
}

void SMstScr_GetInputSizeXRaw(std::int32_t& width, std::int32_t& height, const SMstScrScreen& screen,
                              double sizeX, double sizeY) {
    const Lines lines = CountLines(screen, sizeY);
    SetPixelCounts(width, height, sizeX * lines.resolutionX + 0.5, lines.count);
}

void SMstScr_LDFtoTIFFpixel(SMstScrAngleType type, std::int32_t n, std::int32_t m, std::int32_t& a,
                            std::int32_t& b) {
    if (type == Deg90) {
        a = n;
        b = m;
        return;
    }
    const std::int64_t cells = std::int64_t{m} * n, perPair = 2 * std::int64_t{n} + 1;
    a = static_cast<std::int32_t>(std::int64_t{n} + 1);
    b = static_cast<std::int32_t>(2 * (cells / perPair) + (n <= cells % perPair ? 1 : 0));
}
