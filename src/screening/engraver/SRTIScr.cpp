#include "screening/engraver/SRTIScr.h"

#include "base/Near.h"
#include "base/numbers/SMath.h"
#include "containers/text/SDataIOFields.h"
#include "screening/PixelCount.h"
#include "screening/engraver/SMstScr.h"

#include <cmath>
#include <numbers>

namespace {

constexpr std::string_view standardAngles[] = {"free", "angle0", "angle1", "angle2", "angle3", "angle4"};
constexpr std::string_view engraverTypes[] = {"ohio_metric", "ohio_imperial"};

constexpr double step = 0.4; // micrometres

// A standard cell is stepped in the form of a base cell, then stretched.
struct StandardCell {
    double tangent, baseRatio, stepMultiple;
    bool narrowed; // to two thirds
    double lengthFactor;
};
constexpr StandardCell standardCells[] = {{0.75, 0.75, 3, false, 1},
                                          {1, 1, 1, false, 1},
                                          {1.6875, 0.75, 3, true, 1.5},
                                          {1.125, 0.75, 3, false, 1.5},
                                          {0.84375, 0.75, 3, true, 0.75}};

struct Unit {
    double centimetres, pulses;
};
Unit UnitOf(const SRTIScrScreen& screen) {
    return screen.engraverType == SRTIScrEngraverType::Imperial ? Unit{2.54, 33939.3939393939}
                                                                : Unit{1, 13361.9661178716};
}

void Fields(SDataIOFields& io, SRTIScrScreen& s) {
    io("FREQUENCY", s.frequency);
    io("STANDARDANGLE", s.standardAngle, standardAngles);
    if (io.when(s.standardAngle == SRTIScrStandardAngle::Free)) io("ANGLE", s.angle);
    io("ENGRAVERTYPE", s.engraverType, engraverTypes);
}

} // namespace

void SRTIScr_Generate(SIdPoolId key, const SRTIScrScreen& screen) {
    SDataIO_Generate(key, screen, Fields);
}

void SRTIScr_Parse(SRTIScrScreen& screen) {
    SDataIO_Parse(screen = {}, Fields);
}

bool SRTIScr_ParseField(SRTIScrScreen& screen, SIdPoolId key) {
    return SDataIO_TryField(key, [&](SDataIOFields& io) { Fields(io, screen); });
}

bool SRTIScr_Equal(const SRTIScrScreen& a, const SRTIScrScreen& b) {
    using S = SRTIScrScreen;
    return Agree(a, b, 1e-8, &S::frequency, &S::standardAngle, &S::engraverType) &&
           (a.standardAngle != SRTIScrStandardAngle::Free || Near(a.angle, b.angle, 1e-8));
}

double SRTIScr_PulsesPerMM() {
    return 1336.19661178716;
}

void SRTIScr_CalcEffectiveScreen(double& frequency, double& angle, const SRTIScrScreen& screen) {
    const std::size_t index = static_cast<std::size_t>(screen.standardAngle) - 1;
    if (index >= std::size(standardCells)) {
        frequency = screen.frequency;
        angle = screen.angle;
        return;
    }
    const StandardCell& cell = standardCells[index];
    const double perMicrometre = screen.frequency / 10000, ratio = 2 * cell.baseRatio;
    const auto error = [&](double steps) {
        return std::fabs(1 / std::sqrt(SMath_SQR(step * steps) * ratio) - perMicrometre);
    };
    const double ideal = std::sqrt(1 / (ratio * SMath_SQR(perMicrometre))); // infinite: frequency 0 results
    double steps = std::trunc(std::trunc(ideal / step) / cell.stepMultiple) * cell.stepMultiple;
    if (error(steps + cell.stepMultiple) <= error(steps)) steps += cell.stepMultiple;

    const double width = step * steps, length = cell.lengthFactor * (ratio * width);
    frequency = 10000 / std::sqrt((cell.narrowed ? 2 * width / 3 : width) * length);
    angle = SMstScr_Deg(std::atan(cell.tangent));
}

bool SRTIScr_CalcNumbers(bool helical, double& cellValue, std::int32_t& lineCount, double sizeY,
                         const SRTIScrScreen& screen) {
    cellValue = lineCount = 0;
    double frequency, angle;
    SRTIScr_CalcEffectiveScreen(frequency, angle, screen);
    if (!(angle >= 0.1 && angle <= 89.9 && frequency >= 0.1)) return false;

    const Unit unit = UnitOf(screen);
    frequency *= unit.centimetres;
    const double tangent = SMath_Tan(SMstScr_Rad(angle));
    const double lines = frequency * (sizeY / unit.centimetres) / (std::sqrt(2 * tangent) * 7.5) + 0.5;
    if (!IsPixelCount(lines)) return false;
    lineCount = static_cast<std::int32_t>(lines);
    if ((lineCount % 2 == 0) == helical) ++lineCount;
    cellValue = helical ? SMath_Round(2, std::sqrt(tangent) * frequency)
                        : SMath_Round(0, unit.pulses / (std::sqrt(2 * tangent) * frequency));
    return true;
}

void SRTIScr_GetInputSize(bool helical, std::int32_t& width, std::int32_t& height,
                          const SRTIScrScreen& screen, double sizeX, double sizeY) {
    width = height = 0;
    double cellValue;
    std::int32_t lineCount;
    if (!SRTIScr_CalcNumbers(helical, cellValue, lineCount, sizeY, screen) || sizeY == 0) return;
    const Unit unit = UnitOf(screen);
    const double pitch = helical ? 1 / (std::numbers::sqrt2 * cellValue) : cellValue / unit.pulses;
    SetPixelCounts(width, height, sizeX / unit.centimetres / pitch + 0.5, 30.0 * lineCount);
}
