// Spiral descriptions: a grid over an image, in a frame of two slanting axes. They are kept in the image's
// information, and in a list of this module, which owns them.
//
// A null description has upright axes, the size 1 and no edges. Angles are in degrees.
#pragma once

#include "base/Text.h"
#include "containers/numbers/STrans2D.h"
#include "layout/geometry/SGeo2D.h"

#include <array>
#include <cstdint>
#include <list>
#include <string>
#include <string_view>
#include <vector>

struct LDspiral;

enum class LDspiralOrient : bool { Vertical = false, Horizontal = true }; // lines of one x, of one y

struct LDspiralEdge {
    LDspiral* owner = nullptr;
    LDspiralOrient orientation = LDspiralOrient::Horizontal;
    std::int32_t id = 0; // -1 and -2: the borders, which follow the image
    double value = 0;    // in the local frame
    Text<64> name;
};

struct LDspiralEdges {
    std::list<LDspiralEdge> list; // the newest first
    std::int32_t nextId = 1;
    double min = 0, max = 0;
};

struct LDspiralShape {
    double axis1 = 0, axis2 = 90;
    double xSize = 1, ySize = 1; // cm
    bool operator==(const LDspiralShape&) const = default;
};

struct LDspiral {
    std::string imageName;
    LDspiralShape shape;
    STrans2DMatrix local = STrans2D_identityMat; // from the local frame to the normalised image
    STrans2DMatrix inverseLocal = STrans2D_identityMat;
    LDspiralEdges vertical, horizontal;
    LDspiralOrient changeOrientation = LDspiralOrient::Vertical;
    std::vector<double> changes; // start and end of up to four intervals, ascending
    std::array<double, 3> displayColour{1, 0.5, 0};
};

LDspiral* LDspiral_CreateDesc(std::string_view imageName);
LDspiral* LDspiral_CopyDesc(const LDspiral* source);
void LDspiral_AssignDesc(LDspiral* target, const LDspiral* source);
void LDspiral_DestroyDesc(LDspiral* spiral);

LDspiral* LDspiral_FindDescFor(std::string_view imageName); // listed, else loaded, else null
LDspiral* LDspiral_FindOrCreateDescFor(std::string_view imageName);
LDspiral* LDspiral_LoadDesc(std::string_view imageName); // null when the image has none
void LDspiral_SaveDesc(const LDspiral* spiral);

// ---- The frame. A matrix is applied after the local one. -------------------------------------------

void LDspiral_SetSpiralShape(LDspiral* spiral, const LDspiralShape& shape); // a size of 0 stays as it is
LDspiralShape LDspiral_GetSpiralShape(const LDspiral* spiral);
STrans2DMatrix LDspiral_GetLocalMat(const LDspiral* spiral);
STrans2DMatrix LDspiral_GetInvLocalMat(const LDspiral* spiral);
void LDspiral_GetTransSpiralAngles(const LDspiral* spiral, const STrans2DMatrix& matrix, double& axis1,
                                   double& axis2);

struct LDspiralFactors {
    double x, y;  // the lengths of the axes
    double shear; // the sine of the angle between them
};
LDspiralFactors LDspiral_GetDistFactors(const LDspiral* spiral, const STrans2DMatrix& matrix);
LDspiralFactors LDspiral_GetOrigDistFactors(const LDspiral* spiral); // at the image's own size

// ---- Edges -----------------------------------------------------------------------------------------

LDspiralEdge* LDspiral_GetFirstVertEdge(LDspiral* spiral);
LDspiralEdge* LDspiral_GetFirstHoriEdge(LDspiral* spiral);
LDspiralEdge* LDspiral_GetNextEdge(const LDspiralEdge* edge);
LDspiralEdge* LDspiral_FindVertEdgeByID(LDspiral* spiral, std::int32_t id);
LDspiralEdge* LDspiral_FindHoriEdgeByID(LDspiral* spiral, std::int32_t id);
LDspiralEdge* LDspiral_GetNearestVertEdge(LDspiral* spiral, double value);
LDspiralEdge* LDspiral_GetNearestHoriEdge(LDspiral* spiral, double value);

bool LDspiral_EdgeIsEditable(const LDspiralEdge* edge);
SGeo2DLine LDspiral_GetEdgePoints(const LDspiralEdge& edge, const STrans2DMatrix& matrix);
SGeo2DBox LDspiral_GetEdgeExtrema(const LDspiral& spiral);
void LDspiral_FindEdgeExtrema(LDspiral& spiral); // anew, and moves the borders

std::string LDspiral_GetNextDefaultName(const LDspiral& spiral, LDspiralOrient orientation); // "V3"
std::int32_t LDspiral_GetNextAvailVertID(LDspiral& spiral); // which is then used up
std::int32_t LDspiral_GetNextAvailHoriID(LDspiral& spiral);
void LDspiral_SetEdgeID(LDspiralEdge& edge, std::int32_t id);

// Each of these replaces the recorded changes with its own. Borders are neither moved nor removed.
LDspiralEdge& LDspiral_CreateVertEdge(LDspiral& spiral, double value);
LDspiralEdge& LDspiral_CreateHoriEdge(LDspiral& spiral, double value);
void LDspiral_SetEdgeValue(LDspiralEdge& edge, double value);
void LDspiral_RemoveEdge(LDspiral& spiral, const LDspiralEdge* edge);

bool LDspiral_JoinEdgeSpans(LDspiral& spiral, double start, double end); // FALSE: it would be the fifth
// Takes the next region that a display has to draw again; FALSE when none is left.
bool LDspiral_GetChangeBBox(LDspiral& spiral, const STrans2DMatrix& matrix, SGeo2DBox& box);

bool LDspiral_LinePicked(const SGeo2DLine& segment, double tolerance, SGeo2DPoint point);
double LDspiral_NormAngle180(double angle); // from 0 to below that
double LDspiral_NormAngle360(double angle);
double LDspiral_AngleTrans2D(const STrans2DMatrix& matrix, double angle);
double LDspiral_DegToRad(double degrees);
double LDspiral_RadToDeg(double radians);
