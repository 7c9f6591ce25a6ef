// Transforms of space, with the conventions of STrans2D: the translation is in row 3.
#pragma once

#include "containers/numbers/STrans2D.h"
#include "containers/numbers/SVector.h"

#include <array>

using STrans3DMatrix = std::array<std::array<double, 4>, 4>; // [row][column]

inline constexpr STrans3DMatrix STrans3D_identityMat{
    {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};

STrans3DMatrix STrans3D_MatInvert(const STrans3DMatrix& matrix); // not finite if there is no inverse
STrans3DMatrix STrans3D_MatTranspose(const STrans3DMatrix& matrix);

// What the matrix did before comes first. The rotation about X takes y toward z, and so on in turn.
void STrans3D_MatMult(const STrans3DMatrix& a, STrans3DMatrix& matrix);
void STrans3D_Translate(STrans3DMatrix& matrix, double dx, double dy, double dz);
void STrans3D_Rotate(STransAxis axis, STrans3DMatrix& matrix, double angle);
void STrans3D_Scale(STransAxis axis, STrans3DMatrix& matrix, double factor);
void STrans3D_Base(const SVector& u, const SVector& v, const SVector& w, STrans3DMatrix& matrix);

SVector STrans3D_PTrans(const STrans3DMatrix& matrix, const SVector& point);
SVector STrans3D_VTrans(const STrans3DMatrix& matrix, const SVector& direction); // not translated

// The current transform of the process, at first the identity.
void STrans3D_SetCTM(const STrans3DMatrix& matrix);
SVector STrans3D_TransWithCTM(const SVector& point);
