#include "production/layouts/FLAddInfValues.h"

#include "base/Near.h"
#include "containers/text/SDataIOFields.h"

#include <numbers>

void FLAddInf_PositionFields(SDataIOFields& io, FLEngravingPositions& positions) {
    if (io.when(FLAddInf_IsSet(positions.engravingShift))) io("ENGRAVINGSHIFT", positions.engravingShift);
    if (io.when(FLAddInf_IsSet(positions.passPosition))) io("PASSPOSITION", positions.passPosition);
}

bool FLAddInf_EqualScaleVals(const FLScaleValues& a, const FLScaleValues& b) {
    return Agree(a, b, 1e-8, &FLScaleValues::autoYScale, &FLScaleValues::scaleX, &FLScaleValues::scaleY);
}

FLTurn FLAddInf_SubtractRotations(FLTurn a, FLTurn b) {
    return static_cast<FLTurn>((a - b) & 3);
}

FLTurn FLAddInf_InverseRotation(FLTurn turn) {
    return FLAddInf_SubtractRotations(0, turn);
}

double FLAddInf_RotationAngle(FLTurn turn) {
    return turn * std::numbers::pi / 2;
}

void FLAddInf_RotateCropValues(FLCropValues& values, FLTurn turn) {
    if (turn % 2 == 1) std::swap(values.bruttoWidth, values.bruttoHeight);
    if (turn > 3) return;
    for (; turn > 0; --turn) {
        const FLCropValues old = values;
        values.left = old.top;
        values.bottom = old.left;
        values.right = old.bottom;
        values.top = old.right;
    }
}

void FLAddInf_MirrorCropValues(FLCropValues& values, bool mirrorX, bool mirrorY) {
    if (mirrorX) std::swap(values.left, values.right);
    if (mirrorY) std::swap(values.top, values.bottom);
}
