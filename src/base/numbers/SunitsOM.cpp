#include "base/numbers/SunitsOM.h"

#include "base/Owned.h"
#include "base/messages/Messages.h"
#include "containers/lists/SwitchBd.h"

namespace {

struct Factors {
    double perCM;
    double perLength; // for resolutions
};
constexpr Factors factors[] = {{1, 1},
                               {10, 0.1},
                               {0.393700787401575, 2.54},
                               {}, // lines: by the grid
                               {28.3464566929134, 1 / 28.3464566929134},
                               {10000, 0.0001},
                               {10, 2.54}};

struct State {
    LengthUnit unit = LengthUnit::Millimetres;
    Factors x = {10, 0.1}, y = {10, 0.1};
    double linesPerCM = 120;
    double linesPerCMY = 0;
    double originX = 0, originY = 0;
    double yAxis = 1; // -1: from top to bottom
    Owned<SwitchBd> listeners = SwitchBd_Create();
};
constinit Lasting<State> state;

void Notify() {
    SwitchBd_WallMessage(state->listeners, nullptr);
}

bool IsKnown(LengthUnit unit) {
    return unit >= LengthUnit::Centimetres && unit <= LengthUnit::MillimetresWithInchResolutions;
}

void ApplyUnit() {
    if (state->unit == LengthUnit::Lines) {
        const double x = state->linesPerCM, y = state->linesPerCMY != 0 ? state->linesPerCMY : x;
        state->x = {x, 1 / x};
        state->y = {y, 1 / y};
    } else {
        state->x = state->y = factors[static_cast<std::size_t>(state->unit) - 1];
    }
    Notify();
}

} // namespace

void SunitsOM_SetCurrentUnit(LengthUnit unit) {
    state->unit = unit;
    if (IsKnown(unit)) ApplyUnit();
}

LengthUnit SunitsOM_GetCurrentUnit() {
    return state->unit;
}

void SunitsOM_InitLinesPerCM(double lines) {
    state->linesPerCM = lines;
    if (state->unit == LengthUnit::Lines) ApplyUnit();
}

void SunitsOM_InitLinesPerCMY(double lines) {
    state->linesPerCMY = lines;
    if (state->unit == LengthUnit::Lines) ApplyUnit();
}

void SunitsOM_SetOrigin(double x, double y) {
    if (x == state->originX && y == state->originY) return;
    state->originX = x;
    state->originY = y;
    Notify();
}

void SunitsOM_SetYaxis(bool bottomTop) {
    if (bottomTop == SunitsOM_YaxisBottomTop()) return;
    state->yAxis = -state->yAxis;
    Notify();
}

bool SunitsOM_YaxisBottomTop() {
    return state->yAxis > 0;
}

SwitchBd* SunitsOM_NotifySWB() {
    return state->listeners;
}

double SunitsOM_CMValueToUnit(LengthKind kind, double value) {
    const State& now = *state;
    switch (kind) {
    case LengthKind::Length:
        return value * now.x.perCM;
    case LengthKind::YCoordinate:
        return (value - now.originY) * now.yAxis * now.y.perCM;
    case LengthKind::XCoordinate:
        return (value - now.originX) * now.x.perCM;
    case LengthKind::YLength:
        return value * now.y.perCM;
    case LengthKind::YDifference:
        return value * now.yAxis * now.y.perCM;
    case LengthKind::PerLength:
        break;
    }
    return now.unit == LengthUnit::Lines ? value : value * now.x.perLength;
}

double SunitsOM_UnitToCMValue(LengthKind kind, double value) {
    const State& now = *state;
    switch (kind) {
    case LengthKind::Length:
        return value / now.x.perCM;
    case LengthKind::YCoordinate:
        return value / now.y.perCM * now.yAxis + now.originY;
    case LengthKind::XCoordinate:
        return value / now.x.perCM + now.originX;
    case LengthKind::YLength:
        return value / now.y.perCM;
    case LengthKind::YDifference:
        return value / now.y.perCM * now.yAxis;
    case LengthKind::PerLength:
        break;
    }
    return now.unit == LengthUnit::Lines ? value : value / now.x.perLength;
}

bool SunitsOM_GetUnitString(LengthKind kind, LengthUnit unit, TextOut text) {
    if (!IsKnown(unit)) return false;
    const bool perLength = kind == LengthKind::PerLength;
    if (unit == LengthUnit::MillimetresWithInchResolutions) {
        unit = perLength ? LengthUnit::Inches : LengthUnit::Millimetres;
    }
    Messages_GetMsg("SunitsOM", (perLength ? 20 : 10) + static_cast<std::uint32_t>(unit), text);
    return true;
}
