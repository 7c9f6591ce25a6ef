// Vectors interpolated between key points over a parameter. Before the first and behind the last key point
// the value stays what it is there.
#pragma once

#include "containers/numbers/SVector.h"

#include <cstdint>
#include <vector>

struct SVInterpKeyPoint {
    double t;
    SVector value;
};
using SVInterpKPList = std::vector<SVInterpKeyPoint>; // by ascending t

enum class SVInterpOrder : std::uint8_t { Linear = 0, Smooth = 1 };

std::size_t SVInterp_InsertKP(SVInterpKPList& list, const SVector& value, double t); // its place
void SVInterp_DeleteKP(SVInterpKPList& list, std::size_t index);

// One list at a time is current, and has to stay where it is. An empty one gives zeros.
void SVInterp_SetCurrentKPL(const SVInterpKPList& list, SVInterpOrder order);
SVector SVInterp_GetValueKPL(double t);
