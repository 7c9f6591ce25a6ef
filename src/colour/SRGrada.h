// Gradation curves: smooth tone curves through a few control points, as operators edit them.
//
// Points and values lie between 0 and 1; a curve also carries the ranges of what it stands for, for example
// per cent or watts. The first point stands at x = 0, the last one at x = 1, and neither can be taken away.
// Null handles are accepted everywhere and give nothing.
#pragma once

#include "base/FunctionRef.h"
#include "base/Owned.h"
#include "base/Text.h"
#include "base/files/FileIO.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

struct SRGrada;
void Free(SRGrada* curve) noexcept;

// The real values that 0 and 1 stand for; x0 may be above x1.
struct SRGradaRanges {
    double x0 = 0;
    double x1 = 1;
    double y0 = 0;
    double y1 = 1;
};

enum class SRGradaProtection : std::uint8_t {
    None = 0,
    X = 1, // only y may change
    Y = 2  // fixed; between two such points the curve stays within their y values
};

struct SRGradaPoint {
    double x = 0;
    double y = 0;
    SRGradaProtection protection = SRGradaProtection::None;
};

Owned<SRGrada> SRGrada_Create(std::string_view name, const SRGradaRanges& ranges); // null without width in x
Owned<SRGrada> SRGrada_Copy(const SRGrada* curve, std::string_view name); // an empty name: the same one
void SRGrada_Destroy(Owned<SRGrada>& curve);
void SRGrada_Change(SRGrada* curve, std::string_view name, const SRGradaRanges& ranges);
void SRGrada_Inquire(const SRGrada* curve, TextOut name, SRGradaRanges& ranges);

// Points closer than this in x are the same one; 0.0001 at first.
void SRGrada_SetPtEps(SRGrada& curve, double distance);
double SRGrada_GetPtEps(const SRGrada& curve);

// Between real values and those from 0 to 1; what lies outside is moved to the border.
void SRGrada_Normalize(const SRGrada* curve, double& x, double& y);
void SRGrada_Transform(const SRGrada* curve, double& x, double& y);

double SRGrada_Value(const SRGrada* curve, double x);
bool SRGrada_InvValue(const SRGrada* curve, double& x, double y);   // FALSE when no x or several may have it
bool SRGrada_Invert(SRGrada* curve, double& firstY, double& lastY); // only what never falls
bool SRGrada_IsNeutral(const SRGrada* curve);
bool SRGrada_IsFunction(const SRGrada* curve); // without a turning point

// Editing. A new, changed or selected point becomes the current one.
void SRGrada_NewPoint(SRGrada* curve, SRGradaProtection protection, bool clip, double x, double y);
bool SRGrada_SelectPoint(SRGrada* curve, double x, double y, double distance); // the nearest one
void SRGrada_ChangePoint(SRGrada* curve, double x, double y);                  // moves the current one
void SRGrada_DestroyPoint(SRGrada* curve); // the current one, if it is free
void SRGrada_RemoveXYprotectedPoints(SRGrada* curve);

// From point to point. FALSE, and the point as it was, when there is none.
std::size_t SRGrada_NPoints(const SRGrada* curve);
void SRGrada_FirstPoint(SRGrada* curve, SRGradaPoint& point);
bool SRGrada_NextPoint(SRGrada* curve, SRGradaPoint& point);
bool SRGrada_PrevPoint(SRGrada* curve, SRGradaPoint& point);
bool SRGrada_CurrPoint(SRGrada* curve, SRGradaPoint& point);

// Smoothed copies, whose points keep their x: by the mean of so many of 100 samples between two values of x,
// or all over by a penalty on differences of an order from 0 to 5.
Owned<SRGrada> SRGrada_SmoothAvg(const SRGrada& curve, std::int32_t width, double low, double high);
Owned<SRGrada> SRGrada_SmoothGem(const SRGrada& curve, std::int32_t order, double lambda);

// With as few points as keep it within the threshold of the table, when both ranges are 0 to 255.
using SRGradaTable = std::span<const std::uint8_t, 256>;
Owned<SRGrada> SRGrada_ApproximateLUT(std::string_view name, SRGradaTable table, const SRGradaRanges& ranges,
                                      double threshold);

// To three or more. One by one, the points for whose real values `keep` answers TRUE are never removed.
using SRGradaKeepProc = FunctionRef<bool(double x, double y)>;
enum class SRGradaPointMode : std::uint8_t { OneByOne = 0, Resample = 1 };
void SRGrada_SetNoOfControlPoints(Owned<SRGrada>& curve, std::size_t count, SRGradaKeepProc keep,
                                  SRGradaPointMode mode);
bool SRGrada_DivBy5KeepPointProc(double x, double y);
bool SRGrada_FalseKeepPointProc(double x, double y);

// As a block of text lines that begins with "GRADATION"; several may follow each other in a file.
bool SRGrada_Save(const SRGrada* curve, FileIO file);
Owned<SRGrada> SRGrada_Load(FileIO file);
