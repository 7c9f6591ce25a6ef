// The small values of a layout's information. Lengths are in centimetres.
#pragma once

#include "base/Text.h"

#include <cstdint>

class SDataIOFields;

// Where the engraving begins around the cylinder, and where its register mark lies.
inline constexpr double FLAddInf_notSet = -1e20;
constexpr bool FLAddInf_IsSet(double position) {
    return position > -5e19;
}
struct FLEngravingPositions {
    double engravingShift = FLAddInf_notSet;
    double passPosition = FLAddInf_notSet;
};
void FLAddInf_PositionFields(SDataIOFields& io, FLEngravingPositions& positions); // in the owner's record

// ---- A separation on a cylinder. Sides and axes are the cylinder's: x along it, y around it. -----------

struct FLCropValues {
    double bruttoWidth = -1; // before cropping and scaling; -1: not known
    double bruttoHeight = -1;
    double left = 0, right = 0, top = 0, bottom = 0;
    bool operator==(const FLCropValues&) const = default;
};

enum class FLAutoYScale : std::uint8_t { None = 0, ToCylinder = 1, ToPlate = 2 };
struct FLScaleValues {
    double scaleX = 1;
    double scaleY = 1;
    FLAutoYScale autoYScale = FLAutoYScale::None;
    double maxDistortion = 0; // how far from 1 the scale to the cylinder may be
};
bool FLAddInf_EqualScaleVals(const FLScaleValues& a, const FLScaleValues& b); // but for the distortion

using FLTurn = std::uint8_t; // quarters, counter-clockwise: 0 to 3
FLTurn FLAddInf_SubtractRotations(FLTurn a, FLTurn b);
FLTurn FLAddInf_InverseRotation(FLTurn turn);
double FLAddInf_RotationAngle(FLTurn turn); // radians

void FLAddInf_RotateCropValues(FLCropValues& values, FLTurn turn);
void FLAddInf_MirrorCropValues(FLCropValues& values, bool mirrorX, bool mirrorY);

// Another cylinder that is engraved in the same run.
struct FLEngravingPartner {
    Text<128> cylinderName;
    bool isMaster = false;
};
