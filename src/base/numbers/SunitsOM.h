// Lengths and coordinates in the user's unit. The program itself counts in centimetres.
//
// The origin can be moved and the y axis turned. Every change is told to the inlets of SunitsOM_NotifySWB.
#pragma once

#include "base/Text.h"

#include <cstdint>

struct SwitchBd;

enum class LengthUnit : std::uint32_t {
    Centimetres = 1,
    Millimetres = 2, // at the start
    Inches = 3,
    Lines = 4, // of a grid
    Points = 5,
    Micrometres = 6,
    MillimetresWithInchResolutions = 7
};
void SunitsOM_SetCurrentUnit(LengthUnit unit);
LengthUnit SunitsOM_GetCurrentUnit();

void SunitsOM_InitLinesPerCM(double lines);
void SunitsOM_InitLinesPerCMY(double lines); // 0: as along x
void SunitsOM_SetOrigin(double x, double y);
void SunitsOM_SetYaxis(bool bottomTop);
bool SunitsOM_YaxisBottomTop();
SwitchBd* SunitsOM_NotifySWB();

enum class LengthKind : std::uint8_t {
    Length = 0, // along x
    YCoordinate = 1,
    XCoordinate = 2,
    YLength = 3,
    YDifference = 4,
    PerLength = 5 // a resolution
};
double SunitsOM_CMValueToUnit(LengthKind kind, double value);
double SunitsOM_UnitToCMValue(LengthKind kind, double value);

inline double SunitsOM_CMtoUnit(double value) {
    return SunitsOM_CMValueToUnit(LengthKind::Length, value);
}
inline double SunitsOM_UnitToCM(double value) {
    return SunitsOM_UnitToCMValue(LengthKind::Length, value);
}
inline double SunitsOM_YCMtoUnit(double value) {
    return SunitsOM_CMValueToUnit(LengthKind::YCoordinate, value);
}
inline double SunitsOM_YUnitToCM(double value) {
    return SunitsOM_UnitToCMValue(LengthKind::YCoordinate, value);
}
inline double SunitsOM_XCMtoUnit(double value) {
    return SunitsOM_CMValueToUnit(LengthKind::XCoordinate, value);
}
inline double SunitsOM_XUnitToCM(double value) {
    return SunitsOM_UnitToCMValue(LengthKind::XCoordinate, value);
}
inline double SunitsOM_AYCMtoUnit(double value) {
    return SunitsOM_CMValueToUnit(LengthKind::YLength, value);
}
inline double SunitsOM_UnitToAYCM(double value) {
    return SunitsOM_UnitToCMValue(LengthKind::YLength, value);
}
inline double SunitsOM_DYCMtoUnit(double value) {
    return SunitsOM_CMValueToUnit(LengthKind::YDifference, value);
}
inline double SunitsOM_DYUnitToCM(double value) {
    return SunitsOM_UnitToCMValue(LengthKind::YDifference, value);
}
inline double SunitsOM_InvCMtoUnit(double value) {
    return SunitsOM_CMValueToUnit(LengthKind::PerLength, value);
}
inline double SunitsOM_InvUnitToCM(double value) {
    return SunitsOM_UnitToCMValue(LengthKind::PerLength, value);
}

bool SunitsOM_GetUnitString(LengthKind kind, LengthUnit unit, TextOut text); // "mm", "l/mm"
